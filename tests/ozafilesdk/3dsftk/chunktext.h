#pragma once

#include <string>

/// What the bytes of a 3DS file hold, a line for each chunk, with the chunks in it indented. It goes by the
/// format alone: no part of the toolkit, which may err in both directions, has a say.
std::string Describe3ds(const std::string& bytes);
