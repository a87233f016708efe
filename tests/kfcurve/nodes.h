#pragma once

#include "kfcurve/kfcurvenode.h"
#include "kobject/kdatatype.h"
#include "tests/kfcurve/curves.h"

#include <initializer_list>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using KFCurveNodeOwner = std::unique_ptr<KFCurveNode>;

/// The node of a property with these members, which have curves with these default values.
inline KFCurveNode* CreateNode(const char* name, KDataType* type, std::initializer_list<float> values) {
    KFCurveNode* node = FCurveNodeCreateFromDataType(type, name);
    node->CreateFCurve();
    int index = 0;
    for (const float value : values) {
        KFCurveNode* member = node->GetCount() > 0 ? node->Get(index++) : node;
        member->FCurveGet()->SetValue(value);
    }
    return node;
}

} // namespace ozaplugins_200602_KFCurve
