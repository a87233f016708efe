#pragma once

#include <cstddef>

namespace ozaplugins_200602_KBaselib {

/// A number that tells most files apart, made of their size and first block, to find equal ones among many.
/// 0 for a file that can't be read.
std::size_t KGetContentMark(const char* path);

/// Whether both files can be read, and hold the same.
bool KHaveSameContent(const char* path, const char* otherPath);

} // namespace ozaplugins_200602_KBaselib
