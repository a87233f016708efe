/*
 * Takes paths apart by position and puts new ones together as KString. Small finders locate the
 * file name, the extension, the end of the directory and the drive in a string_view, and the
 * extracting functions cut there. Cleaning splits a path into names, lets each ".." cancel a name
 * before it and joins the rest with '/'. Full and relative paths build on this and put the current
 * directory in front of a relative path, so their results depend on the process's state at that
 * moment. Views own no characters: the text that they were made from must outlive them, also while
 * names wait in a list.
 */
#include "kbaselib/kpath.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <unistd.h>
#include <vector>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

using Text = std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>>;
using Names = std::vector<std::string_view, KSdkAllocator<std::string_view>>;

static constexpr std::size_t kNone = std::string_view::npos;
static constexpr char kSeparators[] = "/\\";

// A string_view must not be made from null, so null becomes the empty text here, and the functions
// that start with View accept it.
static std::string_view View(const char* text) { return text ? text : ""; }
static KString ToString(std::string_view text) { return KString(text.data(), static_cast<int>(text.size())); }
static bool IsSeparator(char c) { return c == '/' || c == '\\'; }

// Where the file name of a path begins.
static std::size_t FindFileName(std::string_view path) { return path.find_last_of(kSeparators) + 1; }

// The last '.' of the file name.
static std::size_t FindExtension(std::string_view path) {
    // A '.' in a directory is no extension: in /a.b/c the point is at 2 but the file name starts
    // at 5. Without a separator, FindFileName gets npos + 1, which wraps to 0, so the whole path
    // is the file name.
    const std::size_t point = path.rfind('.');
    return point != kNone && point >= FindFileName(path) ? point : kNone;
}

// The separator that ends the directory: a '/' goes before any '\', which may belong to a name.
static std::size_t FindDirectoryEnd(std::string_view path) {
    const std::size_t slash = path.rfind('/');
    return slash != kNone ? slash : path.rfind('\\');
}

static std::size_t FindNextSeparator(std::string_view path, std::size_t start) {
    const std::size_t slash = path.find('/', start);
    return slash != kNone ? slash : path.find('\\', start);
}

static KString Join(std::string_view directory, std::string_view name) {
    const bool needsSeparator = !directory.empty() && !IsSeparator(directory.back());
    return ToString(directory) + (needsSeparator ? "/" : "") + ToString(name);
}

// Empty names are left out, so "/a//b/" gives a and b. The views point into path.
static Names SplitNames(std::string_view path) {
    Names names;
    for (std::size_t end, start = 0; start < path.size(); start = end + 1) {
        // When no separator follows, the last name ends with the path; start then becomes size +
        // 1, which ends the loop.
        end = std::min(path.find_first_of(kSeparators, start), path.size());
        if (end > start)
            names.push_back(path.substr(start, end - start));
    }
    return names;
}

KString ExtractFileName(const char* path, bool keepExtension) {
    std::string_view name = View(path);
    name.remove_prefix(FindFileName(name));
    // Without a '.', rfind gives npos and substr keeps the whole name. "a.tar.gz" becomes "a.tar",
    // and ".profile" becomes "".
    return ToString(keepExtension ? name : name.substr(0, name.rfind('.')));
}

KString ExtractFileExtension(const char* path) {
    const std::string_view text = View(path);
    const std::size_t point = FindExtension(text);
    return point == kNone ? KString() : ToString(text.substr(point + 1));
}

KString CutName(const KString& name, int length) {
    length = std::clamp(length, 0, name.GetLen());
    // A byte of the form 10xxxxxx continues a character, so a cut in front of it would split that
    // one. In "aé" (61 C3 A9) a length of 2 would cut before A9 and goes back to 1. At full length
    // the byte looked at is the terminator, which stops the loop at once.
    while (length > 0 && (name.ToChars()[length] & 0xC0) == 0x80)
        --length;
    return name.Left(length);
}

