/*
 * Links objects to the names the file uses for them. Register files an object's property handler
 * under a name, and FetchHandler gets it back as a plug when connections are made. An object
 * without a handler is not filed, so its name yields null later.
 */
#include "ozafilesdk/oza/kozareadcontext.h"

#include "kobject/kinterface.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

void KOzaReadContext::Register(KOzaObject& object) { Register(object.GetName(), object); }

void KOzaReadContext::Register(const char* name, KOzaObject& object) {
    if (KOzaPropertyHandler* handler = object.GetPropertyHandler())
        File.ObjectRegister(name, handler);
}

KPlug* KOzaReadContext::FetchHandler(const char* name) const {
    IKObject* object = File.ObjectFetch(name);
    return object ? static_cast<KPlug*>(IQUERYFNC(object, kInterfaceKPlug)) : nullptr;
}

void KOzaReadContext::ReadProperties(KOzaObject& object) {
    KArrayTemplate<KProperty*> properties;
    object.FillPropertyList(&properties);
    File.FieldReadPropertiesList(properties, object.GetPropertyHandler());
}

KOzaNodeNames::KOzaNodeNames(KOzaNode& root) {
    KOzaNodeWalk walk(&root);
    // The walk starts with the root itself, which is dropped here because only the nodes below it
    // count.
    walk.NextNode();
    while (KOzaNode* node = walk.NextNode())
        Add(*node);
}

void KOzaNodeNames::Add(KOzaNode& node) { mNodes.Add(node.GetName(), &node, node.GetPropertyHandler()); }

} // namespace ozaplugins_200602
