/*
 * Checks the tree of nodes, with its parents, names, scenes and searches, and then what a node
 * holds: properties, pivots, limits and takes. Searches are compared with a plain walk over the
 * same tree. The last test destroys a node from within the notifications that its own changes send
 * out. Nodes are owned by the manager of the fixture, so a test can leave them in a tree, in a
 * scene or free.
 */
#include "ozafilesdk/nodes/kozanode.h"

#include "ozafilesdk/nodes/kozanodewalk.h"
#include "scenefixture.h"

#include <random>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

class KOzaNodeTest : public SceneTest {};

TEST_F(KOzaNodeTest, RefusesCyclesAndSecondParents) {
    KOzaNode* root = CreateNode("Root");
    KOzaNode* child = CreateNode("Child", root);
    KOzaNode* grandchild = CreateNode("Grandchild", child);
    // The node itself, its parent and the root above both: each of them would close a circle below
    // the grandchild.
    for (KOzaNode* node : {grandchild, child, root}) {
        EXPECT_FALSE(grandchild->AddChild(node));
        EXPECT_EQ(grandchild->GetLastErrorID(), KOzaNode::eCyclicGraph);
    }
    EXPECT_EQ(child->GetParent(), root);

    // Files connect handlers directly.
    KOzaNode* other = CreateNode("Other");
    // Connecting handlers does not move a node that has a parent, it is refused. AddChild below
    // does move it: the child leaves the root and takes the grandchild along, hence the recursive
    // count of 2.
    EXPECT_FALSE(other->GetPropertyHandler()->ConnectSrc(child->GetPropertyHandler()));
    EXPECT_FALSE(grandchild->GetPropertyHandler()->ConnectSrc(root->GetPropertyHandler()));
    EXPECT_TRUE(other->AddChild(child));
    EXPECT_EQ(root->GetChildCount(), 0);
    EXPECT_EQ(other->GetChildCount(true), 2);
}

TEST_F(KOzaNodeTest, FindsChildrenDepthFirst) {
    KOzaNode* root = CreateNode("Root");
    KOzaNode* first = CreateNode("First", root);
    KOzaNode* deep = CreateNode("Hand", first);
    KOzaNode* near = CreateNode("Hand", root);
    // The hand below "First" is deeper than the root's own, but comes earlier in the walk, as
    // "First" was added before it.
    EXPECT_EQ(root->FindChild("Hand", true, false), deep);
    // Without recursion only direct children count. The prefix "Model::" makes no difference to
    // the search.
    EXPECT_EQ(root->FindChild("Model::Hand", false, false), near);
    deep->SetName("Paw", true);
    // With true as the last argument the renamed node still answers to "Hand"; with false its
    // present name counts, and the search goes on to the other one.
    EXPECT_EQ(root->FindChild("Hand", true, true), deep);
    EXPECT_EQ(root->FindChild("Hand", true, false), near);
    // The node where a search begins is not a result of it.
    EXPECT_EQ(root->FindChild("Root", true, false), nullptr);

    std::string steps;
    // Each node is met twice, before and after what is below it, so a leaf gives "+Paw-Paw".
    for (KOzaNodeWalk walk(root); walk.Step();)
        steps += (walk.IsWayUp() ? "-" : "+") + std::string(walk.GetNode()->GetNameOnly().ToChars());
    EXPECT_EQ(steps, "+Root+First+Paw-Paw-First+Hand-Hand-Root");

    // A node may go when all below it is done.
    for (KOzaNodeWalk walk(root); walk.Step();) {
        // On the way down the children would still be needed. The root is spared because it is
        // asked for its children afterwards.
        if (walk.IsWayUp() && walk.GetNode() != root)
            mManager->DestroyKOzaNode(walk.GetNode(), false);
    }
    EXPECT_EQ(root->GetChildCount(), 0);
}

