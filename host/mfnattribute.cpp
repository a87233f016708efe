/*
 * Creates attribute descriptions and the string, matrix and component data that API handles carry,
 * and answers questions about them. A create method builds a shared object and keeps it in
 * mObject, which the other methods of the same class then read or change. Compound attributes own
 * one child per axis, and the shared helpers SetLimit and SetFlag write to the parent and its
 * children alike. Attributes marked isFixed refuse changes. Defaults are kept as a double or a
 * text, with angles in radians, distances in centimeters and times in seconds when they come
 * through the unit overloads.
 */
#include "host/api/mfnattribute.h"

#include "host/api/mfndata.h"
#include "host/call.h"

#include <algorithm>

using namespace tavo;

namespace {

// Common start of the create methods. The result is not yet attached to a parent.
std::shared_ptr<Attribute> MakeAttribute(const MString& name, const MString& shortName, Attribute::Type type,
                                         const Value& defaultValue) {
    auto attribute = std::make_shared<Attribute>();
    attribute->name = name.asChar();
    // An empty short name falls back to the long one, so the attribute has a usable short name
    // either way.
    attribute->shortName = shortName.length() ? shortName.asChar() : name.asChar();
    attribute->type = type;
    attribute->defaultValue = defaultValue;
    return attribute;
}

// Adds one child per letter of axes, with the letter appended to both names. An attribute "size"
// with short name "s" and axes "XY" gets the children sizeX (sX) and sizeY (sY), each with the
// same type and default.
void AddChildren(const std::shared_ptr<Attribute>& attribute, const char* axes, Attribute::Type type,
                 double value) {
    for (const char* axis = axes; *axis; axis++) {
        const std::string end(1, *axis);
        auto child = MakeAttribute(attribute->name + end, attribute->shortName + end, type, value);
        // The child refers to its parent weakly, as parent() shows by locking it, while the parent
        // owns the child. Strong links both ways would keep the two alive forever.
        child->parent = attribute;
        attribute->children.push_back(child);
    }
}

/// One of the limits of an attribute. A compound answers with its first component's.
using Limit = std::optional<double> Attribute::*;

// The limit is passed as a pointer to a member, so one function serves the hard and soft limits.
// It fails for an unset limit as well as for an object that is no attribute, and then leaves value
// alone. The default for caller is evaluated where the function is called, so Allow receives the
// place in the API method and not this helper.
MStatus GetLimit(const MObject& object, Limit limit, double& value,
                 std::source_location caller = std::source_location::current()) {
    MStatus status;
    const auto* attribute = Get<Attribute>(object);
    // SetLimit gives the children of a compound the same limit, so the first one can speak for
    // them.
    const auto* holder =
        attribute && !attribute->children.empty() ? attribute->children.front().get() : attribute;
    if (Allow(holder && (holder->*limit).has_value(), &status, MStatus::kFailure, caller))
        value = *(holder->*limit);
    return status;
}

// An unset limit is a valid answer here: the result is false, but the caller's status reports a
// failure only for a null object. The status from GetLimit is used for its truth value and then
// dropped.
bool HasLimit(const MObject& object, Limit limit, MStatus* status,
              std::source_location caller = std::source_location::current()) {
    double value;
    // Takes the outer caller, since two checks follow for what is a single API call.
    const OneCall call(caller);
    return Allow(!object.isNull(), status, MStatus::kFailure, caller) &&
           GetLimit(object, limit, value, caller);
}

// Stores the number as given, without unit conversion, and overwrites a limit that was set before.
MStatus SetLimit(const MObject& object, Limit limit, double value,
                 std::source_location caller = std::source_location::current()) {
    MStatus status;
    auto* attribute = Get<Attribute>(object);
    if (!Allow(attribute && !attribute->isFixed, &status, MStatus::kFailure, caller))
        return status;
    attribute->*limit = value;
    // Children can be used as attributes of their own, so they need the limit too. For a simple
    // attribute the list is empty and the loop does nothing.
    for (auto& child : attribute->children)
        (*child).*limit = value;
    return status;
}

// A default that is not a number, such as a text, reads as 0.
double GetDefaultNumber(const Attribute& attribute) {
    const auto* number = std::get_if<double>(&attribute.defaultValue);
    return number ? *number : 0;
}

// The counterpart of SetLimit for the boolean members: it refuses fixed attributes and copies the
// flag to the children, so hiding a compound also hides its components.
MStatus SetFlag(const MObject& object, bool Attribute::*flag, bool value,
                std::source_location caller = std::source_location::current()) {
    MStatus status;
    auto* attribute = Get<Attribute>(object);
    if (!Allow(attribute && !attribute->isFixed, &status, MStatus::kFailure, caller))
        return status;
    attribute->*flag = value;
    for (auto& child : attribute->children)
        (*child).*flag = value;
    return status;
}

} // namespace

