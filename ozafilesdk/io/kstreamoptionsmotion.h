#pragma once

#include "kbaselib/knamespaces.h"
#include "kobject/kplughandle.h"
#include "kobject/kstream.h"
#include "ozafilesdk/io/ktakeframes.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KStreamOptions;

enum EThreeStateOption : int {
    kOptionUnset = -1, ///< the format does not offer the option
    kOptionOff = 0,
    kOptionOn = 1,
};

/// What the files of all motion formats are read and written with: the take, its frames, and options of which
/// each format offers some. A scene written as an OZA file with these has its animation only.
class KStreamOptionsMotion : public KStreamOptions, public KTakeFrames {
    K_DECLARE_CLASS(KStreamOptionsMotion, KStreamOptions)
public:
    enum EOption : int {
        kTranslation = 0,
        kRotation = 1,
        kScaling = 2,
        kUnusedSegments = 3,
        kImportAsOpticalSegments = 4,
        kImportExactZeroAsOccluded = 5,
        kImportSetOccludedToLastValidPosition = 6,
        kImportActorPrefix = 7,
        kImportCreateReferenceNode = 8,
        kImportDummyNodes = 9,
        kImportLimits = 10,
        kExportGapsAsValidData = 11,
        kExportC3DRealFormat = 12,
        kExportFromGlobalPosition = 13,
        kExportRequireSingleRootNode = 14,
        kExportFrameRate = 15,
        kExportFrameRange = 16,
        kRenameDuplicateNames = 17,
        kOptionCount,
    };

    KStreamOptionsMotion() { Reset(); }
    /// The copy does not own the ASF scene.
    KStreamOptionsMotion& operator=(const KStreamOptionsMotion& other);

    /// Back to no take, the global time mode and no options. An ASF scene of its own goes.
    void Reset() override;
    void Destruct() override;

    /// The skeleton of an ASF file, for the AMC file that goes with it. With own, the options release it; the
    /// one they had before stays as it is.
    void SetASFScene(KObject* scene, bool own);
    KObject* GetASFScene() const { return mASFScene.Get(); }

    // An option that does not exist is unset and has no name, and setting it changes nothing.

    void SetOption(EOption option, EThreeStateOption value);
    EThreeStateOption GetOption(EOption option) const;
    static KString GetOptionName(EOption option);

private:
    ozaplugins_200602_KBaselib::HdlKObject mASFScene;
    bool mOwnASFScene = false;
    EThreeStateOption mOptions[kOptionCount];
};

/// New options, which the caller releases with Destroy.
KStreamOptionsMotion* KStreamOptionsMotionCreate();

} // namespace ozaplugins_200602
