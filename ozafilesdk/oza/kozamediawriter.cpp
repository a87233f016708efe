/*
 * Writes the materials, textures and video clips of a scene in one of two layouts: before version
 * 6 the values have fields of their own, and later most of them go through
 * context.WriteProperties. Images pass through MediaFile, which decides whether their content goes
 * into the scene file, and through ConvertedImages, which lets converters replace them first.
 * WriteVideos leaves converted names in the clips of the scene until WriteTextures puts the old
 * ones back, so it has to run first. For the older layout, WriteMedia makes up clips from textures
 * and cameras and gives both the media names that the texture blocks then write.
 */
#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kname.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozamediafields.h"

#include <cerrno>
#include <cstring>
#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Only the letters A to Z change; other bytes, such as those of UTF-8 text, stay as they are.
KString ToLowerCase(const char* text) {
    KString lower(text);
    for (int i = 0; i < lower.GetLen(); ++i)
        if (lower[i] >= 'A' && lower[i] <= 'Z')
            lower[i] += 'a' - 'A';
    return lower;
}

void WritePair(KOza& file, const char* name, double first, double second) {
    const double values[] = {first, second};
    file.FieldWriteDn(name, values, 2);
}

/// The channels that are animated in some take, in two fields that say the same.
void WriteAnimatedNames(KOza& file, std::initializer_list<std::pair<const char*, bool>> channels) {
    // Without an animated channel neither field is written. With Translation and Alpha animated,
    // both fields are, and each lists "Translation" and "Alpha" in the order of the argument.
    bool isAny = false;
    for (const auto& channel : channels)
        isAny = isAny || channel.second;
    for (const char* name : {"AnimatedProperty", "Animated"}) {
        if (!isAny)
            return;
        const KOza::WriteField field(file, name);
        for (const auto& [channel, isAnimated] : channels)
            if (isAnimated)
                file.FieldWriteC(channel);
    }
}

/// What texture blocks of all versions have.
void WritePlacement(KOza& file, const KOzaTexture& texture) {
    WritePair(file, "ModelUVTranslation", texture.GetUVTranslation()[0], texture.GetUVTranslation()[1]);
    WritePair(file, "ModelUVScaling", texture.GetUVScaling()[0], texture.GetUVScaling()[1]);
}
void WriteAlphaAndCropping(KOza& file, const KOzaTexture& texture) {
    file.FieldWriteC("Texture_Alpha_Source", kAlphaSources.GetText(texture.GetAlphaSource(), "None"));
    // The order is left, right, top, bottom, and the numbers have no names in the file, so it must
    // not change.
    const int cropping[] = {texture.GetCroppingLeft(), texture.GetCroppingRight(), texture.GetCroppingTop(),
                            texture.GetCroppingBottom()};
    file.FieldWriteIn("Cropping", cropping, 4);
}

void WriteTextureBeforeVersion6(KOzaWriteContext& context, const KOzaTexture& texture) {
    KOza& file = context.File;
    file.FieldWriteC("Media", texture.GetMediaName());
    WritePair(file, "Translation", texture.GetTranslationU(), texture.GetTranslationV());
    WritePair(file, "Scaling", texture.GetScaleU(), texture.GetScaleV());
    WritePlacement(file, texture);
    const double rotation[] = {texture.GetRotationU(), texture.GetRotationV(), texture.GetRotationW()};
    file.FieldWriteDn("Rotation", rotation, 3);
    file.FieldWriteD("TextureAlpha", texture.GetDefaultAlpha());
    WriteAlphaAndCropping(file, texture);
    file.FieldWriteC("Texture_Mapping_Type", kMappingTypes.GetText(texture.GetMappingType(), "UV"));
    file.FieldWriteC("Texture_Planar_Mapping_Normal",
                     kPlanarNormals.GetText(texture.GetPlanarMappingNormal(), "X"));
    file.FieldWriteI("SwapUV", texture.GetSwapUV());
    file.FieldWriteI("MaterialMode", texture.GetMaterialUse());
    file.FieldWriteC("TextureUse", kTextureUses.GetText(texture.GetTextureUse(), "Standard"));
    file.FieldWriteI("WrapU", texture.GetWrapModeU());
    file.FieldWriteI("WrapV", texture.GetWrapModeV());
    file.FieldWriteI("BlendMode", texture.GetBlendMode());
    const KOzaAnimatedTexture animated = context.AnimatedTextures[&texture];
    WriteAnimatedNames(file, {{"Translation", animated.Translation},
                              {"Rotation", animated.Rotation},
                              {"Scaling", animated.Scaling},
                              {"Alpha", animated.Alpha}});
}

