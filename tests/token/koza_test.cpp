/*
 * Writes projects with KOza in three forms, ASCII, binary and encrypted, and reads them back to
 * pin down what callers may rely on: values, scopes, error texts, header data and the bytes on
 * disk. The round trips follow one path: create a project, write fields and nested blocks, close
 * it, open it again and ask for the fields by name. Reading keeps a position, so the order of
 * calls matters: a read by name takes the next occurrence, and a block has to be left before its
 * neighbours are found. Other tests damage or cut the content, or fill the disk.
 */
#include "token/koza.h"

#include "projectfolder.h"

#include <cfloat>
#include <cstring>
#include <functional>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <random>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

/// Opens the main section of a file whose content stands in memory.
bool OpenContent(KOza& file, std::string& content) {
    // The file gets a pointer to the string's characters, so the callers keep the content alive
    // while they read. False if either step is refused; the file's last error then tells why.
    return file.ProjectOpen(content.data(), content.size()) && file.ProjectOpenMainSection();
}

/// Reads every value of the open list in every way, and its blocks with all of theirs.
void ReadEverything(KOza& file, int& budget) {
    // Damaged content could offer far more values than it has bytes, or values at which a reader
    // gets no further. The budget goes to the nested calls by reference, so it limits the whole
    // walk and not each block. What is left of it tells the caller whether the walk came to its
    // own end.
    for (int field = 0; field < file.FieldGetCount(); ++field) {
        const KString name = file.FieldGetName(field);
        for (int instance = 0; instance < file.FieldGetInstanceCount(name) && --budget > 0; ++instance) {
            int size;
            // Each reader goes over the field from its start, because FieldReadBegin stands in the
            // first part of the loop. The readers are also tried on values of other types, such as
            // FieldReadD on a text. One that did not advance would use up the budget.
            const std::function<void()> reads[] = {
                [&] { file.FieldReadCH(); }, [&] { file.FieldReadC(); },     [&] { file.FieldReadI(); },
                [&] { file.FieldReadLL(); }, [&] { file.FieldReadF(); },     [&] { file.FieldReadD(); },
                [&] { file.FieldReadT(); },  [&] { file.FieldReadR(&size); }};
            for (const auto& read : reads)
                for (file.FieldReadBegin(field, instance); file.FieldReadGetRemain() > 0 && --budget > 0;)
                    read();
            // Begins the field again, as the last reader has used it up. The block has to be ended
            // afterwards: the loops above ask for the counts of the open list and would otherwise
            // go on with the inner one.
            if (file.FieldReadBegin(field, instance) && file.FieldReadBlockBegin()) {
                ReadEverything(file, budget);
                file.FieldReadBlockEnd();
            }
        }
    }
}

enum Form { eASCII, eBinary, eEncrypted };

class EachForm : public ProjectFolder, public testing::WithParamInterface<Form> {
protected:
    // eASCII gives the flags false and false, eBinary true and false, eEncrypted true and true: an
    // encrypted file is a binary one as well.
    static bool Create(KOza& file, const std::string& path, KOzaFileHeaderInfo* info = nullptr) {
        return file.ProjectCreate(path.c_str(), GetParam() != eASCII, GetParam() == eEncrypted, info);
    }
};

INSTANTIATE_TEST_SUITE_P(Forms, EachForm, testing::Values(eASCII, eBinary, eEncrypted), [](const auto& info) {
    return std::string(info.param == eASCII ? "ASCII" : info.param == eBinary ? "Binary" : "Encrypted");
});

