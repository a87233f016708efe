/*
 * Keeps the option table that the geometry formats share. The setters pass over an option that
 * does not exist, which leaves place 0 with its defaults, and that place is what the getters
 * answer with for such an option. A format fills its own part through SetRows.
 */
#include "ozafilesdk/io/kstreamoptionsbase.h"

#include <algorithm>

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KStreamOptionsBase, KStreamOptions)

KStreamOptionsBase& KStreamOptionsBase::operator=(const KStreamOptionsBase& other) {
    KStreamOptions::operator=(other);
    std::ranges::copy(other.mTable, mTable);
    return *this;
}

void KStreamOptionsBase::SetOption(EOption option, int value) {
    if (IsOption(option))
        mTable[option].Value = value;
}

void KStreamOptionsBase::SetValid(EOption option, bool valid) {
    if (IsOption(option))
        mTable[option].IsValid = valid;
}

void KStreamOptionsBase::SetMode(EOption option, EOptionMode mode) {
    if (IsOption(option))
        mTable[option].Mode = mode;
}

void KStreamOptionsBase::SetType(EOption option, EOptionType type) {
    if (IsOption(option))
        mTable[option].Type = type;
}

void KStreamOptionsBase::SetName(EOption option, const KString& name) {
    if (IsOption(option))
        mTable[option].Name = name;
}

void KStreamOptionsBase::SetGroupId(EOption option, EOption group) {
    if (IsOption(option))
        mTable[option].Group = group;
}

void KStreamOptionsBase::SetTakeName(const char* name) {
    if (HandleTakes())
        mTakeName = name;
}

void KStreamOptionsBase::SetRows(std::span<const Row> rows) {
    // The whole entry is replaced and becomes valid. There is no range check as in the setters, so
    // a row must name an option that exists.
    for (const Row& row : rows)
        mTable[row.Option] = {row.Value, true, row.Mode, row.Type, row.Group, row.Name};
}

} // namespace ozaplugins_200602
