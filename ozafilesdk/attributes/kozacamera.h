#pragma once

#include "kbaselib/kvector.h"
#include "ozafilesdk/attributes/kozacameraproperties.h"
#include "ozafilesdk/attributes/kozapropertyattribute.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

struct KOzaChannelRow;
class KOzaTexture;

/// Makes a node a camera.
///
/// Its lens, roll, turntable and background colour are animated: while the camera is on a node they live in
/// the node's takes. The getters with "Default" in their name answer the default take's values, and the
/// setters reach that take and the current one. Attaching a camera gives these values their defaults, so set
/// them afterwards.
///
/// What the camera sees is told by the aperture mode:
///
/// | mode                   | what counts                                                    |
/// |------------------------|----------------------------------------------------------------|
/// | eHorizontal, eVertical | "FieldOfView", in that direction                               |
/// | eHorizontalAndVertical | "FieldOfViewX" and "FieldOfViewY"                              |
/// | eFocalLength           | the focal length, which SetAngleOfView and SetFocalLength set  |
///
/// The others stay as they are, so set the one that counts, with ComputeFieldOfView and ComputeFocalLength.
///
/// Angles are in degrees, the film in inches, focal lengths in millimetres. Unless stated, setters take any
/// value.
class KOzaCamera : public KOzaPropertyAttribute<KOzaCameraProperties>, public KOzaCameraTypes {
public:
    explicit KOzaCamera(KOzaSdkManager& manager) : KOzaPropertyAttribute(manager) {}
    /// Copies neither the lens nor the optical centre: these go with the takes of the node. Between two
    /// nodes, the background texture comes along.
    KOzaCamera& operator=(const KOzaCamera& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaCamera, eCamera)

    /// The animated values of the node's takes stay, but for roll and turntable.
    void Reset();

