#pragma once

#include "kbaselib/kname.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaNode;

/// Changes names so that each is unique in a file, and changes them back.
///
/// Toward the file, what clashes gets a suffix that tells how to undo it: the names "Arm", "arm" and "Arm"
/// become "Arm", "Arm_ncl2_ul1" and "Arm_ncl1_1". Back from the file, suffixes go, and what other programs
/// may refuse in a name becomes '_'.
///
/// Names that differ in double quotes and apostrophes only count as equal: some files hold no quotes.
///
/// Names come without the prefix of their kind ("Model::"). They may begin with namespaces, the outermost
/// first: "Crowd:Rig:Arm".
class KOzaRenamingStrategy : public KRenamingStrategy {
public:
    enum EMode : int { eToOza = 0, eFromOza = 1 };
    /// Which names clash: equal ones, those that differ in case only, or both.
    enum EClashType : int { eAllClashes = 0, eExactClashes = 1, eCaseClashes = 2 };

    explicit KOzaRenamingStrategy(EMode mode) : mMode(mode) {}

    /// Names of both forms may differ in what separates namespaces: the first symbol is replaced by the
    /// second. Both are ":" at first.
    virtual void SetInNameSpaceSymbol(const KString& symbol) { mInSymbol = symbol; }
    virtual void SetOutNameSpaceSymbol(const KString& symbol) { mOutSymbol = symbol; }
    /// Names that differ in case only do not clash. Off at first.
    virtual void SetCaseSensibility(bool caseSensitive) { mCaseSensitive = caseSensitive; }
    /// For names from the file only. On at first.
    virtual void SetReplaceNonAlphaNum(bool replace) { mReplaceNonAlphaNum = replace; }
    /// Another type also forgets all names, reserved ones included.
    void SetClashSoverType(EClashType type);

    /// Keeps a name from being given or left to anything.
    void TakeName(const KString& name);
    /// Keeps a name from being made for anything else than what bears it already.
    void ReserveName(const KString& name);

    /// Gives a name record its new name and the namespace that this tells; true when a suffix came or went.
    bool Rename(KName& name) override;
    virtual bool RenameToOZA(KName& name);
    virtual bool RenameFromOZA(KName& name);

    /// Replaces all characters but letters, digits and the namespace symbol. Unless noSplit is set, the text
    /// first loses its namespace, which GetNameSpace then answers.
    virtual KString& ReplaceNonAlphaNum(KString& text, const char* replacement, bool noSplit);
    virtual const char* GetNameSpace() const { return mNameSpace; }

    // Namespaces belong to hierarchies: what stands below a node of "Rig" and is in "Rig" too means the same
    // one, and another hierarchy a different one.

    /// Gives each namespace that a node brings into its hierarchy a name of its own, here and below: in the
    /// second hierarchy "Rig:Arm" becomes "Rig_NSclash1:Arm". Without clearNames, it also differs from those
    /// of the calls before.
    virtual void RenameUnparentNameSpace(KOzaNode* node, bool clearNames);
    /// Undoes that for a node and all below it.
    virtual void RemoveImportNameSpaceClash(KOzaNode* node);
    KString RemoveNameSpaceClash(KString name) const;
    /// Appends the namespaces of all nodes above, each once, the nearest first. The strings are the caller's.
    virtual void GetParentsNameSpaceList(KOzaNode* node, KArrayTemplate<KString*>& list);
    /// Replaces one namespace by another in the names of a node and all below it.
    virtual void PropagateNameSpaceChange(KOzaNode* node, const KString& oldName, const KString& newName);

    /// The name behind its prefix; it points into its argument.
    static const char* NoPrefixName(const char* name);

    /// A strategy belongs to one renaming: its names are forgotten by SetClashSoverType, and it has no
    /// copies.
    void Clear() override {}
    KRenamingStrategy* Clone() override { return nullptr; }

private:
    char GetSymbol() const { return mOutSymbol[0]; }
    KString ReplaceSymbol(const KString& name) const;

    EMode mMode;
    EClashType mClashType = eAllClashes;
    bool mCaseSensitive = false;
    bool mReplaceNonAlphaNum = true;
    KString mInSymbol{":"};
    KString mOutSymbol{":"};
    KString mNameSpace;

    // The names and the namespaces given so far, with the highest number that was put behind each. Names have
    // apostrophes for quotes.
    KCharPtrSet mNames;
    KCharPtrSet mNameSpaces;
    KCharPtrSet mReservedNames;
};

} // namespace ozaplugins_200602
