/*
 * Tests curve nodes as trees of named children and as chains of layers, including who owns what
 * and which events are sent. Nodes own their children unless they are containers, share time warps
 * by reference count and forget the nodes they point to when those die. Many tests end a node from
 * inside one of its own callbacks, so they hold it by a raw pointer and don't touch it after the
 * change. Others compare update ids before and after a change, or check a result against a simple
 * search or a list of expected values.
 */
#include "tests/kfcurve/nodes.h"

#include "kbaselib/kbaselib.h"
#include "kobject/kproperty.h"

#include <climits>
#include <functional>
#include <gmock/gmock.h>
#include <set>
#include <string>
#include <utility>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

std::vector<std::string> GetNames(const KFCurveNode& node) {
    std::vector<std::string> names;
    for (int i = 0; i < node.GetCount(); ++i)
        names.push_back(node.Get(i)->GetName());
    return names;
}

// The node itself comes first, so a node without further layers gives a single id.
std::vector<int> GetLayerIds(const KFCurveNode& node) {
    std::vector<int> ids;
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
        ids.push_back(layer->GetLayerID());
    return ids;
}

// The caller owns the result until it is added to a parent or set as a layer or time warp.
KFCurveNode* CreateLeaf(const char* name) { return new KFCurveNode(name, name, nullptr, 0, 0); }

/// Counts the nodes that die.
struct Deaths {
    // The callback keeps a pointer to this object, which must therefore live longer than the nodes
    // it watches.
    void Watch(KFCurveNode* node) {
        node->CallbackRegister(
            [](KFCurveNode*, KFCurveNodeEvent* event, void* data) {
                static_cast<Deaths*>(data)->Count += event->Type == kNodeDestroyed;
            },
            this);
    }
    int Count = 0;
};

/// A root with the three local transforms, under their long names.
class KFCurveNodeTree : public testing::Test {
protected:
    // The members are initialized before this body runs, so the three children exist by now. From
    // here on mRoot owns them.
    KFCurveNodeTree() {
        mRoot.Add(mTranslation);
        mRoot.Add(mRotation);
        mRoot.Add(mScaling);
    }

    KFCurveNode mRoot{"root", "root", nullptr, 0, 0};
    KFCurveNode* mTranslation = CreateNode("Lcl Translation", KDataTypeLclTranslation::DataType, {1, 2, 3});
    KFCurveNode* mRotation = CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {});
    KFCurveNode* mScaling = CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {});
};

} // namespace

// Changes a long list of children at random, through the list, the children and their properties,
// and after each step compares Find with a linear search. It shows that a lookup stays right even
// when a name changes without a call to the parent.
TEST(KFCurveNode, FindsOneOfManyChildrenWhateverHappensToThem) {
    KBaseLib_Init();
    KFCurveNode root("root", "root", nullptr, 0, 0);
    std::vector<KProperty*> properties;
    std::uint32_t state = 1;
    const auto random = [&state](int count) {
        // The lowest bits of such a generator repeat after a few steps, so the lowest eight are
        // dropped below.
        state = state * 1664525 + 1013904223;
        return static_cast<int>((state >> 8) % static_cast<unsigned>(count));
    };
    const auto getRandomName = [&] {
        // Two hundred numbers in two spellings give only 200 names when case is ignored, so many
        // children share one and Find has to choose the first.
        return (random(2) ? "Shape " : "shape ") + std::to_string(random(200));
    };

    for (int i = 0; i < 6000; ++i) {
        const int count = root.GetCount();
        KFCurveNode* child = count > 0 ? root.Get(random(count)) : nullptr;
        const std::string name = getRandomName();
        // Up to 90 children the list only grows. Up to 250, ten of eighteen draws add and three
        // delete; beyond that, one of nine adds and three delete, so the count settles around 250.
        switch (child && count > 90 ? random(count > 250 ? 9 : 18) : 9) {
        case 0:
            child->SetName(name.c_str());
            break;
        case 1:
            // Both children now use the same name information; the one drawn may even be the child
            // itself.
            child->SetNameInfo(root.Get(random(count))->GetNameInfo());
            break;
        case 2:
            // The test keeps the properties and destroys them itself. A child with a property goes
            // by the property's name.
            properties.push_back(new KProperty);
            properties.back()->SetPropertyInfo("Size", kPropertyDouble);
            child->SetProperty(properties.back());
            break;
        case 3:
            // Renames whichever children use this property, though neither they nor the root are
            // called.
            if (!properties.empty())
                properties[random(static_cast<int>(properties.size()))]->SetPropertyName(name.c_str(), false);
            break;
        case 4:
            if (!properties.empty()) {
                // Moving the chosen one to the end lets pop_back drop it. Children may still point
                // to the property, and fall back to their own names.
                std::swap(properties[random(static_cast<int>(properties.size()))], properties.back());
                properties.back()->Destroy();
                properties.pop_back();
            }
            break;
        case 5:
            root.SortedAdd(CreateLeaf(name.c_str()));
            break;
        case 6:
            root.Delete(random(2) ? 0 : count - 1);
            break;
        case 7:
        case 8:
            root.Delete(child);
            break;
        default:
            root.Add(CreateLeaf(name.c_str()));
        }

        const std::string wanted = getRandomName();
        int expected = 0;
        while (expected < root.GetCount() &&
               kCompareNoCase(root.Get(expected)->GetName(), wanted.c_str()) != 0)
            ++expected;
        // With several matches the lowest index is right, and -1 if there is none.
        ASSERT_EQ(root.Find(wanted.c_str()), expected < root.GetCount() ? expected : -1) << i;
    }
    // The children are still there and have to let go of their properties.
    for (KProperty* property : properties)
        property->Destroy();
    // The root itself lives until the end of the scope, after the library has been shut down, so
    // its children go now.
    root.Clear();
    KBaseLib_Terminate();
}

