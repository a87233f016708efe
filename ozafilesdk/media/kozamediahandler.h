#pragma once

#include "kobject/kpropertytable.h"
#include "ozafilesdk/nodes/kozachannels.h"

namespace ozaplugins_200602 {

/// The property handler of a material, texture or clip. Each of its connections to another object counts as a
/// use in the scene of that object, as long as it lasts.
class KOzaMediaHandler : public KOzaAnimatedHandler {
public:
    using KOzaAnimatedHandler::KOzaAnimatedHandler;

    bool PlugNotify(ozaplugins_200602_KBaselib::KPlugCallstack* callstack,
                    ozaplugins_200602_KBaselib::kPlugAction action, KPlug* plug, int index, KPlug* other,
                    ozaplugins_200602_KBaselib::kConnectionType type, KPlug* extra) override;

protected:
    /// The object has become a source of another one.
    virtual void ConnectedTo(KOzaPropertyHandler&) {}
};

/// Whether one of these channels has the name that the channel of a property would get, without being the
/// property's own.
bool IsChannelOfOther(std::span<const KOzaChannelRow> channels, const char* propertyName);

} // namespace ozaplugins_200602
