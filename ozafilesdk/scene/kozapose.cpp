#include "ozafilesdk/scene/kozapose.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
#include <map>
#include <set>
#include <tuple>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaPoseProperties, KOzaAnimatedHandler)

KOzaPoseProperties::KOzaPoseProperties(KOzaPose& owner) : KOzaAnimatedHandler(owner) {}
KOzaPose* KOzaPoseProperties::GetKOzaPose() { return static_cast<KOzaPose*>(&mOwner); }

// What the manager does with poses.

KOzaPose* KOzaSdkManager::AllocateKOzaPose(const char* name, bool isBindPose) {
    return new KOzaPose(*this, name, isBindPose);
}
KOzaPose* KOzaSdkManager::CreateKOzaPose(const char* name, bool isBindPose) {
    return Keep(ePoses, AllocateKOzaPose(PrefixName("Pose::", name), isBindPose));
}
bool KOzaSdkManager::DestroyKOzaPose(KOzaPose* pose) { return Destroy(ePoses, pose); }
KOzaPose* KOzaSdkManager::FindKOzaPose(const char* name) { return FindKept<KOzaPose>(ePoses, name); }
KOzaPose* KOzaSdkManager::GetKOzaPose(int index) const { return GetKept<KOzaPose>(ePoses, index); }

namespace {

constexpr const char* kMessages[] = {"Error"};

} // namespace

/// The entries of all poses of a manager, by their names and by their nodes. A scene may have a thousand
/// poses of one skeleton, and each new entry is compared with what all of them have of its node.
class KOzaPoseIndex : public KOzaManaged, private IKOzaReferrer {
public:
    int GetNextPoseNumber() { return mNextPoseNumber++; }

    /// Throws when no memory is left; Remove then takes back what was done.
    void Add(KOzaPoseInfo& entry) {
        mPlaces.insert(GetPlace(entry, nullptr));
        if (entry.Node) {
            const auto place = mPlaces.insert(GetPlace(entry, entry.Node)).first;
            if (!entry.Node->AddReferrer(this)) {
                mPlaces.erase(place);
                throw std::bad_alloc();
            }
        }
        Cover(entry);
    }
    void Remove(KOzaPoseInfo& entry) {
        mPlaces.erase(GetPlace(entry, nullptr));
        if (entry.Node && mPlaces.erase(GetPlace(entry, entry.Node)) > 0)
            entry.Node->RemoveReferrer(this);
        Uncover(entry);
    }

    void Rename(KOzaPoseInfo& entry, const char* name) {
        // The place moves along, which needs no memory.
        auto place = mPlaces.extract(GetPlace(entry, nullptr));
        Uncover(entry);
        entry.Name = name;
        place.value().Name = kSkipNamePrefix(entry.Name);
        mPlaces.insert(std::move(place));
        Cover(entry);
    }

    /// The first entry of a pose with that node, or for a null node, with that name.
    KOzaPoseInfo* Find(const KOzaPose& pose, const char* nodeName, const KOzaNode* node) const {
        const Place place{node, kSkipNamePrefix(nodeName), pose.mNumber, 0, nullptr};
        const auto found = mPlaces.lower_bound(place);
        return found != mPlaces.end() && found->IsSameList(place) && found->PoseNumber == pose.mNumber
                   ? found->Entry
                   : nullptr;
    }

    /// Calls the function for the first such entry of each pose, in the order of the poses, while it answers
    /// true. Answers whether it always did.
    template <typename Function>
    bool ForAllPoses(const char* nodeName, const KOzaNode* node, Function function) const {
        Place place{node, kSkipNamePrefix(nodeName), 0, 0, nullptr};
        for (auto found = mPlaces.lower_bound(place); found != mPlaces.end() && found->IsSameList(place);
             found = mPlaces.lower_bound(place)) {
            if (!function(*found->Entry))
                return false;
            place.PoseNumber = found->PoseNumber + 1;
        }
        return true;
    }

    /// Whether a bind pose in a scene has another matrix for that node, or for a null node, that name.
    bool IsBoundOtherwise(const char* nodeName, const KOzaNode* node, const KOzaMatrix& matrix) {
        const auto known = mBounds.find(GetKey(nodeName, node));
        if (known != mBounds.end() && known->second.AreNear(matrix))
            return false;

        Bounds bounds;
        int poseCount = 0;
        const bool isEqual = ForAllPoses(nodeName, node, [&](const KOzaPoseInfo& entry) {
            ++poseCount;
            if (!entry.mPose->IsBinding())
                return true;
            bounds.Add(entry.Matrix);
            return entry.Matrix == matrix;
        });
        // A few are asked as quickly as the bounds.
        if (isEqual && poseCount > 8)
            mBounds.insert_or_assign(GetKey(nodeName, node), bounds);
        return !isEqual;
    }

