/*
 * Cuts a name so that three characters stay free, lets the base class put its number there, and
 * cuts again when the number is longer.
 */
#include "ozafilesdk/geometryformats/krenamingstrategy3ds.h"

#include "kbaselib/kpath.h"

#include <cstring>

namespace ozaplugins_200602 {

bool KRenamingStrategy3DS::Rename(KName& name, int length) {
    constexpr int kRoomForNumber = 3;
    const KString stem = ReduceName(RemoveQvPrefix(name.GetCurrentName()), length - kRoomForNumber);
    name.SetCurrentName(stem);
    if (!KNumberRenamingStrategy::Rename(name))
        return false;

    // From the thousandth repetition on, the number takes more.
    const KString number = name.GetCurrentName().Mid(stem.GetLen());
    // With length 10, "Cylinde" and "1000" give "Cylind1000"; up to three digits leave the stem
    // whole.
    name.SetCurrentName(ReduceName(stem, length - number.GetLen()) + number);
    return true;
}

KString KRenamingStrategy3DS::RemoveQvPrefix(const char* text) {
    const char* prefixEnd = std::strstr(text, "::");
    return prefixEnd ? prefixEnd + 2 : text;
}

KString KRenamingStrategy3DS::ReduceName(const KString& text, int length) { return CutName(text, length); }

} // namespace ozaplugins_200602
