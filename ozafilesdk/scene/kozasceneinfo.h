#pragma once

#include "kbaselib/kstring.h"
#include "ozafilesdk/media/kozathumbnail.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602 {

/// Who made a scene, and what it shows. The manager makes and destroys it.
class KOzaSceneInfo : public KOzaManaged {
public:
    void Clear() { *this = KOzaSceneInfo(); }

    KString mTitle;
    KString mSubject;
    KString mAuthor;
    KString mKeywords;
    KString mRevision;
    KString mComment;

    /// The manager owns the thumbnail; copies of the scene info share it.
    KOzaThumbnail* GetSceneThumbnail() const { return mThumbnail; }
    void SetSceneThumbnail(KOzaThumbnail* thumbnail) { mThumbnail = thumbnail; }

private:
    KOzaReference<KOzaThumbnail> mThumbnail;
};

} // namespace ozaplugins_200602
