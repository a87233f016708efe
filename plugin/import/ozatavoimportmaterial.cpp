/*
 * Gives imported meshes and surfaces their shaders, once their host nodes exist. One method walks
 * the tree and picks the nodes whose geometry came with this import. The other takes such a shape
 * out of its shading groups, splits it by material and textures, and puts the parts into new
 * groups. The ImportedShaders object is shared by the whole walk. On meshes the textures are
 * linked to UV sets by name, so the sets must be there before.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfndata.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/hostnames.h"
#include "plugin/import/importedshaders.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

void OzaTavoImport::BuildMaterialInformation(KOzaNode* root) {
    if (Params::UserParamsRef()->GetImportType() == Params::kExclusiveMerge)
        return;
    ImportedShaders shaders(ExtractDirectory(KFullPath(mImporter->GetFileName())));
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        if (OzaSdkIsMemoryLow())
            return;
        // What was there before keeps its look.
        auto& node = static_cast<OzaTavoNode&>(*each);
        // CompleteHostNode clears mIsMatched, so a found node that has just got its geometry is
        // not passed over.
        if (!node.GetDagPath() || node.mIsMatched || !node.GetGeometry())
            continue;
        OzaTavoProgressMeter::Activate(node.GetNameWithoutNameSpacePrefix());
        BuildMaterialInformation(node, shaders);
    }
}

// Shading groups.

/// Whatever shading groups hold the shape, or parts of it, lose it.
static void LeaveShadingGroups(const MDagPath& shape) {
    MSelectionList members;
    members.add(shape);
    MObjectArray sets;
    MGlobal::getAssociatedSets(members, sets);
    // Sets that are not for rendering keep the shape as a member.
    for (const MObject& set : sets)
        if (MFnSet(set).restriction() == MFnSet::kRenderableOnly)
            MFnSet(set).removeMembers(members);
}

/// A new shading group, called after a node, that shows a shader.
static MFnSet ConnectMaterialShader(const KString& name, const MObject& shader) {
    MFnSet group;
    group.create(MSelectionList(), MFnSet::kRenderableOnly);
    // A node wheel gives wheelSG. When its parts need several groups, the host makes the later
    // names unique.
    group.setName((name + "SG").ToChars());
    MDGModifier modifier;
    modifier.connect(MFnDependencyNode(shader).findPlug("outColor"), group.findPlug("surfaceShader"));
    modifier.doIt();
    return group;
}

/// Without polygons, the set gets the whole shape.
static void FillSetWith(MFnSet& set, const MDagPath& shape, const MIntArray& polygons) {
    // Unless create is called, the component is a null object, and addMember then takes the whole
    // shape.
    MFnSingleIndexedComponent component;
    if (polygons.length() > 0) {
        component.create(MFn::kMeshPolygonComponent);
        component.addElements(polygons);
    }
    set.addMember(shape, component.object());
}

// UV sets.

/// The host's number of a mesh's UV set, 0 for one that it doesn't have.
static int FindUVSetIndex(const MString& mesh, const KString& name) {
    MStringArray names;
    MIntArray indices;
    MGlobal::executeCommand("polyUVSet -q -allUVSets " + QuoteText(mesh), names);
    MGlobal::executeCommand("polyUVSet -q -allUVSetsIndices " + QuoteText(mesh), indices);
    // Both answers are in the same order, so a name and its index share a position. The shorter
    // answer ends the loop.
    for (unsigned i = 0; i < std::min(names.length(), indices.length()); ++i)
        if (names[i] == name.ToChars())
            return indices[i];
    return 0;
}

/// Has the images lie on a mesh by the sets that they have in the file.
static void LinkUVSets(const MDagPath& shape, const FaceAttributes& face,
                       const ImportedShaders::Shader& shader) {
    const MString mesh = shape.partialPathName();
    // Textures and Files run in parallel: Files[i] is the node that shows Textures[i].
    for (std::size_t i = 0; i < face.Textures.size(); ++i) {
        const int index = FindUVSetIndex(mesh, face.Textures[i].UVSetName);
        const MString name = MFnDependencyNode(shader.Files[i]).name();
        // For index 1 on a mesh cube, the set is addressed as cube.uvSet[1].uvSetName.
        MGlobal::executeCommand("uvLink -uvSet " + QuoteText(mesh + ".uvSet[" + index + "].uvSetName") +
                                " -texture " + QuoteText(name));
    }
}

void OzaTavoImport::BuildMaterialInformation(OzaTavoNode& node, ImportedShaders& shaders) {
    // A copy, since extendToShape changes the path and that of the node must stay at the
    // transform.
    MDagPath shape = *node.GetDagPath();
    const KOzaMesh* mesh = node.GetMesh();
    if (shape.extendToShape().error() || (!mesh && !node.GetNurb()))
        return;
    const auto* materials = node.GetGeometry()->FindElement<KOzaLayerElementMaterial>(0);
    if (mesh && materials && materials->mMappingMode == KOzaLayerElement::eByControlPoint)
        Warn(sgImportSmallWarning, {sgMaterialsByPoint});

    // Has to come before the new groups are filled, or the shape would be taken out of them again.
    LeaveShadingGroups(shape);
    // A surface has no polygons to split and gives a single entry.
    const KSdkVector<FaceAttributes> faces =
        mesh ? FindFaceAttributes(*mesh, MFnMesh(shape))
             : KSdkVector<FaceAttributes>{FindFaceAttributes(*node.GetNurb())};
    // When GMC(0) is 0, even an entry with neither material nor textures gets a shading group.
    for (const FaceAttributes& face : faces) {
        // Where only some polygons have a material, the others stay without.
        if (!face.Material && face.Textures.empty() && node.GetGeometry()->GMC(0) > 0)
            continue;
        // The namespace must be there before the shader is fetched. False takes the host back to
        // the root, so the group is named there.
        if (face.Material)
            createNameSpace(GetHostNameSpace(face.Material->GetNameWithoutNameSpacePrefix()), false);
        const ImportedShaders::Shader shader = shaders.Get(face, node.GetNurb());
        MFnSet group = ConnectMaterialShader(node.GetNameWithoutNameSpacePrefix(), shader.Node);
        // A single entry stands for the whole shape. With two entries, each keeps to its own
        // polygons even if the other was passed over.
        FillSetWith(group, shape, faces.size() > 1 ? face.Polygons : MIntArray());
        if (mesh)
            LinkUVSets(shape, face, shader);
    }
}
