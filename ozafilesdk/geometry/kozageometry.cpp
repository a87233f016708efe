/*
 * Keeps the links and shapes of a geometry in step with its points and with the life of the
 * objects themselves. Adding a link registers the geometry as its referrer, and an object that is
 * destroyed elsewhere is taken off the lists by ObjectDestroyed. Shapes and their names lie in two
 * arrays under the same index, so both change together. The destructor and CopyLinks destroy the
 * links they take off, while RemoveLink and ClearLink leave them to the caller.
 */
#include "ozafilesdk/geometry/kozageometry.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "token/koza.h"

#include <algorithm>

namespace ozaplugins_200602 {

namespace {

constexpr const char* kMessages[] = {
    "Parameter out of range.", "Parameter is NULL.",     "Material not found.",
    "Material already added.", "Texture not found.",     "Texture already added.",
    "Shape already added.",    "Shape name is invalid.", "Shape name is already used.",
    "No shape curve found.",
};

} // namespace

// Life.

KOzaGeometry::KOzaGeometry(KOzaSdkManager& manager)
    : KOzaGeometryBase(manager), mError(kMessages, std::size(kMessages)) {
    // "Smile" and "smile" can thus be two shapes.
    mTakenShapeNames.SetCaseSensitive(true);
}

KOzaGeometry::~KOzaGeometry() {
    // RemoveLink runs before the destruction, so the link is off the list and no longer refers
    // back to this geometry when it ends.
    while (GetLinkCount() > 0)
        GetSdkManager().DestroyKOzaLink(RemoveLink(GetLinkCount() - 1));
    for (KOzaShape* shape : ForgetShapes())
        GetSdkManager().DestroyKOzaShape(shape);
}

KOzaGeometry& KOzaGeometry::operator=(const KOzaGeometry& source) {
    if (this == &source)
        return *this;
    Copy(source);
    CopyLinks(&source);
    CopyShapes(&source);
    CopyPivot(&source);
    return *this;
}

void KOzaGeometry::ObjectDestroyed(KOzaManaged& object) {
    KOzaGeometryBase::ObjectDestroyed(object);
    // Runs backwards, since RemoveAt moves the later entries down and a forward loop would skip
    // one.
    for (int i = mLinks.GetCount() - 1; i >= 0; --i) {
        if (mLinks[i] == &object)
            mLinks.RemoveAt(i);
    }
    for (int i = mShapes.GetCount() - 1; i >= 0; --i) {
        if (mShapes[i] != &object)
            continue;
        // Channels are found by shape index, so they go while index i still stands for this shape
        // and its names. Without a node there are none to remove.
        for (int take = 0; GetNode() && take < GetNode()->GetTakeNodeCount(); ++take)
            RemoveShapeChannel(GetNode()->GetTakeNode(take), i);
        mShapes.RemoveAt(i);
        // Both names are freed for other shapes before the entry that holds their text is deleted.
        mTakenShapeNames.Remove(KOza::GetASCIIText(mShapeNames[i]->Name));
        mTakenChannelNames.Remove(KOza::GetASCIIText(mShapeNames[i]->Channel));
        delete mShapeNames.RemoveAt(i);
    }
}

void KOzaGeometry::SetEntity(KOzaEntity* entity) {
    KOzaGeometryBase::SetEntity(entity);
    for (KOzaShape* shape : mShapes)
        shape->SetEntity(entity);
}

// Links.

KOzaLink* KOzaGeometry::GetLink(int index) const {
    if (!mLinks.ValidateIndex(index))
        mError.SetLastErrorID(eOutOfRange);
    return mLinks[index];
}

int KOzaGeometry::AddLink(KOzaLink* link) {
    if (!link) {
        mError.SetLastErrorID(eIsNull);
        return -1;
    }
    if (!link->AddReferrer(this))
        return -1;
    const int index = mLinks.Add(link);
    // Undoes the registration, so that the link does not refer to a geometry that does not list
    // it.
    if (index < 0)
        link->RemoveReferrer(this);
    return index;
}

KOzaLink* KOzaGeometry::RemoveLink(int index) {
    KOzaLink* link = GetLink(index);
    if (!link)
        return nullptr;
    mLinks.RemoveAt(index);
    link->RemoveReferrer(this);
    return link;
}

void KOzaGeometry::ClearLink() {
    while (GetLinkCount() > 0)
        RemoveLink(GetLinkCount() - 1);
}

void KOzaGeometry::CopyLinks(const KOzaGeometry* source) {
    if (!source || source == this)
        return;
    while (GetLinkCount() > 0)
        GetSdkManager().DestroyKOzaLink(RemoveLink(GetLinkCount() - 1));
    for (const KOzaLink* link : source->mLinks) {
        KOzaLink* copy = GetSdkManager().CreateKOzaLink();
        // AddLink answers -1 for null, so a link that could not be created is not written to.
        if (AddLink(copy) >= 0)
            *copy = *link;
    }
}

// Points.

void KOzaGeometry::ApplyPivot() {
    // Normals are directions: they turn with the pivot but are neither moved nor scaled by it.
    const KOzaXMatrix rotation(KOzaVector4(), mPivot.GetR(), KOzaVector4(1, 1, 1, 1));
    const auto transform = [](const KOzaXMatrix& matrix, KOzaVector4* vectors, int count) {
        for (int i = 0; i < count; ++i) {
            // The fourth component is no coordinate and is put back after the multiplication: 0.5
            // stays 0.5.
            const double w = vectors[i][3];
            vectors[i] = matrix.MultT(vectors[i]);
            vectors[i][3] = w;
        }
    };

    transform(mPivot, GetControlPoints(), GetControlPointsCount());
    transform(rotation, GetNormals(), GetNormalsCount());
    for (const KOzaShape* shape : mShapes) {
        // A shape may have another number of points than the geometry. With 10 against 8, the
        // first 8 are moved.
        transform(mPivot, shape->GetControlPoints(),
                  std::min(shape->GetControlPointsCount(), GetControlPointsCount()));
        transform(rotation, shape->GetNormals(), shape->GetNormalsCount());
    }
}

void KOzaGeometry::RenumberControlPoints(const KArrayTemplate<int>& sources) {
    // Links go first, because the copies are worked out from the old number of points, which the
    // base class changes below.
    if (GetLinkCount() > 0) {
        const KOzaPointCopies copies(GetControlPointsCount(), sources);
        for (KOzaLink* link : mLinks)
            link->RenumberControlPoints(copies);
    }
    KOzaGeometryBase::RenumberControlPoints(sources);
    for (KOzaShape* shape : mShapes)
        shape->RenumberControlPoints(sources);
}

// The geometry of a node.

KOzaGeometry* KOzaNode::GetGeometry() const {
    // A node without attribute counts as unidentified and gives null. The cast is right for just
    // these three types, which share this class.
    switch (mAttribute ? mAttribute->GetAttributeType() : KOzaNodeAttribute::eUnidentified) {
    case KOzaNodeAttribute::eMesh:
    case KOzaNodeAttribute::eNurb:
    case KOzaNodeAttribute::ePatch:
        return static_cast<KOzaGeometry*>(mAttribute);
    default:
        return nullptr;
    }
}

} // namespace ozaplugins_200602
