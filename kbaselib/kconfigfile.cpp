/*
 * Reads and writes settings files of [section] headings and key = value lines, in which ';' begins
 * a remark. A KConfigFile with mSections reads the file once when it is made, answers Get and Set
 * from there and writes changes back when it is destroyed. One without them reads the file for
 * each Get and lets InsertEntry work one entry into its text for each Set. ParseLine interprets
 * the lines on both paths, and ReplaceFile writes the result. KRegistry ties a file of the second
 * kind to one section and converts numbers to and from text.
 */
#include "kbaselib/kconfigfile.h"

#include "kbaselib/kfile.h"
#include "kbaselib/kfilereplacement.h"
#include "kbaselib/klib.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/kpath.h"
#include "kbaselib/ksets.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <unistd.h>
#include <vector>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

namespace {

using Text = std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>>;

// The views point into the parsed line and are valid only as long as its text.
struct SettingsLine {
    enum EKind { eOther, eSection, eEntry };

    EKind mKind = eOther;
    std::string_view mName;
    std::string_view mValue;
};

} // namespace

// Bytes of 128 and more are letters, not blanks.
static bool IsBlank(char c) { return static_cast<unsigned char>(c) <= ' '; }

static std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && IsBlank(text.back()))
        text.remove_suffix(1);
    return text;
}

// A text as a line can hold it: more lines would be read as other entries.
static std::string_view TrimToOneLine(const char* text) {
    const std::string_view whole = text ? text : "";
    return Trim(whole.substr(0, whole.find('\n')));
}

static KString ToString(std::string_view text) { return KString(text.data(), static_cast<int>(text.size())); }

static bool IsSameName(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return kToLower(x) == kToLower(y); });
}

static SettingsLine ParseLine(std::string_view line) {
    // A ';' cuts off the rest even within a value, which is why Set refuses one there.
    line = line.substr(0, line.find(';'));
    const std::size_t equals = line.find('=');
    const std::size_t open = line.find('[');
    const std::size_t close = line.find(']', std::min(open, line.size()));

    // Brackets behind the '=' belong to a value.
    if (close != line.npos && open < equals)
        return {SettingsLine::eSection, Trim(line.substr(open + 1, close - open - 1)), {}};
    if (equals == line.npos)
        return {};

    const std::string_view name = Trim(line.substr(0, equals));
    std::string_view value = line.substr(equals);
    // Every '=' and blank in front goes, so that a == b reads as the value b. A value that starts
    // with '=' could not be read back.
    while (!value.empty() && (IsBlank(value.front()) || value.front() == '='))
        value.remove_prefix(1);
    return {SettingsLine::eEntry, name, Trim(value)};
}

using Lines = std::vector<std::string_view, KSdkAllocator<std::string_view>>;