TEST_F(KOzaNodeTest, FindsTheSameChildrenInAndOutsideAScene) {
    // A fixed seed gives the same tree and the same steps in each run, so a failure can be
    // repeated.
    std::minstd_rand random(7);
    KOzaEntity scene(*mManager);
    std::vector<KOzaNode*> nodes = {scene.GetRootNode()};
    // Thirty names for a hundred nodes: most searches have several nodes to choose from, and the
    // order decides.
    const auto getName = [&] { return KString("Node") + KString(int(random() % 30)); };
    // Each parent is picked from the nodes that exist already, the scene's root among them, so the
    // tree has branches of random depth and no circles.
    for (int i = 0; i < 100; ++i)
        nodes.push_back(CreateNode(getName(), nodes[random() % nodes.size()]));
    for (int i = 0; i < 20; ++i)
        nodes.push_back(CreateNode("Many", nodes[random() % nodes.size()]));

    for (int step = 0; step < 2000; ++step) {
        const KOzaNode* top = nodes[random() % nodes.size()];
        const bool recursive = random() % 2;
        // Every tenth step looks for "Many", the one name that all of the last twenty nodes share.
        const KString name = step % 10 ? getName() : KString("Many");
        KOzaNode* expected = nullptr;
        // The plain answer to compare with: the first node of the walk that has the name and,
        // without recursion, has the start as its parent. The start itself is left out.
        for (KOzaNodeWalk walk(const_cast<KOzaNode*>(top)); KOzaNode* node = walk.NextNode();)
            if (!expected && node != top && (recursive || node->GetParent() == top) &&
                name == node->GetNameWithoutNameSpacePrefix())
                expected = node;
        ASSERT_EQ(top->FindChild(name, recursive), expected) << name.ToChars();
        // Index 0 is the root and 101 to 120 are the "Many" nodes, so only the hundred in between
        // are renamed. FindChild thus has to keep up with names that change between searches.
        nodes[1 + random() % 100]->SetName(getName(), true);
    }
}

TEST_F(KOzaNodeTest, SubtreesFollowTheirParentWhateverTheirNames) {
    KOzaEntity first(*mManager), second(*mManager);
    // Parent and child have the same name on purpose: joining a tree must not fail over that,
    // while registering directly does, further down.
    KOzaNode* top = CreateNode("Arm");
    KOzaNode* below = CreateNode("Arm", top);
    ASSERT_TRUE(first.GetRootNode()->AddChild(top));
    EXPECT_EQ(below->GetEntity(), &first);
    ASSERT_TRUE(second.GetRootNode()->AddChild(top));
    EXPECT_EQ(below->GetEntity(), &second);
    // Only the root is left in the first scene, while the second has its root and both arms.
    EXPECT_EQ(first.GetNodeCount(), 1);
    EXPECT_EQ(second.GetNodeCount(), 3);
    second.GetRootNode()->RemoveChild(top);
    EXPECT_EQ(below->GetEntity(), nullptr);

    // Only who registers nodes directly hears of equal names.
    EXPECT_FALSE(top->SetEntity(&first, true));
    EXPECT_EQ(top->GetLastErrorID(), KOzaNode::eNodeNameClash);
    // A refused registration leaves the scene with the root that it had.
    EXPECT_NE(first.GetRootNode(), nullptr);
    below->SetName("Model::Hand");
    KOzaNode* parent = CreateNode("Parent");
    parent->AddChild(top);
    // With true the node becomes the root of the scene. For that it is taken from its parent, and
    // its subtree comes along: the count of 2 is the node and the hand, without the former root.
    EXPECT_TRUE(top->SetEntity(&first, true));
    EXPECT_EQ(first.GetRootNode(), top);
    EXPECT_EQ(top->GetParent(), nullptr);
    EXPECT_EQ(first.GetNodeCount(), 2);
    first.Clear();
    second.Clear();
}

TEST_F(KOzaNodeTest, ChainsOfAnyDepthAreMovedCountedAndDestroyed) {
    // Deep enough to show work that grows badly, or uses up the stack, with the length of a chain.
    // All bones share one name, too.
    constexpr int kDepth = 3000;
    KOzaEntity entity(*mManager);
    KOzaNode* top = CreateNode("Bone");
    KOzaNode* last = top;
    for (int i = 1; i < kDepth; ++i)
        last = CreateNode("Bone", last);
    ASSERT_TRUE(entity.GetRootNode()->AddChild(top));
    EXPECT_EQ(last->GetEntity(), &entity);
    // The node that is asked does not count itself, so 3000 bones give 2999.
    EXPECT_EQ(top->GetChildCount(true), kDepth - 1);
    EXPECT_TRUE(mManager->DestroyKOzaNode(top, true));
    EXPECT_EQ(entity.GetNodeCount(), 1);
    // The manager has nothing left but the root of the scene, so the whole chain was destroyed and
    // not just taken out.
    EXPECT_EQ(mManager->GetKOzaNodeCount(), 1);
}

