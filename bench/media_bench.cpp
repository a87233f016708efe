/*
 * Times the file SDK on three kinds of work: a scene full of materials, textures and clips, one
 * large image, and many small images copied beside a scene file. The scene and the copies run at
 * two counts, the second twice the first, to show how the cost per item grows. In the scene the
 * steps share one manager and must keep their order, as later ones find the objects of earlier
 * ones by index.
 */
#include "bench/files.h"
#include "bench/measure.h"

#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

using namespace ozaplugins_200602;

namespace {

/// Twice as many should take about twice the time. All clips have one name.
void MeasureScene(int count) {
    std::printf("%d materials, textures and clips in one scene\n", count);
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    auto* entity = new KOzaEntity(*manager);
    std::vector<KOzaObject*> users;
    std::vector<KOzaTexture*> textures;

    Measure("  created", count, [&] {
        // Each step makes one object of each kind, so index i later finds a node, texture,
        // material and clip that belong together.
        for (int i = 0; i < count; ++i) {
            KOzaNode* node = manager->CreateKOzaNode("Node");
            entity->GetRootNode()->AddChild(node);
            users.push_back(node);
            textures.push_back(manager->CreateKOzaTexture("Wood"));
            manager->CreateKOzaMaterial("Wood");
            manager->CreateKOzaVideo("Wood")->SetFileName("/wood.tif");
        }
    });
    // Goes through the property handlers, where the connections are kept: the source becomes a
    // source of the user.
    const auto connect = [](KOzaObject* source, KOzaObject* user) {
        user->GetPropertyHandler()->ConnectSrc(source->GetPropertyHandler());
    };
    Measure("  connected", count, [&] {
        for (int i = 0; i < count; ++i) {
            connect(textures[i], users[i]);
            connect(manager->GetKOzaMaterial(i), users[i]);
            connect(manager->GetKOzaVideo(i), textures[i]);
        }
    });
    Measure("  one more clip between each texture and the next", count, [&] {
        // Starts at 1 because it looks back by one. Texture 3, which already has clip 3, also gets
        // clip 2, so neighbours share a clip and the textures form one long chain.
        for (int i = 1; i < count; ++i)
            connect(manager->GetKOzaVideo(i - 1), textures[i]);
        textures[0]->SetFileName("/other.tif");
    });
    Measure("  each texture compared with two others", count, [&] {
        int equal = 0;
        for (int i = 0; i < count; ++i)
            equal += (*textures[i] == *textures[0]) + (*textures[i] == *textures[count - 1]);
        // The first texture is compared with itself at index 0 and the last at index count - 1, so
        // at least two comparisons must be true.
        if (equal < 2)
            std::puts("No texture equals itself.");
    });
    Measure("  destroyed", count, [&] {
        // The entity was made with new on top of this manager, so it goes first. The vectors hold
        // plain pointers and free nothing.
        delete entity;
        manager->DestroyKOzaSdkManager();
    });
}

void MeasureImage(const std::string& image) {
    constexpr int kSide = 4096;
    ImageConverterBuffer buffer;
    buffer.Init(kSide, kSide, true, ImageConverterBuffer::kRGB, 4);
    // Fills the 4,096 * 4,096 * 4 bytes, 64 MB, before the timing, so that the first touch of the
    // memory is not charged to the writing.
    std::memset(buffer.mPixels, 0x5a, std::size_t(kSide) * kSide * 4);
    Measure("4,096 lines of 4,096 RGBA pixels written as a TIFF file", kSide, [&] {
        if (!WriteToTif(image.c_str(), false, buffer))
            std::puts("The file was not written.");
    });
    Measure("the lines read back", kSide, [&] {
        if (!ReadFromTif(image.c_str(), buffer, false))
            std::puts("The file was not read.");
    });
}

/// Numbers behind the names of repainted images take the place of letters, so all come to the same names.
void MeasureCopies(int count) {
    const BenchFolder folder;
    std::filesystem::create_directory(folder / "maps");
    // Both rounds use the same folder and the same image names, while the content changes from
    // "new0" to "repainted0". The second round thus meets the copies left by the first.
    for (const std::string state : {"new", "repainted"}) {
        KOzaImageCopies copies;
        copies.Begin((folder / "chair.3ds").c_str(), 12);
        KString message;
        Measure(std::to_string(count) + " images copied beside a 3DS file, " + state, count, [&] {
            for (int i = 0; i < count; ++i) {
                const std::string image = folder / ("maps/tex_" + std::to_string(1000 + i) + ".png");
                // The temporary stream closes the file at the end of the statement, so the image
                // is complete when it is copied. Writing it is part of the time.
                std::ofstream(image) << state << i;
                copies.Copy(image.c_str(), message);
            }
        });
    }
}

} // namespace

int main() {
    // The temporary folder object lives until the end of this statement, and so for the whole
    // measurement.
    MeasureImage(BenchFolder() / "image.tif");
    for (const int count : {10000, 20000})
        MeasureScene(count);
    for (const int count : {1000, 2000})
        MeasureCopies(count);
}
