#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/kmatrix.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaPose;
class KOzaPoseIndex;

/// Has no properties of its own.
class KOzaPoseProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaPoseProperties, KOzaAnimatedHandler)
public:
    explicit KOzaPoseProperties(KOzaPose& owner);
    KOzaPose* GetKOzaPose();
};

/// One node of a pose.
struct KOzaPoseInfo {
    K_SDK_ALLOCATED

    KOzaPoseInfo(const char* name, const KOzaMatrix& matrix, bool isLocal, KOzaNode* node, KOzaPose& pose,
                 int number)
        : Name(name), Matrix(matrix), IsLocal(isLocal), Node(node), mPose(&pose), mNumber(number) {}

    KString Name;
    KOzaMatrix Matrix;
    bool IsLocal;
    /// Null when only the name is known. When the node goes, so does the entry.
    KOzaNode* Node;

private:
    friend class KOzaPose;
    friend class KOzaPoseIndex;

    KOzaPose* mPose;
    int mNumber; ///< in the order of adding
    KOzaPlace mPlace;
};

/// Where nodes stood at a certain moment: a bind pose when a skin was bound to them, a rest pose at any time.
/// The manager makes and destroys poses, and a scene lists them.
///
/// Nodes may be known by name alone. Names are the same whatever prefix they have ("Model::Arm" is "Arm").
class KOzaPose : public KOzaTakeNodeContainer {
public:
    KOzaPose(KOzaSdkManager& manager, const char* name, bool isBindPose);
    ~KOzaPose() override;
    KOzaPose& operator=(const KOzaPose&) = delete;
    void Destruct() override { mProperties->Destruct(); }

    bool IsBindPose() const { return mIsBindPose; }
    bool IsRestPose() const { return !mIsBindPose; }

    /// Adds a node, or a name with a null node, and answers its index. What the pose has already with the
    /// same matrix answers its index; with another one it is refused with -1.
    ///
    /// A node has one bind matrix: a bind pose also refuses what another bind pose in a scene of the manager
    /// has with another matrix.
    int Add(const char* nodeName, KOzaNode* node, const KOzaMatrix& matrix, bool local);
    void Remove(int index);
    /// The world itself moves: the matrices that are not local follow. Whoever moves one bind pose moves all.
    void TransformWorldMatrices(const KOzaMatrix& transform);

    /// The first entry of that name; -1 when there is none.
    int Find(const char* nodeName) const;

    // The entries, in the order of adding. Outside the list: null, "", false and the identity.

    int GetCount() const { return mEntries.GetCount(); }
    const KOzaPoseInfo* GetItem(int index) const { return mEntries.GetAt(index); }
    const char* GetNodeName(int index) const;
    KOzaNode* GetNode(int index) const;
    const KOzaMatrix& GetMatrix(int index) const;
    bool IsLocalMatrix(int index) const;
    /// Null and the empty name are ignored.
    void ReplaceNodeName(int index, const char* name);

    /// Appends all poses in the manager's scenes that contain a node of that name, in the order in which they
    /// were made, and where it stands in them. Answers whether there is one.
    static bool GetPosesContaining(KOzaSdkManager& manager, const char* nodeName,
                                   KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices);
    static bool GetBindPoseContaining(KOzaSdkManager& manager, const char* nodeName,
                                      KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices);
    static bool GetRestPoseContaining(KOzaSdkManager& manager, const char* nodeName,
                                      KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices);

    /// The bind poses in scenes that contain the node itself, whatever it is called now, or an entry without
    /// node of its first or its current name. A pose may come more than once.
    static KArrayTemplate<KOzaPose*> GetBindPosesOf(const KOzaNode& node);

    ENameSpace GetNameSpace() const override { return ePoseNameSpace; }
    KOzaPoseProperties* GetPropertyHandler() override { return mProperties; }
    KString GetTypeName() override { return mIsBindPose ? "BindPose" : "RestPose"; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    static int GetClassID() { return KOzaPoseProperties::ClassId; }

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    friend class KOzaPoseIndex;
    friend class KOzaScene;

    static KOzaPoseIndex& GetIndex(KOzaSdkManager& manager);
    static bool FindPoses(KOzaSdkManager& manager, const char* nodeName, KArrayTemplate<KOzaPose*>& poses,
                          KArrayTemplate<int>& indices, bool (*isWanted)(const KOzaPose&));
    void Delete(KOzaPoseInfo* entry);
    void SetSceneCount(int count);
    /// Whether other bind poses must agree with it.
    bool IsBinding() const { return mIsBindPose && mSceneCount > 0; }

    KOzaPoseProperties* mProperties;
    bool mIsBindPose;
    /// How often scenes list it.
    int mSceneCount = 0;
    KOzaOrderedList<KOzaPoseInfo, &KOzaPoseInfo::mPlace> mEntries;
    KOzaPoseIndex& mIndex;
    int mNumber; ///< in the order of creation
    int mNextNumber = 0;
    KError mError;
};

} // namespace ozaplugins_200602
