#include "kobject/kobject.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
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

/// Asks the end with fewer connections.
bool IsConnected(KPlug& source, KPlug& destination) {
    return source.GetDstCount() < destination.GetSrcCount() ? source.IsConnectedDst(&destination)
                                                            : destination.IsConnectedSrc(&source);
}

} // namespace

void ReadConnectionSection(KOzaReadContext& context) {
    KOza& file = context.File;
    const KPlug* root = context.Scene.GetRootNode()->GetPropertyHandler();
    const KOza::ReadBlock connections{file, "Connections"};
    while (const KOza::ReadField field{file, "Connect"}) {
        // Connections between two properties have no meaning for a scene.
        const KString kind = file.FieldReadC();
        if (!connections || (kind != "OO" && kind != "PO" && kind != "OP"))
            continue;
        KPlug* source = ReadEnd(context, kind[0]);
        KPlug* destination = ReadEnd(context, kind[1]);
        if (!source || !destination || IsConnected(*source, *destination))
            continue;
        // Below another node, the root would leave its scene.
        if (source != root || !GetKOzaObjectOf<KOzaNode>(destination))
            destination->ConnectSrc(source);
    }
}

} // namespace ozaplugins_200602
