#include "host/windows.h"

#include <algorithm>

namespace tavo {

namespace {

const std::string kTrue = "1";
const std::string kFalse = "0";

std::string BoolText(const std::string& value) { return ReadBool(value) ? kTrue : kFalse; }

bool IsInside(const Control* control, const Control* container) {
    while (control && control != container)
        control = control->parent;
    return control != nullptr;
}

bool IsLayout(const std::string& kind) {
    return kind == "window" || kind == "columnLayout" || kind == "rowLayout";
}

void SetDefaults(Control& control) {
    control.settings["en"] = {kTrue};
    if (control.kind == "window")
        control.settings["vis"] = {kFalse};
    if (control.kind == "checkBox" || control.kind == "floatField")
        control.settings["v"] = {"0"};
    // Asked before anything is chosen, these answer with nothing.
    if (control.kind == "textScrollList")
        control.settings["sii"] = {};
    if (control.kind == "radioCollection")
        control.settings["sl"] = {};
}

} // namespace

Windows& Windows::Get() {
    static Windows windows;
    return windows;
}

Control* Windows::Find(const std::string& name) {
    const auto found = std::find_if(mControls.rbegin(), mControls.rend(),
                                    [&](const Control& control) { return control.name == name; });
    return found == mControls.rend() ? nullptr : &*found;
}

/// The newest control of that name and kind; an empty text stands for any.
Control& Windows::Require(const std::string& name, const std::string& kind) {
    const auto found = std::find_if(mControls.rbegin(), mControls.rend(), [&](const Control& control) {
        return (name.empty() || control.name == name) && (kind.empty() || control.kind == kind);
    });
    if (found == mControls.rend())
        throw ScriptError("no such " + (kind.empty() ? "control" : kind) + ": " + name);
    return *found;
}

void Windows::Clear() { *this = Windows(); }

Answer Windows::Create(const CommandCall& call) {
    Control control{call.GetName(), {}, FindParent(call), {}};
    control.name = call.GetWords().empty() ? MakeName(control) : call.GetWord(0);
    if (control.kind == "window" && Find(control.name))
        throw ScriptError("the window exists: " + control.name);
    SetDefaults(control);

    // A control with a wrong flag is not made at all.
    mControls.push_back(control);
    try {
        for (const auto& [flag, values] : call.GetFlags())
            Apply(mControls.back(), flag, values);
    } catch (...) {
        mControls.pop_back();
        throw;
    }

    if (IsLayout(control.kind))
        mLayout = &mControls.back();
    // A menu shows its first item until another is chosen.
    if (control.kind == "menuItem")
        control.parent->settings.try_emplace("v", mControls.back().settings["label"]);
    return {control.name};
}

Control* Windows::FindParent(const CommandCall& call) {
    if (call.Has("p"))
        return &Require(call.Get("p"));
    if (call.GetName() == "radioButton")
        return &Require("", "radioCollection");
    if (call.GetName() == "menuItem")
        return &Require("", "optionMenu");
    return call.GetName() == "window" ? nullptr : mLayout;
}

std::string Windows::MakeName(const Control& control) {
    if (control.kind != "radioButton")
        return control.kind + std::to_string(++mNumbers[control.kind]);
    const auto siblings = std::count_if(mControls.begin(), mControls.end(),
                                        [&](const Control& other) { return other.parent == control.parent; });
    return control.parent->name + "|radioButton" + std::to_string(siblings + 1);
}

void Windows::Edit(const CommandCall& call) {
    Control& control = Require(call.GetWord(0), call.GetName());
    for (const auto& [flag, values] : call.GetFlags())
        Apply(control, flag, values);
}

void Windows::Apply(Control& control, const std::string& flag, const std::vector<std::string>& values) {
    if (flag == "v" || flag == "sii")
        SetValue(control, values.back());
    else if (flag == "sl")
        Select(control.kind == "radioButton" ? control : Require(values.back(), "radioButton"));
    else if (flag == "append")
        control.settings[flag].insert(control.settings[flag].end(), values.begin(), values.end());
    else if (flag == "en" || flag == "vis")
        control.settings[flag] = {BoolText(values.back())};
    else if (flag != "e")
        control.settings[flag] = values;
}

/// Sets what the user can choose in a control, and refuses what it does not offer.
void Windows::SetValue(Control& control, const std::string& value) {
    if (control.kind == "checkBox") {
        control.settings["v"] = {BoolText(value)};
    } else if (control.kind == "floatField") {
        control.settings["v"] = {NumberText(ReadNumber(value))};
    } else if (control.kind == "radioButton") {
        if (!ReadBool(value))
            throw ScriptError("a radio button is only turned off by choosing another: " + control.name);
        Select(control);
    } else if (control.kind == "textScrollList") {
        const int item = ReadInteger(value);
        if (item < 1 || std::size_t(item) > control.settings["append"].size())
            throw ScriptError(control.name + " has no item " + value);
        control.settings["sii"] = {value};
    } else if (control.kind == "optionMenu") {
        const bool offered = std::any_of(mControls.begin(), mControls.end(), [&](Control& item) {
            return item.parent == &control && item.settings["label"] == std::vector{value};
        });
        if (!offered)
            throw ScriptError(control.name + " has no item " + value);
        control.settings["v"] = {value};
    } else {
        throw ScriptError("a " + control.kind + " has no value: " + control.name);
    }
}

void Windows::Select(Control& button) { button.parent->settings["sl"] = {button.name}; }

Answer Windows::Query(const CommandCall& call) {
    Control& control = Require(call.GetWord(0), call.GetName());
    for (const auto& [flag, values] : call.GetFlags()) {
        if (flag == "q")
            continue;
        if (control.kind == "radioButton" && flag == "sl")
            return {control.parent->settings["sl"] == Answer{control.name} ? kTrue : kFalse};

        const auto setting = control.settings.find(flag);
        if (setting == control.settings.end())
            throw ScriptError(control.name + " has no -" + flag);
        // A collection tells the short name of an unnamed button: the text after its own name.
        if (flag == "sl" && !setting->second.empty())
            return {setting->second[0].substr(setting->second[0].rfind('|') + 1)};
        return setting->second;
    }
    throw ScriptError(call.GetName() + " -q: nothing asked");
}

void Windows::Delete(const std::string& name, const std::string& kind) {
    const Control* root = &Require(name, kind);
    if (IsInside(mLayout, root))
        mLayout = root->parent;
    // From the newest to the oldest: what a control holds goes before the control itself.
    for (auto control = mControls.end(); control != mControls.begin();)
        if (IsInside(&*--control, root))
            control = mControls.erase(control);
}

void Windows::Show(const std::string& window) { Require(window, "window").settings["vis"] = {kTrue}; }

void Windows::LeaveLayout() {
    if (mLayout && mLayout->parent)
        mLayout = mLayout->parent;
}

static void RunSetting(const Control& control, const std::string& flag) {
    if (const auto command = control.settings.find(flag); command != control.settings.end())
        Script::Get().Run(std::string(command->second.back()));
}

static void RequireEnabled(Control& control) {
    if (control.settings["en"] != Answer{kTrue})
        throw ScriptError("the control is disabled: " + control.name);
}

void Windows::Press(const std::string& name) {
    Control& button = Require(name, "button");
    RequireEnabled(button);
    RunSetting(button, "c");
}

void Windows::Change(const std::string& name, const std::string& value) {
    Control& control = Require(name);
    RequireEnabled(control);
    SetValue(control, value);
    RunSetting(control, "cc");
}

Answer Windows::Ask(Dialog dialog) {
    if (dialog.buttons.empty())
        throw ScriptError("a dialog needs a button: " + dialog.message);

    dialog.answer = dialog.buttons.front();
    if (!mAnswers.empty()) {
        dialog.answer = mAnswers.front();
        mAnswers.pop_front();
    }
    mDialogs.push_back(dialog);

    const auto& buttons = dialog.buttons;
    if (!dialog.answer.empty() && std::find(buttons.begin(), buttons.end(), dialog.answer) == buttons.end())
        throw ScriptError("the dialog has no button \"" + dialog.answer + "\": " + dialog.message);
    return {dialog.answer};
}

static Answer RunControl(const CommandCall& call) {
    Windows& windows = Windows::Get();
    if (call.IsQuery())
        return windows.Query(call);
    if (!call.IsEdit())
        return windows.Create(call);
    windows.Edit(call);
    return {};
}

const CommandTable& GetWindowCommands() {
    static const CommandTable table = {
        {"window", "ex rtf:1 s:1 t:1 vis:1",
         [](const CommandCall& call) {
             return call.Has("ex") ? Answer{Windows::Get().Find(call.GetWord(0)) ? kTrue : kFalse}
                                   : RunControl(call);
         }},
        {"columnLayout", "p:1 w:1 co:2 rs:1", RunControl},
        {"rowLayout", "p:1 numberOfColumns:1 columnWidth2:2 columnWidth4:4 columnAlign:2 columnAttach:3",
         RunControl},
        {"separator", "p:1 w:1 h:1 hr:1 st:1", RunControl},
        {"text", "p:1 w:1 h:1 al|align:1 label:1", RunControl},
        {"textField", "p:1 w:1 h:1 ed:1 tx:1", RunControl},
        {"checkBox", "p:1 w:1 h:1 al|align:1 label:1 v:1 en:1 cc:1", RunControl},
        {"floatField", "p:1 w:1 h:1 v:1 precision:1 step:1 en:1 cc:1", RunControl},
        {"radioCollection", "p:1 sl|select:1", RunControl},
        {"radioButton", "w:1 h:1 al|align:1 label:1 sl|select en:1 cc:1", RunControl},
        {"textScrollList", "p:1 w:1 h:1 append:1 allowMultiSelection:1 sii|selectIndexedItem:1 en:1",
         RunControl},
        {"optionMenu", "p:1 w:1 h:1 label:1 v:1 en:1 cc:1", RunControl},
        {"menuItem", "p:1 label:1", RunControl},
        {"button", "p:1 w:1 h:1 rs:1 label:1 c:1 en:1", RunControl},
        {"setParent", nullptr,
         [](const CommandCall& call) {
             if (call.GetWord(0) != "..")
                 throw ScriptError("setParent only knows \"..\"");
             Windows::Get().LeaveLayout();
             return Answer();
         }},
        {"showWindow", nullptr,
         [](const CommandCall& call) {
             Windows::Get().Show(call.GetWord(0));
             return Answer();
         }},
        {"deleteUI", "window",
         [](const CommandCall& call) {
             Windows::Get().Delete(call.GetWord(0), call.Has("window") ? "window" : "");
             return Answer();
         }},
        {"confirmDialog", "t:1 m:1 b:1",
         [](const CommandCall& call) {
             return Windows::Get().Ask({call.Get("t"), call.Get("m"), call.GetAll("b"), ""});
         }},

        // The user's part, for tests and demonstrations.
        {"pressButton", nullptr,
         [](const CommandCall& call) {
             Windows::Get().Press(call.GetWord(0));
             return Answer();
         }},
        {"changeControl", nullptr,
         [](const CommandCall& call) {
             Windows::Get().Change(call.GetWord(0), call.GetWord(1));
             return Answer();
         }},
        {"prepareAnswer", nullptr,
         [](const CommandCall& call) {
             Windows::Get().PrepareAnswer(call.GetWord(0));
             return Answer();
         }},
    };
    return table;
}

} // namespace tavo