TEST_F(KFCurveNodeTree, FindsNodesByPath) {
    // The short letters T, R and S stand for the long transform names and depend on case, so t
    // finds nothing, while the long names don't. A lone Y isn't a child of the root and is found
    // in the first child that has one, the translation.
    const struct {
        const char* Path;
        const KFCurveNode* Node;
    } cases[] = {
        {"T/Y", mTranslation->Get(1)},
        {"R/Y", mRotation->Get(1)},
        {"Y", mTranslation->Get(1)},
        {"lcl scaling/z", mScaling->Get(2)},
        {"S", mScaling},
        {"t/Y", nullptr},
        {"T/Q", nullptr},
        {"T/Y/X", nullptr},
    };
    for (const auto& [path, node] : cases)
        EXPECT_EQ(mRoot.FindRecursive(path), node) << path;
    EXPECT_EQ(mRoot.FindRecursive(KDataTypeLclRotation::DataType), mRotation);
}

TEST_F(KFCurveNodeTree, GivesTransformCurvesUpToTheFirstMissingOne) {
    KFCurve* curves[9] = {};
    EXPECT_TRUE(mRoot.GetTransformCurves(curves, curves + 3, curves + 6));
    EXPECT_EQ(curves[2]->GetValue(), 3.0f);
    EXPECT_EQ(curves[8], mScaling->Get(2)->FCurveGet());

    // Cleared so that pointers from the first call can't pass for results of the second.
    std::fill_n(curves, 9, nullptr);
    // Without the translation's Z the search ends after two curves: index 1 is filled, and index 3
    // stays null although the rotation is complete.
    mTranslation->Delete(2);
    EXPECT_FALSE(mRoot.GetTransformCurves(curves, curves + 3, curves + 6));
    EXPECT_EQ(curves[1], mTranslation->Get(1)->FCurveGet());
    EXPECT_EQ(curves[3], nullptr);
}

TEST_F(KFCurveNodeTree, CountsKeysOfAllCurves) {
    AddKeys(*mTranslation->Get(0)->FCurveGet(), {{0, 0}, {1, 1}});
    int curves, keys, smallest, largest;
    mRoot.KeyGetCount(curves, keys, smallest, largest);
    // Nine curves share two keys, both on one curve, so the smallest count is 0 and the largest 2.
    EXPECT_THAT((std::vector{curves, keys, smallest, largest}), ElementsAre(9, 2, 0, 2));

    KFCurveNode("empty", "", nullptr, 0, 0).KeyGetCount(curves, keys, smallest, largest);
    // With no curve to compare, the smallest and largest keep the extremes a search starts from,
    // so callers must look at the curve count first.
    EXPECT_THAT((std::vector{curves, keys, smallest, largest}), ElementsAre(0, 0, INT_MAX, INT_MIN));
}

TEST_F(KFCurveNodeTree, ValuesUpdateIdFollowsLaterLayers) {
    KFCurveNode* layer = mTranslation->LayerCreate(1, true);
    const int before = mRoot.GetValuesUpdateId();
    const int updateId = mRoot.GetUpdateId();
    // The change is made two steps away from the root, in a child's second layer. It shows in the
    // id for values, while the general update id stays as it was.
    layer->Get(2)->FCurveGet()->SetValue(4);
    EXPECT_NE(mRoot.GetValuesUpdateId(), before);
    EXPECT_EQ(mRoot.GetUpdateId(), updateId);
}

