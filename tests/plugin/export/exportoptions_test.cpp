/*
 * Exports one prepared scene repeatedly with an option off and on, and measures in the reloaded
 * file whether the option made the expected difference. The fixture gives the options something to
 * act on, a table pairs them with a measuring function and two results, and ExportAndLoad does the
 * round trip. The options are shared state, so they are reset before each run of a row. A second
 * test looks for deformed points in the text of DXF drawings.
 */
#include "host/api/mglobal.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozatexture.h"
#include "tests/plugin/deformedscene.h"
#include "tests/plugin/export/exportscene.h"

#include <functional>

using namespace ozaplugins_200602;

namespace {

/// A scene in which each option of the export window has something to do.
class ExportOptionsTest : public DeformedScene<ExportScene> {
protected:
    ExportOptionsTest() {
        MakeSheet("wall");
        // Gives two corners of the first face normals of their own, which makes an edge hard. When
        // hard edges are exported, the wall's 9 points become 16, one for each corner of its four
        // quads.
        MFnMesh(Find("wallShape")).setFaceVertexNormals({{0, 0, 1}, {0, 0, 1}}, {0, 0}, {3, 4});
        MakeShader("Wooden", {"wall"});
        const std::string texture = Run("shadingNode -at file").at(0);
        Run("setAttr " + texture + ".fileTextureName -type \"string\" \"" + image.string() +
            "\"; connectAttr " + texture + ".outColor Wooden.color");
        MFnSpotLight().create(MObject(), true);
        // Three keys of the same value 5: the key reducer leaves two of them on the wall's
        // translation and none on the light's colour.
        for (MFnAnimCurve curve : {Key("wall", "translateX", {}), Key("spotLight1Shape", "colorG", {})})
            for (const double second : {0, 1, 2})
                curve.addKey(MTime(second, MTime::kSeconds), 5, MFnAnimCurve::kTangentLinear,
                             MFnAnimCurve::kTangentLinear);

        Make("transform", "follower");
        Make("pointConstraint", "follow", "follower");
        Run("connectAttr wall.parentMatrix[0] follow.target[0].tpm;"
            "connectAttr follow.constraintTranslate follower.translate");
        Make("joint", "hips");
        Run("characterize -sk \"hips Hips\" -fk \"\" -ef \"\" -sp \"\"");
        // Turning about a pivot away from the origin also moves the joint, and the last check
        // finds that as translation keys in old files.
        Run("setAttr hips.rotatePivot 1 0 0");
        Key("hips", "rotateZ", {0, 1, 2});
    }

    // Goes through a TIFF, which MImage turns into the BMP. The TIFF is removed again, so it
    // cannot be taken for one that an export made.
    void WriteImage() {
        ImageConverterBuffer buffer;
        // 2 x 2 pixels of 4 bytes make the 16 bytes that are filled below.
        buffer.Init(2, 2, true, ImageConverterBuffer::kRGB, 4);
        std::fill_n(buffer.mPixels, 16, 255);
        const std::string tif = directory / "wood.tif";
        EXPECT_TRUE(WriteToTif(tif.c_str(), false, buffer));
        MImage copy;
        EXPECT_TRUE(copy.readFromFile(tif) && copy.writeToFile(image.string(), "bmp"));
        std::filesystem::remove(tif);
    }

    /// What others find in the file, who don't have the image.
    KOzaScene& ExportAndLoad() {
        // The image exists just while the export runs. A texture file that is there after Load
        // must therefore have come out of the exported file.
        WriteImage();
        Export();
        std::filesystem::remove(image);
        return Load();
    }

    // Initialized before the constructor's body runs, which puts this path into the texture node.
    const std::filesystem::path image = directory / "wood.bmp";
};

KOzaNode& FindNode(KOzaScene& scene, const char* name) { return *scene.GetRootNode()->FindChild(name); }
const KOzaMesh* GetWall(KOzaScene& scene) { return FindNode(scene, "wall").GetMesh(); }
// The curve is chosen by a pointer to its getter, so one function serves translation and colour.
// The keys are those of the current take.
int CountKeys(KOzaScene& scene, const char* node, KFCurve* (KOzaTakeNode::*getCurve)()) {
    return (FindNode(scene, node).GetCurrentTakeNode()->*getCurve)()->KeyGetCount();
}

} // namespace

