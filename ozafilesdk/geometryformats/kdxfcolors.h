#pragma once

#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

// The palette of DXF files, which name colours by numbers from 1 to 255. 1 to 7 are the pure colours and
// white, 8 and 9 greys, 10 to 249 24 hues with ten shades each, and 250 to 255 greys again.

/// Sets red, green and blue. Another number changes nothing.
void TranslateColor(int index, KOzaColor& color);

/// The number of the colour, or of one like it. It also leads back from colours that materials have kept,
/// with the digits of a float.
int GetACIFromOZAColor(const KOzaColor& color);

} // namespace ozaplugins_200602
