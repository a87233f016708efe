#pragma once

#include "kbaselib/kalloc.h"

#include <vector>

namespace ozaplugins_200602 {

/// A std::vector whose memory comes from the hooks. See kalloc.h for what happens when there is none.
template <typename T> using KSdkVector = std::vector<T, KSdkAllocator<T>>;

} // namespace ozaplugins_200602
