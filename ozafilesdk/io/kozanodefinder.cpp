/*
 * Walks a hierarchy and lists the nodes that CheckNode picks. One finder tests the scaling of the
 * default and the current take, first by the curves' own values and then by samples over time. The
 * other compares names with those met before and with those of another scene; its arrays may be
 * changed by callers, so Update brings the name index in line before names are looked up. Results
 * pile up over several calls of Apply until Reset.
 */
#include "ozafilesdk/io/kozanodefinder.h"

#include "kfcurve/kfcurvedistances.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

const KArrayTemplate<KOzaNode*>& KOzaNodeFinder::Apply(KOzaNode& root) {
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();) {
        if (CheckNode(*node))
            mResult.Add(node);
    }
    return mResult;
}

// Bad scale.

/// The scaling of a node in one take. What the take lacks is left out.
struct KOzaNodeFinderBadScale::ScaleCurves {
    // The curves are packed without gaps: if only X and Z have one, they are Curves[0] and
    // Curves[1], and Count is 2. An index is therefore no axis.
    explicit ScaleCurves(const KOzaTakeNode& takeNode) {
        const KFCurveNode* scale = takeNode.FindTransformChannel("S");
        for (const char* axis : {"X", "Y", "Z"}) {
            const KFCurveNode* channel = scale ? scale->Get(scale->Find(axis)) : nullptr;
            if (const KFCurve* curve = channel ? channel->FCurveGet() : nullptr)
                Curves[Count++] = curve;
        }
    }

    void GetValues(double* values) const {
        for (int i = 0; i < Count; ++i)
            values[i] = Curves[i]->GetValue();
    }
    void Evaluate(KTime time, double* values) {
        for (int i = 0; i < Count; ++i)
            values[i] = Curves[i]->Evaluate(time, &LastKeys[i]);
    }

    const KFCurve* Curves[3];
    int LastKeys[3] = {};
    int Count = 0;
};

void KOzaNodeFinderBadScale::Reset() {
    for (Finding* finding : {&mBoneScale, &mNegativeScale, &mNonUniformScale}) {
        finding->Static.Clear();
        finding->Animated.Clear();
    }
    KOzaNodeFinder::Reset();
}

bool KOzaNodeFinderBadScale::CheckNode(KOzaNode& node) {
    const KOzaTakeNode* defaultTake = node.GetDefaultTakeNode();
    const KOzaTakeNode* currentTake = node.GetCurrentTakeNode();
    bool isFound = defaultTake && CheckTakeNode(node, *defaultTake, &Finding::Static);
    // One take in both roles is tested once, so it fills the static list alone. A finding in the
    // default take doesn't keep the current one from being tested.
    if (currentTake && currentTake != defaultTake)
        isFound |= CheckTakeNode(node, *currentTake, &Finding::Animated);
    return isFound;
}

// The member pointer says which list of the finding gets the node, Static or Animated.
bool KOzaNodeFinderBadScale::CheckTakeNode(KOzaNode& node, const KOzaTakeNode& takeNode,
                                           KArrayTemplate<KOzaNode*> Finding::*list) {
    const bool isBone = node.GetSkeleton() != nullptr;
    Finding* finding;
    // Resting values don't change over time, so one look at the three of them is enough.
    if (const KOzaRestCurves* rest = takeNode.GetRestCurves()) {
        double values[3];
        std::copy_n(rest->Scaling.Values, 3, values);
        finding = CheckValues(values, 3, isBone);
    } else {
        ScaleCurves curves(takeNode);
        finding = CheckCurves(curves, isBone);
    }
    // Without children, only a negative scale counts.
    if (!finding || (finding != &mNegativeScale && node.GetChildCount() == 0))
        return false;
    (finding->*list).Add(&node);
    return true;
}

