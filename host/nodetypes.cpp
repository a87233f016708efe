#include "host/nodetypes.h"

#include "host/script.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <sstream>
#include <unordered_map>

namespace tavo {

namespace {

// How attributes are written: "longName/shortName:type=default", parted by blanks. Without "/shortName", the
// long name serves as both; a short name with "#" is only that of the children.
// - A long name with "#" is the host's own: no user can give an attribute that name.
// - "[]" after the names makes an array; "{ ... }" in place of a type holds the children of a compound.
// - A type with a 3 behind it (double3, angle3, distance3, bool3) has the children X, Y and Z; "color" has R,
// G, B.
// - Numbers can be keyed unless "-" stands in front. With "@" in front the node computes the value.
// The order of children is part of the interface: callers address them by position.
const NodeType kTypes[] = {
    {"node", MFn::kGeneric, nullptr, "@message:message", ComputeMessage},

    // Only kinds: no node is made of these.
    {"component", MFn::kComponent, nullptr, ""},
    {"meshVertexComponent", MFn::kMeshVertexComponent, "component", ""},
    {"meshPolygonComponent", MFn::kMeshPolygonComponent, "component", ""},
    {"surfacePointComponent", MFn::kSurfacePointComponent, "component", ""},
    {"numericAttribute", MFn::kNumericAttribute, nullptr, ""},
    {"numeric2Float", MFn::kNumeric2Float, "numericAttribute", ""},
    {"numeric3Float", MFn::kNumeric3Float, "numericAttribute", ""},
    {"numeric3Double", MFn::kNumeric3Double, "numericAttribute", ""},

    // The hierarchy.
    {"dagNode", MFn::kDagNode, "node",
     "visibility:bool=1 @worldMatrix/wm[]:matrix @parentMatrix/pm[]:matrix @parentInverseMatrix[]:matrix",
     ComputeMatrices},
    {"world", MFn::kWorld, "dagNode", ""},
    {"transform", MFn::kTransform, "dagNode",
     "translate/#t:distance3 rotate:angle3 scale:double3=1 -rotateOrder:enum "
     "-rotatePivot/rp:distance3 -rotatePivotTranslate/rpt:distance3 "
     "-scalePivot:distance3 -scalePivotTranslate:distance3 -rotateAxis:angle3 "
     // Indexed by the limit types of the transform function set; angles in radians.
     "#limit[]{-#enabled:bool -#value:double}"},
    // Stands for whatever the host puts into a scene for its own use.
    {"helper", MFn::kHelper, "transform", ""},
    {"joint", MFn::kJoint, "transform",
     "-jointOrient:angle3 -segmentScaleCompensate:bool=1 -inverseScale:double3=1 -bindPose:matrix "
     "-#freeAxis:bool3=1 -stiffness:double3 -preferredAngle:angle3 "
     "-minRotateDampRange:angle3 -maxRotateDampRange:angle3 "
     "-minRotateDampStrength:double3 -maxRotateDampStrength:double3 -#zelJointName:text"},
    {"ikHandle", MFn::kIkHandle, "transform",
     "poleVector/pv:double3=0,0,1 twist/twi:angle ikBlend/ikb:double=1 -snapEnable/sne:bool=1 "
     "-startJoint/stj:message -effector/eff:message -solver/slv:message"},
    {"ikEffector", MFn::kIkEffector, "transform", "-handle/hdl:message"},
    {"ikSCsolver", MFn::kIkSingleChainSolver, "node", ""},
    {"ikRPsolver", MFn::kIkRotatePlaneSolver, "node", ""},

    // Constraints hold what they are told; nothing is solved.
    {"constraint", MFn::kConstraint, "transform",
     "-constraintParentInverseMatrix/cpim:matrix -enableRestPosition/erp:bool "
     "-restTranslate/rst:distance3 -restRotate/rsr:angle3"},
    {"pointConstraint", MFn::kPointConstraint, "constraint",
     "target/tg[]{targetTranslate/tt:distance3 targetRotatePivot/trp:distance3 "
     "targetRotateTranslate/trt:distance3 targetParentMatrix/tpm:matrix targetWeight/tw:double=1} "
     "constraintTranslate/ct:distance3 constraintRotatePivot/crp:distance3 "
     "constraintRotateTranslate/crt:distance3 "
     "offset/o:distance3 constraintOffsetPolarity/cop:double=1"},
    {"poleVectorConstraint", MFn::kPoleVectorConstraint, "pointConstraint", "-pivotSpace/ps:matrix"},
    {"orientConstraint", MFn::kOrientConstraint, "constraint",
     "target/tg[]{targetRotate/tr:angle3 targetRotateOrder/tro:enum targetJointOrient/tjo:angle3 "
     "targetParentMatrix/tpm:matrix targetWeight/tw:double=1} "
     "constraintRotate/cr:angle3 constraintRotateOrder/cro:enum constraintJointOrient/cjo:angle3 "
     "offset/o:angle3"},
    {"scaleConstraint", MFn::kScaleConstraint, "constraint",
     "target/tg[]{targetScale/ts:double3=1 targetParentMatrix/tpm:matrix targetWeight/tw:double=1} "
     "constraintScale/cs:double3=1 offset/o:double3=1"},
    {"parentConstraint", MFn::kParentConstraint, "constraint",
     "target/tg[]{targetParentMatrix/tpm:matrix targetWeight/tw:double=1 targetOffsetTranslate/tot:distance3 "
     "targetTranslate/tt:distance3 targetRotatePivot/trp:distance3 targetRotateTranslate/trt:distance3 "
     "targetOffsetRotate/tor:angle3 targetRotate/tr:angle3 targetRotateOrder/tro:enum "
     "targetJointOrient/tjo:angle3 targetInverseScale/tis:double3=1 targetScale/ts:double3=1} "
     "constraintTranslate/ct:distance3 constraintRotate/cr:angle3 constraintRotatePivot/crp:distance3 "
     "constraintRotateTranslate/crt:distance3 constraintRotateOrder/cro:enum "
     "constraintJointOrient/cjo:angle3 "
     "-interpType/int:enum=1"},
    {"aimConstraint", MFn::kAimConstraint, "constraint",
     "target/tg[]{targetTranslate/tt:distance3 targetRotatePivot/trp:distance3 "
     "targetRotateTranslate/trt:distance3 targetParentMatrix/tpm:matrix targetWeight/tw:double=1} "
     "constraintRotate/cr:angle3 constraintTranslate/ct:distance3 constraintRotatePivot/crp:distance3 "
     "constraintRotateTranslate/crt:distance3 constraintRotateOrder/cro:enum "
     "constraintJointOrient/cjo:angle3 "
     "-worldUpType/wut:int worldUpVector/wuv:double3=0,1,0 upVector/u:double3=0,1,0 "
     "aimVector/a:double3=1,0,0 "
     "-worldUpObject/wuo:message -worldUpMatrix/wum:matrix offset/o:angle3"},
    {"lookAt", MFn::kLookAt, "aimConstraint", "twist/twi:angle"},
    {"pairBlend", MFn::kPairBlend, "node",
     "inTranslateA/ita:distance3 inTranslateB/itb:distance3 inRotateA/ira:angle3 inRotateB/irb:angle3 "
     "weight/w:double=1 outTranslate/ot:distance3 outRotate/or:angle3"},

    // Shapes. An auxiliary one only serves a deformer.
    {"shape", MFn::kShape, "dagNode", "-auxiliary/aux:bool", ComputeShape},
    {"mesh", MFn::kMesh, "shape",
     "-geometry/geo:data -inGeometry/ing:data @-outGeometry/oug:data uvSet/uvs[]{uvSetName/uvn:text}"},
    {"nurbsSurface", MFn::kNurbsSurface, "shape",
     "-geometry/geo:data -inGeometry/ing:data @-outGeometry/oug:data -curvePrecisionShaded/cps:double=4"},
    {"trimmedNurbsSurface", MFn::kTrimmedNurbsSurface, "nurbsSurface", ""},
    {"locator", MFn::kLocator, "shape", ""},
    // Belongs to all its parents alike: who wants one of them needs the others.
    {"sharedShape", MFn::kSharedShape, "shape", ""},
    {"clusterHandle", MFn::kClusterHandle, "shape", ""},
    {"camera", MFn::kCamera, "shape",
     "focalLength/fl:double=35 backgroundColor/bc:color lensSqueezeRatio/lsr:double=1 "
     "nearClipPlane/ncp:double=0.1 "
     "farClipPlane/fcp:double=10000 -manualClipping/mcl:bool=1 focusDistance/fd:double=5 "
     "horizontalFilmAperture/hfa:double=1.41732 verticalFilmAperture/vfa:double=0.94488 -filmFit/ff:enum=1 "
     "-orthographic/ort:bool orthographicWidth/ow:double=30 centerOfInterest/coi:double=5"},
    {"light", MFn::kLight, "shape", "color/cl:color=1 intensity/in:double=1"},
    {"ambientLight", MFn::kAmbientLight, "light", ""},
    {"areaLight", MFn::kAreaLight, "light", ""},
    {"directionalLight", MFn::kDirectionalLight, "light", ""},
    {"pointLight", MFn::kPointLight, "light", ""},
    {"spotLight", MFn::kSpotLight, "light", "coneAngle/ca:angle=0.6981317007977318"},
    {"volumeLight", MFn::kVolumeLight, "light", ""},

    // Animation.
    {"animCurve", MFn::kAnimCurve, "node",
     "-keys/k:data -input/i:double @output/o:double -curveType/cty:int=3 -rotationInterpolation/roi:text",
     ComputeCurve},
    {"character", MFn::kCharacter, "node",
     "unitlessValues/uv[]:double linearValues/lv[]:distance angularValues/av[]:angle"},

    // Deformers. Weights of clusters are indexed by geometry, then point; those of skins by point, then
    // influence.
    {"geometryFilter", MFn::kGeometryFilter, "node",
     "envelope/en:float=1 input/ip[]{-inputGeometry/ig:data -groupId/gi:int} @-outputGeometry/og[]:data",
     ComputeDeformer},
    {"cluster", MFn::kCluster, "geometryFilter",
     "weightList/wl[]{weights/w[]:double=1} -relative/rel:bool -matrix/ma:matrix -bindPreMatrix/bpm:matrix "
     "-geomMatrix/gm[]:matrix"},
    {"jointCluster", MFn::kJointCluster, "geometryFilter",
     "weightList/wl[]{weights/w[]:double=1} -relative/rel:bool -matrix/ma:matrix -bindPreMatrix/bpm:matrix "
     "-geomMatrix/gm[]:matrix"},
    {"skinCluster", MFn::kSkinCluster, "geometryFilter",
     "weightList/wl[]{weights/w[]:double} -matrix/ma[]:matrix -bindPreMatrix/bpm[]:matrix "
     "-geomMatrix/gm:matrix "
     "-normalizeWeights/nw:bool=1",
     ComputeSkinCluster},
    {"blendShape", MFn::kBlendShape, "geometryFilter",
     "weight/w[]:double "
     // For each base, then each weight: the shapes that are reached when the weight is fullWeight.
     "targetBase/tb[]{targetWeight/tw[]{target/tg[]{-targetGeometry/tge:data -fullWeight/fw:double=1}}}",
     ComputeBlendShape},
    {"wrap", MFn::kWrap, "geometryFilter", "-driver/dr:data"},
    {"polySmoothFacet", MFn::kPolySmoothFacet, "node",
     "-inGeometry/ing:data @-outGeometry/oug:data -divisions/dv:int=1", ComputeShape},
    {"groupId", MFn::kGeneric, "node", "-groupId/id:int"},
    {"pose", MFn::kPose, "node", "-members/m[]:message -worldMatrix/wm[]:matrix -bindPose/bp:bool"},

    // Sets and shading.
    {"set", MFn::kSet, "node",
     "-memberList/mls:data -restriction/res:int -deformers/def[]:message -surfaceShader/ss:color"},
    {"shaderList", MFn::kGeneric, "node", "-shaders/s[]:message"},
    {"shader", MFn::kShader, "node", "color/c:color=0.5 outColor/oc:color"},
    {"lambert", MFn::kLambertShader, "shader", "transparency/tra:color ambientColor/amc:color"},
    {"reflect", MFn::kReflectShader, "lambert", "specularColor/sc:color=0.5"},
    {"phong", MFn::kPhongShader, "reflect", "cosinePower/cp:double=20"},
    {"file", MFn::kFileTexture, "node",
     "-fileTextureName/ftn:text uv/uv{uCoord/u:double vCoord/v:double} outColor/oc:color -uvLink/uvl[]:text"},
    {"place2dTexture", MFn::kPlacement, "node",
     "offsetU/ofu:double offsetV/ofv:double repeatU/reu:double=1 repeatV/rev:double=1 rotateFrame/rof:angle "
     "rotateUV/ruv:angle translateFrameU/tfu:double translateFrameV/tfv:double outUV/o{outU/ou:double "
     "outV/ov:double}"},
    {"layeredTexture", MFn::kLayeredTexture, "node",
     "inputs/cs[]{color/c:color alpha/a:double=1 blendMode/bm:short} outColor/oc:color"},

    // The character solver's nodes are stored data.
    {"zelEffector", MFn::kZelEffector, "transform",
     "-markerLook:int radius:double=1 pivotOffset:double3 reachTranslation:double reachRotation:double "
     "-effectorID:int -pivots[]:message -#effColor:color=1,0,0 -#effAlpha:float=1"},
    {"zelPivot", MFn::kZelPivot, "transform", ""},
    {"zelHandle", MFn::kZelHandle, "transform",
     "-joints/jts[]:message -fkjoints/fkj[]:message -stancePoseMatrix/spm[]:matrix -effectors/efs[]:message "
     "-usingKV55Rig/kvr:bool -expertMode/exm:bool -activate/act:bool=1"},
};

struct TypeWord {
    const char* word;
    Attribute::Type type;
    Attribute::Type childType;
};

const TypeWord kTypeWords[] = {
    {"bool", Attribute::Bool, {}},
    {"short", Attribute::Short, {}},
    {"int", Attribute::Int, {}},
    {"float", Attribute::Float, {}},
    {"double", Attribute::Double, {}},
    {"angle", Attribute::Angle, {}},
    {"distance", Attribute::Distance, {}},
    {"time", Attribute::Time, {}},
    {"enum", Attribute::Enum, {}},
    {"text", Attribute::Text, {}},
    {"matrix", Attribute::Matrix, {}},
    {"message", Attribute::Message, {}},
    {"data", Attribute::Data, {}},
    {"double3", Attribute::Double3, Attribute::Double},
    {"angle3", Attribute::Double3, Attribute::Angle},
    {"distance3", Attribute::Double3, Attribute::Distance},
    {"bool3", Attribute::Double3, Attribute::Bool},
    {"color", Attribute::Float3, Attribute::Float},
};

/// Reads the attributes of one row.
class AttributeReader {
public:
    explicit AttributeReader(std::string_view text) : mText(text) {}