KString ExtractDirectory(const char* path) {
    const std::string_view text = View(path);
    const std::size_t end = FindDirectoryEnd(text);
    // A separator at 0 is the root itself, and cutting before it would leave "". Without any
    // separator end is npos, and substr returns the whole path.
    return end == 0 ? KString("/") : ToString(text.substr(0, end));
}

KString ExtractDirectoryFromFilePath(const char* path) {
    return FindDirectoryEnd(View(path)) == kNone ? KString() : ExtractDirectory(path);
}

KString ExtractParentDirectory(const char* path, int level) {
    if (level < 0)
        return ExtractDirectory(path);

    const std::string_view text = View(path);
    std::size_t start = 0;
    for (int i = 0; i <= level; ++i) {
        // The server and the share of a network path are passed in one step.
        const bool isNetworkPath = i == 0 && text.substr(0, 2) == "\\\\";
        // For "\\server\share\dir" the search starts at the second '\', at 1, and goes on over
        // those at 8 and 14, so that level 0 is dir.
        std::size_t separator = isNetworkPath ? 1 : FindNextSeparator(text, start);
        for (int names = isNetworkPath ? 2 : 0; names > 0 && separator != kNone; --names)
            separator = text.find_first_of(kSeparators, separator + 1);

        if (separator == kNone)
            return KString().Invalidate();
        start = separator + 1;
    }
    // For the last name the search gives npos; npos - start still reaches past the end, and substr
    // stops there.
    return ToString(text.substr(start, FindNextSeparator(text, start) - start));
}

// How much of the path names its drive. A ':' behind a separator belongs to a name.
static std::size_t GetDriveLength(std::string_view path) {
    // Only the first name is searched: "C:/a" gives 2, while the ':' in "dir/a:b" counts for
    // nothing.
    const std::size_t colon = path.substr(0, path.find_first_of(kSeparators)).rfind(':');
    if (colon != kNone)
        return colon + 1;

    const bool isNetworkPath = path.size() > 2 && IsSeparator(path[0]) && path[1] == path[0];
    if (!isNetworkPath)
        return 0;
    const std::size_t shareStart = path.find_first_of(kSeparators, 2);
    if (shareStart == kNone)
        return 0;
    // The separator behind the share is not included: "//server/share/x" gives 14. When nothing
    // follows the share, min turns npos into the length of the path.
    return std::min(path.find_first_of(kSeparators, shareStart + 1), path.size());
}

KString ExtractDrive(const char* path) {
    const std::string_view text = View(path);
    return ToString(text.substr(0, GetDriveLength(text))).Upper();
}

KString ChangeFileExtension(const char* path, const char* extension) {
    const std::string_view text = View(path);
    return ToString(text.substr(0, FindExtension(text))) + extension;
}

bool TestFileExtension(const char* path, const char* extension) {
    return ExtractFileExtension(path).CompareNoCase(extension) == 0;
}

bool TestKVFileExtension(const char* path) { return TestFileExtension(path, "oza"); }

// The root that a path of another system begins with, "C:" before a separator or "\\". Such a path is no
// name in a folder here.
static std::string_view GetForeignRoot(std::string_view path) {
    // The size is tested first because path[2] is read. "C:f", with no separator behind the colon,
    // has no root here, although GetDriveLength does find a drive in it.
    const bool hasDrive = path.size() > 2 && kToLower(path[0]) >= 'a' && kToLower(path[0]) <= 'z' &&
                          path[1] == ':' && IsSeparator(path[2]);
    return path.substr(0, hasDrive || path.starts_with("\\\\") ? 2 : 0);
}

KString MakeFullPath(const char* directory, const char* name) {
    if (View(name).substr(0, 1) == "/" || !GetForeignRoot(View(name)).empty())
        return name;
    return KCleanPath(Join(View(directory), View(name)));
}

// The names that a path leads through, behind the ".." that nothing cancels.
struct CleanNames {
    Names Kept;
    // The first Climbs entries of Kept are "..", and none comes after them.
    std::size_t Climbs = 0;
};

