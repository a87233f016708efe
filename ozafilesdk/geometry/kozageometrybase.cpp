/*
 * Stores the control points and keeps the layer elements that go with them in order. Renumbering
 * is driven by a list in which entry i names the old point that becomes point i, so one list can
 * drop, repeat, reorder or add points. The same list is applied to the points and to each element
 * mapped by control point. Normals live in layer 0 and have to be created before SetControlPointAt
 * has any effect.
 */
#include "ozafilesdk/geometry/kozageometrybase.h"

#include <algorithm>
#include <limits>

namespace ozaplugins_200602 {

namespace {

/// Whether items can be picked one after the other without a copy of all: whatever is read later is still
/// there. Points that are added behind the others, or just taken out, are of that kind.
bool CanPickInPlace(const KArrayTemplate<int>& sources) {
    // An earlier source is harmless if its slot kept its own item. 0, 1, 2, 1 passes, as slot 1
    // still holds item 1; 1, 0 fails, as slot 0 has been overwritten when item 0 is wanted.
    for (int i = 0; i < sources.GetCount(); ++i) {
        const int source = sources[i];
        if (source >= 0 && source < i && sources[source] != source)
            return false;
    }
    return true;
}

/// Puts copies of the items with these numbers in place of the items. What is missing becomes zero.
template <typename T> void PickItems(KArrayTemplate<T>& items, const KArrayTemplate<int>& sources) {
    KArrayTemplate<T> copy;
    const bool isInPlace = CanPickInPlace(sources);
    if (!isInPlace)
        copy = items;
    const int oldCount = items.GetCount();
    const int newCount = sources.GetCount();
    // Grows before picking but shrinks after it: for 0, 2, 3 out of four items, item 3 must still
    // be there when slot 2 is filled.
    if (newCount > oldCount)
        items.Resize(newCount);
    const KArrayTemplate<T>& old = isInPlace ? items : copy;
    // Slots gained by growing are not old items, so with three items a source of 3 is read as -1,
    // like any missing one.
    for (int i = 0; i < std::min(newCount, items.GetCount()); ++i)
        items[i] = old[sources[i] < oldCount ? sources[i] : -1];
    items.Resize(newCount);
}

void PickItems(KOzaMediaArrayBase& items, const KArrayTemplate<int>& sources) {
    // The objects are noted first, because Clear empties the array they are read from.
    KArrayTemplate<KOzaObject*> picked;
    for (int source : sources)
        picked.Add(items.GetObject(source));
    items.Clear();
    for (KOzaObject* object : picked)
        items.AddObject(object);
}

} // namespace

void KOzaGeometryBase::InitControlPoints(int count) {
    mControlPoints.Clear();
    if (count > 0)
        mControlPoints.Resize(count);
}

void KOzaGeometryBase::InitNormals(int count) {
    auto& normals = GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
    // With 8 control points, a count of 0 or 8 gives 8 normals by control point, and 24 gives 24
    // by polygon vertex. The control points therefore have to be set up first.
    const bool isByControlPoint = count < 1 || count == GetControlPointsCount();
    normals.mMappingMode =
        isByControlPoint ? KOzaLayerElement::eByControlPoint : KOzaLayerElement::eByPolygonVertex;
    normals.mReferenceMode = KOzaLayerElement::eDirect;
    normals.mDirectArray.Clear();
    normals.mDirectArray.Resize(isByControlPoint ? GetControlPointsCount() : count);
}

KOzaVector4* KOzaGeometryBase::GetNormals() const {
    const auto* normals = FindElement<KOzaLayerElementNormal>(0);
    return normals ? normals->mDirectArray.GetArray() : nullptr;
}

int KOzaGeometryBase::GetNormalsCount() const {
    const auto* normals = FindElement<KOzaLayerElementNormal>(0);
    return normals ? normals->mDirectArray.GetCount() : 0;
}

void KOzaGeometryBase::SetControlPointAt(const KOzaVector4& point, const KOzaVector4& normal, int index) {
    auto* normals = FindElement<KOzaLayerElementNormal>(0);
    // Without normals the point is not set either. The largest int is refused because index + 1
    // would overflow.
    if (!normals || index < 0 || index == std::numeric_limits<int>::max())
        return;
    for (KArrayTemplate<KOzaVector4>* array : {&mControlPoints, &normals->mDirectArray}) {
        if (index >= array->GetCount())
            array->SetCount(index + 1);
    }
    mControlPoints.SetAt(index, point);
    normals->mDirectArray.SetAt(index, normal);
}

void KOzaGeometryBase::RenumberControlPoints(const KArrayTemplate<int>& sources) {
    PickItems(mControlPoints, sources);
    for (int i = 0; i < GetLayerCount(); ++i) {
        GetLayer(i)->VisitElements([&](auto& element) {
            // Values by polygon vertex and the like do not depend on point numbers.
            if (element.mMappingMode != KOzaLayerElement::eByControlPoint)
                return;
            if (element.mReferenceMode == KOzaLayerElement::eDirect)
                PickItems(element.mDirectArray, sources);
            else
                PickItems(element.mIndexArray, sources);
        });
    }
}

void KOzaGeometryBase::Copy(const KOzaGeometryBase& source) {
    // The layers are copied with this geometry's own manager, not the source's.
    KOzaLayerContainer::Copy(source, GetSdkManager());
    mControlPoints = source.mControlPoints;
}

} // namespace ozaplugins_200602
