/*
 * Fills stream options with what can be told of a file before its scene is loaded: template mark,
 * password, counts of objects, scene information and takes. They come either from a summary in an
 * extension section or from the main section, whose fields are counted in the layout of the file's
 * version. Both ways end in ReadTakeOptions and ReadSceneInfo, which look in whatever block is
 * open, so each caller has to open the right one first. Blocks and fields stay open as long as the
 * guard object that opened them is in scope. UpdateOptionsInExtensionSection joins reading and
 * writing: it reads the summary, changes it and has it written again.
 */
#include "kbaselib/kfile.h"
#include "ozafilesdk/media/kozathumbnail.h"
#include "ozafilesdk/nodes/kozaobject.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Options = KStreamOptionsOza;

/// Description, spans and thumbnail of a take, from where they stand.
void ReadTakeDescription(KOza& file, KOzaTakeInfo& info) {
    info.mDescription = file.FieldReadC("Comments", "");
    info.mLocalTimeSpan = file.FieldReadTS("LocalTime");
    info.mReferenceTimeSpan = file.FieldReadTS("ReferenceTime");
}

// The block of the take has to be open in the scene's file. When the take's own file serves, no
// thumbnail is read; when it can't be used, newer formats fall back on the block in the scene's
// file, and older ones leave the info as it was created.
void ReadTakeInfo(IOzaObject& file, KOzaTakeInfo& info, KOzaSdkManager& manager) {
    if (const KString name = FindTakeFileName(file); !name.IsEmpty()) {
        KOza takeFile;
        if (OpenTakeFile(takeFile, file, name)) {
            ReadTakeDescription(takeFile, info);
            takeFile.ProjectClose();
            return;
        }
        // Old files have it nowhere else.
        if (!file.IsNewFormat())
            return;
    }
    ReadTakeDescription(file, info);
    info.SetTakeThumbnail(ReadThumbnail(file, manager));
}

void ReadTakeOptions(IOzaObject& file, Options& options, KOzaSdkManager& manager) {
    // The former takes go before the block is looked for, so a file without "Takes" leaves an
    // empty list and no current name rather than those of the last file.
    DeleteAndClear(options.mTakeInfos);
    options.mCurrentTakeName.Empty();
    const KOza::ReadBlock takes{file, "Takes"};
    if (!takes)
        return;
    options.mCurrentTakeName = file.FieldReadC("Current", "");
    while (const KOza::ReadField take{file, "Take"}) {
        auto* info = new KOzaTakeInfo;
        // The name is the field's own value and has to be read before the block behind it is
        // opened.
        info->mName = info->mImportName = file.FieldReadC();
        if (const KOza::ReadBlock content{file})
            ReadTakeInfo(file, *info, manager);
        // A take without a block is added too, with its name alone. The list owns the info from
        // here on; DeleteAndClear frees it at the next reading.
        options.mTakeInfos.Add(info);
    }

    // The current name has to be one of the list. With takes "Run" and "Jump", a "Current" of
    // "Walk" becomes "Run"; without takes it becomes empty.
    const bool isKnown =
        std::any_of(options.mTakeInfos.begin(), options.mTakeInfos.end(),
                    [&](const KOzaTakeInfo* info) { return info->mName == options.mCurrentTakeName; });
    if (!isKnown)
        options.mCurrentTakeName =
            options.mTakeInfos.GetCount() > 0 ? options.mTakeInfos[0]->mName : KString();
}

// Null destroys the held information and leaves none. The new one must not be the one already
// held, as that is destroyed first.
void ReplaceSceneInfo(Options& options, KOzaSceneInfo* info, KOzaSdkManager& manager) {
    if (KOzaSceneInfo* former = options.mSceneInfo)
        manager.DestroyKOzaSceneInfo(former);
    options.mSceneInfo = info;
}

/// Whether an object of that kind bears the name that marks templates.
bool HasTemplateMark(KOza& file, const char* kind) {
    bool isTemplate = false;
    while (const KOza::ReadField object{file, kind})
        isTemplate = isTemplate || KOzaObject::RemovePrefix(file.FieldReadC()) == kTemplateName;
    return isTemplate;
}

