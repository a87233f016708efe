/*
 * Gives plugin code its access to the running scene: script commands, selection, sets, playback
 * times and queued graph changes. A command's answer arrives as a list of strings, which a small
 * reader turns into the caller's result type, and script errors come back as a status. Calls that
 * change the scene ask Allow first and leave it untouched when refused. Connecting, disconnecting,
 * renaming and reparenting are only checked and queued at first; they take effect when doIt runs
 * the queue in order. Creating a DAG node is the exception and happens at once.
 */
#include "host/api/mglobal.h"

#include "host/call.h"
#include "host/nodetypes.h"
#include "host/record.h"
#include "host/script.h"
#include "host/sets.h"

using namespace tavo;

namespace {

/// Runs a command and hands its answer to the reader, which may throw as the command itself.
template <typename Read>
MStatus Run(const MString& command, Read read,
            std::source_location caller = std::source_location::current()) {
    MStatus status;
    // The default argument is evaluated where Run is called, so Allow receives the location in the
    // executeCommand overload and not one in this helper.
    if (!Allow(true, &status, MStatus::kFailure, caller))
        return status;
    try {
        // The reader runs inside the try block, so a ScriptError thrown while converting the
        // answer becomes a status just like one from the command. Other exceptions pass through to
        // the caller.
        read(Script::Get().Run(command.asChar()));
    } catch (const ScriptError& error) {
        Print(std::string("error: ") + error.what());
        return {MStatus::MStatusCode(error.GetCode()), error.what()};
    }
    return status;
}

// Takes the first item and ignores later ones. The reference points into the answer, so use it
// while that answer lives. Call it from a reader, where Run catches the error.
const std::string& GetOnly(const Answer& answer) {
    if (answer.empty())
        throw ScriptError("the command has no result");
    return answer.front();
}

} // namespace

MStatus MGlobal::executeCommand(const MString& command, bool, bool) {
    return Run(command, [](const Answer&) {});
}

// The assignment comes last, so when the command fails or has no result, the caller's number keeps
// its old value.
MStatus MGlobal::executeCommand(const MString& command, int& result, bool, bool) {
    return Run(command, [&](const Answer& answer) { result = ReadInteger(GetOnly(answer)); });
}

MStatus MGlobal::executeCommand(const MString& command, double& result, bool, bool) {
    return Run(command, [&](const Answer& answer) { result = ReadNumber(GetOnly(answer)); });
}

// A command without a result succeeds here, unlike in the numeric overloads, which go through
// GetOnly.
MStatus MGlobal::executeCommand(const MString& command, MString& result, bool, bool) {
    return Run(command, [&](const Answer& answer) { result = answer.empty() ? "" : answer.front(); });
}

MStatus MGlobal::executeCommand(const MString& command, MStringArray& result, bool, bool) {
    return Run(command, [&](const Answer& answer) {
        result.clear();
        for (const std::string& item : answer)
            result.append(item);
    });
}

// The array is cleared only once the command has succeeded. If an item then fails to convert, the
// items before it stay in the array although the status reports an error.
MStatus MGlobal::executeCommand(const MString& command, MIntArray& result, bool, bool) {
    return Run(command, [&](const Answer& answer) {
        result.clear();
        for (const std::string& item : answer)
            result.append(ReadInteger(item));
    });
}

MStatus MGlobal::executeCommand(const MString& command, MDoubleArray& result, bool, bool) {
    return Run(command, [&](const Answer& answer) {
        result.clear();
        for (const std::string& item : answer)
            result.append(ReadNumber(item));
    });
}

MStatus MGlobal::getActiveSelectionList(MSelectionList& list) {
    MStatus status;
    // Cleared before the check, so a refused call hands back an empty list and no stale one.
    list.clear();
    if (Allow(true, &status))
        list = MSelectionList(GetScene().selection);
    return status;
}

MStatus MGlobal::setActiveSelectionList(const MSelectionList& list) {
    MStatus status;
    if (!Allow(true, &status))
        return status;
    // Replaces the whole selection. The list may be older than the scene's present state, so items
    // whose node has been deleted since are left out.
    GetScene().selection.clear();
    for (const Item& item : list.get())
        if (item.node->IsAlive())
            GetScene().selection.Add(item);
    return status;
}

// Finds the sets that share something with the listed items. Knowing the node is not enough, as a
// set may hold just some of its components: with faces 0 to 3 listed, a set holding faces 3 to 6
// is reported, one holding faces 4 to 6 is not.
MStatus MGlobal::getAssociatedSets(const MSelectionList& list, MObjectArray& sets) {
    MStatus status;
    sets.clear();
    if (!Allow(true, &status))
        return status;
    // A set reached through several items is kept once, and ByAge decides the order of the result
    // instead of the order of the list.
    std::set<Node*, ByAge> holding;
    for (const Item& item : list.get()) {
        const Item member = GetMember(item);
        for (Node* set : member.node->sets)
            for (const Item* own : GetMembers(*set).Find(*member.node))
                if (Intersect(*own, member).node)
                    holding.insert(set);
    }
    for (Node* set : holding)
        sets.append(MakeObject(set));
    return status;
}

