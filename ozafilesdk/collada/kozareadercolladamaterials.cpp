/*
 * Turns the images, effects and materials of a document into textures and materials, and puts
 * these on meshes. ImportImage stores file names by id, ImportEffect builds a Look of one material
 * and its textures from them, ImportMaterial copies that Look under its own id, and BindMaterials
 * picks Looks for the symbols of a geometry. The maps in mReading connect these steps. Each step
 * looks up what the one before has stored, so images must be read before effects, effects before
 * materials, and materials before the nodes that bind them.
 */
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <charconv>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kImageSuffix[] = "-image";

bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

/// Takes a beginning off the text; false when it begins otherwise.
bool RemoveStart(KString& text, const char* start) {
    // Only a match at position 0 counts; one further on leaves the text untouched.
    if (text.Find(start) != 0)
        return false;
    text = text.Mid(static_cast<int>(std::strlen(start)));
    return true;
}

/// The path with a character for each "%20" and its like.
KString Decode(const KString& path) {
    KString decoded;
    for (const char* c = path; *c; ++c) {
        unsigned char character = 0;
        // The tests of c[1] and c[2] keep the reading inside the text. Both characters must be
        // hexadecimal digits: in "%2G" the conversion stops after one, so the percent sign stays
        // as it is. "%00" stays too, as a zero would end the text.
        const bool isCode = *c == '%' && c[1] && c[2] &&
                            std::from_chars(c + 1, c + 3, character, 16).ptr == c + 3 && character != 0;
        decoded += isCode ? static_cast<char>(character) : *c;
        // Skips the two digits, while the loop itself steps over the percent sign.
        c += isCode ? 2 : 0;
    }
    return decoded;
}

/// The number in the "float" of a parameter; false without one.
bool ReadFloat(xmlNode* parameter, double& value) {
    // The parameter may be null, since callers pass on the result of a search. Without a number,
    // value is left alone, so a caller can set a default beforehand, as GetOpacity does.
    xmlNode* number = findChildByType(parameter, "float");
    if (!number)
        return false;
    const DAE_Content content(number);
    // A separate pointer, because strtodouble moves it. The named content must outlive it, as it
    // points into that text.
    const char* text = content;
    value = strtodouble(&text);
    return true;
}

} // namespace

/// What the object is called. The ids of this system's documents may have a number that the name lacks.
KString KOzaReaderCollada::GetObjectName(xmlNode* element) const {
    // For documents of other systems the name is ignored and the id is used.
    const KString name = mReading->IsOwn ? DAE_GetProperty(element, "name") : KString();
    return name.IsEmpty() ? DAE_GetProperty(element, "id") : name;
}

// Images.

bool KOzaReaderCollada::ImportImage(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    // Stored before the file is known, so that textures still find an image without an input file.
    Reading::Image& image = mReading->Images.Add(id);
    image.Name = GetObjectName(element);
    // The id "wood-image" has 10 characters and the suffix 6, which gives 4 and the name "wood".
    // An id that is nothing but the suffix gives 0 and is kept, as the name would be empty.
    const int suffix = id.GetLen() - static_cast<int>(std::strlen(kImageSuffix));
    if (image.Name == id && suffix > 0 && id.Mid(suffix) == kImageSuffix)
        image.Name = id.Left(suffix);
    xmlNode* source = findChildByType(element, "init_from");
    if (!source) {
        Warn("Warning: Image " + id + " has no input file.");
        return true;
    }

    KString path = DAE_GetContent(source).UnPad(KString::ePadBothEnds);
    // Some documents write a drive as "C|". This must come before the search for a drive letter
    // below, which expects the colon.
    path.FindAndReplace("|", ":");
    if (RemoveStart(path, "file://")) {
        // Behind a drive letter, "file:///C:/maps" has no further separator.
        if (path[0] == '/' && IsLetter(path[1]) && path[2] == ':')
            path = path.Mid(1);
    } else if (!RemoveStart(path, "./")) {
        // The path is still used as it stands.
        Warn("Warning: Image file path " + path +
             " does not begin with \"./\", \"file://\" or \"file:///\". Some textures might not be loaded.");
    }
    image.FileName = FindImage(path);
    // The second character is checked as well, so that a path with a drive letter is not taken for
    // a relative one. Other paths are expressed relative to the document.
    image.RelativeFileName = GetIsRelativePath(image.FileName) && image.FileName[1] != ':'
                                 ? image.FileName
                                 : GetRelativeFilePath(KFullPath(mFileName), image.FileName);
    return true;
}