    KString GetTypeName() override { return "Camera"; }
    KStringList GetTypeFlags() override { return {"Camera"}; }
    int GetMultiTakeMode() const override { return 0; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

    // Where it is and looks. The position is the translation of its node; without one it is 0.

    void SetPosition(const KOzaVector4& position);
    KOzaVector4 GetPosition() const;
    void SetUpVector(const KOzaVector4& vector) { mUpVector = vector; }
    const KOzaVector4& GetUpVector() const { return mUpVector; }
    void SetDefaultCameraInterestPosition(const KOzaVector4& position) { mInterestPosition = position; }
    const KOzaVector4& GetDefaultCameraInterestPosition() const { return mInterestPosition; }
    void SetRoll(double angle) { SetDefaultRoll(angle); }
    double GetRoll() const;
    void SetTurnTable(double angle) { SetDefaultTurnTable(angle); }
    double GetTurnTable() const;
    K_ATTRIBUTE_VALUE(ECameraProjectionType, ProjectionType, CameraProjectionType)
    void SetOrthoZoom(const double& zoom) { mOrthoZoom = zoom; }
    double GetOrthoZoom() const { return mOrthoZoom; }
    K_ATTRIBUTE_VALUE(bool, MouseLock, LockMode)

    // The picture.

    /// A format brings its size and pixel ratio along; an aspect or a pixel ratio makes the format custom.
    void SetFormat(ECameraFormat format);
    ECameraFormat GetFormat() const { return mProperties->CameraFormat.GetStoredValue(); }
    void SetAspect(ECameraAspectRatioMode mode, double width, double height);
    ECameraAspectRatioMode GetAspectRatioMode() const { return mProperties->ResolutionMode.GetStoredValue(); }
    double GetAspectWidth() const { return mProperties->AspectW.GetStoredValue(); }
    double GetAspectHeight() const { return mProperties->AspectH.GetStoredValue(); }
    /// From 0.05 to 20.
    void SetPixelRatio(double ratio);
    double GetPixelRatio() const { return mProperties->PixelAspectRatio.GetStoredValue(); }
    /// The pixel ratio with which a picture of that size has the reference aspect.
    static double ComputePixelRatio(unsigned width, unsigned height, double referenceAspect);

    // The film.

    /// Brings width, height and squeeze ratio along; setting one of these makes the film custom.
    void SetApertureFormat(ECameraApertureFormat format);
    ECameraApertureFormat GetApertureFormat() const { return mProperties->FilmFormatIndex.GetStoredValue(); }
    /// At least 0.0001, like the next two.
    void SetApertureWidth(double width);
    double GetApertureWidth() const { return mProperties->FilmWidth.GetStoredValue(); }
    void SetApertureHeight(double height);
    double GetApertureHeight() const { return mProperties->FilmHeight.GetStoredValue(); }
    void SetSqueezeRatio(double ratio);
    double GetSqueezeRatio() const { return mProperties->FilmSqueezeRatio.GetStoredValue(); }
    K_ATTRIBUTE_VALUE(ECameraApertureMode, ApertureMode, ApertureMode)
    K_ATTRIBUTE_VALUE(ECameraGateFit, GateFit, GateFit)

    // The lens.

    /// The angle, from 1 to 179, is stored as the focal length that belongs to it.
    void SetAngleOfView(double angle);
    double GetAngleOfView() const;
    void SetFocalLength(double length) { SetDefaultFocalLength(length); }
    double GetFocalLength() const { return GetDefaultFocalLength(); }
    /// What belongs to the other with the present film; 0 for 0.
    double ComputeFieldOfView(double focalLength) const;
    double ComputeFocalLength(double angle) const;
    /// From 0.001 to 600000; each moves the other, so that the near plane never lies behind the far one.
    void SetNearPlane(double distance);
    double GetNearPlane() const { return mProperties->NearPlane.GetStoredValue(); }
    void SetFarPlane(double distance);
    double GetFarPlane() const { return mProperties->FarPlane.GetStoredValue(); }

    // The animated values.

    /// Fields of view lie between 1 and 179.
    void SetDefaultFieldOfView(double angle);
    double GetDefaultFieldOfView() const;
    void SetDefaultFieldOfViewX(double angle);
    double GetDefaultFieldOfViewX() const;
    void SetDefaultFieldOfViewY(double angle);
    double GetDefaultFieldOfViewY() const;
    void SetDefaultFocalLength(double length);
    double GetDefaultFocalLength() const;
    void SetDefaultOpticalCenterX(double x);
    double GetDefaultOpticalCenterX() const;
    void SetDefaultOpticalCenterY(double y);
    double GetDefaultOpticalCenterY() const;
    void SetDefaultRoll(double angle);
    double GetDefaultRoll() const;
    void SetDefaultTurnTable(double angle);
    double GetDefaultTurnTable() const;
    void SetDefaultBackgroundColor(const KOzaColor& color);
    KOzaColor GetDefaultBackgroundColor() const;

    // The background. A name is null while there is none.

    void SetBackgroundColor(const KOzaColor& color) { SetDefaultBackgroundColor(color); }
    KOzaColor GetBackgroundColor() const;
    /// Makes the texture a source of the camera's node; nothing happens without one.
    void SetBackgroundTexture(KOzaTexture* texture);
    void SetBackgroundMediaName(const char* name);
    const char* GetBackgroundMediaName() const;
    void SetBackgroundFileName(const char* name);
    const char* GetBackgroundFileName() const;
    /// As seen from the scene file. Another file name ends it.
    void SetBackgroundRelativeFileName(const char* name) { mBackgroundRelativeFileName = name; }
    const char* GetBackgroundRelativeFileName() const { return mBackgroundRelativeFileName; }
    K_ATTRIBUTE_VALUE(ECameraBackgroundDisplayMode, BackgroundDisplayMode, ViewFrustumBackPlaneMode)
    K_ATTRIBUTE_VALUE(ECameraBackgroundDrawingMode, BackgroundDrawingMode, BackgroundMode)
    K_ATTRIBUTE_VALUE(bool, ForegroundMatteThresholdEnable, ForegroundTransparent)
    K_ATTRIBUTE_VALUE(double, ForegroundMatteThreshold, BackgroundAlphaTreshold)
    K_ATTRIBUTE_VALUE(double, BackgroundDistance, BackPlaneDistance)
    K_ATTRIBUTE_VALUE(ECameraBackgroundDistanceMode, BackgroundDistanceMode, BackPlaneDistanceMode)
    enum EBackgroundPlacementOption : unsigned { eFit = 1, eCenter = 2, eKeepRatio = 4, eCrop = 8 };
    void SetBackgroundPlacementOptions(unsigned options);
    unsigned GetBackgroundPlacementOptions() const;

    // What is shown with the picture.

    K_ATTRIBUTE_VALUE(bool, ViewCameraInterest, ViewCameraToLookAt)
    K_ATTRIBUTE_VALUE(bool, ViewNearFarPlanes, ViewFrustumNearFarPlane)
    K_ATTRIBUTE_VALUE(bool, ShowGrid, ShowGrid)
    K_ATTRIBUTE_VALUE(bool, ShowAxis, ShowAzimut)
    K_ATTRIBUTE_VALUE(bool, ShowName, ShowName)
    K_ATTRIBUTE_VALUE(bool, ShowTimeCode, ShowTimeCode)
    void SetShowInfoOnMoving(bool show) { mShowInfoOnMoving = show; }
    bool GetShowInfoOnMoving() const { return mShowInfoOnMoving; }
    K_ATTRIBUTE_VALUE(bool, DisplaySafeArea, DisplaySafeArea)
    void SetDisplaySafeAreaOnRender(bool display) { mDisplaySafeAreaOnRender = display; }
    bool GetDisplaySafeAreaOnRender() const { return mDisplaySafeAreaOnRender; }
    K_ATTRIBUTE_VALUE(ECameraSafeAreaStyle, SafeAreaStyle, SafeAreaDisplayStyle)
    K_ATTRIBUTE_VALUE(bool, UseFrameColor, UseFrameColor)
    /// Without alpha, which is always 1.
    void SetFrameColor(const KOzaColor& color);
    KOzaColor GetFrameColor() const;
    void SetShowAudio(bool show) { mShowAudio = show; }
    bool GetShowAudio() const { return mShowAudio; }
    void SetAudioColor(const KOzaColor& color) { mAudioColor = color; }
    const KOzaColor& GetAudioColor() const { return mAudioColor; }

    // Rendering.

    void SetRenderOptionsUsageTime(ECameraRenderOptionsUsageTime time);
    ECameraRenderOptionsUsageTime GetRenderOptionsUsageTime() const;
    K_ATTRIBUTE_VALUE(bool, UseAntialiasing, UseAntialiasing)
    K_ATTRIBUTE_VALUE(double, AntialiasingIntensity, AntialiasingIntensity)
    void SetAntialiasingMethod(ECameraAntialiasingMethod method) { mAntialiasingMethod = method; }
    ECameraAntialiasingMethod GetAntialiasingMethod() const { return mAntialiasingMethod; }
    K_ATTRIBUTE_VALUE(int, NumberOfSamples, FrameSamplingCount)
    void SetSamplingType(ECameraSamplingType type) { mSamplingType = type; }
    ECameraSamplingType GetSamplingType() const { return mSamplingType; }
    K_ATTRIBUTE_VALUE(bool, UseAccumulationBuffer, UseAccumulationBuffer)
    K_ATTRIBUTE_VALUE(bool, UseDepthOfField, UseDepthOfField)
    K_ATTRIBUTE_VALUE(ECameraFocusDistanceSource, FocusDistanceSource, FocusSource)
    K_ATTRIBUTE_VALUE(double, SpecificDistance, FocusDistance)
    K_ATTRIBUTE_VALUE(double, FocusAngle, FocusAngle)

private:
    void CopyBackgroundTexture(const KOzaCamera& other);
    double GetProperty(const KOzaChannelRow& row) const;
    static double ClampFieldOfView(double angle);
    /// That of the film in the direction of the field of view, in millimetres.
    double GetLensAperture() const;

    KOzaVector4 mUpVector{0, 1, 0, 1};
    KOzaVector4 mInterestPosition{0, 0, 0, 1};
    KString mBackgroundMediaName;
    KString mBackgroundFileName;
    KString mBackgroundRelativeFileName;
    double mOrthoZoom = 1.0;
    bool mShowInfoOnMoving = true;
    bool mDisplaySafeAreaOnRender = false;
    bool mShowAudio = false;
    KOzaColor mAudioColor{0, 1, 0, 1};
    ECameraAntialiasingMethod mAntialiasingMethod{0};
    ECameraSamplingType mSamplingType{1};
};

} // namespace ozaplugins_200602
