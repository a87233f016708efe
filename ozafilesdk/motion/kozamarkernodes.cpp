/*
 * Builds the nodes for a marker file: a reference node, and below it a node for each marker with
 * its attribute and its take. The reference gets no parent here.
 */
#include "ozafilesdk/motion/kozamarkernodes.h"

#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaopticalreference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

KOzaNode* CreateMarkerReference(KOzaSdkManager& manager, const KString& format,
                                const KStreamOptionsMotion& options) {
    const bool isOptical = options.GetOption(KStreamOptionsMotion::kImportAsOpticalSegments) == kOptionOn;
    KOzaNode* reference = manager.CreateKOzaNode(format + (isOptical ? ":optical" : ":reference"));
    // Both kinds of reference carry the same attribute; the option changes nothing but the name.
    reference->SetNodeAttribute(manager.CreateKOzaOpticalReference());
    return reference;
}

KOzaNode* CreateMarker(KOzaSdkManager& manager, KOzaNode* reference, const char* name, const char* takeName) {
    // Without it, what stands before a "::" in the name would be taken for the prefix.
    KOzaNode* node = manager.CreateKOzaNode(KString("Model::") + name);
    KOzaMarker* marker = manager.CreateKOzaMarker();
    marker->SetType(KOzaMarker::eOptical);
    node->SetNodeAttribute(marker);
    // The take is created first, so that there is one of this name to make current.
    node->CreateTakeNode(takeName);
    node->SetCurrentTakeNode(takeName);
    reference->AddChild(node);
    return node;
}

} // namespace ozaplugins_200602
