#include "kobject/klibrary.h"
#include "kobject/kstream.h"

#include "tests/kobject/libraryfixture.h"
#include "tests/kbaselib/scratchdirectory.h"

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
    ~ObjectRegistry() override { Object_UnregisterAll(); }

    std::string CreateAll() {
        std::string marks;
        for (int n = 0; n < 3; ++n)
            Object_Create("stream/reader/image", "TIF", nullptr, "", &marks, n);
        return marks;
    }
};

TEST_F(ObjectRegistry, EntriesOfOneNameFormAChain) {
    EXPECT_EQ(CreateAll(), "");
    Object_Register("Stream/Reader/Image", "tif", "TIFF images", Create<'a'>, true, "icon", nullptr);
    Object_Register("Stream/Reader/Image", "tif", "", Create<'b'>, false, "", nullptr);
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
    EXPECT_TRUE(Object_Unregister("Stream/Reader/Image", "tif", 5));
    EXPECT_EQ(Object_GetGroupIndex("Stream/Reader/Image"), -1);
}

TEST_F(ObjectRegistry, PersistentClassesMayBeNamedBeforeTheyAreAskedFor) {
    RegisterNonManagedPersistentClass("KPlug");
    RegisterNonManagedPersistentClass(KObject::ClassId);
    EXPECT_EQ(GetNumNonManagedPersistentClasses(), 2);
    EXPECT_EQ(GetNthNonManagedPersistentClass(0), KObject::ClassId);
    EXPECT_TRUE(IsNonManagedPersistentClass(KPlug::ClassId));
    EXPECT_FALSE(IsNonManagedPersistentClass(KProperty::ClassId));
}

TEST_F(ObjectRegistry, LibrariesAreLoadedOnceAndReportFailure) {
    void* library = KDlOpen("libm.so.6");
    ASSERT_TRUE(library);
    EXPECT_EQ(KDlOpen("libm.so.6"), library);
    EXPECT_TRUE(Object_LibraryGetProcAddress("libm.so.6", "sin"));
    EXPECT_FALSE(Object_LibraryInit("libm.so.6", nullptr));
    EXPECT_TRUE(Object_LibraryFree("libm.so.6"));

    ScratchDirectory directory;
    EXPECT_TRUE(Object_LibrariesInit((directory / "none").c_str(), nullptr));
    directory.Write("broken.so.1", "no library");
    EXPECT_FALSE(Object_LibrariesInit(directory.GetPath().c_str(), nullptr));
    EXPECT_STREQ(Object_LibraryGet(directory.GetPath().c_str(), 0, nullptr), "broken.so.1");
    EXPECT_EQ(Object_LibraryGet(directory.GetPath().c_str(), 1, nullptr), nullptr);
}

/// Reads an object whose name is the file's.
class NameStream : public KStream {
public:
    bool StreamOpen(KStreamOptions*) override {
        GetObject()->SetObjectName(GetFileName());
        return true;
    }
    bool StreamCreate(KStreamOptions*) override { return true; }
    bool StreamClose() override { return CanClose; }
    static bool CanClose;
};
bool NameStream::CanClose = true;

TEST_F(ObjectRegistry, StreamsAreFoundByExtension) {
    ScratchDirectory directory;
    directory.Write("a.nam", "");
    KStreamSetResourcePath(directory.GetPath().c_str());
    KObject object;
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", true), nullptr);
    Object_Register(
        "Names", "nam", "", [](IKObject*, const char*, void*) -> IKObject* { return new NameStream; }, false,
        "", nullptr);
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", true), &object);
    EXPECT_STREQ(object.GetObjectName(), (directory.GetPath() + "/a.nam").c_str());
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", false), nullptr);
    EXPECT_TRUE(KStreamWriteObject("b.nam", &object, "Names"));
    NameStream::CanClose = false;
    EXPECT_FALSE(KStreamWriteObject("b.nam", &object, "Names"));
    KStreamSetResourcePath("");
}

TEST(KStreamOptions, CallbacksAreNeverMissing) {
    KStreamOptions options, other;
    EXPECT_EQ(options.MessageCallback2("", "", "", nullptr, nullptr, 2), 2);
    other.MessageCallback2 = [](const char*, const char*, const char*, const char*, const char*, int) {
        return 9;
    };
    options = other;
    EXPECT_EQ(options.MessageCallback2("", "", "", nullptr, nullptr, 2), 9);
    options.Reset();
    EXPECT_EQ(options.MessageCallback2("", "", "", nullptr, nullptr, 2), 2);
}

} // namespace
