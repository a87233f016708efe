#pragma once

#include "host/commands.h"

#include <deque>
#include <list>
#include <map>
#include <string>
#include <vector>

namespace tavo {

/// A window, a layout or a control: the flags that scripts gave it.
struct Control {
    std::string kind;
    std::string name;
    Control* parent = nullptr;
    /// By the first name of each flag; "v" holds the value of a box, field or menu.
    std::map<std::string, std::vector<std::string>> settings;
};

/// A question that a script asked with confirmDialog.
struct Dialog {
    std::string title;
    std::string message;
    std::vector<std::string> buttons;
    std::string answer;
};

/// The host's windows as a store of values. Nothing is drawn; a test acts in the user's place.
///
/// Several controls may share a name: the newest answers. A radio button without a name is numbered within
/// its collection, which answers with that short name ("radioButton1"); the script gets a longer, unique one.
/// Operations throw ScriptError when the control is missing or can't do what is asked.
class Windows {
public:
    static Windows& Get();

    /// Runs the button's command.
    void Press(const std::string& button);
    /// Gives a control another value and runs its change command: true or false for a box, a number for a
    /// field, an item's label for a menu, its number (from 1) for a list. A radio button is chosen with true.
    void Change(const std::string& control, const std::string& value);
    /// The next dialog without an answer gets this one: a button's text, or an empty text when it is
    /// dismissed. Dialogs nobody prepared answer with their first button.
    void PrepareAnswer(const std::string& answer) { mAnswers.push_back(answer); }

    /// The dialogs shown so far.
    const std::vector<Dialog>& GetDialogs() const { return mDialogs; }
    /// All that is there, the oldest first.
    const std::list<Control>& GetControls() const { return mControls; }
    /// Null when there is none.
    Control* Find(const std::string& name);
    /// Removes every window, control, dialog and prepared answer.
    void Clear();

    /// What the script commands do.
    Answer Create(const CommandCall& call);
    void Edit(const CommandCall& call);
    Answer Query(const CommandCall& call);
    void Show(const std::string& window);
    /// With all that it holds. An empty kind stands for any.
    void Delete(const std::string& name, const std::string& kind);
    /// Later controls go into the parent of the present layout; a window is the last.
    void LeaveLayout();
    Answer Ask(Dialog dialog);

private:
    Control& Require(const std::string& name, const std::string& kind = {});
    Control* FindParent(const CommandCall& call);
    std::string MakeName(const Control& control);
    void Apply(Control& control, const std::string& flag, const std::vector<std::string>& values);
    void SetValue(Control& control, const std::string& value);
    void Select(Control& button);

    std::list<Control> mControls;
    Control* mLayout = nullptr;
    std::map<std::string, int> mNumbers;
    std::vector<Dialog> mDialogs;
    std::deque<std::string> mAnswers;
};

} // namespace tavo
