#include "ozafilesdk/io/kozarenamingstrategy.h"

#include "kbaselib/knamemap.h"
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "token/koza.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kExactClash = "_ncl1_";
constexpr const char* kCaseClash = "_ncl2_";
constexpr const char* kNameSpaceClash = "_NSclash";

// In the suffix of a case clash, a number follows each of these. Its bits are the characters that are lower
// case where the other name has upper case, and the other way round.
constexpr const char* kLowered = "ul";
constexpr const char* kRaised = "lu";
constexpr int kMaskBits = 32;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsUpper(char c) { return c >= 'A' && c <= 'Z'; }
bool IsAlphaNum(char c) { return IsDigit(c) || IsUpper(kToUpper(c)); }

KString DescribeMask(const char* title, std::uint32_t mask) {
    return mask ? KString(title) + static_cast<std::int32_t>(mask) : KString();
}

/// Where the suffix of a namespace ends that begins at start: at the next symbol, or with the name.
int FindNameSpaceClashEnd(const KString& name, int start, char symbol) {
    // The symbol may be '_', with which the suffix itself begins.
    const int end = name.Find(symbol, start + static_cast<int>(std::strlen(kNameSpaceClash)));
    return end >= 0 ? end : name.GetLen();
}

/// Calls visit(position, bit) for the characters before end that have a bit in the masks. Suffixes of
/// namespaces have none: they may come after the masks were made.
template <typename Visit> void VisitMaskedCharacters(const KString& name, int end, char symbol, Visit visit) {
    int nextClash = name.Find(kNameSpaceClash);
    for (int i = 0, bit = 0; i < end && bit < kMaskBits; ++i, ++bit) {
        while (i == nextClash) {
            i = FindNameSpaceClashEnd(name, i, symbol);
            nextClash = name.Find(kNameSpaceClash, i);
        }
        if (i < end)
            visit(i, std::uint32_t(1) << bit);
    }
}

/// The suffix that tells a name from an earlier one that differs in case only.
KString DescribeCase(const KString& earlier, const KString& name, char symbol) {
    std::uint32_t lowered = 0, raised = 0;
    VisitMaskedCharacters(earlier, earlier.GetLen(), symbol, [&](int i, std::uint32_t bit) {
        if (earlier[i] != name[i])
            (IsUpper(earlier[i]) ? lowered : raised) |= bit;
    });
    return KString(kCaseClash) + DescribeMask(kLowered, lowered) + DescribeMask(kRaised, raised);
}

/// The mask that a suffix holds under this title; 0 when there is none.
std::uint32_t ReadMask(const KString& text, int suffix, const char* title) {
    const int start = text.Find(title, suffix);
    std::int64_t mask = 0;
    if (start >= 0)
        kReadInt64(text.ToChars() + start + std::strlen(title), mask);
    return static_cast<std::uint32_t>(mask);
}

/// Undoes a case clash whose suffix begins there.
KString RestoreCase(const KString& text, int suffix, char symbol) {
    const std::uint32_t lowered = ReadMask(text, suffix, kLowered);
    const std::uint32_t raised = ReadMask(text, suffix, kRaised);
    KString name = text.Left(suffix);
    VisitMaskedCharacters(text, suffix, symbol, [&](int i, std::uint32_t bit) {
        if (lowered & bit)
            name[i] = kToLower(name[i]);
        if (raised & bit)
            name[i] = kToUpper(name[i]);
    });
    return name;
}

/// Where the suffix of an exact clash begins; -1 when there is none.
int FindExactClash(const KString& text) {
    int start = text.Find(kExactClash);
    if (start < 0)
        return -1;
    // Other programs number names as in "Leg(3)".
    if (text.Find('(') >= 0)
        start = text.ReverseFind('(');
    for (int i = start + 1; i < text.ReverseFind(')'); ++i) {
        if (!IsDigit(text[i]))
            return -1;
    }
    return start;
}

/// The name of a pair with the next number that makes a new name.
template <typename IsTaken>
KString GetFreeName(KCharPtrSet::Pair& pair, const char* suffix, IsTaken isTaken) {
    KString name;
    do
        name = KString(pair.Key) + suffix + KNumberText::Integer(++pair.Value).ToChars();
    while (isTaken(name));
    return name;
}

/// Gives a node a name, and the namespace that this tells.
void SetNodeName(KOzaNode& node, const KString& name, char symbol) {
    node.SetName(node.GetNameSpacePrefix() + name, true);
    node.SetNameSpace(KString(name, std::max(name.ReverseFind(symbol), 0)));
}

