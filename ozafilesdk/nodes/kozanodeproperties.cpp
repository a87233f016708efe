/*
 * Registers the properties of a node's handler, decides which nodes may come below it, and keeps
 * its pivot sets and evaluation transform. The constructor declares two row tables, and
 * ResetPivots later walks the first of them again to put the stored values back. Pivot sets and
 * transform are allocated on the first write: the Read methods hand out a shared default until
 * then, the Get methods create the object. Parenting runs through PlugNotify, which can refuse a
 * connection beforehand and moves the child between scenes afterwards.
 */
#include "ozafilesdk/nodes/kozanodeproperties.h"

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaNodeProperties, KOzaAnimatedHandler)

namespace {

// ResetPivots writes the initial numbers of exactly these rows, so a row placed here loses its
// value in a reset and a row in kRows keeps it. AxisLen goes back to 10 that way, and
// GeometricScaling to 1, 1, 1.
constexpr KPropertyRow kPivotRows[] = {
    K_PROPERTY(KOzaNodeProperties, QuaternionInterpolate),
    K_PROPERTY(KOzaNodeProperties, RotationOffset),
    K_PROPERTY(KOzaNodeProperties, RotationPivot),
    K_PROPERTY(KOzaNodeProperties, RotationPivotUpdateOffset).WithFlags(kPropertyFlagNotStored),
    K_PROPERTY(KOzaNodeProperties, ScalingOffset),
    K_PROPERTY(KOzaNodeProperties, ScalingPivot),
    K_PROPERTY(KOzaNodeProperties, ScalingPivotUpdateOffset).WithFlags(kPropertyFlagNotStored),
    K_PROPERTY(KOzaNodeProperties, TranslationActive),
    K_PROPERTY(KOzaNodeProperties, TranslationMin),
    K_PROPERTY(KOzaNodeProperties, TranslationMax),
    K_PROPERTY(KOzaNodeProperties, TranslationMinX),
    K_PROPERTY(KOzaNodeProperties, TranslationMinY),
    K_PROPERTY(KOzaNodeProperties, TranslationMinZ),
    K_PROPERTY(KOzaNodeProperties, TranslationMaxX),
    K_PROPERTY(KOzaNodeProperties, TranslationMaxY),
    K_PROPERTY(KOzaNodeProperties, TranslationMaxZ),
    K_ENUM_PROPERTY(KOzaNodeProperties, RotationOrder),
    K_PROPERTY(KOzaNodeProperties, RotationSpaceForLimitOnly),
    K_PROPERTY(KOzaNodeProperties, RotationStiffnessX),
    K_PROPERTY(KOzaNodeProperties, RotationStiffnessY),
    K_PROPERTY(KOzaNodeProperties, RotationStiffnessZ),
    K_PROPERTY(KOzaNodeProperties, AxisLen).Initially(10.0),
    K_PROPERTY(KOzaNodeProperties, PreRotation),
    K_PROPERTY(KOzaNodeProperties, PostRotation),
    K_PROPERTY(KOzaNodeProperties, RotationActive),
    K_PROPERTY(KOzaNodeProperties, RotationMin),
    K_PROPERTY(KOzaNodeProperties, RotationMax),
    K_PROPERTY(KOzaNodeProperties, RotationMinX),
    K_PROPERTY(KOzaNodeProperties, RotationMinY),
    K_PROPERTY(KOzaNodeProperties, RotationMinZ),
    K_PROPERTY(KOzaNodeProperties, RotationMaxX),
    K_PROPERTY(KOzaNodeProperties, RotationMaxY),
    K_PROPERTY(KOzaNodeProperties, RotationMaxZ),
    K_ENUM_PROPERTY(KOzaNodeProperties, InheritType),
    K_PROPERTY(KOzaNodeProperties, ScalingActive),
    K_PROPERTY(KOzaNodeProperties, ScalingMin),
    K_PROPERTY(KOzaNodeProperties, ScalingMax),
    K_PROPERTY(KOzaNodeProperties, ScalingMinX),
    K_PROPERTY(KOzaNodeProperties, ScalingMinY),
    K_PROPERTY(KOzaNodeProperties, ScalingMinZ),
    K_PROPERTY(KOzaNodeProperties, ScalingMaxX),
    K_PROPERTY(KOzaNodeProperties, ScalingMaxY),
    K_PROPERTY(KOzaNodeProperties, ScalingMaxZ),
    K_PROPERTY(KOzaNodeProperties, GeometricTranslation),
    K_PROPERTY(KOzaNodeProperties, GeometricRotation),
    K_PROPERTY(KOzaNodeProperties, GeometricScaling).Initially(1.0, 1.0, 1.0),
    K_PROPERTY(KOzaNodeProperties, MinDampRangeX),
    K_PROPERTY(KOzaNodeProperties, MinDampRangeY),
    K_PROPERTY(KOzaNodeProperties, MinDampRangeZ),
    K_PROPERTY(KOzaNodeProperties, MaxDampRangeX),
    K_PROPERTY(KOzaNodeProperties, MaxDampRangeY),
    K_PROPERTY(KOzaNodeProperties, MaxDampRangeZ),
    K_PROPERTY(KOzaNodeProperties, MinDampStrengthX),
    K_PROPERTY(KOzaNodeProperties, MinDampStrengthY),
    K_PROPERTY(KOzaNodeProperties, MinDampStrengthZ),
    K_PROPERTY(KOzaNodeProperties, MaxDampStrengthX),
    K_PROPERTY(KOzaNodeProperties, MaxDampStrengthY),
    K_PROPERTY(KOzaNodeProperties, MaxDampStrengthZ),
    K_PROPERTY(KOzaNodeProperties, PreferedAngleX),
    K_PROPERTY(KOzaNodeProperties, PreferedAngleY),
    K_PROPERTY(KOzaNodeProperties, PreferedAngleZ),
};

// These rows survive ResetPivots. The last four are no members of the class and are found by their
// text alone: KOzaNode looks up "Lcl Translation", "Lcl Rotation", "Lcl Scaling" and "Visibility"
// with the same spelling, so a change here must be made there too.
constexpr KPropertyRow kRows[] = {
    K_OBJECT_LIST_PROPERTY(KOzaNodeProperties, LookAtProperty, 1)
        .OfClass(KOzaNodeProperties::ClassId)
        .WithFlags(kPropertyFlagObjectList),
    K_OBJECT_LIST_PROPERTY(KOzaNodeProperties, UpVectorProperty, 1)
        .OfClass(KOzaNodeProperties::ClassId)
        .WithFlags(kPropertyFlagObjectList),
    K_PROPERTY(KOzaNodeProperties, Show).Initially(1.0),
    K_PROPERTY(KOzaNodeProperties, NegativePercentShapeSupport).Initially(1.0),
    K_ANIMATED_PROPERTY("Lcl Translation", "Lcl Translation"),
    K_ANIMATED_PROPERTY("Lcl Rotation", "Lcl Rotation"),
    K_ANIMATED_PROPERTY("Lcl Scaling", "Lcl Scaling").Initially(1.0, 1.0, 1.0),
    K_ANIMATED_PROPERTY("Visibility", "Visibility").Initially(1.0),
};

} // namespace