TEST_F(KFCurveNodeTree, CloneCopiesTheTreeWithoutLayers) {
    mRotation->SetRotationOrder(4);
    mRotation->CreateLayerAt(1);
    AddKeys(*mRotation->Get(1)->FCurveGet(), {{0, 5}});

    const KFCurveNodeOwner copy(mRotation->Clone(false));
    EXPECT_EQ(copy->LayerGet(), nullptr);
    EXPECT_EQ(copy->GetLayerType(), KFCL_EULER_XYZ);
    EXPECT_EQ(copy->GetRotationOrder(), 4);
    ASSERT_EQ(copy->Get(1)->FCurveGet()->KeyGetCount(), 1);
    EXPECT_NE(copy->Get(1)->FCurveGet(), mRotation->Get(1)->FCurveGet());

    // A clone made with true stays tied to its source: its children have the source's as
    // templates, and a time warp name set later shows in it. The separate copy keeps the default,
    // the node's name.
    const KFCurveNodeOwner attached(mRotation->Clone(true));
    EXPECT_EQ(attached->Get(0)->TemplateGet(), mRotation->Get(0));
    mRotation->SetTimeWarpName("warped");
    EXPECT_STREQ(attached->GetTimeWarpName(), "warped");
    EXPECT_STREQ(copy->GetTimeWarpName(), "Lcl Rotation");
}

TEST(KFCurveNode, SortedAddKeepsNamesInOrder) {
    KFCurveNode node("node", "node", nullptr, 0, 0);
    // Case doesn't count for the order. Among equal names the later one goes in front, which puts
    // a before A.
    for (const char* name : {"C", "A", "b", "z", "a"})
        node.SortedAdd(CreateLeaf(name));
    EXPECT_THAT(GetNames(node), ElementsAre("a", "A", "b", "C", "z"));
}

TEST(KFCurveNode, OwnsItsChildrenUnlessItIsAContainer) {
    Deaths deaths;
    KFCurveNode owner("owner", "", nullptr, 0, 0);
    KFCurveNode* first = CreateLeaf("first");
    KFCurveNode* second = CreateLeaf("second");
    for (KFCurveNode* child : {first, second}) {
        owner.Add(child);
        deaths.Watch(child);
    }
    {
        // A container only lists its nodes: the parent of first remains the owner, and the end of
        // the container kills neither child.
        KFCurveNode container("container", "", nullptr, 0, 0);
        container.SetContainerType(8);
        container.Add(first);
        EXPECT_EQ(first->GetParent(), &owner);
    }
    EXPECT_EQ(deaths.Count, 0);

    // Whoever destroys a child, its parent no longer has it.
    KFCurveNode("other", "", nullptr, 0, 0).Delete(first);
    // The node above destroyed first although it wasn't its parent, and this one ends by its own
    // call. In both cases the owner must drop the pointer, or it would destroy the child again.
    second->Destroy();
    EXPECT_EQ(deaths.Count, 2);
    EXPECT_EQ(owner.GetCount(), 0);
    // An index outside the list, here 0 in an empty one and then -1, must do nothing.
    owner.Delete(0);
    owner.Remove(-1);
}

TEST(KFCurveNode, TimeWarpDiesWithItsLastUser) {
    Deaths deaths;
    KFCurveNode* warp = CreateLeaf("warp");
    deaths.Watch(warp);
    // The test's own reference. Without it the warp would die with second, the last node to use
    // it.
    warp->Retain();
    {
        KFCurveNode first("first", "", nullptr, 0, 0);
        KFCurveNode second("second", "", nullptr, 0, 0);
        first.TimeWarpSet(warp);
        second.TimeWarpSet(warp);
        first.TimeWarpSet(nullptr);
    }
    EXPECT_EQ(deaths.Count, 0);
    warp->Release();
    EXPECT_EQ(deaths.Count, 1);
}

TEST(KFCurveNode, LockedNodesRefuseExtrapolationWhenAsked) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeNumber::DataType, {1}));
    node->UserLockAdd();
    // Passing true asks for the lock to be respected, so the call is refused and the mode stays
    // constant. Passing false changes the count in spite of the lock.
    EXPECT_FALSE(node->SetPostExtrapolation(kExtrapolationMirror, true));
    EXPECT_TRUE(node->SetPostExtrapolationCount(3, false));
    EXPECT_EQ(node->FCurveGet()->GetPostExtrapolation(), kExtrapolationConstant);
    EXPECT_EQ(node->FCurveGet()->GetPostExtrapolationCount(), 3u);
}

