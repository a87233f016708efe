#include "token/koza.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// Positions.

bool KOza::FieldReadBegin(const char* name) {
    KOzaField* field = mCurrentList ? mCurrentList->FindField(name) : nullptr;
    if (!field)
        return false;
    mCurrentList->SetCurrentField(field);
    KOzaFieldInstance* instance = field->GetReadCurrent();
    if (instance)
        instance->SetReadIndex(0);
    return instance != nullptr;
}

bool KOza::FieldReadBegin(const char* name, int instance) {
    return mCurrentList && SelectField(mCurrentList->FindField(name), instance);
}

bool KOza::FieldReadBegin(int field, int instance) {
    return mCurrentList && SelectField(mCurrentList->GetField(field), instance);
}

bool KOza::SelectField(KOzaField* field, int instance) {
    if (!field || instance < 0 || instance >= field->GetInstanceCount())
        return false;
    mCurrentList->SetCurrentField(field);
    field->SetReadCurrent(instance);
    field->GetReadCurrent()->SetReadIndex(0);
    return true;
}

void KOza::FieldReadEnd() {
    if (KOzaField* field = mCurrentList ? mCurrentList->GetCurrentField() : nullptr)
        field->IncReadCurrent();
}

void KOza::FieldReadResetPosition() {
    if (mCurrentList)
        mCurrentList->ResetPosition();
}

int KOza::FieldGetCount() const { return mCurrentList ? mCurrentList->GetFieldCount() : 0; }

const char* KOza::FieldGetName(int index) const {
    return mCurrentList ? mCurrentList->GetFieldName(index) : "";
}

int KOza::FieldGetInstanceCount(const char* name) const {
    const KOzaField* field = mCurrentList ? mCurrentList->FindField(name) : nullptr;
    return field ? field->GetInstanceCount() : 0;
}

int KOza::FieldReadGetInstance() const {
    const KOzaField* field = mCurrentList ? mCurrentList->GetCurrentField() : nullptr;
    return field ? field->GetReadCurrentIndex() : 0;
}

/// The occurrence that reads address, or null.
KOzaFieldInstance* KOza::GetReadInstance() const {
    const KOzaField* field = mCurrentList ? mCurrentList->GetCurrentField() : nullptr;
    return field ? field->GetReadCurrent() : nullptr;
}

// Blocks.

bool KOza::FieldReadIsBlock() const {
    const KOzaFieldInstance* instance = GetReadInstance();
    return instance && instance->GetExtensionPosition() != 0;
}

bool KOza::FieldReadBlockBegin() {
    if (!FieldReadIsBlock())
        return false;

    // No writer nests deeper, but a damaged or hostile file may.
    const int position = GetReadInstance()->GetExtensionPosition();
    if (mCurrentList->GetDepth() == kOzaMaxNesting) {
        SetCorrupted(position);
        return false;
    }
    KOzaFieldList* block = mCurrentList->CreateChildFieldList(position, GetReadInstance()->GetExtensionEnd());
    if (block && block->Parse()) {
        mCurrentList = block;
        return true;
    }
    SetCorrupted(position, block);
    mCurrentList->DeleteChildFieldList();
    return false;
}

void KOza::FieldReadBlockEnd() {
    KOzaFieldList* parent = mCurrentList ? mCurrentList->GetParentFieldList() : nullptr;
    if (!parent)
        return;
    mCurrentList = parent;
    parent->DeleteChildFieldList();
}

/// Leaves all blocks inside a list; false when that list has been left itself.
bool KOza::ReturnToList(unsigned int id) {
    KOzaFieldList* list = mCurrentList;
    while (list && list->GetId() != id)
        list = list->GetParentFieldList();
    if (!list)
        return false;
    list->DeleteChildFieldList();
    mCurrentList = list;
    return true;
}

// Scopes.

KOza::ReadField::ReadField(KOza& file, const char* name) : mFile(file) {
    if (KOzaField* field = file.mCurrentList ? file.mCurrentList->FindField(name) : nullptr)
        Begin(field, field->GetReadCurrentIndex());
}

KOza::ReadField::ReadField(KOza& file, const char* name, int instance) : mFile(file) {
    if (KOzaField* field = file.mCurrentList ? file.mCurrentList->FindField(name) : nullptr)
        Begin(field, instance);
}

void KOza::ReadField::Begin(KOzaField* field, int instance) {
    KOzaFieldList* list = mFile.mCurrentList;
    KOzaField* outerField = list->SetCurrentField(field);
    if (!mFile.SelectField(field, instance)) {
        list->SetCurrentField(outerField);
        return;
    }
    mField = field;
    mOuterField = outerField;
    mInstance = instance;
    mList = list->GetId();
}

KOza::ReadField::~ReadField() {
    if (!mField || !mFile.ReturnToList(mList))
        return;
    mField->SetReadCurrent(mInstance + 1);
    mFile.mCurrentList->SetCurrentField(mOuterField);
}

KOza::ReadBlock::ReadBlock(KOza& file) : mFile(file) { Begin(); }

KOza::ReadBlock::ReadBlock(KOza& file, const char* name) : mFile(file) {
    do
        mField.emplace(file, name);
    while (*mField && !file.FieldReadIsBlock());
    if (*mField)
        Begin();
}

