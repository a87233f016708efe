#pragma once

#include "host/api/mdagpath.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "plugin/hostobjectmap.h"

#include <algorithm>
#include <map>

class OzaTavoSdkManager;

/// The record of a host node in an import or export: a node of the SDK's scene that knows which node of the
/// host it stands for. All nodes of the plug-in's scenes are records, and the manager makes them.
class OzaTavoNode : public ozaplugins_200602::KOzaNode {
public:
    using KString = ozaplugins_200602::KString;
    using KgeTVector = ozaplugins_200602::KgeTVector;
    using KgeRVector = ozaplugins_200602::KgeRVector;
    using KgeSVector = ozaplugins_200602::KgeSVector;

    OzaTavoNode(OzaTavoSdkManager& manager, const char* name);
    ~OzaTavoNode() override;

    /// The way to the host node, which is copied; null for none. The manager finds the record by it.
    void SetDagPath(const MDagPath* path);
    const MDagPath* GetDagPath() const { return mHasDagPath ? &mDagPath : nullptr; }

    /// The camera or light that an import made for the node or found for it; null for none.
    void SetShapeObject(const MObject* object);
    const MObject* GetShapeObject() const { return mHasShapeObject ? &mShapeObject : nullptr; }

    /// Which child of the host node shows the geometry that an export wrote; -1 for none.
    void SetShapeIndex(int index) { mShapeIndex = index; }
    int GetShapeIndex() const { return mShapeIndex; }

    /// Three numbers: where the points of a shape count from.
    void SetRelativePivot(const double* pivot) { std::copy_n(pivot, 3, mRelativePivot); }
    const double* GetRelativePivot() const { return mRelativePivot; }

    // Where the node stands in the world, as far as the transfer has found out. Angles are in degrees.

    void SetGlobalTranslation(const KgeTVector& T) { mGlobalTranslation = {T.x, T.y, T.z}; }
    const KgeTVector& GetGlobalTranslation() const { return mGlobalTranslation; }
    void SetGlobalRotation(const KgeRVector& R) { mGlobalRotation = R; }
    const KgeRVector& GetGlobalRotation() const { return mGlobalRotation; }
    void SetGlobalScaling(const KgeSVector& S) { mGlobalScaling = S; }
    const KgeSVector& GetGlobalScaling() const { return mGlobalScaling; }

    /// An export found other points on the deformed mesh than on the one it began as: no deformer fits it.
    bool mHasMeshMismatch = false;

    // For imports.

    /// Whether a merge found the host node instead of making it.
    bool mIsMatched = false;
    /// Whether the host node takes its bind pose while skins are bound.
    bool mIsPosed = false;
    /// The host node that was made for a link to this one.
    MString mHostNodeName;
    /// The host's attributes by the names of the user properties that they stand for.
    std::map<KString, KString> mUserPropertyNames;

private:
    friend class OzaTavoSdkManager;

    OzaTavoSdkManager& GetManager() const;

    bool mHasDagPath = false;
    bool mHasShapeObject = false;
    int mShapeIndex = -1;
    MDagPath mDagPath;
    /// The node at the path's end, by which the manager lists the record.
    MObject mHostNode;
    MObject mShapeObject;
    double mRelativePivot[3] = {};
    KgeTVector mGlobalTranslation;
    KgeRVector mGlobalRotation;
    KgeSVector mGlobalScaling;
};

/// The manager of an import or export. It owns all objects of the transfer, and finds the records of host
/// nodes however many there are.
class OzaTavoSdkManager : public ozaplugins_200602::KOzaSdkManager {
public:
    enum EMode : int { eExport = 0, eImport = 1 };

    explicit OzaTavoSdkManager(EMode mode) : mMode(mode) {}
    ~OzaTavoSdkManager() override;

    void Clear() override;

    EMode GetMode() const { return mMode; }

    /// The path may be null. Null when no memory is left.
    OzaTavoNode* CreateOzaTavoNode(const char* name, const MDagPath* path);
    /// With recursive, everything below the node goes as well. False for a node of another manager.
    bool DestroyOzaTavoNode(OzaTavoNode* node, bool recursive) { return DestroyKOzaNode(node, recursive); }

    // Records of host nodes. Of several records for one path, the first that got it counts; null when there
    // is none.

    OzaTavoNode* FindOzaTavoNodeFromDagPath(const MDagPath& path) const;
    /// The record that shows a shape: that of the path itself or, as shapes have none of their own, that of
    /// the transform above.
    OzaTavoNode* FindOzaTavoNodeOfShape(const MDagPath& shapePath) const;
    /// All records that show a shape, one for each of its instances that has one, in their order.
    ozaplugins_200602::KSdkVector<OzaTavoNode*> FindOzaTavoNodesOfShape(const MObject& shape) const;

    ozaplugins_200602::KOzaNode* AllocateKOzaNode(const char* name) override;

private:
    friend class OzaTavoNode;

    /// The records of one host node: several where a group above it is instanced.
    struct Records {
        ozaplugins_200602::KSdkVector<OzaTavoNode*> All;
        /// Where these are many: the first for each path, by the name that the path had. Made when asked for.
        std::map<OzaTavoNode::KString, OzaTavoNode*> ByName;
    };

    static OzaTavoNode* FindByName(Records& records, const MDagPath& path);
    void ListRecord(OzaTavoNode& node);
    void UnlistRecord(OzaTavoNode& node);

    const EMode mMode;
    /// By the node at the end of the path, since paths change when nodes move.
    mutable HostObjectMap<Records> mRecords;
};