/// Replaces the parts of a node's namespace for which findNewName answers a text, not null.
template <typename FindNewName> void ReplaceNameSpaces(KOzaNode& node, char symbol, FindNewName findNewName) {
    const KString name = node.GetNameWithoutNameSpacePrefix();
    KString newName;
    int start = 0;
    for (int end; (end = name.Find(symbol, start)) >= 0; start = end + 1) {
        const KString part(name.ToChars() + start, end - start);
        const KString* newPart = findNewName(part);
        newName += newPart ? *newPart : part;
        newName += symbol;
    }
    newName += name.ToChars() + start;
    if (newName != name)
        SetNodeName(node, newName, symbol);
}

/// The namespaces that a walk over a hierarchy finds above the current node, with the names that they got.
class NameSpacesAbove {
public:
    ~NameSpacesAbove() { DeleteAndClear(mItems); }

    /// Null for a namespace that no node above has.
    const KString* FindNewName(const KString& name) const {
        const Item* item = mByName.Find(name);
        return item ? &item->NewName : nullptr;
    }

    void Add(const KOzaNode* node, const KString& name, const KString& newName) {
        if (FindNewName(name))
            return;
        auto* item = new Item{node, name, newName};
        mItems.Add(item);
        mByName.Add(name, item);
    }

    /// Forgets what came with a node, which is left.
    void Leave(const KOzaNode* node) {
        while (mItems.GetCount() > 0 && mItems.GetLast()->Node == node) {
            const Item* item = mItems.RemoveLast();
            mByName.Remove(item->Name);
            delete item;
        }
    }

private:
    struct Item {
        K_SDK_ALLOCATED
        const KOzaNode* Node;
        KString Name;
        KString NewName;
    };

    KArrayTemplate<Item*> mItems;
    KNameMap<Item> mByName{true};
};

} // namespace

// Names.

void KOzaRenamingStrategy::SetClashSoverType(EClashType type) {
    if (type == mClashType)
        return;
    // Empty sets that begin case-sensitive find names that differ only in case as fast as others.
    for (KCharPtrSet* names : {&mNames, &mReservedNames}) {
        names->Clear();
        names->SetCaseSensitive(true);
    }
    mClashType = type;
}

void KOzaRenamingStrategy::TakeName(const KString& name) { mNames.Add(KOza::GetASCIIText(name), 0); }
void KOzaRenamingStrategy::ReserveName(const KString& name) {
    mReservedNames.Add(KOza::GetASCIIText(name), 0);
}

bool KOzaRenamingStrategy::Rename(KName& name) {
    return mMode == eToOza ? RenameToOZA(name) : RenameFromOZA(name);
}

bool KOzaRenamingStrategy::RenameToOZA(KName& name) {
    const KString formerText = ReplaceSymbol(name.GetCurrentName());
    KString text = KOza::GetASCIIText(formerText);
    bool isRenamed = false;

    mNames.SetCaseSensitive(true);
    KCharPtrSet::Pair* earlier = mNames.FindEqual(text);

    // A name that differs from an earlier one in case only becomes that one and a suffix.
    if (!earlier && !mCaseSensitive && mClashType != eExactClashes) {
        mNames.SetCaseSensitive(false);
        if (const KCharPtrSet::Pair* similar = mNames.FindEqual(text)) {
            text = KString(similar->Key) + DescribeCase(similar->Key, text, GetSymbol());
            isRenamed = true;
            mNames.SetCaseSensitive(true);
            earlier = mNames.FindEqual(text);
        }
    }

    if (earlier && mClashType != eCaseClashes) {
        mNames.SetCaseSensitive(mCaseSensitive);
        mReservedNames.SetCaseSensitive(mCaseSensitive);
        text = GetFreeName(*earlier, kExactClash, [this](const char* newName) {
            return mNames.FindEqual(newName) || mReservedNames.FindEqual(newName);
        });
        isRenamed = true;
        earlier = nullptr;
    }
    if (!earlier)
        mNames.Add(text, 0);

    // What came was put behind the name, which keeps its quotes.
    for (int i = formerText.Find('"'); i >= 0; i = formerText.Find('"', i + 1))
        text[i] = '"';

    const int nameSpaceEnd = text.ReverseFind(GetSymbol());
    if (nameSpaceEnd >= 0)
        name.SetNameSpace(text.Left(nameSpaceEnd));
    name.SetCurrentName(text);
    return isRenamed;
}

bool KOzaRenamingStrategy::RenameFromOZA(KName& name) {
    KString text = ReplaceSymbol(name.GetCurrentName());
    bool isRenamed = false;

    const int exactClash = FindExactClash(text);
    if (exactClash > 0) {
        text = text.Left(exactClash);
        isRenamed = true;
    }

    const int caseClash = text.Find(kCaseClash);
    if (caseClash >= 0) {
        text = RestoreCase(text, caseClash, GetSymbol());
        isRenamed = true;
    }

    if (mReplaceNonAlphaNum)
        ReplaceNonAlphaNum(text, "_", false);
    if (!mNameSpace.IsEmpty())
        text = mNameSpace + mOutSymbol + text;
    name.SetNameSpace(KString(text, std::max(text.ReverseFind(GetSymbol()), 0)));
    name.SetCurrentName(text);
    return isRenamed;
}