    std::vector<std::shared_ptr<Attribute>> ReadAll() {
        std::vector<std::shared_ptr<Attribute>> attributes;
        while (SkipBlanks() && mText.front() != '}')
            attributes.push_back(Read());
        return attributes;
    }

private:
    bool SkipBlanks() {
        while (!mText.empty() && mText.front() == ' ')
            mText.remove_prefix(1);
        return !mText.empty();
    }

    bool Take(std::string_view mark) {
        if (!mText.starts_with(mark))
            return false;
        mText.remove_prefix(mark.size());
        return true;
    }

    std::string TakeUntil(const char* ends) {
        const auto length = std::min(mText.find_first_of(ends), mText.size());
        const std::string word(mText.substr(0, length));
        mText.remove_prefix(length);
        return word;
    }

    std::shared_ptr<Attribute> Read() {
        auto attribute = std::make_shared<Attribute>();
        attribute->isFixed = true;
        attribute->isComputed = Take("@");
        attribute->isKeyable = !Take("-");
        attribute->name = TakeUntil("/[:{");
        attribute->shortName = Take("/") ? TakeUntil("[:{") : attribute->name;
        attribute->isArray = Take("[]");

        if (Take("{")) {
            attribute->type = Attribute::Compound;
            attribute->children = ReadAll();
            Take("}");
        } else {
            Take(":");
            const std::string type = TakeUntil("= }");
            SetType(*attribute, type, Take("=") ? TakeUntil(" }") : "");
        }
        for (auto& child : attribute->children)
            child->parent = attribute;
        return attribute;
    }

