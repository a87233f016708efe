/*
 * Spreads take operations over the animated objects of the scene, as each of them keeps takes of
 * its own. ChangeTakes runs an operation on the list from GetAnimatedObjects and sets one error if
 * any object failed; the queries read a list without deformers. Take infos sit in mTakeInfos, and
 * in mTakeInfosByName for quick lookup. That map goes stale when a caller renames an info, so the
 * const GetTakeInfo checks what it finds there and may search the array instead.
 */
#include "kbaselib/ksets.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

/// Deformers come last: they only exist while files are read or written, and name no takes.
KArrayTemplate<KOzaTakeNodeContainer*> KOzaScene::GetAnimatedObjects(bool withDeformers) const {
    KArrayTemplate<KOzaTakeNodeContainer*> objects;
    const auto add = [&](KOzaTakeNodeContainer* object) {
        if (object)
            objects.Add(object);
    };
    add(mCameraSwitcher);
    for (int i = 0; i < mEntity->GetNodeCount(); ++i)
        add(mEntity->GetNode(i));
    for (int i = 0; i < mEntity->GetTextureCount(); ++i)
        add(mEntity->GetTexture(i));
    for (int i = 0; i < mEntity->GetMaterialCount(); ++i)
        add(mEntity->GetMaterial(i));
    for (int i = 0; i < mEntity->GetGenericNodeCount(); ++i)
        add(mEntity->GetGenericNode(i));
    for (int i = 0; i < mEntity->GetConstraintCount(); ++i)
        add(mEntity->GetConstraint(i));
    for (int i = 0; withDeformers && i < mEntity->GetDeformerCount(); ++i)
        add(mEntity->GetDeformer(i));
    return objects;
}

/// Calls the operation for everything that has takes; false and an error when one of the calls was.
template <typename Operation>
bool KOzaScene::ChangeTakes(const char* name, const char* message, Operation operation) {
    // The name may be that of a take that is removed on the way.
    const KString take = name;
    bool succeeded = true;
    // With &= the operation still runs after a failure: if two of ten objects cannot follow, the
    // other eight are changed.
    for (KOzaTakeNodeContainer* object : GetAnimatedObjects(true))
        succeeded &= operation(*object, take);
    if (!succeeded)
        mError.SetLastError(0, message + take);
    return succeeded;
}

bool KOzaScene::CreateTake(const char* name) {
    const KSdkReserve reserve;
    return ChangeTakes(name, "At least one node, texture or material already has a take called ",
                       [](KOzaTakeNodeContainer& object, const char* take) {
                           // Once memory is low the remaining objects get no take, but takes
                           // created before that stay.
                           return !OzaSdkIsMemoryLow() && object.CreateTakeNode(take) != nullptr;
                       });
}

bool KOzaScene::RemoveTake(const char* name) {
    const KString take = name;
    const bool isRemoved = ChangeTakes(
        take, "Not all nodes, textures and materials have a take called ",
        [](KOzaTakeNodeContainer& object, const char* name) { return object.RemoveTakeNode(name); });
    // An object that did not give up the take keeps it alive, and then its info must stay as well.
    if (!FindTakeName(take))
        RemoveTakeInfo(take);
    return isRemoved;
}

bool KOzaScene::SetCurrentTake(const char* name) {
    // Kept even if no object has the take. The stored copy is used from here on, as name may point
    // into the string that is replaced.
    mCurrentTakeName = name;
    return ChangeTakes(
        mCurrentTakeName, "Not all nodes have a take node called ",
        [](KOzaTakeNodeContainer& object, const char* take) { return object.SetCurrentTakeNode(take); });
}

void KOzaScene::FillTakeNameArray(KArrayTemplate<KString*>& names) {
    DeleteAndClear(names);
    KCharPtrSet known;
    known.SetCaseSensitive(true);
    for (const KOzaTakeNodeContainer* object : GetAnimatedObjects(false)) {
        for (int i = 0; i < object->GetTakeNodeCount(); ++i) {
            const char* name = object->GetTakeNodeName(i);
            // Get answers 0 for a name that is not there, hence the value 1 in Add. Objects with
            // Default and Walk, then Default and Run, give Default, Walk, Run.
            if (!known.Get(name)) {
                known.Add(name, 1);
                names.Add(new KString(name));
            }
        }
    }
}

bool KOzaScene::FindTakeName(const KString& name) {
    const KArrayTemplate<KOzaTakeNodeContainer*> objects = GetAnimatedObjects(false);
    return std::any_of(objects.begin(), objects.end(), [&](const KOzaTakeNodeContainer* object) {
        return object->FindTakeNode(name) != nullptr;
    });
}

bool KOzaScene::IsAnimatedInDefaultTakeOnly() const {
    bool hasKeys = false;
    for (const KOzaTakeNodeContainer* object : GetAnimatedObjects(false)) {
        const KOzaTakeNode* take = object->FindTakeNode("Default");
        // A second take decides the answer even when it has no keys, so the loop goes on after the
        // first keys are found.
        if (!take || object->GetTakeNodeCount() > 1)
            return false;
        KTime start, stop;
        hasKeys = hasKeys || take->GetAnimationInterval(start, stop);
    }
    return hasKeys;
}

// Take infos.

bool KOzaScene::SetTakeInfo(const KOzaTakeInfo& info) {
    if (!FindTakeName(info.mName))
        return false;
    // The const overload leaves mHasGivenTakeInfo alone, as this pointer is not handed to a
    // caller.
    auto* kept = const_cast<KOzaTakeInfo*>(std::as_const(*this).GetTakeInfo(info.mName));
    if (!kept) {
        kept = new KOzaTakeInfo;
        mTakeInfos.Add(kept);
        mTakeInfosByName.Add(info.mName, kept);
    }
    *kept = info;
    return true;
}

void KOzaScene::RemoveTakeInfo(const KString& name) {
    auto* info = const_cast<KOzaTakeInfo*>(std::as_const(*this).GetTakeInfo(name));
    if (!info)
        return;
    mTakeInfos.RemoveIt(info);
    // An info added as Walk and renamed to Run is still mapped under Walk. Removing Run would
    // leave a pointer to the deleted info there, so the map is built anew.
    if (mTakeInfosByName.Find(name) == info) {
        mTakeInfosByName.Remove(name);
    } else {
        // It has been renamed and is listed somewhere else.
        mTakeInfosByName.Clear();
        for (KOzaTakeInfo* other : mTakeInfos)
            mTakeInfosByName.Add(other->mName, other);
    }
    delete info;
}

KOzaTakeInfo* KOzaScene::GetTakeInfo(const KString& name) {
    const KOzaTakeInfo* info = std::as_const(*this).GetTakeInfo(name);
    mHasGivenTakeInfo |= info != nullptr;
    return const_cast<KOzaTakeInfo*>(info);
}

const KOzaTakeInfo* KOzaScene::GetTakeInfo(const KString& name) const {
    const KOzaTakeInfo* known = mTakeInfosByName.Find(name);
    // A hit counts only if the info still has that name, and a miss only if no info was given out
    // for changing. After a rename from Walk to Run both names fail this test, and the search
    // finds the info for Run but nothing for Walk.
    if (known ? known->mName == name : !mHasGivenTakeInfo)
        return known;
    const auto* found = std::find_if(mTakeInfos.begin(), mTakeInfos.end(),
                                     [&](const KOzaTakeInfo* info) { return info->mName == name; });
    return found == mTakeInfos.end() ? nullptr : *found;
}

} // namespace ozaplugins_200602