// An object that is no attribute leaves mObject null. The other methods rely on this: after their
// null check they use the attribute without testing its kind.
MFnAttribute::MFnAttribute(const MObject& attribute, MStatus* status) {
    if (Allow(Get<Attribute>(attribute), status))
        mObject = attribute;
}

MString MFnAttribute::name(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? Get<Attribute>(mObject)->name : "";
}

MString MFnAttribute::shortName(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? Get<Attribute>(mObject)->shortName : "";
}

// A top-level attribute has no parent to lock, so the result is an empty object while the status
// still reports success.
MObject MFnAttribute::parent(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? MObject(Get<Attribute>(mObject)->parent.lock()) : MObject();
}

bool MFnAttribute::isHidden(MStatus* status) const {
    return Allow(!mObject.isNull(), status) && Get<Attribute>(mObject)->isHidden;
}

MStatus MFnAttribute::setHidden(bool hidden) { return SetFlag(mObject, &Attribute::isHidden, hidden); }

bool MFnAttribute::isKeyable(MStatus* status) const {
    return Allow(!mObject.isNull(), status) && Get<Attribute>(mObject)->isKeyable;
}

MStatus MFnAttribute::setKeyable(bool keyable) { return SetFlag(mObject, &Attribute::isKeyable, keyable); }

MStatus MFnAttribute::setConnectable(bool connectable) {
    return SetFlag(mObject, &Attribute::isConnectable, connectable);
}

MStatus MFnAttribute::setStorable(bool storable) {
    return SetFlag(mObject, &Attribute::isStorable, storable);
}

MStatus MFnAttribute::setInternal(bool internal) {
    return SetFlag(mObject, &Attribute::isInternal, internal);
}

bool MFnAttribute::isUsedAsColor(MStatus* status) const {
    return Allow(!mObject.isNull(), status) && Get<Attribute>(mObject)->isColor;
}

// Accepts seven scalar types and three compound ones; other types are refused and mObject keeps
// what it held.
MObject MFnNumericAttribute::create(const MString& name, const MString& shortName, MFnNumericData::Type type,
                                    double defaultValue, MStatus* status) {
    const bool isCompound = type == MFnNumericData::k2Float || type == MFnNumericData::k3Float ||
                            type == MFnNumericData::k3Double;
    const bool isNumber = type == MFnNumericData::kBoolean || type == MFnNumericData::kByte ||
                          type == MFnNumericData::kChar || type == MFnNumericData::kShort ||
                          type == MFnNumericData::kLong || type == MFnNumericData::kFloat ||
                          type == MFnNumericData::kDouble;
    if (!Allow(isCompound || isNumber, status))
        return {};
    // The cast requires Attribute::Type and MFnNumericData::Type to use the same numbers for these
    // types. unitType casts back the same way, so a change to one enumeration must be matched in
    // the other.
    const auto attribute = MakeAttribute(name, shortName, Attribute::Type(type), defaultValue);
    // The default goes to each component: k3Float with default 1 makes X, Y and Z children of type
    // Float that each start at 1. Only k3Double gets Double children.
    if (isCompound)
        AddChildren(attribute, type == MFnNumericData::k2Float ? "XY" : "XYZ",
                    type == MFnNumericData::k3Double ? Attribute::Double : Attribute::Float, defaultValue);
    mObject = MObject(attribute);
    return mObject;
}

MObject MFnNumericAttribute::createColor(const MString& name, const MString& shortName, MStatus* status) {
    if (!Allow(true, status))
        return {};
    const auto attribute = MakeAttribute(name, shortName, Attribute::Float3, 0.0);
    // Set on the compound alone; the R, G and B children are plain Float attributes without the
    // flag.
    attribute->isColor = true;
    AddChildren(attribute, "RGB", Attribute::Float, 0);
    mObject = MObject(attribute);
    return mObject;
}

MFnNumericData::Type MFnNumericAttribute::unitType(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? MFnNumericData::Type(Get<Attribute>(mObject)->type)
                                            : MFnNumericData::kInvalid;
}

// Reads the attribute's own default. For the components of a compound use the overload with three
// numbers, which reads the children.
MStatus MFnNumericAttribute::getDefault(double& value) const {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        value = GetDefaultNumber(*Get<Attribute>(mObject));
    return status;
}

