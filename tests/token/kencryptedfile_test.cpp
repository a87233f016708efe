/*
 * Checks a KEncryptedFile, a layer that enciphers what it passes to the chained file below, and
 * then whole projects saved by KOza with encryption. The layer gets a key and the offset at which
 * the enciphered part starts, and what lies before that offset stays clear. It works in blocks of
 * 16 bytes, which shows in the sizes the tests expect. In the fixture, mBottom is the lower file
 * and has to stand at the offset before a layer is put on it.
 */
#include "token/kencryptedfile.h"

#include "projectfolder.h"
#include "token/koza.h"

#include <random>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kKey[] = "0123456789abcdef";
// Differs from kKey in its last character only.
constexpr char kOtherKey[] = "0123456789abcdeg";
// The length of "clear", which Create writes in front of the enciphered part.
constexpr int kStart = 5;

class EncryptedFile : public ProjectFolder {
protected:
    EncryptedFile() : mBottom(0, nullptr, KChainedFile::eClosed, true) {}

    void Create() {
        ASSERT_TRUE(mBottom.Open(GetPath("data").c_str(), "w+b"));
        ASSERT_EQ(mBottom.Write("clear", kStart), static_cast<unsigned int>(kStart));
    }

    // Asks for more than the tests store, so the length of the result tells how much could be
    // deciphered.
    std::string ReadAll(const char* key) {
        EXPECT_TRUE(mBottom.Open(GetPath("data").c_str(), "rb"));
        mBottom.SetPosition(kStart);
        KEncryptedFile file(key, kStart, &mBottom, KChainedFile::eRead, false);
        std::string content(100000, 0);
        content.resize(file.Read(content.data(), 100000));
        return content;
    }

    KChainedFile mBottom;
};

TEST_F(EncryptedFile, KeepsWhatIsWrittenAtAnyPosition) {
    Create();
    KEncryptedFile file(kKey, kStart, &mBottom, KChainedFile::eWrite, false);
    std::string expected;
    std::mt19937 random(11);
    for (int step = 0; step < 5000; ++step) {
        const std::size_t position = random() % (expected.size() + 1);
        const std::size_t size = random() % 50;
        // Positions count from the beginning of the lower file, so the clear bytes have to be
        // added. Most of them fall inside a block, which must then keep its other bytes.
        file.SetPosition(static_cast<long>(kStart + position));
        if (random() % 2) {
            const std::string part(size, static_cast<char>('a' + random() % 26));
            ASSERT_EQ(file.Write(part.data(), static_cast<unsigned int>(size)), size);
            expected.resize(std::max(expected.size(), position + size));
            expected.replace(position, size, part);
        } else {
            std::string part(std::min(size, expected.size() - position), 0);
            ASSERT_EQ(file.Read(part.data(), static_cast<unsigned int>(part.size())), part.size());
            ASSERT_EQ(part, expected.substr(position, part.size()));
        }
        ASSERT_EQ(file.GetError(), 0);
    }
    file.Close();

    // Zero bytes fill the last block.
    expected.resize((expected.size() + 15) / 16 * 16);
    const std::string stored = ReadFile("data");
    EXPECT_EQ(stored.size(), kStart + expected.size());
    EXPECT_EQ(stored.substr(0, kStart), "clear");
    EXPECT_TRUE(ReadAll(kKey) == expected);
    // Another key yields other content.
    EXPECT_FALSE(ReadAll(kOtherKey) == expected);
}

TEST_F(EncryptedFile, ReadsNothingThatIsNotThere) {
    Create();
    mBottom.Close();
    EXPECT_EQ(ReadAll(kKey), "");

    // A block that is cut off cannot be deciphered.
    WriteFile("data", "clear" + std::string(40, 'x'));
    // Of the 40 bytes, two blocks of 16 are complete, and the remaining 8 are dropped.
    EXPECT_EQ(ReadAll(kKey).size(), 32u);
}