TEST(KFCurveNode, DataTypeGivesMembersAndLayerType) {
    // The members are X, Y and Z even for scaling of UVs and for colors, whose fourth member is
    // named by a single space. A number has no members, as its curve belongs to the node itself.
    const struct {
        KDataType* Type;
        int LayerType;
        std::vector<std::string> Members;
    } cases[] = {
        {KDataTypeLclTranslation::DataType, KFCL_ADD, {"X", "Y", "Z"}},
        {KDataTypeRotation::DataType, KFCL_EULER_XYZ, {"X", "Y", "Z"}},
        {KDataTypeScalingUV::DataType, KFCL_MULT, {"X", "Y", "Z"}},
        {KDataTypeColorAndAlpha::DataType, KFCL_ADD, {"X", "Y", "Z", " "}},
        {KDataTypeNumber::DataType, KFCL_ADD, {}},
    };
    for (const auto& [type, layerType, members] : cases) {
        const KFCurveNodeOwner node(FCurveNodeCreateFromDataType(type, "node"));
        EXPECT_EQ(node->GetLayerType(), layerType) << type->GetName();
        EXPECT_EQ(GetNames(*node), members) << type->GetName();
    }
}

TEST(KFCurveNodeLayers, StayInTheOrderOfTheirIds) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeVector::DataType, {}));
    // The second 5 and the 0 add nothing: layer 5 exists by then, and 0 is the node itself.
    for (const int id : {1, 5, 3, 7, 5, 0})
        node->CreateLayerAt(id);
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(0, 1, 3, 5, 7));
    // Only an exact id counts; the neighbors 1 and 3 aren't offered instead.
    EXPECT_EQ(node->LayerGet(2), nullptr);
    EXPECT_EQ(node->GetPreviousLayer(3)->GetLayerID(), 1);
    EXPECT_EQ(node->GetPreviousLayer(0), nullptr);
    EXPECT_EQ(node->LayerGet(5)->Get(1)->GetLayerID(), 5);
    EXPECT_EQ(node->LayerGet(5)->ObjectLayerGet(), node.get());

    EXPECT_EQ(node->RemoveLayer(4, true), nullptr);
    // With false the layer is handed over instead of destroyed. It leaves the chain alone, without
    // the layers that followed it, and the caller has to destroy it.
    const KFCurveNodeOwner removed(node->RemoveLayer(3, false));
    EXPECT_THAT(GetLayerIds(*removed), ElementsAre(3));
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(0, 1, 5, 7));
}

// A function that called itself once for each of the 100000 layers would run out of stack. The
// calls below, and the destruction at the end, must therefore walk the chain in a loop.
TEST(KFCurveNodeLayers, ChainsMayBeLongerThanTheStackIsDeep) {
    const KFCurveNodeOwner node(CreateLeaf("node"));
    KFCurveNode* last = node.get();
    for (int i = 0; i < 100000; ++i) {
        KFCurveNode* layer = CreateLeaf("layer");
        // Appending to the last layer spares a walk from the start of the chain for each new one.
        last->LayerSet(layer, true);
        last = layer;
    }
    const int id = node->GetValuesUpdateId();
    // A change at the far end has to show in the id of the first node.
    last->SetLayerType(1, nullptr);
    EXPECT_NE(node->GetValuesUpdateId(), id);
    node->CandidateClear(0, true);

    node->SetUseQuaternion(true);
    node->SetVisibility(true, true, true);
    EXPECT_TRUE(last->GetUseQuaternion() && last->GetVisibility());
    last->CreateFCurve();
    AddKeys(*last->FCurveGet(), {{3, 1}});
    EXPECT_EQ(node->GetFirstKeyTime(nullptr, true), Seconds(3));
    KFCurveNodeCandidateState state;
    node->GetCandidateState(state);
    node->SetCandidateState(state, true);
    EXPECT_EQ(node->KeyGetCount(true), 1);
}

TEST(KFCurveNodeLayers, NodeWithoutLayersServesEveryId) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeNumber::DataType, {}));
    node->SetMultiLayer(false);
    // When layers are switched off, the node answers for any id. LayerCreate then returns null and
    // CreateLayerAt leaves the chain as it is.
    EXPECT_EQ(node->GetCorrectLayer(2, true), node.get());
    EXPECT_EQ(node->LayerCreate(2, true), nullptr);
    node->CreateLayerAt(2);
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(0));
}

