/*
 * Checks materials through three views of one value: getters and setters, the property handler,
 * and the curves of the default take node. Values written through one view are read through
 * another, and copies are compared with their source. The fixture supplies mManager, and each test
 * makes its own materials.
 */
#include "ozafilesdk/media/kozamaterial.h"

#include "mediafixture.h"

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

class KOzaMaterialTest : public MediaTest {};

TEST_F(KOzaMaterialTest, BeginsWithWhatFilesExpect) {
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    EXPECT_STREQ(material->GetName(), "Material::Skin");
    EXPECT_THAT(ListProperties(*material->GetPropertyHandler()),
                ElementsAre("Emissive:ColorRGB", "Ambient:ColorRGB", "Diffuse:ColorRGB", "Specular:ColorRGB",
                            "Opacity:double", "Reflectivity:double", "Shininess:double"));
    EXPECT_THAT(ListChannels(*material), ElementsAre("Emissive", "Ambient", "Diffuse", "Specular", "Opacity",
                                                     "Reflectivity", "Shininess"));
    EXPECT_STREQ(material->GetShadingModel(), "phong");
    EXPECT_EQ(material->GetDiffuse().mGreen, 0.8f);
    EXPECT_EQ(material->GetReflectivity(), 0.3f);
    // The getter divides the stored shininess by 128 and passes it through a float, hence 6.4f
    // here. The property still gives the double 6.4.
    EXPECT_EQ(material->GetShininess(), 6.4f / 128.0);
    EXPECT_EQ(material->GetPropertyHandler()->Shininess.Get(), 6.4);
}

TEST_F(KOzaMaterialTest, KeepsValuesInCurvesAndProperties) {
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    KFCurve* shininess = material->GetDefaultTakeNode()->GetMaterialShininess();
    // The setter holds a value between 0 and 1 and multiplies it by 128: 0.5 gives 64, 3 is cut to
    // 1 and gives 128, and -1 gives 0.
    constexpr struct { double Given, Stored; } cases[] = {{0.5, 64}, {3, 128}, {-1, 0}};
    for (const auto& [given, stored] : cases) {
        material->SetDefaultShininess(given);
        EXPECT_EQ(shininess->GetValue(), stored);
        EXPECT_EQ(material->GetPropertyHandler()->Shininess.Get(), stored);
    }

    // What a reader writes into the curves is a value too.
    material->GetDefaultTakeNode()->GetMaterialOpacity()->SetValue(1.75f);
    // Unlike the setter, the curve does not cut values to 1.
    EXPECT_EQ(material->GetOpacity(), 1.75);
    EXPECT_EQ(material->GetPropertyHandler()->Opacity.Get(), 1.75);

    material->SetDefaultAmbientColor(KOzaColor(0.1, 0.2, 0.3, 0.4));
    // The getter fills in red, green and blue alone, so this 0.9 stays and the 0.4 set above does
    // not appear.
    KOzaColor color(0, 0, 0, 0.9);
    material->GetDefaultAmbientColor(color);
    EXPECT_EQ(color.mBlue, 0.3f);
    EXPECT_EQ(color.mAlpha, 0.9);
    EXPECT_EQ(material->GetPropertyHandler()->Ambient.Get().b, 0.3);
}

TEST_F(KOzaMaterialTest, CopiesAreEqualAndFollowTheirOwnCurves) {
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    material->SetDiffuse(KOzaColor(0.1, 0.2, 0.3, 1));
    material->SetShadingModel("Lambert");
    material->CreateTakeNode("Walk");
    KOzaMaterial* copy = mManager->CreateKOzaMaterial("Other");
    EXPECT_FALSE(*copy == *material);
    *copy = *material;
    // Shading models are compared without regard to case, and the multi-layer flag does not count,
    // so the materials stay equal.
    copy->SetShadingModel("LAMBERT");
    copy->SetMultiLayer(true);
    EXPECT_TRUE(*copy == *material);
    EXPECT_EQ(copy->GetTakeNodeCount(), 2);
    copy->GetDefaultTakeNode()->GetMaterialDiffuseColorR()->SetValue(0.5f);
    EXPECT_EQ(copy->GetPropertyHandler()->Diffuse.Get().r, 0.5);
    EXPECT_FALSE(*copy == *material);
    EXPECT_EQ(material->GetDiffuse().mRed, 0.1f);
}

TEST_F(KOzaMaterialTest, LeavesItsChannelsToNoPropertyOfTheUser) {
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    // This name differs from the channel Opacity in case alone, and the property is animatable.
    // Its 0.25 must still not reach the opacity, and removing it must leave all seven channels.
    KOzaUserProperty* user = mManager->CreateKOzaUserProperty("opacity", "Real", "");
    user->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    material->AddProperty(user);
    user->SetDefaultValue(0.25);
    EXPECT_EQ(material->GetOpacity(), 1.0);
    material->RemoveProperty(user);
    EXPECT_EQ(ListChannels(*material).size(), 7u);
}

} // namespace
} // namespace ozaplugins_200602
