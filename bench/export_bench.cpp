/*
 * Times the export of host scenes as binary OZA, beside the bare writing of the scene that an
 * export has built. A maker fills the global host scene, which is cleared before each size so that
 * the first leaves nothing to the second. One exporter runs untimed and stays alive for the
 * comparison, while the timed side builds a fresh exporter. Run and Require end the process when
 * the host refuses something, so no time is printed for a scene that could not be made.
 */
#include "bench/files.h"
#include "bench/hostscene.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mfnset.h"
#include "kbaselib/klib.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/ozatavouserparams.h"

#include <cstring>

namespace {

void MakeStillTransforms(int count) {
    for (int i = 0; i < count; ++i)
        MFnTransform().create();
}

// Three curves of five keys make the 15 keys of a node. The values repeat after three seconds and
// rise by 0.1 from node to node: node 2 has 0.2, 1.2, 2.2, 0.2, 1.2.
void MakeTransforms(int count) {
    for (int i = 0; i < count; ++i) {
        MFnTransform node;
        node.create();
        for (const char* attribute : {"translateX", "rotateY", "scaleZ"}) {
            MFnAnimCurve curve;
            curve.create(node.findPlug(attribute));
            for (int second = 0; second < 5; ++second)
                curve.addKey(MTime(second, MTime::kSeconds), second % 3 + 0.1 * i);
        }
    }
}

/// Polygons with many materials in turn.
void MakePaintedMesh(int polygonCount) {
    constexpr int kMaterialCount = 60;
    MDagPath path;
    // A strip has one square less than it has columns: 100,000 polygons need 200,002 points, which
    // are 100,001 columns.
    MakeStrip(2 * polygonCount + 2, "mesh").getPath(path);
    for (int material = 0; material < kMaterialCount; ++material) {
        MFnPhongShader shader;
        shader.create();
        MFnSingleIndexedComponent polygons;
        polygons.create(MFn::kMeshPolygonComponent);
        // Material 0 gets polygons 0, 60, 120 and so on. The sets share no polygon, and neighbours
        // always differ in material.
        for (int polygon = material; polygon < polygonCount; polygon += kMaterialCount)
            polygons.addElement(polygon);
        MSelectionList members;
        members.add(path, polygons.object());
        MFnSet group;
        group.create(members, MFnSet::kRenderableOnly);
        Run(std::string("connectAttr ") + shader.name().asChar() + ".outColor " + group.name().asChar() +
            ".surfaceShader");
    }
}

void MakeSkin(int pointCount) {
    constexpr int kJointCount = 100;
    MakeStrip(pointCount, "skin");
    std::string selected = "select -r skin";
    MObject parent;
    for (int i = 0; i < kJointCount; ++i) {
        MFnIkJoint joint;
        parent = joint.create(parent);
        // The offset is relative to the parent joint, so the offsets add up along the strip: with
        // 10,000 points the joints stand 50 apart, from 50 to 5000. Dividing as double keeps the
        // fraction for small strips.
        joint.setTranslation({double(pointCount) / 2 / kJointCount, 0, 0}, MSpace::kTransform);
        selected += std::string(" ") + joint.name().asChar();
    }
    Run(selected + "; newSkinCluster \"-toSelectedBones -mi 5 -dr 4\"");
}

void MakeMeshes(int count) {
    // Twenty points give ten columns and nine squares.
    for (int i = 0; i < count; ++i)
        MakeStrip(20, ("mesh" + std::to_string(i)).c_str());
}

/// Exports as many objects and twice as many, each beside the writing of the scene that the export builds.
void MeasureExport(const std::string& folder, int size, const std::string& what, void (*make)(int size)) {
    const std::string file = folder + "scene.oza";
    for (const int count : {size, 2 * size}) {
        tavo::GetScene().Clear();
        make(count);
        const auto exportTo = [&](OzaTavoExport& exporter) {
            Require(!exporter.Export(file.c_str(), KOzaExporter::eOZABinary).error(),
                    "OzaTavoExport::Export");
        };
        // Lives until the end of the round, because the comparison below saves the scene it holds.
        OzaTavoExport finished;
        exportTo(finished);
        Compare(
            std::to_string(count) + " " + what + ": exported", count,
            [&] {
                OzaTavoExport exporter;
                exportTo(exporter);
            },
            "    the finished scene written alone", [&] { Save(finished.GetScene(), file); });
    }
}

} // namespace

/// Runs all rows, or the one that is named, as large as it is told. Twice the scene is to take about twice
/// the time.
int main(int argc, char** argv) {
    constexpr struct {
        const char* Name;
        int Count;
        void (*Make)(int size);
    } rows[] = {{"still transforms", 10000, MakeStillTransforms},
                {"transforms with 15 keys", 10000, MakeTransforms},
                {"polygons with 60 materials", 100000, MakePaintedMesh},
                {"points on 100 joints", 10000, MakeSkin},
                {"small meshes", 1000, MakeMeshes}};

    const BenchFolder folder;
    // An empty name leaves just the closing slash, so file names can be appended directly.
    const std::string path = folder / "";
    ozaplugins_200602_KBaselib::KLib_SetMasterDirectory(path.c_str());
    ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(path.c_str());
    OzaTavoUserParams::UserParamsRef()->SetBoolParam(OzaTavoUserParams::kExportShowUI, false);

    // A name must match whole, spaces included. The number is the smaller of the two sizes: 5000
    // exports 5000 objects and then 10,000.
    for (const auto& row : rows)
        if (argc < 2 || std::strcmp(argv[1], row.Name) == 0)
            MeasureExport(path, argc > 2 ? std::atoi(argv[2]) : row.Count, row.Name, row.Make);
    OzaTavoUserParams::FreeUserParams();
}