TEST_F(ExportOptionsTest, EachChangesWhatTheFileHolds) {
    // Characters count among the scene's constraints, so the constraint row subtracts them to find
    // the point constraint alone. The ASCII row knows a text file by the semicolon at its start.
    const struct {
        const char* Name;
        int Option;
        std::function<int(KOzaScene&)> Measure;
        int Off, On;
        /// Another option, without which this one has nothing to do.
        int Condition = -1;
    } rows[] = {
        {"constant key reducer", Params::kExportApplyCstKeyRed,
         [](KOzaScene& scene) { return CountKeys(scene, "wall", &KOzaTakeNode::GetTranslationX); }, 3, 2},
        {"constant key reducer of lights", Params::kExportApplyCstKeyRed,
         [](KOzaScene& scene) { return CountKeys(scene, "spotLight1", &KOzaTakeNode::GetColorG); }, 3, 0},
        {"animation only", Params::kExportAnimationOnly,
         [](KOzaScene& scene) { return GetWall(scene)->GetPolygonCount(); }, 4, 0},
        {"hard edges", Params::kExportHardEdges,
         [](KOzaScene& scene) { return GetWall(scene)->GetControlPointsCount(); }, 9, 16},
        {"constraints", Params::kExportConstraints,
         [](KOzaScene& scene) { return scene.GetConstraintCount() - scene.GetCharacterCount(); }, 0, 1},
        {"characters", Params::kExportCharacter, [](KOzaScene& scene) { return scene.GetCharacterCount(); },
         0, 1},
        {"embedded textures", Params::kExportEmbedTextures,
         [](KOzaScene& scene) { return std::filesystem::exists(GetWall(scene)->GT(0)->GetFileName()); }, 0,
         1},
        {"TIFF", Params::kExportConvert_2Tiff,
         [](KOzaScene& scene) { return std::string(GetWall(scene)->GT(0)->GetFileName()).ends_with(".tif"); },
         0, 1, Params::kExportEmbedTextures},
        {"ASCII", Params::kAsciiOza, [this](KOzaScene&) { return Read(file)[0] == ';'; }, 0, 1},
    };
    for (const auto& row : rows) {
        for (const bool isOn : {false, true}) {
            // Without this, options from an earlier row would stay on and change the next result.
            Params::UserParamsRef()->Reset();
            if (row.Condition >= 0)
                Set(row.Condition, true);
            Set(row.Option, isOn);
            EXPECT_EQ(row.Measure(ExportAndLoad()), isOn ? row.On : row.Off) << row.Name;
        }
    }

    // Old files have curves for pivots, with a key for each sample.
    Params::UserParamsRef()->Reset();
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    // The keys span two seconds, and both ends get a sample: rate 10 gives 21 keys, rate 30 gives
    // 61.
    for (const int rate : {10, 30}) {
        Params::UserParamsRef()->SetResamplingRate(rate, false);
        EXPECT_EQ(CountKeys(ExportAndLoad(), "hips", &KOzaTakeNode::GetTranslationX), 2 * rate + 1);
    }
}

TEST_F(ExportOptionsTest, DrawingsHoldWhatDeformersDoOnRequest) {
    MakeSheet("bulge", 3);
    Blend("wallShape", "blend", {"bulgeShape"});
    // The selection keeps the bulge sheet itself out of the drawing. Its points have the height
    // that is searched for below, so the text would be found even with the option off.
    Run("setAttr blend.weight[0] 1; select -r wall");
    Set(Params::kExportSelectionOnly, true);
    const std::filesystem::path drawing = directory / "a.dxf";
    for (const bool isDeformed : {false, true}) {
        Set(Params::kExportDXFDeformedModels, isDeformed);
        ASSERT_FALSE(OzaTavoExport().Export(drawing.c_str(), KOzaExporter::eDxf).error());
        const std::string text = Read(drawing);
        // In DXF, group code 30 introduces a Z coordinate. The 3 is the height of the bulge, which
        // the wall reaches at a blend weight of 1.
        EXPECT_EQ(text.find("\n 30\n3.000000\n") != text.npos, isDeformed);
    }
}
