/*
 * Fills materials, textures and videos from their blocks and merges those that are equal. From
 * version 6 on, an object takes most values from its properties and names its image file itself.
 * Before that, textures, cameras and lights hold only the name of a clip, so ReadMedia has to run
 * once they exist, to swap clip names for paths. Embedded images are extracted first, and the disk
 * is searched only if that yields nothing. Merging compares file names and uses the animated
 * textures noted in the context while reading, so it belongs after both.
 */
#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozamediafields.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#include "token/ktemporaryfilemanager.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

void SetShadingModel(KOza& file, KOzaMaterial& material) {
    KString model = file.FieldReadC("ShadingModel", "phong");
    // Only A to Z are changed, whatever the locale, so "Phong" and "PHONG" both end as "phong". A
    // missing field gives "phong" as well.
    for (int i = 0; i < model.GetLen(); ++i)
        if (model[i] >= 'A' && model[i] <= 'Z')
            model[i] += 'a' - 'A';
    material.SetShadingModel(model);
}

/// Properties of an object that animates them.
void ReadAnimatedProperties(KOzaReadContext& context, KOzaTakeNodeContainer& object) {
    // The order matters: the default take is updated from the properties, so these have to be read
    // first.
    context.ReadProperties(object);
    object.UpdateDefaultTakeFromProperties();
    object.PublishProperties();
}

/// What texture blocks of all versions have.
void ReadPlacement(KOza& file, KOzaTexture& texture) {
    // The texture's present values serve as defaults, so a block without the field leaves the
    // placement as it was.
    const auto readPair = [&](const char* name, const KOzaVector2& otherwise) {
        const double defaults[] = {otherwise[0], otherwise[1]};
        double values[2];
        file.FieldReadDn(name, values, defaults, 2);
        return KOzaVector2(values[0], values[1]);
    };
    texture.SetUVTranslation(readPair("ModelUVTranslation", texture.GetUVTranslation()));
    texture.SetUVScaling(readPair("ModelUVScaling", texture.GetUVScaling()));
    texture.SetAlphaSource(static_cast<KOzaTexture::EAlphaSource>(
        kAlphaSources.GetValue(file.FieldReadC("Texture_Alpha_Source", ""))));
    if (const KOza::ReadField cropping{file, "Cropping"}) {
        int values[4];
        file.FieldReadIn(values, 4);
        // The file orders the values left, right, top, bottom, but the setter wants left, top,
        // right, bottom. The values 1, 2, 3, 4 thus become SetCropping(1, 3, 2, 4).
        const auto [left, right, top, bottom] = values;
        texture.SetCropping(left, top, right, bottom);
    }
}

