#include "kfcurve/kfcurvenode.h"

#include <utility>

namespace ozaplugins_200602_KFCurve {

// Changes and who hears of them.

void KFCurveNode::CallbackRegister(Callback callback, void* data) {
    if (!mNotifier)
        mNotifier.reset(new Notifier);
    mNotifier->Registrations.Add({callback, data});
}

void KFCurveNode::CallbackUnregister(Callback callback, void* data) {
    if (!mNotifier)
        return;
    KArrayTemplate<Registration>& registrations = mNotifier->Registrations;
    for (int i = registrations.GetCount() - 1; i >= 0; --i) {
        if (registrations[i].Function == callback && registrations[i].Data == data) {
            registrations[i].Function = nullptr;
            RemoveUnregistered();
            return;
        }
    }
    if (registrations.GetCount() == 0)
        mNotifier.reset();
}

/// During a delivery, which counts on the places of all registrations, this is left to its end.
void KFCurveNode::RemoveUnregistered() {
    KArrayTemplate<Registration>& registrations = mNotifier->Registrations;
    for (int i = registrations.GetCount() - 1; i >= 0 && mNotifier->DeliveryDepth == 0; --i)
        if (!registrations[i].Function)
            registrations.RemoveAt(i);
}

bool KFCurveNode::CallbackEnable(bool enable) {
    if (mNotifier && enable != mNotifier->Enabled) {
        mNotifier->Enabled = enable;
        if (enable && mNotifier->Pending.Count > 0)
            Deliver(false);
    }
    return true;
}

void KFCurveNode::CallbackClear() {
    if (mNotifier)
        mNotifier->Pending = KFCurveNodeEvent();
}

void KFCurveNode::CallbackAddEvent(int type) {
    if (!mNotifier)
        return;
    mNotifier->Pending.Type |= type;
    ++mNotifier->Pending.Count;
    ++mNodeUpdateId;
    if (mNotifier->Enabled)
        Deliver(true);
}

void KFCurveNode::Deliver(bool lastFirst) {
    // What the callbacks change is an event of its own, and those that they register wait for the next one.
    KFCurveNodeEvent event = std::exchange(mNotifier->Pending, KFCurveNodeEvent());
    const int count = mNotifier->Registrations.GetCount();

    ++mNotifier->DeliveryDepth;
    for (int i = 0; i < count; ++i) {
        const Registration registration = mNotifier->Registrations[lastFirst ? count - 1 - i : i];
        if (registration.Function)
            registration.Function(this, &event, registration.Data);
    }
    --mNotifier->DeliveryDepth;
    RemoveUnregistered();
}

// Locks and visibility.

void KFCurveNode::AddUserLocks(int count) {
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        layer->mUserLockCount += count;
        for (KFCurveNode* child : layer->mChildren)
            child->AddUserLocks(count);
    }
}

void KFCurveNode::SetVisibility(bool visible, bool recursive, bool layers, int childIndex) {
    if (layers && mNextLayer)
        mNextLayer->SetVisibility(visible, recursive, true, childIndex);

    if (childIndex == -1) {
        SetFlag(eVisible, visible);
        for (int i = 0; recursive && i < GetCount(); ++i)
            mChildren[i]->SetVisibility(visible, true, layers);
    } else if (KFCurveNode* child = Get(childIndex)) {
        child->SetVisibility(visible, recursive, layers);
    }
    CallbackAddEvent(kNodeVisibilityChanged);
}

} // namespace ozaplugins_200602_KFCurve
