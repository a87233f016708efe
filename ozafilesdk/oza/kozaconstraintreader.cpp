/*
 * Turns one open block into a constraint or character of the scene. The kind text picks the type,
 * and the type picks the option that may refuse it. A character is made by the scene and filled by
 * ReadKOzaCharacter. Another constraint is made by the manager, gets its properties, then for a
 * parent its separate offsets, and joins the scene last.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozaconstraintfields.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The offsets that stand apart take the place of those among the properties.
void ReadParentOffset(KOza& file, KOzaConstraint& constraint) {
    const KOzaStoredOffsets offsets(constraint);
    // Without version 101 or a rotation offset property, the values read with the properties
    // stand.
    if (file.FieldReadI("Version", 0) != 101 || !offsets.Rotation)
        return;
    const KOza::ReadField offset{file, "Offset"};
    // Six numbers are enough: three of rotation, then three of translation. The writer adds three
    // more, which are not used.
    if (!offset || file.FieldReadGetCount() < 6)
        return;
    double values[6];
    file.FieldReadDn(values, 6);
    offsets.Rotation->SetDefaultValue(values[0], values[1], values[2]);
    if (offsets.Translation)
        offsets.Translation->SetDefaultValue(values[3], values[4], values[5]);
    // The caller updated the default take before these values changed, so it is done again.
    constraint.UpdateDefaultTakeFromProperties();
}

EOzaConstraintType ConvertConstraintToken(const char* kind) {
    // Walks the enumerators by number, so they must stay contiguous between these two. The
    // comparison is case-sensitive.
    for (int type = eConstraintPosition; type <= eConstraintCharacter; ++type)
        if (std::strcmp(kind, GetConstraintTypeName(static_cast<EOzaConstraintType>(type))) == 0)
            return static_cast<EOzaConstraintType>(type);
    return EOzaConstraintType{};
}

} // namespace

KOzaConstraint* ReadKOzaConstraint(KOzaReadContext& context, const char* name, const char* kind) {
    using Options = KStreamOptionsOza;
    const EOzaConstraintType type = ConvertConstraintToken(kind);
    const bool isCharacter = type == eConstraintCharacter;
    if (type == EOzaConstraintType{} ||
        !context.Options.GetOption(isCharacter ? Options::kCharacters : Options::kConstraints))
        return nullptr;
    if (isCharacter) {
        // Whoever hears of it may end it.
        const KOzaReference<KOzaCharacter> character =
            context.Scene.GetCharacter(context.Scene.CreateCharacter(name));
        if (character)
            ReadKOzaCharacter(context, *character);
        return character;
    }

    const KOzaReference<KOzaConstraint> constraint = context.Manager.CreateKOzaConstraint(name, type);
    if (!constraint)
        return nullptr;
    // ReadParentOffset finds its targets by property name, so the properties have to be read
    // first.
    context.ReadProperties(*constraint);
    constraint->UpdateDefaultTakeFromProperties();
    constraint->PublishProperties();
    if (type == eConstraintParent)
        ReadParentOffset(context.File, *constraint);
    context.Scene.AddConstraint(constraint);
    return constraint;
}

} // namespace ozaplugins_200602