    /// The entry has come, or its pose has become a binding one.
    void Cover(const KOzaPoseInfo& entry) {
        for (const KOzaNode* node : {entry.Node, static_cast<KOzaNode*>(nullptr)}) {
            const auto known = mBounds.empty() ? mBounds.end() : mBounds.find(GetKey(entry.Name, node));
            if (known == mBounds.end() || !entry.mPose->IsBinding() ||
                Find(*entry.mPose, entry.Name, node) != &entry)
                continue;
            if (known->second.AreNear(entry.Matrix))
                known->second.Add(entry.Matrix);
            else
                mBounds.erase(known);
        }
    }

    /// Matrices have changed.
    void ForgetBounds() { mBounds.clear(); }

private:
    /// Each entry has one place by its name, where Node is null, and if it has a node, one by that.
    struct Place {
        const KOzaNode* Node;
        const char* Name;
        int PoseNumber;
        int Number;
        KOzaPoseInfo* Entry;

        int CompareList(const Place& other) const {
            if (Node != other.Node)
                return std::less<>()(Node, other.Node) ? -1 : 1;
            return Node ? 0 : std::strcmp(Name, other.Name);
        }
        bool IsSameList(const Place& other) const { return CompareList(other) == 0; }
        bool operator<(const Place& other) const {
            const int order = CompareList(other);
            return order ? order < 0
                         : std::tie(PoseNumber, Number) < std::tie(other.PoseNumber, other.Number);
        }
    };

    /// Between these lie the matrices that binding poses have for a node or a name. They may differ in their
    /// last digits, all of them.
    struct Bounds {
        KOzaMatrix Lowest, Highest;
        bool IsEmpty = true;

        /// What is near both is near all that lies between them.
        bool AreNear(const KOzaMatrix& matrix) const {
            return IsEmpty || (Lowest == matrix && Highest == matrix);
        }
        void Add(const KOzaMatrix& matrix) {
            for (int i = 0; i < 16; ++i) {
                const double value = matrix.Get(i / 4, i % 4);
                if (IsEmpty || value < Lowest.Get(i / 4, i % 4))
                    Lowest.Set(i / 4, i % 4, value);
                if (IsEmpty || value > Highest.Get(i / 4, i % 4))
                    Highest.Set(i / 4, i % 4, value);
            }
            IsEmpty = false;
        }
    };
    using Key = std::pair<const KOzaNode*, KString>;

    static Place GetPlace(KOzaPoseInfo& entry, const KOzaNode* node) {
        return {node, node ? "" : kSkipNamePrefix(entry.Name), entry.mPose->mNumber, entry.mNumber, &entry};
    }
    static Key GetKey(const char* nodeName, const KOzaNode* node) {
        return {node, node ? "" : kSkipNamePrefix(nodeName)};
    }

    /// The entry has left its place. Bounds may be wider than they must, but not narrower: the next entry of
    /// its name may now count for its pose.
    void Uncover(const KOzaPoseInfo& entry) {
        for (const KOzaNode* node : {entry.Node, static_cast<KOzaNode*>(nullptr)}) {
            const auto isNone = [](const KOzaPoseInfo&) { return false; };
            if (!mBounds.empty() &&
                (Find(*entry.mPose, entry.Name, node) || ForAllPoses(entry.Name, node, isNone)))
                mBounds.erase(GetKey(entry.Name, node));
        }
    }

    /// A new node may get the name of the old one, but not its place in a pose.
    void ObjectDestroyed(KOzaManaged& object) override {
        const auto* node = static_cast<KOzaNode*>(&object);
        const Place place{node, "", 0, 0, nullptr};
        auto found = mPlaces.lower_bound(place);
        while (found != mPlaces.end() && found->IsSameList(place)) {
            KOzaPoseInfo* entry = found->Entry;
            entry->Node = nullptr;
            found = mPlaces.erase(found);
            entry->mPose->Delete(entry);
        }
        mBounds.erase(GetKey("", node));
    }

    std::set<Place, std::less<Place>, KSdkAllocator<Place>> mPlaces;
    /// Only for what many poses have.
    std::map<Key, Bounds, std::less<Key>, KSdkAllocator<std::pair<const Key, Bounds>>> mBounds;
    int mNextPoseNumber = 0;
};

// Life.

KOzaPose::KOzaPose(KOzaSdkManager& manager, const char* name, bool isBindPose)
    : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new KOzaPoseProperties(*this)),
      mIsBindPose(isBindPose), mIndex(GetIndex(manager)), mNumber(mIndex.GetNextPoseNumber()),
      mError(kMessages, std::size(kMessages)) {}

KOzaPose::~KOzaPose() {
    while (KOzaPoseInfo* entry = mEntries.GetLast())
        Delete(entry);
    mProperties->Destroy();
}

KOzaPoseIndex& KOzaPose::GetIndex(KOzaSdkManager& manager) {
    if (!manager.mPoseIndex)
        manager.mPoseIndex = new KOzaPoseIndex;
    return static_cast<KOzaPoseIndex&>(*manager.mPoseIndex);
}

void KOzaPose::SetSceneCount(int count) {
    const bool wasBinding = IsBinding();
    mSceneCount = count;
    if (wasBinding || !IsBinding())
        return;
    for (const KOzaPoseInfo* entry : mEntries)
        mIndex.Cover(*entry);
}