void ReadTextureBeforeVersion6(KOzaReadContext& context, KOzaTexture& texture) {
    KOza& file = context.File;
    // Noted for RemoveDuplicateTextures, which builds another key for a texture that moves.
    if (file.FieldGetInstanceCount("Animated") > 0)
        context.AnimatedTextures.insert(&texture);
    // This is the link to a clip: ReadMedia looks the name up later and sets the file names from
    // it.
    texture.SetMediaName(KString(file.FieldReadC("Media", "")));
    // One buffer serves all three fields. Translation and scaling fill two of its places, rotation
    // all three. Scaling has defaults of its own because 1, not 0, leaves a size unchanged.
    double values[3];
    const double none[] = {0, 0, 0};
    const double one[] = {1, 1};
    file.FieldReadDn("Translation", values, none, 2);
    texture.SetTranslation(values[0], values[1]);
    file.FieldReadDn("Rotation", values, none, 3);
    texture.SetRotation(values[0], values[1], values[2]);
    file.FieldReadDn("Scaling", values, one, 2);
    texture.SetScale(values[0], values[1]);
    // Values outside the range are pulled to its nearer end: 1.7 becomes 1 and -0.2 becomes 0.
    texture.SetDefaultAlpha(std::clamp(file.FieldReadD("TextureAlpha", texture.GetDefaultAlpha()), 0.0, 1.0));
    ReadPlacement(file, texture);
    texture.SetMappingType(static_cast<KOzaTexture::EMappingType>(
        kMappingTypes.GetValue(file.FieldReadC("Texture_Mapping_Type", ""))));
    texture.SetPlanarMappingNormal(static_cast<KOzaTexture::EPlanarMappingNormal>(
        kPlanarNormals.GetValue(file.FieldReadC("Texture_Planar_Mapping_Normal", ""))));
    texture.SetSwapUV(file.FieldReadI("SwapUV", 0) != 0);
    texture.SetMaterialUse(static_cast<KOzaTexture::EMaterialUse>(file.FieldReadI("MaterialMode", 0)));
    texture.SetTextureUse(
        static_cast<KOzaTexture::ETextureUse>(kTextureUses.GetValue(file.FieldReadC("TextureUse", ""))));
    // C++ leaves the order in which arguments are evaluated open. Reading WrapU in a statement of
    // its own makes sure that it comes before WrapV.
    const auto wrapU = static_cast<KOzaTexture::EWrapMode>(file.FieldReadI("WrapU", 0));
    texture.SetWrapMode(wrapU, static_cast<KOzaTexture::EWrapMode>(file.FieldReadI("WrapV", 0)));
    texture.SetBlendMode(static_cast<KOzaTexture::EBlendMode>(file.FieldReadI("BlendMode", 0)));
}

// Media files.

/// Where the image of a clip lies that the file does not contain: under its name, or where it stood beside
/// the scene file, whichever is there.
KString FindFile(KOza& file, const KString& name, const KString& relativeName) {
    const KString path = name.IsEmpty() ? KString() : KString(file.GetFullFilePath(name));
    const KString relativePath =
        relativeName.IsEmpty() ? KString() : KString(file.GetFullFilePath(relativeName));
    // A file under the full name wins. Without a relative name there is nothing else to try, so
    // the path is returned even if no file is there, and it is empty if the name was.
    if (FileExist(path) || relativePath.IsEmpty())
        return path;
    // The condition covers both tests, as || binds tighter than ?:. If neither file exists, the
    // full path is preferred, and the relative one is used only when there is no full path.
    return FileExist(relativePath) || path.IsEmpty() ? relativePath : path;
}

/// Gives an extracted image the format that it had before it was embedded, as far as the application can.
/// Answers the name of the file that has it. It stands alone in its folder, so no other is in the way.
KString ConvertBack(const KOzaSdkManager& manager, const KString& extracted, const KString& originalName) {
    ImageConverterBuffer buffer;
    // An extracted file that cannot be read as a TIFF stays as it is, under the name it has.
    if (!ReadFromTif(extracted, buffer, false))
        return extracted;
    buffer.SetOriginalFormat(false);
    buffer.SetOriginalFileName(originalName);

    // It shall bear the name of the original, but is a TIFF file.
    KString name = extracted;
    // Only the file name comes from the original; the folder stays that of the extracted file.
    // With "/tmp/x/a.tif" extracted and "/art/wood.png" as the original, the name becomes
    // "/tmp/x/wood.png" and then, by its extension, "/tmp/x/wood.tif".
    if (!IsPathHidden(originalName))
        name = MakeFullPath(ExtractDirectory(extracted), ExtractFileName(originalName, true));
    if (!TestFileExtension(name, "tif") && !TestFileExtension(name, "tiff"))
        name = ChangeFileExtension(name, ".tif");
    // Rename answers 0 on success. After a failure the file still has its old name, so that one is
    // returned and no converter is asked.
    if (KFile::Rename(extracted, name) != 0)
        return extracted;
    for (int i = 0; i < manager.GetKOzaImageConverterCount(); ++i) {
        // Each converter gets a fresh copy of the name, so what a failing one does to it cannot
        // reach the next. The first that succeeds decides; if none does, the TIFF remains the
        // result.
        KString restored = name;
        if (manager.GetKOzaImageConverter(i)->Convert(KOzaImageConverter::kAfterExtracting, restored, buffer))
            return restored;
    }
    return name;
}

