#pragma once

#include "kbaselib/kname.h"
#include "ozafilesdk/geometryformats/kobjcontent.h"

namespace ozaplugins_200602 {

class KOzaMesh;
class KOzaNode;
class KOzaNodeAttribute;
class KOzaNurb;
class KOzaSdkManager;

/// Makes the nodes of a scene from what an OBJ file says: one for each group, and one for each surface.
class KObjSceneBuilder {
public:
    /// Adds normals to the content where faces lack them.
    KObjSceneBuilder(KOzaSdkManager& manager, KObjContent& content);

    /// Groups come below a new node of that name, or without a name below the root. False when memory runs
    /// low.
    bool LoadScene(KOzaNode& root, const KString& referenceNodeName);

private:
    /// A control point: the first corner that needs it, and where its coordinate is in the mesh.
    struct Point {
        KIndexGroup Corner;
        int TextureCoordinate = -1;
        // Once the vertex has others.
        bool IsInTable = false;
        std::uint32_t Hash = 0;
        int Next = -1;
    };
    /// The normals of all corners at a vertex that are smoothed together.
    struct Smoothing {
        int Vertex;
        KOzaVector4 Sum{};
        bool IsWanted = false;
        int Normal = -1;
    };
    using Faces = KSdkVector<KObjFace>;

    KOzaNode* AddNode(KOzaNode& parent, const char* name, KOzaNodeAttribute* attribute);
    KOzaNurb* CreateOzaGeometryFromObjSurf(const KObjSurf& surface);
    KOzaMesh* CreateOzaMeshFromObjMesh(KObjMesh& group);

    // Normals.

    void FillNormals(Faces& faces);
    void FlattenFace(const KObjFace& face);
    void SmoothFaces(const KObjFace* begin, const KObjFace* end);
    Smoothing& GetSmoothing(int vertex);
    KOzaVector4 ComputeDefaultNormal(const KObjFace& face) const;
    int AddNormal(KOzaVector4 normal);

    // Points.

    void NumberPoints(const Faces& faces);
    int FindPoint(const KIndexGroup& corner);
    void AddToTable(int index);
    int& GetBucket(std::uint32_t hash) { return mBuckets[hash & (mBuckets.size() - 1)]; }
    std::uint32_t GetHash(const KIndexGroup& corner) const;
    bool LookSame(const KIndexGroup& a, const KIndexGroup& b) const;

    // The mesh.

    void FillPoints(KOzaMesh& mesh) const;
    void InitMedia(KOzaMesh& mesh, const Faces& faces);
    void FillPolygons(KOzaMesh& mesh, const Faces& faces);
    void AddMedia(KOzaMesh& mesh, KObjMaterial& material);

    KIndexGroup* GetCorners(const KObjFace& face) const { return &mContent.Corners[face.FirstCorner]; }

    KOzaSdkManager& mManager;
    KObjContent& mContent;
    ozaplugins_200602_KBaselib::KNumberRenamingStrategy mNodeRenaming;
    /// Of the file's own. Those behind them were computed.
    int mNormalCount;
    /// Hides the images of others on faces that have none.
    KOzaTexture* mEmptyTexture = nullptr;

    // Of the mesh at work.

    KSdkVector<Point> mPoints;
    /// The table: the first point of each bucket, or -1.
    KSdkVector<int> mBuckets;
    KSdkVector<Smoothing> mSmoothings;
    /// For each vertex of the file, the point or the smoothing that was found there last. It may be of
    /// another mesh: whoever looks there sees whether it fits.
    KSdkVector<int> mLastFound;
};

} // namespace ozaplugins_200602