static CleanNames CleanUpNames(std::string_view path) {
    CleanNames clean;
    for (const std::string_view name : SplitNames(path)) {
        if (name == ".")
            continue;
        // More names than climbs means that the last one is a real name, which ".." takes away.
        // For "a/../../b" the first ".." removes a, the second finds nothing to remove and is
        // kept, and the result is "../b" with one climb.
        if (name == ".." && clean.Kept.size() > clean.Climbs) {
            clean.Kept.pop_back();
            continue;
        }
        clean.Kept.push_back(name);
        clean.Climbs += name == "..";
    }
    return clean;
}

static KString CleanPath(std::string_view text) {
    const std::string_view root = GetForeignRoot(text);
    // A drive root counts as absolute, as GetForeignRoot accepts it only with a separator behind
    // it. "\\" does not, so no '/' is put between it and the host.
    const bool isAbsolute = text.substr(root.size()).starts_with('/') || root.ends_with(':');

    const CleanNames clean = CleanUpNames(text.substr(root.size()));
    if (clean.Climbs > 0 && (isAbsolute || !root.empty()))
        return KString();
    // "/." ends as "/" and "C:/a/.." as "C:/", since a root remains even when no name does.
    if (clean.Kept.empty())
        return isAbsolute ? ToString(root) + "/" : KString().Invalidate();

    Text cleaned(root);
    for (const std::string_view name : clean.Kept) {
        // The first name gets a '/' only in an absolute path: "\\host\tex" becomes "\\host/tex",
        // and "a\b" becomes "a/b".
        if (isAbsolute || cleaned.size() > root.size())
            cleaned += '/';
        cleaned += name;
    }
    return ToString(cleaned);
}

KString KCleanPath(const char* path) {
    return kWithoutMemory(KString(nullptr), [path] { return CleanPath(View(path)); });
}

KString KFullPath(const char* path) {
    // The order matters: null is not relative, so it goes to KCleanPath before GetForeignRoot
    // would make a view of it.
    if (!GetIsRelativePath(path) || !GetForeignRoot(path).empty())
        return KCleanPath(path);
    return KCleanPath(Join(View(KGetCurrentDirectory()), path));
}

// The directory of a file, from the root of its drive.
static KString ExtractFullDirectory(std::string_view path) {
    const std::size_t driveLength = GetDriveLength(path);
    const bool isRooted = driveLength > 0 || (!path.empty() && IsSeparator(path[0]));
    // The file name can start inside the drive: in "//server/share" it starts at 9, but the drive
    // is 14 long. Without max, end - driveLength would wrap below 0.
    const std::size_t end = std::max(driveLength, FindFileName(path));
    const std::string_view directory = path.substr(driveLength, end - driveLength);
    return isRooted ? ToString(directory) : Join(View(KGetCurrentDirectory()), directory);
}

// From the directory of one file to that of another, both from the root.
static KString RelateDirectories(const KString& reference, const KString& target) {
    // At the root, ".." is the root.
    const CleanNames fromNames = CleanUpNames(View(reference)), toNames = CleanUpNames(View(target));
    // Leading ".." are skipped on both sides, so that only real names are compared.
    const std::span from = std::span(fromNames.Kept).subspan(fromNames.Climbs);
    const std::span to = std::span(toNames.Kept).subspan(toNames.Climbs);
    // Both iterators stop at the first names that differ, or where the shorter list ends. From
    // /a/b/ to /a/c/d/ they stop at b and c: one "../" leads out of b, then "c/d/" leads down.
    // Equal directories give "".
    const auto [firstUp, firstDown] = std::mismatch(from.begin(), from.end(), to.begin(), to.end());

    Text relative;
    for (auto name = firstUp; name != from.end(); ++name)
        relative += "../";
    for (auto name = firstDown; name != to.end(); ++name)
        relative.append(*name) += '/';
    return ToString(relative);
}