TEST_P(EachForm, ReadsBackWhatWasWritten) {
    const double values[] = {0.1, -1e300, 123456789.125, 0, 5e-7};
    KOza file;
    ASSERT_TRUE(Create(file, GetPath("scene")));
    // A comment with an open brace must not be taken for a block, or the fields behind it would
    // lie at the wrong depth.
    file.WriteComments("Models { and more");
    file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh {1}");
    file.FieldWriteBegin("Some Name");
    file.FieldWriteCH('U');
    // The smallest int is put together from two numbers because 2147483648 alone does not fit an
    // int.
    file.FieldWriteI(-2147483647 - 1);
    // This is -(2^53 + 1), which a double cannot hold. A detour over double would bring back
    // -9007199254740992.
    file.FieldWriteLL(-9007199254740993);
    file.FieldWriteF(0.25f);
    file.FieldWriteC("");
    file.FieldWriteC("two words, and\nlines");
    file.FieldWriteTS(KTimeSpan(KTime(1), KTime(KTime::kTicksPerSecond)));
    file.FieldWriteEnd();
    // Half of the fields are called "Row" and half "ROW". Names are compared without regard to
    // letter case, so "row" is counted 100 times below and one loop over "Row" visits them all.
    for (int i = 0; i < 100; ++i) {
        file.FieldWriteBegin(i % 2 ? "Row" : "ROW");
        file.FieldWriteDn(values, 5);
        file.FieldWriteEnd();
    }
    file.FieldWriteBegin("{Empty}");
    file.FieldWriteBlockBegin();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    file.FieldWriteObjectEnd();
    file.FieldWriteI("After", 7);
    ASSERT_TRUE(file.ProjectClose());

    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true)) << file.GetLastErrorString();
    EXPECT_EQ(file.IsBinary(), GetParam() != eASCII);
    EXPECT_EQ(file.IsEncrypted(), GetParam() == eEncrypted);
    // The name must be missing from the encrypted file and must be found as it is in the two other
    // forms.
    EXPECT_EQ(ReadFile("scene.oza").find("Row") == std::string::npos, GetParam() == eEncrypted);
    ASSERT_TRUE(file.FieldReadBegin("model"));
    EXPECT_STREQ(file.FieldReadC(), "Model::Cube");
    ASSERT_TRUE(file.FieldReadBlockBegin());
    EXPECT_STREQ(file.FieldReadC("Type", ""), "Mesh {1}");
    ASSERT_TRUE(file.FieldReadBegin("Some Name"));
    // One character, three numbers, two texts, and a time span that takes two values: 1 + 3 + 2 +
    // 2 = 8.
    EXPECT_EQ(file.FieldReadGetCount(), 8);
    EXPECT_EQ(file.FieldReadCH(), 'U');
    EXPECT_EQ(file.FieldReadI(), -2147483647 - 1);
    EXPECT_EQ(file.FieldReadLL(), -9007199254740993);
    EXPECT_EQ(file.FieldReadF(), 0.25f);
    EXPECT_STREQ(file.FieldReadC(), "");
    EXPECT_STREQ(file.FieldReadC(), "two words, and\nlines");
    EXPECT_EQ(file.FieldReadTS(), KTimeSpan(KTime(1), KTime(KTime::kTicksPerSecond)));
    EXPECT_EQ(file.FieldReadGetRemain(), 0);
    file.FieldReadEnd();

    EXPECT_EQ(file.FieldGetInstanceCount("row"), 100);
    double read[6];
    // Each call goes on to the next occurrence. A row holds five values and six are asked for, so
    // the last comes from the defaults. After 100 calls no row is left, and the read behind the
    // loop returns its own default, 3.
    for (int i = 0; i < 100; ++i) {
        const double defaults[6] = {};
        file.FieldReadDn("Row", read, defaults, 6);
        EXPECT_TRUE(std::equal(values, values + 5, read));
        EXPECT_EQ(read[5], 0);
    }
    EXPECT_EQ(file.FieldReadD("Row", 3), 3);

    ASSERT_TRUE(file.FieldReadBegin("{Empty}") && file.FieldReadBlockBegin());
    EXPECT_EQ(file.FieldGetCount(), 0);
    // The first call leaves "{Empty}" and the second leaves "Model". Only then is "After" in
    // reach, which lies beside "Model" in the main section.
    file.FieldReadBlockEnd();
    file.FieldReadBlockEnd();
    EXPECT_EQ(file.FieldReadI("After", 0), 7);
    EXPECT_TRUE(file.ProjectClose());
}

// Builds 600 pairs of a write and its check, writes them six to a field, and runs the checks in
// the same order. The seed is fixed and the standard lays down the numbers of mt19937, so a
// failure comes back with the same values.
TEST_P(EachForm, EveryValueComesBackFromAmongOthers) {
    std::mt19937 random(5);
    const auto pick = [&](int count) {
        return static_cast<int>(random() % static_cast<unsigned int>(count));
    };
    // These include the characters that have a meaning in the ASCII form. The double quote is
    // absent because that form turns it into an apostrophe, which would fail the comparison.
    const std::string characters = "a1 '{}:,;@\n\t\r\\%\xE4";
    // Zero is left out because the check divides by the number. DBL_MAX is a trap for rounding:
    // with 15 digits it becomes 1.79769313486232e308, which is beyond the range of a double.
    const double numbers[] = {DBL_MAX, -DBL_MAX, 0.1, -1e-300, 123456789012345};
    const char* const names[] = {"A: {name}", "Plain", "", "}"};

    // What is written, and how it reads.
    std::vector<std::pair<std::function<void(KOza&)>, std::function<bool(KOza&)>>> values;
    for (int i = 0; i < 600; ++i) {
        std::string text;
        for (int length = pick(12); length > 0; --length)
            text += characters[static_cast<std::size_t>(pick(static_cast<int>(characters.size())))];
        // One time in nine, on average, this is a zero byte. Otherwise it is one of the first 15
        // of the 16 characters, which leaves out the last one, the byte E4.
        const char character = pick(9) ? characters[static_cast<std::size_t>(pick(15))] : '\0';
        const double number = numbers[pick(5)];
        // The pairs are used long after this pass of the loop, so the lambdas hold copies of the
        // text, the character and the number.
        switch (pick(3)) {
        case 0:
            values.emplace_back([=](KOza& file) { file.FieldWriteC(text.c_str()); },
                                [=](KOza& file) { return file.FieldReadC() == text; });
            break;
        case 1:
            values.emplace_back([=](KOza& file) { file.FieldWriteCH(character); },
                                [=](KOza& file) { return file.FieldReadCH() == character; });
            break;
        default:
            values.emplace_back([=](KOza& file) { file.FieldWriteD(number); },
                                [=](KOza& file) { return std::abs(file.FieldReadD() / number - 1) < 1e-14; });
        }
    }

    KOza file;
    ASSERT_TRUE(Create(file, GetPath("scene")));
    // 600 values make 100 fields whose names take turns: i = 30 is field 5, and 5 % 4 = 1 gives
    // "Plain". Each name occurs 25 times, and reading has to take the names in the same turn to
    // meet the right occurrence.
    for (std::size_t i = 0; i < values.size(); i += 6) {
        const KOza::WriteField field(file, names[i / 6 % 4]);
        for (std::size_t k = i; k < i + 6; ++k)
            values[k].first(file);
        // As i moves in steps of six, this holds for 0, 30, 60 and so on. Every fifth field gets a
        // block behind its values, with braces in a text that must not end it.
        if (i % 5 == 0) {
            const KOza::WriteBlock block(file);
            file.FieldWriteC("Inner", "}\n}");
        }
    }
    ASSERT_TRUE(file.ProjectClose());
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
    EXPECT_FALSE(file.IsSectionCutOff());
    for (std::size_t i = 0; i < values.size(); i += 6) {
        const KOza::ReadField field(file, names[i / 6 % 4]);
        ASSERT_EQ(file.FieldReadGetCount(), 6) << i;
        for (std::size_t k = i; k < i + 6; ++k)
            EXPECT_TRUE(values[k].second(file)) << k;
        // Four of five fields have no block. The scope then enters nothing, "Inner" is looked for
        // in the main section, where there is none, and the default "" comes back.
        const KOza::ReadBlock block(file);
        EXPECT_STREQ(file.FieldReadC("Inner", ""), i % 5 == 0 ? "}\n}" : "");
    }
}

