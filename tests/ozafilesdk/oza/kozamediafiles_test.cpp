/*
 * Checks that textures, clips and the images behind them survive when scenes are saved, moved,
 * embedded, converted and merged. The images are short text files in mFolder, so reading one back
 * tells which image a texture has found. MediaFiles builds a wall with one polygon for each
 * texture, and GetTexture finds a texture again by its polygon, which works in the loaded scene
 * too. SaveWithMedia embeds the images and answers with the exporter's message. Tests that run
 * once for each format use the same folder again, so they clear away what the round before would
 * leave in their way.
 */
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozareadcontext.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"
#include "tests/token/projectfolder.h"

#include <cstring>
#include <filesystem>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

/// Makes one pixel of the first four bytes of a file, and a file of one pixel. The original does as well
/// while it is there.
static int ConvertPixel(int step, KString& fileName, ImageConverterBuffer& buffer) {
    // The step tells the direction. After extraction the extracted file is dropped, and either the
    // original is named or a new file is written from the pixels. At any other step the buffer is
    // filled from the image and the name of the converted file is handed back.
    if (step == KOzaImageConverter::kAfterExtracting) {
        KFile::Remove(fileName);
        if (FileExist(buffer.mOriginalFileName)) {
            fileName = buffer.mOriginalFileName;
            return 0;
        }
        // The restored file takes the original's name but stays in the folder of the extracted
        // one. Originals called a/wood.png and b/wood.png would therefore collide if both were
        // extracted to one folder.
        fileName = ExtractDirectory(fileName) + "/" + ExtractFileName(buffer.mOriginalFileName, true);
        std::ofstream(fileName.ToChars()).write(reinterpret_cast<char*>(buffer.mPixels), 4);
        return 0;
    }
    buffer.Init(1, 1, true, ImageConverterBuffer::kRGB, 4);
    // Four bytes are just enough for "in a" or "in b", so the text tells later which original a
    // pixel came from.
    std::ifstream(fileName.ToChars()).read(reinterpret_cast<char*>(buffer.mPixels), 4);
    buffer.SetOriginalFormat(false);
    // Two folders up from the image, so a/wood.png and b/wood.png both ask for the same
    // converted.tif. Whoever calls this has to finish with one before the next is converted.
    fileName = ExtractDirectory(ExtractDirectory(fileName)) + "/converted.tif";
    return 0;
}

class MediaFiles : public SceneFileTest {
protected:
    KOzaTexture* CreateTexture(const char* name, const std::string& fileName) {
        KOzaTexture* texture = mManager->CreateKOzaTexture(name);
        texture->SetFileName(fileName.c_str());
        return texture;
    }

