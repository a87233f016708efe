#include "token/iozaobject.h"

#include "kobject/kpropertytable.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/token/projectfolder.h"

#include <memory>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

constexpr int kBlockCount = 20;

struct Destroyer {
    void operator()(IOzaObject* file) const { file->Destroy(); }
};
using FileOwner = std::unique_ptr<IOzaObject, Destroyer>;

bool WriteScene(const std::string& path, bool binary) {
    const FileOwner owner(KOzaObjectCreate());
    if (!owner || !owner->ProjectCreate(path.c_str(), binary))
        return false;
    IOzaObject& file = *owner;
    KObject object;
    for (int i = 0; i < 10; ++i)
        object.CreatePropertyFromType("Size", kPropertyInt);
    for (int i = 0; i < kBlockCount; ++i) {
        file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
        file.FieldWritePropertiesObject(&object);
        file.FieldWriteObjectEnd();
    }
    return file.ProjectClose();
}

/// Answers the number of blocks, or -1 after an error.
int ReadScene(const std::string& path) {
    const FileOwner owner(KOzaObjectCreate());
    if (!owner || !owner->ProjectOpen(path.c_str(), false, true))
        return -1;
    IOzaObject& file = *owner;
    int count = 0;
    for (int i = 0; i < kBlockCount; ++i) {
        const KOza::ReadBlock block(file, "Model");
        KObject object;
        if (block)
            file.FieldReadPropertiesObject(&object);
        count += block && object.GetPropertyCount() == 10;
    }
    return file.GetLastErrorID() == kOzaErrorNone && !OzaSdkIsMemoryLow() ? count : -1;
}

} // namespace

using FileMemory = ProjectFolder;

// A file is complete or not there, and reading gives all of it or an error.
TEST_F(FileMemory, FilesOutliveTheEndOfMemory) {
    const std::string path = GetPath("scene.oza");
    LimitedMemory memory;
    int writtenCount = 0, readCount = 0;
    for (const bool binary : {false, true}) {
        ASSERT_TRUE(WriteScene(path, binary));
        // An open file has a megabyte to itself.
        for (std::size_t bytes = 0; bytes < 40000; bytes += 101 + bytes / 8) {
            SCOPED_TRACE(bytes);
            LimitedMemory::BytesLeft = (1 << 20) + bytes;
            const bool isWritten = WriteScene(path, binary);
            const int count = ReadScene(path);
            EXPECT_TRUE(count == kBlockCount || count == -1) << count;
            LimitedMemory::BytesLeft = SIZE_MAX / 2;
            EXPECT_EQ(ReadScene(path), kBlockCount);
            writtenCount += isWritten;
            readCount += count == kBlockCount;
        }
        EXPECT_EQ(CountFiles(), 1);
    }
    EXPECT_GT(writtenCount, 5);
    EXPECT_GT(readCount, 5);
}

TEST_F(FileMemory, ValuesWithoutRoomAreNoDamage) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    {
        const KOza::WriteBlock block(file, "Model");
        const std::vector<double> points(100000);
        file.FieldWriteDn("Points", points.data(), static_cast<unsigned int>(points.size()));
    }
    ASSERT_TRUE(file.ProjectClose());
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
    const LimitedMemory memory;
    LimitedMemory::BytesLeft = 100000;
    ASSERT_TRUE(file.FieldReadBegin("Model"));
    EXPECT_FALSE(file.FieldReadBlockBegin());
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorNoMemory);
}

TEST_F(FileMemory, ATextWithoutRoomIsInvalid) {
    const KString text('a', 1000);
    const LimitedMemory memory;
    LimitedMemory::BytesLeft = 0;
    const KString stored = KOza::GetASCIIText(text);
    EXPECT_FALSE(stored.IsOK());
    EXPECT_STREQ(stored, "");
}
