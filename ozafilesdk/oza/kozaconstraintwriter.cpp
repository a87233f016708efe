/*
 * Writes the scene's constraints and characters in one of two layouts. From version 6 on, each
 * gets a Constraint field with its properties, followed by character data or parent offsets where
 * the type has them. Earlier files get a single Constraints block that lists the characters by
 * name. Fields and blocks are held by scoped objects, so the order of their declarations sets the
 * nesting.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozaconstraintfields.h"

namespace ozaplugins_200602 {

namespace {

using Options = KStreamOptionsOza;

/// Some offsets stand apart from the other properties, too.
void WriteParentOffset(KOza& file, KOzaConstraint& constraint) {
    // A constraint without a first source gets no Version or Offset, and the reader then keeps the
    // property values.
    if (!constraint.GetConstraintSource(0))
        return;
    const KOzaStoredOffsets offsets(constraint);
    // Whatever is missing stays 0, and so do the last three. Rotation 0, 90, 0 and translation 1,
    // 2, 3 give 0, 90, 0, 1, 2, 3, 0, 0, 0.
    double values[9] = {};
    if (offsets.Rotation)
        offsets.Rotation->GetDefaultValue(values[0], values[1], values[2]);
    if (offsets.Translation)
        offsets.Translation->GetDefaultValue(values[3], values[4], values[5]);
    file.FieldWriteI("Version", 101);
    file.FieldWriteDn("Offset", values, 9);
}

void WriteKOzaConstraint(KOzaWriteContext& context, KOzaConstraint& constraint) {
    KOza& file = context.File;
    const KOza::WriteField field(file, "Constraint");
    file.FieldWriteC(constraint.GetName());
    file.FieldWriteC(constraint.GetTypeName());
    // Name and type belong to the field itself, so they are written before its block opens.
    const KOza::WriteBlock block(file);
    file.FieldWriteC("Type", constraint.GetTypeName());
    file.FieldWriteI("MultiLayer", 0);
    context.WriteProperties(constraint);
    if (constraint.GetConstraintType() == eConstraintCharacter)
        WriteKOzaCharacter(context, static_cast<KOzaCharacter&>(constraint));
    else if (constraint.GetConstraintType() == eConstraintParent)
        WriteParentOffset(file, constraint);
}

/// Before version 6 there are only characters, and their blocks hold what they are.
void WriteConstraintsBeforeVersion6(KOzaWriteContext& context) {
    // Without characters there is no block at all, not an empty one.
    if (context.Scene.GetCharacterCount() == 0)
        return;
    KOza& file = context.File;
    const KOza::WriteBlock constraints(file, "Constraints");
    file.FieldWriteD("Version", 4.0);
    const KOza::WriteField group(file, "Group");
    file.FieldWriteC("Constraint Group");
    const KOza::WriteBlock content(file);
    for (int i = 0; i < context.Scene.GetCharacterCount(); ++i) {
        const KOza::WriteField field(file, "Constraint");
        file.FieldWriteC(context.Scene.GetCharacter(i)->GetName());
        const KOza::WriteBlock block(file);
        file.FieldWriteC("Type", "Character");
        file.FieldWriteI("MultiLayer", 1);
        file.FieldWriteC("Flags", "Active");
        file.FieldWriteC("Description", "Character");
    }
}

} // namespace

void WriteConstraints(KOzaWriteContext& context) {
    if (context.IsBeforeVersion6())
        return WriteConstraintsBeforeVersion6(context);
    for (int i = 0; i < context.Scene.GetConstraintCount(); ++i) {
        KOzaConstraint* constraint = context.Scene.GetConstraint(i);
        // A null entry is skipped, and characters answer to a different option than other
        // constraints.
        const bool isCharacter = constraint && constraint->GetConstraintType() == eConstraintCharacter;
        if (constraint &&
            context.Options.GetOption(isCharacter ? Options::kCharacters : Options::kConstraints))
            WriteKOzaConstraint(context, *constraint);
    }
}

} // namespace ozaplugins_200602