KOzaNodeProperties::KOzaNodeProperties(KOzaNode& owner) : KOzaAnimatedHandler(owner) {
    // The order of these two calls, and of the rows within each table, gives the order of the
    // property list that the header describes.
    DeclareProperties(*this, kPivotRows);
    DeclareProperties(*this, kRows);
}

// The cast needs no check at run time, because the constructor takes nothing but a KOzaNode as
// owner.
KOzaNode* KOzaNodeProperties::GetKOzaNode() { return static_cast<KOzaNode*>(&mOwner); }

const char* KOzaNodeProperties::RotationOrderAsString(ERotationOrder order) {
    // The value of the enum is the index, so the texts must stay in the order of ERotationOrder.
    static constexpr const char* texts[] = {"Euler XYZ", "Euler XZY", "Euler YZX",  "Euler YXZ",
                                            "Euler ZXY", "Euler ZYX", "Spheric XYZ"};
    return KGetEnumText(texts, order);
}

const char* KOzaNodeProperties::InheritTypeAsString(ETransformInheritType type) {
    static constexpr const char* texts[] = {"RrSs", "RrSs", "Rrs"};
    return KGetEnumText(texts, type);
}

bool KOzaNodeProperties::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                                    KPlug* other, kConnectionType type, KPlug* extra) {
    // Notices that concern one of the handler's properties, or a plug that belongs to no node,
    // leave this null and go straight to the base class.
    KOzaNode* otherNode = plug == this ? GetKOzaObjectOf<KOzaNode>(other) : nullptr;
    if (!otherNode)
        return KObject::PlugNotify(callstack, action, plug, index, other, type, extra);

    // Another node comes below this one, or leaves it.
    KOzaNode* node = GetKOzaNode();
    // Asked before the connection is made, and false prevents it. A node that still has a parent
    // is refused just as a cycle is, and with the same error, so a child must have left its old
    // parent before it is offered to a new one.
    if (action == kPlugRequestSrc && (otherNode->GetParent() || node->IsAboveOrSame(otherNode))) {
        node->GetError().SetLastErrorID(KOzaNode::eCyclicGraph);
        return false;
    }
    // Only the notices sent after the fact change anything, when the connection is already made or
    // gone. A disconnected child gets a null entity, that is, it belongs to no scene until it is
    // connected again.
    if (action == kPlugConnectSrcAfter || action == kPlugDisconnectSrcAfter) {
        otherNode->ResetTakeCaches();
        otherNode->MoveToEntity(action == kPlugConnectSrcAfter ? node->GetEntity() : nullptr);
    }
    return KObject::PlugNotify(callstack, action, plug, index, other, type, extra);
}

