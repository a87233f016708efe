/*
 * Writes the meshes of a scene as OBJ text, with an MTL file beside it when a mesh has materials
 * or textures. Each mesh becomes a group: points, texture coordinates and normals first, then the
 * faces that refer to them. OBJ numbers these through the whole file, so running bases are carried
 * from node to node. The MTL file grows along the way, as a pair of material and texture gets its
 * entry when a face first shows it. Write ends by putting both files in place together.
 */
#include "ozafilesdk/geometryformats/kozawriterobj.h"

#include "kbaselib/kdir.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/geometryformats/kozastillmesh.h"
#include "ozafilesdk/geometryformats/ktextwords.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

#include <initializer_list>
#include <string_view>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Writes a statement with numbers only.
void PrintNumbers(KOzaOutputFile& file, const char* keyword, std::initializer_list<double> numbers) {
    file.Print(keyword);
    for (const double number : numbers)
        file.Print(" ", KNumberText::Fixed(number));
    file.Print("\n");
}

void PrintColor(KOzaOutputFile& file, const char* keyword, const KOzaColor& color) {
    PrintNumbers(file, keyword, {color.mRed, color.mGreen, color.mBlue});
}

/// The name of the MTL file beside an OBJ file. It is in lower case.
KString GetMtlFileName(const char* fileName) {
    const KString name = ExtractFileName(fileName, true).Lower();
    // The name is in lower case by now, so "Model.OBJ" is recognised too and gives "model.mtl".
    const std::size_t ending = std::string_view(name).rfind(".obj");
    if (ending == std::string_view::npos)
        return name + ".mtl";
    const int start = static_cast<int>(ending);
    // Whatever follows the ending stays: for "a.obj.bak" start is 1 and 9 - 1 - 4 = 4 characters
    // are kept, which gives "a.mtl.bak".
    return name.Left(start) + ".mtl" + name.Right(name.GetLen() - start - 4);
}

/// Coordinates that corners can show.
const KOzaLayerElementUV* GetUVs(const KOzaMesh& mesh) {
    // WriteTextureCoordinates and WriteFaces both ask here, so faces refer to coordinates exactly
    // when the mesh has had them written.
    return mesh.GetTextureUVMappingMode() == KOzaLayerElement::eNone
               ? nullptr
               : mesh.FindElement<KOzaLayerElementUV>(0);
}

} // namespace

// The file.

bool KOzaWriterObj::FileCreate(const char* fileName) {
    // Has to come before Create, which needs the directory to put the file in.
    KEnsureDirectoryExistance(fileName);
    return mFile.Create(fileName) || Fail(eFileNotOpened, KString("File can't be written: ") + fileName);
}

bool KOzaWriterObj::FileClose() {
    mFile.Discard();
    mMtlFile.Discard();
    return true;
}

bool KOzaWriterObj::Write(KOzaScene& scene, KStreamOptions* options) {
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    if (!options || !options->Is(KStreamOptionsObj::ClassId))
        return Fail(eStreamOptionsNotSet);

    const auto& objOptions = static_cast<const KStreamOptionsObj&>(*options);
    // An option counts as set when its value is exactly 1.
    MakeStillMeshes(scene, objOptions.GetOption(KStreamOptionsObj::kForceTriangulation) == 1,
                    objOptions.GetOption(KStreamOptionsObj::kEvaluateDeformations) == 1, mMessage);
    const bool isWritten = WriteScene(scene);
    // Made by InitMtlLib, and so still null when no mesh needed materials. It has to live until
    // WriteScene is through, as looks point to it, and it goes also when writing failed.
    if (mDefaultMaterial)
        mManager.DestroyKOzaMaterial(mDefaultMaterial);
    mDefaultMaterial = nullptr;
    // After a failure Finish is not called, and the files begun are left for FileClose to discard.
    return isWritten && Finish();
}

bool KOzaWriterObj::WriteScene(KOzaScene& scene) {
    KSdkVector<KOzaNode*> nodes;
    bool materialsNeeded = false;
    // The nodes are gathered before anything is written, because the MTL file has to be named
    // ahead of the first group that uses it.
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        const KOzaMesh* mesh = node->GetMesh();
        if (mesh)
            nodes.push_back(node);
        materialsNeeded |= mesh && (mesh->GMC(0) > 0 || mesh->GTC(0) > 0);
    }

    mFile.Print("# \n# Lumivex OBJ file\n# Created with Quorbel OZA\n# \n");
    if (materialsNeeded && !InitMtlLib())
        return false;
    for (KOzaNode* node : nodes)
        WriteNode(*node);
    return true;
}

