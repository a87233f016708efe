/*
 * Puts nodes into the host and a tree of file nodes under the import scene's root, lets the
 * matcher join the two, and compares the host path that a file node ends up with. A test calls
 * MakeInHost or Make first, then Add for the file's side, then Match, and reads the outcome with
 * GetFound. The matcher leaves its result on the file nodes themselves: a path, a flag, a shape
 * object and a table of property names.
 */
#include "plugin/mergenodematcher.h"

#include "host/api/mfnattribute.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/plugin/hostscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::Pair;

namespace {

class MergeNodeMatcherTest : public HostScene {
protected:
    // Answers a request for the world matrix with a plain member, so the matcher can run without a
    // real import behind it.
    class Import : public KOzaPluginImportBase {
        void ComputeWorldTransform(KgeAMatrix& matrix) override { matrix = world; }

    public:
        KOzaXMatrix world;
    };

    // Without a parent the node goes right under the scene root. Names may repeat, as the tests
    // need several nodes of one name.
    OzaTavoNode* Add(const char* name, KOzaNode* parent = nullptr) {
        OzaTavoNode* node = manager.CreateOzaTavoNode(name, nullptr);
        (parent ? parent : root)->AddChild(node);
        return node;
    }
    /// Nodes in the host by their full names, parents first.
    static void MakeInHost(std::initializer_list<std::string> paths) {
        // A path has to begin with a bar. "|left|hand" splits into the parent "|left" and the name
        // "hand"; "|left" gives an empty parent, which stands for the top level.
        for (const std::string& path : paths) {
            const std::size_t end = path.rfind('|');
            const std::string parent = path.substr(0, end);
            MFnDependencyNode node(
                MFnDagNode().create("transform", parent.empty() ? MObject() : Find(parent.c_str())));
            const std::string name = path.substr(end + 1);
            // Just the last part of the path is searched, so "|b:doll" adds the namespace b, while
            // "|b:doll|hip" beneath it doesn't add it a second time.
            if (const std::size_t colon = name.find(':'); colon != std::string::npos) {
                const std::string nameSpace = name.substr(0, colon);
                Run("namespace -add \"" + nameSpace + "\"; namespace -set \"" + nameSpace + "\"");
            }
            node.setName(name.c_str());
            // Back to the root namespace, or the next plain name would be made in the one set
            // above.
            Run("namespace -set \":\"");
            // The host may give another name where one is taken. A fatal assertion leaves this
            // helper but not the test that called it.
            ASSERT_EQ(node.name(), name.c_str());
        }
    }
    void Match() { OzaTavoMergeNodeMatcher(import).Apply(*root); }

    /// The full name of the host node that was found; empty for none.
    static std::string GetFound(const OzaTavoNode* node) {
        // The flag and the path must agree, whether a node was found or not.
        EXPECT_EQ(node->mIsMatched, node->GetDagPath() != nullptr);
        return node->GetDagPath() ? node->GetDagPath()->fullPathName().asChar() : "";
    }

    Import import;
    // Stands before root, whose initializer already uses the manager; members are initialized in
    // the order of their declaration.
    OzaTavoSdkManager manager{OzaTavoSdkManager::eImport};
    OzaTavoNode* root = static_cast<OzaTavoNode*>(manager.CreateKOzaScene()->GetRootNode());
};

} // namespace

TEST_F(MergeNodeMatcherTest, ParentsTellNodesOfOneNameApart) {
    MakeInHost({"|third", "|third|hand", "|left", "|left|hand", "|left|ring", "|right", "|right|hand",
                "|right|ring"});
    OzaTavoNode *right = Add("right"), *left = Add("left"), *fourth = Add("fourth");
    // Three hands in the file meet three in the host, but "fourth" isn't in the host. Its hand
    // must stay without a match rather than take the one left over under "|third".
    OzaTavoNode *rightHand = Add("hand", right), *leftHand = Add("hand", left), *hand = Add("hand", fourth);
    // The file has this one once: where parents agree it stands first.
    OzaTavoNode* ring = Add("ring", right);
    // Lies under ring in the file and at the top in the host. As the one node of its name it is
    // found although the parents differ.
    OzaTavoNode* moved = Add("third", ring);
    Match();
    EXPECT_EQ(GetFound(rightHand), "|right|hand");
    EXPECT_EQ(GetFound(leftHand), "|left|hand");
    EXPECT_EQ(GetFound(hand), "");
    EXPECT_EQ(GetFound(ring), "|right|ring");
    EXPECT_EQ(GetFound(moved), "|third");
}

