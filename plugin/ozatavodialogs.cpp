/*
 * Turns dialog texts into script commands for the host and the reply back into a button index.
 * Both dialog classes gather their texts first, and Pop sends them through AskUser, which waits
 * for the label of the pressed button. An editable message goes to ShowEditWindow instead, which
 * builds its window and returns without an answer. The progress meter only keeps static state that
 * Reset puts back.
 */
#include "plugin/ozatavodialogs.h"

#include "plugin/optioncontrols.h"
#include "plugin/scripttext.h"

#include <span>

using ozaplugins_200602_KBaselib::KString;

static MString Quote(const KString& text) { return QuoteDialogText(text.ToChars()); }

/// The text of the button pressed, "" when the dialog was dismissed.
static MString AskUser(const KString& title, const KString& message, std::span<const KString> buttons) {
    MString question = "confirmDialog -t " + Quote(title) + " -m " + Quote(message);
    for (const KString& button : buttons)
        question += " -b " + Quote(button);
    // A command that yields no value gives "" as well, so callers treat it like a dismissed
    // dialog.
    return Ask<MString>(question).value_or("");
}

void OzaTavoConfirmDialog::Message(const KString& text) {
    mMessage = text;
    mIsEditable = false;
}

void OzaTavoConfirmDialog::EditMessage(const KString& text) {
    mMessage = text;
    mIsEditable = true;
}

void OzaTavoConfirmDialog::Button(int index, const KString& text) {
    if (index != 0 && index != 1)
        return;
    mButtons[index] = text;
    // The count only grows here, so the placeholder text of the second button is never shown.
    if (index == 1)
        mButtonCount = 2;
}

int OzaTavoConfirmDialog::Pop() {
    if (mIsEditable) {
        ShowEditWindow();
        return -1;
    }
    const MString answer = AskUser(mTitle, mMessage, std::span(mButtons).first(mButtonCount));
    // The host answers with a label, not an index. With "Yes" and "No", "No" gives 1, while "Yes"
    // and "" give 0.
    return mButtonCount == 2 && answer == mButtons[1].ToChars();
}

void OzaTavoConfirmDialog::ShowEditWindow() const {
    // The window name is fixed, and the button below merely hides the window, so one from an
    // earlier call has to go first.
    CloseWindow("OZAEDITMSGDIALOG");

    BuildControls({
        "window -rtf true -s false -t " + Quote(mTitle) +
            " OZAEDITMSGDIALOG;"
            "columnLayout -w 250 -co \"both\" 10 -rs 5",
        "separator -hr true -st \"none\";"
        "textField -ed true -w 250 -h 250 -tx " +
            Quote(mMessage) +
            ";"
            "separator -hr true -st \"none\"",
        "rowLayout -numberOfColumns 2 -columnWidth2 175 75"
        " -columnAlign 1 \"center\" -columnAlign 2 \"center\""
        " -columnAttach 1 \"both\" 0 -columnAttach 2 \"both\" 0;"
        "separator -hr false -st \"none\";"
        "button -label " +
            Quote(mButtons[0]) + " -c \"window -e -vis false OZAEDITMSGDIALOG\"",
        "showWindow OZAEDITMSGDIALOG",
    });
}

void OzaTavo3ButtonDialog::Button(int index, const KString& text) {
    if (index >= 0 && index < 3)
        mButtons[index] = text;
}

int OzaTavo3ButtonDialog::Pop() {
    const MString answer = AskUser(mTitle, mMessage, mButtons);
    // The lowest index wins when two buttons share a label.
    for (int i = 0; i < 3; ++i)
        if (answer == mButtons[i].ToChars())
            return i;
    return 0;
}

int OzaTavoProgressMeter::smIndex = 0;
bool OzaTavoProgressMeter::smShowUI = true;
KString OzaTavoProgressMeter::smWindowName;
KString OzaTavoProgressMeter::smSection;

void OzaTavoProgressMeter::Reset(bool showUI, const char* windowName) {
    smIndex = 0;
    smShowUI = showUI;
    smWindowName = windowName;
    smSection = "";
}
