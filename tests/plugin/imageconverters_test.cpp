/*
 * Sends small pictures through the plugin's TIFF conversion, by whole exports and by direct calls
 * of the converter. The fixture writes one picture as a plain TIFF, a compressed TIFF and a BMP,
 * and the tests tell from names, pixels and flags whether it was converted, embedded as it was, or
 * restored. Converters are registered with a manager before it loads a file or hands a converter
 * out.
 */
#include "plugin/imageconverters.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozatexture.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/plugin/export/exportscene.h"

using namespace ozaplugins_200602;

namespace {

class ImageConvertersTest : public ExportScene {
protected:
    ImageConvertersTest() {
        ImageConverterBuffer buffer;
        buffer.Init(2, 3, true, ImageConverterBuffer::kRGB, 4);
        // Three rows of two pixels, four bytes each, make 24 bytes. Every fourth is 255, the
        // others reach 220 at most. Byte 4 is 40 in the first row and its counterpart in the last
        // row, byte 20, is 200, so rows in the wrong order show.
        for (int i = 0; i < 24; ++i)
            buffer.mPixels[i] = i % 4 == 3 ? 255 : static_cast<unsigned char>(10 * i);
        EXPECT_TRUE(WriteToTif(tif.c_str(), false, buffer));
        EXPECT_TRUE(WriteToTif(compressed.c_str(), true, buffer));
        // The host makes the BMP from the plain TIFF, which must therefore be written first.
        EXPECT_TRUE(ReadImage(tif).writeToFile(bmp.string(), "bmp"));
    }

    static MImage ReadImage(const std::filesystem::path& name) {
        MImage image;
        EXPECT_TRUE(image.readFromFile(name.string())) << name;
        return image;
    }

    const std::filesystem::path tif = directory / "wood.tif";
    const std::filesystem::path compressed = directory / "compressed.TIF";
    const std::filesystem::path bmp = directory / "wood.bmp";
};

} // namespace

TEST_F(ImageConvertersTest, AnImageComesBackUnderItsName) {
    MakeSheet("sheet");
    MakeShader("Wooden", {"sheet"});
    const std::string texture = Run("shadingNode -at file").at(0);
    Run("connectAttr " + texture + ".outColor Wooden.color");
    Set(Params::kExportEmbedTextures, true);
    Set(Params::kExportConvert_2Tiff, true);
    OzaTavoRegisterImageConverters(reader);
    MImage original = ReadImage(bmp);

    // The host writes no TGA files. Names that are hidden, or only an extension, are no names.
    const std::filesystem::path folder = directory / "a.ozm";
    const struct {
        std::string Original, Restored;
    } cases[] = {{"wood.bmp", "wood.bmp"},
                 {"wood.tga", "wood.tif"},
                 {"wood.tif", "wood.tif"},
                 {"wood.tiff", "wood.tiff"},
                 {".tga", ""}};
    for (const auto& [name, restoredName] : cases) {
        SCOPED_TRACE(name);
        std::filesystem::create_directory(directory / "maps");
        std::filesystem::path image = directory / "maps" / name;
        std::filesystem::copy_file(image.extension().string().starts_with(".tif") ? tif : bmp, image);
        // Later rounds begin with what the last one brought.
        for (int round = 0; round < 3; ++round) {
            Run("setAttr " + texture + ".fileTextureName -type \"string\" \"" + image.string() + "\"");
            Export();
            // With the source gone, the picture loaded next must come from the export itself, and
            // later rounds export that copy.
            std::filesystem::remove_all(directory / "maps");
            image = Load().GetRootNode()->FindChild("sheet")->GetMesh()->GT(0)->GetFileName();
            EXPECT_TRUE(restoredName.empty() || image.filename() == restoredName) << image;
            EXPECT_FALSE(image.filename().string().starts_with(".")) << image;
            EXPECT_EQ(image.parent_path(), folder);
            MImage restored = ReadImage(image);
            EXPECT_TRUE(std::equal(original.pixels(), original.pixels() + 24, restored.pixels()));
        }
        // Three rounds must leave a single file: a copy under a further name each time would add
        // up.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
        std::filesystem::remove_all(folder);
    }
}

TEST_F(ImageConvertersTest, WhatIsNotConvertedIsEmbeddedAsItIs) {
    // Only plain pictures are converted, and only when asked. A compressed TIFF and a missing file
    // are refused, which must leave the name as it was and mOriginalFormat set.
    struct {
        bool isWanted;
        std::filesystem::path name;
        bool isConverted;
    } const cases[] = {{false, tif, false},       {false, bmp, false},
                       {true, tif, true},         {true, bmp, true},
                       {true, compressed, false}, {true, directory / "missing.jpg", false}};
    KOzaSdkManager manager;
    OzaTavoRegisterImageConverters(manager);
    KOzaImageConverter& converter = *manager.GetKOzaImageConverter(0);
    for (const auto& [isWanted, name, isConverted] : cases) {
        Set(Params::kExportConvert_2Tiff, isWanted);
        ImageConverterBuffer buffer;
        KString file = name.c_str();
        EXPECT_EQ(converter.Convert(KOzaImageConverter::kBeforeEmbedding, file, buffer), isConverted) << name;
        EXPECT_EQ(buffer.mOriginalFormat, !isConverted) << name;
        EXPECT_EQ(file == name.c_str(), !isConverted) << name;
        // The top row stands first.
        EXPECT_TRUE(!isConverted || (buffer.mHeight == 3 && buffer.mPixels[4] == 40)) << name;
    }

    ImageConverterBuffer buffer;
    KString file = tif.c_str();
    LimitedMemory memory;
    // The buffer and the name are made before memory runs out, so that the conversion is what
    // fails. It has to answer 1 and let no exception through.
    LimitedMemory::BytesLeft = 0;
    EXPECT_EQ(ConvertTif(KOzaImageConverter::kBeforeEmbedding, file, buffer), 1);
}
