#pragma once

#include "kbaselib/kaddressmap.h"
#include "plugin/export/fileworld.h"

#include <optional>

class MPlug;
class OzaTavoExport;

namespace ozaplugins_200602 {
class KOzaPose;
}

/// Where things stood when they were bound, in terms of the file, and the bind poses that tell it.
///
/// The poses are written one after the other:
///
///     poses.Begin("skinCluster1");
///     poses.Add({{&mesh, poses.GetGeometryBindMatrix(mesh, geomMatrix)}});
///     poses.AddWithParents({{&arm, armMatrix}, {&hand, handMatrix}});
///     poses.End();
///
/// A pose is whole or left out. It is lost when the host can't tell where one of its nodes was bound and the
/// user doesn't want the present place instead, and when a node stood elsewhere for an earlier pose. The user
/// hears of both; each node is asked for once.
class BindPoses {
public:
    using KOzaXMatrix = ozaplugins_200602::KOzaXMatrix;

    struct Member {
        OzaTavoNode* Node;
        KOzaXMatrix Matrix;
    };
    using Members = ozaplugins_200602::KSdkVector<Member>;

    /// Both must outlive this object.
    BindPoses(OzaTavoExport& exporter, const FileWorld& world) : mExporter(exporter), mWorld(world) {}

    // From the deformer's plugs. Where a plug has no value, links go by the host's own bind pose; after that,
    // the present place counts.

    KOzaXMatrix GetGeometryBindMatrix(const OzaTavoNode& node, const MPlug& geomMatrix) const;
    KOzaXMatrix GetLinkBindMatrix(OzaTavoNode& node, const MPlug& bindPreMatrix) const;

    // One pose. Without the option for bind poses, there is none, and nobody is asked.

    void Begin(const char* name);
    void Add(const Members& members);
    /// With all that stands above the members.
    void AddWithParents(const Members& members);
    void End();

private:
    using KOzaMatrix = ozaplugins_200602::KOzaMatrix;
    using KOzaNode = ozaplugins_200602::KOzaNode;

    KOzaXMatrix Convert(OzaTavoNode& node, const KOzaMatrix& hostWorld) const;
    const std::optional<KOzaXMatrix>& FindMatrix(OzaTavoNode& node);
    bool PromptForFallbackMatrix(const MDagPath& path);
    bool AddEntry(OzaTavoNode& node, const KOzaXMatrix& matrix);
    void AddParents(const OzaTavoNode& node);
    void AddPivotNodes();
    KOzaXMatrix GetMatrix(KOzaNode* node) const;
    void Drop();

    OzaTavoExport& mExporter;
    const FileWorld& mWorld;
    /// Null between two poses, and when the present one is lost.
    ozaplugins_200602::KOzaPose* mPose = nullptr;
    /// Its nodes, with their places there, counted from 1.
    ozaplugins_200602_KBaselib::KAddressMap<KOzaNode, int> mEntries;
    /// Where each node was bound, for the whole export; nothing when nobody can tell.
    HostObjectMap<std::optional<KOzaXMatrix>> mMatrices;
};
