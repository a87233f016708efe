/*
 * Checks what an export leaves on disk, in the log and in dialogs, and how cameras are told apart
 * from the groups that aim them. The first test calls the export class directly to see its status,
 * the second goes through the fixture's Export, and the last asks the camera helper alone without
 * writing a file.
 */
#include "tests/kbaselib/limitedmemory.h"
#include "tests/plugin/export/exportscene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::EndsWith;

namespace {

class OzaTavoExportTest : public ExportScene {};

} // namespace

TEST_F(OzaTavoExportTest, WithoutMemoryTheOldFileStays) {
    MakeSheet("sheet", 1);
    std::ofstream(file) << "old";
    bool isWritten = false;
    // The budget runs 0, 256, 544, 868 and so on, in small steps first and then by about an
    // eighth, so that allocations of every size get their turn to fail before the first export
    // succeeds.
    for (std::size_t bytes = 0; !isWritten; bytes += bytes / 8 + 256) {
        tavo::GetPrinted().clear();
        LimitedMemory memory;
        LimitedMemory::BytesLeft = bytes;
        const MStatus status = OzaTavoExport().Export(file.c_str(), KOzaExporter::eOZABinary);
        // Lifts the limit before the checks, because reading the file and matching strings
        // allocate too.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;
        isWritten = !status.error();
        if (!isWritten) {
            ASSERT_THAT(tavo::GetPrinted(), ElementsAre(EndsWith(status.errorString().asChar()))) << bytes;
            ASSERT_EQ(Read(file), "old") << bytes;
        }
    }
    EXPECT_GT(Read(file).size(), 100u);
}

TEST_F(OzaTavoExportTest, TheUserHearsWhatTheWriterTells) {
    MakeSheet("sheet");
    MakeShader("wood", {"sheetShape"});
    MFnSpotLight().create(MObject(), true);
    Run("shadingNode -at file; setAttr file1.fileTextureName -type \"string\" \"/gone/wood.tif\";"
        "connectAttr file1.outColor wood.color");
    Set(Params::kExportEmbedTextures, true);
    const std::string told =
        "OZA Export Warning: Unable to embed image /gone/wood.tif: No such file or directory\n";
    for (const bool hasWindow : {false, true}) {
        Set(Params::kExportShowUI, hasWindow);
        // Each pass must find its own text in the log and not that of the pass before.
        std::filesystem::remove(log);
        Export();
        EXPECT_THAT(Read(log), EndsWith("\n\n\t" + told + "\t\n"));
        EXPECT_EQ(tavo::Windows::Get().GetDialogs().size(), std::size_t(hasWindow));
    }
}

TEST_F(OzaTavoExportTest, CamerasKnowTheGroupThatAimsThem) {
    const KTavoExportCameraInfo free(FindPath("persp"));
    EXPECT_TRUE(free.mCameraObject == Find("perspShape"));
    EXPECT_TRUE(free.mLookAtObject.isNull());

    Make("lookAt", "group");
    Make("transform", "cam", "group");
    Make("camera", "camShape", "cam");
    Make("transform", "aim", "group");
    EXPECT_TRUE(KTavoExportCameraInfo(FindPath("cam")).mLookAtObject == Find("group"));
    EXPECT_TRUE(KTavoExportCameraInfo(FindPath("aim")).mCameraObject.isNull());
}
