/*
 * Creates and destroys the properties of a handler and keeps the user properties of its object in
 * step. CreateKProperty makes a property from what an unbound user property describes and binds
 * the two. PropertyIndexRemoveFromList tells the object which property went, and the object then
 * unbinds or destroys what showed it. Creating, changing and removing can set off code that ends
 * the handler or the property, so a KPlugWatch is asked before work on them goes on.
 */
#include "ozafilesdk/nodes/kozapropertyhandler.h"

#include "kobject/kdatatype.h"
#include "ozafilesdk/nodes/kozaobject.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaPropertyHandler, KObject)

KProperty* KOzaPropertyHandler::CreatePropertyFromType(const char* name, kPropertyType type,
                                                       KDataType* dataType, bool animatable, bool user,
                                                       KProperty* referenced, bool returnExisting) {
    KProperty* property =
        KObject::CreatePropertyFromType(name, type, dataType, false, user, referenced, returnExisting);
    // The base call is given false for animatable, and the flag is set here on whatever property
    // it answers.
    if (property && animatable)
        property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kAnimatable, true);
    return property;
}

bool KOzaPropertyHandler::CreateKProperty(KOzaUserProperty* property) {
    if (!property || property->GetKProperty())
        return false;
    KDataType* dataType = KDataTypeGet(KOzaUserProperty::GetPropertyTypeName(property->GetPropertyType()));
    if (!dataType)
        return false;
    // Copied before the binding; the later steps use the copies and do not ask the user property
    // again.
    const KString label = property->GetLabel(true);
    const bool isAnimatable = property->GetFlag(KOzaUserProperty::eAnimatable);
    const bool isUser = property->GetFlag(KOzaUserProperty::eUser);
    const bool isTemporary = property->GetFlag(KOzaUserProperty::eTemporary);

    KPlugWatch watch(this);
    KProperty* created =
        CreatePropertyFromType(property->GetName(), DataTypeToPropertyType(dataType), dataType);
    if (!created || !watch.IsAlive())
        return false;
    // Flags and binding are in place before the two steps further down, so whoever hears of those
    // finds a bound user property.
    KPropertyInfo* info = created->ChangePropertyInfo();
    info->ModifyFlag(KPropertyInfo::kAnimatable, isAnimatable);
    info->ModifyFlag(KPropertyInfo::kUserProperty, isUser);
    info->ModifyFlag(KPropertyInfo::kTemporary, isTemporary);
    property->mProperty = created;
    property->SetPropertyHandler(this);

    // Others hear of these two, and may destroy the property.
    KPlugWatch createdWatch(created);
    if (isAnimatable)
        created->ModifyPropertyFlag(kPropertyFlagAnimated, true);
    if (createdWatch.IsAlive() && !label.IsEmpty())
        created->SetPropertyLabel(label);
    return createdWatch.IsAlive();
}

bool KOzaPropertyHandler::DestroyKProperty(KOzaUserProperty* property) {
    KProperty* destroyed = property ? property->mProperty : nullptr;
    if (!destroyed || destroyed->GetOwnerObject() != this)
        return false;
    // An object unbinds what it lists.
    if (!property->mObject)
        property->mProperty = nullptr;
    // The user property is not touched after this, since one that was made from the property may
    // have ended with it.
    PropertyDestroy(destroyed);
    return true;
}

bool KOzaPropertyHandler::PropertyIndexRemoveFromList(int index) {
    if (index < 0 || index >= GetPropertyCount())
        return KObject::PropertyIndexRemoveFromList(index);

    // The object stops showing the property and animating it while both still exist.
    KProperty* property = GetProperty(index);
    KPlugWatch watch(this, property);
    // The index is compared with mPublished, so this is asked before the removal, while the index
    // still belongs to this property.
    const bool wasPublished = GetKOzaObject()->IsPublished(index);
    if (!KObject::PropertyIndexRemoveFromList(index))
        return false;
    if (watch.IsAlive())
        GetKOzaObject()->HandlerPropertyRemoved(property, wasPublished);
    return watch.IsAlive();
}

KOzaObject* GetKOzaObjectOf(KPlug* plug) {
    // The class check makes the cast valid, and a null plug fails it without being dereferenced.
    return plug && plug->Is(KOzaPropertyHandler::ClassId)
               ? static_cast<KOzaPropertyHandler*>(plug)->GetKOzaObject()
               : nullptr;
}

} // namespace ozaplugins_200602
