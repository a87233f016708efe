/*
 * Writes trees of curve nodes to project files, binary and text, and checks that reading them back
 * gives the same tree or fills an existing one correctly. The fixture registers one time warp
 * under the number 7, stores a node as a Channel field, and opens either a stored file or a string
 * as mFile. Tests then hand mFile to KFCurveNodeCreate or OzaRetrieve. Each call goes on behind
 * the channel that the previous one took, so the order of calls decides what is read.
 */
#include "kbaselib/ksets.h"
#include "tests/kfcurve/nodes.h"
#include "tests/token/projectfolder.h"
#include "token/koza.h"

#include <random>
#include <string>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// Writes trees into files, and reads files that are given as text.
class KFCurveNodeStorage : public ProjectFolder {
protected:
    KFCurveNodeStorage() {
        // The warp is a member and not a heap object, so the extra reference keeps nodes that let
        // go of it from bringing its count to zero.
        mWarp.Retain();
        mWarps.Add(reinterpret_cast<std::uintptr_t>(&mWarp), 7);
        KFCurve_SetTWSet(&mWarps);
    }
    // The library keeps a bare pointer to mWarps, so it has to be cleared before the members are
    // destroyed.
    ~KFCurveNodeStorage() override { KFCurve_SetTWSet(nullptr); }

    /// The same tree gives the same text.
    std::string GetText(KFCurveNode& node, bool defaultOnly = false) {
        // Overwrites node.oza. A test that wants to open another tree from that file has to write
        // it again after this call.
        Write(node, false, defaultOnly);
        const std::string text = ReadFile("node.oza");
        // Drops the file header so that the node's own block is compared. Without any Channel
        // field, find gives npos and substr throws.
        return text.substr(text.find("Channel:"));
    }

    void Write(KFCurveNode& node, bool binary, bool defaultOnly = false) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(GetPath("node").c_str(), binary));
        node.OzaStore(&file, defaultOnly, true, false, "Channel", true);
        ASSERT_TRUE(file.ProjectClose());
    }

    // The first line carries the file version, on which some layer types depend. The text is kept
    // in a member because mFile goes on reading from its buffer after this function has returned.
    void Open(const std::string& fields, int majorVersion = 6) {
        mText = "; OZA " + std::to_string(majorVersion) + ".0.0 project file\n" + fields;
        ASSERT_TRUE(mFile.ProjectOpen(mText.data(), static_cast<unsigned int>(mText.size()), false, true));
    }

    KFCurveNode mWarp{"warp", "", nullptr, 0, 0};
    KSet mWarps;
    std::string mText;
    KOza mFile;
};

// The layer has just an X member, with 4 where the base has 1, so the value tells which of the two
// was read.
constexpr char kRotationWithLayer[] = R"(
    Channel: "R" {
        Channel: "X" { Default: 1 }
        Channel: "Y" { Default: 2 }
        Channel: "Z" { Default: 3 }
        LayerChannel: "R" {
            Channel: "X" { Default: 4
                           LayerID: 2 }
            LayerID: 2
        }
    })";

} // namespace

TEST_F(KFCurveNodeStorage, TellsOfMoreLayersThanAFileHolds) {
    KFCurveNode node("node", "node", nullptr, 0, 0);
    // Linking at the end of the chain saves walking from the first node for each new layer.
    KFCurveNode* last = &node;
    for (int i = 1; i < 100000; ++i) {
        auto* layer = new KFCurveNode("node", "node", nullptr, 0, i);
        last->LayerSet(layer, true);
        last = layer;
    }
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("node").c_str(), true));
    EXPECT_FALSE(node.OzaStore(&file));
    EXPECT_FALSE(file.ProjectClose());
}

