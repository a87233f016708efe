/*
 * Gives the tests of attributes a node that has further takes and, if wanted, carries the
 * attribute under test.
 */
#pragma once

#include "../nodes/scenefixture.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaopticalreference.h"
#include "ozafilesdk/attributes/kozaskeleton.h"

namespace ozaplugins_200602 {

/// Attributes, and nodes with the takes "Default", "Walk" and "Run".
class AttributeTest : public SceneTest {
protected:
    KOzaNode* CreateAnimatedNode(KOzaNodeAttribute* attribute = nullptr) {
        KOzaNode* node = CreateNode("Node");
        node->CreateTakeNode("Walk");
        node->CreateTakeNode("Run");
        // The takes exist before the attribute is set, so it meets a node that has them already.
        // Without an attribute, the node stays bare.
        if (attribute)
            node->SetNodeAttribute(attribute);
        return node;
    }
};

} // namespace ozaplugins_200602
