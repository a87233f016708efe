/*
 * Checks what a warning puts into its dialog and into the log. A warning goes to both, but the
 * dialog shows only the start of a long list and then names the log, which holds the whole list.
 * The tests turn the dialogs on, let the log file object end before they read the log, and take
 * the messages from the recorded windows.
 */
#include "plugin/ozatavowarnings.h"

#include "tests/plugin/transferscene.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

class OzaTavoWarningsTest : public TransferScene {};

TEST_F(OzaTavoWarningsTest, ListsThreeNamesARow) {
    Set(Params::kImportShowUI, true);
    {
        ozaplugins_200602::OzaLogFile logFile("ozatavolog.txt", "Test", false, true);
        OzaTavoWarnings(logFile, Params::kImportShowUI)
            .WarnOfNames("Title", {"Left out:"}, {"a", "b", "c", "d"}, {"Look there."});
    }
    const std::string blanks(8, ' ');
    // The fourth name begins a second row. The comma and blank stay at the end of a full row, and
    // the indentation is written once more after the last.
    EXPECT_EQ(tavo::Windows::Get().GetDialogs().at(0).message,
              "Left out:\n\n" + blanks + "a, b, c, \n" + blanks + "d\n" + blanks + "\n\nLook there.\n");
    EXPECT_THAT(Read(log), HasSubstr("\tLeft out:\n\ta\n\tb\n\tc\n\td\n\tLook there.\n"));
}

TEST_F(OzaTavoWarningsTest, DialogsShowTheStartOfLongLists) {
    Set(Params::kImportShowUI, true);
    const std::string rest = "The rest stands in ozatavolog.txt.\n";
    const struct {
        std::size_t Count;
        /// How many names a dialog of names, and a dialog of lines, shows.
        std::size_t Names, Lines;
    } rows[] = {{20, 20, 20}, {21, 21, 20}, {60, 60, 20}, {61, 60, 20}};
    // A dialog of lines stops after 20 entries. One of names puts three in a row and so reaches
    // 60, which makes 20 rows.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.Count);
        const ozaplugins_200602::KSdkVector<ozaplugins_200602::KString> list(row.Count, "name");
        const auto count = [](const std::string& text) {
            std::size_t found = 0;
            // Goes on one character behind each hit until find gives npos, so each occurrence
            // counts once.
            for (std::size_t at = 0; (at = text.find("name", at)) != std::string::npos; ++at)
                ++found;
            return found;
        };
        // Log and dialogs start empty for each row, or the counts and the positions 0 and 1 below
        // would include earlier rows.
        std::filesystem::remove(log);
        tavo::Windows::Get().Clear();
        {
            ozaplugins_200602::OzaLogFile logFile("ozatavolog.txt", "Test", false, true);
            OzaTavoWarnings warnings(logFile, Params::kImportShowUI);
            warnings.WarnOfNames("Title", {"Left out:"}, list, {"Look there."});
            warnings.Warn("Title", list);
        }
        const auto& dialogs = tavo::Windows::Get().GetDialogs();
        const std::string names = dialogs.at(0).message, lines = dialogs.at(1).message;
        EXPECT_EQ(count(names), row.Names);
        EXPECT_EQ(count(lines), row.Lines);
        EXPECT_EQ(names.find(rest) != std::string::npos, row.Names < row.Count);
        EXPECT_EQ(lines.find(rest) != std::string::npos, row.Lines < row.Count);
        EXPECT_THAT(names, HasSubstr("\nLook there.\n"));
        // Both warnings reach the log uncut: 61 entries make 122 occurrences.
        EXPECT_EQ(count(Read(log)), 2 * row.Count);
    }
}