    /// A scene with one mesh, and a polygon for each texture.
    KOzaScene& CreateScene(std::initializer_list<KOzaTexture*> textures) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(3);
        // Initialised before the polygons are made, since each of them brings its texture index
        // along.
        mesh->InitTextureIndices(KOzaLayerElement::eByPolygon);
        for (KOzaTexture* texture : textures) {
            mesh->BeginPolygon(-1, mesh->AT(texture), -1);
            // The polygons share the same three points and differ in their textures alone.
            for (int corner = 0; corner < 3; ++corner)
                mesh->AddPolygon(corner, -1);
        }
        CreateNode("Wall", scene->GetRootNode())->SetNodeAttribute(mesh);
        return *scene;
    }
    static KOzaTexture& GetTexture(KOzaScene& scene, int polygon) {
        const auto* textures = scene.GetRootNode()->FindChild("Wall")->GetMesh()->GetLayer(0)->GetTextures();
        return *textures->mDirectArray[textures->GetDirectIndex(polygon)];
    }

    /// Answers what the exporter has to say.
    std::string SaveWithMedia(KOzaScene& scene, KOzaExporter::EFileFormat format) {
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        exporter->SetFileFormat(format);
        exporter->SetState(KOzaExporter::eEmbedMedia, true);
        // An image that cannot be embedded must not make the export fail. It shows up in the
        // message, which has to be read before the exporter is destroyed.
        EXPECT_TRUE(exporter->Export(scene));
        KString message;
        exporter->GetMessage(message);
        mManager->DestroyKOzaExporter(exporter);
        return message.ToChars();
    }

    static std::string ReadFile(const char* name) {
        // A missing file reads as an empty string, so comparing the content also proves that the
        // file is there.
        std::ifstream file(name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

TEST_F(MediaFiles, MoveWithTheirScene) {
    struct Case {
        KOzaExporter::EFileFormat Format;
        KStreamOptionsOza::EOption Off;
    };
    // Each row turns one option off. With videos off, the textures have to find their images
    // without them.
    for (const Case& row : {Case{KOzaExporter::eOZABinary, KStreamOptionsOza::kPivots},
                            Case{KOzaExporter::eOZABinary, KStreamOptionsOza::kVideos},
                            Case{KOzaExporter::eOZA5ASCII, KStreamOptionsOza::kPivots}}) {
        const std::string from = mFolder / "from", to = mFolder / "to";
        // The round before left its renamed folder here, and a folder cannot be renamed onto one
        // that is not empty.
        std::filesystem::remove_all(to);
        std::filesystem::create_directories(from + "/maps");
        mFolder.Write("from/maps/wood.png", "wood");
        KOzaScene& scene = CreateScene(
            {CreateTexture("Wood", from + "/maps/wood.png"), CreateTexture("Far", "C:\\maps\\wood.png")});

        mFile = from + "/scene.oza";
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        exporter->SetFileFormat(row.Format);
        // The options come from the exporter and are released to it before it is destroyed.
        KStreamOptions* options = exporter->GetExportOptions();
        static_cast<KStreamOptionsOza*>(options)->SetOption(row.Off, false);
        EXPECT_TRUE(exporter->Export(scene, options));
        exporter->ReleaseExportOptions(options);
        mManager->DestroyKOzaExporter(exporter);

        // The scene and its image move together. The full path in the file now leads nowhere, and
        // what still holds is the place of the image relative to the scene.
        std::filesystem::rename(from, to);
        mFile = to + "/scene.oza";
        KOzaScene* loaded = mManager->CreateKOzaScene();
        ASSERT_TRUE(Load(*loaded));
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "wood");
        // This path ends in maps/wood.png too, and such a file lies beside the scene, but the
        // texture must keep its own path and not take that one. KCleanPath evens out the slashes
        // for the comparison.
        EXPECT_EQ(KCleanPath(GetTexture(*loaded, 1).GetFileName()), "C:/maps/wood.png");
    }
}

/// Somebody works on the scene while its images are somewhere else, and saves it.
TEST_F(MediaFiles, AreFoundAgainAfterASaveWithoutThem) {
    for (const auto format :
         {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary, KOzaExporter::eOZA5ASCII}) {
        const std::string from = mFolder / "from", to = mFolder / "to";
        for (const std::string& folder : {from, to})
            std::filesystem::remove_all(folder);
        std::filesystem::create_directories(from + "/maps");
        for (const char* name : {"wood", "leaf", "sky"})
            mFolder.Write(std::string("from/maps/") + name, name);
        // The two names lie on different drives, so the relative one cannot be worked out from the
        // other and has to come back as it was set.
        KOzaTexture* foreign = CreateTexture("Foreign", "E:\\maps\\stone.png");
        foreign->SetRelativeFileName("D:\\maps\\stone.png");
        KOzaScene& scene = CreateScene({CreateTexture("Wood", from + "/maps/wood"),
                                        CreateTexture("Leaf", from + "/maps/leaf"), foreign,
                                        CreateTexture("Sky", "maps/sky")});
        KOzaNode* eye = CreateNode("Eye", scene.GetRootNode());
        eye->SetNodeAttribute(mManager->CreateKOzaCamera());
        // The same image is named twice: with its full path here, and relative to the scene by the
        // texture "Sky".
        eye->GetCamera()->SetBackgroundFileName((from + "/maps/sky").c_str());
        mFile = from + "/scene.oza";
        ASSERT_TRUE(Save(scene, format));

        std::filesystem::create_directory(to);
        std::filesystem::rename(mFile, to + "/scene.oza");
        mFile = to + "/scene.oza";
        const std::filesystem::path maps = from + "/maps";
        // The scene file has moved alone, and now the images leave their old place as well. The
        // next load finds them neither there nor beside the scene.
        std::filesystem::rename(maps, mFolder / "away");
        KOzaScene* withoutImages = mManager->CreateKOzaScene();
        ASSERT_TRUE(Load(*withoutImages));
        // A name that was set anew wins over what the file remembered. The old leaf will lie in
        // to/maps again, but the texture must stay with /gone/leaf.
        GetTexture(*withoutImages, 1).SetFileName("/gone/leaf");
        ASSERT_TRUE(Save(*withoutImages, format));

        // The images now lie beside the scene as they did at first, but the last save was made
        // without them. They are found only if that save kept their places relative to the scene.
        std::filesystem::rename(mFolder / "away", to + "/maps");
        KOzaScene* loaded = mManager->CreateKOzaScene();
        ASSERT_TRUE(Load(*loaded));
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "wood");
        EXPECT_STREQ(GetTexture(*loaded, 1).GetFileName(), "/gone/leaf");
        EXPECT_STREQ(GetTexture(*loaded, 2).GetRelativeFileName(), "D:\\maps\\stone.png");
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 3).GetFileName()), "sky");
        if (format != KOzaExporter::eOZABinary) {
            const KOzaNode* loadedEye = loaded->GetRootNode()->FindChild("Eye");
            EXPECT_EQ(ReadFile(loadedEye->GetCamera()->GetBackgroundFileName()), "sky");
        }
    }
}