TEST_F(ProjectFolder, AQuoteInAnASCIIFileIsWrittenAsAnApostropheOrRefused) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), false));
    // Texts in the ASCII form stand between double quotes, so quotes inside a name or a text come
    // back as apostrophes. The name has to be asked for in its changed form.
    file.FieldWriteC("a \"b\" c", "a 12\" pipe\"");
    ASSERT_TRUE(file.ProjectClose());
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
    EXPECT_STREQ(file.FieldReadC("a 'b' c", ""), "a 12' pipe'");

    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), false));
    // A single character is not replaced in this way: the write is an error, and closing the
    // project fails as well.
    file.FieldWriteCH("Mark", '"');
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorInvalidData);
    EXPECT_FALSE(file.ProjectClose());
}

// A scope has to undo exactly what it entered, even if the caller has read elsewhere, reset the
// position, entered more blocks by hand or closed the project in the meantime.
TEST_P(EachForm, ScopesLeaveOnlyWhatTheyEntered) {
    const int corners[] = {0, -1, 2147483647};
    const KTimeSpan span(KTime(-5), KTime(7));
    KOza file;
    ASSERT_TRUE(Create(file, GetPath("scene")));
    for (int i = 0; i < 3; ++i) {
        // Scopes end in reverse order: "Shape", the block around it, then the field. The second
        // "Model" leaves by continue before a block is begun, so it has a value and nothing else.
        const KOza::WriteField model(file, "Model");
        file.FieldWriteI(i);
        if (i == 1)
            continue;
        const KOza::WriteBlock content(file);
        file.FieldWriteIn("Corners", corners, 3);
        const KOza::WriteBlock mesh(file, "Shape", "Shape::Box", "Mesh");
        file.FieldWriteCH("Letter", 'x');
    }
    file.FieldWriteT("Time", KTime(3));
    file.FieldWriteTS("Span", span);
    ASSERT_TRUE(file.ProjectClose()) << file.GetLastErrorString();

    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
    // The answer is worked out before the scope ends and leaves "Shape". A "Model" holds at most
    // one "Shape", so a second call in the same block enters nothing and gives '-'.
    const auto readLetter = [&] {
        const KOza::ReadBlock shape(file, "Shape");
        return shape ? file.FieldReadCH("Letter", '?') : '-';
    };
    std::string seen;
    // The resets in the body must not send this loop back to the first "Model". Three passes add
    // "0x-", "1" and "2x-", which makes the text expected below.
    while (const KOza::ReadField model{file, "Model"}) {
        // Whatever is read in between, the model's own values come next.
        EXPECT_EQ(file.FieldReadT("Time").GetTicks(), 3);
        seen += std::to_string(file.FieldReadI());
        if (const KOza::ReadBlock content{file}) {
            int read[4];
            ASSERT_TRUE(file.FieldReadBegin("Corners"));
            file.FieldReadIn(read, 4);
            EXPECT_TRUE(std::equal(corners, corners + 3, read) && read[3] == 0);
            seen += readLetter();
            seen += readLetter();
            // Blocks that were entered by hand go with the scope, and starting again does not go on forever.
            file.FieldReadResetPosition();
            EXPECT_TRUE(file.FieldReadBegin("Shape") && file.FieldReadBlockBegin());
        }
        file.FieldReadResetPosition();
        // A right run yields 7 characters. Each pass adds at least one, so a loop that kept
        // starting over would stop here instead of hanging the test.
        if (seen.size() > 20)
            break;
    }
    EXPECT_EQ(seen, "0x-12x-");
    EXPECT_EQ(file.FieldReadTS("Span"), span);

    // The second block stands in the third occurrence.
    file.FieldReadResetPosition();
    // Of the three occurrences, the first and the third have a block. Asking for a block by name
    // passes over the second, so two passes use them up and the next scope enters nothing.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(KOza::ReadBlock(file, "Model"));
    const KOza::ReadBlock none(file, "Model");
    EXPECT_FALSE(none);

    // What was entered may be gone when the scope ends.
    const KOza::ReadBlock closed(file, "Model");
    // The number asks for an occurrence directly, whatever has been read before. Counting starts
    // at 0, so 2 is the third, which has a block.
    const KOza::ReadField again(file, "Model", 2);
    const KOza::ReadBlock content(file);
    EXPECT_TRUE(again && content);
    // This ends the reading while four read scopes are still alive. They end with the test, when
    // nothing of what they entered is there any more.
    ASSERT_TRUE(Create(file, GetPath("scene")));
    {
        const KOza::WriteBlock outer(file, "Outer");
        const KOza::WriteField inner(file, "Inner");
        // Both write scopes outlive their project and end while "next" is open. Ending a block
        // there that was never begun would be an error, and the last close would return false.
        file.ProjectClose();
        ASSERT_TRUE(Create(file, GetPath("next")));
    }
    EXPECT_TRUE(file.ProjectClose());
}