void KOzaPose::AddChannels(KOzaTakeNode* takeNode) {
    for (int i = 0; i < mProperties->GetPropertyCount(); ++i) {
        if (mProperties->GetProperty(i)->IsAnimatable())
            CreateChannelsForProperty(mProperties->GetProperty(i), takeNode);
    }
}

// Entries.

int KOzaPose::Find(const char* nodeName) const {
    return nodeName ? mEntries.GetIndex(mIndex.Find(*this, nodeName, nullptr)) : -1;
}

int KOzaPose::Add(const char* nodeName, KOzaNode* node, const KOzaMatrix& matrix, bool local) {
    const KOzaPoseInfo* known = mIndex.Find(*this, nodeName, node);
    const auto isRefused = [&] {
        return (known && !(known->Matrix == matrix)) ||
               (mIsBindPose && mIndex.IsBoundOtherwise(nodeName, node, matrix));
    };
    if (kWithoutMemory(true, isRefused))
        return -1;
    if (known)
        return mEntries.GetIndex(known);

    auto* entry = new KOzaPoseInfo(nodeName, matrix, local, node, *this, mNextNumber++);
    if (!entry)
        return -1;
    const bool isIndexed = kWithoutMemory(false, [&] {
        mIndex.Add(*entry);
        return true;
    });
    if (isIndexed && entry->Name.IsOK() && mEntries.Add(entry))
        return GetCount() - 1;
    Delete(entry);
    return -1;
}

void KOzaPose::Remove(int index) {
    if (KOzaPoseInfo* entry = mEntries.GetAt(index))
        Delete(entry);
}

void KOzaPose::TransformWorldMatrices(const KOzaMatrix& transform) {
    for (KOzaPoseInfo* entry : mEntries)
        if (!entry->IsLocal)
            entry->Matrix = transform * entry->Matrix;
    mIndex.ForgetBounds();
}

void KOzaPose::Delete(KOzaPoseInfo* entry) {
    mIndex.Remove(*entry);
    mEntries.Remove(entry);
    delete entry;
}

void KOzaPose::ReplaceNodeName(int index, const char* name) {
    KOzaPoseInfo* entry = mEntries.GetAt(index);
    if (entry && name && *name)
        mIndex.Rename(*entry, name);
}

const char* KOzaPose::GetNodeName(int index) const {
    const KOzaPoseInfo* entry = GetItem(index);
    return entry ? entry->Name.ToChars() : "";
}

KOzaNode* KOzaPose::GetNode(int index) const {
    const KOzaPoseInfo* entry = GetItem(index);
    return entry ? entry->Node : nullptr;
}

const KOzaMatrix& KOzaPose::GetMatrix(int index) const {
    static const KOzaMatrix identity;
    const KOzaPoseInfo* entry = GetItem(index);
    return entry ? entry->Matrix : identity;
}

bool KOzaPose::IsLocalMatrix(int index) const {
    const KOzaPoseInfo* entry = GetItem(index);
    return entry && entry->IsLocal;
}

// Searching all poses.

bool KOzaPose::FindPoses(KOzaSdkManager& manager, const char* nodeName, KArrayTemplate<KOzaPose*>& poses,
                         KArrayTemplate<int>& indices, bool (*isWanted)(const KOzaPose&)) {
    const int countBefore = poses.GetCount();
    GetIndex(manager).ForAllPoses(nodeName, nullptr, [&](const KOzaPoseInfo& entry) {
        KOzaPose& pose = *entry.mPose;
        if (pose.mSceneCount > 0 && isWanted(pose)) {
            poses.Add(&pose);
            indices.Add(pose.mEntries.GetIndex(&entry));
        }
        return true;
    });
    return poses.GetCount() > countBefore;
}

bool KOzaPose::GetPosesContaining(KOzaSdkManager& manager, const char* nodeName,
                                  KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices) {
    return FindPoses(manager, nodeName, poses, indices, [](const KOzaPose&) { return true; });
}

bool KOzaPose::GetBindPoseContaining(KOzaSdkManager& manager, const char* nodeName,
                                     KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices) {
    return FindPoses(manager, nodeName, poses, indices,
                     [](const KOzaPose& pose) { return pose.IsBindPose(); });
}

KArrayTemplate<KOzaPose*> KOzaPose::GetBindPosesOf(const KOzaNode& node) {
    KArrayTemplate<KOzaPose*> poses;
    const auto add = [&](const KOzaPoseInfo& entry) {
        if (entry.mPose->IsBinding() && (!entry.Node || entry.Node == &node))
            poses.Add(entry.mPose);
        return true;
    };
    const KOzaPoseIndex& index = GetIndex(node.GetSdkManager());
    index.ForAllPoses("", &node, add);
    for (const char* name : {node.GetInitialName(), node.GetName()})
        index.ForAllPoses(name, nullptr, add);
    return poses;
}

bool KOzaPose::GetRestPoseContaining(KOzaSdkManager& manager, const char* nodeName,
                                     KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices) {
    return FindPoses(manager, nodeName, poses, indices,
                     [](const KOzaPose& pose) { return pose.IsRestPose(); });
}

} // namespace ozaplugins_200602