/// The full path of the image where it exists, and else the path as it is.
KString KOzaReaderCollada::FindImage(const KString& path) const {
    // The path is tried as written first, so a file whose name really contains "%20" is found
    // before the decoded form is tried.
    const KString found = GetImagePath(mFileName, path);
    if (FileIsRegular(found))
        return found;
    const KString decoded = GetImagePath(mFileName, Decode(path));
    return FileIsRegular(decoded) ? decoded : found;
}

// Effects.

bool KOzaReaderCollada::ImportEffect(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    // The effect is entered even if no profile follows, so materials that refer to it still find
    // it.
    Look& effect = mReading->Effects.Add(id);
    effect.Material = CreateMaterial(id);
    xmlNode* profile = findChildByType(element, "profile_COMMON");
    if (!profile)
        WarnOnce("Warning: no common profile found for library ", id);

    Parameters parameters(true);
    // Parameters may stand in the profile or directly in the effect. Both go into one table by
    // their sid, where FindImageId follows them.
    for (xmlNode* owner : {profile, element}) {
        KArrayTemplate<xmlNode*> found;
        findChildrenByType(owner, "newparam", found);
        for (xmlNode* parameter : found)
            parameters.Add(DAE_GetProperty(parameter, "sid"), parameter);
    }
    xmlNode* technique = getTechniqueNode(profile);
    // The three shading models are read alike, and other elements of the technique are passed
    // over.
    for (xmlNode* shading = technique ? DAE_GetElement(technique->children) : nullptr; shading;
         shading = DAE_GetElement(shading->next)) {
        if (DAE_IsType(shading, "lambert") || DAE_IsType(shading, "phong") || DAE_IsType(shading, "blinn"))
            ImportShading(shading, parameters, effect);
    }
    return true;
}

// Materials must be made here and not directly with the manager, so that CreatedMaterials lists
// each of them.
KOzaMaterial* KOzaReaderCollada::CreateMaterial(const KString& name) {
    mReading->CreatedMaterials.push_back(mManager.CreateKOzaMaterial(name));
    return mReading->CreatedMaterials.back();
}

void KOzaReaderCollada::ImportShading(xmlNode* shading, const Parameters& parameters, Look& effect) {
    KOzaMaterial& material = *effect.Material;
    // A color that the document lacks, or gives as a texture, leaves the material's own value in
    // place.
    for (const DAE_MaterialColor& color : kDaeMaterialColors) {
        if (xmlNode* value = findChildByType(findChildByType(shading, color.Name), "color"))
            (material.*color.Set)(strtocolor(DAE_Content(value)));
    }
    for (const DAE_MaterialNumber& number : kDaeMaterialNumbers) {
        // Has no value until ReadFloat returns true, and is not read otherwise. With a Factor of
        // 2, say, a 10 in the document becomes 5 in the material.
        double value;
        if (ReadFloat(findChildByType(shading, number.Name), value))
            (material.*number.Set)(value / number.Factor);
    }
    for (const char* name : {"bump", "reflective"}) {
        if (findChildByType(shading, name))
            WarnOnce("Warning: Material parameter not supported: ", name);
    }
    material.SetOpacity(GetOpacity(shading));

    KArrayTemplate<xmlNode*> textures;
    findChildrenByType(findChildByType(shading, "diffuse"), "texture", textures);
    // Must follow the loop over the colors, because a texture replaces the diffuse color that was
    // set there. The order of the textures here decides the layers they get in ShowMaterials.
    for (xmlNode* texture : textures) {
        material.SetDiffuse(KOzaColor());
        ImportTexture(texture, parameters, effect);
    }
}