TEST(KFCurveNodeLayers, NewLayerChangesNothing) {
    const float red[3] = {1, 0, 0};
    // A new layer starts with the value that leaves the others alone: 0 for sums and angles, 1 for
    // products, and 0, 0, 0, 1 for a quaternion. The 7, 8 and 9 and the key of the node must not
    // turn up in it.
    const struct {
        KDataType* Type;
        int LayerType;
        std::vector<float> Values;
    } cases[] = {
        {KDataTypeVector::DataType, KFCL_ADD, {0, 0, 0}},
        {KDataTypeRotation::DataType, KFCL_EULER_XYZ, {0, 0, 0}},
        {KDataTypeScaling::DataType, KFCL_MULT, {1, 1, 1}},
        {KDataTypeRotation::DataType, KFCL_QUAT, {0, 0, 0, 1}},
        {KDataTypeMatrixScaling::DataType, KFCL_MULT, std::vector<float>(16, 1.0f)},
    };
    for (const auto& [type, layerType, values] : cases) {
        const KFCurveNodeOwner node(CreateNode("node", type, {7, 8, 9}));
        // Set before the layer is made, because the type decides both its start values and, for a
        // quaternion, its fourth member.
        node->SetLayerType(layerType, nullptr);
        node->Get(1)->SetColor(red);
        AddKeys(*node->Get(0)->FCurveGet(), {{0, 5}});

        const KFCurveNode* layer = node->LayerCreate(1, true);
        ASSERT_EQ(layer->GetCount(), int(values.size()));
        for (int i = 0; i < layer->GetCount(); ++i) {
            EXPECT_EQ(layer->Get(i)->FCurveGet()->GetValue(), values[i]) << layerType << " " << i;
            EXPECT_EQ(layer->Get(i)->FCurveGet()->KeyGetCount(), 0);
        }
        // Unlike keys and values, the color is taken over; red has 0 at this index.
        EXPECT_EQ(layer->Get(1)->GetColor()[1], 0.0f);
    }
}

TEST(KFCurveNodeLayers, QuaternionsHaveAFourthMember) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeRotation::DataType, {}));
    node->SetLayerType(KFCL_QUAT, nullptr);
    EXPECT_THAT(GetNames(*node), ElementsAre("X", "Y", "Z", "W"));
    EXPECT_EQ(node->Get(3)->GetDataType(), KDataTypeNumber::DataType);
    EXPECT_TRUE(node->FCurveCreated());

    const KFCurveNode* layer = node->LayerCreate(1, true);
    EXPECT_EQ(layer->Get(3)->ObjectLayerGet(), node->Get(3));
    // Leaving quaternions removes W from the node but not from the layer. The layer's W has lost
    // the member it referred to and becomes its own object layer.
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    EXPECT_EQ(node->GetCount(), 3);
    EXPECT_EQ(layer->Get(3)->ObjectLayerGet(), layer->Get(3));
}

TEST(KFCurveNodeLayers, InsertOrCopyFillsALayer) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeVector::DataType, {1, 2, 3}));
    const KFCurveNodeOwner source(CreateNode("source", KDataTypeVector::DataType, {4, 5, 6}));
    // The values come from the source, here the 5 of its second member, and the node's own curves
    // aren't touched.
    KFCurveNode* layer = node->InsertOrCopyLayer(2, source.get());
    ASSERT_EQ(layer, node->LayerGet(2));
    EXPECT_EQ(layer->Get(1)->FCurveGet()->GetValue(), 5.0f);
    EXPECT_EQ(node->Get(1)->FCurveGet()->GetValue(), 2.0f);
}

TEST(KFCurveNodeLayers, LocksAndVisibilityReachTheWholeTree) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeVector::DataType, {}));
    KFCurveNode* layer = node->LayerCreate(1, true);
    // One sample of each kind: the node, a child, a later layer and a child of that layer.
    KFCurveNode* const members[] = {node.get(), node->Get(2), layer, layer->Get(0)};

    node->UserLockAdd();
    node->SetVisibility(true, true, true);
    for (const KFCurveNode* member : members)
        EXPECT_TRUE(member->IsUserLocked() && member->GetVisibility());

    node->UserLockRemove();
    // The last argument limits the change to child 2 of the node. The node and its layer stay
    // visible.
    node->SetVisibility(false, false, false, 2);
    for (const KFCurveNode* member : members) {
        EXPECT_FALSE(member->IsUserLocked());
        EXPECT_EQ(member->GetVisibility(), member != node->Get(2));
    }
}

namespace {

/// A node whose callbacks note their letter and the event.
class KFCurveNodeEvents : public testing::Test {
public:
    struct Listener {
        KFCurveNodeEvents* Test;
        char Letter;
        void (*React)(KFCurveNodeEvents&) = nullptr;
    };

    // Writes the letter, the event type and the count, so A12x2 means that A heard types 4 and 8
    // in one call made of two events. The note comes before the reaction, so notes from nested
    // events follow it.
    static void Note(KFCurveNode*, KFCurveNodeEvent* event, void* data) {
        auto& listener = *static_cast<Listener*>(data);
        listener.Test->mNotes +=
            listener.Letter + std::to_string(event->Type) + "x" + std::to_string(event->Count) + " ";
        if (listener.React)
            listener.React(*listener.Test);
    }
    void Register(Listener& listener) { mNode.CallbackRegister(Note, &listener); }
    // A registration is found by function and data together, so the same listener object has to be
    // passed again.
    void Unregister(Listener& listener) { mNode.CallbackUnregister(Note, &listener); }

