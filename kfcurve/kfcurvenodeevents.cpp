/*
 * Gathers a node's changes into one pending event and hands it to the registered callbacks, at
 * once while delivery is enabled and otherwise when it is enabled again. A callback may register,
 * unregister, cause further events or destroy the node, so delivery works on a fixed count of
 * places and watches whether the node still lives. Lock counts and visibility are passed down
 * through layers and children.
 */
#include "kfcurve/kfcurvenode.h"

#include <utility>

namespace ozaplugins_200602_KFCurve {

// Changes and who hears of them.

void KFCurveNode::CallbackRegister(Callback callback, void* data) {
    if (!MakeExtras())
        return;
    std::unique_ptr<Notifier>& notifier = mExtras->Listeners;
    if (!notifier)
        notifier.reset(new Notifier);
    if (notifier)
        notifier->Registrations.Add({callback, data});
}

void KFCurveNode::CallbackUnregister(Callback callback, void* data) {
    if (!GetNotifier())
        return;
    KArrayTemplate<Registration>& registrations = GetNotifier()->Registrations;
    // The search runs backwards, so of two equal registrations the later one goes first.
    for (int i = registrations.GetCount() - 1; i >= 0; --i) {
        if (registrations[i].Function == callback && registrations[i].Data == data) {
            // The place is emptied but kept, because a delivery that is under way addresses
            // registrations by index.
            registrations[i].Function = nullptr;
            RemoveUnregistered();
            return;
        }
    }
    if (registrations.GetCount() == 0)
        mExtras->Listeners.reset();
}

/// During a delivery, which counts on the places of all registrations, this is left to its end.
void KFCurveNode::RemoveUnregistered() {
    KArrayTemplate<Registration>& registrations = GetNotifier()->Registrations;
    for (int i = registrations.GetCount() - 1; i >= 0 && GetNotifier()->DeliveryDepth == 0; --i)
        if (!registrations[i].Function)
            registrations.RemoveAt(i);
}

bool KFCurveNode::CallbackEnable(bool enable) {
    Notifier* notifier = GetNotifier();
    if (notifier && enable != notifier->Enabled) {
        notifier->Enabled = enable;
        // Everything held back arrives as one event: three changes while disabled give a single
        // call with Count 3 and their types combined.
        if (enable && notifier->Pending.Count > 0)
            Deliver(false);
    }
    return true;
}

void KFCurveNode::CallbackClear() {
    if (GetNotifier())
        GetNotifier()->Pending = KFCurveNodeEvent();
}

void KFCurveNode::CallbackAddEvent(int type) {
    Notifier* notifier = GetNotifier();
    if (!notifier)
        return;
    notifier->Pending.Type |= type;
    ++notifier->Pending.Count;
    ++mExtras->NodeUpdateId;
    if (notifier->Enabled)
        Deliver(true);
}

void KFCurveNode::Deliver(bool lastFirst) {
    // What the callbacks change is an event of its own, and those that they register wait for the next one.
    Notifier& notifier = *GetNotifier();
    KFCurveNodeEvent event = std::exchange(notifier.Pending, KFCurveNodeEvent());
    const int count = notifier.Registrations.GetCount();

    KFCurveWatch watch(this);
    ++notifier.DeliveryDepth;
    for (int i = 0; i < count; ++i) {
        // With three registrations, lastFirst visits 2, 1, 0. The entry is copied because a
        // callback that registers another may make the array move.
        const Registration registration = notifier.Registrations[lastFirst ? count - 1 - i : i];
        if (registration.Function)
            registration.Function(this, &event, registration.Data);
        // The notifier belongs to the node, so once the node is gone not even the depth may be
        // touched.
        if (!watch.IsAlive())
            return;
    }
    --notifier.DeliveryDepth;
    RemoveUnregistered();
}

// Locks and visibility.

void KFCurveNode::AddUserLocks(int count) {
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (layer->MakeExtras())
            layer->mExtras->UserLockCount += count;
        layer->ReleaseUnusedExtras();
        for (KFCurveNode* child : layer->mChildren)
            child->AddUserLocks(count);
    }
}

void KFCurveNode::SetVisibility(bool visible, bool recursive, bool layers, int childIndex) {
    ChangeLayers(layers, [=](KFCurveNode& layer) {
        KFCurveWatch watch(&layer);
        if (childIndex == -1) {
            layer.SetFlag(eVisible, visible);
            // The count is read anew each time, since callbacks told by a child may change the
            // children.
            for (int i = 0; recursive && watch.IsAlive() && i < layer.GetCount(); ++i)
                layer.mChildren[i]->SetVisibility(visible, true, layers);
        } else if (KFCurveNode* child = layer.Get(childIndex)) {
            child->SetVisibility(visible, recursive, layers);
        }
        if (watch.IsAlive())
            layer.CallbackAddEvent(kNodeVisibilityChanged);
    });
}

} // namespace ozaplugins_200602_KFCurve
