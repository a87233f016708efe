#pragma once

#include "host/api/mdagpath.h"
#include "host/api/mplug.h"

#include <source_location>

/// Function sets work on an object that they are attached to. Attaching reports by status whether the object
/// is of a fitting kind; when it is not, the set stays empty and its operations fail.
class MFnBase {
public:
    virtual ~MFnBase() = default;

    MObject object(MStatus* status = nullptr) const;

protected:
    bool attach(const MObject& object, MFn::Type kind, MStatus* status,
                std::source_location caller = std::source_location::current());

    MObject mObject;
};

class MFnDependencyNode : public MFnBase {
public:
    enum MAttrClass { kLocalDynamicAttr = 2, kNormalAttr = 3 };

    MFnDependencyNode() = default;
    explicit MFnDependencyNode(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kGeneric, status);
    }

    MString name(MStatus* status = nullptr) const;
    /// Names are unique: answers the name that the node got. Text up to the last ":" is dropped.
    MString setName(const MString& name, MStatus* status = nullptr);
    MString typeName(MStatus* status = nullptr) const;
    MTypeId typeId(MStatus* status = nullptr) const;

    /// By long or short name. The flag asks for plugs in use only, which are all plugs here.
    MPlug findPlug(const MString& name, MStatus* status = nullptr) const;
    MPlug findPlug(const MString& name, bool wantNetworkedPlug, MStatus* status = nullptr) const;
    MPlug findPlug(const MObject& attribute, MStatus* status = nullptr) const;

    MObject attribute(const MString& name, MStatus* status = nullptr) const;
    unsigned attributeCount(MStatus* status = nullptr) const;
    /// Children follow the compound that they belong to.
    MObject attribute(unsigned index, MStatus* status = nullptr) const;
    MAttrClass attributeClass(const MObject& attribute, MStatus* status = nullptr) const;
    /// Fails with kNameTaken when the node has an attribute of one of its names, with kFailure for an unfit
    /// name.
    MStatus addAttribute(const MObject& attribute, MAttrClass type = kLocalDynamicAttr);

    /// The plugs that feed others or are fed. Fails when there are none.
    MStatus getConnections(MPlugArray& plugs) const;

protected:
    double getNumber(const char* attribute, MStatus* status,
                     std::source_location caller = std::source_location::current()) const;
    MStatus setNumber(const char* attribute, double value,
                      std::source_location caller = std::source_location::current());
    MColor getColor(const char* attribute, MStatus* status,
                    std::source_location caller = std::source_location::current()) const;
    MStatus setColor(const char* attribute, const MColor& value,
                     std::source_location caller = std::source_location::current());
};

class MFnDagNode : public MFnDependencyNode {
public:
    MFnDagNode() = default;
    explicit MFnDagNode(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kDagNode, status);
    }
    explicit MFnDagNode(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kDagNode, status);
    }

    /// A null parent stands for the world. A shape there gets a transform, which is then the answer.
    MObject create(const MString& type, const MObject& parent = MObject(), MStatus* status = nullptr);

    /// The path that the set was attached to, or else the first one.
    MStatus getPath(MDagPath& path) const;
    MString fullPathName(MStatus* status = nullptr) const;
    MString partialPathName(MStatus* status = nullptr) const;

    unsigned parentCount(MStatus* status = nullptr) const;
    MObject parent(unsigned index, MStatus* status = nullptr) const;
    unsigned childCount(MStatus* status = nullptr) const;
    MObject child(unsigned index, MStatus* status = nullptr) const;

protected:
    using MFnBase::attach;
    /// A transform's path also fits sets for its shape.
    bool attach(const MDagPath& path, MFn::Type kind, MStatus* status,
                std::source_location caller = std::source_location::current());
    /// A shape gets a transform of its own, which is then the answer, when that is wanted or there is no
    /// parent.
    MObject createNode(const char* type, const MObject& parent, MStatus* status, bool wantTransform = false,
                       std::source_location caller = std::source_location::current());

    MDagPath mPath;
};

