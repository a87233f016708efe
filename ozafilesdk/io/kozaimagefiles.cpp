#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kfile.h"
#include "kbaselib/kfilecontent.h"
#include "kbaselib/kpath.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <string_view>
#include <sys/stat.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KString GetImagePath(const char* fileName, const char* imageName) {
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(fileName));
    for (const KString& name : {KString(imageName), ExtractFileName(imageName, true)}) {
        const KString path = MakeFullPath(folder, name);
        if (FileIsRegular(path))
            return path;
    }
    return imageName;
}

// What is an image.

static bool HasImageExtension(const char* path) {
    constexpr std::string_view kExtensions[] = {
        "als",  "avi", "bmp",  "bw",  "cin", "dds",  "dib",  "dpx",  "exr",  "flc", "fli",
        "gif",  "hdr", "icb",  "ico", "iff", "ilbm", "j2k",  "jfif", "jp2",  "jpe", "jpeg",
        "jpg",  "ktx", "ktx2", "lbm", "m4v", "mkv",  "mov",  "mp4",  "mpeg", "mpg", "pbm",
        "pct",  "pcx", "pfm",  "pgm", "pic", "pict", "pix",  "png",  "pnm",  "ppm", "psb",
        "psd",  "pvr", "qt",   "ras", "rgb", "rgba", "rla",  "rpf",  "sgi",  "tga", "tif",
        "tiff", "tx",  "vda",  "vst", "vtf", "webm", "webp", "wmv",  "xbm",  "xpm", "yuv",
    };
    const KString extension = ExtractFileExtension(path).Lower();
    return std::ranges::find(kExtensions, std::string_view(extension)) != std::end(kExtensions);
}

static bool BeginsLikeImage(const char* path) {
    using namespace std::string_view_literals;
    // A '?' stands for any byte.
    constexpr std::string_view kBeginnings[] = {
        "\x89PNG\r\n\x1a\n"sv,
        "GIF87a"sv,
        "GIF89a"sv,
        "\xff\xd8\xff"sv,
        "BM????\0\0\0\0"sv,
        "II*\0"sv,
        "MM\0*"sv,
        "8BPS"sv,
        "#?RADIANCE"sv,
        "\x76\x2f\x31\x01"sv,
        "DDS "sv,
        "\x01\xda\x00"sv,
        "\x01\xda\x01"sv,
        "SDPX"sv,
        "XPDS"sv,
        "\x80\x2a\x5f\xd7"sv,
        "FOR4????CIMG"sv,
        "FORM????ILBM"sv,
        "RIFF????WEBP"sv,
        "RIFF????AVI "sv,
        "????ftyp"sv,
        "????moov"sv,
        "\0\0\x01\xba"sv,
        "\x1a\x45\xdf\xa3"sv,
    };
    KFile file;
    if (!FileIsRegular(path) || !file.Open(path, kFileRead, false))
        return false;
    char block[16];
    const std::string_view start(block, file.Read(block, sizeof(block)));
    return std::ranges::any_of(kBeginnings, [start](std::string_view beginning) {
        return std::ranges::equal(
            beginning, start.substr(0, beginning.size()),
            [](char expected, char found) { return expected == '?' || expected == found; });
    });
}

bool IsImageFile(const char* path) {
    const std::unique_ptr<char, decltype(&std::free)> target(realpath(path, nullptr), &std::free);
    return target && (HasImageExtension(target.get()) || BeginsLikeImage(target.get()));
}

// Copies.

/// Copies an image to a name that is free. Whoever looks there finds the whole copy or none.
static kNaming CopyToFreeName(const char* path, const char* copy) {
    const KString fresh = GetTempName(ExtractDirectoryFromFilePath(copy), ".oza-");
    const kNaming result = KCopyFile(fresh, path) ? KGiveFreeName(fresh, copy) : kNamingFailed;
    KFile::Remove(fresh);
    return result;
}

