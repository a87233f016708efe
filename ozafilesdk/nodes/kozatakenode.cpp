#include "ozafilesdk/nodes/kozatakenode.h"

#include "kbaselib/kaddressmap.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/nodes/kozaobject.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"
#include "ozafilesdk/nodes/kozauserproperty.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

using TimeWarpCopies = KAddressMap<KFCurveNode, KFCurveNode*>;

constexpr const char* kMessages[] = {"Curve not found"};

/// Gives a copied tree what a clone leaves out. Nodes that shared a time warp share its copy.
void CopyLayersAndTimeWarps(KFCurveNode* copy, const KFCurveNode* source, TimeWarpCopies& timeWarps) {
    for (KFCurveNode* layer = source->LayerGet(); layer; layer = layer->LayerGet())
        copy->InsertOrCopyLayer(layer->GetLayerID(), layer);

    for (; copy && source; copy = copy->LayerGet(), source = source->LayerGet()) {
        if (KFCurveNode* timeWarp = source->TimeWarpGet()) {
            if (!timeWarps.Contains(timeWarp))
                timeWarps.Set(timeWarp, timeWarp->Copy());
            copy->TimeWarpSet(timeWarps.Find(timeWarp));
        }
        for (int i = 0; i < std::min(copy->GetCount(), source->GetCount()); ++i)
            CopyLayersAndTimeWarps(copy->Get(i), source->Get(i), timeWarps);
    }
}

/// Makes the channels of a node that nothing moves. With a container, they are bound to its properties.
class NodeChannels {
public:
    explicit NodeChannels(KOzaTakeNodeContainer* container) : mContainer(container) {}

    void AddTo(KFCurveNode& root, const KOzaRestCurves& rest) const {
        KFCurveNode* transform = KFCurveNodeCreate("Transform", nullptr, 0, 0);
        transform->Add(MakeVector("T", KDataTypeLclTranslation::DataType, KFCL_ADD, rest.Translation));
        transform->Add(MakeVector("R", KDataTypeLclRotation::DataType, KFCL_EULER_XYZ, rest.Rotation));
        transform->Add(MakeVector("S", KDataTypeLclScaling::DataType, KFCL_MULT, rest.Scaling));
        root.Add(transform);

        constexpr float color[] = {0.75f, 0, 0};
        KFCurveNode* visibility = KFCurveNodeCreate("Visibility", KDataTypeVisibility::DataType, KFCL_ADD, 0);
        GiveCurve(*visibility, rest.Visibility, 0, color);
        root.Add(visibility);
    }

private:
    KFCurveNode* MakeVector(const char* name, KDataType* dataType, int layerType,
                            const KOzaRestCurves::Channel& rest) const {
        constexpr const char* names[] = {"X", "Y", "Z"};
        constexpr float colors[][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        KFCurveNode* channel = KFCurveNodeCreate(name, dataType, layerType, 0);
        for (int axis = 0; axis < 3; ++axis) {
            KFCurveNode* node = KFCurveNodeCreate(names[axis], nullptr, 0, 0);
            GiveCurve(*node, rest, axis, colors[axis]);
            channel->Add(node);
        }
        return channel;
    }

    void GiveCurve(KFCurveNode& node, const KOzaRestCurves::Channel& rest, int component,
                   const float* color) const {
        KFCurve* curve = KFCurveCreate();
        node.FCurveSet(curve);
        curve->SetValue(rest.Values[component]);
        curve->SetColor(color);
        if (mContainer)
            mContainer->RegisterDefaultTakeCallback(rest.Property, component, curve);
    }

    KOzaTakeNodeContainer* mContainer;
};

} // namespace

// At rest.

void KOzaRestCurves::Channel::Update(KProperty& property) {
    double values[4] = {Values[0], Values[1], Values[2]};
    if (property.AsDoubleBuffer(values))
        std::transform(values, values + Count, Values,
                       [](double value) { return static_cast<float>(value); });
}

