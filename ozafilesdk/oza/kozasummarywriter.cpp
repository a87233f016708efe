/*
 * Writes the summary of a file into an extension section, either from the scene while it is saved
 * or from options that a caller has filled. Both ways bring their data into the same options and a
 * list of takes and meet in WriteSummary, so the reader finds one layout. The section has to be
 * created before WriteSummary and closed after it. Blocks are closed by the end of their guard's
 * scope, so the braces decide what lies inside what.
 */
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozathumbnail.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozasummary.h"

#include <utility>
#include <vector>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Options = KStreamOptionsOza;

/// Whether one of the scene's objects bears the name that marks templates.
bool IsTemplate(KOzaScene& scene) {
    KOzaEntity& entity = *scene.GetEntity();
    // An entry that is null counts as unmarked. The search below ends at the first mark.
    const auto isMark = [](const KOzaObject* object) {
        return object && KOzaObject::RemovePrefix(object->GetName()) == kTemplateName;
    };
    for (int i = 0; i < entity.GetNodeCount(); ++i)
        if (isMark(entity.GetNode(i)))
            return true;
    for (int i = 0; i < entity.GetMaterialCount(); ++i)
        if (isMark(entity.GetMaterial(i)))
            return true;
    for (int i = 0; i < entity.GetTextureCount(); ++i)
        if (isMark(entity.GetTexture(i)))
            return true;
    for (int i = 0; i < entity.GetVideoCount(); ++i)
        if (isMark(entity.GetVideo(i)))
            return true;
    for (int i = 0; i < entity.GetGenericNodeCount(); ++i)
        if (isMark(entity.GetGenericNode(i)))
            return true;
    for (int i = 0; i < scene.GetConstraintCount(); ++i)
        if (isMark(scene.GetConstraint(i)))
            return true;
    return false;
}

/// The one form of the section, from whatever it is written.
void WriteSummary(IOzaObject& file, Options& options, KOzaSceneInfo* sceneInfo,
                  const KArrayTemplate<const KOzaTakeInfo*>& takeInfos) {
    // The extension section has to be open already. The infos are only read; they still belong to
    // the scene or the options.
    const KOza::WriteBlock summary(file, "Summary");
    // The reader looks for scene information only above version 100, so a lower number here would
    // hide the block written below.
    file.FieldWriteI("Version", 101);
    file.FieldWriteI("Template", options.mTemplate);
    file.FieldWriteI("PasswordProtection", options.mPasswordProtected);
    {
        // The braces end this block before the scene information is written, which would otherwise
        // land inside "ContentCount".
        const KOza::WriteBlock counts(file, "ContentCount");
        file.FieldWriteC("Version", "100");
        for (int i = 0; i < Options::kContentCountCount; ++i)
            file.FieldWriteI(kContentCountNames[i],
                             options.GetContentCount(static_cast<Options::EContentCount>(i)));
    }
    WriteSceneInfo(file, sceneInfo);

    const KOza::WriteBlock takes(file, "Takes");
    file.FieldWriteI("Version", 101);
    file.FieldWriteC("Current", options.mCurrentTakeName);
    for (const KOzaTakeInfo* info : takeInfos) {
        const KOza::WriteField take(file, "Take");
        file.FieldWriteC(info->mName);
        const KOza::WriteBlock content(file);
        // An empty description can be left out, since the reader takes "" for a missing one.
        if (!info->mDescription.IsEmpty())
            file.FieldWriteC("Comments", info->mDescription);
        file.FieldWriteTS("LocalTime", info->mLocalTimeSpan);
        file.FieldWriteTS("ReferenceTime", info->mReferenceTimeSpan);
        WriteThumbnail(file, info->GetTakeThumbnail());
    }
}

} // namespace

