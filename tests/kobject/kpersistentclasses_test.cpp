/*
 * Registers two persistent classes, one by name and one by identifier, then looks them up and
 * clears them.
 */
#include "kobject/kobject.h"
#include "kobject/kpersistentclasses.h"

#include "tests/kobject/libraryfixture.h"

using namespace ozaplugins_200602_KBaselib;

namespace {

TEST(KPersistentClasses, MayBeNamedBeforeTheyAreAskedFor) {
    RegisterNonManagedPersistentClass("KPlug");
    RegisterNonManagedPersistentClass(KObject::ClassId);
    EXPECT_EQ(GetNumNonManagedPersistentClasses(), 2);
    // KObject comes first although it was registered second, so places do not follow the order of
    // registration.
    EXPECT_EQ(GetNthNonManagedPersistentClass(0), KObject::ClassId);
    EXPECT_TRUE(IsNonManagedPersistentClass(KPlug::ClassId));
    EXPECT_FALSE(IsNonManagedPersistentClass(KProperty::ClassId));
    UnregisterAllNonManagedPersistentClasses();
    EXPECT_EQ(GetNumNonManagedPersistentClasses(), 0);
}

} // namespace
