#pragma once

#include "host/api/mfnnode.h"
#include "host/api/mselection.h"

#include <functional>

/// The host as a whole.
class MGlobal {
public:
    /// Runs script statements at once. The display and undo flags are only recorded by the script's history.
    /// A result that does not convert makes the call fail.
    static MStatus executeCommand(const MString& command, bool display = false, bool undo = false);
    static MStatus executeCommand(const MString& command, int& result, bool display = false,
                                  bool undo = false);
    static MStatus executeCommand(const MString& command, double& result, bool display = false,
                                  bool undo = false);
    static MStatus executeCommand(const MString& command, MString& result, bool display = false,
                                  bool undo = false);
    static MStatus executeCommand(const MString& command, MStringArray& result, bool display = false,
                                  bool undo = false);
    static MStatus executeCommand(const MString& command, MIntArray& result, bool display = false,
                                  bool undo = false);
    static MStatus executeCommand(const MString& command, MDoubleArray& result, bool display = false,
                                  bool undo = false);

    static MStatus getActiveSelectionList(MSelectionList& list);
    static MStatus setActiveSelectionList(const MSelectionList& list);
    /// The sets that hold a listed shape or parts of it.
    static MStatus getAssociatedSets(const MSelectionList& list, MObjectArray& sets);
    static MStatus deleteNode(const MObject& node);
};

/// The playback range and the current time.
class MAnimControl {
public:
    static MTime currentTime();
    static MStatus setCurrentTime(const MTime& time);
    static MTime minTime();
    static MStatus setMinTime(const MTime& time);
    static MTime maxTime();
    static MStatus setMaxTime(const MTime& time);
};

class MIkSystem {
public:
    /// "ikRPsolver" or "ikSCsolver"
    static MObject findSolver(const MString& name, MStatus* status = nullptr);
};

/// Changes to the connections of the scene. They wait until doIt(), which makes them in the order in which
/// they were asked for and stops at the first that fails; then the modifier can be used again.
class MDGModifier {
public:
    MStatus connect(const MPlug& source, const MPlug& destination);
    MStatus disconnect(const MPlug& source, const MPlug& destination);
    /// Fails at once when the name is taken.
    MStatus renameNode(const MObject& node, const MString& name);
    MStatus doIt();

protected:
    void queue(std::function<bool()> change) { mChanges.push_back(std::move(change)); }

private:
    std::vector<std::function<bool()>> mChanges;
};

/// Changes to the hierarchy as well.
class MDagModifier : public MDGModifier {
public:
    /// The node exists at once.
    MObject createNode(const MString& type, const MObject& parent = MObject(), MStatus* status = nullptr);
    /// A null parent stands for the world.
    MStatus reparentNode(const MObject& node, const MObject& newParent = MObject());
};

/// A picture with four bytes (red, green, blue, alpha) a pixel, the bottom row first.
/// This host reads uncompressed BMP and TIFF files and writes "bmp".
class MImage {
public:
    MStatus readFromFile(const MString& name);
    MStatus writeToFile(const MString& name, const MString& format) const;
    MStatus getSize(unsigned& width, unsigned& height) const;
    unsigned char* pixels() { return mPixels.empty() ? nullptr : mPixels.data(); }

private:
    unsigned mWidth = 0;
    unsigned mHeight = 0;
    std::vector<unsigned char> mPixels;
};
