/*
 * Keeps an index from each host node to the records whose paths end at it, so that a record is
 * found without searching the whole scene. Records enter and leave it through SetDagPath, which
 * their destructor calls too. A lookup takes the entry of the path's last node and compares whole
 * paths there; a long list also gets a map by name, built on demand.
 */
#include "plugin/ozatavosdkmanager.h"

#include <algorithm>

using namespace ozaplugins_200602;

// Records.

OzaTavoNode::OzaTavoNode(OzaTavoSdkManager& manager, const char* name) : KOzaNode(manager, name) {}

// The index holds bare pointers, so a dying record has to leave it.
OzaTavoNode::~OzaTavoNode() { SetDagPath(nullptr); }

OzaTavoSdkManager& OzaTavoNode::GetManager() const {
    return static_cast<OzaTavoSdkManager&>(GetSdkManager());
}

void OzaTavoNode::SetDagPath(const MDagPath* path) {
    // Comes before mHostNode changes, since UnlistRecord finds the entry by the old node.
    if (mHasDagPath)
        GetManager().UnlistRecord(*this);
    mHasDagPath = false;
    if (path) {
        mDagPath = *path;
        mHostNode = path->node();
        GetManager().ListRecord(*this);
        mHasDagPath = true;
    }
}

void OzaTavoNode::SetShapeObject(const MObject* object) {
    mHasShapeObject = object;
    if (object)
        mShapeObject = *object;
}

// The manager.

OzaTavoSdkManager::~OzaTavoSdkManager() { Clear(); }

void OzaTavoSdkManager::Clear() {
    // All records go: none has to be looked for.
    mRecords.clear();
    // Records that die from here on find no entry in UnlistRecord and return at once.
    KOzaSdkManager::Clear();
}

KOzaNode* OzaTavoSdkManager::AllocateKOzaNode(const char* name) { return new OzaTavoNode(*this, name); }

OzaTavoNode* OzaTavoSdkManager::CreateOzaTavoNode(const char* name, const MDagPath* path) {
    auto* node = static_cast<OzaTavoNode*>(CreateKOzaNode(name));
    if (node)
        node->SetDagPath(path);
    return node;
}

void OzaTavoSdkManager::ListRecord(OzaTavoNode& node) {
    Records& records = mRecords[node.mHostNode];
    records.All.push_back(&node);
    // An empty map waits for FindByName to fill it from the whole list. In a filled one, emplace
    // keeps the older record of the same name.
    if (!records.ByName.empty())
        records.ByName.emplace(node.mDagPath.fullPathName().asChar(), &node);
}

void OzaTavoSdkManager::UnlistRecord(OzaTavoNode& node) {
    const auto found = mRecords.find(node.mHostNode);
    if (found == mRecords.end())
        return;
    std::erase(found->second.All, &node);
    // Names may be out of date, so no single entry can be picked out reliably; the next FindByName
    // builds the map anew.
    found->second.ByName.clear();
    if (found->second.All.empty())
        mRecords.erase(found);
}

OzaTavoNode* OzaTavoSdkManager::FindByName(Records& records, const MDagPath& path) {
    if (records.ByName.empty())
        for (OzaTavoNode* each : records.All)
            records.ByName.emplace(each->mDagPath.fullPathName().asChar(), each);
    const auto found = records.ByName.find(path.fullPathName().asChar());
    // A node may have been renamed or moved meanwhile.
    return found != records.ByName.end() && found->second->mDagPath == path ? found->second : nullptr;
}

OzaTavoNode* OzaTavoSdkManager::FindOzaTavoNodeFromDagPath(const MDagPath& path) const {
    constexpr std::size_t kMany = 8;
    const auto found = mRecords.find(path.node());
    if (found == mRecords.end())
        return nullptr;
    const auto& all = found->second.All;
    // With 7 records the paths are compared directly, with 8 the map is asked first. Its null only
    // means that the name didn't help, so the search below still runs.
    if (all.size() >= kMany)
        if (OzaTavoNode* named = FindByName(found->second, path))
            return named;
    const auto record =
        std::find_if(all.begin(), all.end(), [&](const OzaTavoNode* each) { return each->mDagPath == path; });
    return record == all.end() ? nullptr : *record;
}

OzaTavoNode* OzaTavoSdkManager::FindOzaTavoNodeOfShape(const MDagPath& shapePath) const {
    OzaTavoNode* record = FindOzaTavoNodeFromDagPath(shapePath);
    MDagPath above = shapePath;
    // A transform without a record must not pass for its parent, so only other nodes go one step
    // up. The pop shortens the copy, and is tried last.
    if (record || shapePath.node().hasFn(MFn::kTransform) || above.pop().error())
        return record;
    return FindOzaTavoNodeFromDagPath(above);
}

KSdkVector<OzaTavoNode*> OzaTavoSdkManager::FindOzaTavoNodesOfShape(const MObject& shape) const {
    KSdkVector<OzaTavoNode*> records;
    MDagPathArray paths;
    MDagPath::getAllPathsTo(shape, paths);
    for (const MDagPath& path : paths)
        if (OzaTavoNode* record = FindOzaTavoNodeOfShape(path))
            records.push_back(record);
    return records;
}
