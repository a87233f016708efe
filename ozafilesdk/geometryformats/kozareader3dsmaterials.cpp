/*
 * Turns the materials of the 3DS database into SDK materials and textures and keeps them for the
 * meshes to find by name. ImportMaterials needs an open mDatabase and passes the maps of a record
 * to ImportTexture, which has PlaceTexture lay out the image. The results go into mLooks, with
 * mLooksByName as its index. ConvertGroups asks FindLook for the material of a face group, so
 * materials must be imported before meshes.
 */
#include "kbaselib/ktrigonometry.h"
#include "ozafilesdk/geometryformats/kozareader3ds.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

void ConvertMaterial(const material3ds& record, KOzaMaterial& material) {
    constexpr double kFullSpecularStrength = 0.75;
    material.SetAmbient(ConvColor3DStoQv(record.ambient));
    material.SetDiffuse(ConvColor3DStoQv(record.diffuse));
    // A strength of 0.75 gives a factor of 1, and 0.375 gives 0.5.
    material.SetSpecular(ConvColor3DStoQv(record.specular, record.shinstrength / kFullSpecularStrength));
    material.SetShininess(2.0 * record.shininess);
    material.SetEmissive(ConvColor3DStoQv(record.diffuse, record.selfillumpct));
    material.SetOpacity(1.0 - record.transparency);
}

/// Where the image lies on the surface. The file turns and scales it about its middle.
void PlaceTexture(const bitmap3ds& map, KOzaTexture& texture) {
    // The translation has to make up for scaling about the corner: with a scale of 2 and no
    // offset, u is -1 and the translation -0.5, so the middle stays put, as 2 * 0.5 - 0.5 = 0.5.
    double u = -map.uscale * (map.uoffset + 0.5);
    double v = -map.vscale * (0.5 - map.voffset);
    if (map.rotation != 0) {
        const auto [sine, cosine] = KmSinCos(-map.rotation * kDegreesToRadians);
        // Held apart because the next line still needs the unturned u.
        const double turnedU = cosine * u - sine * v;
        v = sine * u + cosine * v;
        u = turnedU;
        texture.SetRotation(0, 0, -map.rotation);
    }
    texture.SetTranslation(u + 0.5, v + 0.5);
    texture.SetScale(map.uscale, map.vscale);
}

} // namespace

void KOzaReader3DS::ImportMaterials() {
    const std::uint32_t count = GetMaterialCount3ds(mDatabase.get());
    mLooksByName.SetCaseSensitive(true);
    for (std::uint32_t i = 0; i < count && !OzaSdkIsMemoryLow(); ++i) {
        const auto record = ReadMaterial(i);
        if (!record)
            continue;
        Look look = {mManager.CreateKOzaMaterial(record->name), {}};
        ConvertMaterial(*record, *look.Material);

        // There is no second map without a first one.
        const bitmap3ds& first = record->texturemap.map;
        if (IsOn(KStreamOptions3ds::kTextureMapping) && *first.name) {
            // For material 3 the suffixes are "-3" and "-3.2", so its two maps get different names
            // even when both use one image.
            const KString suffix = KString("-") + static_cast<int>(i);
            look.Textures[0] = ImportTexture(first, suffix);
            look.Textures[1] = ImportTexture(record->texture2map.map, suffix + ".2");
            if (look.Textures[0] && first.percent >= 1)
                look.Textures[0]->SetMaterialUse(KOzaTexture::eDefaultMaterial);
        }
        mLooks.push_back(look);
        // Taken after the push, the size is the place counted from 1, which leaves 0 to mean "not
        // found" in FindLook.
        mLooksByName.Add(record->name, mLooks.size());
    }
}

/// Materials may hold what only some programs know: the rest of them counts all the same.
KRecord3ds<material3ds> KOzaReader3DS::ReadMaterial(std::uint32_t index) {
    ignoreftkerr3ds = True3ds;
    auto record = ReadRecord3ds<material3ds>(GetMaterialByIndex3ds, mDatabase.get(), index);
    ignoreftkerr3ds = False3ds;
    if (ftkerr3ds) {
        mMessage += KString("Some data of the material \"") + (record ? record->name : "") +
                    "\" are not known and left out.\n";
        // The error outlasts the tolerant read, so it is cleared here to keep it from counting
        // against later toolkit calls.
        ClearErrList3ds();
    }
    return record;
}

/// Null for a map without image. A name that is taken already gets the suffix.
KOzaTexture* KOzaReader3DS::ImportTexture(const bitmap3ds& map, const KString& otherSuffix) {
    if (!*map.name)
        return nullptr;
    // Must be asked before the texture is created, or it would find itself.
    const bool isTaken = mManager.FindKOzaTexture(map.name) != nullptr;
    KOzaTexture* texture = mManager.CreateKOzaTexture(isTaken ? map.name + otherSuffix : KString(map.name));
    if (!texture) {
        mMessage += KString("Unable to load texture file: ") + map.name + " .\n";
        return nullptr;
    }
    texture->SetFileName(GetImagePath(mFileName, map.name));
    texture->SetDefaultAlpha(map.percent);
    texture->SetMaterialUse(KOzaTexture::eModelMaterial);
    texture->SetBlendMode(KOzaTexture::eTranslucent);
    const auto wrapMode = map.tiling == 1 ? KOzaTexture::eRepeat : KOzaTexture::eClamp;
    texture->SetWrapMode(wrapMode, wrapMode);
    PlaceTexture(map, *texture);
    return texture;
}

const KOzaReader3DS::Look* KOzaReader3DS::FindLook(const char* materialName) const {
    const std::uintptr_t place = mLooksByName.Get(materialName);
    // The pointer goes stale once mLooks grows.
    return place > 0 ? &mLooks[place - 1] : nullptr;
}

} // namespace ozaplugins_200602
