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
    KProperty* created =
        CreatePropertyFromType(property->GetName(), DataTypeToPropertyType(dataType), dataType);
    if (!created)
        return false;

    const KString label = property->GetLabel(true);
    const bool isAnimatable = property->GetFlag(KOzaUserProperty::eAnimatable);
    const bool isUser = property->GetFlag(KOzaUserProperty::eUser);
    const bool isTemporary = property->GetFlag(KOzaUserProperty::eTemporary);
    KPropertyInfo* info = created->ChangePropertyInfo();
    info->ModifyFlag(KPropertyInfo::kAnimatable, isAnimatable);
    info->ModifyFlag(KPropertyInfo::kUserProperty, isUser);
    info->ModifyFlag(KPropertyInfo::kTemporary, isTemporary);
    if (isAnimatable)
        created->ModifyPropertyFlag(kPropertyFlagAnimated, true);
    if (!label.IsEmpty())
        created->SetPropertyLabel(label);

    property->mProperty = created;
    property->SetPropertyHandler(this);
    return true;
}

bool KOzaPropertyHandler::DestroyKProperty(KOzaUserProperty* property) {
    if (!property || !property->GetKProperty())
        return false;
    KProperty* destroyed = property->mProperty;
    property->mProperty = nullptr;
    PropertyDestroy(destroyed);
    return true;
}

bool KOzaPropertyHandler::PropertyIndexRemoveFromList(int index) {
    if (index < 0 || index >= GetPropertyCount())
        return KObject::PropertyIndexRemoveFromList(index);

    // The object stops showing the property and animating it while both still exist.
    KProperty* property = GetProperty(index);
    KPlugWatch watch(this, property);
    const bool wasPublished = GetKOzaObject()->IsPublished(index);
    if (!KObject::PropertyIndexRemoveFromList(index))
        return false;
    if (watch.IsAlive())
        GetKOzaObject()->HandlerPropertyRemoved(property, wasPublished);
    return watch.IsAlive();
}

KOzaObject* GetKOzaObjectOf(KPlug* plug) {
    return plug && plug->Is(KOzaPropertyHandler::ClassId)
               ? static_cast<KOzaPropertyHandler*>(plug)->GetKOzaObject()
               : nullptr;
}

} // namespace ozaplugins_200602