/// A save connects what nodes show to them, and files hold these connections. Nobody made them.
TEST_F(MediaFiles, GoWhenTheyAreReplaced) {
    KOzaScene* scene = &CreateScene({CreateTexture("First", "/first.png")});
    for (const char* name : {"Second", "Third"}) {
        // The count is taken before the save and must be the same after it, so what the save
        // connects for the file does not stay in the scene.
        const int sources = scene->GetRootNode()->GetChild(0)->GetPropertyHandler()->GetSrcCount();
        ASSERT_TRUE(Save(*scene, KOzaExporter::eOZABinary));
        EXPECT_EQ(scene->GetRootNode()->GetChild(0)->GetPropertyHandler()->GetSrcCount(), sources);

        KOzaMesh& mesh = *scene->GetRootNode()->GetChild(0)->GetMesh();
        // The texture is exchanged in the layer element alone. If a connection from the load still
        // held the old one, the next file would contain two textures instead of one.
        mesh.GetLayer(0)->GetTextures()->mDirectArray.SetAt(0, CreateTexture(name, "/other.png"));
        scene = &Reload(*scene, KOzaExporter::eOZABinary);
        ASSERT_EQ(scene->GetEntity()->GetTextureCount(), 1);
        EXPECT_EQ(scene->GetEntity()->GetVideoCount(), 1);
        EXPECT_STREQ(GetTexture(*scene, 0).GetNameWithoutNameSpacePrefix(), name);
    }
}

/// Neither the converted files nor the restored ones may take each other's place.
TEST_F(MediaFiles, AreConvertedAndRestoredOneByOne) {
    KOzaImageConverter* converter = mManager->CreateKOzaImageConverter();
    // The originals end in png and the converted files in tif, and ConvertPixel serves both.
    for (const char* extension : {"png", "tif"})
        converter->RegisterConverterFunction(extension, ConvertPixel);
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        for (const char* folder : {"a", "b"}) {
            std::filesystem::create_directories(mFolder / folder);
            mFolder.Write(std::string(folder) + "/wood.png", std::string("in ") + folder);
        }
        const std::string names[] = {mFolder / "a/wood.png", mFolder / "b/wood.png"};
        KOzaScene& scene = CreateScene({CreateTexture("Left", names[0]), CreateTexture("Right", names[1])});

        SaveWithMedia(scene, format);
        EXPECT_EQ(GetTexture(scene, 1).GetFileName(), names[1]);
        // Both images passed through this one file, which must be gone after the save, while the
        // textures still name their originals.
        EXPECT_FALSE(std::filesystem::exists(mFolder / "converted.tif"));
        // The originals are still there, so ConvertPixel answers with them, and this load must not
        // write over them.
        ASSERT_TRUE(Load(*mManager->CreateKOzaScene()));
        EXPECT_EQ(ReadFile(names[0].c_str()), "in a");

        // Without the originals, the images can come from the scene file alone.
        for (const char* folder : {"a", "b"})
            std::filesystem::remove_all(mFolder / folder);
        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(mFile.c_str());
        KOzaScene* loaded = mManager->CreateKOzaScene();
        // One importer reads the scene twice, so the second pass meets the files that the first
        // has extracted.
        for (int read = 0; read < 2; ++read) {
            ASSERT_TRUE(importer->Import(*loaded));
            EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "in a");
            EXPECT_EQ(ReadFile(GetTexture(*loaded, 1).GetFileName()), "in b");
        }
        // Somebody paints on one, and opens the scene once more.
        const std::string painted = GetTexture(*loaded, 0).GetFileName();
        std::ofstream(painted) << "over";
        // The painted file must not be written over. The load has to give the embedded image
        // another name, so the texture reads "in a" while the painted file still reads "over".
        ASSERT_TRUE(Load(*loaded));
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "in a");
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 1).GetFileName()), "in b");
        EXPECT_EQ(ReadFile(painted.c_str()), "over");
        mManager->DestroyKOzaImporter(importer);

        // Where nobody may write beside the scene, the next load finds them again.
        const TemporaryFolder temporary(mFolder / "tmp");
        // A plain file takes the name of the folder for extracted images. Nothing can be written
        // below it, so the images have to go to the temporary folder.
        std::filesystem::remove_all(mFolder / "scene.ozm");
        mFolder.Write("scene.ozm", "a file");
        std::string restored[2];
        for (std::string& name : restored) {
            loaded = mManager->CreateKOzaScene();
            ASSERT_TRUE(Load(*loaded));
            EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "in a");
            name = GetTexture(*loaded, 1).GetFileName();
            EXPECT_EQ(ReadFile(name.c_str()), "in b");
        }
        // Both loads must end at the same file, or each one would leave another copy in the
        // temporary folder.
        EXPECT_EQ(restored[0], restored[1]);
        // Removed so that the next format can extract beside the scene again.
        std::filesystem::remove(mFolder / "scene.ozm");
    }
}