TEST_F(KFCurveNodeStorage, KeepsTheWholeTree) {
    KFCurveNode root("root", "root", nullptr, 0, 0);
    KFCurveNode* rotation = CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {1, 2, 3});
    root.Add(rotation);
    root.Add(CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {4, 5, 6}));
    root.Add(CreateNode("Weight", KDataTypeNumber::DataType, {7}));
    // A name with blanks and a backslash has to come back unchanged from both file forms.
    root.Get(2)->SetTimeWarpName("the \\ weight");
    AddKeys(*rotation->Get(1)->FCurveGet(), {{0, 5}, {1.5, 6.25f}});
    rotation->CreateLayerAt(2);
    // The gap between 2 and 5 shows whether the layer numbers themselves are stored, since
    // counting the layers would give 1 and 2.
    rotation->CreateLayerAt(5);
    AddKeys(*rotation->LayerGet(5)->Get(2)->FCurveGet(), {{1, 0.5f}});

    rotation->TimeWarpSet(&mWarp);

    const std::string text = GetText(root);
    for (const bool binary : {true, false}) {
        // GetText(*copy) below overwrites this file, so each turn writes root anew, and the file
        // is closed before that happens.
        Write(root, binary);
        ASSERT_TRUE(mFile.ProjectOpen(GetPath("node").c_str(), false, true));
        const KFCurveNodeOwner copy(KFCurveNodeCreate(&mFile, false, true));
        ASSERT_TRUE(copy);
        // The file holds one tree, so there is no second channel to read.
        EXPECT_EQ(KFCurveNodeCreate(&mFile, false, true), nullptr);
        mFile.ProjectClose();

        EXPECT_EQ(GetText(*copy), text);
        KFCurveNode* copiedRotation = copy->Get(copy->Find("R"));
        ASSERT_TRUE(copiedRotation && copiedRotation->LayerGet(5));
        EXPECT_EQ(copiedRotation->TimeWarpGet(), &mWarp);
        EXPECT_EQ(copiedRotation->LayerGet(5)->Get(2)->FCurveGet()->KeyGetValue(0), 0.5f);
        // The way from a layer back to its base node has to be rebuilt within the copy, for the
        // layer itself as well as for its members.
        EXPECT_EQ(copiedRotation->LayerGet(5)->ObjectLayerGet(), copiedRotation);
        EXPECT_EQ(copiedRotation->LayerGet(5)->Get(2)->ObjectLayerGet(), copiedRotation->Get(2));
        EXPECT_STREQ(copy->Get(2)->GetTimeWarpName(), "the \\ weight");
    }

    // With defaultOnly, neither the layers nor the keys are written, though root has both.
    const std::string defaults = GetText(root, true);
    EXPECT_EQ(defaults.find("LayerChannel"), std::string::npos);
    EXPECT_EQ(defaults.find("KeyCount"), std::string::npos);
}

TEST_F(KFCurveNodeStorage, ChannelsFindTheirNode) {
    KFCurveNode root("root", "root", nullptr, 0, 0);
    root.Add(CreateNode("Lcl Translation", KDataTypeLclTranslation::DataType, {}));
    root.Add(CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {}));
    root.Add(CreateNode("Weight", KDataTypeNumber::DataType, {}));
    root.Add(CreateNode("Smile (left)", KDataTypeNumber::DataType, {}));
    // Child is the index of the node that took the channel. Long names match in any case and
    // without a last part in parentheses, but the short T needs its capital. So "t" matches none
    // of the four children and is appended as 4. It stays in root, which is why the next unknown
    // name gets 5.
    const struct {
        const char* Channel;
        int Child;
    } cases[] = {
        {"T", 0},           {"S", 1},         {"lcl scaling", 1},          {"Lcl Scaling (old)", 1},
        {"Weight  (%)", 2}, {"Weight(%)", 2}, {"Smile (left) (Shape)", 3}, {"t", 4},
        {"(%)", 5},
    };
    for (const auto& [channel, child] : cases) {
        Open("Channel: \"" + std::string(channel) + "\" { Default: 8 }");
        EXPECT_EQ(root.Find(KFCurveNodeCreate(&mFile, &root, false, true, false)), child) << channel;
    }
    EXPECT_EQ(root.Get(2)->FCurveGet()->GetValue(), 8.0f);
    // A vector keeps its values in its members, so the Default read for "T" must not give the
    // vector a curve of its own.
    EXPECT_EQ(root.Get(0)->FCurveGet(), nullptr);
}

