/*
 * Tests the camera attribute: how its settings limit and change each other, and where their values
 * are kept. Many tests use the camera first without a node and then with one from
 * CreateAnimatedNode, because values such as the roll, the position and the focal length then live
 * in the node's default take as well, partly as floats. Others cover copying, resetting and the
 * connection of background textures. Results are mostly compared exactly, so expected values
 * repeat the same calculation or rounding.
 */
#include "attributefixture.h"
#include "ozafilesdk/media/kozatexture.h"

#include <cmath>

namespace ozaplugins_200602 {
namespace {

using testing::DoubleNear;

class CameraTest : public AttributeTest {
protected:
    // Set while the fixture is constructed, so mManager must exist by then and not only after
    // SetUp.
    KOzaCamera& mCamera = *mManager->CreateKOzaCamera();
};

TEST_F(CameraTest, FormatsKeepTheAspectMode) {
    // By format: size, and pixel ratio as files hold it.
    const struct {
        // The pixel ratio is that of the picture divided by that of the pixel counts: 720 by 486
        // gives 1.3333333333 / 1.4815, about 0.9. The ten digits matter, as the test compares
        // exactly and 4.0 / 3.0 would differ. Rows of zeros stand for formats that bring no size.
        double Width, Height, PixelRatio;
    } formats[] = {{0, 0, 0},
                   {720, 486, 1.3333333333 / (720.0 / 486.0)},
                   {640, 480, 1.3333333333 / (640.0 / 480.0)},
                   {570, 486, 1.3333333333 / (570.0 / 486.0)},
                   {720, 576, 1.3333333333 / (720.0 / 576.0)},
                   {1920, 1080, 1.7777777777 / (1920.0 / 1080.0)},
                   {640, 480, 1.3333333333 / (640.0 / 480.0)},
                   {320, 200, 1.3333333333 / (320.0 / 200.0)},
                   {320, 240, 1.3333333333 / (320.0 / 240.0)},
                   {0, 0, 0},
                   {1280, 1024, 1.3333333333 / (1280.0 / 1024.0)},
                   {0, 0, 0}};
    for (int mode = 0; mode <= 5; ++mode) {
        for (int format = 0; format < 12; ++format) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", format " << format);
            const auto& [width, height, ratio] = formats[format];
            // Each round starts from values that no format has, so that one left over is noticed.
            mCamera.SetAspect(static_cast<KOzaCamera::ECameraAspectRatioMode>(mode), 100, 50);
            mCamera.SetPixelRatio(2);
            // What SetAspect stores depends on the mode and need not be the 100 given, so it is
            // read back.
            const double widthBefore = mCamera.GetAspectWidth();
            mCamera.SetFormat(static_cast<KOzaCamera::ECameraFormat>(format));
            // Such a format leaves the camera as it is, apart from making the format custom.
            if (width == 0) {
                EXPECT_EQ(mCamera.GetFormat(), KOzaCamera::eCustomFormat);
                EXPECT_EQ(mCamera.GetAspectRatioMode(), mode);
                EXPECT_EQ(mCamera.GetAspectWidth(), widthBefore);
                EXPECT_EQ(mCamera.GetPixelRatio(), 2);
                continue;
            }
            EXPECT_EQ(mCamera.GetFormat(), format);
            EXPECT_EQ(mCamera.GetPixelRatio(), ratio);
            // Modes 0 and 5 give way to 2, while 1 to 4 stay and have the size converted for them.
            EXPECT_EQ(mCamera.GetAspectRatioMode(), mode == 0 || mode == 5 ? 2 : mode);
            // For 720 by 486, mode 1 holds 1.3333 by 1, mode 3 holds 720 by 0.675, mode 4 holds
            // 1.4815 by 486, and the others 720 by 486.
            EXPECT_EQ(mCamera.GetAspectWidth(), mode == 1   ? width / height * ratio
                                                : mode == 4 ? width / height
                                                            : width);
            EXPECT_EQ(mCamera.GetAspectHeight(), mode == 1 ? 1 : mode == 3 ? height / width : height);
        }
    }
}

