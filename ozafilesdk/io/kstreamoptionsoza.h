#pragma once

#include "kbaselib/karray.h"
#include "kobject/kstream.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozasceneinfo.h"
#include "ozafilesdk/scene/kozatakeinfo.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KStreamOptions;

/// What an OZA file is read and written with: which kinds of content, and what the file's summary tells
/// before the scene is read.
class KStreamOptionsOza : public KStreamOptions {
    K_DECLARE_CLASS(KStreamOptionsOza, KStreamOptions)
public:
    /// The kinds of content: what is off is neither read nor written, unless a line says where it counts. All
    /// are on after Reset, but for the two that say so.
    enum EOption : int {
        kNodeAttributes = 0, ///< when writing: the data of geometry; the other attributes always travel
        kMaterials = 1,      ///< when writing version 6 and when reading version 5
        kTextures = 2,       ///< likewise; and the search for media files
        kVideos = 3,         ///< when writing version 6
        kLinks = 4,          ///< and deformers; as materials
        kShapes = 5,         ///< when reading
        kGobos = 6,          ///< in version 5
        kAnimation = 7,      ///< takes are read only if mTakeInfos has some, too
        kCharacters = 8,
        kGlobalSettings = 9,
        kPivots = 10,                  ///< when reading version 5
        kMergeLayersAndTimeWarps = 11, ///< off; applies layers and time warps to the curves that are read
        kEmbedMedia = 12,              ///< off; takes the media files into a binary file
        kConstraints = 13,             ///< without characters
        kOptionCount,
    };

    /// What the summary of a file counts.
    enum EContentCount : int {
        kContentModel = 0,
        kContentDevice = 1,
        kContentCharacter = 2,
        kContentActor = 3,
        kContentConstraint = 4,
        kContentMedia = 5,
        kContentCountCount,
    };

    KStreamOptionsOza() { Reset(); }
    /// Take infos are copied, the scene info is shared.
    KStreamOptionsOza& operator=(const KStreamOptionsOza& other);

    void Reset() override;
    void Destruct() override;

    // What does not exist is off or 0, and setting it changes nothing.

    void SetOption(EOption option, bool value);
    bool GetOption(EOption option) const;
    void SetContentCount(EContentCount content, int count);
    int GetContentCount(EContentCount content) const;

    /// Copies of other take infos in place of those that are there.
    void CopyTakeInfos(const KArrayTemplate<KOzaTakeInfo*>& takeInfos);

    /// One for each take of the file. The options delete them.
    KArrayTemplate<KOzaTakeInfo*> mTakeInfos;
    /// The take that is current after an import.
    KString mCurrentTakeName;
    /// The manager's.
    KOzaReference<KOzaSceneInfo> mSceneInfo;

    bool mPasswordProtected = false;
    KString mPassword;
    /// Whether a file that is written is to have the password.
    bool HasPassword() const { return mPasswordProtected && !mPassword.IsEmpty(); }

    /// Whether one of the scene's objects is named "~ozaexport~", behind its namespaces.
    bool mTemplate = false;

private:
    int mContentCounts[kContentCountCount];
    bool mOptions[kOptionCount];
};

/// New options, which the caller releases with Destroy.
KStreamOptionsOza* KStreamOptionsOzaCreate();

} // namespace ozaplugins_200602
