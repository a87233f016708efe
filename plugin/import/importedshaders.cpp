/*
 * Makes the host's phong shaders, with their file textures and placements, for the looks that
 * faces of a file have. Get builds a key from all that shows in a material and its textures, and
 * calls Create only for a key it has not met. Create makes the phong, then feeds its colour from
 * one texture directly or from several through a layered texture. Since the placement depends on
 * the surface, the same texture can lead to different shaders on a mesh and on a surface.
 */
#include "plugin/import/importedshaders.h"

#include "host/api/mglobal.h"
#include "host/api/mselection.h"
#include "kbaselib/kpath.h"
#include "kbaselib/ktrigonometry.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "plugin/ozatavohostfunctions.h"

#include <array>
#include <bit>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Materials.

static const KOzaColor KDEFAULTSPECULAR(0.3, 0.3, 0.3, 1), KDEFAULTDIFFUSE(0.5, 0.5, 0.5, 1),
    KDEFAULTAMBIENT(0.4, 0.4, 0.4, 1);

static MColor ToHostColor(const KOzaColor& color) {
    return {float(color.mRed), float(color.mGreen), float(color.mBlue)};
}

// Without a material the shader gets the default colours above and keeps the transparency and name
// that the host gave it.
static MFnPhongShader CreatePhong(const KOzaMaterial* material) {
    MStatus status;
    MFnPhongShader shader;
    shader.create(true, &status);
    if (status.error())
        status.perror("Cannot create shader");
    if (!material) {
        shader.setCosPower(3);
        shader.setSpecularColor(ToHostColor(KDEFAULTSPECULAR));
        shader.setColor(ToHostColor(KDEFAULTDIFFUSE));
        shader.setAmbientColor(ToHostColor(KDEFAULTAMBIENT));
        return shader;
    }
    // The host counts the other way round: an opacity of 0.75 becomes a transparency of 0.25, the
    // same in all three channels.
    const auto transparency = float(1 - material->GetOpacity());
    // A shininess of 0.25 gives a power of 32.
    shader.setCosPower(material->GetShininess() * 128);
    shader.setSpecularColor(ToHostColor(material->GetSpecular()));
    shader.setColor(ToHostColor(material->GetDiffuse()));
    shader.setTransparency({transparency, transparency, transparency});
    shader.setAmbientColor(ToHostColor(material->GetAmbient()));
    const KString name = material->GetNameWithoutNameSpacePrefix();
    shader.setName(name.IsEmpty() ? "unnamed" : name.ToChars());
    return shader;
}

// Textures.