TEST_F(EncryptedFile, WritesNothingInModeRead) {
    const std::string content = "clear" + std::string(64, 'x');
    WriteFile("data", content);
    // The lower file could be written, so it is the mode of the layer alone that refuses. Closing
    // must not write a block either.
    ASSERT_TRUE(mBottom.Open(GetPath("data").c_str(), "r+b"));
    mBottom.SetPosition(kStart);
    KEncryptedFile file(kKey, kStart, &mBottom, KChainedFile::eRead, false);
    EXPECT_EQ(file.Write(content.data(), 40), 0u);
    file.Close();
    EXPECT_EQ(ReadFile("data"), content);
}

TEST_F(EncryptedFile, OpensFilesByNameAndReadsTheirLines) {
    // The layer owns the lower file, so nothing else here deletes it.
    KEncryptedFile file(kKey, 0, new KChainedFile(0, nullptr, KChainedFile::eClosed, true),
                        KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(GetPath("lines").c_str(), "w+b"));
    file.Format("%s\nrest", "one");
    file.Close();
    ASSERT_TRUE(file.Open(GetPath("lines").c_str(), "rb"));
    char line[40];
    EXPECT_STREQ(file.ReadString(line, sizeof(line)), "one\n");
    // No line feed ends this text, only the zero bytes that fill the block. The result is
    // therefore nullptr, although the text has arrived in the buffer.
    EXPECT_EQ(file.ReadString(line, sizeof(line)), nullptr);
    EXPECT_STREQ(line, "rest");
    // The 8 bytes of text were filled up to one block, so 16 before the end is the beginning.
    file.Seek(kSeekEnd, -16);
    EXPECT_EQ(file.Read(line, 3), 3u);
    EXPECT_EQ(std::string(line, 3), "one");
}

/// Whether a project with many nested blocks could be saved.
bool SaveEncrypted(const std::string& path) {
    KOza file;
    if (!file.ProjectCreate(path.c_str(), true, true))
        return false;
    for (int i = 0; i < 1000; ++i) {
        file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
        file.FieldWriteI("Number", i);
        file.FieldWriteObjectEnd();
    }
    // The result of closing counts as well, since a full disk may show only when the last block is
    // written.
    return file.ProjectClose();
}

TEST_F(EncryptedFile, HoldsAWholeProject) {
    ASSERT_TRUE(SaveEncrypted(GetPath("scene.oza")));
    EXPECT_EQ(ReadFile("scene.oza").find("Cube"), std::string::npos);

    KOza file;
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene.oza").c_str(), false, true)) << file.GetLastErrorString();
    EXPECT_TRUE(file.IsEncrypted());
    ASSERT_EQ(file.FieldGetInstanceCount("Model"), 1000);
    // Each FieldReadBegin goes on to the next model, so the numbers come in the order of writing.
    // The default of -1 matches none of them and reveals a missing field.
    for (int i = 0; i < 1000; ++i) {
        ASSERT_TRUE(file.FieldReadBegin("Model"));
        ASSERT_STREQ(file.FieldReadC(), "Model::Cube");
        ASSERT_TRUE(file.FieldReadBlockBegin());
        ASSERT_EQ(file.FieldReadI("Number", -1), i);
        file.FieldReadBlockEnd();
        file.FieldReadEnd();
    }
    file.ProjectClose();

    // No writer appends a check value, so asking for the check refuses the file.
    EXPECT_FALSE(file.ProjectOpen(GetPath("scene.oza").c_str(), true, true));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorCrc);
}

TEST_F(EncryptedFile, TellsWhenAProjectDoesNotFitOnTheDisk) {
    ASSERT_TRUE(SaveEncrypted(GetPath("scene.oza")));
    const std::string complete = ReadFile("scene.oza");
    {
        // Only the last block is missing.
        const FullDisk disk(complete.size() - 1);
        EXPECT_FALSE(SaveEncrypted(GetPath("scene.oza")));
    }
    // The failed attempt used the same path, and the earlier project must survive it unchanged.
    EXPECT_TRUE(ReadFile("scene.oza") == complete);
}

} // namespace