/// The file that a clip's block embeds; empty when there is none.
KString ExtractMedia(KOzaReadContext& context, const KString& name, KString relativeName, bool isOriginal,
                     const KString& originalName) {
    const KOza::ReadField content{context.File, "Content"};
    // A folder is made only for content that has to be converted back. An empty name therefore
    // also means "no conversion" in the tests below.
    const KString folder = content && !isOriginal ? KMakeTemporaryDirectory() : KString();
    KString path = name;
    bool isCreated = false;
    if (!content || !context.File.FieldReadEmbeddedFile(path, relativeName, folder, &isCreated)) {
        // The error is kept only where content was present but could not be extracted; a block
        // without content is no failure. errno must be looked at before other calls can change it,
        // and try_emplace keeps the first error of a name.
        if (content && errno != 0)
            context.MissingImages.try_emplace(name, std::strerror(errno));
        // An empty path tells both callers to go on with FindFile.
        path.Empty();
    }
    // Several clips may share one file, which is converted for the first.
    if (isCreated && !folder.IsEmpty()) {
        path = ConvertBack(context.Manager, path, originalName);
        // From here on isCreated holds the answer of ReplaceEmbeddedFile, not that of the
        // extraction. The file is registered only after ConvertBack, because that may rename it
        // and an earlier entry would hold the old name.
        isCreated = context.File.ReplaceEmbeddedFile(name, path);
        ozaplugins_200602_KOzaObject::GetTempFileManager()->AddFile(path, isCreated);
    }
    // The new folder is of no use if nothing was extracted or if the clip shares a file that lies
    // elsewhere, so it goes again. If the result lies in it, it has to stay.
    if (!folder.IsEmpty() && ExtractDirectory(path) != folder)
        KDirectoryRemove(folder, true);
    return path;
}

/// The image of a clip as a file before version 6 names it.
struct ClipImage {
    KString Path;
    KString RelativeName;
};
using ClipImages = std::map<KString, ClipImage>;

/// The clips of a file before version 6, by name. Of one name, the first counts.
void ReadClips(KOzaReadContext& context, ClipImages& images) {
    KOza& file = context.File;
    const KOza::ReadBlock media{file, "Media"};
    if (!media)
        return;
    const KOza::ReadBlock videos{file, "Video"};
    while (const KOza::ReadField video{file, "Video"}) {
        // The name is a value of the field itself, so it is read before the block behind it is
        // opened.
        const KString clipName = file.FieldReadC();
        const KOza::ReadBlock block{file};
        // A clip enters the map only once a path was found for it. A later clip of the same name
        // is therefore still considered if the earlier one gave none.
        if (!videos || !block || clipName.IsEmpty() || images.count(clipName) > 0 ||
            std::strcmp(file.FieldReadC("Type", ""), "Clip") != 0)
            continue;
        // A missing version counts as 100, which says nothing of the origin. Such a clip is
        // treated as being in its original format, so it is extracted without conversion. From 101
        // on, the OriginalFormat field decides.
        const bool knowsOrigin = file.FieldReadI("Version", 100) > 100;
        const bool isOriginal = !knowsOrigin || file.FieldReadI("OriginalFormat", 1) != 0;
        const KString originalName = knowsOrigin ? file.FieldReadC("OriginalFilename", "") : "";
        const KString name = file.FieldReadC("Filename", "");
        const KString relativeName = file.FieldReadC("RelativeFilename", "");
        KString path = ExtractMedia(context, name, relativeName, isOriginal, originalName);
        if (path.IsEmpty())
            path = FindFile(file, name, relativeName);
        if (!path.IsEmpty())
            images[clipName] = {KCleanPath(path), GetRelativeImageName(file, path, relativeName)};
    }
}

// Merging.