/// Both files are complete before either takes the place of an older one.
bool KOzaWriterObj::Finish() {
    const bool hasMtlFile = mMtlFile.IsCreated();
    const bool isComplete = mFile.Close() && (!hasMtlFile || mMtlFile.Close());
    // The MTL file goes first: if it can't take its place, the OBJ file isn't finished either, and
    // no new OBJ file refers to materials that failed to arrive.
    if (isComplete && (!hasMtlFile || mMtlFile.Finish()) && mFile.Finish())
        return true;
    return Fail(eOutOfDiskSpace, KString("Not everything could be written to ") + mFile.GetName());
}

// Meshes.

void KOzaWriterObj::WriteNode(KOzaNode& node) {
    const KOzaStillMesh mesh(node);
    mFile.Print("g ", ToLine(node.GetNameWithoutNameSpacePrefix()), "\n");

    // The number of this mesh's point 0 in the file. If the base stands at 1 and the mesh has 8
    // points, they are 1 to 8 and the next mesh begins at 9. Texture coordinates and normals are
    // counted the same way, each with a base of its own.
    mFirstVertex = mVertexBase;
    mVertexBase += mesh.GetPointCount();
    for (int i = 0; i < mesh.GetPointCount(); ++i) {
        const KOzaVector4 point = mesh.GetPoint(i);
        PrintNumbers(mFile, "v", {point[0], point[1], point[2]});
    }
    WriteTextureCoordinates(mesh);
    WriteNormals(mesh);
    WriteFaces(mesh);
}

void KOzaWriterObj::WriteTextureCoordinates(const KOzaStillMesh& mesh) {
    const KOzaLayerElementUV* UVs = GetUVs(mesh.GetMesh());
    if (!UVs)
        return;

    // As they are, or with U and V exchanged, as the textures look at them.
    bool isWanted[2] = {false, false};
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        const KOzaTexture* texture = GetLook(mesh, i).Texture;
        // Goes through GetLook as WriteFaces does. If the two judged a texture differently, faces
        // could ask for an order of U and V that was not written for this mesh.
        isWanted[texture && texture->GetSwapUV()] = true;
    }
    for (const int swap : {0, 1}) {
        if (!isWanted[swap])
            continue;
        // Each wanted order gets the whole array. With four coordinates, a base of 1 and both
        // orders wanted, the plain ones are 1 to 4 and the exchanged ones 5 to 8.
        mFirstTextureCoordinate[swap] = mTextureCoordinateBase;
        mTextureCoordinateBase += UVs->mDirectArray.GetCount();
        for (const KOzaVector2& UV : UVs->mDirectArray)
            PrintNumbers(mFile, "vt", {UV[swap], UV[1 - swap]});
    }
}

void KOzaWriterObj::WriteNormals(const KOzaStillMesh& mesh) {
    const auto* normals = mesh.GetMesh().FindElement<KOzaLayerElementNormal>(0);
    if (!normals)
        return;
    mFirstNormal = mNormalBase;
    mNormalBase += normals->mDirectArray.GetCount();
    // One line per stored normal, in the order of the array, so that an index found for a corner
    // can simply be added to mFirstNormal.
    for (const KOzaVector4& stored : normals->mDirectArray) {
        const KOzaVector4 normal = mesh.GetNormal(stored);
        PrintNumbers(mFile, "vn", {normal[0], normal[1], normal[2]});
    }
}

void KOzaWriterObj::WriteFaces(const KOzaStillMesh& mesh) {
    const KOzaLayerElementUV* UVs = GetUVs(mesh.GetMesh());
    const auto* normals = mesh.GetMesh().FindElement<KOzaLayerElementNormal>(0);
    // A group begins with the material of the one before.
    Look shown;
    KSdkVector<KOzaCorner> corners;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        if (!mesh.GetPolygon(i, corners))
            continue;
        const Look look = GetLook(mesh, i);
        // A statement is needed just where the look changes. FindObjMaterial may add an entry to
        // the MTL file at this point, which doesn't disturb the text of this one.
        if (look != shown)
            mFile.Print("usemtl ", FindObjMaterial(look), "\n");
        shown = look;

        const bool swap = look.Texture && look.Texture->GetSwapUV();
        mFile.Print("f");
        for (const KOzaCorner& corner : corners) {
            // -1 stands for a corner without a value, and the number is then left out.
            const int UV = UVs ? UVs->FindCornerValue(corner) : -1;
            const int normal = normals ? normals->FindCornerValue(corner) : -1;
            mFile.Print(" ", KNumberText::Integer(mFirstVertex + corner.Point));
            // Point 9 with coordinate 5 and normal 7 becomes "9/5/7"; without the coordinate it is
            // "9//7", without the normal "9/5", and with neither "9".
            if (UV >= 0 || normal >= 0)
                mFile.Print("/");
            if (UV >= 0)
                mFile.Print(KNumberText::Integer(mFirstTextureCoordinate[swap] + UV));
            if (normal >= 0)
                mFile.Print("/", KNumberText::Integer(mFirstNormal + normal));
        }
        mFile.Print("\n");
    }
}

