/*
 * Ties the texts of texture and material blocks to the enumerators and accessors of the media
 * classes, so that both directions share one list. Each array of KOzaTextRow feeds a
 * KOzaTextTable, which the reader asks with GetValue for the number behind a text, then casts it
 * to the enumeration. The material colours go through pointers to members instead, so one loop can
 * handle them all. An inline function settles which relative name an image gets when the image
 * itself may be gone.
 */
#pragma once

#include "kbaselib/kfile.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/oza/kozatexttable.h"
#include "token/koza.h"

namespace ozaplugins_200602 {

// Texts of texture and material blocks, for both directions.

inline constexpr KOzaTextRow kAlphaSourceRows[] = {{"None", KOzaTexture::eNoAlpha},
                                                   {"RGB_Intensity", KOzaTexture::eRGBIntensity},
                                                   {"Alpha_Black", KOzaTexture::eAlphaBlack}};
inline constexpr KOzaTextTable kAlphaSources(kAlphaSourceRows);

inline constexpr KOzaTextRow kMappingTypeRows[] = {{"None", KOzaTexture::eNoMapping},
                                                   {"Planar", KOzaTexture::ePlanar},
                                                   {"Spherical", KOzaTexture::eSpherical},
                                                   {"Cylindrical", KOzaTexture::eCylindrical},
                                                   {"Box", KOzaTexture::eBox},
                                                   {"Face", KOzaTexture::eFace},
                                                   {"UV", KOzaTexture::eUV},
                                                   {"Environment", KOzaTexture::eEnvironment}};
inline constexpr KOzaTextTable kMappingTypes(kMappingTypeRows);

inline constexpr KOzaTextRow kPlanarNormalRows[] = {{"X", KOzaTexture::ePlanarNormalX},
                                                    {"Y", KOzaTexture::ePlanarNormalY},
                                                    {"Z", KOzaTexture::ePlanarNormalZ}};
inline constexpr KOzaTextTable kPlanarNormals(kPlanarNormalRows);

// The texts spell "Reflexion" where the enumerators say "Reflection". Files are matched by the
// text, so aligning the two would break the lookup for files that hold it.
inline constexpr KOzaTextRow kTextureUseRows[] = {
    {"Standard", KOzaTexture::eStandard},
    {"ShadowMap", KOzaTexture::eShadowMap},
    {"LightMap", KOzaTexture::eLightMap},
    {"SphericalReflexionMap", KOzaTexture::eSphericalReflectionMap},
    {"SphereReflexionMap", KOzaTexture::eSphereReflectionMap},
    {"BumpNormalMap", KOzaTexture::eBumpNormalMap}};
inline constexpr KOzaTextTable kTextureUses(kTextureUseRows);

/// The colours of a material before version 6.
struct MaterialColor {
    const char* Name;
    // The reader passes the present colour as the default through Get and stores the outcome
    // through Set; the key for duplicate materials needs Get alone.
    KOzaColor (KOzaMaterial::*Get)() const;
    void (KOzaMaterial::*Set)(const KOzaColor&);
};
inline constexpr MaterialColor kMaterialColors[] = {
    {"Ambient", &KOzaMaterial::GetAmbient, &KOzaMaterial::SetAmbient},
    {"Diffuse", &KOzaMaterial::GetDiffuse, &KOzaMaterial::SetDiffuse},
    {"Specular", &KOzaMaterial::GetSpecular, &KOzaMaterial::SetSpecular},
    {"Emissive", &KOzaMaterial::GetEmissive, &KOzaMaterial::SetEmissive},
};

/// The name of an image as seen from the scene file. One that is missing keeps the name that it had, by which
/// it may be found again.
inline KString GetRelativeImageName(KOza& file, const char* name, const KString& formerName) {
    // A relative name begins at the scene file already.
    const KString path = *name ? file.GetFullFilePath(name) : "";
    // With the former name "tex/a.png" and a path where nothing exists, "tex/a.png" comes back.
    // Without a former name the path decides, even if nothing exists there.
    const bool isKept = !formerName.IsEmpty() && !ozaplugins_200602_KBaselib::FileExist(path);
    return isKept ? formerName : KString(file.GetRelativeFilePath(path));
}

} // namespace ozaplugins_200602
