#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/geometryformats/krecords3ds.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kstreamoptions3ds.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaTexture;

/// The keys of one track of a 3DS file, with a value each.
template <typename Value> struct KTrack3ds {
    std::uint32_t KeyCount = 0;
    const keyheader3ds* Keys = nullptr;
    const Value* Values = nullptr;

    /// The track itself, or, where it has no keys, one that holds a value still.
    KTrack3ds Or(const Value& value) const {
        return KeyCount > 0 ? *this : KTrack3ds{1, &DefKeyHeader3ds, &value};
    }
};

/// Reads 3DS files.
///
/// Each keyframer node of the file becomes a node with the mesh, light or camera that it names, and its
/// motion goes into the take "default take". What no such node names gets a node of its own, at the place
/// that the file tells for the object. Cameras and spot lights look at a node beside them.
///
/// Files have Z up and count in inches; here Y is up, and lengths are in centimetres unless the option
/// "Rescale" is off. With "Create Reference Node", a node above all others carries that scale.
class KOzaReader3DS : public KOzaReader {
public:
    explicit KOzaReader3DS(KOzaSdkManager& manager) : KOzaReader(manager) {}

    /// Tries the file. Nothing is held open between this and Read.
    bool FileOpen(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return !mFileName.IsEmpty(); }

    KStreamOptions* GetReadOptions(bool parseFile) override;
    /// Without 3DS options, those of the reading before count. A file that is refused leaves nothing behind.
    bool Read(KOzaScene& scene, KStreamOptions* options) override;

protected:
    // The steps of Read; false ends it.

    /// Makes everything in the scene but its settings.
    virtual bool ImportScene(KOzaScene& scene);
    /// Makes the nodes with all that they carry, outside the scene.
    virtual bool ImportAllObjects();

private:
    /// The image of a material's first map, and of its second.
    struct Look {
        KOzaMaterial* Material;
        KOzaTexture* Textures[2];
    };

    /// A node that waits for its place in the hierarchy.
    struct LooseNode {
        KOzaReference<KOzaNode> Node;
        std::int16_t ParentId;
    };

    struct FaceLook;
    struct Kind;

    bool IsOn(KStreamOptions3ds::EOption option) const { return mOptions.GetOption(option) == 1; }
    bool Fail3ds();

    bool ReadDatabase();
    void ReadSettings();
    void CleanupRead();
    void ImportTake(KOzaScene& scene);
    void ImportSettings(KOzaScene& scene);

    // Nodes.

    bool ImportObjects(const Kind& kind);
    void ListNodeEntries();
    const nodeentry3ds* FindEntry(const chunk3ds* node) const;
    KOzaNode& CreateNode(const char* name, const chunk3ds* node, KOzaNodeAttribute* attribute);
    void ImportHierarchy(KOzaNode& root);
    bool UniteWithParent(KOzaNode& node, std::int16_t parentId);

    // Each makes one node, from a keyframer node, the object that it names, or both.

    void ImportMesh(chunk3ds* node, chunk3ds* object);
    void ImportOmnilight(chunk3ds* node, chunk3ds* object);
    void ImportSpotlight(chunk3ds* node, chunk3ds* object);
    void ImportCamera(chunk3ds* node, chunk3ds* object);
    KOzaNode& ImportTarget(KOzaNode& node, chunk3ds* targetNode);

    // What an object says of itself, for an attribute that is on its node.

    void ConvertOmnilight3DStoQv(const light3ds& record, KOzaLight& light);
    void ConvertSpotlight3DStoQv(const light3ds& record, KOzaLight& light);
    void ConvertCamera3DStoQv(const camera3ds& record, KOzaCamera& camera);
    /// The points come into the space of the node with that pivot. Without one, they stay where they are in
    /// the file.
    void ConvertMesh3DStoQv(const mesh3ds& record, KOzaMesh& mesh, const point3ds* pivot);
    KSdkVector<FaceLook> ConvertGroups(const mesh3ds& record, KOzaMesh& mesh);

    // Materials.

    void ImportMaterials();
    KRecord3ds<material3ds> ReadMaterial(std::uint32_t index);
    KOzaTexture* ImportTexture(const bitmap3ds& map, const KString& otherSuffix);
    const Look* FindLook(const char* materialName) const;

    // Motion. A track with several keys moves the node in its take; any other holds it still.

    template <typename Value> bool IsMoving(const KTrack3ds<Value>& track) const {
        return track.KeyCount > 1 && IsOn(KStreamOptions3ds::kAnimation);
    }
    bool ReducesKeys() const { return IsOn(KStreamOptions3ds::kReduceKeys); }
    static void BeginTake(KOzaNode& node);
    void CreateTransDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<point3ds>& track);
    void CreateRotDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<kfrotkey3ds>& track);
    void CreateScaleDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<point3ds>& track);
    void CreateColorDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<fcolor3ds>& track);
    void CreateScalarDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& coneAngles);
    void CreateFOVDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& track);
    void CreateRollDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& track);
    double AnimateNumber(KFCurve* curve, const KTrack3ds<float>& track) const;

    /// From the file's axes and lengths to those of the scene.
    KOzaVector4 ToScene(const KOzaVector4& point) const;
    KOzaVector4 ToScene(const point3ds& point) const { return ToScene({point.x, point.y, point.z, 1}); }

    static constexpr char kTakeName[] = "default take";

    KStreamOptions3ds mOptions;
    KString mFileName;

    // During a Read. The database goes before its file.

    KRecord3ds<file3ds> mFile;
    KRecord3ds<database3ds> mDatabase;
    double mScale = 1.0;
    fcolor3ds mAmbientColor{};
    fcolor3ds mBackgroundColor{};

    KSdkVector<Look> mLooks;
    /// By the names of the materials: places in mLooks, counted from 1.
    KCharPtrSet mLooksByName;

    /// The toolkit's entries, by the chunks of their nodes.
    KSet mNodeEntries;
    KSdkVector<LooseNode> mNodes;
    /// By the numbers of keyframer nodes: places in mNodes, counted from 1.
    KSet mNodesById;
};

} // namespace ozaplugins_200602