KOzaRestCurves::Channel* KOzaRestCurves::Find(const char* propertyName) {
    const std::pair<const char*, Channel*> channels[] = {{"Lcl Translation", &Translation},
                                                         {"Lcl Rotation", &Rotation},
                                                         {"Lcl Scaling", &Scaling},
                                                         {"Visibility", &Visibility}};
    for (const auto& [name, channel] : channels)
        if (std::strcmp(propertyName, name) == 0)
            return channel;
    return nullptr;
}

void KOzaRestCurves::Unbind(const KProperty* property) {
    for (Channel* channel : {&Translation, &Rotation, &Scaling, &Visibility})
        if (!property || channel->Property == property)
            channel->Property = nullptr;
}

// Life.

KOzaTakeNode::KOzaTakeNode(const char* name) : mName(name) {}

KOzaTakeNode::KOzaTakeNode(const KOzaTakeNode& other, const char* name) : mName(name) {
    if (other.mRest) {
        NodeChannels(nullptr).AddTo(*GetKFCurveNode(), *other.mRest);
        return;
    }
    KFCurveNode* root = other.GetKFCurveNode();
    mRoot = root->Clone(false);
    TimeWarpCopies timeWarps;
    CopyLayersAndTimeWarps(mRoot, root, timeWarps);
}

KOzaTakeNode::~KOzaTakeNode() {
    // A container refers to its children only, but here nobody else has them.
    if (mRoot) {
        mRoot->SetContainerType(0);
        mRoot->Destroy();
    }
    delete mError;
}

KFCurveNode* KOzaTakeNode::MakeTree() const {
    if (!mRoot)
        mRoot = new KFCurveNode("Defaults", "Defaults", nullptr, 0, 0);
    if (const std::unique_ptr<KOzaRestCurves> rest = std::move(mRest))
        NodeChannels(IsDefaultTake() ? mContainer : nullptr).AddTo(*mRoot, *rest);
    return mRoot;
}

void KOzaTakeNode::AddNodeChannels(const KOzaRestCurves& rest) {
    mRest.reset(new KOzaRestCurves(rest));
    if (mRoot || !IsDefaultTake())
        MakeTree();
}

void KOzaTakeNode::SetName(const char* name) {
    if (mContainer)
        mContainer->UnlistName(*this);
    mName = name;
    if (mContainer)
        mContainer->ListName(*this);
}

bool KOzaTakeNode::IsDefaultTake() const { return mContainer && mContainer->GetDefaultTakeNode() == this; }

void KOzaTakeNode::CopyTree(const KOzaTakeNode& other) {
    KOzaTakeNode copy(other);
    std::swap(mRoot, copy.mRoot);
    mRest.reset();
}

KError& KOzaTakeNode::GetError() {
    if (!mError)
        mError = new KError(kMessages, std::size(kMessages));
    return *mError;
}

// Finding curves.

KFCurveNode* KOzaTakeNode::FindChannel(const char* name) const {
    const KFCurveNode* root = GetKFCurveNode();
    return root->Get(root->Find(name));
}

KFCurveNode* KOzaTakeNode::FindTransformChannel(const char* name) const {
    const KFCurveNode* transform = FindChannel("Transform");
    return transform ? transform->Get(transform->Find(name)) : nullptr;
}

bool KOzaTakeNode::GetAnimationInterval(KTime& start, KTime& stop) const {
    return HasTree() && GetKFCurveNode()->GetAnimationInterval(start, stop);
}

KFCurve* KOzaTakeNode::Checked(KFCurve* curve) {
    if (!curve)
        GetError().SetLastErrorID(0);
    return curve;
}

KFCurve* KOzaTakeNode::GetKFCurve(const char* level1, const char* level2, const char* level3) {
    const KFCurveNode* node = GetKFCurveNode();
    for (const char* level : {level1, level2, level3}) {
        if (node && level)
            node = node->FindRecursive(level);
    }
    return Checked(node ? node->FCurveGet() : nullptr);
}

