/*
 * Builds small scenes in code, writes them in the formats of other programs and compares each file
 * with a stored one through ExpectStored. One test writes two animated joints in the motion
 * formats, the other a model with a surface, shape, link, camera and light in the geometry
 * formats. What may vary between runs or machines is evened out before the comparison: tiny
 * numbers become 0 and times a fixed one. The numbers of the scenes are part of the stored files,
 * so changing one here means renewing these.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/3dsftk/chunktext.h"
#include "tests/ozafilesdk/collada/colladafixture.h"
#include "tests/ozafilesdk/motion/motionfixture.h"
#include "tests/ozafilesdk/storedtext.h"

#include <cctype>

namespace ozaplugins_200602 {
namespace {

// What other programs get to see. Our own readers forgive what these don't, so the files are compared with
// stored ones, in full.

KTime GetFrame(int frame) { return KTime(KTime::kTicksPerSecond / 30 * frame); }

// The manager comes from the parent, so the node belongs to the same one. T becomes the default
// translation, which the global matrices in Bind and the exports build on.
KOzaNode& AddNode(const char* name, KOzaNode* parent, KOzaNodeAttribute* attribute, const KOzaVector4& T) {
    KOzaNode* node = parent->GetSdkManager().CreateKOzaNode(name);
    parent->AddChild(node);
    node->SetNodeAttribute(attribute);
    node->SetDefaultT(T);
    return *node;
}

// The type is set before the node gets the skeleton, so the joint is a limb from the start.
KOzaNode& AddJoint(const char* name, KOzaNode* parent, const KOzaVector4& T) {
    KOzaSkeleton* skeleton = parent->GetSdkManager().CreateKOzaSkeleton();
    skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
    return AddNode(name, parent, skeleton, T);
}

/// The values in the frames 0 and 1.
void Animate(KFCurve* curve, float first, float second) {
    curve->KeyInsertValue(GetFrame(0), first);
    curve->KeyInsertValue(GetFrame(1), second);
}

/// Rounding leaves next to nothing where there is nothing: numbers such as 1.5e-15.
std::string RoundToZero(std::string text) {
    // What a number in the text may consist of. A blank, a comma or a letter ends it on either
    // side.
    const auto isPart = [](char c) { return std::isdigit(c) || c == '.' || c == '-'; };
    // Searches from the beginning each time, as the text gets shorter. It ends because each round
    // takes one "e-" away. The size of the exponent does not matter: 2.5e-05 becomes 0 as well.
    for (std::size_t sign; (sign = text.find("e-")) != std::string::npos;) {
        // Widens the range from the 'e' to both sides. In "x -1.5e-15 y" the start moves back to
        // the minus and the end goes on to the blank, which leaves "x 0 y".
        std::size_t start = sign, end = sign + 1;
        while (start > 0 && isPart(text[start - 1]))
            --start;
        while (end < text.size() && isPart(text[end]))
            ++end;
        text.replace(start, end - start, "0");
    }
    return text;
}

using WrittenFigures = MotionTest;

TEST_F(WrittenFigures, HoldWhatOtherProgramsExpect) {
    KOzaScene& scene = *mManager->CreateKOzaScene();
    KOzaNode& hips = AddJoint("Hips", scene.GetRootNode(), {1, 90, 2, 1});
    KOzaNode& hand = AddJoint("Hand", &hips, {20, 5, 0, 1});
    scene.CreateTake("Wave");
    // Has to come before the curves are fetched below, as these are those of the current take.
    scene.SetCurrentTake("Wave");
    // Begins with the 1 that the hips have as their default, and moves by 2 until the next frame.
    Animate(hips.GetCurrentTakeNode()->GetTranslationX(), 1, 3);
    Animate(hand.GetCurrentTakeNode()->GetEulerRotationZ(), 10, 70);
    Animate(hand.GetCurrentTakeNode()->GetEulerRotationX(), 0, 20);
    // The same 30 frames per second that GetFrame counts with, so that the two keys fall on the
    // two frames that are written.
    mFrames.SetTimeMode(KTime::eMode30, 0);
    mFrames.SetFrameCount(2);

    for (const std::string format : {"asf", "amc", "bvh", "htr", "trc", "aoa", "mcd", "vpm", "mov", "brd"}) {
        const std::string name = "figure." + format;
        // A format that can't be written ends the test here, while a file that differs only ends
        // its own comparison and the next format follows.
        ASSERT_TRUE(Write(scene, mFolder / name)) << format << ": " << mError;
        ExpectStored(RoundToZero(mFolder.Read(name)), ("written/" + name).c_str());
    }
}

// Provides the model and its export. The parts are made by methods of their own, which MakeModel
// calls in the order that they depend on each other.
class WrittenModels : public ColladaTest {
protected:
    /// Everything that geometry formats hold, once.
    KOzaScene& MakeModel() {
        KOzaScene& scene = *mManager->CreateKOzaScene();
        KOzaNode* root = scene.GetRootNode();
        KOzaNode& joint = AddJoint("Joint", root, {0, 1, 0, 1});
        KOzaMesh& wall = *mManager->CreateKOzaMesh();
        KOzaNode& wallNode = AddNode("Wall", root, &wall, {1, 2, 3, 1});
        // The order matters: the shape starts as a copy of the filled mesh, and the link takes the
        // positions of both nodes, which are in the scene by now.
        FillWall(wall);
        AddShape(wall);
        Bind(wallNode, joint);
        AddNode("Canvas", root, &MakeCanvas(), {0, 0, 0, 1});

        KOzaCamera* camera = mManager->CreateKOzaCamera();
        KOzaNode& eye = AddNode("Eye", root, camera, {0, 5, 50, 1});
        camera->SetDefaultFieldOfView(40);
        KOzaLight* light = mManager->CreateKOzaLight();
        light->SetLightType(KOzaLight::eSpot);
        AddNode("Lamp", root, light, {0, 30, 0, 1});
        light->SetDefaultColor({1, 0.5, 0.25, 1});
        light->SetDefaultIntensity(80);
        light->SetDefaultConeAngle(35);

        scene.CreateTake("Turn");
        scene.SetCurrentTake("Turn");
        // The turn goes into the take, while Bind has used the default one, so the joint is bound
        // where it stands unturned.
        Animate(joint.GetCurrentTakeNode()->GetEulerRotationZ(), 0, 90);
        Animate(eye.GetCurrentTakeNode()->GetCameraFieldOfView(), 40, 50);
        return scene;
    }

    /// A square with two images, one above the other.
    void FillWall(KOzaMesh& mesh) {
        mesh.InitControlPoints(4);
        mesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
        mesh.InitMaterialIndices(KOzaLayerElement::eAllSame);
        mesh.InitTextureIndices(KOzaLayerElement::eAllSame);
        mesh.BeginPolygon(0, 0, -1);
        for (int i = 0; i < 4; ++i) {
            // Goes around the square: (0, 0), (1, 0), (1, 1), (0, 1) for i from 0 to 3. The images
            // get a half of x and a quarter of y, so that swapped coordinates would show in the
            // files.
            const int x = i == 1 || i == 2, y = i / 2;
            mesh.GetControlPoints()[i].Set(x, y, 0, 1);
            mesh.AddPolygon(i, mesh.AddTextureUV(KOzaVector2(0.5 * x, 0.25 * y)));
        }
        // Needs the positions and the polygon, so it follows the loop.
        mesh.ComputeVertexNormals();

        KOzaMaterial* material = mManager->CreateKOzaMaterial("Brick");
        // The colors have other numbers in each channel, so a writer that mixes up colors or
        // channels is noticed.
        material->SetEmissive({0.1, 0.2, 0.3, 1});
        material->SetAmbient({0.15, 0.25, 0.35, 1});
        material->SetDiffuse({0.8, 0.4, 0.2, 1});
        material->SetSpecular({0.5, 0.6, 0.7, 1});
        material->SetOpacity(0.75);
        material->SetShininess(0.5);
        material->SetReflectivity(0.125);
        mesh.AM(material);
        KOzaTexture* texture = mManager->CreateKOzaTexture("Bricks");
        texture->SetFileName("/images/bricks.png");
        texture->SetMaterialUse(KOzaTexture::eModelMaterial);
        texture->SetWrapMode(KOzaTexture::eRepeat, KOzaTexture::eClamp);
        mesh.AT(texture);
        KOzaTexture* second = mManager->CreateKOzaTexture("Dirt");
        second->SetFileName("/images/dirt.png");
        // The second image goes into the layer 1. One index serves the whole mesh here, and its 0
        // stands for the texture that was just added.
        auto& textures = mesh.GetOrCreateLayer(1)->GetOrCreate<KOzaLayerElementTexture>();
        textures.mMappingMode = KOzaLayerElement::eAllSame;
        textures.mDirectArray.Add(second);
        textures.mIndexArray.Add(0);
    }
    void AddShape(KOzaMesh& mesh) {
        KOzaShape* shape = mManager->CreateKOzaShape();
        shape->Copy(mesh);
        // Lifts the corner (1, 1, 0) to a z of 4. The other points stay equal to those of the
        // mesh.
        shape->GetControlPoints()[2][2] = 4;
        mesh.AddShape(shape, "Bulge");
    }
    void Bind(KOzaNode& node, KOzaNode& joint) {
        KOzaLink* link = mManager->CreateKOzaLink();
        link->SetLinkMode(KOzaLink::eTotal1);
        link->SetLink(&joint);
        // Both matrices are those of the default take, so both nodes need their parents and
        // translations before this.
        link->SetTransformMatrix(node.GetGlobalFromDefaultTake());
        link->SetTransformLinkMatrix(joint.GetGlobalFromDefaultTake());
        // Two opposite corners follow the joint fully. The points 1 and 3 get no weight.
        link->AddControlPointIndex(0, 1);
        link->AddControlPointIndex(2, 1);
        node.GetMesh()->AddLink(link);
    }
    /// A surface that is flat, and two triangles in formats that know no surfaces.
    KOzaNurb& MakeCanvas() {
        KOzaNurb& nurb = *mManager->CreateKOzaNurb();
        nurb.SetOrder(2, 2);
        nurb.InitControlPoints(2, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
        nurb.SetStep(1, 1);
        for (int i = 0; i < 4; ++i) {
            // Two rows of two points: (0, 0, 0), (6, 0, 0), (0, 0, 7), (6, 0, 7). The unequal
            // sides tell the directions apart.
            nurb.GetControlPoints()[i].Set(i % 2 * 6, 0, i / 2 * 7, 1);
            // The knots become 0, 0, 1, 1. One loop does for both because 2 points and the order 2
            // make 4 knots in each direction, as many as there are points in all. Other counts
            // would need loops of their own.
            nurb.GetUKnotVector()[i] = nurb.GetVKnotVector()[i] = i / 2;
        }
        return nurb;
    }

    void SaveModel(const std::string& name, KOzaExporter::EFileFormat format) {
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize((mFolder / name).c_str());
        exporter->SetFileFormat(format);
        // Exports a model made for this call, so nothing that one format does to a scene gets into
        // the next file. A failure is noted and the exporter still destroyed.
        EXPECT_TRUE(exporter->Export(MakeModel())) << exporter->GetLastErrorString();
        mManager->DestroyKOzaExporter(exporter);
    }
};

TEST_F(WrittenModels, HoldWhatOtherProgramsExpect) {
    SaveModel("model.obj", KOzaExporter::eObj);
    SaveModel("model.dxf", KOzaExporter::eDxf);
    SaveModel("model.dae", KOzaExporter::eCollada);
    // Four texts from three exports, as the materials of the OBJ file stand in a file beside it.
    for (const std::string name : {"model.obj", "model.mtl", "model.dxf", "model.dae"}) {
        std::string text = mFolder.Read(name);
        const std::string time = "2006-02-01T12:00:00Z";
        // Puts a fixed time over the one of the export, which would differ with each run. It
        // replaces 20 characters, the length of a time in this notation, and texts without the
        // tags stay as they are.
        for (const std::string tag : {"<created>", "<modified>"})
            if (const std::size_t place = text.find(tag); place != std::string::npos)
                text.replace(place + tag.size(), time.size(), time);
        ExpectStored(text, ("written/" + name).c_str());
    }
    // This format is binary, so a description of it as text is compared, which can be read line by
    // line when it differs.
    SaveModel("model.3ds", KOzaExporter::e3ds);
    ExpectStored(Describe3ds(mFolder.Read("model.3ds")), "written/model.3ds.txt");
}

} // namespace
} // namespace ozaplugins_200602