TEST_F(CameraTest, AspectsAndRatiosStayInRangeAndMakeTheFormatCustom) {
    // Mode 0 takes even -3 as it is, while the others raise what is too small or fix one side at
    // 1. NaN is among the values because it compares as false with any number and slips through a
    // simple check for a minimum. The order of the rows matters: the unknown mode 7 is stored, but
    // the size is still that of the row before.
    const struct {
        int Mode;
        double Width, Height, StoredWidth, StoredHeight;
    } rows[] = {{0, -3, 0, -3, 0},   {1, 0, 5, 0.001, 1},   {2, 0.5, NAN, 1, 1}, {3, 0.5, 0.5, 1, 0.5},
                {3, 5, 0, 5, 0.001}, {4, 0.5, 0.5, 0.5, 1}, {7, 10, 10, 0.5, 1}};
    for (const auto& row : rows) {
        // Goes straight to the property, as SetFormat would also bring a size and a pixel ratio.
        // Each row thus shows that SetAspect itself makes the format custom.
        mCamera.GetPropertyHandler()->CameraFormat.SetStoredValue(KOzaCamera::eHD);
        mCamera.SetAspect(static_cast<KOzaCamera::ECameraAspectRatioMode>(row.Mode), row.Width, row.Height);
        EXPECT_EQ(mCamera.GetAspectRatioMode(), row.Mode);
        EXPECT_EQ(mCamera.GetAspectWidth(), row.StoredWidth) << row.Mode;
        EXPECT_EQ(mCamera.GetAspectHeight(), row.StoredHeight) << row.Mode;
        EXPECT_EQ(mCamera.GetFormat(), KOzaCamera::eCustomFormat);
    }

    mCamera.SetFormat(KOzaCamera::eHD);
    // Setting the value that is already there is no change and keeps the format.
    mCamera.SetPixelRatio(mCamera.GetPixelRatio());
    EXPECT_EQ(mCamera.GetFormat(), KOzaCamera::eHD);
    mCamera.SetPixelRatio(100);
    EXPECT_EQ(mCamera.GetPixelRatio(), 20);
    EXPECT_EQ(mCamera.GetFormat(), KOzaCamera::eCustomFormat);
    mCamera.SetPixelRatio(0);
    EXPECT_EQ(mCamera.GetPixelRatio(), 0.05);
    // Without a size there is nothing to divide by, and the ratio given last comes back.
    EXPECT_EQ(KOzaCamera::ComputePixelRatio(0, 0, 1.5), 1.5);
}

TEST_F(CameraTest, FilmsBringTheirSizeAlong) {
    mCamera.SetApertureFormat(KOzaCamera::e35mmAnamorphic);
    EXPECT_EQ(mCamera.GetApertureWidth(), 0.864);
    EXPECT_EQ(mCamera.GetApertureHeight(), 0.732);
    EXPECT_EQ(mCamera.GetSqueezeRatio(), 2);
    EXPECT_EQ(mCamera.GetPropertyHandler()->FilmAspectRatio.Get(), 0.864 / 0.732);
    // The film already has this squeeze ratio, so it stays chosen; a new width makes it custom,
    // and the aspect ratio follows.
    mCamera.SetSqueezeRatio(2);
    EXPECT_EQ(mCamera.GetApertureFormat(), KOzaCamera::e35mmAnamorphic);
    mCamera.SetApertureWidth(0);
    EXPECT_EQ(mCamera.GetApertureWidth(), 0.0001);
    EXPECT_EQ(mCamera.GetApertureFormat(), KOzaCamera::eCustomAperture);
    EXPECT_EQ(mCamera.GetPropertyHandler()->FilmAspectRatio.Get(), 0.0001 / 0.732);
    mCamera.SetApertureFormat(KOzaCamera::eImax);
    // An unknown film counts as custom and keeps the width of the one before.
    mCamera.SetApertureFormat(static_cast<KOzaCamera::ECameraApertureFormat>(12));
    EXPECT_EQ(mCamera.GetApertureFormat(), KOzaCamera::eCustomAperture);
    EXPECT_EQ(mCamera.GetApertureWidth(), 2.772);
}

TEST_F(CameraTest, TheFieldOfViewIsStoredAsFocalLength) {
    EXPECT_EQ(mCamera.GetDefaultFocalLength(), 0);
    // No focal length would mean an angle of 0, but 1 is the least that is returned.
    EXPECT_EQ(mCamera.GetAngleOfView(), 1);
    mCamera.SetAngleOfView(40);
    // This is 15.5448 / (2 * tan(20 degrees)), in millimetres for a film 0.612 inches high. The
    // other mode below gives 4/3 of it, which fits a width of 0.816 inches.
    EXPECT_THAT(mCamera.GetFocalLength(), DoubleNear(21.3544935, 5e-8));
    EXPECT_THAT(mCamera.GetAngleOfView(), DoubleNear(40, 1e-12));
    mCamera.SetApertureMode(KOzaCamera::eHorizontalAndVertical);
    mCamera.SetAngleOfView(40);
    EXPECT_THAT(mCamera.GetFocalLength(), DoubleNear(28.4726580, 5e-8));

    KOzaNode* node = CreateAnimatedNode(&mCamera);
    mCamera.SetAngleOfView(40);
    // On a node, the focal length goes through a float, so the angle comes back less exactly than
    // the 1e-12 above.
    EXPECT_THAT(mCamera.GetAngleOfView(), DoubleNear(39.999999, 1e-6));
    EXPECT_EQ(node->GetDefaultTakeNode()->GetCameraFocalLength()->GetValue(),
              static_cast<float>(mCamera.ComputeFocalLength(40)));
    // The setter raises 0 to 1 degree first, whereas the two Compute methods take 0 and return 0.
    mCamera.SetAngleOfView(0);
    EXPECT_EQ(mCamera.GetFocalLength(), static_cast<float>(mCamera.ComputeFocalLength(1)));
    EXPECT_EQ(mCamera.ComputeFocalLength(0), 0);
    EXPECT_EQ(mCamera.ComputeFieldOfView(0), 0);
}

