#include "kbaselib/knumbertext.h"
#include "ozafilesdk/collada/daetransforms.h"
#include "ozafilesdk/collada/kozawritingcollada.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

const KOzaVector4 kUnit{1, 1, 1, 0};

bool NotZero(double value) { return std::abs(value) >= 1e-6; }
bool NotZero(const KOzaVector4& vector) { return !(vector == KOzaVector4()); }
bool NotValue(const KOzaVector4& vector, double value) {
    return !(vector == KOzaVector4(value, value, value, value));
}

/// Whether the current take moves a part of the transform ("T", "R" or "S"), along the axis or, with -1, at
/// all.
bool IsAnimated(const KOzaNode& node, const char* part, int axis = -1) {
    const KOzaTakeNode* takeNode = node.GetCurrentTakeNode();
    const KFCurveNode* channel =
        takeNode && takeNode->HasTree() ? takeNode->FindTransformChannel(part) : nullptr;
    for (int i = 0; channel && i < 3; ++i) {
        const KFCurve* curve = axis < 0 || axis == i ? GetComponentCurve(*channel, i, 3) : nullptr;
        if (curve && curve->KeyGetCount() > 0)
            return true;
    }
    return false;
}

void AddTransform(xmlNode* parent, const char* type, const char* sid, const KOzaVector4& vector) {
    DAE_Text text;
    for (int i = 0; i < 3; ++i) {
        text += i > 0 ? " " : "";
        text += KNumberText::Fixed(vector[i]);
    }
    DAE_AddProperty(DAE_AddElement(parent, type, text.c_str()), "sid", sid);
}

void AddRotation(xmlNode* parent, const char* sid, int axis, double angle) {
    constexpr const char* axes[] = {"1 0 0 ", "0 1 0 ", "0 0 1 "};
    DAE_Text text = axes[axis];
    text += KNumberText::Fixed(angle);
    DAE_AddProperty(DAE_AddElement(parent, "rotate", text.c_str()), "sid", sid);
}

/// How a scene turns the node of a camera or a light after its rotation.
KOzaVector4 GetActivePostRotation(const KOzaNode& node) {
    return node.GetKVTransform().UsesRotationSpace() ? node.GetPostRotation(KOzaNode::eSourceSet)
                                                     : KOzaVector4();
}

bool HasPivots(const KOzaNode& node) { return node.GetKVTransform().mPivotFlags != 0; }

/// Whether a camera or a light needs a node of its own, since the document has it look along another axis.
/// Alone and turned as usual, it can stay: who reads it turns it again.
bool NeedsAim(const KOzaNode& node) {
    const KOzaVector4* usual = DAE_GetPostRotation(node.GetNodeAttribute());
    if (!usual || (node.GetCamera() && node.GetTarget()))
        return false;
    return node.GetChildCount() > 0 || HasPivots(node) || !(GetActivePostRotation(node) == *usual);
}

/// What undoes the scaling of the node above.
KOzaVector4 GetCompensation(const KOzaNode& node) {
    KOzaVector4 inverse = kUnit;
    if (KOzaNode* parent = node.GetParent()) {
        const KOzaVector4& scaling = parent->GetLocalSFromCurrentTake(KTime(), true);
        for (int i = 0; i < 3; ++i)
            inverse[i] = scaling[i] != 0 ? 1 / scaling[i] : 1;
    }
    return inverse;
}

/// The parts of a node's transform at the start of the current take, as documents have them.
struct TransformParts {
    explicit TransformParts(KOzaNode& node) {
        constexpr auto set = KOzaNode::eSourceSet;
        const KOzaNode& source = node; // reading makes no records
        const KKVTransform& transform = source.GetKVTransform();
        Vectors[eTranslationPart] = node.GetLocalTFromCurrentTake(KTime(), true);
        Vectors[eRotationPart] = node.GetLocalRFromCurrentTake(KTime(), true);
        Vectors[eScalingPart] = node.GetLocalSFromCurrentTake(KTime(), true);
        Vectors[eRotationOffsetPart] = source.GetRotationOffset(set);
        Vectors[eRotationPivotPart] = source.GetRotationPivot(set);
        Vectors[eRotationPivotInversePart] = -Vectors[eRotationPivotPart];
        Vectors[eScalingOffsetPart] = source.GetScalingOffset(set);
        Vectors[eScalingPivotPart] = source.GetScalingPivot(set);
        Vectors[eScalingPivotInversePart] = -Vectors[eScalingPivotPart];
        if (transform.UsesRotationSpace())
            Vectors[ePreRotationPart] = source.GetPreRotation(set);
        if (NeedsAim(node))
            Vectors[eAimPart] = -GetActivePostRotation(node);
        else if (!DAE_GetPostRotation(node.GetNodeAttribute()))
            Vectors[ePostRotationPart] = GetActivePostRotation(node);

        ETransformInheritType inheritType;
        node.GetTransformationInheritType(inheritType);
        IsCompensated = inheritType == eInheritRrs;
        if (IsCompensated)
            Vectors[eCompensationPart] = GetCompensation(node);

        Order = static_cast<ERotationOrder>(transform.GetAngleOrder().mOrder / 2);
        if (Order == eSphericXYZ) {
            // Documents only have turns about axes.
            KgeRMatrix rotation;
            transform.GetAngleOrder().V2M(rotation, Vectors[eRotationPart]);
            KmRtoVXYZ(Vectors[eRotationPart], rotation);
            Order = eEulerXYZ;
        }
    }

