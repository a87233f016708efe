#pragma once

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// What an evaluation of objects and properties is about. Values of objects that differ from evaluation to
/// evaluation are kept under its identifier.
struct KEvaluateInfo {
    std::int32_t EvaluationId = 0;
    /// The state block of the running evaluation, and the one that it starts from.
    std::int32_t CurrentState = 0;
    std::int32_t ReferenceState = 0;

    // Nothing here reads the rest. It travels along for those who evaluate, and only its initial values are
    // fixed; the names count the fields.
    std::int32_t Reserved4To17[14] = {};
    std::int32_t Reserved18 = -1;
    std::int32_t Reserved19 = 0;
    std::int32_t Reserved20To21[2] = {1, 1};
    std::int32_t Reserved22To25[4] = {};
    bool Reserved26 = false;
    std::int32_t Reserved27 = 255;
    std::int32_t Reserved28 = 0;
    bool Reserved29To31[3] = {};
    std::int32_t Reserved32To33[2] = {};
};

/// The context that displays evaluate in, used when a caller gives none.
extern KEvaluateInfo GlobalDisplayEvaluateInfo;
void SetDisplayEvaluateInfo(const KEvaluateInfo* info);
bool IsDisplayEvaluateInfoInitialised();

} // namespace ozaplugins_200602_KBaselib
