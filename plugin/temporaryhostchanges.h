#pragma once

#include "host/api/mplug.h"
#include "kbaselib/ksdkvector.h"

#include <optional>

/// What a transfer changes in the user's scene for the time being: an export to read it, an import to bind
/// skins. All of it is put back when this object ends, last change first, also when a call of the host fails
/// on the way.
///
///     TemporaryHostChanges changes;
///     changes.SetValue(MFnDependencyNode(blendShape).findPlug("envelope"), 0);
///     ... // the mesh shows its points without the blend shape
class TemporaryHostChanges {
public:
    TemporaryHostChanges() = default;
    ~TemporaryHostChanges() { PutBack(); }
    TemporaryHostChanges(const TemporaryHostChanges&) = delete;
    TemporaryHostChanges& operator=(const TemporaryHostChanges&) = delete;

    /// Gives a plug a number; one that is locked, or that something drives, is freed meanwhile. False, and no
    /// change, when the host refuses.
    bool SetValue(const MPlug& plug, double value);
    /// Takes off what drives or locks the plug of a number, which then keeps its present value until anybody
    /// gives it another. That, too, is put back.
    bool Free(const MPlug& plug);
    /// A node that was made for the export alone is to go.
    void DeleteLater(const MObject& node);

    void PutBack();

private:
    /// A node to delete, or else a plug and how it was.
    struct Change {
        MObject Node;
        MPlug Plug;
        std::optional<double> Value;
        /// What drove the plug, and all that it fed, in their order.
        MPlug Source;
        MPlugArray Fed;
        MPlugArray Locked;
    };

    /// Notes the plug's change and releases it.
    bool Take(const MPlug& plug);
    static bool Release(Change& change);
    static bool PutBack(Change& change);
    void PutBackLast();

    ozaplugins_200602::KSdkVector<Change> mChanges;
};