class MFnTransform : public MFnDagNode {
public:
    enum LimitType {
        kScaleMinX = 0,
        kRotateMinX = 12,
        kTranslateMinX = 18,
    };

    MFnTransform() = default;
    explicit MFnTransform(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kTransform, status);
    }
    explicit MFnTransform(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kTransform, status);
    }

    MObject create(const MObject& parent = MObject(), MStatus* status = nullptr);

    /// The whole local matrix: pivots, joint orient, rotate axis and scale compensation included.
    MTransformationMatrix transformation(MStatus* status = nullptr) const;

    MVector translation(MSpace::Space space, MStatus* status = nullptr) const;
    MStatus setTranslation(const MVector& translation, MSpace::Space space);

    /// Rotations are the node's own, without joint orient and rotate axis.
    MStatus getRotation(MEulerRotation& rotation) const;
    /// Angles given in another order are turned into the node's own.
    MStatus setRotation(const MEulerRotation& rotation);
    MStatus setRotation(const double rotation[3], MTransformationMatrix::RotationOrder order);
    MStatus getRotationQuaternion(double& x, double& y, double& z, double& w,
                                  MSpace::Space space = MSpace::kTransform) const;
    MStatus setRotationQuaternion(double x, double y, double z, double w,
                                  MSpace::Space space = MSpace::kTransform);
    MTransformationMatrix::RotationOrder rotationOrder(MStatus* status = nullptr) const;
    /// With reorder the angles change and the orientation stays.
    MStatus setRotationOrder(MTransformationMatrix::RotationOrder order, bool reorder);
    /// The rotate axis.
    MQuaternion rotateOrientation(MSpace::Space space, MStatus* status = nullptr) const;

    MStatus getScale(double scale[3]) const;
    MStatus setScale(const double scale[3]);

    /// With balance, the pivot's translation makes up for the change, so that nothing moves.
    MPoint rotatePivot(MSpace::Space space, MStatus* status = nullptr) const;
    MStatus setRotatePivot(const MPoint& point, MSpace::Space space, bool balance);
    MPoint scalePivot(MSpace::Space space, MStatus* status = nullptr) const;
    MStatus setScalePivot(const MPoint& point, MSpace::Space space, bool balance);
    MVector rotatePivotTranslation(MSpace::Space space, MStatus* status = nullptr) const;
    MStatus setRotatePivotTranslation(const MVector& translation, MSpace::Space space);
    MVector scalePivotTranslation(MSpace::Space space, MStatus* status = nullptr) const;
    MStatus setScalePivotTranslation(const MVector& translation, MSpace::Space space);

    /// For each kind X, Y and Z, the minimum before the maximum: kRotateMinX + 3 is the largest rotation
    /// about Y.
    bool isLimited(LimitType type, MStatus* status = nullptr) const;
    double limitValue(LimitType type, MStatus* status = nullptr) const;

private:
    MVector getVector(const char* attribute, MStatus* status,
                      std::source_location caller = std::source_location::current()) const;
    MStatus setVector(const char* attribute, const MVector& value,
                      std::source_location caller = std::source_location::current());
    MStatus setPivot(const char* pivot, const char* translation, const MPoint& point, bool balance,
                     std::source_location caller = std::source_location::current());
};

class MFnIkJoint : public MFnTransform {
public:
    MFnIkJoint() = default;
    explicit MFnIkJoint(const MObject& node, MStatus* status = nullptr) { attach(node, MFn::kJoint, status); }
    explicit MFnIkJoint(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kJoint, status);
    }

    MObject create(const MObject& parent = MObject(), MStatus* status = nullptr);

    /// The rotation about an axis that is not free is locked.
    MStatus getDegreesOfFreedom(bool& x, bool& y, bool& z) const;
    MStatus setDegreesOfFreedom(bool x, bool y, bool z);

    /// The character solver's name for the joint; fails when it has none.
    MStatus getZelJointName(MString& name) const;
};