    std::string mNotes;
    Listener mA{this, 'A'};
    Listener mB{this, 'B'};
    Listener mC{this, 'C'};
    // Declared last and so destroyed first, while the listeners and the notes its callbacks use
    // still exist.
    KFCurveNode mNode{"node", "node", nullptr, 0, 0};
};

} // namespace

TEST_F(KFCurveNodeEvents, AreDeliveredAtOnceOrTogether) {
    // Without listeners an event isn't even counted, so the update id stays 0.
    mNode.CallbackAddEvent(kNodeCurveChanged);
    EXPECT_EQ(mNode.GetNodeUpdateId(), 0);

    Register(mA);
    Register(mB);
    mNode.CallbackAddEvent(kNodeCurveChanged);
    // An event sent at once reaches the newest listener first.
    EXPECT_EQ(mNotes, "B4x1 A4x1 ");

    mNotes.clear();
    // While callbacks are off, events are gathered. Switching them on sends one event with the
    // types joined, 4 and 8 as 12, and a count of 2, this time in the order of registration.
    // Switching them on again has nothing left to send.
    mNode.CallbackEnable(false);
    mNode.CallbackAddEvent(kNodeCurveChanged);
    mNode.CallbackAddEvent(kNodeTimeWarpChanged);
    EXPECT_EQ(mNotes, "");
    mNode.CallbackEnable(true);
    mNode.CallbackEnable(true);
    EXPECT_EQ(mNotes, "A12x2 B12x2 ");
    // One event was sent at once and two were gathered; the one before the first listener doesn't
    // count.
    EXPECT_EQ(mNode.GetNodeUpdateId(), 3);
}

TEST_F(KFCurveNodeEvents, CallbacksMayChangeTheCallbacks) {
    // C hears the event first and removes itself and B, so the nested event reaches only A. B is
    // registered again but doesn't get the event still being delivered, which goes on to A. The
    // next event finds B as the newest listener, then A.
    mC.React = [](KFCurveNodeEvents& test) {
        test.Unregister(test.mC);
        test.Unregister(test.mB);
        test.mNode.CallbackAddEvent(kNodeLayersChanged);
        test.Register(test.mB);
    };
    for (Listener* listener : {&mA, &mB, &mC})
        Register(*listener);
    mNode.CallbackAddEvent(kNodeCurveChanged);
    EXPECT_EQ(mNotes, "C4x1 A16x1 A4x1 ");

    mNotes.clear();
    mNode.CallbackAddEvent(kNodeCurveChanged);
    EXPECT_EQ(mNotes, "B4x1 A4x1 ");
}

TEST_F(KFCurveNodeEvents, TellWhatHappensToTheNode) {
    Register(mA);
    mNode.CreateFCurve();
    // Setting the curve the node already has changes nothing and sends no event, so only four
    // notes appear.
    mNode.FCurveSet(mNode.FCurveGet(), true);
    mNode.TimeWarpSet(CreateLeaf("warp"));
    mNode.LayerSet(CreateLeaf("layer"), true);
    mNode.SetVisibility(true);
    EXPECT_EQ(mNotes, "A4x1 A8x1 A16x1 A1x1 ");
}

