#pragma once

#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"
#include "ozafilesdk/media/kozathumbnail.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602 {

/// What a file tells of a take apart from its animation, and how the take is to be imported.
///
/// A plain value. KOzaScene::SetTakeInfo keeps a copy.
class KOzaTakeInfo {
public:
    K_SDK_ALLOCATED

    /// The take's name in the file, and the one it gets in the scene.
    KString mName;
    KString mImportName;
    KString mDescription;
    /// The animation of takes that are not selected is not imported.
    bool mSelect = true;

    /// From 0 to 0 means that there is none: writers then take that of the animation.
    KTimeSpan mLocalTimeSpan;
    KTimeSpan mReferenceTimeSpan;

    /// An import shifts the animation by the offset, or so that it starts there.
    enum EImportOffsetType : int { eAbsolute = 0, eRelative = 1 };
    KTime mImportOffset;
    EImportOffsetType mImportOffsetType = eRelative;

    /// The manager owns the thumbnail; copies of the take info share it.
    KOzaThumbnail* GetTakeThumbnail() const { return mThumbnail; }
    void SetTakeThumbnail(KOzaThumbnail* thumbnail) { mThumbnail = thumbnail; }

private:
    KOzaReference<KOzaThumbnail> mThumbnail;
};

} // namespace ozaplugins_200602