    /// Whether a document lacks something without that vector.
    bool IsNeeded(DAE_TransformPart part, const KOzaNode& node) const {
        switch (part) {
        case eCompensationPart:
            return IsCompensated;
        case eScalingPart:
            return NotValue(Vectors[part], 1) || IsAnimated(node, "S");
        case eTranslationPart:
            return NotZero(Vectors[part]) || IsAnimated(node, "T");
        default:
            return NotZero(Vectors[part]);
        }
    }

    KOzaVector4 Vectors[eTransformPartCount];
    ERotationOrder Order;
    bool IsCompensated;
};

} // namespace

/// Writes everything below the scene's root. Scenes nest nodes too deep for a recursion.
void KOzaWriterCollada::ExportNodeRecursive(xmlNode* visualScene) {
    xmlNode* element = visualScene;
    int elementDepth = 0;
    for (const auto& [node, name, depth] : mWriting->Nodes) {
        if (depth == 0)
            continue;
        for (; elementDepth >= depth; --elementDepth)
            element = element->parent;
        element = ExportNode(element, *node, *name);
        elementDepth = depth;
    }
}

xmlNode* KOzaWriterCollada::ExportNode(xmlNode* parent, KOzaNode& node, const KString& name) {
    xmlNode* element = AddNode(parent, name);
    ExportTransform(element, node);
    ExportNodeAttribute(element, node);
    return element;
}

xmlNode* KOzaWriterCollada::AddNode(xmlNode* parent, const KString& name) {
    xmlNode* element = DAE_AddElement(parent, "node");
    for (const char* property : {"id", "name", "sid"})
        DAE_AddProperty(element, property, name);
    return element;
}

void KOzaWriterCollada::ExportNodeAttribute(xmlNode* element, KOzaNode& node) {
    const auto warn = [&](const char* what) {
        Warn(KString("Warning: ") + what + "Node " + node.GetName() +
             " will lose its geometric information. The node transforms will be saved.");
    };
    const KOzaNodeAttribute* attribute = node.GetNodeAttribute();
    if (!attribute)
        return;
    switch (attribute->GetAttributeType()) {
    case KOzaNodeAttribute::eSkeleton:
        return DAE_AddProperty(element, "type", "JOINT");
    case KOzaNodeAttribute::eMesh:
        return CreateMeshLibrary(element, node);
    case KOzaNodeAttribute::eCamera:
        return ExportInstance(element, node, "instance_camera", ExportCamera(node));
    case KOzaNodeAttribute::eLight:
        return ExportInstance(element, node, "instance_light", ExportLight(node));
    case KOzaNodeAttribute::eNull:
        return warn("Null not supported by COLLADA. ");
    case KOzaNodeAttribute::eMarker:
        return warn("Marker not supported by COLLADA. ");
    case KOzaNodeAttribute::eNurb:
    case KOzaNodeAttribute::ePatch:
        return warn("Nurbs and Patches not supported by COLLADA. ");
    case KOzaNodeAttribute::eCameraSwitcher:
        return warn("Camera switcher not supported by COLLADA. ");
    default:
        return warn("Unknown geometry. ");
    }
}

/// Shows a camera or a light of the libraries.
void KOzaWriterCollada::ExportInstance(xmlNode* element, KOzaNode& node, const char* type, xmlNode* library) {
    if (!library)
        return;
    if (NeedsAim(node)) {
        element = AddNode(element, mWriting->Ids.Get(node.GetNodeAttribute(), GetName(node) + "-aim"));
        const KOzaVector4& turn = *DAE_GetPostRotation(node.GetNodeAttribute());
        const int axis = turn[0] != 0 ? 0 : 1;
        AddRotation(element, kDaeAimSid, axis, turn[axis]);
    }
    DAE_AddProperty(DAE_AddElement(element, type), "url", "#" + DAE_GetProperty(library, "id"));
}

/// Writes what moves the node, and leaves out what is neutral and stays so.
void KOzaWriterCollada::ExportTransform(xmlNode* parent, KOzaNode& node) {
    // A skin tells where it stands itself. Only what is below it asks for the node's place.
    KOzaMesh* mesh = node.GetMesh();
    if (mesh && IsSkin(*mesh) && node.GetChildCount() == 0)
        return;

    const TransformParts parts(node);
    for (const DAE_TransformElement& row : kDaeTransformElements) {
        const KOzaVector4& vector = parts.Vectors[row.Part];
        if (row.Part == eRotationPart) {
            // The order shows only when all three are there.
            constexpr const char* sids[] = {"rotateX", "rotateY", "rotateZ"};
            const int axis = DAE_GetRotationAxis(parts.Order, 2 - row.Axis);
            if (parts.Order != eEulerXYZ || NotZero(vector[axis]) || IsAnimated(node, "R", axis))
                AddRotation(parent, sids[axis], axis, vector[axis]);
        } else if (row.Axis >= 0) {
            if (NotZero(vector[row.Axis]))
                AddRotation(parent, row.Sid, row.Axis, vector[row.Axis]);
        } else if (parts.IsNeeded(row.Part, node)) {
            AddTransform(parent, row.Type, row.Sid, vector);
        }
    }
}

} // namespace ozaplugins_200602
