/*
 * Changes the type of a node and keeps its chain of layers, which is linked by mNextLayer and
 * sorted by rising id. A new layer is made from this node's template with neutral values, linked
 * behind the last layer with a smaller id, and then announced through the object layer. Listeners
 * may destroy nodes, so a new layer is returned only if it outlived the announcement.
 */
#include "kfcurve/kfcurvenode.h"
#include "kobject/kdatatype.h"

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602_KBaselib::KDataTypeNumber;

void KFCurveNode::SetLayerType(int type, KFCurveNode* objectLayer) {
    if (Saturate(type) == mLayerType)
        return;
    if (type == KFCL_QUAT && GetCount() == 3) {
        KFCurveNode* w = KFCurveNodeCreate("W", KDataTypeNumber::DataType, 0, mLayerId);
        // If W cannot be added, the type stays as it was, so a node never claims to be a
        // quaternion because of a failed change.
        if (!AddNew(w))
            return;
        w->FCurveSet(KFCurveCreate());
        if (objectLayer)
            w->ObjectLayerSet(objectLayer);
    }
    // This must be settled before mLayerType is overwritten, as it depends on the old type.
    const bool losesW = type == KFCL_EULER_XYZ && mLayerType == KFCL_QUAT && GetCount() == 4;
    mLayerType = Saturate(type);
    TellOfChangedValues();
    // Whoever hears of its end may end this node too.
    if (losesW)
        Delete(3);
}

// Finding layers.

KFCurveNode* KFCurveNode::LayerGet(int layerId) {
    KFCurveNode* layer = this;
    // The rising order ends the search early: with ids 0, 2 and 5, a search for 3 stops at 5 and
    // gives null.
    while (layer && layer->mLayerId < layerId)
        layer = layer->mNextLayer;
    return layer && layer->mLayerId == layerId ? layer : nullptr;
}

KFCurveNode* KFCurveNode::GetCorrectLayer(int layerId, bool create) {
    KFCurveNode* layer = GetLayerNode(layerId);
    if (layer || !create)
        return layer;
    CreateLayerAt(layerId);
    // Creation may have been refused or undone by a listener, so the layer is looked up again.
    return LayerGet(layerId);
}

KFCurveNode* KFCurveNode::GetPreviousLayer(int layerId) {
    if (layerId == 0)
        return nullptr;
    KFCurveNode* layer = this;
    // The layer asked for need not exist: with ids 0, 2 and 5, both 3 and 5 give layer 2, which is
    // where a new layer 3 would be linked.
    while (layer->mNextLayer && layer->mNextLayer->mLayerId < layerId)
        layer = layer->mNextLayer;
    return layer;
}

// Changing the chain.

void KFCurveNode::LayerSet(KFCurveNode* layer, bool destroyOld) {
    if (layer == mNextLayer)
        return;
    KFCurveWatch watch(this);
    // The followers of the old layer are not carried over; a caller that wants to keep them links
    // them to the new layer first, as LayerInsert does.
    KFCurveNode* old = ExchangeNextLayer(layer);
    if (destroyOld && old)
        old->Destroy();
    if (watch.IsAlive())
        ObjectLayerGet()->CallbackAddEvent(kNodeLayersChanged);
}

/// A layer like this one, whose values change nothing.
KFCurveNode* KFCurveNode::CreateNeutralLayer(int layerId) {
    KFCurveNode* layer = CloneTemplate(false, false, true, layerId);
    if (!layer)
        return nullptr;
    const auto makeNeutral = [this](KFCurve* curve, const KFCurve* source, int index) {
        if (!source || !curve)
            return;
        curve->SetValue(static_cast<float>(GetNeutralValue(mLayerType, index)));
        curve->SetColor(source->GetColor());
    };
    makeNeutral(layer->mCurve, mCurve, 0);
    for (int i = 0; i < layer->GetCount(); ++i)
        makeNeutral(layer->mChildren[i]->mCurve, mChildren[i]->mCurve, i);
    return layer;
}

KFCurveNode* KFCurveNode::LayerCreate(int layerId, bool destroyOld) {
    if (!IsMultiLayer())
        return nullptr;
    KFCurveNode* layer = CreateNeutralLayer(layerId);
    if (!layer)
        return nullptr;
    KFCurveWatch watch(layer);
    LayerSet(layer, destroyOld);
    return watch.IsAlive() ? layer : nullptr;
}

KFCurveNode* KFCurveNode::LayerInsert(int layerId) {
    if (!IsMultiLayer())
        return nullptr;
    KFCurveNode* layer = CreateNeutralLayer(layerId);
    if (!layer)
        return nullptr;
    // The new layer takes over the followers before it is linked in, so the chain is whole when
    // listeners hear of it.
    layer->ExchangeNextLayer(mNextLayer);

    // There is a new layer, and the chain has changed.
    KFCurveWatch watch(layer), objectWatch(ObjectLayerGet());
    // This is fetched beforehand because the node itself may be gone after LayerSet.
    KFCurveNode* objectLayer = ObjectLayerGet();
    LayerSet(layer, false);
    if (objectWatch.IsAlive())
        objectLayer->CallbackAddEvent(kNodeLayersChanged);
    return watch.IsAlive() ? layer : nullptr;
}

void KFCurveNode::CreateLayerAt(int layerId) {
    KFCurveNode* previous = GetPreviousLayer(layerId);
    if (IsMultiLayer() && previous && !LayerGet(layerId))
        previous->LayerInsert(layerId);
}

KFCurveNode* KFCurveNode::RemoveLayer(int layerId, bool destroy) {
    KFCurveNode* previous = GetPreviousLayer(layerId);
    KFCurveNode* layer = previous ? previous->mNextLayer : nullptr;
    // The first layer has no previous one and so cannot be removed here. Null also comes back
    // after a successful destruction; only with destroy false does the caller receive the layer.
    if (!layer || layer->mLayerId != layerId)
        return nullptr;

    layer->ObjectLayerSet(this);
    // The inner call detaches the layer and yields its followers, which the outer call links to
    // the previous one.
    previous->ExchangeNextLayer(layer->ExchangeNextLayer(nullptr));
    if (!destroy)
        return layer;
    layer->Destroy();
    return nullptr;
}

KFCurveNode* KFCurveNode::InsertOrCopyLayer(int layerId, KFCurveNode* source) {
    CreateLayerAt(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    if (layer)
        layer->SingleLayerCopyFrom(source, false);
    return layer;
}

} // namespace ozaplugins_200602_KFCurve
