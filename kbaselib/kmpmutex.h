#pragma once

#include "kbaselib/kalloc.h"

#include <mutex>

namespace ozaplugins_200602_KBaselib {

/// A mutex that its owner may lock again, as often as it unlocks it.
class KMpMutex {
public:
    K_SDK_ALLOCATED

    explicit KMpMutex(bool locked = false) {
        if (locked)
            Lock();
    }

    void Lock() { mMutex.lock(); }
    void Unlock() { mMutex.unlock(); }

private:
    std::recursive_mutex mMutex;
};

/// Holds a mutex locked for as long as it lives.
class KMpMutexLock {
public:
    explicit KMpMutexLock(KMpMutex& mutex) : mMutex(mutex) { mMutex.Lock(); }
    ~KMpMutexLock() { mMutex.Unlock(); }
    KMpMutexLock(const KMpMutexLock&) = delete;
    KMpMutexLock& operator=(const KMpMutexLock&) = delete;

private:
    KMpMutex& mMutex;
};

} // namespace ozaplugins_200602_KBaselib
