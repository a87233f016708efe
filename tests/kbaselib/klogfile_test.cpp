#include "kbaselib/klogfile.h"

#include "kbaselib/klib.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <fcntl.h>
#include <regex>
#include <unistd.h>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

class OzaLogFileTest : public testing::Test {
protected:
    OzaLogFileTest() { KLib_SetMasterDirectory((mScratch / "").c_str()); }
    ~OzaLogFileTest() override { KLib_SetMasterDirectory(""); }

    /// The log's text, its date and time written as D.
    std::string Read() const {
        return std::regex_replace(mScratch.Read("log.txt"), std::regex("\\d+/\\d+/\\d{4} \\d+:\\d+\n"),
                                  "D\n");
    }

    ScratchDirectory mScratch;
};

} // namespace

TEST_F(OzaLogFileTest, AddsEachImportToTheFile) {
    const std::string block = "\n\nDate: D\nImport %s\n\n\tfirst\n\tsecond\n";
    { OzaLogFile("log.txt", "", true, true); }
    EXPECT_TRUE(KDir().IsEmpty(mScratch.GetPath().c_str()));

    for (int i = 0; i < 2; ++i) {
        OzaLogFile log("log.txt", "Import %s", true, true);
        (log += "first") += "second";
        EXPECT_EQ(Read(), i == 0 ? "" : block);
    }
    EXPECT_EQ(Read(), block + block);
}

TEST_F(OzaLogFileTest, ReplacesTheFileOrWritesToADescriptor) {
    mScratch.Write("log.txt", "old");
    OzaLogFile log("log.txt", "", false, false);
    log += "message";
    log.OutputLog(-1);
    EXPECT_EQ(Read(), "Date: D\n\n\n\tmessage\n");

    const int descriptor = open((mScratch / "log.txt").c_str(), O_WRONLY);
    log.OutputLog(descriptor);
    EXPECT_EQ(write(descriptor, "on", 2), 2);
    close(descriptor);
    EXPECT_EQ(Read(), "Date: D\n\n\n\tmessage\nDate: D\n\n\n\tmessage\non");
}
