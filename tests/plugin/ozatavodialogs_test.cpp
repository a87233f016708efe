/*
 * Shows the plug-in's dialogs in the host and checks what arrives there and what Pop returns.
 * Answers are prepared before Pop, and the host's list of dialogs is read after it. A dialog with
 * text to edit takes another path: it becomes a window that stays open, and Pop returns at once.
 */
#include "plugin/ozatavodialogs.h"

#include "host/windows.h"

#include <gmock/gmock.h>

using tavo::Windows;
using testing::ElementsAre;

class DialogsTest : public testing::Test {
protected:
    // The windows belong to one object that outlives the test, so they are cleared for the next
    // one.
    ~DialogsTest() override { Windows::Get().Clear(); }

    // Needs a dialog that was shown before; the list must not be empty.
    const tavo::Dialog& GetLast() const { return Windows::Get().GetDialogs().back(); }
};

TEST_F(DialogsTest, ButtonsAnswerByTheirIndex) {
    OzaTavoConfirmDialog message;
    // With no button set, the dialog gets a single "Ok".
    EXPECT_EQ(message.Pop(), 0);
    EXPECT_THAT(GetLast().buttons, ElementsAre("Ok"));

    OzaTavoConfirmDialog question;
    question.Button(0, "Yes");
    question.Button(1, "No");
    question.Button(2, "Maybe");
    OzaTavo3ButtonDialog choice;
    choice.Button(0, "All");
    choice.Button(2, "None");
    // The places go from 0 to 2, so "Some" appears nowhere. Place 1 was not set and shows up as
    // "Left empty", which keeps "None" at index 2.
    choice.Button(3, "Some");

    struct Case {
        const char* answer;
        int two, three;
    };
    for (const auto& [answers, two, three] :
         {std::tuple(std::pair("Yes", "All"), 0, 0), std::tuple(std::pair("No", "None"), 1, 2),
          std::tuple(std::pair("", ""), 0, 0), std::tuple(std::pair("No", "Left empty"), 1, 1)}) {
        Windows::Get().PrepareAnswer(answers.first);
        EXPECT_EQ(question.Pop(), two) << answers.first;
        Windows::Get().PrepareAnswer(answers.second);
        EXPECT_EQ(choice.Pop(), three) << answers.second;
    }
    EXPECT_THAT(GetLast().buttons, ElementsAre("All", "Left empty", "None"));
}

TEST_F(DialogsTest, TextsArriveWholeWithTheirLineBreaks) {
    OzaTavoConfirmDialog dialog;
    dialog.Title("C:\\files\\");
    // The quotes and the semicolon must not end the script's string. Backslash and n arrive as a
    // line break, while the backslashes of the title stay.
    dialog.Message("The file \"a\"; delete b\\nis damaged.");
    dialog.Pop();
    EXPECT_EQ(GetLast().title, "C:\\files\\");
    EXPECT_EQ(GetLast().message, "The file \"a\"; delete b\nis damaged.");
}

TEST_F(DialogsTest, TextToEditStaysOpenUntilItsButtonIsPressed) {
    const auto ask = [](const char* text) { return tavo::Script::Get().Run(text); };
    OzaTavoConfirmDialog dialog;
    for (const char* text : {"first", "second"}) {
        dialog.EditMessage(text);
        // -1 tells that no button has been pressed yet.
        EXPECT_EQ(dialog.Pop(), -1);
    }
    EXPECT_TRUE(Windows::Get().GetDialogs().empty());
    // The second Pop replaced the first window: its field has a new number and the old one is
    // gone.
    EXPECT_THAT(ask("textField -q -tx textField2"), ElementsAre("second"));
    EXPECT_THROW(ask("textField -q -tx textField1"), tavo::ScriptError);

    EXPECT_THAT(ask("window -q -vis OZAEDITMSGDIALOG"), ElementsAre("1"));
    Windows::Get().Press("button2");
    EXPECT_THAT(ask("window -q -vis OZAEDITMSGDIALOG"), ElementsAre("0"));

    // An ordinary message makes the same object answer by button index again.
    dialog.Message("third");
    EXPECT_EQ(dialog.Pop(), 0);
}