/// "Objects" holds everything; the count is that of a summary, which leaves out the cameras of the settings.
void CountObjects(IOzaObject& file, Options& options, KOzaSdkManager& manager) {
    const KOza::ReadBlock objects{file, "Objects"};
    if (!objects)
        return;
    int models = 0;
    while (const KOza::ReadField model{file, "Model"}) {
        const KString name = KOzaSdkManager::PrefixName("", file.FieldReadC());
        // Each comparison adds 0 or 1: "Cube", "Camera Switcher" and "Lamp" count as 2 models.
        models += !KOzaGlobalCameraSettings::IsProducerCamera(name) && name != "Camera Switcher";
    }
    options.SetContentCount(Options::kContentModel, models);
    // The loop above has gone through the "Model" fields, and the search for the mark needs them
    // once more from the start.
    file.FieldReadResetPosition();
    for (const char* kind : {"Model", "GenericNode", "Material", "Texture", "Video"})
        options.mTemplate = options.mTemplate || HasTemplateMark(file, kind);

    int characters = 0;
    while (const KOza::ReadField constraint{file, "Constraint"}) {
        // The field holds the name first and then the type, and each read takes the next value.
        // The name is read into a variable of its own so that this happens even when mTemplate is
        // already set; otherwise the comparison below would get the name instead of the type.
        const bool isMark = KOzaObject::RemovePrefix(file.FieldReadC()) == kTemplateName;
        options.mTemplate = options.mTemplate || isMark;
        characters += std::strcmp(file.FieldReadC(), "Character") == 0;
    }
    options.SetContentCount(Options::kContentCharacter, characters);
    // Characters are constraints here and count in both numbers: five "Constraint" fields, two of
    // them of type "Character", give 2 characters and 5 constraints.
    options.SetContentCount(Options::kContentConstraint, file.FieldGetInstanceCount("Constraint"));
    ReplaceSceneInfo(options, ReadSceneInfo(file, manager), manager);
}

/// Before version 6, each kind of object has a section of its own.
void CountSections(IOzaObject& file, Options& options, KOzaSdkManager& manager) {
    options.SetContentCount(Options::kContentModel, file.FieldGetInstanceCount("Model"));
    options.mTemplate = options.mTemplate || HasTemplateMark(file, "Model");
    options.SetContentCount(Options::kContentCharacter, file.FieldGetInstanceCount("CHARACTER"));
    options.SetContentCount(Options::kContentActor, file.FieldGetInstanceCount("ACTOR"));

    // Constraints lie in groups, so the counts of the groups are added up: groups of 2 and 3 give
    // 5.
    int constraints = 0;
    if (const KOza::ReadBlock section{file, "Constraints"})
        while (const KOza::ReadField group{file, "Group"})
            if (const KOza::ReadBlock content{file})
                constraints += file.FieldGetInstanceCount("Constraint");
    options.SetContentCount(Options::kContentConstraint, constraints);

    // Only videos of type "Clip" count as media; one without a "Type" doesn't.
    int clips = 0;
    if (const KOza::ReadBlock section{file, "Media"})
        if (const KOza::ReadBlock videos{file, "Video"})
            while (const KOza::ReadField video{file, "Video"})
                if (const KOza::ReadBlock content{file})
                    clips += std::strcmp(file.FieldReadC("Type", ""), "Clip") == 0;
    options.SetContentCount(Options::kContentMedia, clips);

    if (const KOza::ReadBlock section{file, "SceneGenericPersistence"})
        ReplaceSceneInfo(options, ReadSceneInfo(file, manager), manager);
}

/// Opens the last section that holds a summary; -1 when there is none.
int OpenSummary(KOza& file) {
    // Goes from the back, since a summary added later stands behind the one it supersedes. On
    // success the section stays open, and the caller has to close it.
    for (int i = file.ProjectGetExtensionSectionCount() - 1; i >= 0; --i) {
        if (!file.ProjectOpenExtensionSection(i))
            continue;
        if (file.FieldGetInstanceCount("Summary") > 0)
            return i;
        file.ProjectCloseSection();
    }
    return -1;
}

} // namespace

// Counts in the block that is open: a take in the scene's file, or the top level of a take's own
// file.
static bool HasAnimatedObjects(const KOza& file) {
    return std::ranges::any_of(kAnimatedKinds,
                               [&](const char* kind) { return file.FieldGetInstanceCount(kind) > 0; });
}

KString FindTakeFileName(KOza& file) {
    return HasAnimatedObjects(file) ? KString() : KString(file.FieldReadC("FileName", ""));
}

bool OpenTakeFile(KOza& takeFile, KOza& file, const char* name) {
    const KString path = file.GetFullFilePath(name);
    if (!FileIsRegular(path) || !takeFile.ProjectOpenDirect(path, false, true))
        return false;

    // Anything may bear the name of a take, and opens as a text without fields.
    const bool isTake = HasAnimatedObjects(takeFile) || takeFile.FieldGetInstanceCount("LocalTime") > 0 ||
                        takeFile.FieldGetInstanceCount("TimeWarps") > 0;
    // A take that breaks off is refused like a file that is none. The error is set on the take's
    // file after closing it, so that of the scene's file stays as it is.
    if (isTake && !takeFile.IsSectionCutOff())
        return true;
    takeFile.ProjectClose();
    takeFile.GetError().SetLastErrorID(kOzaErrorCorrupted);
    return false;
}

KOzaSceneInfo* ReadSceneInfo(IOzaObject& file, KOzaSdkManager& manager) {
    const KOza::ReadBlock block{file, "SceneInfo"};
    return block ? ReadSceneInfo(file, manager, KString(file.FieldReadC("Type", ""))) : nullptr;
}