void WriteMaterialBeforeVersion6(KOzaWriteContext& context, const KOzaMaterial& material) {
    KOza& file = context.File;
    for (const MaterialColor& color : kMaterialColors)
        KOzaWriteTriple(file, color.Name, (material.*color.Get)());
    // The file holds a hundred times the value of the scene here: 0.2 is written as 20. Opacity
    // and reflectivity are written unscaled.
    file.FieldWriteD("Shininess", material.GetDefaultShininess() * 100);
    file.FieldWriteD("Alpha", material.GetDefaultOpacity());
    file.FieldWriteD("Reflectivity", material.GetDefaultReflectivity());
    const KOzaAnimatedMaterial animated = context.AnimatedMaterials[&material];
    WriteAnimatedNames(file, {{"Emissive", animated.Emissive},
                              {"Ambient", animated.Ambient},
                              {"Diffuse", animated.Diffuse},
                              {"Specular", animated.Specular},
                              {"Opacity", animated.Opacity},
                              {"Reflectivity", animated.Reflectivity},
                              {"Shininess", animated.Shininess}});
}

// Media files.

/// The name with the extension of TIFF files, and a number when a file has that already.
KString FindFreeTifName(const char* name) {
    // For "a/wood.png" this tries "a/wood.tif" first, and then names of the form "a/wood_N.tif"
    // with a number N for which no file exists. The name is not reserved: it stays free only until
    // somebody creates such a file, so the caller writes it at once.
    const KString plain = ChangeFileExtension(name, ".tif");
    if (!FileExist(plain))
        return plain;
    const auto getNumbered = [&](int number) {
        return ChangeFileExtension(name, "") + "_" + number + ".tif";
    };
    return getNumbered(kFindFreeNumber([&](int number) { return FileExist(getNumbered(number)); }));
}

/// The images that applications have converted before they are embedded. Their files last as long as this
/// object: the scene file holds the content of each name once, so no two images may have one.
class ConvertedImages {
public:
    explicit ConvertedImages(KOzaSdkManager& manager) : mManager(manager) {}
    ~ConvertedImages() {
        // A name that maps to itself is the user's own file, which must stay. Only files that
        // Convert has written are removed.
        for (const auto& [original, converted] : mNames)
            if (converted != original)
                KFile::Remove(converted);
    }
    ConvertedImages(const ConvertedImages&) = delete;
    ConvertedImages& operator=(const ConvertedImages&) = delete;

    /// The file to embed for an image: its own, or a converted one.
    const KString& Get(const KString& original) {
        // The entry starts as the original, and only a new one is converted. So converters run
        // once for each name, even when they decline it, and a clip that shows the same image
        // again gets the same file. The reference that is returned stays good while more names are
        // added, since a map does not move its elements.
        const auto [known, isNew] = mNames.try_emplace(original, original);
        if (isNew)
            known->second = Convert(original);
        return known->second;
    }

private:
    // Asks the converters in turn until one reports success or leaves a valid buffer, then writes
    // that buffer into a new TIFF file. Whatever fails on the way, the answer is the original
    // name, so the caller can go on without a check.
    KString Convert(const KString& original) {
        ImageConverterBuffer buffer;
        buffer.SetOriginalFormat(true);
        buffer.SetOriginalFileName(original);
        KString name;
        bool isConverted = false;
        for (int i = 0; i < mManager.GetKOzaImageConverterCount() && !isConverted && !buffer.mValid; ++i) {
            // Each converter gets the name afresh, because the one before may have changed it
            // without converting anything.
            name = original;
            isConverted = mManager.GetKOzaImageConverter(i)->Convert(KOzaImageConverter::kBeforeEmbedding,
                                                                     name, buffer);
        }
        // Nothing but a whole image takes the place of the original, and no file is written over.
        if (!isConverted || !buffer.mValid || !buffer.mAllocated || name == original)
            return original;
        // The converter's name serves only as a base: its extension gives way to .tif, and a
        // number is added where such a file exists.
        name = FindFreeTifName(name);
        if (WriteToTif(name, true, buffer))
            return name;
        // A write that failed halfway may leave a part of the file behind. It is not in mNames
        // under this name, so the destructor would not remove it.
        KFile::Remove(name);
        return original;
    }