TEST_P(EachForm, RefusesBlocksNestedTooDeeply) {
    // Writes blocks inside one another and returns whether the project could be closed without an
    // error. FieldWriteObjectEnd ends a block together with its field, so one call matches the two
    // that began them.
    const auto write = [&](int depth) {
        KOza file;
        Create(file, GetPath("deep"));
        for (int i = 0; i < depth; ++i) {
            file.FieldWriteBegin("B");
            file.FieldWriteBlockBegin();
        }
        for (int i = 0; i < depth; ++i)
            file.FieldWriteObjectEnd();
        return file.ProjectClose();
    };
    EXPECT_TRUE(write(kOzaMaxNesting));
    KOza file;
    ASSERT_TRUE(file.ProjectOpen(GetPath("deep").c_str(), false, true));
    int depth = 0;
    // Goes down until the innermost block has no "B" to offer, so the count is the depth that was
    // really stored.
    while (file.FieldReadBegin("B") && file.FieldReadBlockBegin())
        ++depth;
    EXPECT_EQ(depth, kOzaMaxNesting);
    EXPECT_FALSE(write(kOzaMaxNesting + 1));
}

TEST_P(EachForm, KeepsTheOldFileUntilTheNewOneIsComplete) {
    const std::string path = GetPath("scene.oza");
    const auto write = [&](int size) {
        KOza file;
        bool saved = Create(file, path);
        // While the new file is being written, the old content must still stand under its name.
        // Where there was no old file, the folder holds just the unfinished one.
        EXPECT_TRUE(ReadFile("scene.oza").size() != 0 || CountFiles() == 1);
        const std::string text(static_cast<std::size_t>(size), 'x');
        file.FieldWriteC("Text", text.c_str());
        return file.ProjectClose() && saved;
    };
    ASSERT_TRUE(write(1000));
    // The last lines expect this mode on the file that takes the place of the old one.
    chmod(path.c_str(), 0640);
    const std::string old = ReadFile("scene.oza");
    // Each size is too small for a text of 10000 characters, the last by a single byte, so the
    // room runs out at different stages of the writing.
    for (const rlim_t size : {0, 20, 700, 5000, 9999}) {
        {
            // The full disk has to end with its scope, before the old file is written again below.
            const FullDisk disk(size);
            EXPECT_FALSE(write(10000));
        }
        EXPECT_EQ(ReadFile("scene.oza"), old);

        // Where there was none, there is none.
        std::filesystem::remove(path);
        {
            const FullDisk disk(size);
            EXPECT_FALSE(write(10000));
        }
        EXPECT_EQ(CountFiles(), 0);
        WriteFile("scene.oza", old);
        // The file was removed and made anew, so its mode has to be set again for the next size
        // and for the check at the end.
        chmod(path.c_str(), 0640);
    }
    EXPECT_TRUE(write(2000));
    EXPECT_GT(ReadFile("scene.oza").size(), 2000u);
    EXPECT_EQ(CountFiles(), 1);
    struct stat status;
    stat(path.c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
}

/// From now on this process finds disks that can't reserve room for a file, like many that are reached over a
/// network. False where that cannot be arranged.
static bool ForbidReservingRoom() {
    // The filter loads the number of the system call and compares it with fallocate. On a match it
    // jumps 0 steps, to the line that returns EOPNOTSUPP; otherwise it jumps 1 step over that
    // line, and the call is allowed.
    sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fallocate, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EOPNOTSUPP),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program{std::size(steps), steps};
    // A process without privileges may install a filter only after it has given up gaining new
    // ones, so the order of the two calls matters. A filter can't be taken off again, which is why
    // the test does this in a child process.
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
           prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST_F(ProjectFolder, AFileMayBeWrittenToWhereItMayNotBeReplaced) {
    constexpr uid_t kNobody = 65534;
    if (geteuid() != 0)
        GTEST_SKIP() << "Only root can make a folder that belongs to somebody else.";
    // What can't be put into a folder is written to the temporary one.
    ASSERT_EQ(seteuid(kNobody), 0);
    // euidaccess asks on behalf of the effective user, which seteuid has just changed; access
    // would answer for the real one, still root. Since root remains the real user, the way back is
    // open too.
    const bool isOpenToAll = euidaccess(mFolder.parent_path().c_str(), W_OK | X_OK) == 0;
    ASSERT_EQ(seteuid(0), 0);
    if (!isOpenToAll)
        GTEST_SKIP() << "The temporary folder is root's own.";

    const std::string path = GetPath("scene.oza");
    struct stat before, after;
    // Others may add files to the first folder, and nothing to the second.
    for (const mode_t mode : {01777, 0755}) {
        WriteFile("scene.oza", std::string(5000, 'x'));
        chmod(path.c_str(), 0666);
        chmod(mFolder.c_str(), mode);
        stat(path.c_str(), &before);

        KOza file;
        const auto save = [&] {
            file.ProjectCreate(path.c_str(), true);
            file.FieldWriteC("Text", std::string(9000, 'y').c_str());
            return file.ProjectClose();
        };
        ASSERT_EQ(seteuid(kNobody), 0);
        {
            // The new text alone has 9000 bytes, so the save must fail, and the old 5000 bytes
            // must still be there afterwards.
            const FullDisk disk(5000);
            EXPECT_FALSE(save());
        }
        EXPECT_EQ(ReadFile("scene.oza"), std::string(5000, 'x'));
        // The child exits with 0 if the filter can't be installed or if the save succeeds, so a
        // system without such filters passes. The parent stays free of the filter and saves once
        // more itself.
        EXPECT_EXIT(_exit(!ForbidReservingRoom() || save() ? 0 : 1), testing::ExitedWithCode(0), "");
        const bool saved = save();
        ASSERT_EQ(seteuid(0), 0);
        EXPECT_TRUE(saved) << file.GetLastErrorString();
        EXPECT_TRUE(file.ProjectOpen(path.c_str(), false, true));
        stat(path.c_str(), &after);
        // The same inode shows that the existing file was written to. A new file renamed to its
        // place would have another one.
        EXPECT_EQ(after.st_ino, before.st_ino);
        EXPECT_EQ(CountFiles(), 1);
    }
}

TEST_F(ProjectFolder, WritesTheDocumentedBytes) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("binary").c_str(), true));
    file.FieldWriteI("Version", 232);
    file.FieldWriteC("\"Name\"", "Model::Cube");
    file.ProjectClose();
    const std::string binary = ReadFile("binary.oza");
    // Behind 20 characters of text come the bytes 0, 1A and 0, then the version in four bytes with
    // the lowest first: 70 17 is 0x1770 = 6000. The length is given because the text contains zero
    // bytes.
    EXPECT_EQ(binary.substr(0, 27), std::string("Quorbel OZA Binary  \0\x1A\0\x70\x17\0\0", 27));
    // The search passes "FileId" and "CreationTime" first, so that no "Version" from the header is
    // taken. A record begins 13 bytes before its name: four each for its end, the number of values
    // and their size, and one for the length of the name.
    const std::size_t start = binary.find("Version", binary.find("CreationTime", binary.find("FileId"))) - 13;
    // The first record takes 13 + 7 + 5 = 25 bytes and the second 13 + 4 + 5 + 11 = 33. Each
    // begins with the position in the file at which it ends, which depends on start and so has to
    // be worked out here.
    std::string record(25 + 13 + 4 + 5 + 11, 0);
    const auto end = static_cast<std::uint32_t>(start + 25);
    std::memcpy(record.data(), &end, 4);
    record.replace(4, 21, std::string("\1\0\0\0\5\0\0\0\7VersionI\xE8\0\0\0", 21));
    const auto lastEnd = static_cast<std::uint32_t>(start + record.size());
    std::memcpy(record.data() + 25, &lastEnd, 4);
    // The quotes around the name are gone. The text keeps its 11 bytes but is turned round:
    // "Model::Cube" becomes "Cube", the bytes 0 and 1, then "Model". With the type letter and the
    // length this makes 1 + 4 + 11 = 16, or 0x10.
    record.replace(29, 29, std::string("\1\0\0\0\x10\0\0\0\4NameS\x0B\0\0\0Cube\0\1Model", 29));
    EXPECT_EQ(binary.substr(start, record.size()), record);

    // Encryption is asked for as well, yet an ASCII file stays readable, as the comparison below
    // shows.
    ASSERT_TRUE(file.ProjectCreate(GetPath("ascii").c_str(), false, true));
    file.FieldWriteBegin("A");
    file.FieldWriteBlockBegin();
    file.FieldWriteBegin("Numbers");
    file.FieldWriteF(1.5f);
    file.FieldWriteF(200);
    file.FieldWriteD(1e-7);
    file.FieldWriteCH('b');
    // Raw data does not appear in the ASCII form: five values are written to "Numbers", and the
    // expected line has four.
    file.FieldWriteR("raw", 3);
    file.FieldWriteEnd();
    file.FieldWriteBegin("Row of names");
    for (int i = 0; i < 14; ++i)
        file.FieldWriteC("seven77");
    file.FieldWriteEnd();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    EXPECT_TRUE(file.ProjectClose());
    const std::string ascii = ReadFile("ascii.oza");
    EXPECT_EQ(ascii.find("; OZA 6.0.0 project file\n"), 0u);
    // Eleven of the 14 names stand in the first line, one from here and ten from the loop. The
    // other three go into a second line that begins with the comma.
    std::string row = "\"seven77\"";
    for (int i = 0; i < 10; ++i)
        row += ", \"seven77\"";
    EXPECT_EQ(ascii.substr(ascii.find("\nA: ")),
              "\nA:  {\n    Numbers: 1.5,200,1e-07,b\n    \"Row of names\": " + row +
                  "\n     , \"seven77\", \"seven77\", \"seven77\"\n}\n");
}

