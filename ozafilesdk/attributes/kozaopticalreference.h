#pragma once

#include "ozafilesdk/nodes/kozanodeattribute.h"

namespace ozaplugins_200602 {

/// Makes a node the reference of the optical markers below it. It has no data of its own.
class KOzaOpticalReference : public KOzaNodeAttribute {
public:
    explicit KOzaOpticalReference(KOzaSdkManager& manager) : KOzaNodeAttribute(manager) {}
    K_DECLARE_NODE_ATTRIBUTE(KOzaOpticalReference, eOpticalReference)

    KString GetTypeName() override { return "Optical"; }
    KStringList GetTypeFlags() override { return {"Marker"}; }
};

} // namespace ozaplugins_200602
