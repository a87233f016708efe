/*
 * Writes materials, their effects and the images that they show. A Look, which is a material with
 * its textures by layer, leads to one "material" and one "effect"; ExportMeshMaterials writes them
 * for the looks that SortPolygons found to be new. Names, ids, images and the plain material are
 * kept in mWriting for the whole document, so what several meshes share is written once.
 */
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/kozawritingcollada.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

/// The name of the look's material in the document. The first look of a material has its name, and the others
/// that name with a number.
KString KOzaWriterCollada::GetName(const Look& look) {
    // The address of the look is the key. Callers must therefore pass the one stored in
    // mWriting->Symbols, since a copy would count as another look and get another name.
    if (look.Material)
        return mWriting->MaterialNames.Get(&look, look.Material->GetNameWithoutNameSpacePrefix());
    // Textures[0] is not null here: the constructor of Look clears the textures if there is
    // neither a material nor a first texture.
    if (!look.Textures.empty())
        return mWriting->MaterialNames.Get(&look, GetName(*look.Textures[0]) + "-DIFFUSE-Material");
    return {};
}

/// The id of that material, which may have a further number: a node may have the name, too.
KString KOzaWriterCollada::GetSymbol(const Look& look) {
    const KString name = GetName(look);
    // Names the suffix "-fx" because ExportMaterial gives the effect this id with "-fx" behind it.
    // An empty symbol means that polygons are written without a material.
    return name.IsEmpty() ? name : mWriting->Ids.Get(&look, name, {"-fx"});
}

void KOzaWriterCollada::ExportMeshMaterials(const MeshExport& mesh) {
    for (const MeshExport::Group& group : mesh.Groups) {
        if (group.NewLook)
            ExportMaterial(*group.NewLook, group.Symbol);
    }
}

void KOzaWriterCollada::ExportMaterial(const Look& look, const KString& id) {
    xmlNode* element = DAE_AddElement(GetLibrary(eMaterials), "material");
    DAE_AddProperty(element, "id", id);
    DAE_AddProperty(element, "name", GetName(look));
    DAE_AddProperty(DAE_AddElement(element, "instance_effect"), "url", "#" + id + "-fx");
    ExportEffect(look, id + "-fx");
}

void KOzaWriterCollada::ExportEffect(const Look& look, const KString& id) {
    const KString name = GetName(look);
    // Stands in for looks that have a texture alone and lends them its numbers. It is made once
    // and shared; the name in the document is still that of the look.
    if (!look.Material && !mWriting->PlainMaterial)
        mWriting->PlainMaterial = mManager.CreateKOzaMaterial(name);
    const KOzaMaterial& material = look.Material ? *look.Material : *mWriting->PlainMaterial;
    xmlNode* effect = DAE_AddElement(GetLibrary(eEffects), "effect");
    DAE_AddProperty(effect, "id", id);
    DAE_AddProperty(effect, "name", name);
    xmlNode* technique = DAE_AddElement(DAE_AddElement(effect, "profile_COMMON"), "technique");
    DAE_AddProperty(technique, "sid", "common");
    xmlNode* phong = DAE_AddElement(technique, "phong");

    // The colors must come before the textures, since AddMaterialTextureInput looks for "diffuse"
    // below this element.
    for (const DAE_MaterialColor& color : kDaeMaterialColors)
        DAE_AddParameter(phong, color.Name, (material.*color.Get)());
    // This tells other programs that a transparency of 0 is solid.
    DAE_AddProperty(DAE_AddParameter(phong, "transparent", KOzaColor()), "opaque", "RGB_ZERO");
    // Turned round to suit RGB_ZERO: an opacity of 0.75 is written as 0.25.
    DAE_AddParameter(phong, "transparency", 1.0 - material.GetDefaultOpacity());
    for (const DAE_MaterialNumber& number : kDaeMaterialNumbers)
        DAE_AddParameter(phong, number.Name, (material.*number.Get)() * number.Factor);

    for (int layer = 0; layer < static_cast<int>(look.Textures.size()); ++layer) {
        // Layers without an image are null, and keep their place so that later textures have the
        // right layer number.
        if (look.Textures[layer])
            AddMaterialTextureInput(phong, look, layer);
    }
}

