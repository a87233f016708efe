/*
 * Checks the lowest layer of the toolkit: opening and closing files, the list of errors, reading
 * of texts, and the readable report. Reads and writes take no file argument but work on the
 * context chosen with SetContext3ds, so a test selects one before it touches data. Errors gather
 * in a global list that outlasts a test and makes later calls fail, which is why each test clears
 * it first.
 */
#include "ozafilesdk/3dsftk/3dsfile.h"

#include "tests/ozafilesdk/3dsftk/databasefile.h"

TEST(File3ds, OneNameOneContext) {
    ClearErrList3ds();
    const ScratchDirectory scratch;
    const std::string name = scratch / "file";
    scratch.Write("file", "old content");

    file3ds* file = OpenFile3ds(name.c_str(), "rb");
    EXPECT_EQ(OpenFile3ds(name.c_str(), "r"), file);
    SetContext3ds(file);
    // Skips "old ", so the seven bytes read further down are "content".
    FileSeek3ds(4);

    // Who reads goes on with the older content while a new one is written.
    file3ds* written = OpenFile3ds(name.c_str(), "wb");
    ASSERT_TRUE(written);
    SetContext3ds(written);
    WriteVoid3ds(3, "new");
    SetContext3ds(file);
    char text[8] = {};
    ReadVoid3ds(7, text);
    EXPECT_STREQ(text, "content");
    // By now the reader's context names a different file in the same directory, one that must be
    // gone when both contexts are closed.
    const std::string temporary = file->filename;
    EXPECT_EQ(temporary.substr(0, temporary.rfind('/')), scratch.GetPath());

    CloseFile3ds(file);
    // The closed file was the current context, so no context may be left selected.
    EXPECT_FALSE(GetContext3ds());
    CloseFile3ds(written);
    EXPECT_FALSE(std::filesystem::exists(temporary));
    EXPECT_EQ(scratch.Read("file"), "new");
    EXPECT_FALSE(HasFailed3ds());
}

TEST(File3ds, RefusesWhatItCantOpen) {
    const ScratchDirectory scratch;
    scratch.Write("file", "content");
    const struct {
        std::string name;
        const char* mode;
        std::uint32_t error;
    } cases[] = {{scratch / "missing", "rb", ERR_OPENING_FILE},
                 {scratch.GetPath(), "rb", ERR_OPENING_FILE},
                 {scratch.GetPath(), "wb", ERR_OPENING_FILE},
                 {scratch / "file", "b", ERR_INIT_FAILED}};
    for (const auto& refused : cases) {
        // Without this, the error of one case would make the next open fail for the wrong reason,
        // as the check after the loop shows.
        ClearErrList3ds();
        EXPECT_FALSE(OpenFile3ds(refused.name.c_str(), refused.mode));
        EXPECT_EQ(ReturnErrorList3ds()->id, refused.error);
        EXPECT_FALSE(GetContextByName3ds(refused.name.c_str()));
    }

    // An older error counts until the list is cleared.
    EXPECT_FALSE(OpenFile3ds((scratch / "file").c_str(), "rb"));
    ClearErrList3ds();

    // There are 252 places, and each is used again.
    std::vector<file3ds*> files;
    for (int i = 0; i < MaxFileContext; ++i) {
        scratch.Write(std::to_string(i), "");
        files.push_back(OpenFile3ds((scratch / std::to_string(i)).c_str(), "rb"));
        ASSERT_TRUE(files.back());
    }
    // The file exists and the list is clear, so the full table alone can be the reason for this
    // refusal.
    EXPECT_FALSE(OpenFile3ds((scratch / "file").c_str(), "rb"));
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_TOO_MANY_FILES);
    ClearErrList3ds();
    // Files were opened in order into an empty table, so files[100] holds slot 100, and the next
    // open has to take that gap.
    CloseFile3ds(files[100]);
    EXPECT_EQ(OpenFile3ds((scratch / "file").c_str(), "rb")->slot, 100);
    CloseAllFiles3ds();
    EXPECT_FALSE(HasFailed3ds());
}

