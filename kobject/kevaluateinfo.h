#pragma once

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// What an evaluation of objects and properties is about. Values of objects that differ from evaluation to
/// evaluation are kept under its identifier; the rest travels with it for the classes that evaluate.
struct KEvaluateInfo {
    std::int32_t EvaluationId = 0;
    /// The state block of the running evaluation, and the one that it starts from.
    std::int32_t CurrentState = 0;
    std::int32_t ReferenceState = 0;

    std::int32_t Context[14] = {};
    std::int32_t Selected = -1;
    std::int32_t Pass = 0;
    std::int32_t Scale[2] = {1, 1};
    std::int32_t Range[4] = {};
    bool Interactive = false;
    std::int32_t Mask = 255;
    std::int32_t Detail = 0;
    bool Options[3] = {};
    std::int32_t Result[2] = {};
};

/// The context that displays evaluate in, used when a caller gives none.
extern KEvaluateInfo GlobalDisplayEvaluateInfo;
void SetDisplayEvaluateInfo(const KEvaluateInfo* info);
bool IsDisplayEvaluateInfoInitialised();

} // namespace ozaplugins_200602_KBaselib
