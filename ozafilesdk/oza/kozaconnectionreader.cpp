#include "kobject/kobject.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconnectionblocks.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The next end of a connection: an object, or with that letter a property of one.
KPlug* ReadEnd(KOzaReadContext& context, char kind) {
    KOza& file = context.File;
    KPlug* plug = context.FetchHandler(KString(file.FieldReadC()));
    if (plug && !plug->Is(KObject::ClassId))
        plug = nullptr;
    if (kind != 'P')
        return plug;
    const KString propertyName = file.FieldReadC();
    return plug ? static_cast<KObject*>(plug)->FindPropertyByName(propertyName) : nullptr;
}

/// A root that came below another node would leave its scene.
bool IsRootBelowNode(const KOzaReadContext& context, KPlug* source, KPlug* destination) {
    return GetKOzaObjectOf<KOzaNode>(source) == context.Scene.GetRootNode() &&
           GetKOzaObjectOf<KOzaNode>(destination);
}

/// Asks the end with fewer connections.
bool IsConnected(KPlug& source, KPlug& destination) {
    return source.GetDstCount() < destination.GetSrcCount() ? source.IsConnectedDst(&destination)
                                                            : destination.IsConnectedSrc(&source);
}

} // namespace

void ReadConnectionSection(KOzaReadContext& context) {
    KOza& file = context.File;
    const KOza::ReadBlock connections{file, "Connections"};
    while (const KOza::ReadField field{file, "Connect"}) {
        // Connections between two properties have no meaning for a scene.
        const KString kind = file.FieldReadC();
        if (!connections || (kind != "OO" && kind != "PO" && kind != "OP"))
            continue;
        KPlug* source = ReadEnd(context, kind[0]);
        KPlug* destination = ReadEnd(context, kind[1]);
        if (source && destination && !IsRootBelowNode(context, source, destination) &&
            !IsConnected(*source, *destination))
            destination->ConnectSrc(source);
    }
    // Files may connect a control rig to its character before its nodes.
    FillControlSets(context.Scene);
}

} // namespace ozaplugins_200602