TEST(File3ds, TheErrorListKeepsTheFirstErrors) {
    ClearErrList3ds();
    // Set by hand, so that what is found there later must come from the pushes of this test.
    ErrStack[20].id = 0;
    for (std::uint32_t id = 1; id <= 19; ++id)
        PushErrList3ds(id);
    // Nineteen errors fill places 0 to 18. The twentieth skips place 19, which stays 0 as the end
    // mark, and goes to place 20; one more turns place 20 into N_ERRORS.
    PushErrList3ds(ERR_NO_MEM);
    EXPECT_EQ(ErrStack[18].id, 19u);
    EXPECT_EQ(ErrStack[19].id, 0u);
    EXPECT_EQ(ErrStack[20].id, ERR_NO_MEM);
    PushErrList3ds(ERR_INVALID_ARG);
    EXPECT_EQ(ErrStack[20].id, N_ERRORS);
    ClearErrList3ds();
    EXPECT_FALSE(HasFailed3ds());
}

TEST(File3ds, TextsHaveTheirLimits) {
    ClearErrList3ds();
    const ScratchDirectory scratch;
    scratch.Write("texts",
                  Text("ten chars.") + "eleven chars" + Text("in a field") + std::string(5, '\0') + "x");
    file3ds* file = OpenFile3ds((scratch / "texts").c_str(), "rb");
    SetContext3ds(file);
    char text[16];
    ReadString3ds(text, 11);
    EXPECT_STREQ(text, "ten chars.");
    EXPECT_FALSE(HasFailed3ds());
    // Of the twelve characters eleven are read, and the last of these gives way to the terminator,
    // which leaves "eleven cha". The single byte read below is the remaining "s".
    ReadString3ds(text, 11);
    EXPECT_STREQ(text, "eleven cha");
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_READING_FILE);
    ClearErrList3ds();
    ReadByte3ds();
    // Ten characters, their terminator and five zeros make up the 16 bytes, so the next byte is
    // "x".
    ReadFixedString3ds(text, 16);
    EXPECT_STREQ(text, "in a field");
    EXPECT_EQ(ReadByte3ds(), 'x');
    EXPECT_FALSE(HasFailed3ds());
    CloseFile3ds(file);

    // With a limit of 30, a length of 31 still passes; 32 gives 0 and an error.
    EXPECT_EQ(strlenf3ds(std::string(31, 'a').c_str(), 30), 31u);
    EXPECT_EQ(strlenf3ds(std::string(32, 'a').c_str(), 30), 0u);
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_STRING_TOO_LONG);
    ClearErrList3ds();
}

TEST(Report3ds, NamesWhatThereIs) {
    ClearErrList3ds();
    EXPECT_STREQ(ChunkTagToString3ds(0xAFFF), "MAT_ENTRY");
    EXPECT_STREQ(ChunkTagToString3ds(0xCA60), "C_AUTO_WELD ");
    EXPECT_STREQ(ChunkTagToString3ds(0x0001), "UNKNOWN_CHUNK");
    // The lower 16 bits are those of MAT_ENTRY, so the tag must not be cut to 16 bits before the
    // search.
    EXPECT_STREQ(ChunkTagToString3ds(0x1AFFF), "UNKNOWN_CHUNK");
    EXPECT_STREQ(indent(0), "");
    EXPECT_STREQ(indent(2), "|  |  ");
    // Three characters a level would make 60 here; the text stops at 42, which is 14 levels.
    EXPECT_EQ(std::strlen(indent(20)), 42u);

    const ScratchDirectory scratch;
    FILE* report = std::fopen((scratch / "report").c_str(), "w");
    chunk3ds chunk = {};
    chunk.tag = M3DMAGIC;
    chunk.size = 1000;
    ChunkHeaderReport3ds(report, &chunk, 1);
    const keyheader3ds key = {10, KeyUsesTension3ds | KeyUsesBias3ds, 0.5f, 0, -1, 0, 0};
    PrintKeyHeader3ds(report, &key, 0);
    PushErrList3ds(ERR_NO_MEM);
    PushErrList3ds(ERR_INIT_FAILED);
    DumpErrList3ds(report);
    std::fclose(report);
    // The key line shows just the two values whose flags are set, and the errors come out with the
    // newest first.
    EXPECT_EQ(scratch.Read("report"), std::string("\n|  Chunk M3DMAGIC (4d4dH) \n|  Length is 1000 (3e8H) \n"
                                                  "Frame 10, Tens 0.50, Bias -1.00\n") +
                                          ErrCodeToString3ds(ERR_INIT_FAILED) + "\n" +
                                          ErrCodeToString3ds(ERR_NO_MEM) + "\n");
    ClearErrList3ds();
}