TEST_F(KFCurveNodeStorage, SkipsWhatTheTreeCannotTake) {
    const std::string channels = R"(
        Channel: "A" { Default: 1 }
        Channel: "Weight" { Default: 2
                            Channel: "B" { Default: 3 } })";
    KFCurveNode root("root", "root", nullptr, 0, 0);
    KFCurveNode* weight = CreateNode("Weight", KDataTypeNumber::DataType, {0});
    root.Add(weight);

    Open(channels);
    // The fourth argument is false here, so channels without a matching child create nothing. The
    // first call passes over A and returns Weight, whose nested B is dropped as well, and nothing
    // is left for the second call.
    EXPECT_EQ(KFCurveNodeCreate(&mFile, &root, false, false, false), weight);
    EXPECT_EQ(KFCurveNodeCreate(&mFile, &root, false, false, false), nullptr);
    EXPECT_EQ(root.GetCount(), 1);
    EXPECT_EQ(weight->FCurveGet()->GetValue(), 2.0f);
    EXPECT_EQ(weight->GetCount(), 0);
}

TEST_F(KFCurveNodeStorage, FieldsWithoutBlockHoldNothing) {
    // B still becomes a child, but an empty one, while a LayerChannel without a block makes no
    // layer.
    Open(R"(Channel: "A" { Channel: "B"
                           LayerChannel: "A" })");
    const KFCurveNodeOwner node(KFCurveNodeCreate(&mFile, false, false));
    ASSERT_TRUE(node);
    ASSERT_EQ(node->GetCount(), 1);
    EXPECT_STREQ(node->Get(0)->GetName(), "B");
    EXPECT_EQ(node->Get(0)->GetCount(), 0);
    EXPECT_EQ(node->LayerGet(), nullptr);
}

TEST_F(KFCurveNodeStorage, ReadingAgainReplacesLayers) {
    KFCurveNode node("node", "node", nullptr, 0, 0);
    for (int i = 0; i < 2; ++i) {
        Open(kRotationWithLayer);
        ASSERT_TRUE(node.OzaRetrieve(&mFile));
        // The only channel has been read by now. The checks below follow this failed call, so it
        // must leave the node as it was.
        EXPECT_FALSE(node.OzaRetrieve(&mFile));
    }
    EXPECT_STREQ(node.GetName(), "R");
    // The text has no LayerType. The type follows from the name R and the three members.
    EXPECT_EQ(node.GetLayerType(), KFCL_EULER_XYZ);
    ASSERT_TRUE(node.LayerGet());
    // If the second turn had appended its layer instead of replacing the first, there would be
    // another one here.
    EXPECT_EQ(node.LayerGet()->LayerGet(), nullptr);
    EXPECT_EQ(node.LayerGet(2)->Get(0)->FCurveGet()->GetValue(), 4.0f);
}

TEST_F(KFCurveNodeStorage, WarpOfAMemberIsThatOfTheVector) {
    // With LayerID 0, the warp read at Y moves up to V and Y has none. With 2, it stays at Y.
    for (const int layerId : {0, 2}) {
        Open("Channel: \"V\" { Channel: \"Y\" { TimeWarpID: 7\nLayerID: " + std::to_string(layerId) + " } }");
        const KFCurveNodeOwner node(KFCurveNodeCreate(&mFile, false, false));
        ASSERT_TRUE(node && node->Get(0));
        EXPECT_EQ(node->TimeWarpGet(), layerId == 0 ? &mWarp : nullptr);
        EXPECT_EQ(node->Get(0)->TimeWarpGet(), layerId == 0 ? nullptr : &mWarp);
    }
}