/// Documents tell how much light passes, in one of two ways.
double KOzaReaderCollada::GetOpacity(xmlNode* shading) const {
    xmlNode* transparent = findChildByType(shading, "transparent");
    const KString mode = DAE_GetProperty(transparent, "opaque");
    KOzaColor color;
    if (xmlNode* value = findChildByType(transparent, "color"))
        color = strtocolor(DAE_Content(value)); // assigned, it lies between 0 and 1
    else if (findChildByType(transparent, "texture"))
        color = KOzaColor(0, 0, 0, 1); // a material has no place for what differs from point to point
    // The defaults make a material solid where "transparency" is missing: in A_ONE the factor
    // multiplies the opacity, and otherwise it multiplies what is taken away from 1.
    double factor = mode == "A_ONE" ? 1 : 0;
    ReadFloat(findChildByType(shading, "transparency"), factor);
    // Alpha is the opacity here: 0.5 with a transparency of 0.8 gives 0.4.
    if (mode == "A_ONE")
        return color.mAlpha * factor;

    // Here the color tells how much light passes, by the mean of its parts: 0.2, 0.4 and 0.6 give
    // 0.4, which a transparency of 0.5 halves to 0.2, so the opacity is 0.8.
    const double opacity = 1 - (color.mRed + color.mGreen + color.mBlue) / 3 * factor;
    // Many programs write a transparency of 1 for what is solid.
    const bool isMeantSolid = opacity <= 0 && mode.IsEmpty() && !mReading->IsOwn;
    // White with a transparency of 1 gives 0, which becomes 1 if the document names no mode. With
    // a mode, or in this system's own documents, the 0 stands.
    return isMeantSolid ? 1 : opacity;
}

// Textures.

/// The image that a "texture" shows: it names the image itself, or a sampler of the effect.
KString KOzaReaderCollada::FindImageId(const Parameters& parameters, const KString& name) {
    // Follows the chain from texture to sampler to surface to image, for example "wood-sampler",
    // "wood-surface", "wood-image". Where a link is missing, the name itself is taken as the id of
    // the image.
    xmlNode* sampler = findChildByType(findChildByType(parameters.Find(name), "sampler2D"), "source");
    if (!sampler)
        return name;
    const KString surfaceName = DAE_GetContent(sampler).UnPad(KString::ePadBothEnds);
    xmlNode* surface = findChildByType(findChildByType(parameters.Find(surfaceName), "surface"), "init_from");
    return surface ? DAE_GetContent(surface).UnPad(KString::ePadBothEnds) : name;
}

void KOzaReaderCollada::ImportTexture(xmlNode* element, const Parameters& parameters, Look& effect) {
    const KString id = FindImageId(parameters, DAE_GetProperty(element, "texture"));
    const Reading::Image* image = mReading->Images.Find(id);
    // Nothing is added to the effect, so its next texture moves up to this place, and thereby to
    // this layer.
    if (!image) {
        Warn("Image not found: " + id);
        return;
    }

    // Each use gets a texture of its own, even of the same image, because wrapping and blending
    // are set per use.
    KOzaTexture* texture = mManager.CreateKOzaTexture(image->Name);
    mReading->CreatedTextures.push_back(texture);
    effect.Textures.push_back(texture);
    texture->SetMaterialUse(KOzaTexture::eModelMaterial);
    texture->SetFileName(image->FileName);
    texture->SetRelativeFileName(image->RelativeFileName);
    if (xmlNode* settings = getTechniqueNode(findChildByType(element, "extra"), kDaeProfile))
        ImportTextureSettings(settings, *texture);
}

