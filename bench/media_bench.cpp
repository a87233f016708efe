#include "bench/measure.h"

#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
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

    Measure("  created", [&] {
        for (int i = 0; i < count; ++i) {
            KOzaNode* node = manager->CreateKOzaNode("Node");
            entity->GetRootNode()->AddChild(node);
            users.push_back(node);
            textures.push_back(manager->CreateKOzaTexture("Wood"));
            manager->CreateKOzaMaterial("Wood");
            manager->CreateKOzaVideo("Wood")->SetFileName("/wood.tif");
        }
    });
    const auto connect = [](KOzaObject* source, KOzaObject* user) {
        user->GetPropertyHandler()->ConnectSrc(source->GetPropertyHandler());
    };
    Measure("  connected", [&] {
        for (int i = 0; i < count; ++i) {
            connect(textures[i], users[i]);
            connect(manager->GetKOzaMaterial(i), users[i]);
            connect(manager->GetKOzaVideo(i), textures[i]);
        }
    });
    Measure("  one more clip between each texture and the next", [&] {
        for (int i = 1; i < count; ++i)
            connect(manager->GetKOzaVideo(i - 1), textures[i]);
        textures[0]->SetFileName("/other.tif");
    });
    Measure("  each texture compared with two others", [&] {
        int equal = 0;
        for (int i = 0; i < count; ++i)
            equal += (*textures[i] == *textures[0]) + (*textures[i] == *textures[count - 1]);
        if (equal < 2)
            std::puts("No texture equals itself.");
    });
    Measure("  destroyed", [&] {
        delete entity;
        manager->DestroyKOzaSdkManager();
    });
}

void MeasureImage(const std::string& folder) {
    constexpr int kSide = 4096;
    constexpr std::size_t kSize = std::size_t(kSide) * kSide * 4;
    const std::string image = folder + "/image.tif";
    const std::string plain = folder + "/plain";
    ImageConverterBuffer buffer;
    buffer.Init(kSide, kSide, true, ImageConverterBuffer::kRGB, 4);
    std::memset(buffer.mPixels, 0x5a, kSize);

    Compare(
        "a TIFF file of 4,096 x 4,096 RGBA pixels written",
        [&] {
            if (!WriteToTif(image.c_str(), false, buffer))
                std::puts("The file was not written.");
        },
        "the same bytes with fwrite",
        [&] {
            std::FILE* file = std::fopen(plain.c_str(), "wb");
            std::fwrite(buffer.mPixels, 1, kSize, file);
            std::fclose(file);
        });
    Compare(
        "the file read back",
        [&] {
            ImageConverterBuffer readBack;
            if (!ReadFromTif(image.c_str(), readBack, false))
                std::puts("The file was not read.");
        },
        "the same bytes with fread",
        [&] {
            std::vector<char> bytes(kSize);
            std::FILE* file = std::fopen(plain.c_str(), "rb");
            if (std::fread(bytes.data(), 1, kSize, file) != kSize)
                std::puts("The file was not read.");
            std::fclose(file);
        });
}

} // namespace

int main() {
    char folder[] = "/tmp/media_benchXXXXXX";
    if (!mkdtemp(folder))
        return 1;
    MeasureImage(folder);
    std::filesystem::remove_all(folder);
    for (const int count : {10000, 20000})
        MeasureScene(count);
}
