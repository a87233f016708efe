/*
 * Checks that a KCrcFile appends four bytes to what is written through it, and that CheckCrc tells
 * whether content and value still belong together. WriteProtected produces such content in a file
 * on disk. IsIntact then tests a string in memory, whether whole, changed or cut off.
 */
#include "token/kcrcfile.h"

#include "projectfolder.h"

using namespace ozaplugins_200602;

namespace {

class CrcFile : public ProjectFolder {
protected:
    /// The content of a file that was written through the layer.
    std::string WriteProtected(const std::string& content) const {
        KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
        EXPECT_TRUE(file.Open(GetPath("data").c_str(), "w+b"));
        KCrcFile layer(0, &file, KChainedFile::eWrite, false);
        layer.Write(content.data(), static_cast<unsigned int>(content.size()));
        // The check value has to go to the end even if the position is elsewhere when the layer is
        // closed.
        layer.SetPosition(1);
        layer.Close();
        return ReadFile("data");
    }
};

bool IsIntact(std::string content) {
    KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
    EXPECT_TRUE(file.Open(content.data(), static_cast<unsigned int>(content.size())));
    // The check must cover the bytes before the position, too, and put the position back
    // afterwards.
    file.SetPosition(2);
    KCrcFile layer(0, &file, KChainedFile::eRead, false);
    const bool intact = layer.CheckCrc();
    EXPECT_EQ(file.GetPosition(), 2);
    return intact;
}

TEST_F(CrcFile, AppendsTheCheckValueThatTellsOfEveryChange) {
    const std::string content = WriteProtected("123456789");
    ASSERT_EQ(content, "123456789\xFC\x89\x19\x18");
    EXPECT_TRUE(IsIntact(content));
    for (std::size_t i = 0; i < content.size(); ++i) {
        std::string changed = content;
        changed[i] ^= 1;
        EXPECT_FALSE(IsIntact(changed)) << i;
        // At least two bytes are kept, because IsIntact moves to position 2 and expects to find it
        // again.
        EXPECT_FALSE(IsIntact(content.substr(0, std::max<std::size_t>(i, 2)))) << i;
    }
    EXPECT_TRUE(IsIntact(WriteProtected(std::string(100000, 'x'))));
}

} // namespace
