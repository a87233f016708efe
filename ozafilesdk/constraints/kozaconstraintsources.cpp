#include "kbaselib/kaddressmap.h"
#include "kobject/kpropertylist.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "token/koza.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kMessages[] = {"Error"};

/// By KOzaConstraint::ESourceValue: what follows the source's name, and the type of the value.
constexpr struct {
    const char* Suffix;
    const char* DataTypeName;
} kSourceValues[] = {
    {".Weight", KDataTypeName("Number")},
    {".Offset T", KDataTypeName("Translation")},
    {".Offset R", KDataTypeName("Translation")},
};

/// Marks the properties that were made for a source, which no other source finds by its name.
constexpr std::uint32_t kMadeForSource = 1;

/// The name is the same in all files, which may have apostrophes for quotes.
KString GetValueName(const KString& sourceName, int value) {
    return KOza::GetASCIIText(sourceName + kSourceValues[value].Suffix);
}

/// Names that are taken get a number behind them.
constexpr int kNoNumber = -1;
KString AddNumber(const KString& name, int number) {
    return number == kNoNumber ? name : name + " " + number;
}

/// The number with which a name is free. Those up to the last one that was needed are not tried again:
/// thousands of sources may have one name.
template <typename IsTaken> int FindFreeNumber(int& last, const IsTaken& isTaken) {
    int number = kNoNumber;
    while (isTaken(number))
        number = number == kNoNumber ? 0 : ++last;
    return number;
}

} // namespace

/// An object that is or was a source, and the properties made for it. Names don't tell: many nodes of a host
/// are called the same.
struct KOzaConstraint::Source {
    HdlKObject Handler;
    SourceProperties Properties;
};

struct KOzaConstraint::Sources {
    K_SDK_ALLOCATED

    std::vector<Source> Items;
    /// From 1.
    KAddressMap<KOzaPropertyHandler, std::size_t> Positions;
    /// The last number that was given to a name.
    int LastNumber = 0;
    /// What NameSourceProperties takes back.
    std::vector<KOzaPropertyName> FormerNames;
};

KOzaConstraint::KOzaConstraint(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &mError), mError(kMessages, std::size(kMessages)) {}

KOzaConstraint::~KOzaConstraint() {
    if (mEntity)
        mEntity->RemoveReferrer(this);
}

// Which properties belong to a source.

KOzaConstraint::Source* KOzaConstraint::FindSource(const KOzaPropertyHandler& handler) const {
    const std::size_t position = mSources ? mSources->Positions.Find(&handler) : 0;
    Source* source = position ? &mSources->Items[position - 1] : nullptr;

    // Another object may have got the address of one that is gone.
    return source && source->Handler.GetPlug() == &handler ? source : nullptr;
}

KOzaConstraint::Sources& KOzaConstraint::ChangeSources() {
    if (!mSources)
        mSources.reset(new Sources);
    return *mSources;
}

KOzaConstraint::Source& KOzaConstraint::RememberSource(KOzaPropertyHandler& handler) {
    Sources& sources = ChangeSources();
    std::size_t position = sources.Positions.Find(&handler);
    if (!position) {
        sources.Items.emplace_back();
        position = sources.Items.size();
        sources.Positions.Set(&handler, position);
    }
    Source& source = sources.Items[position - 1];
    source = {&handler, {}};
    return source;
}

/// What a file had for a source goes by the source's first name. Other writers leave its quotes out.
KProperty* KOzaConstraint::FindStoredProperty(const KOzaObject& source, ESourceValue value) {
    KString name = source.GetInitialName();
    name.FindAndReplace(source.GetNameSpacePrefix(), "");
    for (const KString& stored :
         {GetValueName(name, value), GetPropertyNameWithCase(GetValueName(name, value)),
          GetValueName(KPropertyInfo::GetFilteredName(name), value)}) {
        KProperty* property = FindProperty(stored);
        if (property && property->GetTag() != kMadeForSource)
            return property;
    }
    return nullptr;
}

KProperty* KOzaConstraint::FindSourceProperty(KOzaObject* source, ESourceValue value) {
    KOzaPropertyHandler* handler = source ? source->GetPropertyHandler() : nullptr;
    if (!handler)
        return nullptr;
    if (const Source* remembered = FindSource(*handler))
        return remembered->Properties[value].Get();
    return FindStoredProperty(*source, value);
}

// Adding sources.

/// Makes the properties of a new source, with one number for all names.
void KOzaConstraint::CreateSourceProperties(const KOzaObject& source, SourceProperties& properties) {
    const KString sourceName = source.GetNameWithoutNameSpacePrefix();
    const int number = FindFreeNumber(ChangeSources().LastNumber, [&](int tried) {
        for (int value = 0; value < GetSourceValueCount(); ++value) {
            // Channels are found without regard to case.
            const KString name = AddNumber(GetValueName(sourceName, value), tried);
            if (FindProperty(name) || GetDefaultTakeNode()->FindChannel(name))
                return true;
        }
        return false;
    });

    KPlugWatch watch(GetPropertyHandler());
    for (int value = 0; watch.IsAlive() && value < GetSourceValueCount(); ++value) {
        KDataType* type = KDataTypeGet(kSourceValues[value].DataTypeName);
        KProperty* property = GetPropertyHandler()->CreatePropertyFromType(
            AddNumber(GetValueName(sourceName, value), number), DataTypeToPropertyType(type), type, true);
        if (!property)
            return;
        property->SetTag(kMadeForSource);
        properties[value] = property;
        property->ModifyPropertyFlag(kPropertyFlagAnimated, true);
    }
}