KString KOzaRenamingStrategy::ReplaceSymbol(const KString& name) const {
    if (mInSymbol == mOutSymbol || mInSymbol.IsEmpty())
        return name;
    KString result;
    int start = 0;
    for (int end; (end = name.Find(mInSymbol, start)) >= 0; start = end + mInSymbol.GetLen())
        result += KString(name.ToChars() + start, end - start) + mOutSymbol;
    return result + (name.ToChars() + start);
}

KString& KOzaRenamingStrategy::ReplaceNonAlphaNum(KString& text, const char* replacement, bool noSplit) {
    if (!noSplit) {
        const int nameSpaceEnd = text.ReverseFind(GetSymbol());
        mNameSpace = KString(text, std::max(nameSpaceEnd, 0));
        text = KString(text.ToChars() + nameSpaceEnd + 1);
        ReplaceNonAlphaNum(mNameSpace, replacement, true);
    }
    for (int i = 0; i < text.GetLen(); ++i) {
        if (!IsAlphaNum(text[i]) && text[i] != GetSymbol())
            text[i] = replacement[0];
    }
    return text;
}

const char* KOzaRenamingStrategy::NoPrefixName(const char* name) { return kSkipNamePrefix(name); }

// Namespaces.

void KOzaRenamingStrategy::RenameUnparentNameSpace(KOzaNode* node, bool clearNames) {
    if (clearNames)
        mNameSpaces.Clear();
    mNameSpaces.SetCaseSensitive(true);

    NameSpacesAbove above;
    KArrayTemplate<KString*> parts;
    GetParentsNameSpaceList(node, parts);
    for (const KString* part : parts)
        above.Add(nullptr, *part, *part);
    DeleteAndClear(parts);

    for (KOzaNodeWalk walk(node); walk.Step();) {
        KOzaNode& current = *walk.GetNode();
        if (walk.IsWayUp()) {
            above.Leave(&current);
            continue;
        }

        // What no node above has is new here, and clashes when another hierarchy has brought it before.
        parts = current.GetNameRecord().GetNameSpaceArray(GetSymbol());
        for (const KString* part : parts) {
            if (part->IsEmpty() || above.FindNewName(*part))
                continue;
            KCharPtrSet::Pair* earlier = mNameSpaces.FindEqual(*part);
            const auto isTaken = [this](const char* name) { return mNameSpaces.FindEqual(name) != nullptr; };
            const KString newPart = earlier ? GetFreeName(*earlier, kNameSpaceClash, isTaken) : *part;
            mNameSpaces.Add(newPart, 0);
            above.Add(&current, *part, newPart);
            above.Add(&current, newPart, newPart);
        }
        DeleteAndClear(parts);

        ReplaceNameSpaces(current, GetSymbol(), [&](const KString& part) { return above.FindNewName(part); });
    }
    if (clearNames)
        mNameSpaces.Clear();
}

void KOzaRenamingStrategy::GetParentsNameSpaceList(KOzaNode* node, KArrayTemplate<KString*>& list) {
    KCharPtrSet known;
    known.SetCaseSensitive(true);
    for (const KString* part : list)
        known.Add(*part, 0);

    for (node = node ? node->GetParent() : nullptr; node; node = node->GetParent()) {
        for (KString* part : node->GetNameRecord().GetNameSpaceArray(GetSymbol())) {
            if (known.FindEqual(*part)) {
                delete part;
                continue;
            }
            known.Add(*part, 0);
            list.Add(part);
        }
    }
}

void KOzaRenamingStrategy::PropagateNameSpaceChange(KOzaNode* node, const KString& oldName,
                                                    const KString& newName) {
    for (KOzaNodeWalk walk(node); KOzaNode* current = walk.NextNode();) {
        ReplaceNameSpaces(*current, GetSymbol(),
                          [&](const KString& part) { return part == oldName ? &newName : nullptr; });
    }
}

void KOzaRenamingStrategy::RemoveImportNameSpaceClash(KOzaNode* node) {
    for (KOzaNodeWalk walk(node); KOzaNode* current = walk.NextNode();) {
        if (!std::strstr(current->GetName(), kNameSpaceClash))
            continue;
        const KString name = current->GetNameWithoutNameSpacePrefix();
        const KString newName = RemoveNameSpaceClash(name);
        if (newName != name)
            SetNodeName(*current, newName, GetSymbol());
    }
}

KString KOzaRenamingStrategy::RemoveNameSpaceClash(KString name) const {
    for (int start; (start = name.Find(kNameSpaceClash)) >= 0;)
        name = name.Left(start) + (name.ToChars() + FindNameSpaceClashEnd(name, start, GetSymbol()));
    return name;
}

} // namespace ozaplugins_200602
