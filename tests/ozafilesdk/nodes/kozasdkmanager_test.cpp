/*
 * Checks what the manager does for the objects it makes: completing names, finding nodes and user
 * properties, destroying single nodes or trees, and clearing the scene. Whoever points at an
 * object hears of its end through a referrer, so that no pointer to it is left behind. One test
 * repeats this with scarce memory, since a pointer that can't be registered must not be kept
 * either.
 */
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozapose.h"
#include "scenefixture.h"
#include "tests/kbaselib/limitedmemory.h"

#include <cstdlib>

namespace ozaplugins_200602 {
namespace {

class KOzaSdkManagerTest : public SceneTest {};

// What stands before the first "::" is replaced by the wanted prefix, so "A::B::C" becomes
// "Model::B::C". An empty or null name becomes "Name", and a null prefix leaves the bare name.
TEST_F(KOzaSdkManagerTest, PutsThePrefixOfTheKindBeforeTheName) {
    const struct {
        const char* Prefix;
        const char* Name;
        const char* Expected;
    } rows[] = {{"Model::", "Arm", "Model::Arm"},     {"Model::", "Model::Arm", "Model::Arm"},
                {"Model::", "", "Model::Name"},       {"Material::", "Model::Skin", "Material::Skin"},
                {"Pose::", nullptr, "Pose::Name"},    {nullptr, "a::b", "b"},
                {"Model::", "A::B::C", "Model::B::C"}};
    for (const auto& row : rows)
        EXPECT_STREQ(KOzaSdkManager::PrefixName(row.Prefix, row.Name), row.Expected);
}

TEST_F(KOzaSdkManagerTest, FindsNodesByNameInTheOrderOfTheirCreation) {
    KOzaNode* first = CreateNode("Arm");
    KOzaNode* second = CreateNode("Model::Arm");
    // The second argument counts the matches from zero. Both nodes match, as one was given the
    // prefix and the other had it already.
    EXPECT_EQ(mManager->FindKOzaNode("Arm", 1), second);
    EXPECT_EQ(mManager->FindKOzaNode("Arm", 2), nullptr);
    EXPECT_STREQ(mManager->GetLastErrorString(), "Object not found");

    first->SetName("Leg", true);
    EXPECT_EQ(mManager->FindKOzaNode("Leg"), first);
    // After the renaming of the first node, the second is match number zero.
    EXPECT_EQ(mManager->FindKOzaNode("Model::Arm"), second);
    EXPECT_TRUE(mManager->DestroyKOzaNode(second, false));
    EXPECT_EQ(mManager->FindKOzaNode("Arm"), nullptr);
    KOzaNode* late = CreateNode("Arm");
    // The search that just failed must not keep a later node of that name from being found.
    EXPECT_EQ(mManager->FindKOzaNode("Arm"), late);
}

TEST_F(KOzaSdkManagerTest, DestroysTreesAsAWholeOrLeavesTheChildren) {
    KOzaNode* root = CreateNode("Root");
    KOzaNode* child = CreateNode("Child", root);
    CreateNode("Grandchild", child);
    // With false only the root goes. Its child loses the parent but keeps the grandchild, so two
    // nodes are left.
    EXPECT_TRUE(mManager->DestroyKOzaNode(root, false));
    EXPECT_EQ(child->GetParent(), nullptr);
    EXPECT_EQ(mManager->GetKOzaNodeCount(), 2);

    EXPECT_TRUE(mManager->DestroyKOzaNode(child, true));
    EXPECT_EQ(mManager->GetKOzaNodeCount(), 0);
}

TEST_F(KOzaSdkManagerTest, AChildOfAnotherManagerLeavesTheTreeAlive) {
    KOzaSdkManager* other = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaNode* root = CreateNode("Root");
    KOzaNode* guest = other->CreateKOzaNode("Guest");
    ASSERT_TRUE(root->AddChild(guest));
    // The tree holds a node that this manager does not own, so the call reports failure. The guest
    // is without a parent afterwards.
    EXPECT_FALSE(mManager->DestroyKOzaNode(root, true));
    EXPECT_EQ(guest->GetParent(), nullptr);
    // The second manager was made by this test, so the test has to destroy it.
    other->DestroyKOzaSdkManager();
}

TEST_F(KOzaSdkManagerTest, TellsThoseWhoPointAtAnObjectOnce) {
    struct Referrer : IKOzaReferrer {
        void ObjectDestroyed(KOzaManaged& object) override {
            ++Count;
            Last = &object;
            // What goes is found no more, neither by its place nor by its name.
            EXPECT_EQ(Manager->FindKOzaNode("Node"), nullptr);
        }
        KOzaSdkManager* Manager;
        int Count = 0;
        KOzaManaged* Last = nullptr;
    } told, gone;
    told.Manager = mManager;
    KOzaNode* node = CreateNode("Node");
    // Found once while it lives, so the null inside the callback shows a real change.
    EXPECT_EQ(mManager->FindKOzaNode("Node"), node);
    // One referrer registers twice, which succeeds both times but leads to a single call. The
    // other one withdraws below and hears nothing.
    for (Referrer* referrer : {&told, &told, &gone})
        EXPECT_TRUE(node->AddReferrer(referrer));
    node->RemoveReferrer(&gone);
    mManager->Clear();
    EXPECT_EQ(told.Count, 1);
    EXPECT_EQ(told.Last, node);
    EXPECT_EQ(gone.Count, 0);
}

TEST_F(KOzaSdkManagerTest, NobodyPointsAtAnObjectWithoutMemoryToHearOfItsEnd) {
    KOzaPose* pose = mManager->CreateKOzaPose("Pose", true);
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    KOzaLink* bone = mManager->CreateKOzaLink();
    const LimitedMemory memory;
    // Sixty budgets from 0 to 1475 bytes let the memory run out at different points of the three
    // calls that store a pointer.
    for (std::size_t bytes = 0; bytes < 1500; bytes += 25) {
        SCOPED_TRACE(bytes);
        KOzaNode* node = CreateNode("Node");
        KOzaLink* link = mManager->CreateKOzaLink();
        // Set only after the node and the link exist, so that just the storing of pointers runs
        // short.
        LimitedMemory::BytesLeft = bytes;
        const KOzaReference<KOzaNode> reference(node);
        pose->Add("Node", node, KOzaMatrix(), false);
        bone->SetLink(node);
        mesh->AddLink(link);
        // Gives back ample memory, so the destruction and the checks don't fail for want of it.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;

        mManager->DestroyKOzaNode(node, false);
        mManager->DestroyKOzaLink(link);
        // Null is right in either case: the pointer was registered and then cleared, or it was
        // never taken.
        EXPECT_EQ(reference, nullptr);
        EXPECT_EQ(pose->GetNode(0), nullptr);
        EXPECT_EQ(bone->GetLink(), nullptr);
        EXPECT_EQ(mesh->GetLinkCount(), 0);
        // Leaves the pose without the entry of this round, so that index 0 means the next one.
        pose->Remove(0);
    }
}

TEST_F(KOzaSdkManagerTest, StaysUsableAfterClear) {
    CreateNode("Child", CreateNode("Root"))->FindPropertyByName("Show");
    mManager->CreateKOzaUserProperty("Free", "Real", "");
    mManager->Clear();
    // The second call finds nothing left to destroy and must cope with that.
    mManager->Clear();
    EXPECT_EQ(mManager->GetKOzaNodeCount(), 0);
    EXPECT_EQ(mManager->FindKOzaUserProperty("Free"), nullptr);
    EXPECT_NE(CreateNode("Root"), nullptr);
}

TEST_F(KOzaSdkManagerTest, RefusesIncompleteAllocators) {
    // A single missing function is enough for the allocator to be refused.
    const KOzaMemoryAllocator incomplete{std::malloc, std::calloc, nullptr, std::free};
    EXPECT_FALSE(KOzaSdkManager::SetMemoryAllocator(nullptr));
    EXPECT_FALSE(KOzaSdkManager::SetMemoryAllocator(&incomplete));
}

} // namespace
} // namespace ozaplugins_200602