TEST_F(ProjectFolder, ReportsMisuseAndThenWritesNothing) {
    const std::pair<const char*, std::function<void(KOza&)>> cases[] = {
        {"Begin Field error last field not closed",
         [](KOza& file) {
             file.FieldWriteBegin("A");
             file.FieldWriteBegin("B");
         }},
        {"Write field error : Field not opened", [](KOza& file) { file.FieldWriteI(1); }},
        {"Write field error : Field not opened", [](KOza& file) { file.FieldWriteBlockBegin(); }},
        {"Write field error : Block not opened", [](KOza& file) { file.FieldWriteBlockEnd(); }},
        {"Write field error : NULL value", [](KOza& file) { file.FieldWriteC("A", nullptr); }},
        {"Write field error : NULL value", [](KOza& file) { file.BinaryWriteRawBlock(nullptr, 5); }},
        {"Write field error : Raw value longer than its size",
         [](KOza& file) { file.BinaryWriteRawBlock("ab", 2); }},
        {"Write field error : Raw value not complete",
         [](KOza& file) {
             file.FieldWriteBegin("A");
             // Three bytes are announced and two follow. The gap comes to light when the field
             // ends.
             file.BinaryWriteRawSize(3) && file.BinaryWriteRawBlock("ab", 2);
             file.FieldWriteEnd();
         }},
    };
    // Each case runs on a new file object. The first error stays the reported one, what is written
    // after it does not reach the file, and closing fails.
    for (const auto& [message, misuse] : cases) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(GetPath("misuse").c_str(), true));
        misuse(file);
        EXPECT_EQ(file.GetLastErrorID(), kOzaErrorInvalidData);
        EXPECT_STREQ(file.GetLastErrorString(), message);
        file.FieldWriteC("Later", "text");
        EXPECT_FALSE(file.ProjectClose());
        EXPECT_EQ(ReadFile("misuse.oza").find("Later"), std::string::npos);

        // The error was the old project's.
        EXPECT_TRUE(file.ProjectCreate(GetPath("next").c_str(), true));
        EXPECT_TRUE(file.ProjectClose());

        // Clearing it does not bring the section back, and no other takes the place of the main one.
        EXPECT_TRUE(file.ProjectCreate(GetPath("next").c_str(), true));
        misuse(file);
        EXPECT_FALSE(file.ProjectCloseSection());
        file.GetError().ClearLastError();
        EXPECT_FALSE(file.ProjectCreateExtensionSection(false));
        EXPECT_FALSE(file.ProjectClose());
        // The attempt that failed must leave the earlier "next", which was closed without an
        // error, as it was. So there is still a file to open.
        EXPECT_TRUE(file.ProjectOpen(GetPath("next").c_str(), false, true));
    }
}

