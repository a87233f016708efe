#include "host/api/munits.h"
#include "host/call.h"
#include "host/record.h"

namespace tavo {

/// "MFnMesh::setPoints" out of the compiler's "MStatus MFnMesh::setPoints(const MPointArray&, ...)".
static std::string_view GetOperation(std::string_view function) {
    function = function.substr(0, function.find('('));
    return function.substr(function.find_last_of(" *&") + 1);
}

OneCall* OneCall::sCurrent = nullptr;

OneCall::OneCall(std::source_location caller) : mFunction(caller.function_name()) {
    if (!sCurrent)
        sCurrent = this;
}

OneCall::~OneCall() {
    if (sCurrent == this)
        sCurrent = nullptr;
}

bool OneCall::TakeTurn(std::string_view operation) {
    if (!sCurrent)
        return true;
    const bool isTurn = !sCurrent->mIsAsked && GetOperation(sCurrent->mFunction) == operation;
    sCurrent->mIsAsked = sCurrent->mIsAsked || isTurn;
    return isTurn;
}

bool Allow(bool isPossible, MStatus* status, MStatus::MStatusCode otherwise, std::source_location caller) {
    bool isToFail = false;
    if (HasFailures()) {
        const std::string_view operation = GetOperation(caller.function_name());
        isToFail = OneCall::TakeTurn(operation) && IsToFail(operation);
    }
    if (status)
        *status = isToFail ? MStatus::kFailure : isPossible ? MStatus::kSuccess : otherwise;
    return isPossible && !isToFail;
}

} // namespace tavo

bool MObject::hasFn(MFn::Type type) const { return mObject && tavo::IsKindOf(mObject->GetKind(), type); }

MFn::Type MObject::apiType() const { return mObject ? MFn::Type(mObject->GetKind()) : MFn::kNone; }

double MTime::as(Unit unit) const {
    const auto getSeconds = [](Unit unit) {
        switch (unit) {
        case kHours:
            return 3600.0;
        case kMinutes:
            return 60.0;
        case kMilliseconds:
            return 1 / 1000.0;
        case k15FPS:
            return 1 / 15.0;
        case k24FPS:
            return 1 / 24.0;
        case k25FPS:
            return 1 / 25.0;
        case k30FPS:
            return 1 / 30.0;
        case k48FPS:
            return 1 / 48.0;
        case k50FPS:
            return 1 / 50.0;
        case k60FPS:
            return 1 / 60.0;
        case k100FPS:
            return 1 / 100.0;
        case k120FPS:
            return 1 / 120.0;
        default:
            return 1.0;
        }
    };
    return unit == mUnit ? mValue : mValue * getSeconds(mUnit) / getSeconds(unit);
}

MTime::Unit MTime::uiUnit() { return Unit(tavo::GetScene().units.time); }

void MTime::setUIUnit(Unit unit) { tavo::GetScene().units.time = unit; }

double MDistance::as(Unit unit) const {
    const double centimetres[] = {1, 2.54, 30.48, 91.44, 160934.4, 0.1, 1, 100000, 100};
    return unit == mUnit ? mValue : mValue * centimetres[mUnit] / centimetres[unit];
}

MDistance::Unit MDistance::uiUnit() { return Unit(tavo::GetScene().units.distance); }

void MDistance::setUIUnit(Unit unit) { tavo::GetScene().units.distance = unit; }

double MAngle::as(Unit unit) const {
    if (unit == mUnit)
        return mValue;
    return unit == kDegrees ? mValue * 57.29577951308232 : mValue * 0.017453292519943295;
}

MAngle::Unit MAngle::uiUnit() { return Unit(tavo::GetScene().units.angle); }

void MAngle::setUIUnit(Unit unit) { tavo::GetScene().units.angle = unit; }
