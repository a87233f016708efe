/*
 * Runs the node finders over small scenes and checks which nodes they report, in which order and
 * in which list. One finder sorts bad scalings by fault and by whether they stand in the default
 * values or in the curves of the current take. The other collects nodes and what their meshes use
 * and reports repeated names. Both keep their lists from one Apply to the next, so the tests call
 * Reset where a fresh start matters.
 */
#include "ozafilesdk/io/kozanodefinder.h"

#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <vector>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Copies the pointers into a standard container, in their order, for the matchers to compare.
template <typename T> std::vector<T*> ToVector(const KArrayTemplate<T*>& objects) {
    return {objects.begin(), objects.end()};
}

class KOzaNodeFinderTest : public SceneTest {
protected:
    KOzaNode* mRoot = CreateNode("Root");
};

class KOzaNodeFinderBadScaleTest : public KOzaNodeFinderTest {
protected:
    // Whether a scale is a fault depends on the last two arguments, as some scales matter only for
    // a bone or for a node with children.
    KOzaNode* AddScaled(KOzaVector4 scale, bool isBone, bool hasChild) {
        KOzaNode* node = CreateNode("Node", mRoot);
        node->SetDefaultS(scale);
        if (isBone)
            node->SetNodeAttribute(mManager->CreateKOzaSkeleton());
        if (hasChild)
            CreateNode("Child", node);
        return node;
    }

    KOzaNodeFinderBadScale mFinder;
};

TEST_F(KOzaNodeFinderBadScaleTest, SortsDefaultValuesByTheirFault) {
    KOzaNode* bone = AddScaled({1.5, 1.5, 1.5, 1}, true, true);
    AddScaled({1.5, 1.5, 1.5, 1}, true, false);
    AddScaled({1.5, 1.5, 1.5, 1}, false, true);
    KOzaNode* negative = AddScaled({1, 1, -1, 1}, false, false);
    KOzaNode* mirroredBone = AddScaled({-1, -1, -1, 1}, true, true);
    KOzaNode* uneven = AddScaled({1, 2, 1, 1}, false, true);
    AddScaled({1, 2, 1, 1}, false, false);

    // A uniform 1.5 is a fault only for a bone with a child, and an uneven scale only for a node
    // with a child, whereas a negative one counts even without. Each node goes into one list, and
    // the bone check comes first, so the mirrored bone is not among the negative ones.
    EXPECT_THAT(ToVector(mFinder.Apply(*mRoot)), ElementsAre(bone, negative, mirroredBone, uneven));
    EXPECT_THAT(ToVector(mFinder.BoneScaleStaticNodeArray()), ElementsAre(bone, mirroredBone));
    EXPECT_THAT(ToVector(mFinder.NegativeScaleStaticNodeArray()), ElementsAre(negative));
    EXPECT_THAT(ToVector(mFinder.NonUniformScaleStaticNodeArray()), ElementsAre(uneven));
    EXPECT_THAT(ToVector(mFinder.NonUniformScaleAnimatedNodeArray()), IsEmpty());

    mFinder.Reset();
    mFinder.SetCheckBoneScale(false);
    // The uneven scale deviates by 2 - 1 = 1, which does not exceed this tolerance. Without the
    // bone check the mirrored bone falls to the negative ones.
    mFinder.SetEpsilon(1);
    EXPECT_THAT(ToVector(mFinder.Apply(*mRoot)), ElementsAre(negative, mirroredBone));
}

TEST_F(KOzaNodeFinderBadScaleTest, SamplesTheCurrentTake) {
    const KTime second(KTime::kTicksPerSecond), frame(KTime::kTicksPerSecond / 24);
    KOzaNode* node = AddScaled({1, 1, 1, 1}, false, true);
    KFCurve* x = node->CreateTakeNode("Run")->GetScaleX();
    x->KeyInsertValue(KTime(0), 1);
    x->KeyInsertValue(second, 1);
    // The take exists but is not current yet, so the default values are looked at.
    EXPECT_THAT(ToVector(mFinder.Apply(*mRoot)), IsEmpty());
    node->SetCurrentTakeNode("Run");
    EXPECT_THAT(ToVector(mFinder.Apply(*mRoot)), IsEmpty());

    // The last sample is exactly at the last key.
    x->KeySetValue(1, -1);
    for (int frames : {1, 23})
        x->KeyInsertValue(KTime(frame.GetTicks() * frames), 1);
    mFinder.Apply(*mRoot);
    EXPECT_THAT(ToVector(mFinder.NegativeScaleAnimatedNodeArray()), ElementsAre(node));
    EXPECT_THAT(ToVector(mFinder.NegativeScaleStaticNodeArray()), IsEmpty());

    // Keys of a damaged file.
    mFinder.Reset();
    x->KeyClear();
    x->KeyInsertValue(KTime(0), 1);
    x->KeyInsertValue(second, 3);
    // Walking frame by frame to this key would take far too long, so the finder must limit its
    // samples and still notice that x is 3 at one second while y and z are 1.
    x->KeyInsertValue(KTime(KTime::kPlusInfinityTicks - 1), 1);
    mFinder.Apply(*mRoot);
    EXPECT_THAT(ToVector(mFinder.NonUniformScaleAnimatedNodeArray()), ElementsAre(node));
}

