#pragma once

#include "kbaselib/kstring.h"
#include "kobject/kevent.h"

namespace ozaplugins_200602_KBaselib {

/// How a long operation tells what it is doing, and asks whether it should stop.
class IProgress : public IKObject {
public:
    virtual bool SetProgressInfo(const char* title, const char* value, int percent) = 0;
    virtual bool SetProgressTitle(const char* title) = 0;
    virtual bool SetProgressValue(const char* value) = 0;
    virtual bool SetProgressPercent(int percent) = 0;
    virtual const char* GetProgressTitle() = 0;
    virtual const char* GetProgressValue() = 0;
    virtual int GetProgressPercent() = 0;
    virtual void SetDefaultPixmapFilename() = 0;
    virtual void SetPixmapFilename(const char* fileName) = 0;
    virtual const char* GetPixmapFilename() = 0;
    virtual void ProgressAddSteps(int steps) = 0;
    virtual void ProgressStep(int steps) = 0;
    /// Starts over, also with the request to cancel.
    virtual void ProgressClear() = 0;
    /// Whether somebody asked the operation to stop; asking also tells that it can.
    virtual bool GetCancelCommand() = 0;
    virtual bool GetCanCancelCommand() = 0;
    virtual void SetCancelCommand() = 0;
    virtual void ProgressBegin() = 0;
    virtual void ProgressDone() = 0;
    virtual void WaitBegin(const char* text) = 0;
    virtual void WaitDone() = 0;
    virtual void SetStatus(const char* text) = 0;
    virtual void ClearStatus() = 0;
    /// The work ahead has so many parts; each is updated once and the section closed.
    virtual void DivideSection(int parts) = 0;
    virtual void UpdateSection(const char* title = nullptr, const char* value = nullptr) = 0;
    virtual void CloseSection() = 0;

protected:
    ~IProgress() = default;
};

/// The progress that shows nothing: it keeps the status and the cancel request for those who ask.
class KProgress : public IRegister, public IProgress {
public:
    K_SDK_ALLOCATED

    KProgress() = default;
    virtual ~KProgress();

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool force = false) override;
    bool Register(int eventType, ICallback* listener, KEventHandler handler, int value) override;
    bool Unregister(int eventType, ICallback* listener, KEventHandler handler) override;

    bool SetProgressInfo(const char*, const char*, int) override { return true; }
    bool SetProgressTitle(const char*) override { return true; }
    bool SetProgressValue(const char*) override { return true; }
    bool SetProgressPercent(int) override { return true; }
    const char* GetProgressTitle() override { return mTitle; }
    const char* GetProgressValue() override { return mValue; }
    int GetProgressPercent() override { return mPercent; }
    void SetDefaultPixmapFilename() override {}
    void SetPixmapFilename(const char*) override {}
    const char* GetPixmapFilename() override { return ""; }
    void ProgressAddSteps(int) override {}
    void ProgressStep(int) override {}
    void ProgressClear() override;
    bool GetCancelCommand() override;
    bool GetCanCancelCommand() override { return mCancelPolled; }
    void SetCancelCommand() override { mCancelRequested = true; }
    void ProgressBegin() override {}
    void ProgressDone() override {}
    void WaitBegin(const char* text) override { SetStatus(text); }
    void WaitDone() override {}
    void SetStatus(const char* text) override;
    void ClearStatus() override { SetStatus(""); }
    void DivideSection(int) override {}
    void UpdateSection(const char*, const char*) override {}
    void CloseSection() override {}
    int ComputePercent(int) { return 0; }

private:
    KString mTitle;
    KString mValue;
    int mPercent = 0;
    bool mCancelRequested = false;
    bool mCancelPolled = false;
};

/// A new progress, released with Destroy.
IProgress* KProgressCreate();
/// The one that readers and writers report to.
IProgress* KGetGlobalProgress();

} // namespace ozaplugins_200602_KBaselib
