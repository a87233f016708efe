/*
 * Covers the registry that creates objects from a group path and an entry name, where several
 * registrations under one name form a chain. The creators here make nothing: each adds its letter
 * to a string passed along as data, so the string shows which ones ran and in what order.
 */
#include "kobject/kobjectcreator.h"

#include "tests/kobject/libraryfixture.h"

#include <string>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Creators that leave their mark in the string they get as data.
template <char Mark> IKObject* Create(IKObject*, const char*, void* data) {
    *static_cast<std::string*>(data) += Mark;
    return nullptr;
}

class ObjectRegistry : public LibraryTest {
protected:
    // Registrations outlast a single test, so they are dropped after each one.
    ~ObjectRegistry() override { Object_UnregisterAll(); }

    std::string CreateAll() {
        std::string marks;
        // Asks for chain places 0 to 2 in other letter case than was registered. Places beyond the
        // end add nothing.
        for (int n = 0; n < 3; ++n)
            Object_Create("stream/reader/image", "TIF", nullptr, "", &marks, n);
        return marks;
    }
};

TEST_F(ObjectRegistry, EntriesOfOneNameFormAChain) {
    EXPECT_EQ(CreateAll(), "");
    Object_Register("Stream/Reader/Image", "tif", "TIFF images", Create<'a'>, true, "icon", nullptr);
    Object_Register("Stream/Reader/Image", "tif", "", Create<'b'>, false, "", nullptr);
    // Naming an entry in place of a creator makes an alias of it, here of the first, hence "aba".
    // It goes on yielding "a" after that first entry is removed.
    Object_Register("Stream/Reader/Image", "tif", "", "Stream/Reader/Image", "tif", "", nullptr);
    EXPECT_EQ(CreateAll(), "aba");

    // The groups above it exist too.
    EXPECT_EQ(Object_GetGroupIndex("Stream"), 0);
    EXPECT_EQ(Object_GetGroupIndex("Stream/Reader"), 1);
    const int group = Object_GetGroupIndex("Stream/Reader/Image");
    EXPECT_EQ(Object_GetEntryCount(group), 1);
    EXPECT_STREQ(Object_GetEntryDescription(group, 0, 0), "TIFF images");
    EXPECT_TRUE(Object_GetMultiplicity(group, 0, 0));
    EXPECT_EQ(Object_FindEntry(group, 0, 3), nullptr);

    EXPECT_FALSE(Object_Unregister("Stream/Reader/Image", "tif", 3));
    EXPECT_TRUE(Object_Unregister("Stream/Reader/Image", "tif", 0));
    EXPECT_EQ(CreateAll(), "ba");
    EXPECT_TRUE(Object_Unregister("Stream/Reader/Image", "tif", 1));
    // With one entry left, even place 5 removes it, and the group goes too.
    EXPECT_TRUE(Object_Unregister("Stream/Reader/Image", "tif", 5));
    EXPECT_EQ(Object_GetGroupIndex("Stream/Reader/Image"), -1);
}

} // namespace
