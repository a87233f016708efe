#pragma once

#include "kbaselib/kstring.h"

// Questions and messages to the user. A dialog is made for one question: set its texts, then Pop. In its
// texts a backslash and an n stand for a line break.

/// A message with one or two buttons, or one that the user can edit and copy.
class OzaTavoConfirmDialog {
public:
    using KString = ozaplugins_200602_KBaselib::KString;

    void Title(const KString& text) { mTitle = text; }
    void Message(const KString& text);
    /// Shows the message in a text field, in a window that does not wait for the user.
    void EditMessage(const KString& text);
    /// Index 0 or 1; the second button exists once it has a text.
    void Button(int index, const KString& text);

    /// The index of the button pressed, 0 when the dialog was dismissed. -1 at once for a text to edit.
    int Pop();

private:
    void ShowEditWindow() const;

    KString mTitle = "OzaTavoConfirmDialog";
    KString mMessage = "Left empty";
    int mButtonCount = 1;
    KString mButtons[2] = {"Ok", "Left empty"};
    bool mIsEditable = false;
};

/// A message with three buttons.
class OzaTavo3ButtonDialog {
public:
    using KString = ozaplugins_200602_KBaselib::KString;

    void Title(const KString& text) { mTitle = text; }
    void Message(const KString& text) { mMessage = text; }
    void Button(int index, const KString& text);

    /// The index of the button pressed, 0 when the dialog was dismissed.
    int Pop();

private:
    KString mTitle = "OzaTavo3ButtonDialog";
    KString mMessage = "Left empty";
    KString mButtons[3] = {"Ok", "Left empty", "Left empty"};
};

/// Where imports and exports tell how far they are. Nothing of it is shown.
class OzaTavoProgressMeter {
public:
    using KString = ozaplugins_200602_KBaselib::KString;

    /// At the start of every import and export.
    static void Reset(bool showUI, const char* windowName);

    /// The whole operation, its phase, and the item at hand.
    static void Label(const char*) {}
    static void Section(const char*) {}
    static void Activate(const char*) {}
    /// The same for a text with numbers in it, as printf has them.
    template <typename... Numbers> static void Activate(const char*, Numbers...) {}

    static int smIndex;
    static bool smShowUI;
    static KString smWindowName;
    static KString smSection;
};