    KOzaSdkManager& mManager;
    /// By the names of the originals.
    std::map<KString, KString> mNames;
};

/// Whether a name can be that of an image. Lights that throw none may have their own name for one.
bool IsImageName(const KString& name) { return name.Find('.') >= 0 || name.Find('/') >= 0; }

/// A media file on its way into the scene file, or beside it.
class MediaFile {
public:
    MediaFile(KOzaWriteContext& context, ConvertedImages& converted, const KString& name,
              const KString& relativeName)
        : mContext(context), mFile(context.File), mName(name), mOriginalName(name) {
        // What was extracted into a temporary folder may have no other copy that lasts.
        mIsEmbedded = mFile.IsBinary() && (context.Options.GetOption(KStreamOptionsOza::kEmbedMedia) ||
                                           KIsInOwnTemporaryDirectory(name));
        // Converting is only worthwhile for content that is embedded. Otherwise mName stays the
        // original, and the scene file refers to the user's own file. The relative name below is
        // derived from mName, so it has to come after this.
        if (mIsEmbedded)
            mName = converted.Get(name);
        mRelativeName = GetRelativeImageName(mFile, mName, relativeName);
    }

    // True only for an embedded image that a converter has replaced; the names of other images
    // never differ.
    bool IsConverted() const { return mName != mOriginalName; }
    const KString& GetName() const { return mName; }
    const KString& GetRelativeName() const { return mRelativeName; }

    void WriteOrigin() {
        if (!mIsEmbedded)
            return;
        // These fields tell readers where embedded content came from: OriginalFormat is 1 for the
        // bytes of the user's own file and 0 for a converted one, and OriginalFilename is the name
        // before conversion in both cases.
        mFile.FieldWriteI("Version", 101);
        mFile.FieldWriteI("OriginalFormat", !IsConverted());
        mFile.FieldWriteC("OriginalFilename", mOriginalName);
    }

    void WriteContent() {
        mFile.FieldWriteC("Filename", mName);
        mFile.FieldWriteC("RelativeFilename", mRelativeName);
        if (!mIsEmbedded)
            return;
        // A file that is not embedded leaves the field empty, and readers look for it by its name. They begin
        // at the scene's folder when the name is relative.
        const KOza::WriteField content(mFile, "Content");
        // The name is tried as it stands first, and only when that is no regular file, as the
        // scene file completes it. The content comes from the source found so, but is stored under
        // mName, the name that the field "Filename" has.
        const KString fullName = mFile.GetFullFilePath(mName);
        const KString& source = FileIsRegular(mName) ? mName : fullName;
        // A regular file that is no image is not embedded but reported. A file that cannot be
        // found goes on to the second branch, where the embedding fails and the system's reason is
        // kept. It is not reported when its name cannot be that of an image, or when the scene
        // file itself has an error, since the image is not to blame then. The first reason for a
        // name stays.
        if (FileIsRegular(source) && !IsImageFile(source))
            mContext.MissingImages.try_emplace(mName, "It is no image");
        else if (!mFile.FieldWriteEmbeddedFile(mName, source) && IsImageName(mName) &&
                 mFile.GetLastErrorID() == kOzaErrorNone)
            mContext.MissingImages.try_emplace(mName, std::strerror(errno));
    }

private:
    KOzaWriteContext& mContext;
    KOza& mFile;
    KString mName;
    KString mOriginalName;
    KString mRelativeName;
    bool mIsEmbedded = false;
};

