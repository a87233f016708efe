#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

namespace ozaplugins_200602 {

/// What a scene calls an image that a file names. Files name images as seen from their own folder, and others
/// look elsewhere: so it is the full path when the image is found from there, and else the name as it is.
KString GetImagePath(const char* fileName, const char* imageName);

} // namespace ozaplugins_200602
