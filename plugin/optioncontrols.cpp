/*
 * Makes the script statements for the controls of the option windows and carries what the user
 * chose back to the shared OzaTavoUserParams. The functions that make a control show the option's
 * present value, and their counterparts that store ask the host for the control by the same fixed
 * name or script variable, so they need the window to be still open. What they store reaches the
 * settings file only through SaveSettings.
 */
#include "plugin/optioncontrols.h"

#include "host/api/mfnplugin.h"
#include "kbaselib/knumbertext.h"
#include "plugin/optioncommands.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

#include <algorithm>
#include <iterator>
#include <string>

using ozaplugins_200602_KBaselib::KNumberText;
using Params = OzaTavoUserParams;

void BuildControls(std::initializer_list<MString> statements) {
    for (const MString& statement : statements)
        MGlobal::executeCommand(statement);
}

// A query that fails counts as a closed window.
static bool IsWindowOpen(const MString& window) { return Ask<int>("window -ex " + window).value_or(0) != 0; }

bool IsOptionWindowOpen() { return IsWindowOpen("OZAIMPORTWINDOW") || IsWindowOpen("OZAEXPORTWINDOW"); }

void CloseWindow(const MString& window) {
    if (IsWindowOpen(window))
        MGlobal::executeCommand("deleteUI " + window);
}

MString MakeFileLabel(const MString& fileName) {
    // The shortened name is as long as the longest one left whole: 3 + 3 dots + 42 = 48. One of 60
    // keeps its first 3 and last 42.
    constexpr std::size_t kLongest = 48, kStart = 3, kEnd = 42;
    std::string name = fileName.asChar();
    if (name.size() > kLongest)
        name = name.substr(0, kStart) + "..." + name.substr(name.size() - kEnd);
    return "text -al \"left\" -label " + QuoteText("File : " + name);
}

MString MakeUnitTexts(bool import) {
    // More than a query: the import or export options are reset on the shared parameters before
    // the unit is read.
    Params& params = *Params::UserParamsRef();
    import ? params.ResetImport() : params.ResetExport();
    const std::string unit = params.GetMasterUnitStr(import).ToChars();
    // Without a line break, find gives the largest number, which is cut to the text's length; the
    // second cut then leaves the rest empty instead of letting substr throw. For "a\nb", end is 1
    // and the rest starts at 2.
    const std::size_t end = std::min(unit.find('\n'), unit.size());
    const std::string rest = unit.substr(std::min(end + 1, unit.size()));
    return "text -al \"left\" -label " + QuoteText(" " + unit.substr(0, end)) +
           "; text -al \"left\" -label " + QuoteText(" " + rest);
}

MString MakeCheckBox(int parameter, const MString& moreFlags) {
    // The option needs a box and a label in its row, which kImportOverrideNormalsLock doesn't
    // have.
    const SwitchOption& option = GetSwitchOption(parameter);
    // A box may stand for the option being off. For kImportShowUI tickedValue is false, so a
    // stored false shows a tick.
    const bool isTicked = Params::UserParamsRef()->GetBoolParam(parameter) == option.tickedValue;
    return "checkBox -h 20 -al \"left\" -label " + QuoteText(option.label) + ValueFlag(isTicked) + " " +
           moreFlags + " " + option.checkBox;
}

void StoreCheckBox(int parameter) {
    const SwitchOption& option = GetSwitchOption(parameter);
    // The reverse of MakeCheckBox: with a tickedValue of false, a ticked box stores false and an
    // empty one true.
    if (const auto isTicked = Ask<int>(MString("checkBox -q -v ") + option.checkBox))
        Params::UserParamsRef()->SetBoolParam(parameter, (*isTicked != 0) == option.tickedValue);
}

namespace {

// The script variable, with its "$", that receives the button's name, and the text beside the
// button.
struct RadioButton {
    const char* variable;
    const char* label;
};

/// Three buttons in a collection, each kept in its script variable. No button has the number -1.
MString MakeRadioButtons(const MString& collection, const RadioButton (&buttons)[3], int chosen) {
    // The collection comes first, since new buttons join the current one, and the selection last,
    // when its button exists. The two "setParent" leave two layouts, so the caller must have
    // opened them around the buttons.
    MString statements = collection + " = `radioCollection`;";
    for (const RadioButton& button : buttons)
        statements += MString(button.variable) + " = `radioButton -label " + QuoteText(button.label) + "`;";
    statements += "setParent ..; setParent ..;";
    if (chosen >= 0)
        statements += MString("radioCollection -edit -select ") + buttons[chosen].variable + " " + collection;
    return statements;
}

/// In the order of their buttons.
constexpr Params::ELoadMode kModes[] = {Params::kExclusiveMerge, Params::kCreate, Params::kMerge};

} // namespace