TEST_F(KOzaNodeTest, PropertiesStandInTheOrderOfFiles) {
    // Samples from the whole list, with the position, name, type and first number of each. A
    // property put in or taken out before one of them moves it and fails here.
    const struct {
        int Index;
        const char* Name;
        kPropertyType Type;
        double Value;
    } rows[] = {
        {0, "QuaternionInterpolate", kPropertyBool, 0}, {16, "RotationOrder", kPropertyEnum, 0},
        {18, "RotationStiffnessX", kPropertyDouble, 0}, {21, "AxisLen", kPropertyDouble, 10},
        {24, "RotationActive", kPropertyBool, 0},       {33, "InheritType", kPropertyEnum, 0},
        {45, "GeometricScaling", kPropertyVector3D, 1}, {60, "PreferedAngleZ", kPropertyDouble, 0},
        {61, "LookAtProperty", kPropertyObject, 0},     {64, "NegativePercentShapeSupport", kPropertyBool, 1},
        {67, "Lcl Scaling", kPropertyVector3D, 1},      {68, "Visibility", kPropertyDouble, 1}};
    KOzaNodeProperties* properties = CreateNode("Node")->GetPropertyHandler();
    ASSERT_EQ(properties->GetPropertyCount(), 69);
    for (const auto& row : rows) {
        KProperty* property = properties->GetProperty(row.Index);
        double values[4] = {};
        // Vectors fill several of the four numbers, but the rows compare the first only; the
        // others are there so that the buffer is large enough.
        property->AsDoubleBuffer(values);
        EXPECT_STREQ(property->GetPropertyName(), row.Name);
        EXPECT_EQ(property->GetPropertyType(), row.Type) << row.Name;
        EXPECT_EQ(values[0], row.Value) << row.Name;
    }
    EXPECT_STREQ(properties->GetProperty(16)->GetValueAsString(6), "Spheric XYZ");
    // An index outside the list of an enumeration gives null.
    EXPECT_EQ(properties->GetProperty(33)->GetValueAsString(-1), nullptr);
    EXPECT_TRUE(properties->GetProperty(3)->GetPropertyFlag(kPropertyFlagNotStored));
}

TEST_F(KOzaNodeTest, CopiesKeepPivotsLimitsAndValues) {
    KOzaNode* source = CreateNode("Source");
    KOzaNode* target = CreateNode("Target");
    source->SetTarget(target);
    // Source and destination set are stored apart, so both are filled and, after the copy, both
    // are read.
    for (const auto set : {KOzaNode::eSourceSet, KOzaNode::eDestinationSet}) {
        source->SetRotationOrder(set, eEulerZYX);
        source->SetScalingOffset(set, {1, 2, 3, 1});
        source->SetGeometricTranslation(set, {4, 5, 6, 1});
        source->SetPivotState(set, KOzaNode::ePivotActive);
    }
    source->SetTransformationInheritType(eInheritRrs);
    source->GetLimits().mRotationLimits.SetLimitMin({-1, -2, -3, 0});
    source->GetLimits().SetAxisLength(4);
    source->SetDefaultT({7, 8, 9, 0});
    source->SetVisibility(false);

    KOzaNode* copy = CreateNode("Copy");
    // The copy is evaluated once before the assignment, so a result kept from then would show up
    // in the next comparison.
    EXPECT_EQ(copy->GetGlobalFromDefaultTake().GetT(), KOzaVector4(0, 0, 0, 1));
    *copy = *source;
    EXPECT_EQ(copy->GetGlobalFromDefaultTake().GetT(), source->GetGlobalFromDefaultTake().GetT());
    for (const auto set : {KOzaNode::eSourceSet, KOzaNode::eDestinationSet}) {
        // These begin with other values than are expected, so a getter that writes nothing does
        // not pass.
        ERotationOrder order = eEulerXYZ;
        KOzaNode::EPivotState state = KOzaNode::ePivotReference;
        copy->GetRotationOrder(set, order);
        copy->GetPivotState(set, state);
        EXPECT_EQ(order, eEulerZYX);
        EXPECT_EQ(state, KOzaNode::ePivotActive);
        EXPECT_EQ(copy->GetScalingOffset(set), KOzaVector4(1, 2, 3, 1));
        EXPECT_EQ(copy->GetGeometricTranslation(set), KOzaVector4(4, 5, 6, 1));
    }
    ETransformInheritType type = eInheritRrSs;
    copy->GetTransformationInheritType(type);
    EXPECT_EQ(type, eInheritRrs);
    // The transform holds the order doubled: eEulerZYX is 5 and becomes 10.
    EXPECT_EQ(copy->GetKVTransform().mRotationOrder.mOrder, 10);
    EXPECT_EQ(copy->GetLimits().mRotationLimits.GetLimitMin(), KOzaVector4(-1, -2, -3, 0));
    EXPECT_EQ(copy->GetLimits().GetAxisLength(), 4);
    EXPECT_EQ(copy->GetTarget(), target);
    EXPECT_FALSE(copy->GetVisibility());
    EXPECT_EQ(copy->GetDefaultTakeNode()->GetVisibility()->GetValue(), 0);
    // The copy has channels of its own. Changing X to 70 shows in its default translation, and the
    // source keeps its 7.
    copy->GetDefaultTakeNode()->GetTranslationX()->SetValue(70);
    KOzaVector4 T;
    EXPECT_EQ(copy->GetDefaultT(T), KOzaVector4(70, 8, 9, 0));
    EXPECT_EQ(source->GetDefaultT(T), KOzaVector4(7, 8, 9, 0));

    copy->Reset();
    EXPECT_EQ(copy->GetScalingOffset(KOzaNode::eSourceSet), KOzaVector4(0, 0, 0, 1));
    EXPECT_EQ(copy->GetKVTransform().mPivotFlags, 0u);
    EXPECT_EQ(copy->GetKVTransform().mInheritType, eInheritRrSs);
    EXPECT_EQ(copy->GetLimits().mRotationLimits.GetLimitMin(), KOzaVector4(0, 0, 0, 0));
}

