#include "token/koza.h"

#include "projectfolder.h"
#include "token/kcrcfile.h"

#include <algorithm>
#include <functional>
#include <random>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

class Sections : public ProjectFolder {
protected:
    Sections() : mPath(GetPath("scene.oza")) {}

    void Create() {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), true));
        file.FieldWriteI("Main", 1);
        ASSERT_TRUE(file.ProjectClose());
    }

    /// A file as they were before sections had headers and footers.
    void CreateOldFile() {
        std::string content("Quorbel OZA Binary  \0\x1A\0\xA0\x0F\0\0", 27);
        content += std::string("\x31\0\0\0\1\0\0\0\5\0\0\0\4MainI\1\0\0\0", 22) + std::string(13, '\0');
        WriteFile("scene.oza", content);
    }

    bool Append(int value, bool replaceLast = false) {
        KOza file;
        if (!file.ProjectOpen(mPath.c_str()) || !file.ProjectCreateExtensionSection(replaceLast))
            return false;
        file.FieldWriteI("Extension", value);
        return file.ProjectCloseSection() && file.ProjectClose();
    }

    /// The value of the main section, then those of the extension sections.
    std::vector<int> Read() {
        KOza file;
        std::vector<int> values;
        if (!file.ProjectOpen(mPath.c_str(), false, true))
            return values;
        values.push_back(file.FieldReadI("Main", -1));
        for (int i = 0; i < file.ProjectGetExtensionSectionCount(); ++i) {
            file.ProjectCloseSection();
            values.push_back(file.ProjectOpenExtensionSection(i) ? file.FieldReadI("Extension", -1) : -2);
        }
        EXPECT_TRUE(file.ProjectClose());
        return values;
    }

    std::string mPath;
};

TEST_F(Sections, AreAddedReplacedAndRemovedAtTheEnd) {
    Create();
    EXPECT_EQ(Read(), (std::vector<int>{1}));
    EXPECT_TRUE(Append(2, true));
    EXPECT_TRUE(Append(3));
    EXPECT_EQ(Read(), (std::vector<int>{1, 2, 3}));
    EXPECT_TRUE(Append(4, true));
    EXPECT_EQ(Read(), (std::vector<int>{1, 2, 4}));

    KOza file;
    ASSERT_TRUE(file.ProjectOpen(mPath.c_str()));
    EXPECT_EQ(file.ProjectGetSectionVersion(2), 6000);
    EXPECT_FALSE(file.ProjectOpenExtensionSection(2));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorNoSection);
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    file.ProjectClose();
    EXPECT_EQ(Read(), (std::vector<int>{1, 2}));
}

TEST_F(Sections, OfACreatedFileFollowEachOther) {
    for (const bool encrypted : {false, true}) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), true, encrypted));
        file.FieldWriteI("Main", 1);
        EXPECT_FALSE(file.ProjectCreateExtensionSection(false));
        EXPECT_TRUE(file.ProjectCloseSection());

        // What was written can be read before it is closed.
        ASSERT_TRUE(file.ProjectOpenMainSection());
        EXPECT_EQ(file.FieldReadI("Main", 0), 1);
        file.ProjectCloseSection();

        ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
        file.FieldWriteI("Extension", 2);
        EXPECT_TRUE(file.ProjectClose());
        EXPECT_EQ(Read(), (std::vector<int>{1, 2}));
        EXPECT_EQ(Append(3), !encrypted);
    }
}

TEST_F(Sections, OfAnEncryptedFileAreFoundBeforeItsCheckValue) {
    for (int length = 0; length < 16; ++length) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreateDirect(mPath.c_str(), true, true));
        file.FieldWriteI("Main", 1);
        file.FieldWriteC("Text", std::string(static_cast<std::size_t>(length), 'x').c_str());
        EXPECT_TRUE(file.ProjectCloseSection());
        ASSERT_TRUE(file.ProjectCreateExtensionSection(false));
        file.FieldWriteI("Extension", 2);
        ASSERT_TRUE(file.ProjectClose());

        KChainedFile disk(0, nullptr, KChainedFile::eClosed, true);
        ASSERT_TRUE(disk.Open(mPath.c_str(), "r+b"));
        KCrcFile(0, &disk, KChainedFile::eWrite, false).Close();
        EXPECT_TRUE(file.ProjectOpen(mPath.c_str(), true));
        EXPECT_EQ(file.ProjectGetExtensionSectionCount(), 1);
        EXPECT_EQ(Read(), (std::vector<int>{1, 2}));
    }
}