KOzaSceneInfo* ReadSceneInfo(IOzaObject& file, KOzaSdkManager& manager, const char* type) {
    // A missing type arrives as "" and is refused like other types, before an object is created.
    if (KString(type).CompareNoCase("UserData") != 0)
        return nullptr;
    KOzaSceneInfo* info = manager.CreateKOzaSceneInfo();
    info->SetSceneThumbnail(ReadThumbnail(file, manager));
    if (const KOza::ReadBlock metaData{file, "MetaData"})
        for (const KOzaMetaDataField& text : kMetaDataFields)
            info->*text.Member = file.FieldReadC(text.Name, "");
    return info;
}

KOzaThumbnail* ReadThumbnail(IOzaObject& file, KOzaSdkManager& manager) {
    const KOza::ReadBlock block{file, "Thumbnail"};
    if (!block)
        return nullptr;
    KOzaThumbnail* thumbnail = manager.CreateKOzaThumbnail();
    // Format and size are set before the picture and its number of bytes are asked for, as both
    // depend on them.
    thumbnail->SetDataFormat(static_cast<KOzaThumbnail::EDataFormat>(file.FieldReadI("Format", 0)));
    thumbnail->SetSize(static_cast<KOzaThumbnail::EImageSize>(file.FieldReadI("Size", 0)));
    if (!thumbnail->GetThumbnailImage() || file.FieldReadI("ImageEncoding", 0) != 0) {
        manager.DestroyKOzaThumbnail(thumbnail);
        return nullptr;
    }
    if (const KOza::ReadField data{file, "ImageData"})
        for (int i = 0; i < thumbnail->GetSizeInBytes(); ++i)
            thumbnail->GetThumbnailImage()[i] = static_cast<unsigned char>(file.FieldReadI());
    return thumbnail;
}

bool ReadOptionsInExtensionSection(IOzaObject& file, Options& options, KOzaSdkManager& manager) {
    if (OpenSummary(file) < 0)
        return false;
    if (const KOza::ReadBlock summary{file, "Summary"}) {
        // Without a version the summary counts as 100, which has no scene information; the options
        // then keep what they had.
        const int version = file.FieldReadI("Version", 100);
        options.mTemplate = file.FieldReadI("Template", 0) != 0;
        options.mPasswordProtected = file.FieldReadI("PasswordProtection", 0) != 0;
        // The index serves both the enumeration and the names, so their orders have to agree. A
        // name that is missing gives 0.
        if (const KOza::ReadBlock counts{file, "ContentCount"})
            for (int i = 0; i < Options::kContentCountCount; ++i)
                options.SetContentCount(static_cast<Options::EContentCount>(i),
                                        file.FieldReadI(kContentCountNames[i], 0));
        if (version > 100)
            ReplaceSceneInfo(options, ReadSceneInfo(file, manager), manager);
        ReadTakeOptions(file, options, manager);
    }
    file.ProjectCloseSection();
    return true;
}

void ReadOptionsInMainSection(IOzaObject& file, Options& options, KOzaSdkManager& manager, KOzaIO& frontEnd) {
    // Fields may have been read before; counting starts at the first one, and the reset at the end
    // leaves the section the same way for the next reader.
    file.FieldReadResetPosition();
    options.mPasswordProtected = file.IsPasswordPresent();
    frontEnd.ProgressUpdate(nullptr, "Retrieving content information", "", 0);
    if (file.IsBeforeVersion6())
        CountSections(file, options, manager);
    else
        CountObjects(file, options, manager);
    options.SetContentCount(Options::kContentDevice, file.FieldGetInstanceCount("Device"));
    ReadTakeOptions(file, options, manager);
    file.FieldReadResetPosition();
}

void UpdateOptionsInExtensionSection(IOzaObject& file, const Options& options, KOzaSdkManager& manager) {
    const int index = OpenSummary(file);
    if (index < 0)
        return;
    // Only the index was needed. ReadOptionsInExtensionSection looks for the summary and opens its
    // section itself.
    file.ProjectCloseSection();
    Options summary;
    ReadOptionsInExtensionSection(file, summary, manager);

    KOzaSceneInfo* sceneInfo = options.mSceneInfo;
    if (!summary.mSceneInfo && sceneInfo)
        summary.mSceneInfo = manager.CreateKOzaSceneInfo();
    // Options without scene information clear that of the summary, so nothing outdated stays in
    // the file.
    if (summary.mSceneInfo) {
        if (sceneInfo)
            *summary.mSceneInfo = *sceneInfo;
        else
            summary.mSceneInfo->Clear();
    }
    // Takes are matched by position, not by name. With three in the summary and two in the
    // options, the first two are overwritten and the third stays.
    for (int i = 0; i < std::min(summary.mTakeInfos.GetCount(), options.mTakeInfos.GetCount()); ++i)
        *summary.mTakeInfos[i] = *options.mTakeInfos[i];

    // Only the last section can be replaced. With three sections, a summary at index 2 is
    // replaced; for one at index 1 a new section is added, which OpenSummary then finds first.
    const bool isLast = index == file.ProjectGetExtensionSectionCount() - 1;
    WriteOptionsInExtensionSection(file, summary, isLast);
    // The information was created by the manager for this call alone and is destroyed here.
    ReplaceSceneInfo(summary, nullptr, manager);
}

} // namespace ozaplugins_200602
