/*
 * Opens the fuzzer's bytes as a project file in memory and reads each section that can be opened,
 * field by field and block by block. ReadFields doesn't trust what fields are called or typed: it
 * reads values as changing types, and tries each list as properties, as a curve tree and as the
 * holder of an embedded file. Before the first input, WriteSeed makes small files in binary,
 * sectioned, encrypted and ASCII form. Embedded files land in a temporary folder, which is emptied
 * after an input that wrote one.
 */
#include "kbaselib/kbaselib.h"
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvenode.h"
#include "kobject/kdatatype.h"
#include "token/iozaobject.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using namespace ozaplugins_200602_KOzaObject;

namespace {

// Being volatile, it forces the length to be computed, so that each string is really read up to
// its end; an unused result could be optimized away.
volatile std::size_t gTextLength;
// Set by ReadFields at any depth, and read and cleared once at the end of each input.
bool gMediaWritten;

/// Where embedded files go. The folder lives as long as the program.
const std::string& GetMediaFolder() {
    static const struct Folder {
        Folder() {
            // Replaces the six X in the path by characters that make it unique, in place, and
            // creates the folder. The path is a member and thus ready before this body runs.
            if (!mkdtemp(Path.data()))
                std::abort();
        }
        ~Folder() { std::filesystem::remove_all(Path); }

        std::string Path = std::filesystem::temp_directory_path() / "ozafuzzXXXXXX";
    } folder;
    return folder.Path;
}

/// A project with every type of value, nested blocks, properties, an animated node and an embedded file.
void WriteSeed(const std::string& path, bool binary, bool encrypted, bool extension) {
    const std::string media = GetMediaFolder() + "/seed.txt";
    std::ofstream(media) << "media";

    IOzaObject& file = *KOzaObjectCreate();
    file.ProjectCreateDirect(path.c_str(), binary, encrypted);
    file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
    file.FieldWriteI("Version", 232);
    const double points[] = {0.5, -1.25e10, 3.0};
    file.FieldWriteBegin("Points");
    file.FieldWriteDn(points, 3);
    file.FieldWriteEnd();
    // Values of different types and widths share one field here, unlike the uniform array of
    // points.
    file.FieldWriteBegin("Mixed");
    file.FieldWriteCH('x');
    file.FieldWriteLL(1234567890123LL);
    file.FieldWriteF(0.5f);
    file.FieldWriteR("raw", 3);
    file.FieldWriteEnd();
    KObject object;
    object.CreatePropertyFromType("Count", kPropertyInt, nullptr, false, true);
    object.CreatePropertyFromType("Turn", kPropertyVector3D, KDataTypeVector::DataType, true);
    object.CreatePropertyFromType("Side", kPropertyEnum, KDataTypeEnum::DataType, true, true);
    file.FieldWritePropertiesObject(&object);
    file.FieldWriteObjectEnd();

    file.FieldWriteBegin("Media");
    file.FieldWriteBlockBegin();
    file.FieldWriteBegin("Content");
    file.FieldWriteEmbeddedFile(KString(media.c_str()), KString(media.c_str()));
    file.FieldWriteEnd();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();

    KFCurveNode* node = FCurveNodeCreateFromDataType(KDataTypeVector::DataType, "T");
    node->CreateFCurve();
    for (int child = 0; child < node->GetCount(); ++child) {
        KFCurve* curve = node->Get(child)->FCurveGet();
        // Child 0 stays flat at 0, while child 2 rises by 2 a second and reaches 6 with its last
        // key, so that the curves differ.
        for (int key = 0; key < 4; ++key)
            curve->KeyAppendFast(KTime(key * KTime::kTicksPerSecond), static_cast<float>(key * child));
    }
    node->LayerCreate(1, false);
    file.FieldWriteBegin("Take");
    file.FieldWriteBlockBegin();
    node->OzaStore(&file);
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    delete node;

    if (extension) {
        file.ProjectCreateExtensionSection(false);
        file.FieldWriteC("Note", "second section");
    }
    file.ProjectClose();
    file.Destroy();
}

/// Reads every value of every field of the current list in every way, and every block below it.
void ReadFields(IOzaObject& file, int depth) {
    for (int field = 0; field < file.FieldGetCount(); ++field) {
        const std::string name = file.FieldGetName(field);
        const int instances = file.FieldGetInstanceCount(name.c_str());
        // The limit keeps a small file that repeats a field very often, perhaps in nested blocks,
        // from taking too long.
        for (int instance = 0; instance < std::min(instances, 50); ++instance) {
            if (!file.FieldReadBegin(field, instance))
                continue;
            while (file.FieldReadGetRemain() > 0) {
                int size;
                // The number of values left picks the type. A field of five values is read as LL,
                // I, R, C and D in turn, when each read takes one value. The loop relies on that
                // to come to its end.
                switch (file.FieldReadGetRemain() % 5) {
                case 0:
                    file.FieldReadLL();
                    break;
                case 1:
                    file.FieldReadD();
                    break;
                case 2:
                    gTextLength = std::strlen(file.FieldReadC());
                    break;
                case 3:
                    file.FieldReadR(&size);
                    break;
                default:
                    file.FieldReadI();
                }
            }
            file.FieldReadEnd();

            // The first pass has used up the values, so the field is begun again to look for a
            // block in it.
            if (file.FieldReadBegin(field, instance)) {
                if (file.FieldReadBlockBegin()) {
                    ReadFields(file, depth + 1);
                    file.FieldReadBlockEnd();
                }
                file.FieldReadEnd();
            }
        }
    }

    // What stands in a list may be properties, a curve tree or an embedded file, whatever the fields are
    // called.
    file.FieldReadResetPosition();
    KObject object;
    file.FieldReadPropertiesObject(&object);
    if (KFCurveNode* node = KFCurveNodeCreate(&file, false, true)) {
        // Evaluate gets a bare pointer and no size, so the vector must have room beforehand for
        // the node's values and those of its layers.
        std::vector<double> values(node->GetValueCount() + KFCurveNode::kMaxLayeredValues);
        node->Evaluate(values.data(), KTime(KTime::kTicksPerSecond));
        delete node;
    }
    file.FieldReadResetPosition();
    if (file.FieldReadBegin("Content")) {
        KString fileName("picture.tif"), relativeName("picture.tif");
        bool created = false;
        file.FieldReadEmbeddedFile(fileName, relativeName, GetMediaFolder().c_str(), &created);
        // Once set it stays set, even when a later list writes no file.
        gMediaWritten = gMediaWritten || created;
        file.FieldReadEnd();
    }
    file.FieldReadResetPosition();
}

} // namespace