KOzaNodeFinderBadScale::Finding* KOzaNodeFinderBadScale::CheckCurves(ScaleCurves& curves, bool isBone) {
    double values[3] = {};
    curves.GetValues(values);
    // A finding in the curves' own values ends the test here, and nothing is sampled.
    if (Finding* finding = CheckValues(values, curves.Count, isBone))
        return finding;

    // Over time, a negative scale counts most, then one that is not uniform.
    bool isBoneScale = false, isNonUniformScale = false;
    // Notes the weaker findings on the way and answers true for a negative scale alone, since
    // nothing found later could outrank that one.
    const auto isNegativeAt = [&](KTime time) {
        curves.Evaluate(time, values);
        const Finding* finding = CheckValues(values, curves.Count, isBone);
        isBoneScale |= finding == &mBoneScale;
        isNonUniformScale |= finding == &mNonUniformScale;
        return finding == &mNegativeScale;
    };

    // Begins with an empty range, which the first and last key of each curve widen. Curves without
    // keys have no part in it.
    KTime start = kPlusInfinity, stop = kMinusInfinity;
    for (int i = 0; i < curves.Count; ++i) {
        if (const int keyCount = curves.Curves[i]->KeyGetCount()) {
            start = std::min(start, curves.Curves[i]->KeyGetTime(0));
            stop = std::max(stop, curves.Curves[i]->KeyGetTime(keyCount - 1));
        }
    }
    const KTime period(KTime::kTicksPerSecond / 24);
    const int sampleCount = GetSampleCount(start, stop, period);
    for (int i = 0; i < sampleCount; ++i) {
        // Samples lie 1/24 of a second apart from the first key on: number 12 is half a second
        // behind it. All curves are evaluated at the same time, so that their values can be
        // compared.
        if (isNegativeAt(start + period * i))
            return &mNegativeScale;
    }

    // Only damaged files have keys so far apart.
    for (int i = 0; sampleCount == 0 && i < curves.Count; ++i) {
        for (int key = 0; key < curves.Curves[i]->KeyGetCount(); ++key) {
            if (isNegativeAt(curves.Curves[i]->KeyGetTime(key)))
                return &mNegativeScale;
        }
    }
    return isNonUniformScale ? &mNonUniformScale : isBoneScale ? &mBoneScale : nullptr;
}

// Goes axis by axis and answers the first finding. 2, 2, 2 on a bone is a bone scale at the first
// axis; 2, 3, 3 on another node is not uniform at the second. A test that is switched off leaves
// the value to the tests after it.
KOzaNodeFinderBadScale::Finding* KOzaNodeFinderBadScale::CheckValues(const double* values, int count,
                                                                     bool isBone) {
    const auto differs = [&](double a, double b) { return a < b - mEpsilon || a > b + mEpsilon; };
    for (int i = 0; i < count; ++i) {
        if (isBone && mBoneScale.IsChecked && differs(values[i], 1.0))
            return &mBoneScale;
        if (mNegativeScale.IsChecked && values[i] < 0.0)
            return &mNegativeScale;
        // The first value is compared with itself, so a lone curve is never found here.
        if (mNonUniformScale.IsChecked && differs(values[i], values[0]))
            return &mNonUniformScale;
    }
    return nullptr;
}

// Duplicate names.

template <typename T> void KOzaNodeFinderDuplicateName::FoundObjects<T>::Update() {
    // Until the array is handed out, only Add and Reset change it, and they keep the names up to
    // date themselves.
    if (!mIsHandedOut)
        return;
    // If the known part is unchanged, only what follows is registered: A, B grown to A, B, C adds
    // C. If it has become A, C, everything is registered anew. The counts are compared first,
    // since std::equal would read past the end of a shorter array.
    if (mRegistered.GetCount() > mObjects.GetCount() ||
        !std::equal(mRegistered.begin(), mRegistered.end(), mObjects.begin()))
        Forget();
    for (int i = mRegistered.GetCount(); i < mObjects.GetCount(); ++i)
        Register(mObjects[i]);
}

template <typename T> void KOzaNodeFinderDuplicateName::FoundObjects<T>::Register(T* object) {
    // Null and repeated entries are noted here as well, though the names don't get them: Update
    // compares this list with the array entry by entry.
    mRegistered.Add(object);
    if (!object || Contains(object))
        return;
    mNames->Add(*object);
    mKnown.Set(object);
}

template <typename T> void KOzaNodeFinderDuplicateName::FoundObjects<T>::Forget() {
    mRegistered.Clear();
    mNames.emplace();
    mKnown.Clear();
}

template <typename T> void KOzaNodeFinderDuplicateName::FoundObjects<T>::Add(T* object) {
    mObjects.Add(object);
    Register(object);
}

// mIsHandedOut stays set, because a caller may still hold the reference to the array.
template <typename T> void KOzaNodeFinderDuplicateName::FoundObjects<T>::Reset() {
    mObjects.Clear();
    Duplicates.Clear();
    Forget();
}

void KOzaNodeFinderDuplicateName::Reset() {
    mNodes.Reset();
    mMaterials.Reset();
    mTextures.Reset();
    mVideos.Reset();
    mGenericNodes.Reset();
    KOzaNodeFinder::Reset();
}

