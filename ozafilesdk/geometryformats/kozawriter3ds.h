#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometryformats/krecords3ds.h"
#include "ozafilesdk/geometryformats/krenamingstrategy3ds.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/io/kozaoutputfile.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/io/kstreamoptions3ds.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <climits>
#include <map>
#include <variant>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaTexture;

/// What a face shows: its material and the textures of both layers, as indices into the elements there.
/// Without a material it shows nothing.
struct KFaceLook3ds {
    /// Stands behind all others in the file.
    static constexpr int kNone = INT_MAX;

    int Material = kNone;
    int Textures[2] = {kNone, kNone};

    auto operator<=>(const KFaceLook3ds&) const = default;
};

/// The faces of a mesh that show the same, by their numbers.
using KFacesByLook3ds = std::map<KFaceLook3ds, KSdkVector<std::uint16_t>, std::less<>,
                                 KSdkAllocator<std::pair<const KFaceLook3ds, KSdkVector<std::uint16_t>>>>;

/// Writes 3DS files.
///
/// A file has the objects as they stand at the start, for programs that know no motion, and the motion of
/// their nodes, with a key for each frame. Nodes without geometry, light or camera become dummies. Images are
/// copied into the folder of the file.
///
/// The scene keeps what the format asks for: short names, and triangles in place of surfaces.
class KOzaWriter3DS : public KOzaWriter {
public:
    explicit KOzaWriter3DS(KOzaSdkManager& manager);

    /// An older file stays until the new one is complete.
    bool FileCreate(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile.IsCreated(); }

    KStreamOptions* GetWriteOptions() override { return KStreamOptions3dsCreate(); }
    /// Without 3DS options, those of the writing before count. Meshes that are too large are left out;
    /// without any other, the writing fails.
    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    // Nothing has to be prepared or taken back.
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

private:
    static constexpr int kLongestImageName = 12;

    /// Names of one kind, each given once.
    class Names {
    public:
        explicit Names(int longest) : mLongest(longest) { mTaken.SetCaseSensitive(true); }
        void Clear();
        /// The name, shortened and numbered where need be.
        KString Add(const char* name);
        /// The same, but a name that fits stays whole.
        KString AddWhole(const KString& name);

    private:
        int mLongest;
        KRenamingStrategy3DS mStrategy;
        KCharPtrSet mTaken;
    };

    /// What the file has for a node.
    enum EKind : int { eNothing, eMesh, eDummy, eOmnilight, eSpotlight, eCamera };

    /// Where the file has a node.
    struct Place {
        KOzaNode* Node = nullptr;
        EKind Kind = eNothing;
        /// The nearest node above that bears others in the file: a mesh or a dummy. Null stands for the
        /// scene.
        KOzaNode* Bearer = nullptr;
        /// The last key that moves the node as seen from there.
        KTime End{};
        /// The same for what is passed on to the nodes below, and for scaling, which reaches through bearers.
        KTime EndBelow{};
        KTime ScalingEnd{};

        bool Bears() const { return Kind == eMesh || Kind == eDummy; }
    };

    /// A node with the keys that tell where it stands, and where what it looks at does. They are the
    /// record's; null and 0 for what its kind lacks.
    struct Mover {
        KOzaNode* Node;
        KOzaNode* Bearer;
        std::uint32_t KeyCount;
        point3ds* Positions;
        kfrotkey3ds* Rotations = nullptr;
        point3ds* Scales = nullptr;
        KOzaNode* TargetBearer = nullptr;
        std::uint32_t TargetKeyCount = 0;
        point3ds* TargetPositions = nullptr;
        float* Rolls = nullptr;
        std::variant<KRecord3ds<kfmesh3ds>, KRecord3ds<kfomni3ds>, KRecord3ds<kfspot3ds>,
                     KRecord3ds<kfcamera3ds>>
            Record{};
        /// At the frame before: a key only tells the difference.
        KgeQuaternion LastRotation{};
    };

    bool IsOn(KStreamOptions3ds::EOption option) const { return mOptions.GetOption(option) == 1; }
    bool Fail3ds();

