#pragma once

#include "ozafilesdk/io/kstreamoptionsbase.h"
#include "ozafilesdk/io/ktakeframes.h"

namespace ozaplugins_200602 {

/// What a COLLADA document is read and written with: three options, and the frames that its animation spans.
/// The take name and the frames are of the options alone: Reset and assignment leave them.
class KStreamOptionsCollada : public KStreamOptionsBase, public KTakeFrames {
    K_DECLARE_CLASS(KStreamOptionsCollada, KStreamOptionsBase)
public:
    KStreamOptionsCollada() { Reset(); }
    KStreamOptionsCollada& operator=(const KStreamOptionsCollada& other);
    void Reset() override;

    using KTakeFrames::GetTakeName;
    using KTakeFrames::SetTakeName;
};

/// New options, which the caller releases with Destroy.
KStreamOptionsCollada* KStreamOptionsColladaCreate();

} // namespace ozaplugins_200602
