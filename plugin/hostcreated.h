#pragma once

#include "kbaselib/kalloc.h"

/// The base of what the host makes by a registered creator and deletes when it is done: a command, say, which
/// lives for one call. Its memory comes from the hooks.
///
///     class CommandHello : public HostCreated<CommandHello, MPxCommand> { ... };
///
/// A command's row in GetCommands() has it registered when the plug-in is loaded and deregistered when it goes.
template <typename Class, typename HostClass> class HostCreated : public HostClass {
public:
    K_SDK_ALLOCATED
    using HostClass::HostClass;

    static void* creator() { return new Class; }
};
