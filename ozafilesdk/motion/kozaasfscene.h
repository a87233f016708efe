#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kxmatrix.h"
#include "kobject/kobject.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/motion/kozafiguresampler.h"
#include "ozafilesdk/motion/kozamotionkeys.h"

#include <memory>

namespace ozaplugins_200602 {

class KOzaScene;

using ozaplugins_200602_KBaselib::KObject;
using ozaplugins_200602_KBaselib::KString;

/// A bone of an ASF skeleton. Its scene makes it and owns it.
///
/// A bone begins where the one above it ends, and has axes of its own in which its motion is told. The root
/// has no length: it is where the figure stands.
class KOzaAsfNode {
public:
    K_SDK_ALLOCATED

    /// What a bone can do, in the words of the files: tx, ty, tz, rz, ry and rx.
    enum EDof : int { eTX, eTY, eTZ, eRZ, eRY, eRX, eDofCount };

    explicit KOzaAsfNode(const KString& name) : mName(name) {}

    /// One that has none is a dummy: it only holds others.
    bool IsDummy() const { return mParent && mDofCount == 0; }
    bool HasTranslation() const;
    bool HasRotation() const;
    /// The order of turns, a value of KmEulerAxis, in which the bone's own come last.
    int GetRotationOrder() const;

    // A value for each thing that the bone can do, in centimetres and degrees, stands for the frame in which
    // it then is, seen from the one above.

    KgeAMatrix GetLocal(const double* values) const;
    /// What the bone can't do is lost. The frame at rest may be seen from a bone further up, as the other
    /// one.
    void GetValues(const KgeAMatrix& local, const KgeAMatrix& rest, double* values) const;

    KString mName;
    KOzaAsfNode* mParent = nullptr;
    KSdkVector<KOzaAsfNode*> mChildren;
    /// Its place in the scene's list.
    int mIndex = 0;

    int mDofCount = 0;
    int mDofs[eDofCount] = {};

    // How it lies in the world at rest, in degrees and centimetres.

    /// By the letters of the order.
    KOzaVector4 mAxis;
    int mAxisOrder = 0;
    /// Of length 1, or 0.
    KOzaVector4 mDirection;
    double mLength = 0.0;
    /// Of the root only.
    KOzaVector4 mPosition;

    // What follows from it.

    KOzaXMatrix mGlobalRotation;
    /// The bone's frame in that of the one above. What it does comes before this.
    KgeAMatrix mRest;
    /// Where it ends, in its own axes.
    KOzaVector4 mEnd;
};

/// The motion of a bone until a node has it.
class KOzaAsfCurves {
public:
    K_SDK_ALLOCATED

    KOzaAsfCurves() = default;
    ~KOzaAsfCurves();
    KOzaAsfCurves(const KOzaAsfCurves&) = delete;
    KOzaAsfCurves& operator=(const KOzaAsfCurves&) = delete;

    /// Opens new curves for what the bone can do. False when no memory is left.
    bool Begin(const KOzaAsfNode& bone, int keyCount);
    /// Adds what the bone does, seen from the one above.
    void Add(KTime time, const KgeAMatrix& local);
    /// Nothing can be added any more.
    void End();
    /// Gives the curves to the take.
    void MoveTo(const KOzaTakeNode& take);

private:
    static constexpr int kKindCount = 2;

    /// By KOzaVectorKeyWriter::EKind.
    KFCurve* mCurves[kKindCount][3] = {};
    KOzaVectorKeyWriter mKeys[kKindCount];
};

/// The skeleton of an ASF file, which the AMC files that go with it need too. The options of the import or
/// export that made it hand it on: see KStreamOptionsMotion::SetASFScene.
class KOzaAsfScene : public KObject {
    K_DECLARE_CLASS(KOzaAsfScene, KObject)
public:
    using Curves = KSdkVector<std::unique_ptr<KOzaAsfCurves>>;

    void Destruct() override;

    const char* GetName() const { return mName; }

    // The bones. The first one is the root.

    /// Null before there is one.
    KOzaAsfNode* GetRoot() const { return mNodes.empty() ? nullptr : mNodes.front().get(); }
    int GetCount() const { return static_cast<int>(mNodes.size()); }
    KOzaAsfNode& GetNode(int index) const { return *mNodes[index]; }

    /// Starts over.
    KOzaAsfNode& CreateRoot();
    KOzaAsfNode& CreateNode(const KString& name, KOzaAsfNode& parent);
    /// Hangs a bone that is still the root's child on another one.
    void MoveNode(KOzaAsfNode& node, KOzaAsfNode& parent);

    /// Once all bones are there: lists parents before their children, and works out how the bones lie. False
    /// when some hang on each other, and none of them on the root.
    bool SetupPosition();
    /// Takes the dummies out. What hangs on them stays where it is.
    void RemoveDummy();

    // The scene. The nodes made are skeletons, with the rest pose as their default take.

    /// Makes a node for each bone and answers the root's. With limits, they can do no more than the bones.
    KOzaNode* ASFToOZA(KOzaSdkManager& manager, bool limits);
    /// What the reference node of the skeleton is called.
    KString GetReferenceName() const;

    /// Gives the curves of the bones, by their indexes, to nodes in a new take: to those that an import of
    /// this skeleton made, while they are in the scene, or else to those that have the right names. What is
    /// missing is made, in the way that the options ask for.
    void MergeASFToOZA(KOzaScene& scene, const KString& takeName, const KStreamOptionsMotion& options,
                       Curves& curves);

    /// Fills an empty skeleton with the joints of a figure, sampled in its default take.
    void OZAToASF(const KOzaFigureSampler& figure, bool withTranslation);

    KString mName;
    /// How many units of the file an inch has.
    double mLengthUnit = 1.0;
    /// What turns the file's lengths into centimetres.
    double GetLengthFactor() const { return mLengthUnit > 0.0 ? 2.54 / mLengthUnit : 1.0; }
    /// What turns the file's angles into degrees.
    double mAngleFactor = 1.0;

private:
    bool SortNodes();
    KOzaNode* GetReference(KOzaScene& scene) const;
    /// A new node, or one of those below oldRoot, for each bone in the order of the list.
    KSdkVector<KOzaNode*> GetNodes(KOzaSdkManager& manager, KOzaNode* oldRoot, bool limits);
    void AddNewNodes(KOzaScene& scene, const KOzaReference<KOzaNode>& holder,
                     const KSdkVector<KOzaReference<KOzaNode>>& nodes);
    void AddJoints(const KOzaFigureSampler& figure, int index, const KSdkVector<int>& children,
                   bool withTranslation, KSdkVector<KOzaAsfNode*>& bones);

    KSdkVector<std::unique_ptr<KOzaAsfNode>> mNodes;
    KOzaReference<KOzaNode> mImportedRoot;
};

} // namespace ozaplugins_200602