/// Adds one small file of each form to the first corpus folder of the command line.
extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    KBaseLib_Init();
    for (int i = 1; i < *argumentCount; ++i) {
        const std::string folder = (*arguments)[i];
        // An argument with a dash is an option of the fuzzer and no folder.
        if (folder[0] == '-')
            continue;
        std::filesystem::create_directories(folder);
        WriteSeed(folder + "/binary", true, false, false);
        WriteSeed(folder + "/sections", true, false, true);
        WriteSeed(folder + "/encrypted", true, true, false);
        WriteSeed(folder + "/ascii", false, false, false);
        // Later folders are left as they are; the first is also where libFuzzer puts the inputs
        // that it finds.
        break;
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // The project gets a writable copy, since libFuzzer doesn't allow its own data to be changed.
    // The buffer has to outlive the file that reads from it.
    std::vector<std::uint8_t> buffer(data, data + size);
    IOzaObject& file = *KOzaObjectCreate();
    if (file.ProjectOpen(buffer.data(), size, true)) {
        // Section 0 is the main one and the extensions follow, so with one extension 0 and 1 are
        // opened, and without any just 0.
        for (int section = 0; section <= file.ProjectGetExtensionSectionCount(); ++section) {
            if (!file.ProjectOpenSection(section))
                continue;
            // The answer is not used: the fields are read whether the password fits or not.
            file.CheckPassword("secret");
            ReadFields(file, 0);
            file.ProjectCloseSection();
        }
    }
    file.Destroy();
    if (std::exchange(gMediaWritten, false)) {
        std::filesystem::remove_all(GetMediaFolder());
        // GetMediaFolder creates the folder only on its first call, so it must be made again here
        // for later inputs.
        std::filesystem::create_directory(GetMediaFolder());
    }
    return 0;
}
