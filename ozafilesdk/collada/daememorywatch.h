#pragma once

#include "kbaselib/kalloc.h"

#include <libxml/xmlerror.h>

namespace ozaplugins_200602 {

/// Hears while it lives when the XML library runs out of memory. The library goes on then: what it makes may
/// lack something, and what it reads may end with another error.
class DAE_MemoryWatch {
public:
    DAE_MemoryWatch();
    ~DAE_MemoryWatch();
    DAE_MemoryWatch(const DAE_MemoryWatch&) = delete;
    DAE_MemoryWatch& operator=(const DAE_MemoryWatch&) = delete;

    /// Whether it has, or the SDK.
    bool IsMemoryLow() const { return mHasFailed || OzaSdkIsMemoryLow(); }

private:
    static void HearError(void* watch, xmlErrorPtr error);

    // Those of the host.
    xmlStructuredErrorFunc mOldHandler;
    void* mOldContext;
    bool mHasFailed = false;
};

} // namespace ozaplugins_200602