MStatus MGlobal::deleteNode(const MObject& node) {
    MStatus status;
    // This may be null for an object that stands for no node, so the condition below tests the
    // pointer before using it. The world node is refused.
    Node* own = GetNode(node);
    if (Allow(own && own->IsAlive() && !own->Is(MFn::kWorld), &status))
        GetScene().Delete(*own);
    return status;
}

MTime MAnimControl::currentTime() { return MTime(GetScene().currentTime, MTime::kSeconds); }

// The scene stores seconds, so the time is converted from whatever unit it was given in; the
// getters wrap the same seconds again. The range setters below work alike.
MStatus MAnimControl::setCurrentTime(const MTime& time) {
    MStatus status;
    if (Allow(true, &status))
        GetScene().currentTime = time.as(MTime::kSeconds);
    return status;
}

MTime MAnimControl::minTime() { return MTime(GetScene().minTime, MTime::kSeconds); }

MStatus MAnimControl::setMinTime(const MTime& time) {
    MStatus status;
    if (Allow(true, &status))
        GetScene().minTime = time.as(MTime::kSeconds);
    return status;
}

MTime MAnimControl::maxTime() { return MTime(GetScene().maxTime, MTime::kSeconds); }

MStatus MAnimControl::setMaxTime(const MTime& time) {
    MStatus status;
    if (Allow(true, &status))
        GetScene().maxTime = time.as(MTime::kSeconds);
    return status;
}

MObject MIkSystem::findSolver(const MString& name, MStatus* status) {
    Node* solver = GetScene().Find(name.asChar());
    // A node of that name which is neither of these two solver kinds is reported as not found, the
    // same as no node at all.
    const bool isSolver =
        solver && (solver->Is(MFn::kIkSingleChainSolver) || solver->Is(MFn::kIkRotatePlaneSolver));
    return Allow(isSolver, status, MStatus::kNotFound) ? MakeObject(solver) : MObject();
}

MStatus MDGModifier::connect(const MPlug& source, const MPlug& destination) {
    MStatus status;
    // The lambda copies both plugs, so the caller's objects may go away before doIt runs.
    if (Allow(source.get() && destination.get(), &status))
        queue([=] {
            // Looked up again because an earlier change in the queue, or anything else since
            // queueing, may have removed a plug. A false result stops doIt.
            return source.get() && destination.get() && GetScene().Connect(*source.get(), *destination.get());
        });
    return status;
}

MStatus MDGModifier::disconnect(const MPlug& source, const MPlug& destination) {
    MStatus status;
    if (Allow(source.get() && destination.get(), &status))
        queue([=] {
            return source.get() && destination.get() &&
                   GetScene().Disconnect(*source.get(), *destination.get());
        });
    return status;
}

MStatus MDGModifier::renameNode(const MObject& node, const MString& name) {
    MStatus status;
    Node* own = GetNode(node);
    const std::string& space = GetScene().GetNamespace();
    // The name as it will be inside the current namespace: with the namespace "a", "b" is checked
    // as "a:b". Rename itself receives the bare name.
    const std::string wanted = space.empty() ? name.asChar() : space + ":" + name.asChar();
    if (!Allow(own && own->IsAlive() && name.length(), &status))
        return status;
    // The clash is looked for now, so a taken name is reported to the caller at once and nothing
    // is queued.
    if (GetScene().IsNameTaken(wanted, *own))
        return MStatus::kNameTaken;
    queue([=] {
        GetScene().Rename(*GetNode(node), name.asChar());
        return GetNode(node)->IsAlive();
    });
    return status;
}

MStatus MDGModifier::doIt() {
    MStatus status;
    if (!Allow(true, &status))
        return status;
    // The queue is emptied before the first change runs, so a second doIt does not repeat
    // anything. If the second of three changes fails, the first stays applied, and the third is
    // dropped.
    const auto changes = std::move(mChanges);
    mChanges.clear();
    for (const auto& change : changes)
        if (!change())
            return MStatus::kFailure;
    return status;
}

MObject MDagModifier::createNode(const MString& type, const MObject& parent, MStatus* status) {
    const NodeType* known = FindNodeType(type.asChar());
    Node* above = GetNode(parent);
    // A null parent is allowed and reaches CreateNode as a null pointer. An object that is not
    // null must lead to a living DAG node, so a stale parent is not mistaken for none.
    const bool isPossible = known && IsKindOf(known->kind, MFn::kDagNode) &&
                            (parent.isNull() || (above && above->IsAlive() && above->Is(MFn::kDagNode)));
    return Allow(isPossible, status) ? MakeObject(GetScene().CreateNode(type.asChar(), "", above))
                                     : MObject();
}

MStatus MDagModifier::reparentNode(const MObject& node, const MObject& newParent) {
    MStatus status;
    const bool isPossible = GetNode(node) && (newParent.isNull() || GetNode(newParent));
    if (Allow(isPossible, &status))
        queue([=] {
            // A null parent means the world. Both nodes are looked up when the change runs, and
            // whether they are still alive is tested then, not at queueing.
            Node& parent = newParent.isNull() ? GetScene().GetWorld() : *GetNode(newParent);
            return GetNode(node)->IsAlive() && parent.IsAlive() &&
                   GetScene().SetParent(*GetNode(node), parent);
        });
    return status;
}