static Lines SplitLines(std::string_view text) {
    Lines lines;
    while (!text.empty()) {
        // The last line may lack its '\n', and then ends with the text. A final '\n' makes no
        // empty line behind it.
        const std::size_t end = std::min(text.find('\n'), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// A missing file reads as an empty one. False when a file is there and cannot be read to its end.
static bool ReadText(const char* fileName, Text& text) {
    KFile file;
    // When opening fails, only a file that does not exist counts as read.
    if (!file.Open(fileName, kFileRead, true))
        return access(fileName, F_OK) != 0;

    char block[4096];
    while (const unsigned int count = file.Read(block, sizeof(block)))
        text.append(block, count);
    return !file.GetError();
}

static Text FormatSection(std::string_view name) { return "[" + Text(name) + "]\n"; }

static Text FormatEntry(std::string_view key, std::string_view value) {
    return Text(key).append(" = ").append(value) + "\n";
}

// The text of a settings file with the entry in place of the key's old line, else at the end of its section.
static Text InsertEntry(std::string_view text, std::string_view section, std::string_view key,
                        const Text& entry) {
    Text result;
    bool isSectionFound = false, isInSection = false, isWritten = false;

    for (const std::string_view line : SplitLines(text)) {
        const SettingsLine parsed = ParseLine(line);
        // Blank lines are dropped and one is put before each later section, so that repeated
        // changes do not pile them up.
        if (Trim(line).empty())
            continue;

        if (parsed.mKind == SettingsLine::eSection) {
            const bool isWanted = IsSameName(parsed.mName, section);
            // The wanted section ends here without the key. With the lines [a], x = 1 and [b],
            // setting y = 2 in a writes the new entry after x = 1, then an empty line and [b].
            if (isInSection && !isWanted && !isWritten) {
                result += entry;
                isWritten = true;
            }
            isInSection = isWanted;
            isSectionFound |= isWanted;
            if (!result.empty())
                result += '\n';
        }

        const bool isOldEntry = parsed.mKind == SettingsLine::eEntry && IsSameName(parsed.mName, key);
        // Replaces the first old line together with its remark. Later lines with the same key
        // stay, but reading takes the first one.
        if (isInSection && isOldEntry && !isWritten) {
            result += entry;
            isWritten = true;
        } else {
            result.append(line) += '\n';
        }
    }

    if (!isSectionFound) {
        if (!result.empty())
            result += '\n';
        result += FormatSection(section);
    }
    // Still open when the section is new, or when it is the last one in the file and lacks the
    // key.
    if (!isWritten)
        result += entry;
    return result;
}

bool KConfigFile::IgnoringCase::operator()(const KString& a, const KString& b) const {
    return kCompareNoCase(a, b) < 0;
}

KConfigFile::KConfigFile(const char* name, bool inMemory) {
    SetNames(name, KLib_GetConfigDirectory());
    if (inMemory)
        mSections = std::make_unique<Sections>();
    // After a failed read, mSections may hold just a part of the file. The destructor then writes
    // nothing, as that would drop the rest.
    if (mSections)
        mIsReadable = kWithoutMemory(false, [this] { return ReadSections(*mSections); });
}

KConfigFile::KConfigFile(const char* name, const char* directory) { SetNames(name, directory); }

KConfigFile::~KConfigFile() {
    // The file is made anew from the sections alone, so remarks and lines outside a section are
    // not kept.
    if (mModified && mIsReadable)
        kWithoutMemory(false, [this] { return WriteSections(*mSections); });
}

// A leading '@' makes the file belong to one computer: @game.cfg on a computer named host becomes
// host.game.cfg in the directory. The name must not be null.
void KConfigFile::SetNames(const char* name, const char* directory) {
    KString start = KString(directory) + "/";
    if (*name == '@') {
        char computerName[256];
        KLib_GetComputerName(computerName, sizeof(computerName));
        start = start + computerName + ".";
        ++name;
    }
    mFileName = start + name;
}

bool KConfigFile::ReadSections(Sections& sections) const {
    Text text;
    bool isReadable = ReadText(mFileName, text);

    // Of keys that repeat, the first one counts.
    Entries* section = nullptr;
    // A section that comes twice adds to the same entries, and entries before the first section
    // are skipped. A stored value that is not OK makes the whole file count as unreadable.
    for (const std::string_view line : SplitLines(text)) {
        const SettingsLine parsed = ParseLine(line);
        if (parsed.mKind == SettingsLine::eSection)
            section = &sections[ToString(parsed.mName)];
        else if (parsed.mKind == SettingsLine::eEntry && section)
            isReadable &=
                section->emplace(ToString(parsed.mName), ToString(parsed.mValue)).first->second.IsOK();
    }
    return isReadable;
}

bool KConfigFile::WriteSections(const Sections& sections) const {
    Text text;
    for (const auto& [name, entries] : sections) {
        if (!text.empty())
            text += '\n';
        text += FormatSection(name.ToChars());
        for (const auto& [key, value] : entries)
            text += FormatEntry(key.ToChars(), value.ToChars());
    }
    return ReplaceFile(text);
}

bool KConfigFile::ReplaceFile(std::string_view text) const {
    // Programs set all their options at once, and few of them have changed.
    Text old;
    if (ReadText(mFileName, old) && old == text)
        return true;

    KFileReplacement replacement;
    KFile file;
    if (!replacement.Begin(mFileName) || !file.Open(replacement.GetPath(), kFileWrite, true))
        return false;
    // The text goes to the replacement's path, and FinishAtOnce runs only after a write and a
    // close without an error.
    file.Write(text.data(), text.size());
    file.Close();
    return !file.GetError() && replacement.FinishAtOnce();
}

// Trims the names as Set does, so that both mean the same entry. The pointer leads into the given
// sections and must not outlive them.
const KString* KConfigFile::Find(const Sections& sections, const char* section, const char* key) {
    const auto entries = sections.find(ToString(TrimToOneLine(section)));
    if (entries == sections.end())
        return nullptr;
    const auto entry = entries->second.find(ToString(TrimToOneLine(key)));
    return entry == entries->second.end() ? nullptr : &entry->second;
}

const char* KConfigFile::Get(const char* section, const char* key, const char* defaultValue) {
    if (mSections) {
        const KString* value = Find(*mSections, section, key);
        return value ? value->ToChars() : defaultValue;
    }

    Sections sections;
    const KString* value = kWithoutMemory<const KString*>(nullptr, [&] {
        ReadSections(sections);
        return Find(sections, section, key);
    });
    if (!value && !defaultValue)
        return nullptr;
    // The local sections end with this call, so the text is kept in mValue. The next Get that has
    // an answer overwrites it.
    mValue = value ? value->ToChars() : defaultValue;
    return mValue;
}

bool KConfigFile::Set(const char* section, const char* key, const char* value, const char* comment) {
    const std::string_view sectionName = TrimToOneLine(section);
    const std::string_view keyName = TrimToOneLine(key);
    const std::string_view valueText = TrimToOneLine(value);

    // The file has no form for these, and would read them as something else.
    const auto holds = [](std::string_view text, const char* characters) {
        return text.find_first_of(characters) != text.npos;
    };
    // A ']' would end a section name early, and a key with '=' would lose its end to the value.
    if (holds(sectionName, ";]") || holds(keyName, ";=[]") || holds(valueText, ";") ||
        valueText.starts_with('='))
        return false;

    return kWithoutMemory(false, [&] {
        if (!mSections)
            return SetInFile(sectionName, keyName, valueText, comment);

        // The sections have no place for the comment, so it is ignored in this mode.
        const KString newValue = ToString(valueText);
        if (newValue.IsOK())
            (*mSections)[ToString(sectionName)][ToString(keyName)] = newValue;
        mModified |= newValue.IsOK();
        return newValue.IsOK();
    });
}

bool KConfigFile::SetInFile(std::string_view section, std::string_view key, std::string_view value,
                            const char* comment) const {
    Text text;
    // Rewriting from a text that was read only in part would lose the rest of the file.
    if (!ReadText(mFileName, text))
        return false;

    Text line(value);
    if (comment)
        line.append(" ; ").append(TrimToOneLine(comment));
    // Must be asked before ReplaceFile makes the file. A new file ends in an empty line, which the
    // next change drops.
    const bool isNew = access(mFileName, F_OK) != 0;
    text = InsertEntry(text, section, key, FormatEntry(key, line));
    return ReplaceFile(isNew ? text + "\n" : text);
}

bool KConfigFile::GetOrSet(const char* section, const char* key, const char* value, const char* comment) {
    // The null default shows whether the key was found; a value that is there is kept.
    return Get(section, key, nullptr) || Set(section, key, value, comment);
}

void KConfigFile::ClearFile() {
    if (mSections) {
        mSections->clear();
    } else {
        KFile file;
        file.Open(mFileName, kFileWrite, true);
    }
}

bool KRegistry::Connect(const char* fileName, const char* section) {
    mSection = section;
    // Without sections in memory, each read sees the file as it is now, and each write reaches it
    // at once.
    mConfigFile = std::make_unique<KConfigFile>(fileName, false);
    return true;
}

bool KRegistry::Close() {
    mConfigFile.reset();
    return true;
}

const char* KRegistry::Find(const char* key) {
    // Null before Connect and after Close, so that reads fall back to their defaults. Otherwise
    // the text lasts until the next successful Find.
    return mConfigFile ? mConfigFile->Get(mSection, key, nullptr) : nullptr;
}

int KRegistry::ReadInt(const char*, const char* key, int defaultValue) {
    int value;
    const char* text = Find(key);
    // An answer equal to the start of the text means that no number was read. The group is ignored
    // in favour of the section given to Connect.
    return text && kReadInt(text, value) != text ? value : defaultValue;
}

float KRegistry::ReadFloat(const char*, const char* key, float defaultValue) {
    double value;
    const char* text = Find(key);
    return text && kReadDouble(text, value) != text ? static_cast<float>(value) : defaultValue;
}

KString& KRegistry::ReadString(const char*, const char* key, const char* defaultValue, KString& value) {
    const char* text = Find(key);
    return value = text ? text : defaultValue;
}

bool KRegistry::WriteInt(const char* group, const char* key, int value) {
    return WriteString(group, key, KNumberText::Integer(value));
}

bool KRegistry::WriteFloat(const char* group, const char* key, float value) {
    return WriteString(group, key, KNumberText::Fixed(value));
}

bool KRegistry::WriteString(const char*, const char* key, const char* value) {
    // False without a connection. As no comment is passed, a remark behind the old entry is lost.
    return mConfigFile && mConfigFile->Set(mSection, key, value, nullptr);
}

} // namespace ozaplugins_200602_KBaselib
