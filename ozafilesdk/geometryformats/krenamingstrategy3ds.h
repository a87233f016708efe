#pragma once

#include "kbaselib/kname.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// Shortens names for 3DS files, where those of objects have ten characters, and numbers repetitions: of
/// three nodes "Cylinder", the names are "Cylinde", "Cylinde1" and "Cylinde2". Prefixes go.
///
/// As with KNumberRenamingStrategy, who needs unique names renames until the result is unused.
class KRenamingStrategy3DS : public KNumberRenamingStrategy {
public:
    static constexpr int kObjectNameLength = 10;

    /// These answer whether the name is a repetition.
    bool Rename(KName& name) override { return Rename(name, kObjectNameLength); }
    bool Rename(KName& name, int length);
    KRenamingStrategy* Clone() override { return new KRenamingStrategy3DS; }

    /// The text behind the first "::".
    static KString RemoveQvPrefix(const char* text);
    /// At most so many characters of the text.
    static KString ReduceName(const KString& text, int length);
};

} // namespace ozaplugins_200602