// Works just for attributes with exactly three children, so a scalar or a k2Float attribute fails
// and x, y and z stay as they were.
MStatus MFnNumericAttribute::getDefault(double& x, double& y, double& z) const {
    MStatus status;
    const auto* attribute = Get<Attribute>(mObject);
    if (Allow(attribute && attribute->children.size() == 3, &status)) {
        x = GetDefaultNumber(*attribute->children[0]);
        y = GetDefaultNumber(*attribute->children[1]);
        z = GetDefaultNumber(*attribute->children[2]);
    }
    return status;
}

// Writes to the children, where the getter with three numbers looks. The single default stored on
// the compound itself does not change.
MStatus MFnNumericAttribute::setDefault(double x, double y, double z) {
    MStatus status;
    auto* attribute = Get<Attribute>(mObject);
    if (Allow(attribute && !attribute->isFixed && attribute->children.size() == 3, &status)) {
        attribute->children[0]->defaultValue = x;
        attribute->children[1]->defaultValue = y;
        attribute->children[2]->defaultValue = z;
    }
    return status;
}

bool MFnNumericAttribute::hasMin(MStatus* status) const {
    return HasLimit(mObject, &Attribute::minimum, status);
}

// Fails when no minimum is set, so a failure does not have to mean a bad object; hasMin separates
// the two.
MStatus MFnNumericAttribute::getMin(double& value) const {
    return GetLimit(mObject, &Attribute::minimum, value);
}

MStatus MFnNumericAttribute::setMin(double value) { return SetLimit(mObject, &Attribute::minimum, value); }

bool MFnNumericAttribute::hasMax(MStatus* status) const {
    return HasLimit(mObject, &Attribute::maximum, status);
}

MStatus MFnNumericAttribute::getMax(double& value) const {
    return GetLimit(mObject, &Attribute::maximum, value);
}

MStatus MFnNumericAttribute::setMax(double value) { return SetLimit(mObject, &Attribute::maximum, value); }

bool MFnNumericAttribute::hasSoftMin(MStatus* status) const {
    return HasLimit(mObject, &Attribute::softMinimum, status);
}

MStatus MFnNumericAttribute::getSoftMin(double& value) const {
    return GetLimit(mObject, &Attribute::softMinimum, value);
}

MStatus MFnNumericAttribute::setSoftMin(double value) {
    return SetLimit(mObject, &Attribute::softMinimum, value);
}

bool MFnNumericAttribute::hasSoftMax(MStatus* status) const {
    return HasLimit(mObject, &Attribute::softMaximum, status);
}

MStatus MFnNumericAttribute::getSoftMax(double& value) const {
    return GetLimit(mObject, &Attribute::softMaximum, value);
}

MStatus MFnNumericAttribute::setSoftMax(double value) {
    return SetLimit(mObject, &Attribute::softMaximum, value);
}

// The default must already be in the internal unit. The overloads below convert to it and then
// come here.
MObject MFnUnitAttribute::create(const MString& name, const MString& shortName, Type type,
                                 double defaultValue, MStatus* status) {
    if (!Allow(type != kInvalid, status))
        return {};
    // Indexed by the unit type. The first entry fills the place of kInvalid, which has been
    // refused above, so the order must follow that of the Type enumeration.
    const Attribute::Type types[] = {{}, Attribute::Angle, Attribute::Distance, Attribute::Time};
    mObject = MObject(MakeAttribute(name, shortName, types[type], defaultValue));
    return mObject;
}

// A default of 180 degrees is stored as about 3.1416 radians.
MObject MFnUnitAttribute::create(const MString& name, const MString& shortName, const MAngle& defaultValue,
                                 MStatus* status) {
    return create(name, shortName, kAngle, defaultValue.as(MAngle::kRadians), status);
}

// A default of 2 meters is stored as 200 centimeters.
MObject MFnUnitAttribute::create(const MString& name, const MString& shortName, const MDistance& defaultValue,
                                 MStatus* status) {
    return create(name, shortName, kDistance, defaultValue.as(MDistance::kCentimeters), status);
}

MObject MFnUnitAttribute::create(const MString& name, const MString& shortName, const MTime& defaultValue,
                                 MStatus* status) {
    return create(name, shortName, kTime, defaultValue.as(MTime::kSeconds), status);
}

// Reverses the table in create by arithmetic: Attribute::Angle gives 1, the type right after it
// gives 2 and the next gives 3. This needs Angle, Distance and Time to be consecutive and in that
// order.
MFnUnitAttribute::Type MFnUnitAttribute::unitType(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? Type(Get<Attribute>(mObject)->type - Attribute::Angle + 1)
                                            : kInvalid;
}

