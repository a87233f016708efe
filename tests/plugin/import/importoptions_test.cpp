/*
 * Imports one file again and again under different options, load modes and rotation settings, and
 * measures what arrives in the host. The constructor builds the SDK scene once per test, with
 * something in it for each option to act on; Import then writes it out and reads it back. Rounds
 * share the host's scene and the user parameters, so each clears the first and sets what it needs
 * of the second anew.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "tests/plugin/import/importscene.h"

#include <functional>

using namespace ozaplugins_200602;

namespace {

/// A file in which each option of the import window has something to do.
class ImportOptionsTest : public ImportScene {
protected:
    ImportOptionsTest() {
        KOzaNode* bone = Add("bone");
        KOzaNode* driven = Add("driven");
        Add("wall")->SetNodeAttribute(MakeWall(*bone));
        KOzaMesh* face = MakeWall(*bone);
        Add("face")->SetNodeAttribute(face);
        KOzaShape* smile = writer.CreateKOzaShape();
        // The copy is taken after MakeWall has filled in points and normals, since one row of the
        // options test asks for the normals of smile.
        smile->Copy(*face);
        face->AddShape(smile, "moods.smile");
        KOzaConstraint* constraint = writer.CreateKOzaConstraint("follow", eConstraintPosition);
        constraint->SetConstrainedObject(driven);
        constraint->AddConstraintSource(bone, 100);
        scene->AddConstraint(constraint);
        scene->GetCharacter(scene->CreateCharacter("Walker"))
            ->SetCharacterLink(ECharacterNodeId(1), {.mNode = bone});

        // A bone that turns the shortest way, and moves in two layers.
        bone->SetRotationActive(true);
        bone->SetUseQuaternionForInterpolation(KOzaNode::eSourceSet, true);
        scene->CreateTake("Walk");
        scene->SetCurrentTake("Walk");
        // The take has to be the current one by now, or these curves would not belong to Walk.
        KOzaTakeNode& take = *bone->GetCurrentTakeNode();
        // Base and layer each move from 0 to 40 within a second. Merged they add up to 80 at that
        // time, otherwise 40 is left. The turns about X and Y serve the quaternion test.
        KFCurveNode* layer = take.FindTransformChannel("T")->LayerCreate(1, true);
        for (KFCurve* curve : {take.GetTranslationX(), layer->Get(0)->FCurveGet(), take.GetEulerRotationX(),
                               take.GetEulerRotationY()})
            for (const int second : {0, 1})
                curve->KeyInsertValue(KTime(KTime::kTicksPerSecond * second), 40.0F * second);
    }

    /// Two triangles on one edge, whose points come twice, bound to a null.
    KOzaMesh* MakeWall(KOzaNode& bone) {
        KOzaMesh* mesh = writer.CreateKOzaMesh();
        mesh->InitControlPoints(6);
        // Points 1 and 3 coincide, and so do 2 and 4, which leaves 4 places for 6 points. The hard
        // edges row counts on just these numbers.
        const double points[6][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 0}, {0, 1}, {1, 1}};
        KOzaLink* link = writer.CreateKOzaLink();
        link->SetLinkMode(KOzaLink::eNormalize);
        link->SetLink(&bone);
        for (int i = 0; i < 6; ++i) {
            if (i % 3 == 0)
                mesh->BeginPolygon(-1, -1, -1);
            mesh->AddPolygon(i, -1);
            mesh->GetControlPoints()[i] = {points[i][0], points[i][1], 0, 1};
            link->AddControlPointIndex(i, 1);
        }
        // Normals follow from points and polygons, so both must be filled in before.
        mesh->ComputeVertexNormals();
        mesh->AddLink(link);
        return mesh;
    }

    static int Count(const std::string& type) {
        std::istringstream text(tavo::GetScene().Write());
        int count = 0;
        // Compares whole words, so pointConstraint isn't found inside a longer name. A node named
        // like a type would count, too.
        for (std::string word; text >> word;)
            count += word == type;
        return count;
    }
    static MFnAnimCurve FindCurve(const char* attribute) { return MFnAnimCurve(FindPlug("bone", attribute)); }
};

} // namespace

TEST_F(ImportOptionsTest, EachChangesWhatTheHostGets) {
    // Off and On are what Measure gives after an import without and with the option. Yes and no
    // count as 1 and 0.
    const struct {
        const char* Name;
        int Option;
        std::function<double()> Measure;
        double Off, On;
    } rows[] = {
        {"constraints", Params::kImportConstraints, [] { return Count("pointConstraint"); }, 0, 1},
        {"characters", Params::kImportCharacter, [] { return Count("zelHandle"); }, 0, 1},
        {"nulls as joints", Params::kImportDeformNullsAsJoints,
         [] { return FindPath("bone").hasFn(MFn::kJoint); }, 0, 1},
        {"hard edges", Params::kImportHardEdges, [] { return MFnMesh(FindPath("wall")).numVertices(); }, 6,
         4},
        {"open normals", Params::kImportOverrideNormalsLock,
         [] { return MFnMesh(FindPath("wall")).isNormalLocked(0, 0); }, 1, 0},
        {"open normals of shapes", Params::kImportOverrideNormalsLock,
         [] { return MFnMesh(FindPath("smile")).isNormalLocked(0, 0); }, 1, 0},
        {"merged layers", Params::kMergeAnimationLayers,
         [] { return FindCurve("translateX").evaluate(MTime(1, MTime::kSeconds)); }, 40, 80},
    };
    for (const auto& row : rows)
        for (const bool isOn : {false, true}) {
            tavo::GetScene().Clear();
            // Clears what earlier rows set. The window setting goes with it, so it must be turned
            // off after this and not before.
            Params::UserParamsRef()->Reset();
            Set(Params::kImportShowUI, false);
            Set(row.Option, isOn);
            ASSERT_FALSE(Import(Params::kCreate).error());
            EXPECT_EQ(row.Measure(), isOn ? row.On : row.Off) << row.Name;
        }
}

TEST_F(ImportOptionsTest, OnlyTheWindowPutsANewSceneInPlaceOfTheOpenOne) {
    const auto isThere = [](const char* name) {
        return tavo::GetScene().Write().find(name) != std::string::npos;
    };
    for (const auto mode : {Params::kMerge, Params::kExclusiveMerge, Params::kCreate})
        for (const bool hasWindow : {false, true}) {
            tavo::GetScene().Clear();
            Make("transform", "work");
            Set(Params::kImportShowUI, hasWindow);
            ASSERT_FALSE(Import(mode).error());
            // The node work vanishes in one case of six: kCreate with the window.
            EXPECT_EQ(isThere("work"), mode != Params::kCreate || !hasWindow) << mode;
            EXPECT_EQ(isThere("wall"), mode != Params::kExclusiveMerge) << mode;
        }
}

TEST_F(ImportOptionsTest, QuaternionTurnsBecomeWhatIsChosen) {
    // The turn lasts one second. Resampled at 30 a second it has keys at both ends, 30 + 1 = 31,
    // and at 10 a second 11. The other modes keep the 2 keys of the file.
    const struct {
        Params::EQuaternioImportMode Mode;
        int Rate;
        const char* Interpolation;
        unsigned KeyCount;
    } rows[] = {{Params::kQuaternion, 30, "quaternion", 2},
                {Params::kEuler, 30, "none", 2},
                {Params::kResample, 30, "none", 31},
                {Params::kResample, 10, "none", 11}};
    for (const auto& row : rows) {
        tavo::GetScene().Clear();
        Params::UserParamsRef()->SetQuaternionImportType(row.Mode);
        Params::UserParamsRef()->SetResamplingRate(row.Rate, true);
        ASSERT_FALSE(Import(Params::kCreate).error());
        const MFnAnimCurve curve = FindCurve("rotateX");
        EXPECT_EQ(Run("rotationInterpolation -q " + std::string(curve.name().asChar())).at(0),
                  row.Interpolation);
        EXPECT_EQ(curve.numKeys(), row.KeyCount) << row.Mode;
    }
}