/// The clips of a file before version 6, each image once, and each with a name of its own.
class ClipList {
public:
    /// Answers the name of the clip that shows the file. The relative name counts while the file is missing.
    KString Add(const char* fileName, const char* relativeName, bool keepExtension) {
        // A null name counts as an empty one. Paths are cleaned before they are compared, so that
        // two spellings of one path can lead to the same clip.
        const KString path = KCleanPath(fileName ? fileName : "");
        const KString base = ExtractFileName(path, keepExtension);
        // Without a path or a file name there is nothing to show, so no clip is added.
        if (path.IsEmpty() || base.IsEmpty())
            return base;
        // Places count from 1 because 0 is the answer for a path that is not in the set. A known
        // path keeps the name of its first use, whatever keepExtension says: if a texture has
        // listed "wood.png" as "wood", a camera with the same file gets "wood" too. A relative
        // name is only filled in where there was none.
        if (const auto known = static_cast<int>(mPlaces.Get(path))) {
            if (mRelativeNames[known - 1]->IsEmpty())
                *mRelativeNames[known - 1] = relativeName;
            return *mNames[known - 1];
        }
        KString name = base;
        // Different paths may end in the same file name. The first "wood" keeps it, with 1 as its
        // next number; the second becomes "wood1" and the third "wood2". If a file that is really
        // called "wood1" came earlier, the second "wood" finds that name taken and goes on to
        // "wood2". The number is stored with the base and not with the name tried, so the search
        // does not begin again from 1.
        while (mTaken.Get(name)) {
            const std::uintptr_t number = mTaken.Get(base);
            name = base + static_cast<int>(number);
            mTaken.Remove(base);
            mTaken.Add(base, number + 1);
        }
        // The new name is a base for later files as well. Its number must not be 0, which would
        // mean that the name is free.
        mTaken.Add(name, 1);
        mNames.Add(new KString(name));
        mPaths.Add(new KString(path));
        mRelativeNames.Add(new KString(relativeName));
        // The count is taken after the name has been added, which makes it the place of this clip
        // counted from 1.
        mPlaces.Add(path, mNames.GetCount());
        return name;
    }
    ClipList() {
        // Paths that differ only in case may be different files, so they get clips of their own.
        mPlaces.SetCaseSensitive(true);
        mTaken.SetCaseSensitive(true);
    }
    ~ClipList() {
        // The arrays hold strings made with new, which belong to this list. That is why it cannot
        // be copied: two lists would delete the same strings.
        DeleteAndClear(mNames);
        DeleteAndClear(mPaths);
        DeleteAndClear(mRelativeNames);
    }
    ClipList(const ClipList&) = delete;
    ClipList& operator=(const ClipList&) = delete;

    int GetCount() const { return mNames.GetCount(); }
    const KString& GetName(int index) const { return *mNames[index]; }
    const KString& GetPath(int index) const { return *mPaths[index]; }
    const KString& GetRelativeName(int index) const { return *mRelativeNames[index]; }

private:
    // The three arrays run in parallel: one index means the same clip in each, so Add has to
    // extend all of them together.
    KArrayTemplate<KString*> mNames;
    KArrayTemplate<KString*> mPaths;
    KArrayTemplate<KString*> mRelativeNames;
    /// Counted from 1.
    KCharPtrSet mPlaces;
    /// Each with the next number to try behind it.
    KCharPtrSet mTaken;
};

} // namespace

void WriteMaterials(KOzaWriteContext& context) {
    for (int i = 0; i < context.Scene.GetEntity()->GetMaterialCount(); ++i)
        WriteKOzaMaterial(context, *context.Scene.GetEntity()->GetMaterial(i));
}

void WriteKOzaMaterial(KOzaWriteContext& context, KOzaMaterial& material) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    // The field is declared before the block and so ends after it, which keeps them nested
    // properly in the file. This also holds for the early return below, since the older fields are
    // written before either of them ends.
    const KOza::WriteField field(file, "Material");
    file.FieldWriteC(material.GetName());
    if (!isBefore)
        file.FieldWriteC(material.GetTypeName());
    const KOza::WriteBlock block(file);
    file.FieldWriteI("Version", isBefore ? 100 : 101);
    file.FieldWriteC("ShadingModel", ToLowerCase(material.GetShadingModel()));
    if (isBefore)
        return WriteMaterialBeforeVersion6(context, material);
    file.FieldWriteI("MultiLayer", material.GetMultiLayer());
    context.WriteProperties(material);
}

void WriteTextures(KOzaWriteContext& context) {
    // Textures are written while the clips still have the names of converted images. The old names
    // may return only after this loop.
    for (int i = 0; i < context.Scene.GetEntity()->GetTextureCount(); ++i)
        WriteKOzaTexture(context, *context.Scene.GetEntity()->GetTexture(i));

    // The clips show their own images again, and their textures follow.
    for (const auto& [clip, name] : context.ConvertedClips) {
        clip->SetFileName(name);
        clip->SetRelativeFileName(GetRelativeImageName(context.File, name, ""));
    }
    // A name must be put back only once: a later call would otherwise overwrite what the clips
    // have been given since.
    context.ConvertedClips.clear();
}