MString MakeImportModeButtons() {
    // The buttons below stand in the order of kModes, not by the enum's values, because
    // StoreImportMode uses the same index to get back to the mode. A mode that isn't in kModes
    // selects no button.
    const auto* chosen =
        std::find(std::begin(kModes), std::end(kModes), Params::UserParamsRef()->GetImportType());
    return MakeRadioButtons("$collection1",
                            {{"$rb1_ExclusiveMerge", "Exclusive Merge"},
                             {"$rb2_AddToNewScene", "Add to new scene"},
                             {"$rb3_Merge", "Merge"}},
                            chosen == std::end(kModes) ? -1 : int(chosen - kModes));
}

MString MakeQuaternionModeButtons() {
    // Here the option's value is itself the button's number, 0 to 2; others select none.
    const int chosen = Params::UserParamsRef()->GetQuaternionImportType();
    return MakeRadioButtons("$collection2",
                            {{"$rb1_Quaternion", "Leave as Quaternion"},
                             {"$rb2_Euler", "Convert to Euler"},
                             {"$rb3_Resample", "Resample as Euler"}},
                            chosen >= 0 && chosen < 3 ? chosen : -1);
}

/// Which of three radio buttons is chosen, by the script variables of the first two.
static std::optional<int> AskChoice(const char* first, const char* second) {
    const auto isFirst = Ask<int>(MString("radioButton -q -sl ") + first);
    const auto isSecond = Ask<int>(MString("radioButton -q -sl ") + second);
    if (!isFirst || !isSecond)
        return std::nullopt;
    // The third button is never asked: 2 is the answer whenever the first two are both off.
    return *isFirst ? 0 : *isSecond ? 1 : 2;
}

void StoreImportMode() {
    if (const auto choice = AskChoice("$rb1_ExclusiveMerge", "$rb2_AddToNewScene"))
        Params::UserParamsRef()->SetImportType(kModes[*choice]);
}

void StoreQuaternionMode() {
    if (const auto choice = AskChoice("$rb1_Quaternion", "$rb2_Euler"))
        Params::UserParamsRef()->SetQuaternionImportType(Params::EQuaternioImportMode(*choice));
}

MString MakeResamplingRateRow(const MString& window, bool import) {
    const auto rate = static_cast<float>(Params::UserParamsRef()->GetResamplingRate(import));
    // The label and the field land in the row because it was opened just before. It is still the
    // current parent afterwards, so the caller has to leave it before adding controls elsewhere.
    return "rowLayout -p " + window +
           " -numberOfColumns 2 -columnWidth2 150 50 -columnAlign 1 \"left\" -columnAlign 2 \"left\""
           " -columnAttach 1 \"both\" 0 -columnAttach 2 \"both\" 0;"
           "text -label \"Resampling frame rate (fps)\";"
           "floatField -v " +
           KNumberText::Fixed(rate).ToChars() + " -precision 3 -step 1 OZAFRAMERATEFIELD";
}

void StoreResamplingRate() {
    // One field sets both rates, although the row showed only that of its own direction.
    if (const auto rate = Ask<double>("floatField -q -v OZAFRAMERATEFIELD"))
        for (const bool import : {false, true})
            Params::UserParamsRef()->SetResamplingRate(*rate, import);
}

MStatus SaveSettings() {
    Params& params = *Params::UserParamsRef();
    if (params.Save())
        return MStatus::kSuccess;
    MPxCommand::displayError(MString("The settings can't be written to the file ") +
                             params.GetFullRegistryPath().ToChars());
    return MStatus::kFailure;
}

void BuildButtons(const MString& window, const MString& label, const MString& variable,
                  const MString& command) {
    // Naming the window as parent puts these lines there, whatever layout is current.
    const MString statusLine = "text -p " + window + " -label \" \" -al \"center\" ";
    // The order matters. Each variable is set before the button that reads it, and the row's four
    // columns fill in turn, so the separators take the first and third and leave the second and
    // fourth to the buttons. "setParent" then closes the row, or the lines below would end up in
    // it.
    BuildControls({
        "separator -p " + window + " -hr true -st \"none\"",
        variable + " = " + QuoteText(command),
        "rowLayout -p " + window +
            " -numberOfColumns 4 -columnWidth4 65 75 5 75"
            " -columnAlign 2 \"center\" -columnAlign 4 \"center\""
            " -columnAttach 2 \"both\" 0 -columnAttach 4 \"both\" 0",
        "separator -st \"none\"",
        "button -rs false -label " + QuoteText(label) + " -c " + variable + " OZATAVOBUTTON",
        "separator -st \"none\"",
        "$OZACancelButtonCommand = \"deleteUI -window " + window + "\"",
        "button -rs false -label \"Cancel\" -c $OZACancelButtonCommand OZACANCELBUTTON",
        "setParent ..",

        "separator -w 280 -st \"single\"",
        statusLine + "OZATAVOSTATUS",
        statusLine + "OZATAVOPROGRESSMETER",
        "separator -w 280 -st \"single\"",
    });
}

MString MakeAboutText(const MString& window) {
    const MString lines = MString("OZA scene import and export for Tavo\nBuild ") + kPluginVersion;
    return "text -p " + window + " -al \"left\" -label " + QuoteText(lines);
}
