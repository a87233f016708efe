#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaSceneInfo;
class KOzaThumbnail;

// What a file tells before the scene is read: the "Summary" section and its blocks.

inline constexpr const char* kTemplateName = "~ozaexport~";

/// The fields of "ContentCount", by KStreamOptionsOza::EContentCount.
inline constexpr const char* kContentCountNames[] = {"Model", "Device",     "Character",
                                                     "Actor", "Constraint", "Media"};

/// The texts of "MetaData".
struct KOzaMetaDataField {
    const char* Name;
    KString KOzaSceneInfo::*Member;
};
inline constexpr KOzaMetaDataField kMetaDataFields[] = {
    {"Title", &KOzaSceneInfo::mTitle},       {"Subject", &KOzaSceneInfo::mSubject},
    {"Author", &KOzaSceneInfo::mAuthor},     {"Keywords", &KOzaSceneInfo::mKeywords},
    {"Revision", &KOzaSceneInfo::mRevision}, {"Comment", &KOzaSceneInfo::mComment},
};

// Writing. These serve whoever has a file and options, within a write or not.

using ozaplugins_200602_KOzaObject::IOzaObject;

/// The section behind the main one; only binary files have it.
void WriteExtensionSection(KOzaWriteContext& context, int mediaCount);
/// Nothing for null.
void WriteSceneInfo(IOzaObject& file, KOzaSceneInfo* info);
/// Nothing for null or an empty picture.
void WriteThumbnail(IOzaObject& file, KOzaThumbnail* thumbnail);

// Reading.

/// The "SceneInfo" block, if there is one; the manager owns the result.
KOzaSceneInfo* ReadSceneInfo(IOzaObject& file, KOzaSdkManager& manager);
/// The content of an open one.
KOzaSceneInfo* ReadSceneInfo(IOzaObject& file, KOzaSdkManager& manager, const char* type);
/// The "Thumbnail" block, if there is a valid one.
KOzaThumbnail* ReadThumbnail(IOzaObject& file, KOzaSdkManager& manager);

/// The fields of a take that animate objects, one for each kind.
inline constexpr const char* kAnimatedKinds[] = {"Model", "GenericNode", "Texture", "Material", "Constraint"};

/// The file that the open take names as its own, which stands beside the scene's; "" when it has none. Only
/// where the take animates nothing itself does that file count: what the scene's holds was saved later.
KString FindTakeFileName(KOza& file);
/// False when there is no such file, or nothing of a take in it.
bool OpenTakeFile(KOza& takeFile, KOza& file, const char* name);

/// Fills the options from the summary; false when there is none.
bool ReadOptionsInExtensionSection(IOzaObject& file, KStreamOptionsOza& options, KOzaSdkManager& manager);
/// Fills them from the main section, which is open, in either layout.
void ReadOptionsInMainSection(IOzaObject& file, KStreamOptionsOza& options, KOzaSdkManager& manager,
                              KOzaIO& frontEnd);
/// Adds a summary that says what the options say, or replaces the last one.
bool WriteOptionsInExtensionSection(IOzaObject& file, KStreamOptionsOza& options, bool replace);

/// Gives the file's summary the scene information and takes of the options; the rest of it stays.
void UpdateOptionsInExtensionSection(IOzaObject& file, const KStreamOptionsOza& options,
                                     KOzaSdkManager& manager);

} // namespace ozaplugins_200602
