/*
 * Finds what feeds a skin cluster's matrices and which set a deformer feeds.
 */
#include "plugin/skinlinks.h"

HostObjectMap<unsigned> ListInfluences(const MFnSkinCluster& skin) {
    HostObjectMap<unsigned> indices;
    const MPlug matrices = skin.findPlug("matrix");
    for (unsigned i = 0; i < matrices.numElements(); ++i) {
        const MPlug matrix = matrices.elementByPhysicalIndex(i);
        MPlugArray sources;
        // The first index is kept when one influence feeds two elements.
        if (matrix.connectedTo(sources, true, false))
            indices.try_emplace(sources[0].node(), matrix.logicalIndex());
    }
    return indices;
}

MObject FindDeformerSet(const MObject& deformer) {
    MPlugArray fed;
    MFnDependencyNode(deformer).findPlug("message").connectedTo(fed, false, true);
    // Two connections are as good as none: the answer is null.
    return fed.length() == 1 && fed[0].node().hasFn(MFn::kSet) ? fed[0].node() : MObject();
}
