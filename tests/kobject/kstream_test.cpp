/*
 * Exercises the choice of a stream by class name and file extension, and the callbacks of the
 * stream options. NameStream touches no file itself: opening copies the full path into the object,
 * and closing answers with a static flag that the test flips. The same calls are made before and
 * after the class is registered, so a change of result comes from the registry or the flag.
 */
#include "kobject/kobjectcreator.h"
#include "kobject/kstream.h"

#include "tests/kbaselib/scratchdirectory.h"
#include "tests/kobject/libraryfixture.h"

using namespace ozaplugins_200602_KBaselib;

namespace {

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

TEST(KStream, StreamsAreFoundByExtension) {
    ScratchDirectory directory;
    directory.Write("a.nam", "");
    KStreamSetResourcePath(directory.GetPath().c_str());
    KObject object;
    // The file is there, but no class is registered under "Names" yet, so the read has to give
    // null.
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", true), nullptr);
    Object_Register(
        "Names", "nam", "", [](IKObject*, const char*, void*) -> IKObject* { return new NameStream; }, false,
        "", nullptr);
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", true), &object);
    EXPECT_STREQ(object.GetObjectName(), (directory.GetPath() + "/a.nam").c_str());
    EXPECT_EQ(KStreamReadObject("a.nam", &object, "Names", false), nullptr);
    EXPECT_TRUE(KStreamWriteObject("b.nam", &object, "Names"));
    // The stream is made inside the library, out of the test's reach, so a static member has to
    // tell it that closing fails.
    NameStream::CanClose = false;
    EXPECT_FALSE(KStreamWriteObject("b.nam", &object, "Names"));
    KStreamSetResourcePath("");
    Object_UnregisterAll();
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