KString GetRelativePath(const char* reference, const char* target) {
    // ExtractDrive answers in upper case, so c: and C: are the same drive.
    if (!target || !*target || ExtractDrive(target) != ExtractDrive(reference))
        return target;

    const KString from = ExtractFullDirectory(View(reference)), to = ExtractFullDirectory(target);
    return kWithoutMemory(KString(nullptr), [&] { return RelateDirectories(from, to); }) +
           ExtractFileName(target, true);
}

KString GetRelativeFilePath(const char* reference, const char* target) {
    return KCleanPath(GetRelativePath(reference, target));
}

// Only '/' is looked at, so "" and "C:/x" count as relative too; KFullPath therefore asks for a
// foreign root as well.
bool GetIsRelativePath(const char* path) { return path && *path != '/'; }

bool IsPathHidden(const char* path) {
    const KString name = ExtractFileName(path, false);
    // ".profile" loses everything from its last '.' and is found by being empty, ".a.b" becomes
    // ".a" and is found by its '.'. The test for empty comes first, so that name[0] exists.
    return name.IsEmpty() || name[0] == '.';
}

bool KTranslateSubPath(KString& out, const char* path, const char* oldBase, const char* newBase) {
    if (!path || !*path || !oldBase || !*oldBase || !newBase || !*newBase)
        return false;

    // Directories that the path shares with the old base are replaced, each of them whole.
    std::size_t rest = 0;
    // With /old/tex/a.png and /old/scene.oza the texts agree up to "/old/", so rest is 5 and
    // "tex/a.png" is kept. A name that agrees only in part does not move rest.
    for (std::size_t i = 0; path[i] && path[i] == oldBase[i]; ++i)
        if (IsSeparator(path[i]))
            rest = i + 1;

    const char* slash = std::strchr(newBase, '/');
    const bool hasDirectory = slash && slash[1];
    // The directory keeps its last '/', so the rest of the path can follow directly. strrchr finds
    // one here, as strchr already did.
    const std::size_t directoryLength = hasDirectory ? std::strrchr(newBase, '/') + 1 - newBase : 0;
    out = hasDirectory ? KString(newBase, static_cast<int>(directoryLength)) + (path + rest) : KString(path);
    return hasDirectory;
}

void GetNameAndIndex(const KString& text, KString& name, int& index) {
    const int open = text.ReverseFind('(');
    // An open of 0 or more also means that text has a last character to read.
    const bool hasIndex = open >= 0 && text[text.GetLen() - 1] == ')';
    // Reading stops at the ')', and "Joint()" gives 0. The index is read before name is written,
    // which matters when name and text are the same string.
    index = hasIndex ? kTextToInt(text.ToChars() + open + 1) : 0;
    name = hasIndex ? text.Left(open) : text;
}

KString KGetCurrentDirectory() {
    // Given no buffer, getcwd allocates one as long as the path needs, and the caller has to free
    // it. On failure it is null, which free accepts.
    char* directory = getcwd(nullptr, 0);
    const KString text = directory ? directory : "";
    std::free(directory);
    return text;
}

KString KGetCurrentDirectoryWithHostName() {
    char hostName[256];
    const bool isKnown = gethostname(hostName, sizeof(hostName)) == 0;
    return KString(isKnown ? hostName : "?") + ":" + KGetCurrentDirectory();
}

bool KPathUtilities::ConvertFromHFSToPOSIX(const char*, KString&) { return false; }
bool KPathUtilities::ConvertFromHFSToWindows(const char*, KString&) { return false; }
bool KPathUtilities::ConvertFromPOSIXToHFS(const char*, KString&) { return false; }
bool KPathUtilities::ConvertFromPOSIXToWindows(const char*, KString&) { return false; }
bool KPathUtilities::ConvertFromWindowsToHFS(const char*, KString&) { return false; }
bool KPathUtilities::ConvertFromWindowsToPOSIX(const char*, KString&) { return false; }

} // namespace ozaplugins_200602_KBaselib