TEST_F(ProjectFolder, ReportsFilesThatCannotBeCreated) {
    KOza file;
    EXPECT_FALSE(file.ProjectCreate(GetPath("missing/scene").c_str(), true));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorNotCreated);
    // The message names the path with the extension that ProjectCreate has added, and the reason
    // the system gave.
    EXPECT_EQ(file.GetLastErrorString(),
              "Unable to create file " + GetPath("missing/scene.oza") + ": No such file or directory");
    EXPECT_FALSE(file.ProjectClose());
}

TEST_F(ProjectFolder, ReadsVersionAndFormFromTheHeader) {
    // The version is not simply made of the digits: 6.1 and 6.1.0 both give 6100, but Tarnsel 4.5
    // gives 4050 and 2.7 gives 2001. The letter case of the words behind it makes no difference.
    const struct {
        const char* FirstLine;
        int Version;
    } lines[] = {{"; OZA 6.1.0 project file", 6100},
                 {"; OZA 6.1 project file", 6100},
                 {"; Tarnsel 2.7 project file", 2001},
                 {"; Tarnsel 4.5 PROJECT File", 4050},
                 {"; Tarnsel 3.2.1 project file", 3201}};
    for (const auto& line : lines) {
        std::string content = std::string(line.FirstLine) + "\nTime: 1\n";
        KOza file;
        EXPECT_TRUE(OpenContent(file, content));
        EXPECT_EQ(file.ProjectGetSectionVersion(0), line.Version) << line.FirstLine;
        EXPECT_EQ(file.FieldReadT("Time").GetTicks(), line.Version > 2000 ? 1 : KTime::kTicksPerSecond);
    }

    KOza file;
    // A text may go on over lines that look like something else; an odd quote spoils only its line.
    std::string quotes = "; OZA 6.0.0 project file\nOdd: \"say \"hi\", \"\n"
                         "Lines: \"one\n  ; two\n}\" {\n Inner: \"x\"\n}\nOdd: \"5 \" \"\nLast: 3\n";
    // If the odd quotes swallowed what follows, an "Odd" field or "Last" would be missing. In
    // "Lines", the semicolon and the brace between the quotes are text, while the brace behind
    // them opens a block.
    ASSERT_TRUE(OpenContent(file, quotes));
    EXPECT_FALSE(file.IsSectionCutOff());
    EXPECT_STREQ(file.FieldReadC("Lines", ""), "one\n  ; two\n}");
    EXPECT_EQ(file.FieldGetInstanceCount("Odd"), 2);
    EXPECT_EQ(file.FieldReadI("Last", 0), 3);

    std::string unknown = "\xEF\xBB\xBFName: 5\n";
    // Without a first line that names the format, ProjectOpen refuses the content.
    // ProjectOpenDirect reads the same bytes as plain fields, and the byte order mark in front
    // does not become part of the name.
    EXPECT_FALSE(OpenContent(file, unknown));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorCorrupted);
    WriteFile("plain.txt", unknown);
    EXPECT_TRUE(file.ProjectOpenDirect(GetPath("plain.txt").c_str(), false, true));
    EXPECT_EQ(file.FieldReadI("Name", 0), 5);
    EXPECT_FALSE(file.ProjectOpen(GetPath("missing").c_str()));
    EXPECT_EQ(file.GetLastErrorString(),
              "Unable to open file " + GetPath("missing.oza") + ": No such file or directory");
    EXPECT_FALSE(file.ProjectOpenDirect(mFolder.c_str()));
    EXPECT_EQ(file.GetLastErrorString(), "Unable to open file " + mFolder.string() + ": Is a directory");

    std::string tooNew =
        "; OZA 6.0.0 project file\nOZAHeaderExtension: {\n OZAHeaderVersion: 1003\n OZAVersion: 7000\n}\n";
    // The first line says 6.0.0, but the version in the header block is the one that counts: 7000
    // is reported as 7.0.0.
    EXPECT_FALSE(OpenContent(file, tooNew));
    EXPECT_STREQ(file.GetLastErrorString(), "OZA file version 7.0.0 is not supported in this product");
}

