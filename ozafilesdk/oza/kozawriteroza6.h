#pragma once

#include "ozafilesdk/oza/kozanativewriter.h"

namespace ozaplugins_200602 {

/// Writes OZA files of version 6: a list of definitions, all objects, and what connects them.
class KOzaWriterOza6 : public KOzaNativeWriter {
public:
    KOzaWriterOza6(KOzaSdkManager& manager, KOzaIO& frontEnd);

    /// Fills the plugs of control rigs, and gives objects names that the readers of the export version can
    /// tell apart. They keep them.
    bool PreprocessScene(KOzaScene& scene) override;
    bool PostprocessScene(KOzaScene&) override { return false; }

protected:
    void ConvertScene(KOzaScene& scene) override;
    bool WriteSections(KOzaWriteContext& context) override;
};

} // namespace ozaplugins_200602