TEST_F(KOzaNodeTest, LimitsClampTheAxesThatAreOn) {
    KOzaNode* node = CreateNode("Node");
    // A KOzaLimits taken from a node still refers to that node, so what is set on this local
    // variable acts in the node's Clamp below.
    KOzaLimits limits = node->GetLimits().mTranslationLimits;
    EXPECT_FALSE(limits.GetLimitSomethingActive());
    EXPECT_EQ(node->GetLimits().mScalingLimits.GetLimitMax(), KOzaVector4(1, 1, 1, 0));
    limits.SetLimitMin({2, 9, 9, 5});
    limits.SetLimitMinActive(true, false, false);
    double vector[3] = {1, 5, -3};
    node->GetKVTransform().mTranslationLimit.Clamp(vector);
    // X is raised from 1 to 2. Y stays at 5 in spite of a minimum of 9, as that axis is not
    // switched on.
    EXPECT_THAT(vector, testing::ElementsAre(2, 5, -3));

    // The maximum has the last word.
    limits.SetLimitMax({1, 0, 0, 0});
    limits.SetLimitMaxActive(true, false, false);
    node->GetKVTransform().mTranslationLimit.Clamp(vector);
    EXPECT_THAT(vector, testing::ElementsAre(1, 5, -3));

    // Limits without a node are copied, not shared.
    KOzaLimits own;
    own.SetLimitMinActive(false, true, false);
    KOzaLimits copy(own);
    own.SetLimitMinActive(false, false, false);
    EXPECT_TRUE(copy.GetLimitSomethingActive());
    EXPECT_FALSE(own.GetLimitSomethingActive());
}

TEST_F(KOzaNodeTest, SumsPivotsAndInheritsScaling) {
    KKVTransform transform;
    transform.mScalingPivot = {1, 2, 3, 1};
    transform.mPivotFlags = KKVTransform::kScalingPivot;
    KgeRMatrix rotation;
    KgeSMatrix scaling, parent, global, back;
    KgeTVector sum;
    for (int i = 0; i < 3; ++i) {
        // Scales by 2 and, for the parent, by 2, 3 and 4, so that axes mixed up by the rotation
        // give wrong numbers.
        scaling.m[i][i] = 2;
        parent.m[i][i] = i + 2;
    }
    transform.SumPivots(sum, rotation, scaling);
    // Scaling by 2 about a pivot p takes the origin to p - 2p, which is -p.
    EXPECT_EQ(sum, (KgeTVector{-1, -2, -3, 1}));

    KmXYZtoR(rotation, 10, 20, 30);
    // Whatever the way of inheriting, going from local to global scaling and back with the same
    // arguments has to give the 2 again.
    for (const auto type : {eInheritRrSs, eInheritRSrs, eInheritRrs}) {
        transform.mInheritType = type;
        transform.LSM2GSM(global, parent, scaling, rotation, {2, 1, 0.5});
        transform.GSM2LSM(back, parent, global, rotation, {2, 1, 0.5});
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(back.m[i][i], 2, 1e-12);
    }
    // A parent without extent along X cannot be divided by. The local scaling there has to come
    // out as 0, not as infinity.
    parent.m[0][0] = 0;
    transform.mInheritType = eInheritRrSs;
    transform.GSM2LSM(back, parent, global, rotation, {});
    EXPECT_EQ(back.m[0][0], 0);
}