// The number comes back in the internal unit, not in the unit of the object passed to create.
MStatus MFnUnitAttribute::getDefault(double& value) const {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        value = GetDefaultNumber(*Get<Attribute>(mObject));
    return status;
}

// Takes the limit in the same internal unit as the default, because SetLimit does not convert.
MStatus MFnUnitAttribute::setMin(double value) { return SetLimit(mObject, &Attribute::minimum, value); }

MStatus MFnUnitAttribute::setMax(double value) { return SetLimit(mObject, &Attribute::maximum, value); }

// Starts without fields; these come from addField, and until then getMin and getMax fail. The
// default is widened to double because GetDefaultNumber reads no other kind of number.
MObject MFnEnumAttribute::create(const MString& name, const MString& shortName, short defaultValue,
                                 MStatus* status) {
    if (!Allow(true, status))
        return {};
    mObject = MObject(MakeAttribute(name, shortName, Attribute::Enum, double(defaultValue)));
    return mObject;
}

// Fields are kept in the order of the calls, and repeated values or names are not filtered out.
// Lookups return the first match.
MStatus MFnEnumAttribute::addField(const MString& name, short value) {
    MStatus status;
    auto* attribute = Get<Attribute>(mObject);
    if (Allow(attribute && !attribute->isFixed, &status))
        attribute->fields.emplace_back(value, name.asChar());
    return status;
}

// Fields need not be sorted by value, hence the search. Pairs compare by value first: with (2,
// "high") and (0, "low") the result is 0, whatever the order in which they were added.
MStatus MFnEnumAttribute::getMin(short& value) const {
    MStatus status;
    const auto* attribute = Get<Attribute>(mObject);
    if (Allow(attribute && !attribute->fields.empty(), &status))
        value = short(std::min_element(attribute->fields.begin(), attribute->fields.end())->first);
    return status;
}

MStatus MFnEnumAttribute::getMax(short& value) const {
    MStatus status;
    const auto* attribute = Get<Attribute>(mObject);
    if (Allow(attribute && !attribute->fields.empty(), &status))
        value = short(std::max_element(attribute->fields.begin(), attribute->fields.end())->first);
    return status;
}

MString MFnEnumAttribute::fieldName(short value, MStatus* status) const {
    if (const auto* attribute = Get<Attribute>(mObject))
        for (const auto& field : attribute->fields)
            if (field.first == value)
                return Allow(true, status) ? field.second : "";
    // Reached for a missing attribute and for a value that no field has; the check serves just to
    // report the failure.
    Allow(false, status);
    return "";
}

// Returns the value of the field, not its position in the list. A field may itself have the value
// -1, so the status is what tells a failure.
short MFnEnumAttribute::fieldIndex(const MString& name, MStatus* status) const {
    if (const auto* attribute = Get<Attribute>(mObject))
        for (const auto& field : attribute->fields)
            if (name == field.second.c_str())
                return Allow(true, status) ? short(field.first) : short(-1);
    Allow(false, status);
    return -1;
}

MStatus MFnEnumAttribute::getDefault(short& value) const {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        value = short(GetDefaultNumber(*Get<Attribute>(mObject)));
    return status;
}

// Supports text attributes alone. Default data that holds no text is not an error and gives an
// empty default.
MObject MFnTypedAttribute::create(const MString& name, const MString& shortName, MFnData::Type type,
                                  const MObject& defaultData, MStatus* status) {
    if (!Allow(type == MFnData::kString, status))
        return {};
    const auto* text = Get<TextData>(defaultData);
    // The fallback must be a string and not a number, since getDefault looks for the text
    // alternative of the value.
    mObject = MObject(MakeAttribute(name, shortName, Attribute::Text, text ? text->text : std::string()));
    return mObject;
}

// Any type other than Text is reported as a mesh, so this is meaningful only for typed attributes.
MFnData::Type MFnTypedAttribute::attrType(MStatus* status) const {
    if (!Allow(!mObject.isNull(), status))
        return MFnData::kInvalid;
    return Get<Attribute>(mObject)->type == Attribute::Text ? MFnData::kString : MFnData::kMesh;
}

// Wraps the text in a new data object, so the caller does not get a handle to the attribute's own
// default. Numeric defaults fail and leave data unchanged.
MStatus MFnTypedAttribute::getDefault(MObject& data) const {
    MStatus status;
    const auto* attribute = Get<Attribute>(mObject);
    const auto* text = attribute ? std::get_if<std::string>(&attribute->defaultValue) : nullptr;
    if (Allow(text, &status))
        data = MObject(std::make_shared<TextData>(*text));
    return status;
}