class MFnIkHandle : public MFnTransform {
public:
    MFnIkHandle() = default;
    explicit MFnIkHandle(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kIkHandle, status);
    }
    explicit MFnIkHandle(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kIkHandle, status);
    }

    /// The handle stands where the end joint does, which drives the "translate" of a new effector.
    MObject create(const MDagPath& startJoint, const MDagPath& endJoint, MStatus* status = nullptr);

    MStatus getStartJoint(MDagPath& path) const;
    MStatus getEffector(MDagPath& path) const;
    MObject solver(MStatus* status = nullptr) const;
    MStatus setSolver(const MObject& solver);
};

/// The character solver's effector.
class MFnZelEffector : public MFnTransform {
public:
    MFnZelEffector() = default;
    explicit MFnZelEffector(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kZelEffector, status);
    }
    explicit MFnZelEffector(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kZelEffector, status);
    }

    MObject create(const MObject& parent = MObject(), MStatus* status = nullptr);

    MStatus getEffColor(float& r, float& g, float& b, float& a) const;
    MVector pivotOffset(MStatus* status = nullptr) const;
    MStatus getAuxEffectors(MDagPathArray& effectors) const;
};

/// A node that animates attributes in their place: it feeds them, and curves feed it.
class MFnCharacter : public MFnDependencyNode {
public:
    explicit MFnCharacter(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kCharacter, status);
    }
};

class MFnCamera : public MFnDagNode {
public:
    enum FilmFit { kFillFilmFit, kHorizontalFilmFit, kVerticalFilmFit, kOverscanFilmFit };

    MFnCamera() = default;
    explicit MFnCamera(const MObject& node, MStatus* status = nullptr) { attach(node, MFn::kCamera, status); }
    explicit MFnCamera(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kCamera, status);
    }

    double focalLength(MStatus* s = nullptr) const { return getNumber("focalLength", s); }
    MStatus setFocalLength(double value) { return setNumber("focalLength", value); }
    double lensSqueezeRatio(MStatus* s = nullptr) const { return getNumber("lensSqueezeRatio", s); }
    MStatus setLensSqueezeRatio(double value) { return setNumber("lensSqueezeRatio", value); }
    double nearClippingPlane(MStatus* s = nullptr) const { return getNumber("nearClipPlane", s); }
    MStatus setNearClippingPlane(double value) { return setNumber("nearClipPlane", value); }
    double farClippingPlane(MStatus* s = nullptr) const { return getNumber("farClipPlane", s); }
    MStatus setFarClippingPlane(double value) { return setNumber("farClipPlane", value); }
    MStatus setManualClippingPlanes(bool manual) { return setNumber("manualClipping", manual); }
    /// Apertures are inches.
    double horizontalFilmAperture(MStatus* s = nullptr) const {
        return getNumber("horizontalFilmAperture", s);
    }
    MStatus setHorizontalFilmAperture(double value) { return setNumber("horizontalFilmAperture", value); }
    double verticalFilmAperture(MStatus* s = nullptr) const { return getNumber("verticalFilmAperture", s); }
    MStatus setVerticalFilmAperture(double value) { return setNumber("verticalFilmAperture", value); }
    FilmFit filmFit(MStatus* s = nullptr) const { return FilmFit(int(getNumber("filmFit", s))); }
    MStatus setFilmFit(FilmFit fit) { return setNumber("filmFit", fit); }
    double focusDistance(MStatus* s = nullptr) const { return getNumber("focusDistance", s); }
    MStatus setFocusDistance(double value) { return setNumber("focusDistance", value); }
    bool isOrtho(MStatus* s = nullptr) const { return getNumber("orthographic", s) != 0; }
    MStatus setIsOrtho(bool ortho) { return setNumber("orthographic", ortho); }

    MVector upDirection(MSpace::Space space, MStatus* status = nullptr) const;
};

