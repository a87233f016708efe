#pragma once

#include "kbaselib/kstring.h"

#include <map>
#include <memory>
#include <string_view>

namespace ozaplugins_200602_KBaselib {

/// A settings file: sections of keys with their values, compared ignoring case.
///
///     [Section]
///     key = value ; comment
///
/// A value is one line without ';'; longer text is cut at its first line break. Either every call works on
/// the file itself, so that it sees and leaves the newest state, or all work on a copy in memory, which the
/// destructor writes back, sorted and without comments, when something was set. Writing puts the whole text
/// beside the old file and then replaces that, so a failure leaves the old file in place; where nothing would
/// change, it isn't written. Links stay links, and a file keeps its rights. Nothing waits for the disk, so a
/// power cut soon afterwards may cost the settings.
class KConfigFile {
public:
    K_SDK_ALLOCATED

    /// The file lies in the configuration directory. A name that begins with '@' stands for one file per
    /// computer: "@Application.txt" is "<computer name>.Application.txt".
    KConfigFile(const char* name, bool inMemory);

    /// Never in memory.
    KConfigFile(const char* name, const char* directory);
    ~KConfigFile();
    KConfigFile(const KConfigFile&) = delete;
    KConfigFile& operator=(const KConfigFile&) = delete;

    /// The value, or the default (possibly null) when the key is missing. Valid until the next call.
    const char* Get(const char* section, const char* key, const char* defaultValue);

    /// Replaces the value or adds it at the end of the section. False when the file could not be written, or
    /// has no form for a text: a ';' anywhere, '=' or brackets in a key, ']' in a section, a value that
    /// begins with
    /// '='.
    bool Set(const char* section, const char* key, const char* value, const char* comment);

    /// Sets the value only when the key is missing.
    bool GetOrSet(const char* section, const char* key, const char* value, const char* comment);

    /// Removes every section. In memory alone, this does not count as a change to write back.
    void ClearFile();

private:
    struct IgnoringCase {
        bool operator()(const KString& a, const KString& b) const;
    };
    template <typename T>
    using Named =
        std::map<KString, T, IgnoringCase, ozaplugins_200602::KSdkAllocator<std::pair<const KString, T>>>;
    using Entries = Named<KString>;
    struct Sections : Named<Entries> {
        K_SDK_ALLOCATED
    };

    void SetNames(const char* name, const char* directory);
    bool ReadSections(Sections& sections) const;
    static const KString* Find(const Sections& sections, const char* section, const char* key);
    bool WriteSections(const Sections& sections) const;
    bool SetInFile(std::string_view section, std::string_view key, std::string_view value,
                   const char* comment) const;
    bool ReplaceFile(std::string_view text) const;

    KString mFileName;
    KString mValue;

    // In memory only. A file that could not be read is not replaced by what was set since.
    std::unique_ptr<Sections> mSections;
    bool mIsReadable = true;
    bool mModified = false;
};

/// Numbers and texts in one section of one settings file. The group arguments have no effect: the section is
/// the one given to Connect.
class KRegistry {
public:
    /// The file lies in the configuration directory and is read at every access. Always true.
    bool Connect(const char* fileName, const char* section);

    /// Always true.
    bool Close();

    /// The default when the key is missing or, for numbers, its text does not begin with one.
    int ReadInt(const char* group, const char* key, int defaultValue);
    float ReadFloat(const char* group, const char* key, float defaultValue);
    KString& ReadString(const char* group, const char* key, const char* defaultValue, KString& value);

    /// False when nothing is connected or the file could not be written. Real numbers keep six decimals.
    bool WriteInt(const char* group, const char* key, int value);
    bool WriteFloat(const char* group, const char* key, float value);
    bool WriteString(const char* group, const char* key, const char* value);

private:
    const char* Find(const char* key);

    KString mSection;
    std::unique_ptr<KConfigFile> mConfigFile;
};

} // namespace ozaplugins_200602_KBaselib
