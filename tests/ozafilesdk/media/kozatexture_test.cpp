/*
 * Checks a texture through its own methods, its property handler and the curves of its default
 * take node, which have to agree. Two settings, the mapping type and the use, have other numbers
 * in the property than in the methods, and the tests go through the tables of both directions. The
 * last test copies a texture and finds out which differences count in a comparison.
 */
#include "ozafilesdk/media/kozatexture.h"

#include "mediafixture.h"

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

class KOzaTextureTest : public MediaTest {
protected:
    // These initializers run after the base class is constructed and before SetUp, so mManager has
    // to be ready by then. The handler is taken from mTexture, which therefore has to be declared
    // first.
    KOzaTexture* mTexture = mManager->CreateKOzaTexture("Wood");
    KOzaTextureProperties* mProperties = static_cast<KOzaTextureProperties*>(mTexture->GetPropertyHandler());
};

TEST_F(KOzaTextureTest, BeginsWithWhatFilesExpect) {
    EXPECT_THAT(ListProperties(*mProperties),
                ElementsAre("Translation:Vector3D", "Rotation:Vector3D", "Scaling:Vector3D",
                            "Texture alpha:double", "TextureTypeUse:enum", "CurrentTextureBlendMode:enum",
                            "UseMaterial:bool", "UseMipMap:bool", "CurrentMappingType:enum", "UVSwap:bool",
                            "WrapModeU:enum", "WrapModeV:enum", "TextureRotationPivot:Vector3D",
                            "TextureScalingPivot:Vector3D", "VideoProperty:object"));
    EXPECT_THAT(ListChannels(*mTexture), ElementsAre("Translation", "Rotation", "Scaling", "Alpha"));
    EXPECT_STREQ(mTexture->GetFileName(), "");
    EXPECT_STREQ(mTexture->GetTypeName(), "TextureVideoClip");
    EXPECT_EQ(mTexture->GetMappingType(), KOzaTexture::eUV);
    EXPECT_EQ(mTexture->GetBlendMode(), KOzaTexture::eAdditive);
    EXPECT_EQ(mTexture->GetMaterialUse(), KOzaTexture::eDefaultMaterial);
    EXPECT_EQ(mTexture->GetScaleU(), 1.0);
    EXPECT_EQ(mTexture->GetDefaultAlpha(), 1.0);
}

TEST_F(KOzaTextureTest, BothFormsOfTheMappingTypeFollowEachOther) {
    constexpr struct {
        // A type and a normal together give one number in the property. Type 1 is listed with
        // three normals: 0 gives 2, 1 gives 3 and 2 gives 1. The other types stand with normal 2
        // alone.
        int Type, Normal, Unified;
    } cases[] = {{1, 0, 2}, {1, 1, 3}, {1, 2, 1}, {2, 2, 4}, {3, 2, 5},
                 {4, 2, 8}, {5, 2, 9}, {6, 2, 0}, {7, 2, 6}, {0, 2, 10}};
    for (const auto& [type, normal, unified] : cases) {
        // Each row starts from no mapping, so that the type of the row before cannot take part
        // when the normal changes.
        mTexture->SetMappingType(KOzaTexture::eNoMapping);
        mTexture->SetPlanarMappingNormal(static_cast<KOzaTexture::EPlanarMappingNormal>(normal));
        mTexture->SetMappingType(static_cast<KOzaTexture::EMappingType>(type));
        EXPECT_EQ(mProperties->CurrentMappingType.Get(), unified);

        // A version-6 file gives the property alone.
        mTexture->SetPlanarMappingNormal(KOzaTexture::ePlanarNormalZ);
        mTexture->SetMappingType(KOzaTexture::eUV);
        mProperties->CurrentMappingType.SetInteger(unified);
        // Type and normal were just set to other values, so for most rows a right answer can come
        // from the property alone.
        EXPECT_EQ(mTexture->GetMappingType(), type);
        EXPECT_EQ(mTexture->GetPlanarMappingNormal(), normal);
    }
    // A normal outside the table has no number for the property, which then says that there is no
    // mapping.
    mTexture->SetPlanarMappingNormal(static_cast<KOzaTexture::EPlanarMappingNormal>(5));
    mTexture->SetMappingType(KOzaTexture::ePlanar);
    EXPECT_EQ(mProperties->CurrentMappingType.Get(), KOzaTexture::eUnifiedNone);
}

TEST_F(KOzaTextureTest, ExchangesTheUses) {
    // Uses 1 and 3 change places, and so do 2 and 4, while 0 and 5 stay. The same table thus
    // serves both directions: use 1 is stored as 3, and a stored 3 is read as 1.
    constexpr int stored[] = {0, 3, 4, 1, 2, 5};
    for (int use = 0; use < 6; ++use) {
        mTexture->SetTextureUse(static_cast<KOzaTexture::ETextureUse>(use));
        EXPECT_EQ(mProperties->TextureTypeUse.Get(), stored[use]);
        EXPECT_EQ(mTexture->GetTextureUse(), use);
    }
    // A stored number beyond the table is read as use 0.
    mProperties->TextureTypeUse.SetInteger(7);
    EXPECT_EQ(mTexture->GetTextureUse(), 0);
}

TEST_F(KOzaTextureTest, CopiesAreEqual) {
    mTexture->SetTranslation(0.1, 0.2);
    // The getter reads a float, while the property below keeps the double 0.1 as it was given.
    EXPECT_EQ(mTexture->GetTranslationU(), 0.1f);
    double translation[4];
    mProperties->FindPropertyByName("Translation")->AsDoubleBuffer(translation);
    EXPECT_EQ(translation[0], 0.1);

    mTexture->SetFileName("/images/wood.tif");
    mTexture->SetDefaultAlpha(0.7);
    mTexture->SetCropping(1, 2, 3, 4);
    mTexture->SetUVScaling({2, 3});
    mTexture->SetBlendMode(KOzaTexture::eModulate);
    mProperties->CurrentMappingType.SetInteger(KOzaTexture::eUnifiedProjection);
    KOzaTexture* copy = mManager->CreateKOzaTexture("Other");
    *copy = *mTexture;
    EXPECT_TRUE(*copy == *mTexture);
    EXPECT_EQ(copy->GetDefaultAlpha(), 0.7);
    EXPECT_EQ(copy->GetBlendMode(), KOzaTexture::eModulate);
    EXPECT_STREQ(copy->GetPropertyHandler()->FindPropertyByName("CurrentMappingType")->AsString(),
                 mProperties->FindPropertyByName("CurrentMappingType")->AsString());

    // The alpha's channel has another name, and stays the only one.
    copy->PublishProperties();
    EXPECT_EQ(ListChannels(*copy).size(), 4u);
    copy->GetDefaultTakeNode()->GetTextureAlpha()->SetValue(0.25f);
    EXPECT_EQ(copy->GetDefaultAlpha(), 0.25);
    EXPECT_FALSE(*copy == *mTexture);
    // The alpha goes back to that of the source, so that the names alone decide the comparisons
    // below.
    copy->SetDefaultAlpha(0.7);

    // Digits, blanks and tabs at the end of a name do not count, so both names equal
    // "Texture::Wood". Case does count, as "Texture::wood" shows.
    for (const char* name : {"Texture::Wood12", "Texture::Wood 1\t2 "}) {
        copy->SetName(name);
        EXPECT_TRUE(*copy == *mTexture);
    }
    copy->SetName("Texture::wood");
    EXPECT_FALSE(*copy == *mTexture);
    *copy = *copy;
    EXPECT_EQ(copy->GetDefaultAlpha(), 0.7);
}

} // namespace
} // namespace ozaplugins_200602
