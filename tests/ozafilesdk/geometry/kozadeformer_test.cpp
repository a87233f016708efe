/*
 * Checks deformers in two roles: as carriers of the data of a link, and as members of an entity
 * that lists them. A cluster takes over a link's points, weights, user data and transforms and can
 * hand them back to another link, while a skin ignores such an assignment. Deformer and entity
 * refer to each other, so either may go first and the other has to forget it.
 */
#include "ozafilesdk/geometry/kozadeformer.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

using namespace ozaplugins_200602;

using KOzaDeformerTest = SceneTest;

TEST_F(KOzaDeformerTest, AClusterTakesWhatALinkCarriesAndASkinNothing) {
    KOzaLink& link = *mManager->CreateKOzaLink();
    link.SetUserData("Id", "Data");
    link.AddControlPointIndex(7, 0.25);
    link.SetTransformLinkT({1, 2, 3, 1});
    link.SetTransformParentT({4, 5, 6, 1});

    // The type is matched without regard to case, and an unknown type becomes a skin. The type
    // also decides the prefix of the name.
    KOzaDeformer& cluster = *mManager->CreateKOzaDeformer("Arm", "CLUSTER");
    KOzaDeformer& skin = *mManager->CreateKOzaDeformer("Body", "other");
    EXPECT_STREQ(cluster.GetName(), "SubDeformer::Arm");
    EXPECT_STREQ(skin.GetName(), "Deformer::Body");
    EXPECT_STREQ(cluster.GetTypeName(), "Cluster");
    EXPECT_STREQ(skin.GetTypeName(), "Skin");
    EXPECT_EQ(cluster.GetPropertyHandler()->GetPropertyCount(), 2);
    EXPECT_EQ(skin.GetPropertyHandler()->GetPropertyCount(), 0);

    cluster = link;
    skin = link;
    EXPECT_EQ(skin.mControlPointIndices.GetCount(), 0);

    // Reading through a second link shows that the cluster stored the data itself and can return
    // it.
    KOzaLink& back = *mManager->CreateKOzaLink();
    back = cluster;
    EXPECT_EQ(back.GetLinkMode(), KOzaLink::eAdditive);
    // User data is found by its id without regard to case.
    EXPECT_STREQ(back.GetUserData("id"), "Data");
    ASSERT_EQ(back.GetControlPointIndicesCount(), 1);
    EXPECT_EQ(back.GetControlPointIndices()[0], 7);
    EXPECT_EQ(back.GetControlPointWeights()[0], 0.25);
    KOzaVector4 vector;
    EXPECT_EQ(back.GetTransformLinkT(vector)[2], 3.0);
    EXPECT_EQ(back.GetTransformParentT(vector)[0], 4.0);
    EXPECT_TRUE(back.IsTransformParentSet());
}

TEST_F(KOzaDeformerTest, ASceneListsDeformersByTypeUntilTheyOrItAreGone) {
    // Created directly so that the test can delete it while a deformer is still attached.
    auto* entity = new KOzaEntity(*mManager);
    KOzaDeformer* skin = mManager->CreateKOzaDeformer("A", "Skin");
    KOzaDeformer* first = mManager->CreateKOzaDeformer("B", "Cluster");
    KOzaDeformer* second = mManager->CreateKOzaDeformer("C", "Cluster");
    // The order differs from that of creation, which shows that the entity lists deformers as they
    // were attached.
    for (KOzaDeformer* deformer : {first, skin, second})
        EXPECT_TRUE(deformer->SetEntity(entity));

    EXPECT_EQ(entity->GetDeformerCount(), 3);
    EXPECT_EQ(entity->GetDeformerCount(EOzaDeformerType(3)), 0);
    EXPECT_EQ(entity->GetDeformer(0), first);
    // With a type given, the index counts deformers of that type alone: the second cluster is at
    // 1, though it stands third overall.
    EXPECT_EQ(entity->GetDeformer(1, eDeformerCluster), second);
    EXPECT_EQ(entity->GetDeformer(1, eDeformerSkin), nullptr);
    EXPECT_EQ(entity->GetDeformer("Deformer::A"), skin);

    // Detaching and destroying both take a deformer off the list, so one of three remains.
    second->SetEntity(nullptr);
    mManager->DestroyKOzaDeformer(first);
    EXPECT_EQ(entity->GetDeformerCount(), 1);

    // Deleting the entity detaches the skin but does not destroy it, so the manager can still do
    // that.
    delete entity;
    EXPECT_EQ(skin->GetEntity(), nullptr);
    EXPECT_TRUE(mManager->DestroyKOzaDeformer(skin));
    EXPECT_FALSE(mManager->DestroyKOzaDeformer(nullptr));
}
