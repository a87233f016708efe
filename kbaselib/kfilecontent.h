#pragma once

#include <cstddef>
#include <string_view>

namespace ozaplugins_200602_KBaselib {

// To find equal contents among many files: the marks first, and then a look at the whole.

/// A number that tells most contents apart, made of their size and first block.
std::size_t KGetContentMark(std::string_view content);
/// The same for a file; 0 for one that can't be read.
std::size_t KGetContentMark(const char* path);

/// Whether a file can be read, and holds exactly this.
bool KHasContent(const char* path, std::string_view content);
/// Whether both files can be read, and hold the same.
bool KHaveSameContent(const char* path, const char* otherPath);

} // namespace ozaplugins_200602_KBaselib
