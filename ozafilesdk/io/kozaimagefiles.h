#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"

#include <map>

namespace ozaplugins_200602 {

/// What a scene calls an image that a file names. Files name images as seen from their own folder, and others
/// look elsewhere: so it is the full path when the image is found from there, and else the name as it is.
KString GetImagePath(const char* fileName, const char* imageName);

/// Copies the images of a scene into the folder of the file that a writer makes, which names them without a
/// folder. Of several images with one name, each gets a name of its own.
class KOzaImageCopies {
public:
    K_SDK_ALLOCATED

    /// Begins anew, for a file of that name.
    void Begin(const char* fileName);

    /// What the file shall call the image: the name of its copy.
    KString GetName(const char* path);

    /// Copies the image, unless its copy is there: that may be the user's own, so it is never written over.
    /// False when there is no copy afterwards; the message then gets a line that tells why.
    bool Copy(const char* path, KString& message);

private:
    KString mFolder;
    /// By the full paths of the images.
    std::map<KString, KString> mNames;
    /// The names that are taken, each with the number to try next when it is wanted again.
    ozaplugins_200602_KBaselib::KCharPtrSet mNumbers;
};

} // namespace ozaplugins_200602
