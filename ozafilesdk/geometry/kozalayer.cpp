/*
 * Translates layer modes to and from their file texts, keeps lists of materials and textures, and
 * handles the elements of a layer together. A list refers to its items and to its scene, and
 * counts each item as a use in mCountedIn, which is the scene or null. The layer hands its scene
 * on to the lists of its elements.
 */
#include "ozafilesdk/geometry/kozalayer.h"

#include "ozafilesdk/nodes/kozaentity.h"

#include <cstring>
#include <iterator>

namespace ozaplugins_200602 {

// The texts of the modes.

namespace {

// The position of each text is its number in the enumeration, so the order of both must agree.
constexpr const char* kMappingModes[] = {"NoMappingInformation", "ByVertice", "ByPolygonVertex", "ByPolygon",
                                         "AllSame"};
constexpr const char* kReferenceModes[] = {"Direct", "Index", "IndexToDirect"};
constexpr const char* kBlendModes[] = {"Translucent", "Add", "Modulate", "Modulate2", "MaxBlend"};

template <int Count> const char* GetText(const char* const (&texts)[Count], int mode) {
    return texts[mode > 0 && mode < Count ? mode : 0];
}

template <typename Mode, int Count> Mode FindMode(const char* const (&texts)[Count], const char* text) {
    // Starts at 1, because the text of 0 gets the same answer as an unknown or null one.
    // "ByPolygon" is found at 3, which is eByPolygon.
    for (int i = 1; text && i < Count; ++i) {
        if (std::strcmp(texts[i], text) == 0)
            return static_cast<Mode>(i);
    }
    return static_cast<Mode>(0);
}

} // namespace

const char* KOzaLayerElement::GetMappingModeText(int mode) { return GetText(kMappingModes, mode); }
KOzaLayerElement::EMappingMode KOzaLayerElement::FindMappingMode(const char* text) {
    return FindMode<EMappingMode>(kMappingModes, text);
}
const char* KOzaLayerElement::GetReferenceModeText(int mode) { return GetText(kReferenceModes, mode); }
KOzaLayerElement::EReferenceMode KOzaLayerElement::FindReferenceMode(const char* text) {
    return FindMode<EReferenceMode>(kReferenceModes, text);
}
const char* KOzaLayerElementTexture::GetBlendModeText(int mode) { return GetText(kBlendModes, mode); }
KOzaLayerElementTexture::EBlendMode KOzaLayerElementTexture::FindBlendMode(const char* text) {
    return FindMode<EBlendMode>(kBlendModes, text);
}

// Materials and textures.

KOzaMediaArrayBase::~KOzaMediaArrayBase() {
    Clear();
    SetEntity(nullptr);
}

KOzaMediaArrayBase& KOzaMediaArrayBase::operator=(const KOzaMediaArrayBase& other) {
    if (this == &other)
        return *this;
    Clear();
    for (KOzaObject* object : other.mObjects)
        AddObject(object);
    return *this;
}

void KOzaMediaArrayBase::Clear() {
    while (mObjects.GetCount() > 0)
        LetGo(mObjects.RemoveLast());
    mObjects.Clear();
}

int KOzaMediaArrayBase::AddObject(KOzaObject* object) {
    // Brings the present items up to date first, so that the new one is counted in the same place
    // as they are.
    UpdateCounting();
    if (!Hold(object))
        return -1;
    const int index = mObjects.Add(object);
    if (index < 0)
        LetGo(object);
    return index;
}

void KOzaMediaArrayBase::SetObject(int index, KOzaObject* object) {
    if (!mObjects.ValidateIndex(index))
        return;
    UpdateCounting();
    // The new object is held before the old one is let go. Setting the same object again thus
    // takes its uses from 1 to 2 and back, not through 0.
    if (!Hold(object))
        return;
    LetGo(mObjects[index]);
    mObjects[index] = object;
}

KOzaObject* KOzaMediaArrayBase::TakeObject(int index) {
    KOzaObject* object = mObjects.RemoveAt(index);
    LetGo(object);
    return object;
}

bool KOzaMediaArrayBase::Hold(KOzaObject* object) {
    // Null may be an item and needs no holding. On failure nothing has been counted yet, so there
    // is nothing to undo.
    if (object && !object->AddReferrer(this))
        return false;
    if (object && mCountedIn)
        mCountedIn->AddUse(*object);
    return true;
}

void KOzaMediaArrayBase::LetGo(KOzaObject* object) {
    if (!object)
        return;
    // Uses are taken from where they were counted, even if the reference mode has changed since.
    if (mCountedIn)
        mCountedIn->RemoveUse(*object);
    object->RemoveReferrer(this);
}

void KOzaMediaArrayBase::ObjectDestroyed(KOzaManaged& object) {
    if (&object == mEntity) {
        mEntity = mCountedIn = nullptr;
        return;
    }
    for (KOzaObject*& item : mObjects) {
        if (item == &object)
            item = nullptr;
    }
}

void KOzaMediaArrayBase::SetEntity(KOzaEntity* entity) {
    if (entity == mEntity || (entity && !entity->AddReferrer(this)))
        return;
    KOzaEntity* old = mEntity;
    mEntity = entity;
    // Must run before the old scene is released, because it still takes the uses away from there.
    UpdateCounting();
    if (old)
        old->RemoveReferrer(this);
}

/// Counts the items where they count now: the reference mode of the element may have changed as well.
void KOzaMediaArrayBase::UpdateCounting() {
    // mReferenceMode is a public field, so a change to it shows in the counts only at the next
    // AddObject, SetObject or move to another scene.
    KOzaEntity* entity = mElement.mReferenceMode == KOzaLayerElement::eIndex ? nullptr : mEntity;
    if (entity == mCountedIn)
        return;
    for (KOzaObject* object : mObjects) {
        if (object && entity)
            entity->AddUse(*object);
        if (object && mCountedIn)
            mCountedIn->RemoveUse(*object);
    }
    mCountedIn = entity;
}

// Layers.

void KOzaLayer::Clear() {
    // Each element is deleted as its own class, as KOzaLayerElement declares no virtual
    // destructor.
    VisitElements([](auto& element) { delete &element; });
    mElements = {};
}

KOzaLayer& KOzaLayer::operator=(const KOzaLayer& source) {
    if (this == &source)
        return *this;
    Clear();
    source.VisitElements([this]<typename Element>(Element& element) {
        // Set comes before the assignment, so the copy already has this layer's scene when its
        // materials or textures arrive and are counted.
        if (auto* copy = new Element) {
            Set(copy);
            *copy = element;
        }
    });
    return *this;
}

KOzaLayerElement* KOzaLayer::GetLayerElementOfType(KOzaLayerElement::ELayerElementType type) const {
    // The order follows ELayerElementType: 3 gives the textures, while 0 and 7 give null.
    KOzaLayerElement* const elements[] = {nullptr,          GetNormals(),       GetMaterials(),
                                          GetTextures(),    GetPolygonGroups(), GetUVs(),
                                          GetVertexColors()};
    return type > 0 && type < std::ssize(elements) ? elements[type] : nullptr;
}

void KOzaLayer::SetEntity(KOzaEntity* entity) {
    mEntity = entity;
    VisitElements([entity]<typename Element>(Element& element) {
        if constexpr (kHasMedia<Element>)
            element.mDirectArray.SetEntity(entity);
    });
}

} // namespace ozaplugins_200602
