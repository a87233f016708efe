/*
 * Counts the connections of a media object as they come and go, and finds properties whose channel
 * name would collide with a fixed channel.
 */
#include "ozafilesdk/media/kozamediahandler.h"

#include "ozafilesdk/nodes/kozaentity.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KOzaMediaHandler::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                                  KPlug* other, kConnectionType type, KPlug* extra) {
    if (plug == this && (action == kPlugConnectDstAfter || action == kPlugDisconnectDstAfter)) {
        KOzaEntity::CountConnection(mOwner, other, action == kPlugConnectDstAfter);
        // The cast relies on this test: a destination without an SDK object is passed to
        // CountConnection but not to ConnectedTo.
        if (action == kPlugConnectDstAfter && GetKOzaObjectOf(other))
            ConnectedTo(static_cast<KOzaPropertyHandler&>(*other));
    }
    return KOzaAnimatedHandler::PlugNotify(callstack, action, plug, index, other, type, extra);
}

bool IsChannelOfOther(std::span<const KOzaChannelRow> channels, const char* propertyName) {
    const KString name = GetEffectivePropertyName(propertyName);
    for (const KOzaChannelRow& channel : channels) {
        // The channel is matched without regard to case, the property by its exact spelling. With
        // the effective name "diffuse", a property "diffuse" collides with the row "Diffuse",
        // whereas "Diffuse" is the row's own.
        if (kCompareNoCase(channel.Name, name) == 0)
            return std::strcmp(channel.PropertyName ? channel.PropertyName : channel.Name, propertyName) != 0;
    }
    return false;
}

} // namespace ozaplugins_200602
