/*
 * Ties the words for nurb forms and patch types in a file to the values of the SDK, as rows to
 * search and as tables built on them, and sets the limit for weights.
 */
#pragma once

#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/oza/kozatexttable.h"

namespace ozaplugins_200602 {

inline constexpr KOzaTextRow kNurbFormRows[] = {
    {"Periodic", KOzaNurb::ePeriodic}, {"Closed", KOzaNurb::eClosed}, {"Open", KOzaNurb::eOpen}};
// Refers to the rows above, so a new form is added there alone.
inline constexpr KOzaTextTable kNurbForms(kNurbFormRows);

inline constexpr KOzaTextRow kPatchTypeRows[] = {{"Bezier", KOzaPatch::eBezier},
                                                 {"BezierQuadric", KOzaPatch::eBezierQuadric},
                                                 {"Cardinal", KOzaPatch::eCardinal},
                                                 {"BSpline", KOzaPatch::eBSpline},
                                                 {"Linear", KOzaPatch::eLinear}};
inline constexpr KOzaTextTable kPatchTypes(kPatchTypeRows);

/// Lower weights are no weights.
inline constexpr double kLeastNurbWeight = 0.00001;

} // namespace ozaplugins_200602