void KOzaReaderCollada::ImportTextureSettings(xmlNode* element, KOzaTexture& texture) {
    // These defaults hold for settings that the element does not mention. Without such an element
    // this method is not called at all.
    auto wrapU = KOzaTexture::eRepeat;
    auto wrapV = KOzaTexture::eRepeat;
    auto blendMode = KOzaTexture::eTranslucent;
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        const KString text = DAE_GetContent(child).Upper();
        // Anything but "false", in whatever case, means repeat.
        const auto wrap = text == "FALSE" ? KOzaTexture::eClamp : KOzaTexture::eRepeat;
        if (DAE_IsType(child, "wrapU")) {
            wrapU = wrap;
        } else if (DAE_IsType(child, "wrapV")) {
            wrapV = wrap;
        } else if (DAE_IsType(child, "blend_mode")) {
            // An unknown mode becomes additive, with a warning.
            blendMode = text == "NONE" ? KOzaTexture::eTranslucent : KOzaTexture::eAdditive;
            if (text != "NONE" && text != "ADD")
                WarnOnce("Warning: texture blend mode not recognized: ", DAE_GetType(child));
        } else {
            WarnOnce("Warning: this texture parameter not supported: ", DAE_GetType(child));
        }
    }
    texture.SetWrapMode(wrapU, wrapV);
    texture.SetBlendMode(blendMode);
}

// Materials.

bool KOzaReaderCollada::ImportMaterial(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    Look& look = mReading->Materials.Add(id);
    look.Material = CreateMaterial(GetObjectName(element));
    xmlNode* instance = findChildByType(element, "instance_effect");
    // A material without an instance is an error, but a url that IsElsewhere picks out is not:
    // that material keeps its initial values and has no textures.
    if (!instance)
        return Fail("ERROR: no instance effect found for library " + id);
    const DAE_Url url = DAE_GetUrl(instance);
    if (IsElsewhere(url.url))
        return true;
    const Look* effect = mReading->Effects.Find(url.id);
    if (!effect)
        return Fail("Effect not found: " + url.url);
    // The values are copied, so several materials can use one effect and still be separate
    // objects. The textures are shared, as only their pointers are copied.
    CopyMaterial(look.Material, effect->Material);
    look.Textures = effect->Textures;
    return true;
}

/// What stands for a symbol that a node does not bind.
KOzaMaterial* KOzaReaderCollada::GetPlaceholder(const KString& symbol) {
    // Kept by symbol for the whole reading, so nodes that leave the same symbol unbound share one
    // material.
    KOzaMaterial* material = mReading->Placeholders.Find(symbol);
    if (!material) {
        material = CreateMaterial(symbol);
        mReading->Placeholders.Add(symbol, material);
    }
    return material;
}

/// Gives a mesh the materials that the instance binds to its symbols.
bool KOzaReaderCollada::BindMaterials(xmlNode* instance, KOzaNode& node, const Geometry& geometry) {
    KCharPtrSet symbols;
    symbols.SetCaseSensitive(true);
    for (const KString* symbol : geometry.Symbols)
        symbols.Add(*symbol, 1);

    KNameMap<const Look> bound(true);
    KArrayTemplate<xmlNode*> bindings;
    findChildrenByType(instance, "bind_material", bindings);
    for (xmlNode* binding : bindings) {
        // Both forms of the same bindings may stand there.
        xmlNode* technique = DAE_GetElement(binding->children);
        // Takes whichever of the two forms comes first, so that no binding is read twice.
        while (technique && !DAE_IsType(technique, "technique_common") && !DAE_IsType(technique, "technique"))
            technique = DAE_GetElement(technique->next);
        if (!technique)
            return Fail("ERROR: no <technique> node found for bind_material node ");
        for (xmlNode* child = DAE_GetElement(technique->children); child;
             child = DAE_GetElement(child->next)) {
            if (!DAE_IsType(child, "instance_material") && !DAE_IsType(child, "material"))
                continue;
            const KString symbol = DAE_GetProperty(child, "symbol");
            const KString target = DAE_GetProperty(child, "target");
            if (IsElsewhere(target))
                continue;
            const Look* look = mReading->Materials.Find(DAE_GetReference(child, "target"));
            // Asked before the target is checked: a symbol that the geometry does not use gives
            // just a warning, even if its material is missing. For a symbol in use, a missing
            // material is an error.
            if (!symbols.Get(symbol))
                Warn("Warning: material of symbol " + symbol + " not found for node " + node.GetName());
            else if (!look)
                return Fail("Library not found: " + target);
            else
                bound.Add(symbol, look);
        }
    }

    KSdkVector<Look> looks;
    // One entry for each symbol and in the same order, bound or not, since the material indices of
    // the mesh count in this order.
    for (const KString* symbol : geometry.Symbols) {
        const Look* look = bound.Find(*symbol);
        // Without a binding, the images of the material with that id are those that are meant.
        const Look* meant = look ? look : mReading->Materials.Find(*symbol);
        looks.push_back({look ? look->Material : GetPlaceholder(*symbol),
                         meant ? meant->Textures : KSdkVector<KOzaTexture*>()});
    }
    // For other kinds of nodes the bindings are checked but have no further effect.
    if (KOzaMesh* mesh = node.GetMesh())
        ShowMaterials(*mesh, looks);
    return true;
}

