#pragma once

#include <string>

/// Expects the text of a file that stands below the folder of these tests. Where a change is meant, a run
/// with RENEW_STORED_FILES=1 writes the file anew: review what became of it.
void ExpectStored(const std::string& text, const char* path);
