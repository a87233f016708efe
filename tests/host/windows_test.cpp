/*
 * Builds windows with script commands, plays the user through Windows, and checks that scripts
 * read what the user changed. Run hands text to the one script engine and Windows::Get holds the
 * controls, so names and script variables from one Run serve the next. The fixture empties the
 * windows after a test.
 */
#include "host/windows.h"

#include <gmock/gmock.h>

using tavo::Answer;
using tavo::ScriptError;
using tavo::Windows;
using testing::ElementsAre;
using testing::IsEmpty;

class WindowsTest : public testing::Test {
protected:
    // The windows outlive the fixture, so leftover controls would still answer to their names in
    // the next test.
    ~WindowsTest() override { Windows::Get().Clear(); }

    static Answer Run(const std::string& text) { return tavo::Script::Get().Run(text); }
    Windows& windows = Windows::Get();
};

TEST_F(WindowsTest, UserChangesWhatScriptsRead) {
    Run(R"(window -t "Settings" W; columnLayout -w 300 -co "both" 10;
           checkBox -label "On" -v true BOX;
           floatField -v 30.000000 -precision 3 RATE;
           textScrollList -allowMultiSelection false -append "none" -append "take \"1\"" -selectIndexedItem 2 LIST;
           optionMenu -label "Version:" MENU; menuItem -label "new" N; menuItem -label "old" O;
           button -label "Go" -c "$seen = `checkBox -q -v BOX` `floatField -q -v RATE`" GO;
           checkBox -edit -cc "floatField -edit -en `checkBox -q -v BOX` RATE" BOX)");
    EXPECT_THAT(Run("checkBox -q -v BOX"), ElementsAre("1"));
    EXPECT_THAT(Run("floatField -q -v RATE"), ElementsAre("30"));
    EXPECT_THAT(Run("textScrollList -q -sii LIST"), ElementsAre("2"));
    EXPECT_THAT(Run("optionMenu -q -v MENU"), ElementsAre("new"));

    // RATE has to change before BOX, whose change command disables the field on false. GO's
    // command runs only when pressed and reads the values of that moment, 0 and 12.5.
    windows.Change("RATE", "12.5");
    windows.Change("LIST", "1");
    windows.Change("MENU", "old");
    windows.Change("BOX", "false");
    windows.Press("GO");
    EXPECT_THAT(Run("$all = $seen `textScrollList -q -sii LIST` `optionMenu -q -v MENU`"),
                ElementsAre("0", "12.5", "1", "old"));

    // The box's change command disabled the field; nothing takes a value that it does not offer.
    EXPECT_THROW(windows.Change("RATE", "1"), ScriptError);
    EXPECT_THROW(windows.Change("LIST", "3"), ScriptError);
    EXPECT_THROW(windows.Change("MENU", "other"), ScriptError);
}

TEST_F(WindowsTest, RadioButtonsKeepTheirNumbersAndTheirCollections) {
    // Both windows end up with the short names radioButton1 and radioButton2, so the variables
    // must carry what tells them apart. The second button is selected in both.
    for (const char* window : {"A", "B"})
        Run("window " + std::string(window) + "; $c" + window + " = `radioCollection`; $first" + window +
            " = `radioButton -label \"First\"`; $second" + window +
            " = `radioButton -label \"Second\"`; setParent ..; setParent ..; radioButton -edit -select "
            "$second" +
            window);

    // Selecting A's first button releases A's second and leaves B's choice alone.
    Run("radioCollection -edit -select $firstA $cA");
    EXPECT_THAT(Run("radioCollection -q -sl $cA"), ElementsAre("radioButton1"));
    EXPECT_THAT(Run("radioCollection -q -sl $cB"), ElementsAre("radioButton2"));
    EXPECT_THAT(
        Run("$all = `radioButton -q -sl $firstA` `radioButton -q -sl $secondA` `radioButton -q -sl $firstB`"),
        ElementsAre("1", "0", "0"));

    Run("changeControl $firstB true");
    EXPECT_THAT(Run("radioCollection -q -sl $cB"), ElementsAre("radioButton1"));
}

TEST_F(WindowsTest, WindowTakesItsControlsAndTheNewestNameAnswers) {
    // Two steps up do not take LATE out of OLD: it is gone once the windows are deleted.
    Run("window OLD; checkBox -v true BOX; setParent ..; setParent ..; text -label \"late\" LATE");
    Run("window NEW; checkBox -v false BOX");
    EXPECT_THROW(Run("window OLD"), ScriptError);
    EXPECT_THAT(Run("checkBox -q -v BOX"), ElementsAre("0"));

    // With NEW gone, BOX means the box in OLD again, which is still true.
    Run("deleteUI -window NEW");
    EXPECT_THAT(Run("checkBox -q -v BOX"), ElementsAre("1"));
    Run("window -e -vis false OLD; deleteUI OLD");
    EXPECT_THAT(Run("window -ex OLD"), ElementsAre("0"));
    for (const char* text : {"checkBox -q -v BOX", "text -e -label \"x\" LATE", "deleteUI OLD"})
        EXPECT_THROW(Run(text), ScriptError) << text;
}

TEST_F(WindowsTest, DialogsGiveThePreparedAnswers) {
    // Answers are used up in the order they were prepared. The third dialog finds none left and
    // gives its first button, Yes.
    windows.PrepareAnswer("No");
    windows.PrepareAnswer("");
    const std::string ask = R"(confirmDialog -t "Title" -m "One\nTwo" -b "Yes" -b "No")";
    EXPECT_THAT(Run(ask), ElementsAre("No"));
    EXPECT_THAT(Run(ask), ElementsAre(""));
    EXPECT_THAT(Run(ask), ElementsAre("Yes"));

    ASSERT_EQ(windows.GetDialogs().size(), 3u);
    EXPECT_EQ(windows.GetDialogs()[0].message, "One\nTwo");
    EXPECT_THAT(windows.GetDialogs()[0].buttons, ElementsAre("Yes", "No"));
}