void KOza::ReadBlock::Begin() {
    if (mFile.FieldReadBlockBegin())
        mList = mFile.mCurrentList->GetId();
}

KOza::ReadBlock::~ReadBlock() {
    if (mList != 0 && mFile.ReturnToList(mList))
        mFile.FieldReadBlockEnd();
}

// Values.

int KOza::FieldReadGetCount() const {
    const KOzaFieldInstance* instance = GetReadInstance();
    return instance ? instance->GetValueCount() : 0;
}

int KOza::FieldReadGetRemain() const {
    const KOzaFieldInstance* instance = GetReadInstance();
    return instance ? std::max(0, instance->GetValueCount() - instance->GetReadIndex()) : 0;
}

char KOza::FieldReadGetType() const {
    const KOzaFieldInstance* instance = GetReadInstance();
    return instance ? instance->GetValueType(instance->GetReadIndex()) : 'S';
}

template <typename T> T KOza::ReadNext(T (KOzaFieldInstance::*get)(int, bool) const) {
    KOzaFieldInstance* instance = GetReadInstance();
    return instance ? (instance->*get)(instance->TakeReadIndex(), mSwapped) : T(0);
}

char KOza::FieldReadCH() { return ReadNext(&KOzaFieldInstance::GetValueCH); }

int KOza::FieldReadI() { return ReadNext(&KOzaFieldInstance::GetValueI); }

long long KOza::FieldReadLL() { return ReadNext(&KOzaFieldInstance::GetValueLL); }

float KOza::FieldReadF() { return ReadNext(&KOzaFieldInstance::GetValueF); }

double KOza::FieldReadD() { return ReadNext(&KOzaFieldInstance::GetValueD); }

const char* KOza::FieldReadC() {
    KOzaFieldInstance* instance = GetReadInstance();
    return instance ? instance->GetValueC(instance->TakeReadIndex(), mSwapped) : "";
}

std::string_view KOza::FieldReadText(KString& buffer) {
    KOzaFieldInstance* instance = GetReadInstance();
    return instance ? instance->GetValueText(instance->TakeReadIndex(), mSwapped, buffer) : "";
}

const char* KOza::FieldReadR(int* size) {
    *size = 0;
    KOzaFieldInstance* instance = GetReadInstance();
    return instance ? instance->GetValueR(instance->TakeReadIndex(), mSwapped, size) : nullptr;
}

void KOza::FieldReadIn(int* values, unsigned int count) {
    if (KOzaFieldInstance* instance = GetReadInstance())
        instance->TakeValuesI(values, count, mSwapped);
    else
        std::fill_n(values, count, 0);
}

void KOza::FieldReadDn(double* values, unsigned int count) {
    if (KOzaFieldInstance* instance = GetReadInstance())
        instance->TakeValuesD(values, count, mSwapped);
    else
        std::fill_n(values, count, 0.0);
}

/// Binary values tell by their type whether they are ticks or seconds; for texts the section's version does.
KTime KOza::FieldReadT() {
    const bool isTicks =
        mBinary ? FieldReadGetType() == 'L' : ProjectGetSectionVersion(mCurrentSection) > 2000;
    if (isTicks)
        return KTime(FieldReadLL());
    KTime time;
    time.SetSecondDouble(FieldReadD());
    return time;
}

KTimeSpan KOza::FieldReadTS() {
    const KTime start = FieldReadT();
    return KTimeSpan(start, FieldReadT());
}

// Whole fields.

template <typename T, typename Read> T KOza::ReadWholeField(const char* name, T defaultValue, Read read) {
    const ReadField field(*this, name);
    return field ? read() : defaultValue;
}

char KOza::FieldReadCH(const char* name, char defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadCH(); });
}

const char* KOza::FieldReadC(const char* name, const char* defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadC(); });
}

int KOza::FieldReadI(const char* name, int defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadI(); });
}

long long KOza::FieldReadLL(const char* name, long long defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadLL(); });
}

float KOza::FieldReadF(const char* name, float defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadF(); });
}

double KOza::FieldReadD(const char* name, double defaultValue) {
    return ReadWholeField(name, defaultValue, [this] { return FieldReadD(); });
}

KTime KOza::FieldReadT(const char* name) {
    return ReadWholeField(name, KTime(), [this] { return FieldReadT(); });
}

KTimeSpan KOza::FieldReadTS(const char* name) {
    return ReadWholeField(name, KTimeSpan(), [this] { return FieldReadTS(); });
}

const char* KOza::FieldReadR(const char* name, int* size) {
    *size = 0;
    return ReadWholeField<const char*>(name, nullptr, [this, size] { return FieldReadR(size); });
}

void KOza::FieldReadFn(const char* name, float* values, const float* defaultValues, unsigned int count) {
    const ReadField field(*this, name);
    for (unsigned int i = 0; i < count; ++i)
        values[i] = field ? FieldReadF() : defaultValues[i];
}

void KOza::FieldReadDn(const char* name, double* values, const double* defaultValues, unsigned int count) {
    if (const ReadField field{*this, name})
        FieldReadDn(values, count);
    else
        std::copy_n(defaultValues, count, values);
}

} // namespace ozaplugins_200602
