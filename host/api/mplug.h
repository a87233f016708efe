#pragma once

#include "host/api/mobject.h"
#include "host/api/munits.h"

#include <vector>

namespace tavo {
class Plug;
}

class MPlug;
using MPlugArray = MArray<MPlug>;

/// One value of a node: an attribute, an element of an array or a child of a compound.
class MPlug {
public:
    MPlug() = default;
    /// A child of an array's elements can be named like this, too; selectAncestorLogicalIndex() tells the
    /// element.
    MPlug(const MObject& node, const MObject& attribute);
    /// For the host's own use.
    explicit MPlug(tavo::Plug& plug);
    /// Null when the plug does not exist.
    tavo::Plug* get() const;

    bool isNull() const { return mAttribute.isNull(); }
    MObject node(MStatus* status = nullptr) const;
    MObject attribute(MStatus* status = nullptr) const;

    /// "node.attribute"
    MString name(MStatus* status = nullptr) const;
    /// A name that "getAttr" accepts, also when several nodes share theirs.
    MString info(MStatus* status = nullptr) const;
    /// Without options "attribute" by its short name. Indices are always told.
    MString partialName(bool includeNodeName = false, bool includeNonMandatoryIndices = false,
                        bool includeInstancedIndices = false, bool useAlias = false,
                        bool useFullAttributePath = false, bool useLongNames = false,
                        MStatus* status = nullptr) const;

    MStatus getValue(bool& value) const;
    MStatus getValue(char& value) const;
    MStatus getValue(short& value) const;
    MStatus getValue(int& value) const;
    MStatus getValue(float& value) const;
    MStatus getValue(double& value) const;
    MStatus getValue(MString& value) const;
    MStatus getValue(MTime& value) const;
    /// Matrix, text and geometry data; the node that feeds a message attribute.
    MStatus getValue(MObject& value) const;

    /// Each fails when the plug is locked, driven by another one or of another type.
    MStatus setValue(bool value);
    MStatus setValue(char value);
    MStatus setValue(short value);
    MStatus setValue(int value);
    MStatus setValue(float value);
    MStatus setValue(double value);
    MStatus setValue(const char* value);
    MStatus setValue(const MString& value);
    MStatus setValue(const MTime& value);
    MStatus setValue(const MObject& value);

    bool isLocked(MStatus* status = nullptr) const;
    MStatus setLocked(bool locked);
    bool isKeyable(MStatus* status = nullptr) const;
    MStatus setKeyable(bool keyable);

    unsigned numChildren(MStatus* status = nullptr) const;
    MPlug child(unsigned index, MStatus* status = nullptr) const;
    MPlug child(const MObject& attribute, MStatus* status = nullptr) const;
    /// The compound that holds a child. Fails when there is none.
    MPlug parent(MStatus* status = nullptr) const;

    /// Arrays are sparse: logical indices name elements, physical ones count those present.
    bool isArray(MStatus* status = nullptr) const;
    unsigned numElements(MStatus* status = nullptr) const;
    MPlug elementByPhysicalIndex(unsigned index, MStatus* status = nullptr) const;
    /// A missing element can be read, and counts once a value or a connection is given to it.
    MPlug elementByLogicalIndex(unsigned index, MStatus* status = nullptr) const;
    MPlug operator[](unsigned logicalIndex) const { return elementByLogicalIndex(logicalIndex); }
    unsigned logicalIndex(MStatus* status = nullptr) const;
    MStatus selectAncestorLogicalIndex(unsigned index, const MObject& attribute);

    bool isConnected(MStatus* status = nullptr) const;
    /// The plug that feeds this one and those that it feeds, as asked. Whether there are any.
    bool connectedTo(MPlugArray& plugs, bool asDestination, bool asSource, MStatus* status = nullptr) const;
    /// Counts only the connected elements.
    MPlug connectionByPhysicalIndex(unsigned index, MStatus* status = nullptr) const;

    friend bool operator==(const MPlug& a, const MPlug& b) {
        return a.mNode == b.mNode && a.mAttribute == b.mAttribute && a.mIndices == b.mIndices;
    }

private:
    template <typename Number> MStatus getNumber(Number& value) const;

    MObject mNode;
    MObject mAttribute;
    /// For each attribute from the top down: the element chosen, -1 for none.
    std::vector<int> mIndices;
};