/// A scene is opened where nobody may write beside it, and saved elsewhere.
TEST_F(MediaFiles, OutliveTheTemporaryFolder) {
    const std::string temporary = mFolder / "tmp";
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        for (const char* name : {"wood.png", "leaf.png"})
            mFolder.Write(name, name);
        mFile = mFolder / "scene.oza";
        SaveWithMedia(
            CreateScene({CreateTexture("Wood", mFolder / "wood.png"), CreateTexture("Leaf", "/gone/leaf")}),
            format);
        // As a plain file this keeps the images from being extracted beside the scene, so they go
        // to the temporary folder.
        mFolder.Write("scene.ozm", "a file");
        KOzaScene* loaded = mManager->CreateKOzaScene();
        {
            // The temporary folder is set for the load alone, and the save below runs when it is
            // no longer in force.
            const TemporaryFolder place(temporary);
            ASSERT_TRUE(Load(*loaded));
        }
        // What else is there belongs to somebody.
        mFolder.Write("tmp/leaf.png", "leaf");
        // This file was put there by the test and not by a load. The save must not carry it along,
        // so once the folder is gone nothing is found under the texture's name.
        GetTexture(*loaded, 1).SetFileName((temporary + "/leaf.png").c_str());
        mFile = mFolder / "copy.oza";
        ASSERT_TRUE(Save(*loaded, format));

        std::filesystem::remove_all(temporary);
        loaded = mManager->CreateKOzaScene();
        ASSERT_TRUE(Load(*loaded));
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "wood.png");
        EXPECT_FALSE(FileExist(GetTexture(*loaded, 1).GetFileName()));
        // Images extracted for this copy would otherwise still be there in the next round and
        // could hide that its own were lost.
        std::filesystem::remove_all(mFolder / "copy.ozm");
    }
}

TEST_F(MediaFiles, ThatCannotBeEmbeddedAreNamed) {
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        KOzaScene& scene =
            CreateScene({CreateTexture("Wood", "/gone/wood.png"), CreateTexture("Planks", "/gone/wood.png"),
                         CreateTexture("Folder", "/usr/lib"), CreateTexture("Of a light", "spotLight1"),
                         CreateTexture("Secret", "/proc/self/environ")});
        // Five textures give three lines. Two of them share /gone/wood.png, which is named once,
        // and "spotLight1" is passed over without a word. The lines are sorted by path and not by
        // polygon, which would put /usr/lib before /proc/self/environ.
        EXPECT_EQ(SaveWithMedia(scene, format),
                  "Unable to embed image /gone/wood.png: No such file or directory\n"
                  "Unable to embed image /proc/self/environ: It is no image\n"
                  "Unable to embed image /usr/lib: Is a directory\n");
    }
}