TEST_F(ProjectFolder, DamageIsReportedWithItsPlace) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    {
        const KOza::WriteBlock model(file, "Model");
        file.FieldWriteI("Size", 1);
    }
    file.FieldWriteI("Last", 1);
    ASSERT_TRUE(file.ProjectClose());
    const std::string complete = ReadFile("scene.oza");
    for (const std::string name : {"Size", "Last"}) {
        // The type letter of the value.
        std::string content = complete;
        // Finds the name together with its type letter, "I" for an int, which stands four bytes
        // further on. The error gives the start of the record, 13 bytes before the name.
        const std::size_t place = content.find(name + "I");
        content[place + 4] = '?';
        // It does not matter which of the three steps notices the damage, as long as one of them
        // returns false.
        EXPECT_EQ(OpenContent(file, content) && file.FieldReadBegin("Model") && file.FieldReadBlockBegin(),
                  false);
        EXPECT_EQ(file.GetLastErrorID(), kOzaErrorCorrupted);
        EXPECT_EQ(file.GetLastErrorString(),
                  "File is corrupted: field \"" + name + "\", byte " + std::to_string(place - 13));
    }
}

TEST_F(ProjectFolder, NothingOfOneProjectShowsInTheNext) {
    KOzaFileHeaderInfo info;
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("first").c_str(), true));
    ASSERT_TRUE(file.ProjectClose());
    ASSERT_TRUE(file.ProjectOpen(GetPath("first").c_str(), false, true, &info));
    EXPECT_FALSE(info.Creator.IsEmpty());

    std::string old = "; OZA 3.0.0 project file\nMain: 1\n";
    // The same info is filled a second time, from a header that names no creator. The old name
    // must not remain, and the file goes back to the creation time of a new KOza.
    ASSERT_TRUE(file.ProjectOpen(old.data(), old.size(), false, true, &info));
    EXPECT_TRUE(info.Creator.IsEmpty());
    EXPECT_STREQ(file.GetCreationTime(), KOza().GetCreationTime());

    const char* const time = "2001-02-03 04:05:06:007";
    file.SetCreationTime(time);
    // The time that was set before the loop serves the first project alone. The second pass
    // expects zeros, so neither that time nor the one set in between may be carried on.
    for (const char* expected : {time, "0000-00-00 00:00:00:000"}) {
        ASSERT_TRUE(file.ProjectCreateDirect(GetPath("direct").c_str(), true));
        // The section's header and footer agree whatever comes in between.
        file.SetCreationTime("1999-09-09");
        EXPECT_TRUE(file.ProjectClose());
        ASSERT_TRUE(file.ProjectOpenDirect(GetPath("direct").c_str(), false, true));
        EXPECT_STREQ(file.GetCreationTime(), expected);
    }
}

TEST_P(EachForm, HeaderInfoComesBack) {
    KOzaFileHeaderInfo info;
    info.HasCameraResolution = true;
    info.CameraName = "Producer";
    info.CameraResolutionMode = "FixedResolution";
    info.CameraResolutionW = 720;
    info.FileVersion = 5800;
    KOza file;
    ASSERT_TRUE(Create(file, GetPath("scene"), &info));
    ASSERT_TRUE(file.ProjectClose());

    KOzaFileHeaderInfo read;
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, false, &read));
    EXPECT_TRUE(read.HasCameraResolution && read.HasCreationTime);
    EXPECT_STREQ(read.CameraName, "Producer");
    EXPECT_EQ(read.CameraResolutionW, 720);
    EXPECT_GT(read.CreationTime.mYear, 2000);
    EXPECT_STREQ(read.Creator, "OZA SDK/OZA Plugins build 28/02/2006");
    EXPECT_EQ(file.ProjectGetSectionVersion(0), 5800);
    EXPECT_TRUE(file.IsNewFormat());

    info.FileVersion = 7000;
    ASSERT_TRUE(Create(file, GetPath("scene"), &info));
    // A version that is too high is lowered, and the caller finds the one that was used in the
    // info: 7000 becomes 6000.
    EXPECT_EQ(info.FileVersion, 6000);
}

