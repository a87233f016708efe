#pragma once

#include "host/api/miterators.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/ozatavoutility.h"
#include "tests/plugin/import/importscene.h"

/// A scene of the host that goes out to a file and comes in again.
class RoundTripScene : public ImportScene {
protected:
    void Export() {
        const MStatus status = OzaTavoExport().Export(file.c_str(), KOzaExporter::eOZABinary);
        ASSERT_FALSE(status.error()) << status.errorString().asChar();
    }
    /// Out, and into an empty scene.
    void GoRound() {
        Export();
        tavo::GetScene().Clear();
        const MStatus status = ImportFile(Params::kCreate);
        ASSERT_FALSE(status.error()) << status.errorString().asChar();
    }

    /// All transforms with their types, but for the cameras that every scene has.
    static std::vector<std::string> ListNodes() {
        std::vector<std::string> nodes;
        for (MItDag iterator(MItDag::kDepthFirst, MFn::kTransform); !iterator.isDone(); iterator.next()) {
            MDagPath path;
            iterator.getPath(path);
            const MFnDagNode node(path);
            if (!OzaTavoUtility::IsCameraNameReserved(node.name().asChar()))
                nodes.push_back(std::string(path.fullPathName().asChar()) + " " + node.typeName().asChar());
        }
        return nodes;
    }
};