/// Destroys the node "Told" with one of the notifications that it hears of it.
class Destroyer : public KPlug {
public:
    // The number counts from 0: with 2, the third notification destroys the node. Data, state and
    // connection handlers all count down the same number.
    Destroyer(KOzaNode& node, int notification) : mManager(node.GetSdkManager()), mLeft(notification) {
        node.GetPropertyHandler()->RegisterExternalPlugNotify(
            this, static_cast<PlugDataHandler>(&Destroyer::HearData),
            static_cast<PlugStateHandler>(&Destroyer::HearData),
            static_cast<PlugConnectionHandler>(&Destroyer::HearConnection));
    }
    // The count falls below zero only with the notification that destroys, so an operation that
    // sent too few leaves it at zero or more.
    bool HasActed() const { return mLeft < 0; }

private:
    bool HearData(KPlugCallstack*, kPlugAction, KPlug*, const void*, const void*, int) { return Hear(); }
    bool HearConnection(KPlugCallstack*, kPlugAction, KPlug*, int, KPlug*, kConnectionType, KPlug*) {
        return Hear();
    }
    bool Hear() {
        // The count goes down before the node is destroyed. Notifications that the destruction
        // itself sends find it negative and do not destroy again.
        if (mLeft-- == 0)
            mManager.DestroyKOzaNode(mManager.FindKOzaNode("Told"), false);
        return true;
    }

    // Fetched while the node exists, since the node cannot be asked for its manager later.
    KOzaSdkManager& mManager;
    int mLeft;
};

TEST_F(KOzaNodeTest, WhoeverHearsOfAChangeMayDestroyTheNode) {
    // Each operation gets the node that is told and a second one, and changes the first in a
    // different way: values, properties, takes, parent, assignment and destruction.
    void (*const operations[])(KOzaNode&, KOzaNode&) = {
        [](KOzaNode& node, KOzaNode&) {
            node.SetDefaultT({1, 2, 3, 0});
        },
        [](KOzaNode& node, KOzaNode&) { node.SetVisibility(false); },
        [](KOzaNode& node, KOzaNode&) { node.FindPropertyByName("Visibility")->SetDefaultValue(0.5); },
        [](KOzaNode& node, KOzaNode&) {
            KOzaUserProperty* added = node.GetSdkManager().CreateKOzaUserProperty("Wind", "Real", "");
            added->ModifyFlag(KOzaUserProperty::eAnimatable, true);
            node.AddProperty(added);
        },
        [](KOzaNode& node, KOzaNode&) { node.Reset(); },
        [](KOzaNode& node, KOzaNode&) { node.SetDefaultTakeFromLocalState(true); },
        [](KOzaNode& node, KOzaNode&) { node.SetCurrentTakeFromLocalState(KTime(0), true); },
        [](KOzaNode& node, KOzaNode& other) { other.AddChild(&node); },
        [](KOzaNode& node, KOzaNode& other) { node = other; },
        [](KOzaNode& node, KOzaNode&) { node.GetSdkManager().DestroyKOzaNode(&node, true); },
    };
    for (const auto operation : operations) {
        bool hasActed = true;
        // Tries the first notification, then the second and so on, each time with new nodes. It
        // ends when an operation finishes without reaching the chosen number, so each notification
        // of it has had its turn.
        for (int notification = 0; hasActed; ++notification) {
            KOzaNode* node = CreateNode("Told", CreateNode("Parent"));
            KOzaNode* other = CreateNode("Other");
            CreateNode("Child", node);
            // Rotation and target give the assignment of this node to the other something to
            // change.
            other->SetDefaultR({4, 5, 6, 0});
            other->SetTarget(CreateNode("Target"));
            Destroyer destroyer(*node, notification);
            operation(*node, *other);
            hasActed = destroyer.HasActed();
            // Once the destroyer has acted, the operation must not have brought the node back.
            EXPECT_TRUE(!hasActed || !mManager->FindKOzaNode("Told"));
            mManager->Clear();
        }
    }
}

} // namespace
} // namespace ozaplugins_200602
