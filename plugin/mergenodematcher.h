#pragma once

#include "host/api/mdagpath.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "plugin/ozatavosdkmanager.h"

/// Finds the nodes of the open scene that those of a file stand for when an import merges the two.
///
/// Nodes go by their names. Where several bear one name, their parents' names decide. Root helpers, camera
/// groups and the parents' namespaces don't count there: an import may have added or dropped them.
///
/// A node that was found has the path of its host node, its camera or light, and the attributes that hold its
/// user properties.
class OzaTavoMergeNodeMatcher {
public:
    /// The import knows the root helpers.
    explicit OzaTavoMergeNodeMatcher(ozaplugins_200602::KOzaPluginImportBase& import) : mImport(import) {}

    /// Looks for everything below the file's root. Its names must be those that the host would give.
    void Apply(OzaTavoNode& root);

private:
    using KString = ozaplugins_200602::KString;
    template <typename T> using KSdkVector = ozaplugins_200602::KSdkVector<T>;

    /// What the nodes of both sides are compared by.
    /// Loosely, namespaces of parents and groups of cameras don't count.
    enum EComparison { eParents, eParentsLoosely, eNameAlone };

    /// A node of either side.
    struct ComparedNode {
        KString Name;
        /// The nearest one above that is no root helper; -1 at the top.
        int Parent;
        bool IsCameraGroup;
        /// Whether its counterpart is still looked for.
        bool IsWaiting;
        /// One of the two.
        OzaTavoNode* Record;
        MDagPath Path;
    };
    class NodeNumbers;

    void CollectFileNodes(OzaTavoNode& root);
    void CollectHostNodes();
    void Match(EComparison comparison);
    void MatchRootHelpers(OzaTavoNode& root);

    ozaplugins_200602::KOzaPluginImportBase& mImport;
    KSdkVector<ComparedNode> mFileNodes;
    KSdkVector<ComparedNode> mHostNodes;
};
