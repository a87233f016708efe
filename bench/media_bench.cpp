#include "bench/files.h"
#include "bench/measure.h"

#include "ozafilesdk/media/kozaimageconverter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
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
    Measure("  connected", count, [&] {
        for (int i = 0; i < count; ++i) {
            connect(textures[i], users[i]);
            connect(manager->GetKOzaMaterial(i), users[i]);
            connect(manager->GetKOzaVideo(i), textures[i]);
        }
    });
    Measure("  one more clip between each texture and the next", count, [&] {
        for (int i = 1; i < count; ++i)
            connect(manager->GetKOzaVideo(i - 1), textures[i]);
        textures[0]->SetFileName("/other.tif");
    });
    Measure("  each texture compared with two others", count, [&] {
        int equal = 0;
        for (int i = 0; i < count; ++i)
            equal += (*textures[i] == *textures[0]) + (*textures[i] == *textures[count - 1]);
        if (equal < 2)
            std::puts("No texture equals itself.");
    });
    Measure("  destroyed", count, [&] {
        delete entity;
        manager->DestroyKOzaSdkManager();
    });
}

void MeasureImage(const std::string& image) {
    constexpr int kSide = 4096;
    ImageConverterBuffer buffer;
    buffer.Init(kSide, kSide, true, ImageConverterBuffer::kRGB, 4);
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

} // namespace

int main() {
    MeasureImage(BenchFolder() / "image.tif");
    for (const int count : {10000, 20000})
        MeasureScene(count);
}