// Makes each change on a fresh node sixteen times, while a different node or curve of its tree
// destroys the whole node at the first event it sends. The change must notice that its node is
// gone and stop, and the node must die exactly once.
TEST_F(KFCurveNodeEvents, CallbacksMayDestroyTheNode) {
    const std::vector<std::pair<const char*, void (*)(KFCurveNode&)>> changes = {
        {"curve", [](KFCurveNode& node) { node.FCurveSet(KFCurveCreate(), true); }},
        {"values", [](KFCurveNode& node) { node.SetValue(std::vector<double>(3).data()); }},
        {"keys", [](KFCurveNode& node) { node.KeyAdd(KTime(1), std::vector<double>(3).data()); }},
        {"no key", [](KFCurveNode& node) { node.DeleteKey(KTime(0)); }},
        {"layer", [](KFCurveNode& node) { node.CreateLayerAt(1); }},
        {"no layer", [](KFCurveNode& node) { node.LayerSet(nullptr, true); }},
        {"quaternion", [](KFCurveNode& node) { node.SetUseQuaternion(true); }},
        {"visibility", [](KFCurveNode& node) { node.SetVisibility(true, true, true); }},
        {"time warp", [](KFCurveNode& node) { node.TimeWarpSet(CreateLeaf("warp")); }},
        {"copy",
         [](KFCurveNode& node) {
             // The source has layers 1 and 3 and the node has layer 2, so copying both adds and
             // removes layers. Afterwards the node may be gone, and only the source is touched.
             KFCurveNode* source = CreateNode("source", KDataTypeVector::DataType, {});
             source->CreateLayerAt(1);
             source->CreateLayerAt(3);
             node.CopyFrom(source);
             source->Destroy();
         }},
        {"clearing", [](KFCurveNode& node) { node.Clear(); }},
        {"child", [](KFCurveNode& node) { node.Delete(0); }},
        {"end", [](KFCurveNode& node) { node.Destroy(); }},
    };
    struct Victim {
        KFCurveNode* Node;
        int Deaths = 0;

        static void Destroy(void* data) {
            // Destroying the node can send further events that lead back here. Once its end has
            // been counted, the pointer must not be used.
            if (auto* victim = static_cast<Victim*>(data); victim->Deaths == 0)
                victim->Node->Destroy();
        }
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        // One after the other of the node, its children, its layer and their curves ends the node.
        for (int source = 0; source < 16; ++source) {
            // A plain pointer, because an owner would destroy the node a second time after a
            // callback has done so.
            KFCurveNode* node = CreateNode("node", KDataTypeVector::DataType, {});
            node->KeyAdd(KTime(0), std::vector<double>(3).data());
            node->LayerCreate(2, false);
            Victim victim{node};
            node->CallbackRegister(
                [](KFCurveNode*, KFCurveNodeEvent* event, void* data) {
                    // Tests the bit, since several types can arrive joined in one event.
                    static_cast<Victim*>(data)->Deaths += (event->Type & kNodeDestroyed) != 0;
                },
                &victim);
            std::vector<KFCurveNode*> nodes;
            // The node and its layer with three children each give eight nodes. An even source
            // listens to the node itself, an odd one to its curve: 11 means index 5, the curve of
            // the layer's first child. If a node has no curve, nothing listens.
            for (KFCurveNode* layer : {node, node->LayerGet()}) {
                nodes.push_back(layer);
                for (int i = 0; i < 3; ++i)
                    nodes.push_back(layer->Get(i));
            }
            KFCurveNode* listened = nodes[source / 2];
            if (source % 2 == 0)
                listened->CallbackRegister(
                    [](KFCurveNode*, KFCurveNodeEvent*, void* data) { Victim::Destroy(data); }, &victim);
            else if (listened->FCurveGet())
                listened->FCurveGet()->CallbackRegister(
                    [](KFCurve*, KFCurveEvent*, void* data) { Victim::Destroy(data); }, &victim);
            change(*node);
            // Not every change makes every source speak. If the node survived it ends here, so one
            // death is right in both cases.
            if (victim.Deaths == 0)
                node->Destroy();
            EXPECT_EQ(victim.Deaths, 1);
        }
    }
}

TEST(KFCurveNodeCopy, EndsWhenACallbackDestroysTheCopy) {
    const KFCurveNode::Callback destroy = [](KFCurveNode*, KFCurveNodeEvent*, void* data) {
        static_cast<KFCurveNode*>(data)->Destroy();
    };
    const KFCurveNodeOwner source(CreateNode("source", KDataTypeVector::DataType, {}));
    source->SetLayerType(KFCL_EULER_XYZ, nullptr);

    // The copy loses the W of its quaternion.
    KFCurveNode* copy = CreateNode("copy", KDataTypeVector::DataType, {});
    // A quaternion has a fourth member that the source lacks. Copying removes it, and its event
    // destroys the copy halfway through.
    copy->SetLayerType(KFCL_QUAT, nullptr);
    copy->Get(3)->CallbackRegister(destroy, copy);
    copy->CopyFrom(source.get());

    // The source loses its curves to the copy.
    copy = CreateNode("copy", KDataTypeVector::DataType, {});
    source->Get(0)->CallbackRegister(destroy, copy);
    // With true the curves move from the source to the copy. The first child sends an event when
    // it loses its curve, and that event destroys the copy.
    copy->CopyFrom(source.get(), true);
    // The registration still points to the dead copy and would destroy it again when the source
    // ends.
    source->Get(0)->CallbackUnregister(destroy, copy);
    EXPECT_EQ(source->Get(0)->FCurveGet(), nullptr);
    // The copy ended after the first curve, so the source must still have its second.
    EXPECT_NE(source->Get(1)->FCurveGet(), nullptr);
}