/// Puts the survivor wherever the duplicate was used. Whoever hears of it may end either.
template <typename Medium>
void Replace(const KOzaReference<Medium>& duplicate, const KOzaReference<Medium>& survivor) {
    if (!duplicate)
        return;
    // The survivor is tested on every turn because a connection made in the turn before may have
    // ended it. Users that are connected to it already are left out, so they do not get it twice.
    for (KPlug* user : duplicate->GetPropertyHandler()->template GetDestinations<KPlug>()) {
        if (survivor && !user->IsConnectedSrc(survivor->GetPropertyHandler()))
            user->ConnectSrc(survivor->GetPropertyHandler());
    }
}

/// The key with all digits of some numbers behind it. Equal numbers make equal keys, 0 and -0 too.
KString AddToKey(KString key, std::initializer_list<double> numbers) {
    // Adding 0.0 turns -0.0 into +0.0, so no sign gets into the text. Seventeen significant digits
    // are enough to tell any two different doubles apart.
    for (const double number : numbers)
        key += KString("|") + KNumberText::General(number + 0.0, 17);
    return key;
}

/// Of the entity's media that are equal, the first takes the place of the others. Only those that the key
/// calls alike are compared, so it holds whatever may differ in thousands of them.
template <typename Medium, typename LayerElement>
void RemoveDuplicates(KOzaReadContext& context, int count, const std::function<Medium*(int)>& get,
                      const std::function<KString(const Medium&)>& getKey,
                      const std::function<void(Medium*)>& destroy) {
    // Media with the same key may still be unequal, hence a list for each key. For 1000 media with
    // different keys this takes 1000 lookups in place of 499500 comparisons of pairs.
    std::map<KString, std::vector<Medium*>> survivors;
    std::map<Medium*, Medium*> replaced;
    // References are used instead of plain pointers because objects may end while others are being
    // replaced, which the tests in Replace and below notice.
    std::vector<std::pair<KOzaReference<Medium>, KOzaReference<Medium>>> duplicates;
    for (int i = 0; i < count; ++i) {
        Medium* medium = get(i);
        std::vector<Medium*>& alike = survivors[getKey(*medium)];
        const auto found =
            std::find_if(alike.begin(), alike.end(), [&](const Medium* other) { return *other == *medium; });
        if (found != alike.end()) {
            // Only survivors are in the list, so a duplicate never points to another duplicate. If
            // A, B and C are equal, both B and C lead to A.
            replaced[medium] = *found;
            duplicates.emplace_back(medium, *found);
        } else if (*medium == *medium) {
            // Values that are no numbers equal nothing, not even themselves.
            alike.push_back(medium);
        }
    }
    if (duplicates.empty())
        return;

    KOzaEntity& entity = *context.Scene.GetEntity();
    for (int i = 0; i < entity.GetNodeCount(); ++i) {
        KOzaGeometry* geometry = entity.GetNode(i)->GetGeometry();
        for (int layer = 0; geometry && layer < geometry->GetLayerCount(); ++layer) {
            LayerElement* element = geometry->GetLayer(layer)->template Get<LayerElement>();
            // Layer elements hold plain pointers to the media. They have to be redirected before
            // anything is destroyed, or they would point to objects that are gone. A geometry met
            // again through another node is no problem, as survivors are not keys of the map.
            for (int j = 0; element && j < element->mDirectArray.GetCount(); ++j)
                if (const auto found = replaced.find(element->mDirectArray[j]); found != replaced.end())
                    element->mDirectArray.SetAt(j, found->second);
        }
    }
    // Destroying waits until now because the first loop fetches media by index up to a count taken
    // beforehand. The duplicate is tested again since reconnecting its users may have ended it.
    for (const auto& [duplicate, survivor] : duplicates) {
        Replace(duplicate, survivor);
        if (duplicate)
            destroy(duplicate);
    }
}

} // namespace