TEST_F(MergeNodeMatcherTest, RootHelpersAndNamespacesAboveDoNotCount) {
    // The doll of b is made before that of a, so taking the first candidate would give the wrong
    // toe to a:doll.
    MakeInHost({"|Oza_Root", "|Oza_Root|hip", "|Oza_Root|hip|toe", "|b:doll", "|b:doll|hip",
                "|b:doll|hip|toe", "|a:doll", "|a:doll|hip", "|a:doll|hip|toe", "|puppet", "|puppet|arm",
                "|clown", "|clown|arm"});
    // This hip has no parent in the file, which fits the hip under "|Oza_Root", since a root
    // helper doesn't count as a parent.
    OzaTavoNode* toe = Add("toe", Add("hip"));
    OzaTavoNode* toeOfA = Add("toe", Add("hip", Add("a:doll")));
    OzaTavoNode* toeOfB = Add("toe", Add("hip", Add("b:doll")));
    OzaTavoNode* helper = Add("Oza_Root1");
    // Two levels are to be overlooked here: the namespace c, which the host's puppet lacks, and
    // the helper on top.
    OzaTavoNode* arm = Add("arm", Add("c:puppet", helper));
    OzaTavoNode* otherArm = Add("arm", Add("c:clown", helper));
    Match();
    EXPECT_EQ(GetFound(toe), "|Oza_Root|hip|toe");
    EXPECT_EQ(GetFound(toeOfA), "|a:doll|hip|toe");
    EXPECT_EQ(GetFound(toeOfB), "|b:doll|hip|toe");
    EXPECT_EQ(GetFound(arm), "|puppet|arm");
    EXPECT_EQ(GetFound(otherArm), "|clown|arm");
    EXPECT_EQ(GetFound(helper), "");
}

TEST_F(MergeNodeMatcherTest, ARootHelperGoesByItsChildren) {
    MakeInHost({"|Oza_Root", "|Oza_Root|other", "|Oza_Root1", "|Oza_Root1|hip"});
    // The host has a node of exactly this name, but its child is "other". The child hip decides
    // for "|Oza_Root1".
    OzaTavoNode* helper = Add("Oza_Root");
    Add("hip", helper);
    OzaTavoNode* empty = Add("Oza_Root");
    Match();
    EXPECT_EQ(GetFound(helper), "|Oza_Root1");
    EXPECT_EQ(GetFound(empty), "");
}

TEST_F(MergeNodeMatcherTest, TheHostsOwnNodesAreLeftAlone) {
    Make("zelHandle", "Bob");
    Make("transform", "front", "top");
    Make("camera", "shot");
    OzaTavoNode *world = Add("world"), *top = Add("top"), *bob = Add("Bob"), *front = Add("front");
    OzaTavoNode* shot = Add("shot");
    shot->SetNodeAttribute(manager.CreateKOzaCamera());
    Match();
    for (const OzaTavoNode* node : {world, top, bob})
        EXPECT_EQ(GetFound(node), "") << node->GetName();
    // Others may be called like these cameras.
    EXPECT_EQ(GetFound(front), "|top|front");
    // Fatal, because the next line dereferences the pointer.
    ASSERT_TRUE(shot->GetShapeObject());
    EXPECT_TRUE(shot->GetShapeObject()->hasFn(MFn::kCamera));
}

TEST_F(MergeNodeMatcherTest, UserPropertiesFindTheAttributesThatWereAdded) {
    MFnDependencyNode host(Make("transform", "box"));
    const auto addNumber = [&](const char* name, MFnNumericData::Type type) {
        ASSERT_FALSE(host.addAttribute(MFnNumericAttribute().create(name, name, type)).error()) << name;
    };
    addNumber("visibility1", MFnNumericData::kBoolean);
    // Attribute names can't hold a hyphen, so "X-Pos" has to be found as "X_Pos".
    addNumber("X_Pos", MFnNumericData::kDouble);
    // The name fits the property "size" but the type doesn't: the property is real, so "size1"
    // with its double is expected. For "step" there is no such second attribute, and it gets no
    // entry.
    addNumber("size", MFnNumericData::kLong);
    addNumber("size1", MFnNumericData::kDouble);
    addNumber("step", MFnNumericData::kLong);
    addNumber("tarnselTypeID", MFnNumericData::kLong);
    host.addAttribute(MFnTypedAttribute().create("note", "note", MFnData::kString));
    OzaTavoNode* box = Add("box");
    const auto add = [&](const char* name, KOzaUserProperty::EUserPropertyType type) {
        KOzaUserProperty* property =
            manager.CreateKOzaUserProperty(name, KOzaUserProperty::GetPropertyTypeName(type), name);
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        box->AddProperty(property);
        return property;
    };
    add("visibility", KOzaUserProperty::eBool);
    add("X-Pos", KOzaUserProperty::eReal);
    // An enumeration property is paired with a string attribute here.
    add("note", KOzaUserProperty::eEnum)->AddListValueString("made by hand");
    add("size", KOzaUserProperty::eReal);
    add("step", KOzaUserProperty::eReal);
    add("tarnselTypeID", KOzaUserProperty::eInteger);
    Match();
    // tarnselTypeID is left out although name and type agree. The order counts too: capitals sort
    // before small letters.
    EXPECT_THAT(box->mUserPropertyNames,
                ElementsAre(Pair("X-Pos", "X_Pos"), Pair("note", "note"), Pair("size", "size1"),
                            Pair("visibility", "visibility1")));
}