TEST(KFCurveNodeLinks, WhatANodePointsToMayDieFirst) {
    KFCurveNode node("node", "node", nullptr, 0, 0);
    auto* other = new KFCurveNode("other", "other", nullptr, 0, 0);
    // The template also gives the node its name, which remains after the template has died. The
    // other links then become null, except the object layer, which falls back to the node itself.
    node.TemplateSet(other);
    node.DataNodeSet(other);
    node.ObjectLayerSet(other);
    EXPECT_EQ(node.DataNodeGet(), other);
    other->Destroy();

    // The next node may get the same address.
    const KFCurveNode next("next", "next", nullptr, 0, 0);
    EXPECT_EQ(node.TemplateGet(), nullptr);
    EXPECT_EQ(node.DataNodeGet(), nullptr);
    EXPECT_EQ(node.ObjectLayerGet(), &node);
    EXPECT_TRUE(node.CandidateClear(0, true));
    EXPECT_STREQ(node.GetName(), "other");

    KFCurveNode container("container", "", nullptr, 0, 0);
    container.SetContainerType(8);
    std::vector<KFCurveNode*> listed;
    for (int i = 0; i < 5; ++i)
        container.Add(listed.emplace_back(CreateLeaf("listed")));
    // This one is now listed by the container and owned by the node, and has to leave both when it
    // dies.
    node.SortedAdd(listed[2]);
    // Takes one from the middle, the last, the one with two lists and the first, so that only
    // index 3 remains.
    for (const int i : {1, 4, 2, 0})
        listed[i]->Destroy();
    EXPECT_EQ(node.GetCount(), 0);
    ASSERT_EQ(container.GetCount(), 1);
    EXPECT_EQ(container.Get(0), listed[3]);
    // Clearing a container only forgets its nodes, so the remaining one has to be destroyed by
    // hand.
    container.Clear();
    listed[3]->Destroy();

    KBaseLib_Init();
    auto* property = new KProperty;
    property->SetPropertyInfo("Size", kPropertyDouble);
    // The property's name hides the node's own, which shows again once the property has died.
    node.SetProperty(property);
    EXPECT_STREQ(node.GetName(), "Size");
    property->Destroy();
    EXPECT_EQ(node.GetProperty(), nullptr);
    EXPECT_STREQ(node.GetName(), "other");
    KBaseLib_Terminate();
}

TEST(KFCurveNodeUpdates, ValuesIdTellsOfWhateverMayChangeTheValue) {
    const KFCurveNodeOwner node(CreateNode("node", KDataTypeVector::DataType, {}));
    node->Get(0)->FCurveGet()->SetValue(1);
    auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    // The steps build on each other and must stay in this order: the warp is set before its curve
    // changes, layer 3 exists before its value does, and the last step deletes the W added just
    // before it. The first two put in curves that are alike, so the id can't rest on the curve's
    // content alone.
    const std::vector<std::pair<const char*, std::function<void()>>> changes = {
        {"another curve", [&] { node->Get(0)->FCurveReplace(KFCurveCreate()); }},
        {"its like", [&] { node->Get(0)->FCurveReplace(KFCurveCreate()); }},
        {"time warp", [&] { node->TimeWarpSet(warp); }},
        {"its curve", [&] { warp->FCurveGet()->SetValue(2); }},
        {"no time warp", [&] { node->TimeWarpSet(nullptr); }},
        {"layer", [&] { node->CreateLayerAt(3); }},
        {"its value", [&] { node->LayerGet()->Get(2)->FCurveGet()->SetValue(4); }},
        {"layer type", [&] { node->SetLayerType(KFCL_EULER_XYZ, nullptr); }},
        {"rotation order", [&] { node->SetRotationOrder(4); }},
        {"quaternions", [&] { node->SetUseQuaternion(true); }},
        {"no layer", [&] { node->RemoveLayer(3, true); }},
        {"child", [&] { node->FindOrCreate("W"); }},
        {"no child", [&] { node->Delete(3); }},
    };
    std::set<int> ids = {node->GetValuesUpdateId()};
    for (const auto& [name, change] : changes) {
        change();
        // An id must differ from those after all earlier steps, not just from the last one.
        // Otherwise someone who kept an older id would take an old value for the current one.
        EXPECT_TRUE(ids.insert(node->GetValuesUpdateId()).second) << name;
    }
}

TEST(KFCurveNodeLayers, NewLayersAreNeutralFromTheFirstEventOn) {
    // Declared before the node, so that it still exists for events sent while the node is
    // destroyed.
    std::vector<double> heard;
    const KFCurveNodeOwner node(CreateNode("Scaling", KDataTypeScaling::DataType, {2, 3, 4}));
    // Made before the callback is registered, so that layer 2 later has to go between two existing
    // ones.
    node->CreateLayerAt(5);
    node->CallbackRegister(
        [](KFCurveNode* changed, KFCurveNodeEvent*, void* data) {
            double values[3];
            changed->GeneralEvaluate(values, KTime(0));
            static_cast<std::vector<double>*>(data)->push_back(values[0]);
        },
        &heard);
    node->CreateLayerAt(2);
    // The check below would also pass for an empty list.
    ASSERT_FALSE(heard.empty());
    // The scaling of 2 times two new layers of 1 stays 2. A layer that joined the chain before its
    // values were set to 1 would show up here.
    EXPECT_THAT(heard, testing::Each(2));
}