const KArrayTemplate<KOzaNode*>& KOzaNodeFinderDuplicateName::Apply(KOzaNode& root) {
    mNodes.Update();
    mMaterials.Update();
    mTextures.Update();
    mVideos.Update();
    mSceneNodes.Clear();
    mSceneNodes.SetCaseSensitive(true);
    // Collects the other scene's names once, so that CheckNode needs one lookup per node instead
    // of a pass over that scene. Its root is left out: a node that shares the root's name is no
    // repetition for that.
    for (int i = 0; mEntity && mStates[eNodes] && i < mEntity->GetNodeCount(); ++i) {
        const KOzaNode* node = mEntity->GetNode(i);
        if (node != mEntity->GetRootNode())
            mSceneNodes.Add(node->GetName(), 1);
    }
    return KOzaNodeFinder::Apply(root);
}

template <typename T>
void KOzaNodeFinderDuplicateName::Check(EKind kind, FoundObjects<T>& found, T* object, bool isInScene,
                                        bool& isDuplicate) {
    // A kind that isn't compared is listed at each use, so an object used twice stands there
    // twice.
    if (!mStates[kind]) {
        found.Add(object);
        return;
    }
    // The lookup must come before the object is added, or it would find itself. An object used
    // again does find itself, and so becomes a duplicate without being listed a second time.
    if (isInScene || (!isDuplicate && found.Find(object->GetName()))) {
        found.Duplicates.Add(object);
        isDuplicate = true;
    }
    if (!found.Contains(object))
        found.Add(object);
}

template <typename Element, typename T, typename GetObject, typename FindInScene>
bool KOzaNodeFinderDuplicateName::CheckLayers(const KOzaGeometry& geometry, EKind kind,
                                              FoundObjects<T>& found, GetObject getObject,
                                              FindInScene findInScene) {
    bool isDuplicate = false;
    for (int layer = 0; layer < geometry.GetLayerCount(); ++layer) {
        const Element* element = geometry.GetLayer(layer)->template Get<Element>();
        if (!element || element->mReferenceMode == KOzaLayerElement::eIndex)
            continue;
        for (int i = 0; i < element->mDirectArray.GetCount(); ++i) {
            auto* item = element->mDirectArray[i];
            // A texture may have no clip, and then there is nothing to check. The test of mEntity
            // has to stay in front, as findInScene uses it without asking.
            if (T* object = item ? getObject(item) : nullptr)
                Check(kind, found, object, mEntity && findInScene(object->GetName()), isDuplicate);
        }
    }
    return isDuplicate;
}

bool KOzaNodeFinderDuplicateName::CheckNode(KOzaNode& node) {
    bool isDuplicate = false;
    Check(eNodes, mNodes, &node, mSceneNodes.Get(node.GetName()) != 0, isDuplicate);

    if (const KOzaGeometry* geometry = node.GetGeometry()) {
        // Each kind is gone through even when a duplicate is known already, since the arrays must
        // list everything. The texture layers are read twice, for the textures and for their
        // clips.
        isDuplicate |= CheckLayers<KOzaLayerElementMaterial>(
            *geometry, eMaterials, mMaterials, [](KOzaMaterial* material) { return material; },
            [this](const char* name) { return mEntity->GetMaterial(name); });
        isDuplicate |= CheckLayers<KOzaLayerElementTexture>(
            *geometry, eTextures, mTextures, [](KOzaTexture* texture) { return texture; },
            [this](const char* name) { return mEntity->GetTexture(name); });
        isDuplicate |= CheckLayers<KOzaLayerElementTexture>(
            *geometry, eVideos, mVideos, [](KOzaTexture* texture) { return KOzaVideo::FindClipOf(*texture); },
            [this](const char* name) { return mEntity->GetVideo(name); });
    }
    return isDuplicate;
}

bool KOzaNodeFinderDuplicateName::CheckGenericNodeName(const char* name) {
    if (!name || !mStates[eGenericNodes])
        return false;
    // The caller may have added nodes since the last call, so the names are brought up to date
    // each time.
    mGenericNodes.Update();
    KOzaGenericNode* node = mEntity ? mEntity->GetGenericNode(name) : nullptr;
    if (!node)
        node = mGenericNodes.Find(name);
    // What is listed is the node that had the name first, with the other scene's before one from
    // the array. Ask before adding a node of one's own, or its name is found in the array.
    if (node)
        mGenericNodes.Duplicates.Add(node);
    return node != nullptr;
}

} // namespace ozaplugins_200602
