/*
 * Sends blend shapes and user properties through files and checks that their values and motion
 * survive, in new scenes as well as in merges. The tests on shapes build a face with targets, set
 * or key its weights and take GetHeights before the export. After the import the heights must be
 * the same, which covers weights, keys and shapes at once. The file that Export writes is the one
 * that the next ImportFile reads, so their order matters.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "host/api/mfndeformer.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;

namespace {

class OzaTavoImportShapeTest : public RoundTripScene {
protected:
    OzaTavoImportShapeTest() { Set(Params::kExportApplyCstKeyRed, false); }

    // The plug must exist, as the result of the search is used without a check.
    static MPlug GetPlug(const char* name) { return MPlug(*tavo::GetScene().FindPlug(name)); }
    static double GetValue(const char* name) {
        double value = 0;
        GetPlug(name).getValue(value);
        return value;
    }
    // One value per second from 0 on, so {0, 1, 0.25} puts 0.25 at second 2. A plug that has a
    // curve keeps it, and a second call changes its keys.
    static void Key(const char* plug, std::initializer_list<double> values) {
        MStatus status;
        MFnAnimCurve curve(GetPlug(plug), &status);
        if (status.error())
            curve.create(GetPlug(plug));
        double second = 0;
        for (const double value : values)
            curve.addKey(MTime(second++, MTime::kSeconds), value);
    }
    /// A deformer with a target for each name, as high as its place, and one that was deleted.
    static void MakeBlend(const char* name, std::initializer_list<const char*> targets) {
        MFnBlendShapeDeformer blend;
        blend.create(Find("face"));
        blend.setName(name);
        // Starting at 1 leaves index 0 empty, as if its target had been deleted, so an import
        // can't take a target's place in the list for its index. The index is the height too: with
        // "smile" at 0.5 and "frown" at 1 the face stands at 0.5 * 1 + 1 * 2 = 2.5.
        int index = 1;
        for (const char* target : targets) {
            MakeSheet(target, index);
            blend.addTarget(Find("face"), index++, Find(target), 1);
        }
    }
    /// How high the face's middle stands at each half second.
    static std::vector<double> GetHeights() {
        std::vector<double> heights;
        // Seconds 0, 0.5, 1, 1.5 and 2: the samples between the keys show whether the curves kept
        // their form. The host's time stays at the last one.
        for (int i = 0; i < 5; ++i) {
            MAnimControl::setCurrentTime(MTime(i / 2.0, MTime::kSeconds));
            MPoint point;
            MFnMesh(FindPath("face")).getPoint(4, point);
            heights.push_back(point.y);
        }
        return heights;
    }
};

} // namespace

TEST_F(OzaTavoImportShapeTest, BlendsComeBackWithAllTheirWeights) {
    MakeSheet("face");
    MakeBlend("moods", {"smile", "frown"});
    Run("setAttr moods.weight[1] 0.5");
    Key("moods.weight[2]", {0, 1, 0.25});
    const std::vector<double> before = GetHeights();
    GoRound();
    const std::vector<double> after = GetHeights();
    for (std::size_t i = 0; i < before.size(); ++i)
        EXPECT_NEAR(before[i], after[i], 1e-5) << i;
}

TEST_F(OzaTavoImportShapeTest, MergesFindEachWeightByItsNameOrPlace) {
    MakeSheet("face");
    MakeBlend("moods", {"smile", "frown"});
    MakeBlend("lids", {"blink"});
    Run("setAttr moods.weight[1] 0.5");
    Key("moods.weight[2]", {0, 1, 0.25});
    Key("lids.weight[1]", {1, 0});
    // Taken before the scene changes below, since the merge has to bring back the motion as it was
    // exported.
    const std::vector<double> wanted = GetHeights();
    Export();

    // The file's motion takes the place of another one.
    Run("setAttr moods.weight[1] 0");
    Key("moods.weight[2]", {1, 0, 0});
    Key("lids.weight[1]", {0, 0.5});
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    const std::vector<double> after = GetHeights();
    for (std::size_t i = 0; i < wanted.size(); ++i)
        EXPECT_NEAR(wanted[i], after[i], 1e-5) << i;
    // The merge used the targets that were there and added none.
    EXPECT_EQ(MFnBlendShapeDeformer(Find("moods")).numWeights(), 2u);

    // A weight that the user's scene leaves still takes no keys.
    MGlobal::deleteNode(MFnAnimCurve(GetPlug("lids.weight[1]")).object());
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    EXPECT_NE(Read(log).find("Import of blendshape animation failed for the following nodes:"),
              std::string::npos);
    MStatus status;
    const MFnAnimCurve curve(GetPlug("lids.weight[1]"), &status);
    EXPECT_TRUE(status.error());
}

TEST_F(OzaTavoImportShapeTest, KeysOfAFaceOutliveFilesWhereItIsStill) {
    MakeSheet("face");
    MakeBlend("moods", {"smile", "frown"});
    tavo::GetScene().CreateNode("character", "cast");
    // The frown now gets its value through cast, so its keys lie there and not on the weight
    // itself.
    Connect(GetPlug("cast.unitlessValues[0]"), GetPlug("moods.weight[2]"));
    Run("setAttr moods.weight[1] 0.5");
    Export();
    // These keys come after the export. The file knows both weights only as still, and merging it
    // must not remove or flatten this motion.
    Key("moods.weight[1]", {0, 1, 0.25});
    Key("cast.unitlessValues[0]", {0.5, 0, 1});
    const std::vector<double> wanted = GetHeights();
    ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
    EXPECT_THAT(GetHeights(), testing::Pointwise(testing::DoubleNear(1e-5), wanted));
}

TEST_F(OzaTavoImportShapeTest, WeightsGoByTheirNamesBeforeTheirPlaces) {
    // The file has weights 0.1 and 0.2, the host 0.9 twice. In the first row the names are
    // swapped, so the weights are too. In the second, wink finds no name, and its place belongs to
    // frown, which has already got 0.1 by name; smile keeps 0.9. In the third, grin finds no name
    // either, but laugh in its place is free and takes 0.2.
    const struct {
        std::initializer_list<const char*> FileTargets, HostTargets;
        std::vector<double> Expected;
    } rows[] = {
        {{"smile", "frown"}, {"frown", "smile"}, {0.2, 0.1}},
        // A wink that the face lacks leaves its frown alone.
        {{"frown", "wink"}, {"smile", "frown"}, {0.9, 0.1}},
        {{"smile", "grin"}, {"smile", "laugh"}, {0.1, 0.2}},
    };
    // Deformers often have other names. Files of motion alone hold no shapes, and their weights move all the
    // same.
    const auto makeFace = [](const char* deformer, std::initializer_list<const char*> targets) {
        // Each round needs an empty scene, or targets and deformers of the last one would still
        // hold these names.
        tavo::GetScene().Clear();
        MakeSheet("face");
        MakeBlend(deformer, targets);
    };
    for (const char* version : {"", "OZA53_KV55"})
        for (const bool isMotionAlone : {false, true})
            for (const auto& row : rows) {
                Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, version);
                Set(Params::kExportAnimationOnly, isMotionAlone);
                makeFace("moods", row.FileTargets);
                Run("setAttr moods.weight[1] 0.1; setAttr moods.weight[2] 0.2");
                Export();
                makeFace("looks", row.HostTargets);
                Run("setAttr looks.weight[1] 0.9; setAttr looks.weight[2] 0.9");
                ASSERT_FALSE(ImportFile(Params::kMerge).error());
                for (unsigned i = 0; i < 2; ++i) {
                    double weight = 0;
                    // The weights start at index 1, as MakeBlend leaves 0 empty.
                    FindPlug("looks", "weight")[i + 1].getValue(weight);
                    EXPECT_NEAR(weight, row.Expected[i], 1e-6)
                        << version << isMotionAlone << *row.HostTargets.begin();
                }
            }
}

TEST_F(OzaTavoImportShapeTest, MeshesWithoutPointsGetNoDeformerToKeepThemSo) {
    const std::filesystem::path character = directory / "character.oza";
    MakeSheet("face");
    MakeBlend("moods", {"smile"});
    Key("moods.weight[1]", {0, 1, 0.5});
    const std::vector<double> heights = GetHeights();
    Export();
    // Export writes to the same path again, so the file with the shapes has to be moved out of its
    // way first.
    std::filesystem::rename(file, character);
    Set(Params::kExportAnimationOnly, true);
    Export();

    tavo::GetScene().Clear();
    // The file of motion alone brings a face without points into the empty scene. A deformer made
    // for it now would keep the points of the next file from showing.
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    // Puts the full file in place of the one with motion alone. The two merges that follow must
    // give the face its points, its target and its motion.
    std::filesystem::rename(character, file);
    ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    EXPECT_THAT(GetHeights(), testing::Pointwise(testing::DoubleNear(1e-5), heights));
}

TEST_F(OzaTavoImportShapeTest, PropertiesKeepValuesAndKeys) {
    KOzaNode* node = Add("box");
    node->SetNodeAttribute(writer.CreateKOzaNull());
    // Makes a property and hangs it on the node at once. The reference stays usable for values and
    // list entries that are set afterwards.
    const auto add = [&](const char* name, const char* type, bool isAnimatable = true) -> KOzaUserProperty& {
        KOzaUserProperty* property = writer.CreateKOzaUserProperty(name, type, name);
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        property->ModifyFlag(KOzaUserProperty::eAnimatable, isAnimatable);
        node->AddProperty(property);
        return *property;
    };
    add("power", "Real").SetDefaultValue(2.5);
    add("still", "Real", false).SetDefaultValue(7.5);
    add("on", "Bool").SetDefaultValue(true);
    add("count", "Integer").SetDefaultValue(3);
    add("place", "Vector").SetDefaultValue(1, 2, 3);
    add("tint", "Color", false).SetDefaultValue(0.25, 0.5, 1);
    KOzaUserProperty& mode = add("mode", "Enum");
    for (const char* text : {"slow", "fast"})
        mode.AddListValueString(text);
    mode.SetDefaultValue(1);
    add("note", "Enum").AddListValueString("new");
    KOzaUserProperty& speed = add("speed", "Vector");
    KOzaTakeNode* take = node->CreateTakeNode("Take 001");
    KTime time;
    time.SetSecondDouble(1);
    // Component 1 is Y, so the only key belongs to box.speedY. A curve with one key has the same
    // value at all times, which is why 9 can be read without setting a time.
    take->GetPropertyAnimation(&speed, 1)->KeyInsertValue(time, 9);
    scene->SetCurrentTake("Take 001");
    ASSERT_FALSE(Import(Params::kCreate).error());

    // Vectors are split into plugs that end in X, Y and Z, colours into R, G and B. Mode 1 is
    // "fast", the second entry.
    const struct {
        const char* Plug;
        double Value;
    } values[] = {{"box.power", 2.5}, {"box.still", 7.5}, {"box.on", 1},   {"box.count", 3},
                  {"box.placeZ", 3},  {"box.tintG", 0.5}, {"box.mode", 1}, {"box.speedY", 9}};
    for (const auto& value : values)
        EXPECT_EQ(GetValue(value.Plug), value.Value) << value.Plug;
    EXPECT_EQ(MFnAnimCurve(GetPlug("box.speedY")).numKeys(), 1u);

    // A merge goes to the attributes that are there.
    Run("setAttr box.power 1; setAttr box.note -type \"string\" \"old\"");
    ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
    EXPECT_EQ(GetValue("box.power"), 2.5);
    MString text;
    GetPlug("box.note").getValue(text);
    EXPECT_EQ(text, "new");
}
