#pragma once

#include "host/api/mdagpath.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "plugin/ozatavosdkmanager.h"

/// Finds the nodes of the open scene that those of a file stand for when an import merges the two.
///
/// Nodes go by their names. Where several bear one name, their parents' names decide, up to one that was
/// found, since the user may have put it elsewhere. Root helpers, camera groups and the parents' namespaces
/// don't count there: an import may have added or dropped them. A root helper with nothing below it is a node
/// like any other.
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
    enum EComparison {
        eParents,
        /// Namespaces of parents and groups of cameras don't count.
        eParentsLoosely,
        /// The name, where each side has it once.
        eUniqueName,
        /// The parents up to one that was found.
        eFoundParents,
        /// The name, where the file has it once.
        eNameAlone,
    };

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
        /// Equal for a node and its counterpart; -1 while there is none.
        int Pair = -1;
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
