#pragma once

#include "kbaselib/kstring.h"

/// Paths as text: taking them apart, joining, cleaning and relating them.
///
/// Both '/' and '\' separate names in a path that is read; what is built has '/'. Paths may have any length.
/// Except for the current directory, nothing here looks at the disk.
namespace ozaplugins_200602_KBaselib {

/// The text after the last separator. Without its extension, a name is cut at its last '.'.
KString ExtractFileName(const char* path, bool keepExtension);

/// The text after the last '.' of the file name, "" when it has none.
KString ExtractFileExtension(const char* path);

/// As much of a name as fits into so many bytes. Half a character of UTF-8 would spoil it, so each stays
/// whole.
KString CutName(const KString& name, int length);

/// The text before the last separator, "/" for what lies in the root. A path without one is returned whole by
/// the first, "" by the second.
KString ExtractDirectory(const char* path);
KString ExtractDirectoryFromFilePath(const char* path);

/// The name that follows separator number level + 1: /a/b/c/f.txt has a at level 0 and f.txt at level 3. A
/// leading "\\server\share\" counts as one separator. Invalid when the path has too few; level -1 is
/// ExtractDirectory.
KString ExtractParentDirectory(const char* path, int level);

/// In upper case, "C:" of c:/dir/f or the "\\SERVER\SHARE" that a network path begins with; else "".
KString ExtractDrive(const char* path);

/// The extension is given with its '.', as ".tmp"; a path without one gets it.
KString ChangeFileExtension(const char* path, const char* extension);

/// Compares ignoring case; the extension is given without its '.', and "" asks for a path that has none.
bool TestFileExtension(const char* path, const char* extension);

/// Whether the path names a file of the system's own format, ".oza".
bool TestKVFileExtension(const char* path);

/// The name in the directory, cleaned.
/// An absolute name stays as it is, also one of another system, as "C:\tex" and "\\host\tex" are: there is
/// no folder here that it could lie in.
KString MakeFullPath(const char* directory, const char* name);

/// The path without ".", "..", doubled and trailing separators; only the ".." at the start of a relative path
/// remain, and a "\\" in front. "" for a path that climbs above the root, and the invalid string for a
/// relative path to nowhere else (a/..).
KString KCleanPath(const char* path);

/// The cleaned path, from the root: a relative one is taken from the current directory.
KString KFullPath(const char* path);

/// Where target lies as seen from the directory of the file reference: ../maps/wood.tif. The target itself
/// when the two are on different drives. Relative paths are taken from the current directory.
KString GetRelativePath(const char* reference, const char* target);

/// The same, cleaned.
KString GetRelativeFilePath(const char* reference, const char* target);

/// Whether the path does not begin with '/'; false for null.
bool GetIsRelativePath(const char* path);

/// Whether the file name, without its extension, is empty or begins with '.'.
bool IsPathHidden(const char* path);

/// Moves a path from beside the file oldBase to beside the file newBase: /old/tex/a.png becomes
/// /new/tex/a.png. False when newBase names no directory (out is the path then) or a text is missing (out
/// stays).
bool KTranslateSubPath(KString& out, const char* path, const char* oldBase, const char* newBase);

/// Splits "Joint(7)" into "Joint" and 7. A text without such an end is all name, with index 0.
void GetNameAndIndex(const KString& text, KString& name, int& index);

/// "" when it cannot be read.
KString KGetCurrentDirectory();

/// As host:/directory; "?:" stands for an unknown host.
KString KGetCurrentDirectoryWithHostName();

/// Conversions between the path styles of platforms. This platform has none of them: they return false and
/// leave the result alone.
class KPathUtilities {
public:
    static bool ConvertFromHFSToPOSIX(const char* source, KString& result);
    static bool ConvertFromHFSToWindows(const char* source, KString& result);
    static bool ConvertFromPOSIXToHFS(const char* source, KString& result);
    static bool ConvertFromPOSIXToWindows(const char* source, KString& result);
    static bool ConvertFromWindowsToHFS(const char* source, KString& result);
    static bool ConvertFromWindowsToPOSIX(const char* source, KString& result);
};

} // namespace ozaplugins_200602_KBaselib