// Materials.

/// Begins the MTL file, and names it in the OBJ file.
bool KOzaWriterObj::InitMtlLib() {
    const KString name = GetMtlFileName(mFile.GetName());
    const KString path = MakeFullPath(ExtractDirectoryFromFilePath(mFile.GetName()), name);
    if (!mMtlFile.Create(path))
        return Fail(eFileNotCreated, KString("File can't be written: ") + path);

    mMtlFile.Print("# \n# Lumivex material file\n# Created with Quorbel OZA\n# \n");
    // Names the file without its directory, as both lie in the same one.
    mFile.Print("mtllib ", name, "\n\n");
    mImages.Begin(mFile.GetName());
    // Stands in for polygons without a material, so that they too have a name to refer to. Write
    // destroys it.
    mDefaultMaterial = mManager.CreateKOzaMaterial("default");
    return true;
}

// The result serves as the key of mObjMaterials, so it is brought to one form first: polygons that
// look the same share one entry.
KOzaWriterObj::Look KOzaWriterObj::GetLook(const KOzaStillMesh& mesh, int polygon) const {
    Look look{mesh.GetMaterial(polygon), mesh.GetTexture(polygon)};
    if (!look.Material)
        look.Material = mDefaultMaterial;
    // Textures without an image stand for none.
    if (look.Texture && !(look.Texture->GetFileName() && *look.Texture->GetFileName()))
        look.Texture = nullptr;
    return look;
}

/// The name under which the MTL file has it from now on.
const KString& KOzaWriterObj::FindObjMaterial(const Look& look) {
    // An empty name means that the look is new. The same material with two different textures
    // makes two looks, and so two entries with names of their own.
    KString& name = mObjMaterials[look];
    if (!name.IsEmpty())
        return name;

    // look.Material must not be null here. GetLook fills a gap with the default material, which
    // exists once InitMtlLib has run.
    const KString word = ToWord(look.Material->GetNameWithoutNameSpacePrefix());
    do {
        // Starts from the same word on each turn and relies on mMaterialRenaming to come up with
        // another name, until one is found that no entry has.
        KName unique(word);
        mMaterialRenaming.Rename(unique);
        name = unique.GetCurrentName();
    } while (mMaterialNames.Get(name));
    // The loop above takes the stored value as a yes or no, so it has to be other than 0.
    mMaterialNames.Add(name, 1);
    WriteMaterial(name, look);
    return name;
}

void KOzaWriterObj::WriteMaterial(const char* name, const Look& look) {
    mMtlFile.Print("\nnewmtl ", name, "\n");
    // Textures with another use get no image line, though they still count as part of the look.
    if (look.Texture && look.Texture->GetTextureUse() == KOzaTexture::eStandard) {
        // The material names its image also when there is none to copy.
        mImages.Copy(look.Texture->GetFileName(), mMessage);
        mMtlFile.Print("map_Kd ", mImages.GetName(look.Texture->GetFileName()), "\n");
    }
    const KOzaMaterial& material = *look.Material;
    PrintColor(mMtlFile, "Ka", material.GetAmbient());
    PrintColor(mMtlFile, "Kd", material.GetDiffuse());
    PrintColor(mMtlFile, "Ks", material.GetSpecular());
    mMtlFile.Print("illum 2\n");
    // Scaled by 100: a shininess of 0.2 is written as 20.
    PrintNumbers(mMtlFile, "Ns", {material.GetShininess() * 100});
    // Some programs take "Tr" for the opacity, others for what is left of it. All agree on "d".
    PrintNumbers(mMtlFile, "Tr", {material.GetOpacity()});
    PrintNumbers(mMtlFile, "d", {material.GetOpacity()});
}

} // namespace ozaplugins_200602