TEST(ASCIIFile, ReadsUnusualText) {
    std::string content = "\xEF\xBB\xBF; OZA 6.0.0 project file\n"
                          "One: 1, {Inner: 2\n} Two: 3\n"
                          "At: 120@,5\n"
                          "; Not: {\n"
                          "   Text: \"a {brace\", \"\",,\"" +
                          std::string(10000, 'x') + "\"\n" +
                          "Pair: \"left\" \"right\"\nMixed: \"left\" 5 \"right\" , x\"y\n"
                          "Pipe: \"12\" pipe\", \"a\"\"\n"
                          "Tiny: 1e-40, 1e-310, 99999999999\nCut: {\n Last: 4";
    KOza file;
    ASSERT_TRUE(OpenContent(file, content));
    ASSERT_TRUE(file.FieldReadBegin("One") && file.FieldReadBlockBegin());
    EXPECT_EQ(file.FieldReadI("Inner", 0), 2);
    file.FieldReadBlockEnd();
    EXPECT_EQ(file.FieldReadI("Two", 0), 3);
    EXPECT_TRUE(file.FieldReadBegin("At"));
    EXPECT_FALSE(file.FieldReadIsBlock());
    EXPECT_STREQ(file.FieldReadC(), "120@");
    ASSERT_TRUE(file.FieldReadBegin("Text"));
    // Two quotes with nothing between them are a value, but nothing between two commas is none. So
    // "a {brace", "" and the long text make 3.
    EXPECT_EQ(file.FieldReadGetCount(), 3);
    EXPECT_STREQ(file.FieldReadC(), "a {brace");
    EXPECT_STREQ(file.FieldReadC(), "");
    EXPECT_EQ(std::strlen(file.FieldReadC()), 10000u);
    // Puts a bar behind each value, so that the result shows where the line was split and not just
    // its characters.
    const auto readTexts = [&](const char* name) {
        const KOza::ReadField field(file, name);
        std::string texts;
        while (file.FieldReadGetRemain() > 0)
            texts = texts + file.FieldReadC() + "|";
        return texts;
    };
    EXPECT_EQ(readTexts("Pair"), "left|right|");
    EXPECT_EQ(readTexts("Mixed"), "left|5|right|x\"y|");
    // The second quote ends the text 12, so pipe" becomes a value of its own. In the same way the
    // last quote stands alone behind the a.
    EXPECT_EQ(readTexts("Pipe"), "12|pipe\"|a|\"|");
    ASSERT_TRUE(file.FieldReadBegin("Tiny"));
    // 1e-40 is below the normal range of a float and 1e-310 below that of a double, and both read
    // as 0. The last number is too large for an int and comes back as the largest one.
    EXPECT_EQ(file.FieldReadF(), 0);
    EXPECT_EQ(file.FieldReadD(), 0);
    EXPECT_EQ(file.FieldReadI(), 2147483647);
    ASSERT_TRUE(file.FieldReadBegin("Cut") && file.FieldReadBlockBegin());
    EXPECT_EQ(file.FieldReadI("Last", 0), 4);
    EXPECT_EQ(file.FieldReadI("Not", 0), 0);
}

TEST(ASCIIFile, ABraceThatClosesNothingIsReportedWithItsLine) {
    // Somebody lost the brace behind "Model".
    std::string content = "; OZA 6.0.0 project file\nObjects: {\n Model: \"a}\"\n  Size: 1\n }\n}\nLast: 4\n";
    KOza file;
    EXPECT_FALSE(OpenContent(file, content));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorCorrupted);
    EXPECT_STREQ(file.GetLastErrorString(), "File is corrupted: line 6 has a \"}\" that closes nothing");
}

TEST_F(ProjectFolder, CutInsideABlockIsNoticed) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), false));
    file.FieldWriteI("First", 1);
    for (const char* name : {"Objects", "Links"}) {
        const KOza::WriteBlock objects(file, name);
        const KOza::WriteBlock model(file, "Model", "Model::}", "Mesh");
        file.FieldWriteI("Size", 1);
    }
    ASSERT_TRUE(file.ProjectClose());

    const std::string complete = ReadFile("scene.oza");
    const std::size_t first = complete.find("Objects");
    const std::size_t links = complete.find("Links");
    for (std::size_t size = first; size <= complete.size(); ++size) {
        // A cut can't be noticed where no block is open: before the opening brace of "Objects",
        // from its closing brace to the opening one of "Links", and behind the last brace. The + 1
        // on size allows for the line break behind a closing brace, which may be lost.
        const bool isBetween = size < complete.find('{', first) + 1 ||
                               (size + 1 >= links && size < complete.find('{', links) + 1) ||
                               size + 1 >= complete.size();
        std::string content = complete.substr(0, size);
        ASSERT_TRUE(OpenContent(file, content));
        EXPECT_EQ(file.IsSectionCutOff(), !isBetween) << content;
    }
}

TEST_P(EachForm, DamagedFilesAreReadWithoutHarm) {
    KOza file;
    ASSERT_TRUE(Create(file, GetPath("small")));
    file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
    file.FieldWriteBegin("Mixed");
    file.FieldWriteI(1);
    file.FieldWriteC("text");
    file.FieldWriteR("raw", 3);
    file.FieldWriteEnd();
    file.FieldWriteObjectEnd();
    ASSERT_TRUE(file.ProjectClose());
    const std::string original = ReadFile("small.oza");

    // Takes the content by value because opening needs characters it could write to. A refusal to
    // open is accepted; whatever does open must be read to its end within the budget.
    const auto read = [](std::string content) {
        KOza damaged;
        if (OpenContent(damaged, content)) {
            int budget = 10000;
            ReadEverything(damaged, budget);
            EXPECT_GT(budget, 0);
        }
    };
    // Each byte is the place of one cut and of three changes: the lowest bit, the highest bit and
    // all eight. A file of 1000 bytes would be tried 4000 times.
    for (std::size_t i = 0; i < original.size(); ++i) {
        read(original.substr(0, i));
        for (const int bits : {0x01, 0x80, 0xFF}) {
            std::string content = original;
            content[i] = static_cast<char>(content[i] ^ bits);
            read(content);
        }
    }
}

} // namespace
