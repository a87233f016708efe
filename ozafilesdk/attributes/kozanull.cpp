/*
 * Stores a null's size together with a flag that tells a size set on purpose from the default,
 * even when both are 100.
 */
#include "ozafilesdk/attributes/kozanull.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaNullProperties, KObject)
K_DEFINE_NODE_ATTRIBUTE(Null, eNull)

namespace {

constexpr double kDefaultSize = 100.0;
constexpr KPropertyRow kRows[] = {K_PROPERTY(KOzaNullProperties, Size).Initially(kDefaultSize)};

} // namespace

KOzaNullProperties::KOzaNullProperties() { DeclareProperties(*this, kRows); }

KOzaNull::KOzaNull(KOzaSdkManager& manager) : KOzaPropertyAttribute(manager) {}

KOzaNull& KOzaNull::operator=(const KOzaNull& other) {
    // SetSize would raise the flag, so the size is stored directly and the flag copied.
    mProperties->Size.SetStoredValue(other.GetSize());
    mSizeIsSet = other.mSizeIsSet;
    return *this;
}

void KOzaNull::Reset() {
    SetSize(kDefaultSize);
    // This has to follow SetSize, which has just set the flag.
    mSizeIsSet = false;
}

void KOzaNull::SetSize(double size) {
    mProperties->Size.SetStoredValue(size);
    mSizeIsSet = true;
}

double KOzaNull::GetSizeDefaultValue() const { return kDefaultSize; }

} // namespace ozaplugins_200602
