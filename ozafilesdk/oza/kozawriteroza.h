#pragma once

#include "ozafilesdk/oza/kozanativewriter.h"

namespace ozaplugins_200602 {

/// Writes OZA files of version 5, for applications that know no later one: each kind of object has a section
/// of its own, and names tell what belongs together.
class KOzaWriterOza : public KOzaNativeWriter {
public:
    KOzaWriterOza(KOzaSdkManager& manager, KOzaIO& frontEnd);

    /// Version 5 knows no pivots: the animation is converted, and the nodes stand without them. Names as in
    /// the other writer.
    bool PreprocessScene(KOzaScene& scene) override;
    bool PostprocessScene(KOzaScene& scene) override;

protected:
    void ConvertScene(KOzaScene& scene) override;
    bool WriteSections(KOzaWriteContext& context) override;
};

} // namespace ozaplugins_200602