// From version 6 on, the fields are read straight from the current block and the properties bring
// the rest. Before that, the name is a value of the field and the block is opened here, so a
// material without a block still gets its name.
void ReadKOzaMaterial(KOzaReadContext& context, KOzaMaterial& material) {
    KOza& file = context.File;
    if (!context.IsBeforeVersion6()) {
        SetShadingModel(file, material);
        material.SetMultiLayer(file.FieldReadI("MultiLayer", 0) != 0);
        return ReadAnimatedProperties(context, material);
    }

    material.SetName(KString(file.FieldReadC()), true);
    const KOza::ReadBlock block{file};
    if (!block)
        return;
    SetShadingModel(file, material);
    for (const MaterialColor& color : kMaterialColors)
        (material.*color.Set)(KOzaReadTriple(file, color.Name, (material.*color.Get)()));
    // The value is brought from the scale of the file to one where the top is 1: 50 in percent and
    // 64 of 128 both give 0.5. Without the field the material keeps its default.
    if (const KOza::ReadField shininess{file, "Shininess"})
        material.SetDefaultShininess(file.FieldReadD() / (IsShininessInPercent(file) ? 100 : 128));
    material.SetDefaultReflectivity(file.FieldReadD("Reflectivity", material.GetDefaultReflectivity()));
    material.SetDefaultOpacity(file.FieldReadD("Alpha", material.GetDefaultOpacity()));
}

void ReadKOzaTexture(KOzaReadContext& context, KOzaTexture& texture) {
    KOza& file = context.File;
    if (context.IsBeforeVersion6()) {
        texture.SetName(KString(file.FieldReadC()), true);
        if (const KOza::ReadBlock block{file})
            ReadTextureBeforeVersion6(context, texture);
        return;
    }
    texture.SetName(KString(file.FieldReadC("TextureName", texture.GetName())), true);
    const KString relativeName = file.FieldReadC("RelativeFilename", "");
    texture.SetFileName(FindFile(file, file.FieldReadC("FileName", ""), relativeName));
    texture.SetRelativeFileName(relativeName);
    texture.SetMediaName(KString(file.FieldReadC("Media", "")));
    // Properties come before the placement, so the placement fields of the block have the last
    // word and fall back on what the texture holds by then.
    ReadAnimatedProperties(context, texture);
    ReadPlacement(file, texture);
}

void ReadKOzaVideo(KOzaReadContext& context, KOzaVideo& video) {
    KOza& file = context.File;
    ReadAnimatedProperties(context, video);
    video.ImageTextureSetMipMap(file.FieldReadI("UseMipMap", 0) != 0);
    if (file.FieldReadI("Version", 0) > 100) {
        video.SetOriginalFormat(file.FieldReadI("OriginalFormat", 0) != 0);
        video.SetOriginalFilename(KString(file.FieldReadC("OriginalFilename", "")));
    }
    // The file name is not read from a field here but taken from the video after its properties
    // were read. A null pointer becomes an empty text, which FindFile can test.
    const KString name = video.GetFileName() ? video.GetFileName() : "";
    const KString relativeName = file.FieldReadC("RelativeFilename", "");
    // The original format and name have to be set by now, as they decide whether the extracted
    // image is converted and what it is called.
    KString path =
        ExtractMedia(context, name, relativeName, video.GetOriginalFormat(), video.GetOriginalFilename());
    if (path.IsEmpty())
        path = FindFile(file, name, relativeName);
    video.SetFileName(path);
    video.SetRelativeFileName(GetRelativeImageName(file, path, relativeName));
}

