#include "plugin/optioncontrols.h"

#include "host/api/mfnplugin.h"
#include "kbaselib/knumbertext.h"
#include "plugin/optioncommands.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

using ozaplugins_200602_KBaselib::KNumberText;
using Params = OzaTavoUserParams;

void BuildControls(std::initializer_list<MString> statements) {
    for (const MString& statement : statements)
        MGlobal::executeCommand(statement);
}

void CloseWindow(const MString& window) {
    if (Ask<int>("window -ex " + window).value_or(0) != 0)
        MGlobal::executeCommand("deleteUI " + window);
}

MString MakeCheckBox(int parameter, const MString& moreFlags) {
    const SwitchOption& option = GetSwitchOption(parameter);
    const bool isTicked = Params::UserParamsRef()->GetBoolParam(parameter) == option.tickedValue;
    return "checkBox -h 20 -al \"left\" -label " + QuoteText(option.label) + ValueFlag(isTicked) + " " +
           moreFlags + " " + option.checkBox;
}

void StoreCheckBox(int parameter) {
    const SwitchOption& option = GetSwitchOption(parameter);
    if (const auto isTicked = Ask<int>(MString("checkBox -q -v ") + option.checkBox))
        Params::UserParamsRef()->SetBoolParam(parameter, (*isTicked != 0) == option.tickedValue);
}

MString MakeImportModeButtons() {
    MString statements = "$collection1 = `radioCollection`;"
                         "$rb1_ExclusiveMerge = `radioButton -label \"Exclusive Merge\"`;"
                         "$rb2_AddToNewScene = `radioButton -label \"Add to new scene\"`;"
                         "$rb3_Merge = `radioButton -label \"Merge\"`;"
                         "setParent ..; setParent ..;";
    switch (Params::UserParamsRef()->GetImportType()) {
    case Params::kExclusiveMerge:
        return statements + "radioCollection -edit -select $rb1_ExclusiveMerge $collection1";
    case Params::kMerge:
        return statements + "radioCollection -edit -select $rb3_Merge $collection1";
    case Params::kCreate:
        return statements + "radioCollection -edit -select $rb2_AddToNewScene $collection1";
    }
    return statements;
}

/// Which of three radio buttons is chosen, by the script variables of the first two.
static std::optional<int> AskChoice(const char* first, const char* second) {
    const auto isFirst = Ask<int>(MString("radioButton -q -sl ") + first);
    const auto isSecond = Ask<int>(MString("radioButton -q -sl ") + second);
    if (!isFirst || !isSecond)
        return std::nullopt;
    return *isFirst ? 0 : *isSecond ? 1 : 2;
}

void StoreImportMode() {
    constexpr Params::ELoadMode kModes[] = {Params::kExclusiveMerge, Params::kCreate, Params::kMerge};
    if (const auto choice = AskChoice("$rb1_ExclusiveMerge", "$rb2_AddToNewScene"))
        Params::UserParamsRef()->SetImportType(kModes[*choice]);
}

void StoreQuaternionMode() {
    if (const auto choice = AskChoice("$rb1_Quaternion", "$rb2_Euler"))
        Params::UserParamsRef()->SetQuaternionImportType(Params::EQuaternioImportMode(*choice));
}

MString MakeResamplingRateRow(const MString& window, bool import) {
    const auto rate = static_cast<float>(Params::UserParamsRef()->GetResamplingRate(import));
    return "rowLayout -p " + window +
           " -numberOfColumns 2 -columnWidth2 150 50 -columnAlign 1 \"left\" -columnAlign 2 \"left\""
           " -columnAttach 1 \"both\" 0 -columnAttach 2 \"both\" 0;"
           "text -label \"Resampling frame rate (fps)\";"
           "floatField -v " +
           KNumberText::Fixed(rate).ToChars() + " -precision 3 -step 1 OZAFRAMERATEFIELD";
}

void StoreResamplingRate() {
    if (const auto rate = Ask<double>("floatField -q -v OZAFRAMERATEFIELD"))
        for (const bool import : {false, true})
            Params::UserParamsRef()->SetResamplingRate(*rate, import);
}

MStatus SaveSettings() {
    Params& params = *Params::UserParamsRef();
    if (params.Save())
        return MStatus::kSuccess;
    MPxCommand::displayError(MString("The settings can't be written to the file ") +
                             params.GetRegistryPath().ToChars());
    return MStatus::kFailure;
}

MString MakeAboutText(const MString& window) {
    const MString lines = MString("OZA scene import and export for Tavo\nBuild ") + kPluginVersion;
    return "text -p " + window + " -al \"left\" -label " + QuoteText(lines);
}
