#pragma once

#include "kbaselib/kaddressmap.h"
#include "kbaselib/kgematrix.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

namespace ozaplugins_200602 {

class KOzaNode;

/// The base of a host's exports and imports. It knows the nodes that stand directly below a scene's root only
/// to carry a change of axes or units: their names contain "Oza_Root".
class KOzaPluginBase {
public:
    K_SDK_ALLOCATED

    virtual ~KOzaPluginBase() = default;

    bool IsOzaRootNode(KOzaNode* node);
    /// The same for a node of the host.
    bool IsOzaRootName(const char* name) const;

protected:
    /// Other nodes that are to count as such. A derived class may rename them on this occasion.
    virtual bool IsAlternativeOzaRootNode(KOzaNode*) { return false; }

    /// Whether a transform moves anything by more than 0.0001.
    static bool IsIdentity(const KgeAMatrix& matrix);

    const KString mOzaRootName{"Oza_Root"};
};

/// The base of imports. Between the file's axes and units and those of the host stands the world transform,
/// which the derived class computes and applies.
///
/// Preprocess comes after reading and before the host's nodes are built. These then ask which nodes at the
/// top to leave out, and which need a new node above them that carries the world transform.
class KOzaPluginImportBase : public KOzaPluginBase {
public:
    /// Finds the roots that the world transform makes superfluous: with both of them, nothing moves. Their
    /// children stand at the top then. All other roots are kept.
    void Preprocess(KOzaNode* sceneRoot);

    /// Whether the node is such a superfluous root, of this scene or one before.
    bool IsExcludedOzaRoot(KOzaNode* node);
    /// False for superfluous roots, for what stood below them, and for roots that were kept.
    virtual bool NeedOzaRoot(KOzaNode* node);

protected:
    /// The matrix comes as the identity.
    virtual void ComputeWorldTransform(KgeAMatrix& matrix) = 0;
    /// Called at the end of Preprocess with the scene's root, which gets the transform as its default values.
    virtual void CustomApplyWorldTransform(KOzaNode* node, KgeAMatrix& matrix, bool isIdentity);

private:
    ozaplugins_200602_KBaselib::KAddressMap<KOzaNode> mKeptRoots;
    ozaplugins_200602_KBaselib::KAddressMap<KOzaNode> mExcludedRoots;
};

} // namespace ozaplugins_200602