namespace {

/// Where the host puts an image, by the attributes of its placement.
using Placement = std::array<double, 5>;
// The order must be that of the numbers GetPlacement returns, since ConnectTexture pairs them by
// index.
constexpr const char* kPlacement[] = {"offsetU", "offsetV", "repeatU", "repeatV", "rotateFrame"};

/// Files turn an image about its corner, the host about its middle.
Placement GetPlacement(const KOzaTexture& texture, const KOzaNurb* surface) {
    constexpr double kDegreesToRadians = 1 / 57.29577951308232;
    // Swapping U and V mirrors the image, which reverses the sense of its turn.
    const double angle = texture.GetRotationW() * kDegreesToRadians * (surface ? -1 : 1);
    const auto [sine, cosine] = KmSinCos(angle);
    // What the offset must make up for when the turn is about the middle. Without a turn both are
    // 0; at 90 degrees sine is 1 and cosine 0, which gives -1 and 0.
    const double pivotU = (cosine - sine - 1) / 2, pivotV = (sine + cosine - 1) / 2;
    const double u = texture.GetTranslationU(), v = texture.GetTranslationV();
    if (!surface)
        return {u + pivotU, v + pivotV, texture.GetScaleU(), texture.GetScaleV(), angle};

    // U and V change places between the host and files.
    const double shiftU = surface->GetNurbVType() == KOzaNurb::eClosed ? 2.0 / surface->GetVCount() : 0;
    // Only a closed direction is shifted, by two of its points: with 8 points that is 0.25.
    const double shiftV = surface->GetNurbUType() == KOzaNurb::eClosed ? 2.0 / surface->GetUCount() : 0;
    // Offsets change sign and scales change places along with the axes. A rotation of 90 degrees
    // in the file has the angle -90 here, so the pivots are 0 and -1 and the first offset is
    // shiftU - u + 1.
    return {shiftU - u - pivotV, shiftV - v - pivotU, texture.GetScaleV(), texture.GetScaleU(), angle};
}

/// A new node of the kind that the flags of the command tell.
MFnDependencyNode CreateShadingNode(const char* flags, const char* error) {
    // The command answers with the name of the new node, and the selection list turns that name
    // into the node itself. Each step runs only if the one before succeeded, so the status that is
    // checked at the end is that of the first failure.
    MString name;
    MStatus status = MGlobal::executeCommand(MString("shadingNode ") + flags, name);
    MSelectionList list;
    MObject node;
    if (status)
        status = list.add(name);
    if (status)
        status = list.getDependNode(0, node);
    DebugCheckStatus(status, error);
    return MFnDependencyNode(node);
}

void Connect(const MPlug& source, const MPlug& destination) {
    // Each connection has a modifier of its own and is made at once, so later steps find it in
    // place.
    MDGModifier modifier;
    modifier.connect(source, destination);
    DebugCheckStatus(modifier.doIt(), nullptr);
}

/// Has an image feed a colour. The answer is its node.
MObject ConnectTexture(const MPlug& destination, const KOzaTexture& texture, const KOzaNurb* surface,
                       const KString& directory) {
    MFnDependencyNode file = CreateShadingNode("-at file", "Cannot create the texture.");
    file.setName(texture.GetNameWithoutNameSpacePrefix().ToChars());
    // A relative name counts from the directory that the constructor was given.
    const KString fileName = MakeFullPath(directory, texture.GetFileName());
    DebugCheckStatus(file.findPlug("fileTextureName").setValue(fileName.ToChars()),
                     "Cannot find the texture file name.");

    const MFnDependencyNode place =
        CreateShadingNode("-au place2dTexture", "Cannot create the texture placement object.");
    const Placement placement = GetPlacement(texture, surface);
    for (std::size_t i = 0; i < placement.size(); ++i)
        place.findPlug(kPlacement[i]).setValue(placement[i]);
    Connect(place.findPlug("outUV"), file.findPlug("uv"));
    Connect(file.findPlug("outColor"), destination);
    return file.object();
}

short ToHostBlendMode(KOzaLayerElementTexture::EBlendMode mode) {
    constexpr short kOver = 0, kAdd = 4, kMultiply = 6;
    return mode == KOzaLayerElementTexture::eAdd        ? kAdd
           : mode == KOzaLayerElementTexture::eModulate ? kMultiply
                                                        : kOver;
}

/// Has several images feed a colour, the last one on top.
KSdkVector<MObject> ConnectLayeredTexture(const MPlug& destination, const FaceAttributes& face,
                                          const KOzaNurb* surface, const KString& directory) {
    // The positions of the children within one element of the inputs, so their order matters.
    enum EChild { eColor, eAlpha, eBlendMode };
    // Lives as long as the plugin is loaded, so a second import goes on counting instead of
    // starting again at 0.
    static int layeredTextureCount = 0;
    MFnDependencyNode layered = CreateShadingNode("-at layeredTexture", "Cannot create the texture.");
    layered.setName(MString("layeredTexture") + layeredTextureCount++);

    KSdkVector<MObject> files;
    const MPlug inputs = layered.findPlug("inputs");
    // The files made so far give the place of the next: of three textures the first goes to input
    // 2, the second to 1 and the last to 0. The answer keeps the order of the face's textures all
    // the same.
    for (const FaceAttributes::Texture& texture : face.Textures) {
        // The host's first input lies on top.
        const MPlug input = inputs.elementByLogicalIndex(unsigned(face.Textures.size() - files.size() - 1));
        input.child(eBlendMode).setValue(ToHostBlendMode(texture.BlendMode));
        input.child(eAlpha).setValue(texture.Image->GetDefaultAlpha());
        files.push_back(ConnectTexture(input.child(eColor), *texture.Image, surface, directory));
    }
    Connect(layered.findPlug("outColor"), destination);
    return files;
}

} // namespace

// Shaders.

ImportedShaders::Shader ImportedShaders::Create(const FaceAttributes& face, const KOzaNurb* surface) const {
    const MFnPhongShader phong = CreatePhong(face.Material);
    // Files stays empty when the face has no texture.
    Shader shader{phong.object(), {}};
    if (face.Textures.size() == 1)
        shader.Files = {
            ConnectTexture(phong.findPlug("color"), *face.Textures[0].Image, surface, mDirectory)};
    else if (face.Textures.size() > 1)
        shader.Files = ConnectLayeredTexture(phong.findPlug("color"), face, surface, mDirectory);
    return shader;
}

ImportedShaders::Shader ImportedShaders::Get(const FaceAttributes& face, const KOzaNurb* surface) {
    if (!face.Material)
        return Create(face, surface);

    Look look;
    // Numbers are compared by their bits, because a NaN would break the order that the map needs.
    // That 0 and -0 then differ costs no more than a second shader.
    const auto add = [&look](double number) { look.second.push_back(std::bit_cast<std::uint64_t>(number)); };
    const KOzaMaterial& material = *face.Material;
    // Texts and numbers go in a fixed order, so keys of equal length line up. A face with two
    // textures has 5 texts and 25 numbers: 11 for the material and 7 for each texture. Whatever
    // else Create comes to read must be added here too, or faces that differ will share a shader.
    look.first.push_back(material.GetNameWithoutNameSpacePrefix());
    for (const KOzaColor& color : {material.GetDiffuse(), material.GetAmbient(), material.GetSpecular()})
        for (const double component : {color.mRed, color.mGreen, color.mBlue})
            add(component);
    add(material.GetOpacity());
    add(material.GetShininess());
    for (const FaceAttributes::Texture& texture : face.Textures) {
        look.first.push_back(texture.Image->GetNameWithoutNameSpacePrefix());
        look.first.push_back(texture.Image->GetFileName());
        // The finished placement goes in, not the texture's raw values, so the surface's part in
        // it counts as well.
        for (const double number : GetPlacement(*texture.Image, surface))
            add(number);
        add(texture.Image->GetDefaultAlpha());
        add(texture.BlendMode);
    }
    // One lookup both finds a known look and makes room for a new one, which is filled below.
    const auto [found, isNew] = mShaders.try_emplace(look);
    if (isNew)
        found->second = Create(face, surface);
    return found->second;
}
