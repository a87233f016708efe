#pragma once

#include "kobject/kpropertylist.h"
#include "ozafilesdk/constraints/kozaconstraintproperty.h"
#include "ozafilesdk/nodes/kozaobjecttypes.h"

#include <memory>
#include <vector>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KPropertyObjectList;

class KOzaEntity;

/// Ties an object of the scene to others: it follows them, each with its weight, or solves for them. The SDK
/// only describes constraints; the host evaluates them.
///
/// The manager makes one of each type (KOzaSdkManager::CreateKOzaConstraint) and owns it; KOzaScene puts it
/// into a scene. A character is a constraint too.
///
/// A constraint refers to other objects through object lists among its properties, which hold the property
/// handlers of these objects. Files put anything there, so an object that is asked for may be null although
/// the list has that entry.
class KOzaConstraint : public KOzaTakeNodeContainer, private IKOzaReferrer {
public:
    using EConstraintType = EOzaConstraintType;

    KOzaConstraint(KOzaSdkManager& manager, const char* name);
    ~KOzaConstraint() override;

    /// The class by which connections to constraints of all types are told. Each type has its own as well.
    static int GetClassID() { return KOzaConstraintProperty::ClassId; }

    virtual EConstraintType GetConstraintType() const = 0;
    ENameSpace GetNameSpace() const override { return eConstraintNameSpace; }
    /// The name of the type, as files hold it.
    KString GetTypeName() override;
    KStringList GetTypeFlags() override;

    /// How much of the constraint counts, in percent.
    void SetWeight(double weight);
    /// Moves the constrained object away from where its sources put it. Only some types have one offset for
    /// all sources; the others ignore it.
    virtual void SetOffset(const KOzaVector4&) {}

    /// The object that follows; null for none and for types that have other names for it.
    void SetConstrainedObject(KOzaObject* object);
    KOzaObject* GetConstrainedObject();

    // The sources: the objects that are followed, or those that the pole vector points to. Each has a weight
    // in percent of its own, and for a parent constraint offsets of its own, as animated properties of the
    // constraint.

    /// An object that is added again counts twice, and gets the new weight.
    void AddConstraintSource(KOzaObject* source, double weight);
    int GetConstraintSourceCount();
    KOzaObject* GetConstraintSource(int index);
    /// 100 for an object that was never a source.
    double GetSourceWeight(KOzaObject* source);

    using ESourceValue = EOzaSourceValue;
    using enum EOzaSourceValue;
    /// The property of a source's value; null when it has none.
    KProperty* FindSourceProperty(KOzaObject* source, ESourceValue value);
    /// The curve of a source's value in a take of the constraint, for offsets that of one component; null
    /// when there is none.
    KFCurve* GetSourceCurve(KOzaObject* source, ESourceValue value, const KOzaTakeNode* takeNode,
                            int component = 0) override;

    /// Files connect a source to its values by its name. Call it with true before a file is written, when all
    /// objects have the names under which they are stored: the properties and channels of each source are
    /// named after it, and others that have such a name give way. With false, afterwards, all get back the
    /// names that they had; a new source does that too.
    void NameSourceProperties(bool asCurrent);

    /// Moves the constraint from the entity that was set before to another one, or with null to none. Always
    /// true.
    bool SetEntity(KOzaEntity* entity);
    /// The entity set last; putting the constraint into a scene sets none.
    KOzaEntity* GetEntity() const { return mEntity; }

    void AddChannels(KOzaTakeNode* takeNode) override;

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    /// Copies names and takes.
    KOzaConstraint& operator=(const KOzaConstraint& other);

    // What a type has of these.
    virtual KPropertyObjectList* GetConstrainedObjectList() { return nullptr; }
    virtual KPropertyObjectList* GetSourceList() { return nullptr; }
    /// The first so many of ESourceValue.
    virtual int GetSourceValueCount() const { return 1; }

    // Lists that are meant for one object. An object without handler changes nothing.
    static void SetOnlyObject(KPropertyObjectList& list, KOzaObject* object);
    static KOzaObject* GetOnlyObject(KPropertyObjectList& list);

    // Animated values. The curves of the current and the default take follow. A missing property is ignored,
    // and answers the second argument.
    void SetNumber(KProperty* property, double value) { SetAnimatedValue(property, &value); }
    void SetVector(KProperty* property, const KOzaVector4& value) { SetAnimatedValue(property, value); }
    static double GetNumber(KProperty* property, double missing);
    static KOzaVector4 GetVector(KProperty* property, const KOzaVector4& missing);
    KProperty* FindProperty(const char* name) { return GetPropertyHandler()->FindPropertyByName(name); }

private:
    struct Source;
    struct Sources;
    /// By ESourceValue.
    using SourceProperties = ozaplugins_200602_KBaselib::HdlKObjectTemplate<KProperty>[3];

    void ObjectDestroyed(KOzaManaged& object) override;
    void SetAnimatedValue(KProperty* property, const double* components);

    Sources& ChangeSources();
    Source* FindSource(const KOzaPropertyHandler& handler) const;
    Source& RememberSource(KOzaPropertyHandler& handler);
    void RememberStoredSources();
    KProperty* FindStoredProperty(const KOzaObject& source, ESourceValue value);
    void CreateSourceProperties(const KOzaObject& source, SourceProperties& properties);
    std::vector<KOzaPropertyName> ChooseCurrentNames();

    KOzaEntity* mEntity = nullptr;
    KError mError;
    /// Made with the first source that is added.
    std::unique_ptr<Sources> mSources;
};

bool IsConstraintTypeValid(EOzaConstraintType type);
/// The class by which connections to constraints of one type are told; -1 for an invalid type.
int GetConstraintClassIdFromType(EOzaConstraintType type);
/// As files hold it ("Parent-Child"); null for an invalid type.
const char* GetConstraintTypeName(EOzaConstraintType type);

} // namespace ozaplugins_200602