void KOzaConstraint::AddConstraintSource(KOzaObject* source, double weight) {
    KPropertyObjectList* list = GetSourceList();
    KOzaPropertyHandler* handler = source ? source->GetPropertyHandler() : nullptr;
    if (!list || !handler)
        return;

    // A new name has to differ from those that the others go back to.
    KPlugWatch watch(list, handler);
    NameSourceProperties(false);
    if (!watch.IsAlive())
        return;

    // The first properties of an object stay its own. What has another's name has none yet.
    const bool isKnown = FindSource(*handler) || list->IsConnectedSrc(handler);
    const bool hasValues = isKnown && FindSourceProperty(source, eSourceWeight);
    if (!list->Add(handler) || !watch.IsAlive())
        return;
    SourceProperties created;
    CreateSourceProperties(*source, created);
    if (!watch.IsAlive())
        return;
    if (!hasValues)
        std::ranges::copy(created, RememberSource(*handler).Properties);

    // Channels begin with the value, in every take.
    const KOzaVector4 noOffset(0, 0, 0, 1);
    for (int value = 0; watch.IsAlive() && value < GetSourceValueCount(); ++value)
        SetAnimatedValue(FindSourceProperty(source, ESourceValue(value)),
                         value == eSourceWeight ? &weight : &noOffset[0]);
    if (watch.IsAlive())
        PublishProperties();
}

// Asking for sources.

int KOzaConstraint::GetConstraintSourceCount() {
    KPropertyObjectList* list = GetSourceList();
    return list ? list->GetCount() : 0;
}

KOzaObject* KOzaConstraint::GetConstraintSource(int index) {
    KPropertyObjectList* list = GetSourceList();
    return list ? GetKOzaObjectOf(list->GetAt(index)) : nullptr;
}

double KOzaConstraint::GetSourceWeight(KOzaObject* source) {
    return GetNumber(FindSourceProperty(source, eSourceWeight), 100.0);
}

KFCurve* KOzaConstraint::GetSourceCurve(KOzaObject* source, ESourceValue value, const KOzaTakeNode* takeNode,
                                        int component) {
    const KProperty* property = FindSourceProperty(source, value);
    const KFCurveNode* channel = property && takeNode ? FindPropertyChannel(*property, *takeNode) : nullptr;
    if (channel && value != eSourceWeight)
        channel = channel->Get(component);
    return channel ? channel->FCurveGet() : nullptr;
}

// Names for a file.

/// Sources that were not added but read are remembered with what they have now: by their names they will not
/// find it.
void KOzaConstraint::RememberStoredSources() {
    KPropertyObjectList* list = GetSourceList();
    for (int i = 0; list && i < list->GetCount(); ++i) {
        KOzaObject* object = GetKOzaObjectOf(list->GetAt(i));
        if (!object || FindSource(*object->GetPropertyHandler()))
            continue;
        Source& source = RememberSource(*object->GetPropertyHandler());
        for (int value = 0; value < GetSourceValueCount(); ++value)
            source.Properties[value] = FindStoredProperty(*object, ESourceValue(value));
    }

    // Until now, since objects of one name share what a file had under it.
    for (int i = 0; mSources && i < static_cast<int>(mSources->Items.size()); ++i) {
        for (const auto& property : mSources->Items[i].Properties) {
            if (property.Get())
                property.Get()->SetTag(kMadeForSource);
        }
    }
}

/// The names of all properties that are called after sources, and of those that give way to them.
std::vector<KOzaConstraint::KOzaPropertyName> KOzaConstraint::ChooseCurrentNames() {
    std::vector<KOzaPropertyName> names;
    KAddressMap<KProperty> named;
    KCharPtrSet taken;
    enum ETaken : std::uintptr_t { eAsItWas = 1, eChosen = 2 };
    int last = 0;
    const auto add = [&](KProperty* property, const KString& name) {
        if (!property || named.Contains(property))
            return;
        const auto isTaken = [&](int number) { return taken.Get(AddNumber(name, number)) != 0; };
        names.push_back({property, AddNumber(name, FindFreeNumber(last, isTaken))});
        taken.Add(names.back().Name, eChosen);
        named.Set(property);
    };

    // The sources choose first.
    KPropertyObjectList* list = GetSourceList();
    for (int i = 0; i < list->GetCount(); ++i) {
        KOzaObject* object = GetKOzaObjectOf(list->GetAt(i));
        for (int value = 0; object && value < GetSourceValueCount(); ++value) {
            const KString name = GetValueName(object->GetNameWithoutNameSpacePrefix(), value);
            add(FindSourceProperty(object, ESourceValue(value)),
                taken.Get(name) ? GetPropertyNameWithCase(name) : name);
        }
    }

    // What former sources left, also in a file, would be read as the value of a source that is called so now.
    for (int i = 0; i < GetPropertyHandler()->GetPropertyCount(); ++i) {
        KProperty* property = GetPropertyHandler()->GetProperty(i);
        if (taken.Get(property->GetPropertyName()) == eChosen)
            add(property, property->GetPropertyName());
        else
            taken.Add(property->GetPropertyName(), eAsItWas);
    }
    return names;
}

void KOzaConstraint::NameSourceProperties(bool asCurrent) {
    KPlugWatch watch(GetPropertyHandler());
    if (mSources) {
        std::vector<KOzaPropertyName> names = std::exchange(mSources->FormerNames, {});
        ExchangePropertyNames(names);
    }
    if (!asCurrent || !watch.IsAlive())
        return;
    RememberStoredSources();
    if (!mSources)
        return;

    std::vector<KOzaPropertyName> names = ChooseCurrentNames();
    std::erase_if(names, [](const KOzaPropertyName& entry) {
        return std::strcmp(entry.Name, entry.Property.Get()->GetPropertyName()) == 0;
    });
    ExchangePropertyNames(names);
    if (watch.IsAlive())
        mSources->FormerNames = std::move(names);
}

} // namespace ozaplugins_200602