TEST_F(KOzaNodeFinderTest, FindsNodesOfOneName) {
    KOzaNode* first = CreateNode("A", mRoot);
    KOzaNode* lower = CreateNode("a", first);
    KOzaNode* second = CreateNode("A", lower);
    KOzaNode* other = CreateNode("Other");
    KOzaNode* third = CreateNode("A", other);

    KOzaNodeFinderDuplicateName finder(nullptr);
    // Case counts, so only the second A repeats a name. The first one to bear it is not reported.
    EXPECT_THAT(ToVector(finder.Apply(*mRoot)), ElementsAre(second));
    // Without a Reset the names from the first tree still count, and the result holds the earlier
    // find too.
    EXPECT_THAT(ToVector(finder.Apply(*other)), ElementsAre(second, third));
    EXPECT_THAT(ToVector(finder.GetDuplicateNodeArray()), ElementsAre(second, third));
    EXPECT_THAT(ToVector(finder.GetNodeArray()), ElementsAre(mRoot, first, lower, second, other, third));

    finder.Reset();
    // Nodes are still collected in this state but no longer compared.
    finder.SetState(KOzaNodeFinderDuplicateName::eNodes, false);
    EXPECT_THAT(ToVector(finder.Apply(*mRoot)), IsEmpty());
    EXPECT_THAT(ToVector(finder.GetNodeArray()), ElementsAre(mRoot, first, lower, second));

    KOzaEntity entity(*mManager);
    CreateNode("A", entity.GetRootNode());
    // The entity already contains an A, so here even the first one in the tree is a duplicate.
    KOzaNodeFinderDuplicateName againstScene(&entity);
    EXPECT_THAT(ToVector(againstScene.Apply(*mRoot)), ElementsAre(first, second));
}

TEST_F(KOzaNodeFinderTest, FindsWhatGeometriesUse) {
    KOzaTexture* texture = mManager->CreateKOzaTexture("Skin");
    KOzaVideo* clip = mManager->CreateKOzaVideo("Skin");
    texture->GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());
    KOzaMaterial* materials[] = {mManager->CreateKOzaMaterial("Red"), mManager->CreateKOzaMaterial("Red")};
    KOzaNode* nodes[2];
    for (int i = 0; i < 2; ++i) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->AM(materials[i]);
        mesh->AT(texture);
        nodes[i] = CreateNode(i ? "Left" : "Right", mRoot);
        nodes[i]->SetNodeAttribute(mesh);
    }

    using Finder = KOzaNodeFinderDuplicateName;
    Finder finder(nullptr);
    // Two materials are called Red, yet nothing is reported until their check is switched on
    // below.
    EXPECT_THAT(ToVector(finder.Apply(*mRoot)), IsEmpty());
    EXPECT_THAT(ToVector(finder.GetTextureArray()), ElementsAre(texture, texture));
    finder.Reset();
    finder.SetState(Finder::eMaterials, true);
    finder.SetState(Finder::eVideos, true);
    // The second node meets the name Red again and also the clip that the first one has brought
    // in.
    EXPECT_THAT(ToVector(finder.Apply(*mRoot)), ElementsAre(nodes[1]));
    EXPECT_THAT(ToVector(finder.GetMaterialArray()), ElementsAre(materials[0], materials[1]));
    EXPECT_THAT(ToVector(finder.GetDuplicateMaterialArray()), ElementsAre(materials[1]));
    // The shared clip is listed once, and meeting it again makes it its own duplicate.
    EXPECT_THAT(ToVector(finder.GetVideoArray()), ElementsAre(clip));
    EXPECT_THAT(ToVector(finder.GetDuplicateVideoArray()), ElementsAre(clip));

    KOzaGenericNode* generic = mManager->CreateKOzaGenericNode("Note");
    // Creating the node in the manager is not enough. Only the finder's own array is searched, and
    // a match is also recorded as a duplicate.
    EXPECT_FALSE(finder.CheckGenericNodeName("Note"));
    finder.GetGenericNodeArray().Add(generic);
    EXPECT_TRUE(finder.CheckGenericNodeName("Note"));
    EXPECT_THAT(ToVector(finder.GetDuplicateGenericNodeArray()), ElementsAre(generic));

    // Callers may put another object in its place, or rename it.
    KOzaGenericNode* other = mManager->CreateKOzaGenericNode("Mark");
    // The array is changed from outside without notice to the finder, so each check has to go by
    // the present objects and their present names, not by names remembered earlier.
    finder.GetGenericNodeArray().SetAt(0, other);
    EXPECT_FALSE(finder.CheckGenericNodeName("Note"));
    EXPECT_TRUE(finder.CheckGenericNodeName("Mark"));
    other->SetName("Note");
    EXPECT_TRUE(finder.CheckGenericNodeName("Note"));
    finder.GetGenericNodeArray().Clear();
    EXPECT_FALSE(finder.CheckGenericNodeName("Note"));
}

} // namespace
} // namespace ozaplugins_200602
