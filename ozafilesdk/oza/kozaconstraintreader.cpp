#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kRotationOffset = ".Offset R";
constexpr const char* kTranslationOffset = ".Offset T";

/// The offsets that stand apart are those of the first source.
void ReadParentOffset(KOza& file, KOzaConstraint& constraint) {
    const KOza::ReadField version{file, "Version"};
    const KOza::ReadField offset{file, "Offset"};
    if (!version || !offset || file.FieldReadGetCount() < 6)
        return;
    double values[6];
    file.FieldReadDn(values, 6);
    for (int i = 0; i < constraint.GetPropertyCount(); ++i) {
        const KString name = constraint.GetProperty(i)->GetName();
        const char* found = std::strstr(name, kRotationOffset);
        if (!found)
            continue;
        constraint.GetProperty(i)->SetDefaultValue(values[0], values[1], values[2]);
        const KString stem = name.Left(static_cast<int>(found - name.ToChars()));
        if (KOzaUserProperty* translation = constraint.FindPropertyByName(stem + kTranslationOffset))
            translation->SetDefaultValue(values[3], values[4], values[5]);
        constraint.UpdateDefaultTakeFromProperties();
        return;
    }
}

EOzaConstraintType FindConstraintType(const char* kind) {
    for (int type = eConstraintPosition; type <= eConstraintCharacter; ++type)
        if (std::strcmp(kind, GetConstraintTypeName(static_cast<EOzaConstraintType>(type))) == 0)
            return static_cast<EOzaConstraintType>(type);
    return EOzaConstraintType{};
}

} // namespace

KOzaConstraint* ReadConstraint(KOzaReadContext& context, const char* name, const char* kind) {
    using Options = KStreamOptionsOza;
    const EOzaConstraintType type = FindConstraintType(kind);
    const bool isCharacter = type == eConstraintCharacter;
    if (type == EOzaConstraintType{} ||
        !context.Options.GetOption(isCharacter ? Options::kCharacters : Options::kConstraints))
        return nullptr;
    if (isCharacter) {
        KOzaCharacter* character = context.Scene.GetCharacter(context.Scene.CreateCharacter(name));
        if (character)
            ReadKOzaCharacter(context, *character);
        return character;
    }

    KOzaConstraint* constraint = context.Manager.CreateKOzaConstraint(name, type);
    if (!constraint)
        return nullptr;
    context.ReadProperties(*constraint);
    constraint->UpdateDefaultTakeFromProperties();
    constraint->PublishProperties();
    if (type == eConstraintParent)
        ReadParentOffset(context.File, *constraint);
    context.Scene.AddConstraint(constraint);
    return constraint;
}

} // namespace ozaplugins_200602