TEST_F(KFCurveNodeStorage, TransformsGetTheirLayerType) {
    // StoredType is what the file says, LayerType what the node must end up with. A transform with
    // three members gets the type that suits its name, so "Scaling" becomes KFCL_MULT although
    // KFCL_ADD is stored, while "Color" keeps the stored type. With four members, R keeps
    // KFCL_QUAT but loses KFCL_EULER_XYZ. In version 4, "Lcl Translation" drops the stored type if
    // the node has the matching data type, but not under the name T.
    const struct {
        const char* Name;
        KDataType* Type;
        int MemberCount;
        int StoredType;
        int MajorVersion;
        int LayerType;
    } cases[] = {
        {"R", nullptr, 3, 0, 6, KFCL_EULER_XYZ},
        {"R", nullptr, 4, KFCL_EULER_XYZ, 6, 0},
        {"R", nullptr, 4, KFCL_QUAT, 6, KFCL_QUAT},
        {"Lcl Rotation", KDataTypeLclRotation::DataType, 3, 0, 6, KFCL_EULER_XYZ},
        {"My Translation", nullptr, 3, 0, 6, KFCL_ADD},
        {"Scaling", nullptr, 3, KFCL_ADD, 6, KFCL_MULT},
        {"Color", nullptr, 3, KFCL_MULT, 6, KFCL_MULT},
        {"Lcl Translation", KDataTypeLclTranslation::DataType, 3, KFCL_ADD, 4, 0},
        {"T", KDataTypeLclTranslation::DataType, 3, KFCL_ADD, 4, KFCL_ADD},
        {"Lcl Translation", nullptr, 3, KFCL_ADD, 4, KFCL_ADD},
    };
    for (const auto& [name, type, memberCount, storedType, majorVersion, layerType] : cases) {
        std::string members;
        for (int i = 0; i < memberCount; ++i)
            members += "Channel: \"" + std::string(1, "XYZW"[i]) + "\" { Default: 0 }\n";
        Open("Channel: \"" + std::string(name) + "\" { " + members +
                 "LayerType: " + std::to_string(storedType) + " }",
             majorVersion);

        KFCurveNode root("root", "root", nullptr, 0, 0);
        // The child is there before the reading so that it can bring the data type of the case.
        root.Add(KFCurveNodeCreate(name, type, 0, 0));
        KFCurveNodeCreate(&mFile, &root, false, true, false);
        // A second child would mean that the channel had not found the prepared one.
        ASSERT_EQ(root.GetCount(), 1);
        EXPECT_EQ(root.Get(0)->GetLayerType(), layerType) << name << " in version " << majorVersion;
    }
}

TEST_F(KFCurveNodeStorage, ChannelsOfOneBlockStayApart) {
    std::mt19937 random(3);
    const char* const names[] = {"Weight", "Weight (left)", "weight", "Weight (right)", " ", "X", "T"};
    for (int trial = 0; trial < 50; ++trial) {
        KFCurveNode root("root", "root", nullptr, 0, 0);
        for (int i = 0; i < 16; ++i) {
            // Sixteen children share seven names, so some names must repeat, and others differ
            // just in case or in the part in parentheses. The value i tells the children apart.
            auto* child = new KFCurveNode(names[random() % std::size(names)], "", nullptr, 0, 0);
            child->FCurveSet(KFCurveCreate());
            child->FCurveGet()->SetValue(static_cast<float>(i));
            root.Add(child);
        }
        // This also leaves root in node.oza, which the readings below open.
        const std::string text = GetText(root);

        // A second reading finds what the first one has made.
        KFCurveNode copy("", "", nullptr, 0, 0);
        for (int reading = 0; reading < 2; ++reading) {
            ASSERT_TRUE(mFile.ProjectOpen(GetPath("node").c_str(), false, true));
            ASSERT_TRUE(copy.OzaRetrieve(&mFile));
            mFile.ProjectClose();
            ASSERT_EQ(copy.GetCount(), 16);
            for (int i = 0; i < 16; ++i) {
                ASSERT_STREQ(copy.Get(i)->GetName(), root.Get(i)->GetName());
                ASSERT_EQ(copy.Get(i)->FCurveGet()->GetValue(), i);
                // No child has the value -1, so the second reading passes only if it sets each
                // value again.
                copy.Get(i)->FCurveGet()->SetValue(-1);
            }
        }
    }
}