    void SetType(Attribute& attribute, const std::string& word, const std::string& defaults) {
        for (const TypeWord& row : kTypeWords) {
            if (word != row.word)
                continue;
            attribute.type = row.type;
            attribute.isColor = word == "color";
            if (row.childType)
                AddAxes(attribute, row.childType, defaults);
            else
                SetDefault(attribute, defaults);
            if (attribute.shortName.starts_with('#'))
                attribute.shortName = attribute.name;
            return;
        }
        throw std::logic_error("unknown attribute type " + word);
    }

    /// One default counts for all three children.
    void AddAxes(Attribute& attribute, Attribute::Type type, const std::string& defaults) {
        std::istringstream words(defaults);
        std::string word;
        for (const char axis : std::string_view(attribute.isColor ? "RGB" : "XYZ")) {
            std::getline(words, word, ',');
            auto child = std::make_shared<Attribute>();
            child->name = attribute.name + axis;
            const bool hasShortName = attribute.shortName != attribute.name;
            child->shortName = hasShortName ? attribute.shortName + char(std::tolower(axis)) : child->name;
            if (child->shortName.starts_with('#') && hasShortName)
                child->shortName.erase(0, 1);
            child->type = type;
            child->isFixed = true;
            child->isKeyable = attribute.isKeyable;
            SetDefault(*child, word);
            attribute.children.push_back(child);
        }
    }

