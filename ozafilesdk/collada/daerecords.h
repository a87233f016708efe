#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/knamespaces.h"

#include <deque>

namespace ozaplugins_200602 {

/// What a document defines under ids. The table owns its records, and they stay in place.
///
/// Of several with one id, all are there, and the first answers for it.
template <typename Record> class DAE_Records {
public:
    /// A new record, to be filled.
    Record& Add(const char* id) {
        mById.Add(id, &mRecords.emplace_back());
        return mRecords.back();
    }
    /// Null when there is none.
    Record* Find(const char* id) const { return mById.Find(id); }

    bool IsEmpty() const { return mRecords.empty(); }
    auto begin() { return mRecords.begin(); }
    auto end() { return mRecords.end(); }

private:
    std::deque<Record, KSdkAllocator<Record>> mRecords;
    ozaplugins_200602_KBaselib::KNameMap<Record> mById{true};
};

} // namespace ozaplugins_200602