void KOzaImageCopies::Begin(const char* fileName, int longestName) {
    mFolder = ExtractDirectoryFromFilePath(KFullPath(fileName));
    mLongestName = longestName;
    mNames.clear();
    mNumbers.clear();
    mTakenNames.clear();
}

KString KOzaImageCopies::GetName(const char* path) {
    KString& name = mNames[KFullPath(path)];
    if (name.IsEmpty()) {
        name = FindName(path);
        mTakenNames.insert(name.Lower());
    }
    return name;
}

bool KOzaImageCopies::IsTaken(const KString& name) const { return mTakenNames.contains(name.Lower()); }

/// A name that no other image has, and a copy of the image there. When none can be made, no file has the
/// name; that of a missing image may belong to any.
KString KOzaImageCopies::FindName(const char* path) {
    const std::size_t mark = IsImageFile(path) ? KGetContentMark(path) : 0;
    // Short names lose a letter for each digit, so thousands of images may come to the same ones.
    int number = FindNumber(path, mark, 0, 1);
    for (int first = 1; number < 0; first *= 10)
        number = FindNumber(path, mark, first, 10 * first);
    return GetNumberedName(path, number);
}

/// The number in that range which gives such a name; -1 when all are taken.
int KOzaImageCopies::FindNumber(const char* path, std::size_t mark, int first, int end) {
    const std::pair<KString, int> range(GetNumberedName(path, first).Lower(), end);
    Numbers& numbers = mNumbers.try_emplace(range, first).first->second;
    if (mark == 0) {
        while (numbers.FirstFree < end && IsTaken(GetNumberedName(path, numbers.FirstFree)))
            ++numbers.FirstFree;
        return numbers.FirstFree < end ? numbers.FirstFree : -1;
    }

    // A file that was passed for another image may be this one's copy, from an earlier export.
    const auto isCopy = [&](const KString& name) {
        return !IsTaken(name) && KHaveSameContent(MakeFullPath(mFolder, name), path);
    };
    const auto [begin, last] = numbers.Passed.equal_range(mark);
    for (auto passed = begin; passed != last; ++passed) {
        const int number = passed->second;
        if (isCopy(GetNumberedName(path, number))) {
            numbers.Passed.erase(passed);
            return number;
        }
    }

    for (; numbers.Next < end; ++numbers.Next) {
        const KString name = GetNumberedName(path, numbers.Next);
        const KString copy = MakeFullPath(mFolder, name);
        struct stat facts;
        if (IsTaken(name))
            continue;
        // A link that leads nowhere has its name, too. After a failure, the next number would do no better.
        if (lstat(copy, &facts) != 0 && CopyToFreeName(path, copy) != kNameTaken)
            return numbers.Next;
        if (isCopy(name))
            return numbers.Next;
        numbers.Passed.emplace(KGetContentMark(copy), numbers.Next);
    }
    return -1;
}

/// The name of the image with the number behind it; 0 is none.
KString KOzaImageCopies::GetNumberedName(const char* path, int number) const {
    const KString name = ExtractFileName(path, true);
    if (number == 0)
        return name;
    const KString stem = ExtractFileName(path, false);
    const KString ending = KString(number) + name.Mid(stem.GetLen());
    const bool isShort = name.GetLen() <= mLongestName && ending.GetLen() < mLongestName;
    return (isShort ? CutName(stem, mLongestName - ending.GetLen()) : stem) + ending;
}

bool KOzaImageCopies::Copy(const char* path, KString& message) {
    const KString copy = MakeFullPath(mFolder, GetName(path));
    if (FileExist(copy))
        return true;
    const bool isThere = FileIsRegular(path) && FileExist(path);
    if (isThere && !IsImageFile(path)) {
        message = message + "\"" + path + "\" is not copied, as it is no image.\n";
        return false;
    }
    message = message + (isThere ? "Error writing texture file \"" : "Unable to locate texture file \"") +
              (isThere ? copy.ToChars() : path) + "\".\n";
    return false;
}

} // namespace ozaplugins_200602