class MFnLight : public MFnDagNode {
public:
    MFnLight() = default;
    explicit MFnLight(const MObject& node, MStatus* status = nullptr) { attach(node, MFn::kLight, status); }
    explicit MFnLight(const MDagPath& path, MStatus* status = nullptr) { attach(path, MFn::kLight, status); }

    MColor color(MStatus* status = nullptr) const { return getColor("color", status); }
    MStatus setColor(const MColor& value) { return MFnDependencyNode::setColor("color", value); }
    double intensity(MStatus* status = nullptr) const { return getNumber("intensity", status); }
    MStatus setIntensity(double value) { return setNumber("intensity", value); }

protected:
    /// The answer is the shape.
    MObject createLight(const char* type, const MObject& parent, bool wantTransform, MStatus* status,
                        std::source_location caller = std::source_location::current());
};

class MFnPointLight : public MFnLight {
public:
    MFnPointLight() = default;
    explicit MFnPointLight(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kPointLight, status);
    }
    explicit MFnPointLight(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kPointLight, status);
    }

    MObject create(const MObject& parent, bool wantTransform, MStatus* status = nullptr) {
        return createLight("pointLight", parent, wantTransform, status);
    }
};

class MFnDirectionalLight : public MFnLight {
public:
    MFnDirectionalLight() = default;
    explicit MFnDirectionalLight(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kDirectionalLight, status);
    }
    explicit MFnDirectionalLight(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kDirectionalLight, status);
    }

    MObject create(const MObject& parent, bool wantTransform, MStatus* status = nullptr) {
        return createLight("directionalLight", parent, wantTransform, status);
    }
};

class MFnSpotLight : public MFnLight {
public:
    MFnSpotLight() = default;
    explicit MFnSpotLight(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kSpotLight, status);
    }
    explicit MFnSpotLight(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kSpotLight, status);
    }

    MObject create(const MObject& parent, bool wantTransform, MStatus* status = nullptr) {
        return createLight("spotLight", parent, wantTransform, status);
    }

    /// Radians.
    double coneAngle(MStatus* status = nullptr) const { return getNumber("coneAngle", status); }
    MStatus setConeAngle(double angle) { return setNumber("coneAngle", angle); }
};

class MFnLambertShader : public MFnDependencyNode {
public:
    MFnLambertShader() = default;
    explicit MFnLambertShader(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kLambertShader, status);
    }

    MColor color(MStatus* status = nullptr) const { return getColor("color", status); }
    MStatus setColor(const MColor& value) { return MFnDependencyNode::setColor("color", value); }
    MColor transparency(MStatus* status = nullptr) const { return getColor("transparency", status); }
    MStatus setTransparency(const MColor& value) {
        return MFnDependencyNode::setColor("transparency", value);
    }
    MColor ambientColor(MStatus* status = nullptr) const { return getColor("ambientColor", status); }
    MStatus setAmbientColor(const MColor& value) {
        return MFnDependencyNode::setColor("ambientColor", value);
    }
};

class MFnReflectShader : public MFnLambertShader {
public:
    MFnReflectShader() = default;
    explicit MFnReflectShader(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kReflectShader, status);
    }

    MColor specularColor(MStatus* status = nullptr) const { return getColor("specularColor", status); }
    MStatus setSpecularColor(const MColor& value) {
        return MFnDependencyNode::setColor("specularColor", value);
    }
};

class MFnPhongShader : public MFnReflectShader {
public:
    MFnPhongShader() = default;
    explicit MFnPhongShader(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kPhongShader, status);
    }

    /// The flag adds the shader to the host's default shader list.
    MObject create(bool addToList = true, MStatus* status = nullptr);

    double cosPower(MStatus* status = nullptr) const { return getNumber("cosinePower", status); }
    MStatus setCosPower(double value) { return setNumber("cosinePower", value); }
};