KFCurve* KOzaTakeNode::GetKFCurve(const char* level1, const char* level2, const KDataType* type) {
    const KFCurveNode* node = GetKFCurveNode();
    for (const char* level : {level1, level2}) {
        if (node && level)
            node = node->FindRecursive(level);
    }
    if (node)
        node = node->FindRecursive(type);
    return Checked(node ? node->FCurveGet() : nullptr);
}

bool KOzaTakeNode::IsChannelAnimated(const char* level1, const char* level2, const char* level3) {
    const KFCurve* curve = GetKFCurve(level1, level2, level3);
    return curve && curve->KeyGetCount() > 0;
}

bool KOzaTakeNode::IsChannelAnimated(const char* level1, const char* level2, const KDataType* type) {
    const KFCurve* curve = GetKFCurve(level1, level2, type);
    return curve && curve->KeyGetCount() > 0;
}

KFCurve* KOzaTakeNode::GetPropertyAnimation(const KOzaUserProperty* property, unsigned component) {
    KProperty* bound = property ? property->GetKProperty() : nullptr;
    const auto* owner =
        bound ? dynamic_cast<KOzaTakeNodeContainer*>(GetKOzaObjectOf(bound->GetOwnerObject())) : nullptr;
    const KFCurveNode* channel = owner ? owner->FindPropertyChannel(*bound, *this) : nullptr;
    const int count = channel ? GetCurveCount(*bound) : 0;
    return Checked(component < static_cast<unsigned>(count) ? GetComponentCurve(*channel, component, count)
                                                            : nullptr);
}

KFCurve* KOzaTakeNode::GetSourceCurve(KOzaObject* source, EOzaSourceValue value, int component) {
    return Checked(mContainer ? mContainer->GetSourceCurve(source, value, this, component) : nullptr);
}

// Turning the translation.

bool KOzaTakeNode::AddRotationToTranslation(const KOzaVector4& rotation) {
    KFCurve* const curves[3] = {GetTranslationX(), GetTranslationY(), GetTranslationZ()};
    if (!curves[0] || !curves[1] || !curves[2])
        return false;
    const KOzaXMatrix matrix(KOzaVector4(), rotation, KOzaVector4(1, 1, 1, 0));

    // Every key time of one of the curves, and what the turned translation is there.
    struct Sample {
        KTime Time;
        KOzaVector4 Value;
    };
    KArrayTemplate<Sample> samples;
    int next[3] = {0, 0, 0};
    int hints[3] = {0, 0, 0};
    for (;;) {
        KTime time = kPlusInfinity;
        for (int i = 0; i < 3; ++i) {
            if (next[i] < curves[i]->KeyGetCount())
                time = std::min(time, curves[i]->KeyGetTime(next[i]));
        }
        if (time == kPlusInfinity)
            break;
        KOzaVector4 value;
        for (int i = 0; i < 3; ++i) {
            if (next[i] < curves[i]->KeyGetCount() && curves[i]->KeyGetTime(next[i]) == time)
                ++next[i];
            value[i] = curves[i]->Evaluate(time, &hints[i]);
        }
        samples.Add({time, matrix.MultT(value)});
    }

    const KOzaVector4 defaultValue =
        matrix.MultT({curves[0]->GetValue(), curves[1]->GetValue(), curves[2]->GetValue(), 0});
    for (int i = 0; i < 3; ++i) {
        curves[i]->KeyModifyBegin();
        curves[i]->KeyClear();
        curves[i]->ResizeKeyBuffer(samples.GetCount());
        for (const Sample& sample : samples)
            curves[i]->KeySet(curves[i]->KeyGetCount(), sample.Time, static_cast<float>(sample.Value[i]),
                              kCurveCubic);
        curves[i]->SetValue(static_cast<float>(defaultValue[i]));
        curves[i]->KeyModifyEnd();
    }
    return true;
}

} // namespace ozaplugins_200602
