#pragma once

#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

/// The root of the scene objects.
class KOzaPlug : public KOzaManaged {
public:
    virtual void Construct() {}
    /// Called by the manager before it deletes a node, material, texture or video: cuts the connections of
    /// the object's property handler.
    virtual void Destruct() {}
};

} // namespace ozaplugins_200602