/// Whoever saves such a scene loses them.
TEST_F(MediaFiles, ThatCannotBeExtractedAreNamed) {
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        // The message is compared letter by letter, so the path is brought into its normal form
        // first.
        const std::string name = std::filesystem::path(mFolder / "wood.png").lexically_normal();
        mFolder.Write("wood.png", std::string(5000, 'x'));
        SaveWithMedia(CreateScene({CreateTexture("Wood", name)}), format);
        std::filesystem::remove(name);

        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(mFile.c_str());
        KOzaScene* loaded = mManager->CreateKOzaScene();
        KString message;
        // The second read must give the same single line, so the message of the first may not pile
        // up in the importer.
        for (int read = 0; read < 2; ++read) {
            // The image has 5000 bytes and the limit is 1000, so writing it fails. The limit ends
            // with each pass of the loop, and the import still counts as successful.
            const FullDisk disk(1000);
            EXPECT_TRUE(importer->Import(*loaded));
            importer->GetMessage(message);
            EXPECT_EQ("Unable to extract image " + name + ": File too large\n", message.ToChars());
        }
        // With room again, the same importer must forget its message and replace what was cut
        // short: all 5000 bytes are expected.
        EXPECT_TRUE(importer->Import(*loaded));
        importer->GetMessage(message);
        EXPECT_STREQ(message, "");
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()).size(), 5000u);
        mManager->DestroyKOzaImporter(importer);
    }
}

/// A converter that gives up when it has begun.
static int FailToConvert(int, KString& fileName, ImageConverterBuffer& buffer) {
    // The buffer and the name are changed before the failure is reported. A caller that went on
    // with either after a result other than 0 would embed the wrong thing, or look for a file that
    // was never written.
    buffer.Init(1, 1, true, ImageConverterBuffer::kRGB, 3);
    fileName = fileName + ".tif";
    return 1;
}

/// One image is named from the scene's folder, the other's texture has a clip that knows no file, and neither
/// can be converted.
TEST_F(MediaFiles, AreEmbeddedInAnyCase) {
    mManager->CreateKOzaImageConverter()->RegisterConverterFunction("png", FailToConvert);
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        for (const char* name : {"wood.png", "leaf.png"})
            mFolder.Write(name, name);
        KOzaScene& scene =
            CreateScene({CreateTexture("Wood", "wood.png"), CreateTexture("Leaf", mFolder / "leaf.png")});
        KOzaVideo* clip = mManager->CreateKOzaVideo("Empty");
        clip->SetLoop(true);
        GetTexture(scene, 1).GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());

        SaveWithMedia(scene, format);
        // The loop flag marks the clip that was connected by hand. It shows that the save has kept
        // this clip and not put another in its place.
        EXPECT_TRUE(KOzaVideo::FindClipOf(GetTexture(scene, 1))->GetLoop());
        // With the files gone, the contents read below can come from the embedded images alone.
        for (const char* name : {"wood.png", "leaf.png"})
            std::filesystem::remove(mFolder / name);
        KOzaScene* loaded = mManager->CreateKOzaScene();
        ASSERT_TRUE(Load(*loaded));
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 0).GetFileName()), "wood.png");
        EXPECT_EQ(ReadFile(GetTexture(*loaded, 1).GetFileName()), "leaf.png");
    }
}

/// Old files hold a copy of each texture for each geometry. What looks different is no copy.
TEST_F(MediaFiles, OnlyCopiesAreMerged) {
    KOzaTexture* moving = CreateTexture("Wood1", "/wood.png");
    KOzaTexture* clamped = CreateTexture("Wood4", "/wood.png");
    clamped->SetWrapMode(KOzaTexture::eClamp, KOzaTexture::eRepeat);
    KOzaScene& scene = CreateScene(
        {moving, CreateTexture("Wood2", "/wood.png"), CreateTexture("Wood3", "/wood.png"), clamped});
    scene.CreateTake("Walk");
    // The take has to be current before its curve is fetched, or the keys would end up in another
    // take.
    moving->SetCurrentTakeNode("Walk");
    KFCurve* curve = moving->GetCurrentTakeNode()->GetTextureTranslationX();
    // The keys are 0 at second 0 and 1 at second 1, so the texture really moves and cannot pass
    // for one that stands still.
    for (const int second : {0, 1})
        curve->KeySetValue(curve->KeyAdd(KTime(second * KTime::kTicksPerSecond)), second);

    KOzaScene& loaded = Reload(scene, KOzaExporter::eOZA5Binary);
    // Four textures become three. "Wood2" and "Wood3" differ in nothing but their names and become
    // one, which polygons 1 and 2 then share. "Wood1" moves and "Wood4" wraps in another way, so
    // both stay.
    ASSERT_EQ(loaded.GetEntity()->GetTextureCount(), 3);
    EXPECT_TRUE(GetTexture(loaded, 0).IsChannelAnimated(nullptr, "Translation", "X"));
    EXPECT_FALSE(GetTexture(loaded, 1).IsChannelAnimated(nullptr, "Translation", "X"));
    EXPECT_EQ(&GetTexture(loaded, 1), &GetTexture(loaded, 2));
    EXPECT_EQ(GetTexture(loaded, 3).GetWrapModeU(), KOzaTexture::eClamp);
}