void ReadMedia(KOzaReadContext& context) {
    if (!context.IsBeforeVersion6())
        return;
    ClipImages images;
    ReadClips(context, images);
    // The pointers lead into the map, which stays unchanged after ReadClips, so they hold until
    // the end of the method. A null or unknown name gives null, and the object then keeps the
    // names it has.
    const auto find = [&](const char* clipName) {
        const auto found = clipName ? images.find(clipName) : images.end();
        return found == images.end() ? nullptr : &found->second;
    };

    KOzaEntity& entity = *context.Scene.GetEntity();
    for (int i = 0; i < entity.GetTextureCount(); ++i) {
        KOzaTexture& texture = *entity.GetTexture(i);
        if (const ClipImage* image = find(texture.GetMediaName())) {
            texture.SetFileName(image->Path);
            texture.SetRelativeFileName(image->RelativeName);
        }
    }
    for (int i = 0; i < entity.GetNodeCount(); ++i) {
        if (KOzaCamera* camera = entity.GetNode(i)->GetCamera())
            if (const ClipImage* image = find(camera->GetBackgroundMediaName())) {
                camera->SetBackgroundFileName(image->Path);
                camera->SetBackgroundRelativeFileName(image->RelativeName);
            }
        // A light has no separate media name: its file name holds that of the clip until the path
        // overwrites it here.
        if (KOzaLight* light = entity.GetNode(i)->GetLight())
            if (const ClipImage* image = find(light->GetFileName()))
                light->SetFileName(image->Path);
    }
}

void RemoveDuplicateTextures(KOzaReadContext& context) {
    KOzaEntity& entity = *context.Scene.GetEntity();
    RemoveDuplicates<KOzaTexture, KOzaLayerElementTexture>(
        context, entity.GetTextureCount(), [&](int i) { return entity.GetTexture(i); },
        [&](const KOzaTexture& texture) {
            // Of two textures that look alike at first, one may move, and takes know it by its whole name.
            KString key = KString("animated ") + texture.GetName();
            // The modes are no part of the comparison, but are seen.
            if (context.AnimatedTextures.count(&texture) == 0)
                key = AddToKey(texture.GetComparedName(),
                               {double(texture.GetWrapModeU()), double(texture.GetWrapModeV()),
                                double(texture.GetBlendMode())}) +
                      "|" + texture.GetMediaName();
            // The bars keep neighbouring texts apart, so that "ab" with "c" and "a" with "bc" make
            // different keys.
            key += KString("|") + texture.GetFileName() + "|" + texture.GetTextureType();
            const KOzaVector2& translation = texture.GetUVTranslation();
            const KOzaVector2& scaling = texture.GetUVScaling();
            return AddToKey(key, {texture.GetTranslationU(), texture.GetTranslationV(),
                                  texture.GetRotationU(), texture.GetRotationV(), texture.GetRotationW(),
                                  texture.GetScaleU(), texture.GetScaleV(), texture.GetDefaultAlpha(),
                                  translation[0], translation[1], scaling[0], scaling[1],
                                  double(texture.GetCroppingLeft()), double(texture.GetCroppingTop()),
                                  double(texture.GetCroppingRight()), double(texture.GetCroppingBottom())});
        },
        [&](KOzaTexture* texture) { context.Manager.DestroyKOzaTexture(texture); });
}

void RemoveDuplicateMaterials(KOzaReadContext& context) {
    KOzaEntity& entity = *context.Scene.GetEntity();
    RemoveDuplicates<KOzaMaterial, KOzaLayerElementMaterial>(
        context, entity.GetMaterialCount(), [&](int i) { return entity.GetMaterial(i); },
        [](const KOzaMaterial& material) {
            // The shading model is put in lower case in a copy, so "Phong" and "phong" lead to the
            // same key while the material keeps its own spelling. A shared key only makes two
            // materials candidates; their comparison still decides.
            KString key =
                AddToKey(KString(material.GetName()) + "|" + KString(material.GetShadingModel()).Lower(),
                         {material.GetOpacity(), material.GetShininess(), material.GetReflectivity()});
            for (const MaterialColor& row : kMaterialColors) {
                const KOzaColor color = (material.*row.Get)();
                key = AddToKey(key, {color.mRed, color.mGreen, color.mBlue});
            }
            return key;
        },
        [&](KOzaMaterial* material) { context.Manager.DestroyKOzaMaterial(material); });
}

} // namespace ozaplugins_200602