TEST_F(CameraTest, PlanesPushEachOther) {
    mCamera.SetNearPlane(5000);
    EXPECT_EQ(mCamera.GetFarPlane(), 5000);
    mCamera.SetFarPlane(1e9);
    EXPECT_EQ(mCamera.GetFarPlane(), 600000);
    // The near plane is still at 5000 and is pulled down to the new far plane, so that near is not
    // beyond far.
    mCamera.SetFarPlane(5);
    EXPECT_EQ(mCamera.GetNearPlane(), 5);
    mCamera.SetNearPlane(-1);
    EXPECT_EQ(mCamera.GetNearPlane(), 0.001);
}

TEST_F(CameraTest, DefaultValuesReachTakeAndProperty) {
    mCamera.SetDefaultFieldOfView(0.5);
    EXPECT_EQ(mCamera.GetDefaultFieldOfView(), 1);
    mCamera.SetDefaultFieldOfViewX(200);
    EXPECT_EQ(mCamera.GetDefaultFieldOfViewX(), 179);
    EXPECT_EQ(mCamera.GetPosition(), KOzaVector4());

    KOzaNode* node = CreateAnimatedNode(&mCamera);
    // The angle now comes from the take of the node; the 1 set before there was a node is not
    // carried over.
    EXPECT_EQ(mCamera.GetDefaultFieldOfView(), 25.115f);
    EXPECT_EQ(mCamera.GetBackgroundColor(), KOzaColor(0, 0, 0, 1));
    mCamera.SetRoll(0.1);
    // The property keeps the double, and the default take rounds it to a float. Other takes are
    // not touched.
    EXPECT_EQ(mCamera.GetRoll(), 0.1);
    EXPECT_EQ(mCamera.GetDefaultRoll(), 0.1f);
    EXPECT_EQ(node->GetTakeNode(1)->GetCameraRoll()->GetValue(), 0);
    mCamera.SetBackgroundColor({0.25, 0.5, 0.75, 0.5});
    // The alpha of 0.5 is not kept; the background is always opaque here.
    EXPECT_EQ(mCamera.GetDefaultBackgroundColor(), KOzaColor(0.25, 0.5, 0.75, 1));
    EXPECT_EQ(mCamera.GetBackgroundColor(), KOzaColor(0.25, 0.5, 0.75, 1));
    EXPECT_EQ(node->GetDefaultTakeNode()->GetBackgroundColorG()->GetValue(), 0.5f);
    mCamera.SetPosition({1, 2, 3, 1});
    EXPECT_EQ(node->GetDefaultTakeNode()->GetTranslationZ()->GetValue(), 3);
}

TEST_F(CameraTest, CopiesAndResetsLeaveTheLensAlone) {
    mCamera.SetDefaultFieldOfView(70);
    mCamera.SetAspect(KOzaCamera::eFixedResolution, 30, 20);
    mCamera.SetFrameColor({0.1, 0.2, 0.3, 1});
    mCamera.SetRoll(5);
    mCamera.SetBackgroundFileName("a.tif");
    // A null name is ignored, as the copy still gets a.tif below.
    mCamera.SetBackgroundFileName(nullptr);
    mCamera.SetUpVector({1, 0, 0, 1});

    KOzaCamera* copy = mManager->CreateKOzaCamera();
    // The copy is on a node and mCamera is not, so the assignment has to bring values from
    // properties into a take.
    CreateAnimatedNode(copy);
    copy->SetPosition({4, 5, 6, 1});
    *copy = mCamera;
    // Neither the 70 degrees of mCamera nor the reset below changes the angle in the take.
    EXPECT_EQ(copy->GetDefaultFieldOfView(), 25.115f);
    EXPECT_EQ(copy->GetAspectWidth(), 30);
    EXPECT_EQ(copy->GetFrameColor(), KOzaColor(0.1, 0.2, 0.3, 1));
    EXPECT_EQ(copy->GetDefaultRoll(), 5);
    EXPECT_STREQ(copy->GetBackgroundFileName(), "a.tif");
    EXPECT_EQ(copy->GetBackgroundMediaName(), nullptr);
    EXPECT_EQ(copy->GetUpVector(), KOzaVector4(1, 0, 0, 1));
    EXPECT_EQ(copy->GetPosition(), KOzaVector4());

    copy->Reset();
    EXPECT_EQ(copy->GetPosition()[2], -50);
    EXPECT_EQ(copy->GetDefaultRoll(), 0);
    EXPECT_EQ(copy->GetAspectWidth(), 320);
    EXPECT_EQ(copy->GetBackgroundFileName(), nullptr);
    EXPECT_EQ(copy->GetDefaultFieldOfView(), 25.115f);
    // Files store the property.
    EXPECT_EQ(copy->GetPropertyHandler()->FindPropertyByName("FieldOfView")->AsDouble(), 25.115f);
    mCamera.Reset();
    // Without a node, a reset does set the lens: this is the focal length of 40 degrees, not of
    // the 70 set above.
    EXPECT_NEAR(mCamera.GetDefaultFocalLength(), 21.3545, 1e-4);
}

