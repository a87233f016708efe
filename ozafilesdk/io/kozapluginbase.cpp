/*
 * Sorts the nodes directly below a scene's root for an import. Preprocess combines the world
 * transform with the global transform of each root found there, fills two sets of node addresses,
 * and then applies the world transform to the scene's root. NeedOzaRoot and IsExcludedOzaRoot look
 * nodes up in these sets, so they depend on Preprocess having run.
 */
#include "ozafilesdk/io/kozapluginbase.h"

#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozareference.h"

#include <cmath>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KOzaPluginBase::IsOzaRootNode(KOzaNode* node) {
    return node && (IsOzaRootName(node->GetName()) || IsAlternativeOzaRootNode(node));
}

bool KOzaPluginBase::IsOzaRootName(const char* name) const { return std::strstr(name, mOzaRootName); }

bool KOzaPluginBase::IsIdentity(const KgeAMatrix& matrix) {
    constexpr double kTolerance = 0.0001;
    const KgeAMatrix identity;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 3; ++column) {
            // Written as a negated "<=" so that a NaN counts as a difference; a plain ">" would
            // let it pass.
            if (!(std::abs(matrix.m[row][column] - identity.m[row][column]) <= kTolerance))
                return false;
        }
    }
    return true;
}

void KOzaPluginImportBase::Preprocess(KOzaNode* sceneRoot) {
    if (!sceneRoot)
        return;
    KgeAMatrix world;
    ComputeWorldTransform(world);

    mKeptRoots.Clear();
    for (int i = 0; i < sceneRoot->GetChildCount(); ++i) {
        KOzaNode* root = sceneRoot->GetChild(i);
        if (!IsOzaRootNode(root))
            continue;
        KgeAMatrix product;
        const KgeAMatrix& global = root->GetGlobalFromDefaultTake();
        KmAA(product.m, world.m, global.m);
        // With a world scaling of 0.01, a root scaled by 100 gives a product of 1 and is
        // superfluous. An unscaled root gives 0.01, which is 0.99 off, and is kept.
        if (!IsIdentity(product)) {
            mKeptRoots.Set(root);
            // It may have been superfluous before, or stand where a destroyed one did.
            mExcludedRoots.Remove(root);
            continue;
        }
        mExcludedRoots.Set(root);
        for (int j = 0; j < root->GetChildCount(); ++j)
            mKeptRoots.Set(root->GetChild(j));
    }
    CustomApplyWorldTransform(sceneRoot, world, IsIdentity(world));
}

void KOzaPluginImportBase::CustomApplyWorldTransform(KOzaNode* node, KgeAMatrix& matrix, bool) {
    const KOzaXMatrix transform(matrix);
    // Whoever hears of a change may destroy the node.
    const KOzaReference<KOzaNode> target = node;
    target->SetDefaultT(transform.GetT());
    if (target)
        target->SetDefaultR(transform.GetR());
    if (target)
        target->SetDefaultS(transform.GetS());
}

bool KOzaPluginImportBase::IsExcludedOzaRoot(KOzaNode* node) {
    // The set is not cleared between scenes, so an address in it may belong to a new node by now.
    // The first test rules out one that is no such root.
    return IsOzaRootNode(node) && mExcludedRoots.Contains(node);
}

bool KOzaPluginImportBase::NeedOzaRoot(KOzaNode* node) {
    return !mKeptRoots.Contains(node) && !IsExcludedOzaRoot(node);
}

} // namespace ozaplugins_200602