/// Whatever is called when, a project that closes well reads back, and one that does not leaves the old file.
TEST_F(Sections, SurviveEveryWritingOperationAtEveryMoment) {
    const std::string media = GetPath("media.txt");
    WriteFile("media.txt", "content");
    const double numbers[] = {1, 2};
    const int corners[] = {1, 2};
    std::mt19937 random(3);
    const std::function<void(KOza&)> operations[] = {
        [](KOza& file) { file.FieldWriteBegin("Field"); },
        [](KOza& file) { file.FieldWriteEnd(); },
        [](KOza& file) { file.FieldWriteBlockBegin(); },
        [](KOza& file) { file.FieldWriteBlockEnd(); },
        [](KOza& file) { file.FieldWriteObjectBegin("Object", "Model::Cube", "Mesh"); },
        [](KOza& file) { file.FieldWriteObjectEnd(); },
        [](KOza& file) { file.FieldWriteCH('x'); },
        [](KOza& file) { file.FieldWriteC("text"); },
        [](KOza& file) { file.FieldWriteI("Number", 1); },
        [](KOza& file) { file.FieldWriteLL(1); },
        [](KOza& file) { file.FieldWriteF(1); },
        [&](KOza& file) { file.FieldWriteDn("Row", numbers, 2); },
        [&](KOza& file) { file.FieldWriteIn(corners, 2); },
        [](KOza& file) { file.FieldWriteTS("Span", KTimeSpan()); },
        [](KOza& file) { file.FieldWriteR("raw", 3); },
        [](KOza& file) { file.BinaryWriteRawSize(2) && file.BinaryWriteRawBlock("ab", 2); },
        [](KOza& file) { file.BinaryWriteRawSize(3); },
        [](KOza& file) { file.BinaryWriteRawBlock("ab", 2); },
        [&](KOza& file) { file.FieldWriteEmbeddedFile(media.c_str(), media.c_str()); },
        [](KOza& file) { file.WriteComments("two\n} lines"); },
        [](KOza& file) { file.WritePassword("secret"); },
        [](KOza& file) { file.SetCreationTime("2001-01-01 01:01:01:001"); },
        [](KOza& file) { file.ProjectOpenMainSection(); },
        [](KOza& file) { file.ProjectOpenExtensionSection(0); },
        [](KOza& file) { file.ProjectCreateExtensionSection(false); },
        [](KOza& file) { file.ProjectCreateExtensionSection(true); },
        [](KOza& file) { file.ProjectRemoveLastExtensionSection(); },
        [](KOza& file) { file.ProjectCloseSection(); },
        // Whoever clears an error goes on with what was complete before it.
        [](KOza& file) { file.GetError().ClearLastError(); },
    };
    const auto begin = [&](KOza& file, unsigned int way) {
        if (way < 3) {
            ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), way > 0, way > 1));
            file.FieldWriteI("Main", 1);
        } else if (way < 5) {
            ASSERT_TRUE(file.ProjectOpen(mPath.c_str(), false, way == 3));
        }
    };

    Create();
    int completeCount = 0;
    for (int round = 0; round < 400; ++round) {
        const std::string old = ReadFile("scene.oza");
        const unsigned int way = random() % 6;
        KOza file;
        begin(file, way);
        // Half of the rounds begin between two sections.
        if (random() % 2)
            file.ProjectCloseSection();
        std::string steps;
        for (unsigned int step = random() % 5; step > 0; --step) {
            const std::size_t operation = random() % std::size(operations);
            operations[operation](file);
            steps += " " + std::to_string(operation);
        }
        const bool complete = file.ProjectClose();
        completeCount += complete;
        if (!complete && way < 3) {
            ASSERT_TRUE(ReadFile("scene.oza") == old) << way << ":" << steps;
        }
        const std::vector<int> values = Read();
        ASSERT_EQ(values.empty() ? 0 : values[0], 1) << way << ":" << steps;
        ASSERT_EQ(std::count(values.begin(), values.end(), -2), 0) << way << ":" << steps;
        // Sections would pile up.
        if (old.size() > 5000)
            Create();
    }
    EXPECT_GT(completeCount, 100);
}