// If the call is refused, the object held before is kept and returned.
MObject MFnStringData::create(const MString& text, MStatus* status) {
    if (Allow(true, status))
        mObject = MObject(std::make_shared<TextData>(text.asChar()));
    return mObject;
}

MString MFnStringData::string(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? Get<TextData>(mObject)->text : "";
}

MObject MFnMatrixData::create(const MMatrix& matrix, MStatus* status) {
    if (Allow(true, status))
        mObject = MObject(std::make_shared<MatrixData>(matrix));
    return mObject;
}

MMatrix MFnMatrixData::matrix(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? Get<MatrixData>(mObject)->matrix : MMatrix();
}

// Changes the data in place instead of making a new object, so other handles that share it see the
// new matrix.
MStatus MFnMatrixData::set(const MMatrix& matrix) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        Get<MatrixData>(mObject)->matrix = matrix;
    return status;
}

// Counts entries, so an element that was added twice counts twice.
int MFnComponent::elementCount(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? int(Get<Component>(mObject)->elements.size()) : 0;
}

// A mesh vertex or polygon needs a single index; surface points need two and belong to
// MFnDoubleIndexedComponent.
MObject MFnSingleIndexedComponent::create(MFn::Type kind, MStatus* status) {
    const bool isSingle = kind == MFn::kMeshVertexComponent || kind == MFn::kMeshPolygonComponent;
    if (Allow(isSingle, status))
        mObject = MObject(std::make_shared<Component>(kind));
    return mObject;
}

/// Adds the elements unless one is negative.
static bool Append(const MObject& object, const std::vector<Component::Element>& added) {
    auto* component = Get<Component>(object);
    // Checks the whole list before inserting, so a failure changes nothing: adding 3, -1, 5 adds
    // none of them. An empty list succeeds if the component exists.
    const bool fits = component && std::all_of(added.begin(), added.end(), [](const auto& element) {
                          return element.first >= 0 && element.second >= 0;
                      });
    if (fits)
        component->elements.insert(component->elements.end(), added.begin(), added.end());
    return fits;
}

MStatus MFnSingleIndexedComponent::addElement(int element) {
    MStatus status;
    // A refusal by Allow returns the status it has set, while a refusal by Append is turned into
    // kFailure.
    return Allow(true, &status) && !Append(mObject, {{element, 0}}) ? MStatus::kFailure : status;
}

MStatus MFnSingleIndexedComponent::addElements(const MIntArray& elements) {
    MStatus status;
    std::vector<Component::Element> added;
    // Single indices are stored as pairs with 0 in second place, which is what GetPoints in the
    // deformer code expects for shapes that are not surfaces.
    for (const int element : elements)
        added.emplace_back(element, 0);
    return Allow(true, &status) && !Append(mObject, added) ? MStatus::kFailure : status;
}

// Replaces the elements instead of adding to them: 4 gives 0, 1, 2, 3, and 0 leaves the component
// empty.
MStatus MFnSingleIndexedComponent::setCompleteData(int count) {
    MStatus status;
    if (!Allow(!mObject.isNull() && count >= 0, &status))
        return status;
    auto& elements = Get<Component>(mObject)->elements;
    elements.clear();
    for (int i = 0; i < count; i++)
        elements.emplace_back(i, 0);
    return status;
}

MObject MFnDoubleIndexedComponent::create(MFn::Type kind, MStatus* status) {
    if (Allow(kind == MFn::kSurfacePointComponent, status))
        mObject = MObject(std::make_shared<Component>(kind));
    return mObject;
}

MStatus MFnDoubleIndexedComponent::addElement(int u, int v) {
    MStatus status;
    return Allow(true, &status) && !Append(mObject, {{u, v}}) ? MStatus::kFailure : status;
}

MStatus MFnDoubleIndexedComponent::setCompleteData(int countU, int countV) {
    MStatus status;
    if (!Allow(!mObject.isNull() && countU >= 0 && countV >= 0, &status))
        return status;
    auto& elements = Get<Component>(mObject)->elements;
    elements.clear();
    // The second index runs fastest: counts of 2 and 3 give (0,0), (0,1), (0,2), (1,0), (1,1),
    // (1,2). A count of 0 in either direction gives no elements.
    for (int u = 0; u < countU; u++)
        for (int v = 0; v < countV; v++)
            elements.emplace_back(u, v);
    return status;
}
