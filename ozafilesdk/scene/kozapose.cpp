#include "ozafilesdk/scene/kozapose.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
#include <limits>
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

/// The part of a node's name that poses compare.
const char* SkipPrefix(const char* name) {
    const char* separator = name ? std::strstr(name, "::") : nullptr;
    return separator ? separator + 2 : name ? name : "";
}

} // namespace

/// The entries of all poses of a manager, by their names and by their nodes. A scene may have a thousand
/// poses of one skeleton, and each new entry is compared with what all of them have of its node.
class KOzaPoseIndex : public KOzaManaged, private IKOzaReferrer {
public:
    int GetNextPoseNumber() { return mNextPoseNumber++; }

    void Add(KOzaPoseInfo& entry) {
        Insert(entry, nullptr);
        if (entry.Node) {
            Insert(entry, entry.Node);
            entry.Node->AddReferrer(this);
        }
    }
    void Remove(KOzaPoseInfo& entry) {
        Erase(entry, nullptr);
        if (entry.Node && Erase(entry, entry.Node))
            entry.Node->RemoveReferrer(this);
    }

    void Rename(KOzaPoseInfo& entry, const char* name) {
        // The places move along, which needs no memory.
        auto place = mPlaces.extract(GetPlace(entry, nullptr));
        auto matrixPlace = mPlaces.extract(GetMatrixPlace(entry, nullptr));
        entry.Name = name;
        for (auto* moved : {&place, &matrixPlace}) {
            if (moved->empty())
                continue;
            moved->value().Name = SkipPrefix(entry.Name);
            mPlaces.insert(std::move(*moved));
        }
    }

    /// The first entry of a pose with that node, or for a null node, with that name.
    KOzaPoseInfo* Find(const KOzaPose& pose, const char* nodeName, const KOzaNode* node) const {
        const Place place{node, SkipPrefix(nodeName), nullptr, pose.mNumber, 0, nullptr};
        const auto found = mPlaces.lower_bound(place);
        return found != mPlaces.end() && found->IsSameList(place) && found->PoseNumber == pose.mNumber
                   ? found->Entry
                   : nullptr;
    }

    /// Calls the function for the first such entry of each pose, in the order of the poses.
    template <typename Function>
    void ForAllPoses(const char* nodeName, const KOzaNode* node, Function function) const {
        Place place{node, SkipPrefix(nodeName), nullptr, 0, 0, nullptr};
        for (auto found = mPlaces.lower_bound(place); found != mPlaces.end() && found->IsSameList(place);
             found = mPlaces.lower_bound(place)) {
            function(*found->Entry);
            place.PoseNumber = found->PoseNumber + 1;
        }
    }

    /// Whether another bind pose in a scene has such an entry with another matrix. Of those that share a
    /// matrix, one is asked.
    bool IsBoundOtherwise(const KOzaPose& pose, const char* nodeName, const KOzaNode* node,
                          const KOzaMatrix& matrix) const {
        Place last{node, SkipPrefix(nodeName), nullptr, kLastNumber, kLastNumber, nullptr};
        auto found = mPlaces.upper_bound(last);
        while (found != mPlaces.end() && found->CompareNode(last) == 0) {
            const KOzaPose& other = *found->Entry->mPose;
            if (&other == &pose || other.mSceneCount == 0) {
                ++found;
                continue;
            }
            if (!(*found->Matrix == matrix))
                return true;
            last.Matrix = found->Matrix;
            found = mPlaces.upper_bound(last);
        }
        return false;
    }

private:
    static constexpr int kLastNumber = std::numeric_limits<int>::max();

    /// Each entry has one place by its name, where Node is null, and if it has a node, one by that. Those of
    /// bind poses have the same places again behind the others, in the order of their matrices.
    struct Place {
        const KOzaNode* Node;
        const char* Name;
        const KOzaMatrix* Matrix;
        int PoseNumber;
        int Number;
        KOzaPoseInfo* Entry;

        int CompareNode(const Place& other) const {
            if (Node != other.Node)
                return std::less<>()(Node, other.Node) ? -1 : 1;
            return Node ? 0 : std::strcmp(Name, other.Name);
        }
        /// Any order will do in which equal ones meet.
        int CompareMatrix(const Place& other) const {
            if (!Matrix || !other.Matrix)
                return (Matrix != nullptr) - (other.Matrix != nullptr);
            return std::memcmp(Matrix, other.Matrix, sizeof(KOzaMatrix));
        }
        bool IsSameList(const Place& other) const {
            return CompareNode(other) == 0 && CompareMatrix(other) == 0;
        }
        bool operator<(const Place& other) const {
            if (const int order = CompareNode(other))
                return order < 0;
            if (const int order = CompareMatrix(other))
                return order < 0;
            return std::tie(PoseNumber, Number) < std::tie(other.PoseNumber, other.Number);
        }
    };

    static Place GetPlace(KOzaPoseInfo& entry, const KOzaNode* node) {
        return {node,  node ? "" : SkipPrefix(entry.Name), nullptr, entry.mPose->mNumber, entry.mNumber,
                &entry};
    }
    static Place GetMatrixPlace(KOzaPoseInfo& entry, const KOzaNode* node) {
        Place place = GetPlace(entry, node);
        place.Matrix = &entry.Matrix;
        return place;
    }

    void Insert(KOzaPoseInfo& entry, const KOzaNode* node) {
        if (entry.mPose->IsBindPose())
            mPlaces.insert(GetMatrixPlace(entry, node));
        mPlaces.insert(GetPlace(entry, node));
    }
    /// Whether it was there as a whole.
    bool Erase(KOzaPoseInfo& entry, const KOzaNode* node) {
        mPlaces.erase(GetMatrixPlace(entry, node));
        return mPlaces.erase(GetPlace(entry, node)) > 0;
    }

    /// The names of the node remain.
    void ObjectDestroyed(KOzaManaged& object) override {
        const Place place{static_cast<KOzaNode*>(&object), "", nullptr, 0, 0, nullptr};
        auto found = mPlaces.lower_bound(place);
        while (found != mPlaces.end() && found->CompareNode(place) == 0) {
            found->Entry->Node = nullptr;
            found = mPlaces.erase(found);
        }
    }

    std::set<Place, std::less<Place>, KSdkAllocator<Place>> mPlaces;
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
    const bool isRefused = mIsBindPose && mIndex.IsBoundOtherwise(*this, nodeName, node, matrix);
    const KOzaPoseInfo* known = mIndex.Find(*this, nodeName, node);
    if (isRefused || (known && !(known->Matrix == matrix)))
        return -1;
    if (known)
        return mEntries.GetIndex(known);

    auto* entry = new KOzaPoseInfo(nodeName, matrix, local, node, *this, mNextNumber++);
    const bool isIndexed = kWithoutMemory(false, [&] {
        mIndex.Add(*entry);
        return true;
    });
    if (isIndexed && mEntries.Add(entry))
        return GetCount() - 1;
    Delete(entry);
    return -1;
}

void KOzaPose::Remove(int index) {
    if (KOzaPoseInfo* entry = mEntries.GetAt(index))
        Delete(entry);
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

bool KOzaPose::GetRestPoseContaining(KOzaSdkManager& manager, const char* nodeName,
                                     KArrayTemplate<KOzaPose*>& poses, KArrayTemplate<int>& indices) {
    return FindPoses(manager, nodeName, poses, indices,
                     [](const KOzaPose& pose) { return pose.IsRestPose(); });
}

} // namespace ozaplugins_200602
