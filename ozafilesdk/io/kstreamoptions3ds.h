#pragma once

#include "ozafilesdk/io/kstreamoptionsbase.h"

namespace ozaplugins_200602 {

/// What a 3DS file is read and written with.
class KStreamOptions3ds : public KStreamOptionsBase {
    K_DECLARE_CLASS(KStreamOptions3ds, KStreamOptionsBase)
public:
    KStreamOptions3ds() { Reset(); }
    /// Copies the table and the counts.
    KStreamOptions3ds& operator=(const KStreamOptions3ds& other);

    void Reset() override;
    bool HandleTakes() const override { return true; }

    /// What a file has of three kinds of content. There is 0 of any other kind.
    enum EContentCount : int { kContentCountCount = 3 };
    void SetContentCount(EContentCount content, int count);
    int GetContentCount(EContentCount content) const;

private:
    int mContentCounts[kContentCountCount];
};

/// New options, which the caller releases with Destroy.
KStreamOptions3ds* KStreamOptions3dsCreate();

} // namespace ozaplugins_200602