/// The nodes that show the copy hear that another texture takes its place, and one of them ends the others.
TEST_F(MediaFiles, MayLoseTheirUsersWhileCopiesAreMerged) {
    KOzaIO frontEnd(*mManager);
    KStreamOptionsOza options;
    // The context needs a file object, though the test puts nothing into it. One serves all four
    // rounds and is ended with Destroy after the last.
    auto* file = new ozaplugins_200602_KOzaObject::IOzaObject;
    // Each round lets another of the four nodes do the destroying, so the others vanish before or
    // after their own turn.
    for (int listening = 0; listening < 4; ++listening) {
        KOzaTexture* copy = CreateTexture("Wood", "/wood.png");
        KOzaScene& scene = CreateScene({CreateTexture("Wood", "/wood.png"), copy});
        KOzaReference<KOzaNode> users[4];
        for (auto& user : users) {
            user = CreateNode("Eye", scene.GetRootNode());
            user->GetPropertyHandler()->ConnectSrc(copy->GetPropertyHandler());
        }
        // The listening node destroys the other three while the merge is under way, so a merge
        // that went on with a list of users made beforehand would touch nodes that are gone. The
        // one that is left must end up connected to the texture that stays.
        const Interruption end(*users[listening], 0, [&] {
            for (int i = 0; i < 4; ++i)
                if (i != listening)
                    mManager->DestroyKOzaNode(users[i], true);
        });
        KOzaReadContext context{*file, scene, options, *mManager, frontEnd, frontEnd.GetError()};
        RemoveDuplicateTextures(context);
        EXPECT_TRUE(end.HasHappened());
        ASSERT_EQ(scene.GetEntity()->GetTextureCount(), 1);
        EXPECT_EQ(users[listening]->GetPropertyHandler()->GetSrc(0),
                  scene.GetEntity()->GetTexture(0)->GetPropertyHandler());
    }
    file->Destroy();
}

TEST_F(MediaFiles, GobosOfOldFilesAreShared) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    const char* images[] = {"/leaves.png", nullptr, "/leaves.png", "/leaves.png"};
    for (int i = 0; i < 4; ++i) {
        KOzaLight* light = mManager->CreateKOzaLight();
        light->SetFileName(images[i]);
        light->SetGroundProjection(i == 3);
        CreateNode(("Lamp" + std::to_string(i)).c_str(), scene->GetRootNode())->SetNodeAttribute(light);
    }
    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZA5ASCII);
    for (int i = 0; i < 4; ++i) {
        const KOzaLight* light = loaded.GetRootNode()->GetChild(i)->GetLight();
        EXPECT_STREQ(light->GetFileName(), images[i]);
        if (images[i]) {
            // The lamp without an image has no gobo that could carry the flag, so it is not
            // compared.
            EXPECT_EQ(light->GetGroundProjection(), i == 3);
        }
    }
    const std::string content = mFolder.Read(kFileName);
    // Lamps 0 and 2 share one gobo. Lamp 3 has the same image but projects it on the ground, so it
    // needs another, and lamp 1 has none. That makes "gobo-0" and "gobo-1", and a "gobo-2" would
    // mean that nothing was shared.
    EXPECT_NE(content.find("\"gobo-0\""), std::string::npos);
    EXPECT_NE(content.find("\"gobo-1\""), std::string::npos);
    EXPECT_EQ(content.find("\"gobo-2\""), std::string::npos);
}

} // namespace ozaplugins_200602