    static void SetDefault(Attribute& attribute, const std::string& text) {
        if (attribute.type == Attribute::Text)
            attribute.defaultValue = text;
        else if (attribute.type == Attribute::Matrix)
            attribute.defaultValue = MMatrix();
        else if (attribute.type == Attribute::Message || attribute.type == Attribute::Data)
            attribute.defaultValue = std::shared_ptr<Object>();
        else
            attribute.defaultValue = text.empty() ? 0.0 : ReadNumber(text);
        attribute.isKeyable = attribute.isKeyable && attribute.IsNumber();
    }

    std::string_view mText;
};

struct TypeAttributes {
    std::vector<std::shared_ptr<Attribute>> all;
    std::unordered_map<std::string_view, std::shared_ptr<Attribute>> byName;
};

/// Outer attributes go before those inside them.
void Index(const std::vector<std::shared_ptr<Attribute>>& attributes, TypeAttributes& known) {
    for (const auto& attribute : attributes) {
        known.byName.emplace(attribute->name, attribute);
        known.byName.emplace(attribute->shortName, attribute);
    }
    for (const auto& attribute : attributes)
        Index(attribute->children, known);
}

const TypeAttributes& GetTypeAttributes(const NodeType& type) {
    static std::unordered_map<const NodeType*, TypeAttributes> known;
    const auto found = known.find(&type);
    if (found != known.end())
        return found->second;

    TypeAttributes attributes;
    if (const NodeType* base = FindBase(type))
        attributes.all = GetTypeAttributes(*base).all;
    for (auto& attribute : AttributeReader(type.attributes).ReadAll())
        attributes.all.push_back(attribute);
    Index(attributes.all, attributes);
    return known[&type] = std::move(attributes);
}

/// Every kind with every kind that it is built on, sorted.
std::vector<std::pair<int, int>> MakeKindTable() {
    std::vector<std::pair<int, int>> table;
    for (const NodeType& type : kTypes)
        for (const NodeType* base = FindBase(type); base; base = FindBase(*base))
            table.emplace_back(type.kind, base->kind);
    std::sort(table.begin(), table.end());
    return table;
}

} // namespace

const NodeType* FindNodeType(std::string_view name) {
    for (const NodeType& type : kTypes)
        if (name == type.name)
            return &type;
    return nullptr;
}

const NodeType* FindBase(const NodeType& type) {
    static const auto bases = [] {
        std::vector<const NodeType*> found;
        for (const NodeType& each : kTypes)
            found.push_back(each.base ? FindNodeType(each.base) : nullptr);
        return found;
    }();
    return bases[std::size_t(&type - kTypes)];
}

unsigned GetTypeId(const NodeType& type) { return unsigned(&type - kTypes) + 1; }

const std::vector<std::shared_ptr<Attribute>>& GetAttributes(const NodeType& type) {
    return GetTypeAttributes(type).all;
}

std::shared_ptr<Attribute> FindAttribute(const NodeType& type, std::string_view name) {
    const auto& names = GetTypeAttributes(type).byName;
    const auto found = names.find(name);
    return found == names.end() ? nullptr : found->second;
}

bool IsKindOf(int kind, int base) {
    static const auto table = MakeKindTable();
    return kind == base || std::binary_search(table.begin(), table.end(), std::pair(kind, base));
}

} // namespace tavo