/// Fills the layers with materials and their images: those of each material's first texture lie in layer 0.
void KOzaReaderCollada::ShowMaterials(KOzaMesh& mesh, const KSdkVector<Look>& looks) {
    const auto* materials = mesh.FindElement<KOzaLayerElementMaterial>(0);
    // Without this element no polygon can be assigned a material, nor a texture through it.
    if (!materials)
        return;
    auto& direct = mesh.GetLayer(0)->GetMaterials()->mDirectArray;
    // Only the materials are replaced. The indices of the polygons stay, which is why looks must
    // keep the order of the symbols.
    direct.Clear();
    std::size_t layerCount = 0;
    for (const Look& look : looks) {
        direct.Add(look.Material);
        // The material with the most textures decides: with one and three textures there are three
        // layers.
        layerCount = std::max(layerCount, look.Textures.size());
    }

    // Old texture elements go from every layer, also from those beyond layerCount. The pointer is
    // cleared so that the layer does not refer to a deleted element.
    for (int layer = 0; layer < mesh.GetLayerCount(); ++layer) {
        delete mesh.GetLayer(layer)->GetTextures();
        mesh.GetLayer(layer)->SetTextures(nullptr);
    }
    for (std::size_t layer = 0; layer < layerCount; ++layer) {
        auto& element =
            mesh.GetOrCreateLayer(static_cast<int>(layer))->GetOrCreate<KOzaLayerElementTexture>();
        element.mMappingMode = KOzaLayerElement::eByPolygon;
        // One texture may belong to several materials.
        KSet known;
        // The place of each material's texture in this layer's array, or -1 without one. For the
        // textures A, B, A the array holds A and B, and the indices are 0, 1, 0.
        KArrayTemplate<int> indices;
        for (const Look& look : looks) {
            KOzaTexture* texture = layer < look.Textures.size() ? look.Textures[layer] : nullptr;
            const auto key = reinterpret_cast<std::uintptr_t>(texture);
            if (texture && !known.Get(key)) {
                // Stored one higher than the place, because Get must answer 0 for a texture not
                // yet added; the 1 is taken off again below.
                known.Add(key, element.mDirectArray.Add(texture) + 1);
                // The mode belongs to the whole element, so the texture added last decides it for
                // the layer.
                element.mBlendMode = texture->GetBlendMode() == KOzaTexture::eTranslucent
                                         ? KOzaLayerElementTexture::eTranslucent
                                         : KOzaLayerElementTexture::eAdd;
            }
            indices.Add(texture ? static_cast<int>(known.Get(key)) - 1 : -1);
        }
        element.mIndexArray.Reserve(mesh.GetPolygonCount());
        for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
            // Gives the polygon's material, which then leads to its texture through indices. In a
            // mapping other than by polygon, entry 0 serves for all polygons. A negative index
            // means no material and gives -1, no texture.
            const int material = materials->GetDirectIndex(
                materials->mMappingMode == KOzaLayerElement::eByPolygon ? polygon : 0);
            element.mIndexArray.Add(material >= 0 ? indices[material] : -1);
        }
    }
}

} // namespace ozaplugins_200602