void WriteExtensionSection(KOzaWriteContext& context, int mediaCount) {
    if (!context.File.IsBinary() || !context.File.ProjectCreateExtensionSection(false))
        return;

    KOzaScene& scene = context.Scene;
    Options summary;
    // The mark is also kept in the options of the running write, not only in the summary.
    summary.mTemplate = context.Options.mTemplate = IsTemplate(scene);
    summary.mPasswordProtected = context.Options.HasPassword();
    summary.SetContentCount(Options::kContentModel, scene.GetRootNode()->GetChildCount(true));
    summary.SetContentCount(Options::kContentCharacter, scene.GetCharacterCount());
    // Before version 6 only characters count as constraints: a scene with 2 characters and 5
    // constraints gets 2 there and 5 in newer files.
    summary.SetContentCount(Options::kContentConstraint, context.IsBeforeVersion6()
                                                             ? scene.GetCharacterCount()
                                                             : scene.GetConstraintCount());
    summary.SetContentCount(Options::kContentMedia, mediaCount);

    KArrayTemplate<const KOzaTakeInfo*> takeInfos;
    // The names are copies that have to be deleted below; the infos in the other list belong to
    // the scene.
    KArrayTemplate<KString*> names;
    // Without animation both the current name and the list stay empty, and the summary gets a
    // "Takes" block without takes.
    if (context.Options.GetOption(Options::kAnimation)) {
        summary.mCurrentTakeName = scene.GetCurrentTakeName();
        scene.FillTakeNameArray(names);
    }
    for (const KString* name : names) {
        // "Default" is left out, as are takes that are unknown or not selected. From "Default", a
        // selected "Walk" and an unselected "Run", only "Walk" is written.
        const KOzaTakeInfo* info = *name == "Default" ? nullptr : std::as_const(scene).GetTakeInfo(*name);
        if (info && info->mSelect)
            takeInfos.Add(info);
    }
    DeleteAndClear(names);
    WriteSummary(context.File, summary, scene.GetSceneInfo(), takeInfos);
    context.File.ProjectCloseSection();
}

void WriteSceneInfo(IOzaObject& file, KOzaSceneInfo* info) {
    if (!info)
        return;
    // The field has one text before version 6 and two from then on. The block without a name that
    // follows is its content and has to be opened after them.
    const KOza::WriteField field(file, "SceneInfo");
    file.FieldWriteC("SceneInfo::GlobalInfo");
    if (!file.IsBeforeVersion6())
        file.FieldWriteC("UserData");
    const KOza::WriteBlock block(file);
    // ReadSceneInfo goes by this type and returns nothing for another.
    file.FieldWriteC("Type", "UserData");
    file.FieldWriteI("Version", 100);
    WriteThumbnail(file, info->GetSceneThumbnail());

    const KOza::WriteBlock metaData(file, "MetaData");
    file.FieldWriteI("Version", 100);
    for (const KOzaMetaDataField& text : kMetaDataFields)
        file.FieldWriteC(text.Name, info->*text.Member);
}

void WriteThumbnail(IOzaObject& file, KOzaThumbnail* thumbnail) {
    if (!thumbnail || !thumbnail->GetThumbnailImage())
        return;
    const KOza::WriteBlock block(file, "Thumbnail");
    file.FieldWriteI("Version", 100);
    file.FieldWriteI("Format", thumbnail->GetDataFormat());
    file.FieldWriteI("Size", thumbnail->GetSize());
    // The pixels are written as they are; ReadThumbnail refuses a picture with another encoding
    // than 0.
    file.FieldWriteI("ImageEncoding", 0);

    // One number for each byte.
    const unsigned char* pixels = thumbnail->GetThumbnailImage();
    // FieldWriteIn wants integers, so the bytes are widened first: a byte of 255 becomes the
    // number 255. The vector has to live until that call is done.
    const std::vector<int, KSdkAllocator<int>> values(pixels, pixels + thumbnail->GetSizeInBytes());
    file.FieldWriteIn("ImageData", values.data(), static_cast<unsigned>(values.size()));
}

bool WriteOptionsInExtensionSection(IOzaObject& file, Options& options, bool replace) {
    // The result tells of the failure. The error is cleared so that the file isn't taken for a
    // broken one just because it has no summary.
    if (!file.ProjectCreateExtensionSection(replace)) {
        // Only binary files that can be written have room for it.
        file.GetError().ClearLastError();
        return false;
    }
    KArrayTemplate<const KOzaTakeInfo*> takeInfos;
    // Each take of the options is written, selected or not, unlike in WriteExtensionSection.
    for (const KOzaTakeInfo* info : options.mTakeInfos)
        takeInfos.Add(info);
    WriteSummary(file, options, options.mSceneInfo, takeInfos);
    // Closing can fail as well, and counts as not written.
    const bool written = file.ProjectCloseSection();
    if (!written)
        file.GetError().ClearLastError();
    return written;
}

} // namespace ozaplugins_200602
