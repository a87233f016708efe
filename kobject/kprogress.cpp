/*
 * Keeps one shared progress, made on first use, and the parts of KProgress that hold state.
 * Cancelling works through two flags: a request sets one, asking for it sets the other, and
 * ProgressClear resets both.
 */
#include "kobject/kprogress.h"

namespace ozaplugins_200602_KBaselib {

namespace {

constinit IProgress* gGlobalProgress = nullptr;

} // namespace

IProgress* KProgressCreate() { return new KProgress; }

IProgress* KGetGlobalProgress() {
    if (!gGlobalProgress)
        gGlobalProgress = KProgressCreate();
    return gGlobalProgress;
}

KProgress::~KProgress() {
    // Forgets the shared progress when it is the one that dies, so the next KGetGlobalProgress
    // makes a new one instead of returning a dangling pointer.
    if (gGlobalProgress == static_cast<IProgress*>(this))
        gGlobalProgress = nullptr;
}

void* KProgress::IQuery(unsigned long interfaceId, int) {
    switch (interfaceId) {
    // IProgress brings an IKObject base of its own, so the cast goes through IRegister to settle
    // which one is meant.
    case kInterfaceObject:
        return static_cast<IKObject*>(static_cast<IRegister*>(this));
    case kInterfaceRegister:
        return static_cast<IRegister*>(this);
    case kInterfaceProgress:
        return static_cast<IProgress*>(this);
    default:
        return nullptr;
    }
}

void KProgress::Destroy(bool) { delete this; }

bool KProgress::Register(int, ICallback*, KEventHandler, int) { return true; }
bool KProgress::Unregister(int, ICallback*, KEventHandler) { return true; }

void KProgress::ProgressClear() {
    mPercent = 0;
    mCancelRequested = false;
    mCancelPolled = false;
}

bool KProgress::GetCancelCommand() {
    mCancelPolled = true;
    return mCancelRequested;
}

void KProgress::SetStatus(const char* text) {
    mTitle = text;
    mValue.Empty();
}

} // namespace ozaplugins_200602_KBaselib
