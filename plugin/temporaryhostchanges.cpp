/*
 * Keeps an undo stack of what it does to the host's scene. Free and SetValue push an entry for the
 * compound right above a plug, if there is one, and then one for the plug itself. An entry holds
 * the locks and the connection that were removed, and the plug's own entry also its number.
 * Entries are put back from the end, so a plug is restored while its compound is still free. One
 * that can't be put back is reported and dropped, so that the rest still get their turn.
 */
#include "plugin/temporaryhostchanges.h"

#include "host/api/mglobal.h"

namespace {

/// The scene is the user's: a call on which its state depends is made again when the host refuses.
template <typename Call> bool Insist(Call call) {
    constexpr int kAttempts = 3;
    for (int attempt = 0; attempt < kAttempts; ++attempt)
        if (call())
            return true;
    return false;
}

// The status decides whether the host is asked again; after the last refusal the caller gets
// whatever came along with the error.
template <typename Answer> Answer Ask(const MPlug& plug, Answer (MPlug::*question)(MStatus*) const) {
    Answer answer{};
    Insist([&] {
        MStatus status;
        answer = (plug.*question)(&status);
        return !status.error();
    });
    return answer;
}

using Modification = MStatus (MDGModifier::*)(const MPlug&, const MPlug&);

bool Modify(Modification modification, const MPlug& source, const MPlug& destination) {
    MDGModifier modifier;
    return (modifier.*modification)(source, destination) && modifier.doIt();
}

bool SetLocked(MPlug plug, bool locked) {
    return Insist([&] { return bool(plug.setLocked(locked)); });
}

bool Lock(const MPlugArray& plugs) {
    bool isDone = true;
    for (const MPlug& plug : plugs)
        isDone &= SetLocked(plug, true);
    return isDone;
}

/// The plug and the compounds above it, as far as they are locked themselves.
MPlugArray Unlock(const MPlug& plug) {
    MPlugArray chain;
    for (MPlug each = plug; !each.isNull(); each = Ask(each, &MPlug::parent))
        chain.append(each);

    // A locked compound locks its children: from the top, each tells of itself alone.
    MPlugArray locked;
    for (unsigned i = chain.length(); i-- > 0;)
        if (Ask(chain[i], &MPlug::isLocked)) {
            SetLocked(chain[i], false);
            locked.append(chain[i]);
        }
    return locked;
}

bool Connect(const MPlug& source, const MPlug& destination) {
    const MPlugArray locked = Unlock(destination);
    const bool isConnected = Insist([&] { return Modify(&MDGModifier::connect, source, destination); });
    // Lock stands first, so that the locks return even when connecting failed.
    return Lock(locked) && isConnected;
}

/// Connects a plug again. What the source feeds behind it is connected anew, so that the order stays.
bool Reconnect(const MPlug& source, const MPlug& plug, const MPlugArray& fed) {
    // With a, b, c and d fed and b as the plug, a stays untouched, b is connected, and c and d are
    // taken off and connected again, which puts them behind b as before.
    bool isDone = true;
    bool isBehind = false;
    for (const MPlug& each : fed) {
        if (isBehind)
            Insist([&] { return Modify(&MDGModifier::disconnect, source, each); });
        isBehind = isBehind || each == plug;
        if (isBehind)
            isDone &= Connect(source, each);
    }
    return isDone;
}

} // namespace

bool TemporaryHostChanges::SetValue(const MPlug& plug, double value) {
    double present;
    if (plug.getValue(present).error())
        return false;
    if (present == value)
        return true;
    if (!Free(plug))
        return false;
    // Free leaves the plug's own entry last, above that of its compound, so this is the plug just
    // freed.
    if (mChanges.back().Plug.setValue(value))
        return true;
    PutBackLast();
    return false;
}

bool TemporaryHostChanges::Free(const MPlug& plug) {
    double present;
    if (plug.getValue(present).error())
        return false;
    // What drives a compound drives its children.
    const MPlug compound = Ask(plug, &MPlug::parent);
    if (!compound.isNull() && !Take(compound))
        return false;
    if (Take(plug)) {
        mChanges.back().Value = present;
        return true;
    }
    // Take has already dropped the plug's entry when it fails, so the last one is the compound's.
    if (!compound.isNull())
        PutBackLast();
    return false;
}

bool TemporaryHostChanges::Take(const MPlug& plug) {
    // What was done so far is noted at each step, and taken back when one fails.
    Change& change = mChanges.emplace_back();
    change.Plug = plug;
    if (Release(change))
        return true;
    PutBackLast();
    return false;
}

bool TemporaryHostChanges::Release(Change& change) {
    change.Locked = Unlock(change.Plug);

    MStatus status;
    MPlugArray sources;
    // No connection and a failed call both answer false here; the status tells them apart.
    if (!change.Plug.connectedTo(sources, true, false, &status))
        return !status.error();
    MPlugArray fed;
    sources[0].connectedTo(fed, false, true, &status);
    if (status.error() || !Modify(&MDGModifier::disconnect, sources[0], change.Plug))
        return false;
    // Set only once the connection is gone, since PutBack takes a source as the sign that there is
    // one to restore. The fed plugs were read before that and so still include this one.
    change.Source = sources[0];
    change.Fed = fed;
    return true;
}

void TemporaryHostChanges::DeleteLater(const MObject& node) { mChanges.emplace_back().Node = node; }

bool TemporaryHostChanges::PutBack(Change& change) {
    if (!change.Node.isNull())
        return Insist([&] { return bool(MGlobal::deleteNode(change.Node)); });

    // The number goes in before the source and the locks return, as a driven or locked plug would
    // refuse it.
    bool isDone = !change.Value || Insist([&] { return bool(change.Plug.setValue(*change.Value)); });
    if (!change.Source.isNull())
        isDone &= Reconnect(change.Source, change.Plug, change.Fed);
    return Lock(change.Locked) && isDone;
}

void TemporaryHostChanges::PutBackLast() {
    Change& change = mChanges.back();
    if (!PutBack(change)) {
        const MString name =
            change.Node.isNull() ? change.Plug.name() : MFnDependencyNode(change.Node).name();
        MStatus(MStatus::kFailure, "can't be put back").perror(name);
    }
    mChanges.pop_back();
}

void TemporaryHostChanges::PutBack() {
    while (!mChanges.empty())
        PutBackLast();
}