// Pivots and transform.

const KOzaNodeProperties::KOzaPivot& KOzaNodeProperties::ReadPivot(int set) const {
    // One default object serves all handlers and both sets. A reference to it goes stale once
    // GetPivot creates the real set, so it must not be kept across a write. The set must be 0 or
    // 1, as it is used as an index directly.
    static const KOzaPivot unchanged;
    return mPivots[set] ? *mPivots[set] : unchanged;
}

KOzaNodeProperties::KOzaPivot& KOzaNodeProperties::GetPivot(int set) {
    // The new set starts with the same defaults that ReadPivot showed before, so a caller who
    // writes one field leaves the others reading as they did.
    if (!mPivots[set])
        mPivots[set].reset(new KOzaPivot);
    return *mPivots[set];
}

const KKVTransform& KOzaNodeProperties::ReadTransform() const {
    static const KKVTransform unchanged;
    // As with the pivots, the shared default stops being this node's transform once GetTransform
    // has run.
    return mTransform ? *mTransform : unchanged;
}

KKVTransform& KOzaNodeProperties::GetTransform() {
    if (!mTransform)
        mTransform.reset(new KKVTransform);
    return *mTransform;
}

void KOzaNodeProperties::CopyPivotsFrom(const KOzaNodeProperties& source) {
    for (int set = 0; set < 2; ++set) {
        // A set that neither side has written stays unallocated. Where only this side has one, the
        // source reads as the default and overwrites it, so the old values do not linger. The
        // stored properties are not copied here.
        if (mPivots[set] || source.mPivots[set])
            GetPivot(set) = source.ReadPivot(set);
    }
    if (mTransform || source.mTransform)
        GetTransform() = source.ReadTransform();
}

void KOzaNodeProperties::ResetPivots() {
    for (std::unique_ptr<KOzaPivot>& pivot : mPivots)
        pivot.reset();
    // The sets and the transform are gone before the first property is written, so whoever is
    // notified by the loop below already reads defaults from them.
    mTransform.reset();
    // Whoever hears of a value may end the node.
    KPlugWatch watch(this);
    // The check comes before each row, not once before the loop, since any single write may end
    // the handler. From then on the loop only runs over the static table and no longer touches
    // this object.
    for (const KPropertyRow& row : kPivotRows) {
        if (watch.IsAlive())
            row.Find(row, *this)->SetDoubleBuffer(row.InitialNumbers);
    }
}

} // namespace ozaplugins_200602