void WriteKOzaTexture(KOzaWriteContext& context, KOzaTexture& texture) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    const KOza::WriteField field(file, "Texture");
    file.FieldWriteC(texture.GetName());
    if (!isBefore)
        file.FieldWriteC(texture.GetTypeName());
    const KOza::WriteBlock block(file);
    file.FieldWriteC("Type", texture.GetTextureType());
    file.FieldWriteI("Version", 202);
    file.FieldWriteC("TextureName", texture.GetName());
    if (isBefore)
        return WriteTextureBeforeVersion6(context, texture);
    context.WriteProperties(texture);
    // The prefix makes this the full name of a clip; the older layout writes the media name
    // without it.
    file.FieldWriteC("Media", KOzaSdkManager::PrefixName("Video::", texture.GetMediaName()));
    file.FieldWriteC("FileName", texture.GetFileName());
    file.FieldWriteC("RelativeFilename", texture.GetRelativeFileName());
    WritePlacement(file, texture);
    WriteAlphaAndCropping(file, texture);
}

void WriteVideos(KOzaWriteContext& context) {
    KOza& file = context.File;
    KOzaEntity& entity = *context.Scene.GetEntity();
    // The converted files last until all clips are written and are then removed, while the clips
    // still bear their names. WriteTextures has to follow to give them back their own.
    ConvertedImages converted(context.Manager);
    for (int i = 0; i < entity.GetVideoCount(); ++i) {
        KOzaVideo& video = *entity.GetVideo(i);
        const KString name = video.GetFileName() ? video.GetFileName() : "";
        const KOza::WriteField field(file, "Video");
        file.FieldWriteC(video.GetName());
        file.FieldWriteC(video.GetTypeName());
        const KOza::WriteBlock block(file);
        file.FieldWriteC("Type", video.GetTypeName());

        MediaFile media(context, converted, name, video.GetRelativeFileName());
        // Only clips whose name really changes are noted, each with the name that it had before.
        if (media.IsConverted())
            context.ConvertedClips.emplace_back(&video, name);
        // This comes before WriteProperties, so that the properties are written with the name
        // under which the content is embedded.
        video.SetFileName(media.GetName());
        video.SetRelativeFileName(media.GetRelativeName());
        context.WriteProperties(video);
        file.FieldWriteI("UseMipMap", video.ImageTextureGetMipMap());
        media.WriteOrigin();
        media.WriteContent();
    }
}

int WriteMedia(KOzaWriteContext& context) {
    // Everything that shows an image gets the name of its clip.
    ClipList clips;
    KOzaEntity& entity = *context.Scene.GetEntity();
    // Textures come before cameras, so a file that both show is named without its extension. The
    // texture blocks write these media names, so they have to be written after this.
    for (int i = 0; i < entity.GetTextureCount(); ++i) {
        KOzaTexture& texture = *entity.GetTexture(i);
        texture.SetMediaName(clips.Add(texture.GetFileName(), texture.GetRelativeFileName(), false));
    }
    for (int i = 0; i < entity.GetNodeCount(); ++i)
        if (KOzaCamera* camera = entity.GetNode(i)->GetCamera())
            camera->SetBackgroundMediaName(
                clips.Add(camera->GetBackgroundFileName(), camera->GetBackgroundRelativeFileName(), true));

    KOza& file = context.File;
    const KOza::WriteBlock media(file, "Media");
    const KOza::WriteBlock videos(file, "Video");
    ConvertedImages converted(context.Manager);
    for (int i = 0; i < clips.GetCount(); ++i) {
        const KOza::WriteField field(file, "Video");
        file.FieldWriteC(clips.GetName(i));
        const KOza::WriteBlock block(file);
        file.FieldWriteC("Type", "Clip");
        // The scene has nothing to be put back here: a converted name goes into the file only, and
        // the textures and cameras refer to the clip by its own name.
        MediaFile clip(context, converted, clips.GetPath(i), clips.GetRelativeName(i));
        clip.WriteOrigin();
        clip.WriteContent();
    }
    return clips.GetCount();
}

} // namespace ozaplugins_200602
