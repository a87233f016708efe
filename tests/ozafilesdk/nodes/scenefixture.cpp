/*
 * Gives each SwatchProperties handler its three properties when it is constructed: the integer
 * Grade, and the animated Tint and Gloss with their starting values.
 */
#include "scenefixture.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(SwatchProperties, KOzaAnimatedHandler)

SwatchProperties::SwatchProperties(KOzaTakeNodeContainer& owner) : KOzaAnimatedHandler(owner) {
    static constexpr KPropertyRow rows[] = {
        K_PROPERTY(SwatchProperties, Grade),
        K_ANIMATED_PROPERTY("Tint", "Color").Initially(0.5, 0.25, 0.75),
        K_ANIMATED_PROPERTY("Gloss", "Real").Initially(6.4),
    };
    DeclareProperties(*this, rows);
}

} // namespace ozaplugins_200602