    // The steps of Write.

    bool InitWrite(KOzaScene& scene, KStreamOptions* options);
    void RenameObjects(KOzaScene& scene);
    void FindUnit(KOzaScene& scene);
    void PlaceNodes(KOzaScene& scene);
    bool ExportOzaNode(const Place& place);
    bool ExportMotion();
    void ExportSettings(const KOzaScene& scene);
    bool CleanupWrite();

    // Places.

    EKind GetKind(const KOzaNode& node) const;
    Place FindPlace(const KOzaNode* node) const;
    Place FindTargetPlace(const Place& place) const;
    KString GetParentReference(const KOzaNode* bearer) const;
    static KString GetName3ds(const KOzaObject& object) {
        return KRenamingStrategy3DS::RemoveQvPrefix(object.GetName());
    }
    /// The transform of a node as seen from its bearer.
    KOzaXMatrix GetTransform(KOzaNode& node, KOzaNode* bearer, KTime time) const;
    /// The number of keys up to a time.
    std::uint32_t GetKeyCount(KTime end) const;

    // Objects. Null when there is nothing to write.

    KRecord3ds<mesh3ds> ConvMeshQvto3DS(KOzaNode& node);
    void AddDefaultMaterial(KOzaMesh& mesh);
    void PutMaterials(const KOzaMesh& mesh, const KFacesByLook3ds& looks, mesh3ds& record);
    KRecord3ds<material3ds> ConvMaterialQvto3DS(const KOzaMesh& mesh, int materialIndex, int texture1,
                                                int texture2);
    void ConvTextureQvto3DS(const KOzaTexture& texture, int index, const char* materialName, bitmap3ds& map);
    bool CopyTextureFile(const char* path) { return mImages.Copy(path, mMessage); }
    KRecord3ds<light3ds> ConvOmnilightQvto3DS(KOzaNode& node) const;
    KRecord3ds<light3ds> ConvSpotlightQvto3DS(KOzaNode& node) const;
    KRecord3ds<camera3ds> ConvCameraQvto3DS(KOzaNode& node) const;

    void ConvLight(KOzaNode& node, light3ds& record) const;

    // Motion.

    void ConvMeshNodeQvto3DS(const Place& place);
    void ConvOmnilightNodeQvto3DS(const Place& place);
    void ConvSpotlightNodeQvto3DS(const Place& place);
    void ConvCameraNodeQvto3DS(const Place& place);
    template <typename Record> void AddMover(const Place& place, KRecord3ds<Record> motion);
    void Create3DSColorDataFromTCB(const KOzaNode& node, std::uint32_t keyCount, fcolor3ds* values) const;
    void Create3DSScalarDataFromTCB(const KFCurve* curve, double stillValue, std::uint32_t keyCount,
                                    float* values) const;
    bool SampleFrame(Mover& mover, std::uint32_t frame) const;
    double GetValue(const KFCurve* curve, KTime time, double stillValue) const;
    double GetFieldOfView(const KOzaNode& node, KTime time) const;
    double GetRoll(KOzaNode& node, KTime time) const;
    KOzaVector4 GetTargetPoint(KOzaNode& node, KOzaNode* bearer, KTime time) const;

    KStreamOptions3ds mOptions;
    KOzaOutputFile mFile;
    KOzaImageCopies mImages;

    // During a Write.

    KRecord3ds<database3ds> mDatabase;
    /// How long a unit of the file is in the scene.
    double mUnit = 1.0;
    double mMasterScale = 1.0;
    KTime mEnd;
    bool mHasAnimation = false;
    /// The nodes whose meshes were surfaces: these come without texture coordinates.
    KSet mSurfaces;
    KSdkVector<Place> mPlaces;
    /// Places in mPlaces, counted from 1.
    KSet mPlacesByNode;
    KSdkVector<Mover> mMovers;
    Names mMaterialNames{15};
    /// For meshes with textures alone.
    KOzaMaterial* mDefaultMaterial = nullptr;
    int mMeshCounter = 0;
    bool mIsMeshLeftOut = false;
};

} // namespace ozaplugins_200602
