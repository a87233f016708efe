#pragma once

#include "ozafilesdk/io/kstreamoptionsbase.h"

namespace ozaplugins_200602 {

/// What an OBJ file is read and written with.
class KStreamOptionsObj : public KStreamOptionsBase {
    K_DECLARE_CLASS(KStreamOptionsObj, KStreamOptionsBase)
public:
    KStreamOptionsObj() { Reset(); }
    void Reset() override;
};

/// New options, which the caller releases with Destroy.
KStreamOptionsObj* KStreamOptionsObjCreate();

} // namespace ozaplugins_200602
