/*
 * Runs a log against a scratch directory that the fixture sets as the master directory. Messages
 * gather in memory and reach the file when the log is destroyed or when OutputLog is called. The
 * tests read the file back with its dates masked, so that whole blocks can be compared.
 */
#include "kbaselib/klogfile.h"

#include "kbaselib/klib.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

class OzaLogFileTest : public testing::Test {
protected:
    OzaLogFileTest() { KLib_SetMasterDirectory((mScratch / "").c_str()); }
    ~OzaLogFileTest() override { KLib_SetMasterDirectory(""); }

    /// The log's text, with a D for each date and time.
    std::string Read() const {
        std::string text = mScratch.Read("log.txt");
        for (std::size_t start = 0; (start = text.find("Date: ", start)) != text.npos;) {
            // Stepping over the six characters of "Date: " also keeps the next search from finding
            // the same place again. "Date: 3/4/2024 5:06" becomes "Date: D".
            start += 6;
            int day, month, year, hour, minute;
            const char* date = text.c_str() + start;
            EXPECT_EQ(std::sscanf(date, "%d/%d/%d %d:%d\n", &day, &month, &year, &hour, &minute), 5) << date;
            text.replace(start, text.find('\n', start) - start, "D");
        }
        return text;
    }

    ScratchDirectory mScratch;
};

} // namespace

TEST_F(OzaLogFileTest, AddsEachImportToTheFile) {
    // The title keeps its "%s", so it must not be used as a format.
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
    // With -1 the log goes to its named file; "old" is replaced.
    log.OutputLog(-1);
    EXPECT_EQ(Read(), "Date: D\n\n\n\tmessage\n");

    const int descriptor = open((mScratch / "log.txt").c_str(), O_WRONLY);
    // The descriptor starts at offset 0, yet the block lands behind the existing one, and the
    // descriptor stays open for "on".
    log.OutputLog(descriptor);
    EXPECT_EQ(write(descriptor, "on", 2), 2);
    close(descriptor);
    EXPECT_EQ(Read(), "Date: D\n\n\n\tmessage\nDate: D\n\n\n\tmessage\non");
}

TEST_F(OzaLogFileTest, WithoutADirectoryThereIsNoFile) {
    mScratch.Write("log.txt", "the user's own");
    const std::filesystem::path oldFolder = std::filesystem::current_path();
    // From inside the scratch folder a bare "log.txt" would hit the user's file, so a fallback to
    // the current folder would show.
    std::filesystem::current_path(mScratch.GetPath());
    KLib_SetMasterDirectory("");
    { OzaLogFile("log.txt", "", false, true) += "message"; }
    std::filesystem::current_path(oldFolder);
    EXPECT_EQ(mScratch.Read("log.txt"), "the user's own");
}