/// Some formats have textures without a file for what shows none.
bool KOzaWriterCollada::HasImage(const KOzaTexture* texture) { return texture && *texture->GetFileName(); }

/// Writes the images of all textures, also of those that no polygon shows.
void KOzaWriterCollada::ExportMeshTextures(const KOzaMesh& mesh) {
    for (int layer = 0; layer < mesh.GetLayerCount(); ++layer) {
        const auto* textures = mesh.FindElement<KOzaLayerElementTexture>(layer);
        for (int i = 0; textures && i < textures->mDirectArray.GetCount(); ++i) {
            if (HasImage(textures->mDirectArray[i]))
                ExportImage(*textures->mDirectArray[i]);
        }
    }
}

/// Writes an image once; answers its id.
KString KOzaWriterCollada::ExportImage(const KOzaTexture& texture) {
    const KString& name = GetName(texture);
    const KString& id = mWriting->Ids.Get(&texture, name + "-image");
    // Images is searched by id, so a texture that several meshes or looks share leads to one
    // "image" and the same answer.
    if (mWriting->Images.Find(id))
        return id;
    xmlNode* image = DAE_AddElement(GetLibrary(eImages), "image");
    mWriting->Images.Add(id, image);
    DAE_AddProperty(image, "id", id);
    DAE_AddProperty(image, "name", name);
    KString file = texture.GetFileName();
    // Some paths have a bar behind the drive: "C|/a.png" becomes "C:/a.png".
    file.FindAndReplace("|", ":");
    DAE_AddElement(image, "init_from", "file://" + file);
    return id;
}

/// Gives a material an image. Other programs look for it by way of a sampler and a surface.
void KOzaWriterCollada::AddMaterialTextureInput(xmlNode* phong, const Look& look, int layer) {
    const KOzaTexture* texture = look.Textures[layer];
    const KString image = ExportImage(*texture);
    ExportTexture(findChildByType(phong, "diffuse"), *texture, image, layer);
    // A texture may lie on several layers, and each gets its own "texture" element. The parameters
    // below have ids made of the image, so they may come just once in an effect: with layers A, B,
    // A the third call finds A at place 0 and ends here.
    if (std::find(look.Textures.begin(), look.Textures.begin() + layer, texture) !=
        look.Textures.begin() + layer)
        return;

    const KString surfaceName = image + "-surface";
    xmlNode* technique = phong->parent;
    const auto addParameter = [&](const KString& sid, const char* type) {
        xmlNode* parameter = DAE_AddElement(technique->parent, "newparam");
        DAE_AddProperty(parameter, "sid", sid);
        // DAE_AddElement puts the parameter behind the technique, but the format wants parameters
        // before it. Each is moved to just before the technique, so the surface stays ahead of the
        // sampler that names it.
        xmlAddPrevSibling(technique, parameter);
        return DAE_AddElement(parameter, type);
    };
    xmlNode* surface = addParameter(surfaceName, "surface");
    DAE_AddProperty(surface, "type", "2D");
    DAE_AddElement(surface, "init_from", image);
    DAE_AddElement(addParameter(image, "sampler2D"), "source", surfaceName);
}

void KOzaWriterCollada::ExportTexture(xmlNode* parent, const KOzaTexture& texture, const KString& image,
                                      int layer) {
    xmlNode* element = DAE_AddElement(parent, "texture");
    // This is the "sid" of the sampler, which leads to the surface and from there to the image.
    DAE_AddProperty(element, "texture", image);
    DAE_AddProperty(element, "texcoord", layer);
    xmlNode* technique = DAE_AddTechnique(DAE_AddElement(element, "extra"), kDaeProfile);
    const auto addWrap = [&](const char* name, KOzaTexture::EWrapMode mode) {
        xmlNode* wrap = DAE_AddElement(technique, name, mode == KOzaTexture::eClamp ? "FALSE" : "TRUE");
        // The number of the layer keeps the ids apart if a material has several textures.
        DAE_AddProperty(wrap, "sid", KString(name) + layer);
    };
    addWrap("wrapU", texture.GetWrapModeU());
    addWrap("wrapV", texture.GetWrapModeV());
    DAE_AddElement(technique, "blend_mode",
                   texture.GetBlendMode() == KOzaTexture::eTranslucent ? "NONE" : "ADD");
}

} // namespace ozaplugins_200602
