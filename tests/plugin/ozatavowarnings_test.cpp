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
    EXPECT_EQ(tavo::Windows::Get().GetDialogs().at(0).message,
              "Left out:\n\n" + blanks + "a, b, c, \n" + blanks + "d\n" + blanks + "\n\nLook there.\n");
    EXPECT_THAT(Read(log), HasSubstr("\tLeft out:\n\ta\n\tb\n\tc\n\td\n\tLook there.\n"));
}