TEST_F(CameraTest, OptionsArePackedAndUnknownOnesIgnored) {
    mCamera.SetBackgroundPlacementOptions(0x1F);
    // Four options are known, so the fifth bit of 0x1F is dropped.
    EXPECT_EQ(mCamera.GetBackgroundPlacementOptions(), 15u);
    mCamera.SetBackgroundPlacementOptions(KOzaCamera::eCrop);
    EXPECT_TRUE(mCamera.GetPropertyHandler()->Crop.Get());
    EXPECT_FALSE(mCamera.GetPropertyHandler()->Center.Get());

    mCamera.SetRenderOptionsUsageTime(KOzaCamera::eInteractive);
    // An unknown value leaves the earlier choice in place.
    mCamera.SetRenderOptionsUsageTime(static_cast<KOzaCamera::ECameraRenderOptionsUsageTime>(2));
    EXPECT_EQ(mCamera.GetRenderOptionsUsageTime(), KOzaCamera::eInteractive);

    KOzaCameraProperties& properties = *mCamera.GetPropertyHandler();
    // Not all values have a name, so callers must be ready for null.
    EXPECT_EQ(properties.CameraFormatAsString(KOzaCamera::e128x128), nullptr);
    EXPECT_STREQ(properties.CameraFormatAsString(KOzaCamera::eFullScreen), "Full Screen");
    EXPECT_EQ(properties.ApertureModeAsString(KOzaCamera::eFocalLength), nullptr);
    EXPECT_STREQ(properties.GateFitAsString(KOzaCamera::eHorizontalFit), "Horizontal Fit");
}

TEST_F(CameraTest, BackgroundTexturesAreConnectedOnce) {
    KOzaTexture* texture = mManager->CreateKOzaTexture("Sky");
    mCamera.SetBackgroundTexture(texture);
    KOzaNode* node = CreateAnimatedNode(&mCamera);
    // The texture was set before there was a node, and attaching the camera does not connect it
    // afterwards.
    EXPECT_EQ(node->GetPropertyHandler()->GetSrcCount(), 0);
    mCamera.SetBackgroundTexture(nullptr);
    mCamera.SetBackgroundTexture(texture);
    // Setting the same texture again must not connect it a second time.
    mCamera.SetBackgroundTexture(texture);
    EXPECT_EQ(node->GetPropertyHandler()->GetSrcCount(), 1);

    // A copy shows the same background, and no other one.
    KOzaCamera* copy = mManager->CreateKOzaCamera();
    KOzaNode* copiedNode = CreateAnimatedNode(copy);
    copy->SetBackgroundTexture(mManager->CreateKOzaTexture("Wall"));
    // Only mCamera gets this film, so the ratios at the end agree only if the copy took it over.
    mCamera.SetApertureFormat(KOzaCamera::eImax);
    for (int i = 0; i < 2; ++i) {
        *copiedNode = *node;
        // The second round copies onto a node that already has the texture, where a further
        // connection would make the count 2. GetSrc(0) below needs the one that is there.
        ASSERT_EQ(copiedNode->GetPropertyHandler()->GetSrcCount(), 1);
        EXPECT_EQ(GetKOzaObjectOf<KOzaTexture>(copiedNode->GetPropertyHandler()->GetSrc(0)), texture);
    }
    EXPECT_EQ(copy->GetPropertyHandler()->FilmAspectRatio.Get(),
              mCamera.GetPropertyHandler()->FilmAspectRatio.Get());
}

} // namespace
} // namespace ozaplugins_200602
