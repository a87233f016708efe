/*
 * Checks what an import that fails or lacks something leaves behind and tells the user. Memory is
 * cut short, a host command is made to fail or a skin comes without a bind pose, and the test then
 * looks at the open scene, the returned status, the dialogs or the log.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/plugin/import/importscene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class OzaTavoImportTest : public ImportScene {};

} // namespace

TEST_F(OzaTavoImportTest, WithoutMemoryTheOpenSceneStays) {
    Add("Forearm", Add("Arm"));
    Make("transform", "work");
    ASSERT_FALSE(Import().error());
    const std::string before = tavo::GetScene().Write();

    // With a window, the file would come in place of the open scene.
    Set(Params::kImportShowUI, true);
    bool isImported = false;
    // The limit goes 0, 256, 544, 868 and so on, in steps of 256 bytes plus an eighth, until an
    // import succeeds; so the memory runs out at many different places.
    for (std::size_t bytes = 0; !isImported; bytes += bytes / 8 + 256) {
        tavo::GetPrinted().clear();
        LimitedMemory memory;
        LimitedMemory::BytesLeft = bytes;
        const MStatus status = ImportFile(Params::kCreate);
        // Lifted at once, since comparing and reporting below need memory themselves.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;
        isImported = !status.error();
        const bool isPartly = status.errorString() == sgPartlyImported;
        if (!isImported && !isPartly) {
            ASSERT_EQ(tavo::GetScene().Write(), before) << bytes;
            ASSERT_THAT(status.errorString().asChar(), HasSubstr("memory")) << bytes;
        }
    }
    EXPECT_NE(tavo::GetScene().Write(), before);
}

TEST_F(OzaTavoImportTest, AFailureIsToldWhenTheSceneNoLongerFillsTheMemory) {
    constexpr int kNodeCount = 100;
    for (int i = 0; i < kNodeCount; ++i)
        Add(("Node" + std::to_string(i)).c_str());
    ASSERT_FALSE(Import().error());

    Set(Params::kImportShowUI, true);
    Params::UserParamsRef()->SetImportType(Params::kCreate);
    OzaTavoImport import;
    import.OpenProject(file.c_str());
    // Static, because the handler is a plain function and its lambda can capture nothing.
    static int freedBehindDialog = 0;
    ozaplugins_200602::SetFreeHandler([](void* block) {
        freedBehindDialog += !tavo::Windows::Get().GetDialogs().empty();
        std::free(block);
    });
    tavo::MakeFail("file");
    EXPECT_TRUE(import.Import(nullptr).error());
    // Put back here, as the handler would otherwise go on counting in the tests that follow.
    ozaplugins_200602::SetFreeHandler(std::free);
    EXPECT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u);
    // A file scene still held behind the dialog would give at least one free for each of the 100
    // nodes.
    EXPECT_LT(freedBehindDialog, kNodeCount);
}

TEST_F(OzaTavoImportTest, TheUserHearsOfSkinsWithoutBindPose) {
    KOzaNode* node = Add("Coat");
    KOzaMesh* mesh = writer.CreateKOzaMesh();
    mesh->InitControlPoints(1);
    node->SetNodeAttribute(mesh);
    ozaplugins_200602::KOzaLink* link = writer.CreateKOzaLink();
    link->SetLink(Add("Bone"));
    link->AddControlPointIndex(0, 1);
    mesh->AddLink(link);

    Set(Params::kImportShowUI, true);
    Import(Params::kExclusiveMerge);
    // Dialogs pile up in one list, so the import that must stay silent comes first.
    EXPECT_TRUE(tavo::Windows::Get().GetDialogs().empty());
    Import(Params::kMerge);
    ASSERT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u);
    EXPECT_EQ(tavo::Windows::Get().GetDialogs()[0].title, "OZA import Warning");
    EXPECT_THAT(Read(log), HasSubstr("This .oza file does not contain a BindPose section. \n"));
}
