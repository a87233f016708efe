#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

#include <map>
#include <set>
#include <utility>

namespace ozaplugins_200602 {

/// What a scene calls an image that a file names. Files name images as seen from their own folder, and others
/// look elsewhere: so it is the full path when the image is found from there, and else the name as it is. An
/// image whose folders are those of another machine may lie beside the file.
KString GetImagePath(const char* fileName, const char* imageName);

/// Whether a file is an image or a film, by its extension or by how it begins. Scenes come from strangers,
/// and may name any file as an image: only one that is may leave this machine with them. Of a link, the file
/// that it leads to counts.
bool IsImageFile(const char* path);

/// Copies the images of a scene into the folder of the file that a writer makes, which names them without a
/// folder. Of several images with one name, each gets a name of its own, and so does one whose name another
/// file in the folder has: that may be the user's own, so it is never written over.
class KOzaImageCopies {
public:
    K_SDK_ALLOCATED

    /// Begins anew, for a file of that name. Where the format has room for short names only, those that fit
    /// stay that short with a number, too.
    void Begin(const char* fileName, int longestName = 0);

    /// What the file shall call the image: the name of its copy, which the first call makes. Until then,
    /// another program may take the name.
    KString GetName(const char* path);

    /// The same, for what it tells: false when there is no copy, and the message then gets a line that says
    /// why. Of an image that is missing, whatever has its name counts as the copy.
    bool Copy(const char* path, KString& message);

private:
    /// How far the images have come whose names are the same but for a number of so many digits. Without one,
    /// it is 0.
    struct Numbers {
        explicit Numbers(int first) : FirstFree(first), Next(first) {}

        /// Whatever comes before it, another image has.
        int FirstFree;
        /// Whatever comes before it, another image has, or another file.
        int Next;
        /// Those that other files have, by the marks of their contents.
        std::multimap<std::size_t, int> Passed;
    };

    bool IsTaken(const KString& name) const;
    KString FindName(const char* path);
    int FindNumber(const char* path, std::size_t mark, int first, int end);
    KString GetNumberedName(const char* path, int number) const;

    KString mFolder;
    int mLongestName = 0;
    /// By the full paths of the images.
    std::map<KString, KString> mNames;
    /// By their first names and where they end. In lower case, as all taken names: a disk may take no notice
    /// of it.
    std::map<std::pair<KString, int>, Numbers> mNumbers;
    std::set<KString> mTakenNames;
};

} // namespace ozaplugins_200602