TEST_F(Sections, AddedOnAFullDiskLeaveTheFileAsItWas) {
    Create();
    ASSERT_TRUE(Append(2));
    const std::string old = ReadFile("scene.oza");
    for (const bool replaceLast : {false, true}) {
        KOza file;
        ASSERT_TRUE(file.ProjectOpen(mPath.c_str()));
        const FullDisk disk(old.size());
        ASSERT_TRUE(file.ProjectCreateExtensionSection(replaceLast));
        file.FieldWriteC("Extension", std::string(5000, 'x').c_str());
        EXPECT_FALSE(file.ProjectCloseSection());
        EXPECT_EQ(file.GetLastErrorID(), kOzaErrorNoSpace);
        EXPECT_EQ(file.ProjectGetExtensionSectionCount(), 1);
        EXPECT_FALSE(file.ProjectClose());
        EXPECT_TRUE(ReadFile("scene.oza") == old);
    }
}

TEST_F(Sections, AreNotAddedBehindTheLastPosition) {
    Create();
    const std::uintmax_t size = 3000000000;
    std::filesystem::resize_file(mPath, size);
    EXPECT_FALSE(Append(2));
    EXPECT_EQ(std::filesystem::file_size(mPath), size);
}

TEST_F(Sections, OfOldFilesGetTheirHeaderOnceAndStayReadable) {
    CreateOldFile();
    const std::string old = ReadFile("scene.oza");
    {
        const FullDisk disk(old.size());
        EXPECT_EQ(Read(), (std::vector<int>{1}));
        EXPECT_EQ(ReadFile("scene.oza"), old);
    }
    EXPECT_EQ(Read(), (std::vector<int>{1}));
    const std::string upgraded = ReadFile("scene.oza");
    EXPECT_GT(upgraded.size(), old.size());

    KOza file;
    ASSERT_TRUE(file.ProjectOpen(mPath.c_str(), false, true));
    file.ProjectCloseSection();
    ASSERT_TRUE(file.ProjectOpenMainSection());
    EXPECT_EQ(file.FieldReadI("Main", 0), 1);
    file.ProjectClose();
    EXPECT_EQ(ReadFile("scene.oza"), upgraded);

    // One that got an extension section instead keeps a footer when that goes again.
    CreateOldFile();
    EXPECT_TRUE(Append(2));
    EXPECT_EQ(Read(), (std::vector<int>{1, 2}));
    ASSERT_TRUE(file.ProjectOpen(mPath.c_str()));
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    file.ProjectClose();
    EXPECT_EQ(Read(), (std::vector<int>{1}));
    EXPECT_EQ(Read(), (std::vector<int>{1}));
}

TEST_F(Sections, WithAnotherCreationTimeThanTheirFooterAreRefused) {
    Create();
    std::string content = ReadFile("scene.oza");
    const std::size_t time = content.find("CreationTimeS", content.find("FileId")) + 13 + 4;
    content[time + 3] = content[time + 3] == '5' ? '6' : '5';
    WriteFile("scene.oza", content);
    KOza file;
    EXPECT_FALSE(file.ProjectOpen(mPath.c_str(), false, true));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorCorrupted);

    // Wild numbers in the time are no danger.
    KOza wild;
    wild.SetCreationTime("99999999999-1234567890--5 7");
    EXPECT_STREQ(wild.GetCreationTime(), "2147483647-1234567890--5 07:00:00:000");
    ASSERT_TRUE(wild.ProjectCreateDirect(mPath.c_str(), true));
    ASSERT_TRUE(wild.ProjectClose());
    EXPECT_TRUE(wild.ProjectOpen(mPath.c_str(), false, true));
    EXPECT_STREQ(wild.FieldReadC("CreationTime", ""), wild.GetCreationTime());
}

} // namespace
