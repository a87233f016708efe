/*
 * Writes small scene files with a test object, Crate, and reads them back. Reading a block finds
 * or makes an object through the registered classes, lets it retrieve its fields and registers its
 * name, so later blocks and references can fetch it. Names, replaced objects, cleanup calls,
 * limited storing and embedded files each have a test. The library is started before the file
 * object is made and ended after it, and objects that a read returns are destroyed by the test.
 */
#include "token/iozaobject.h"

#include "kbaselib/kbaselib.h"
#include "kobject/kentity.h"
#include "kobject/kobjectcreator.h"
#include "tests/token/projectfolder.h"
#include "token/ktemporaryfilemanager.h"

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

/// A storable object with one number, which is refused when it is negative.
class Crate : public KObject, public IOzaStorable {
public:
    explicit Crate(const char* name, int weight = 0) : KObject(name, nullptr), Weight(weight) { ++Count; }
    ~Crate() override {
        // Called while the object is still a Crate; in the destructor of a base it would not be
        // one any more.
        DestructOnce();
        --Count;
    }

    // The result is an untyped pointer, so the cast to the wanted base has to happen here: the two
    // bases lie at different addresses.
    void* IQuery(unsigned long id, int request = 0) override {
        return id == kInterfaceOzaStorable ? static_cast<IOzaStorable*>(this) : KObject::IQuery(id, request);
    }
    void Destroy(bool force = false) override { KObject::Destroy(force); }
    const char* GetClassGroupName() const override { return "Model"; }

    const char* GetName() override { return GetObjectName(); }
    const char* GetClassName() override { return "Model"; }
    const char* GetTypeName() override { return "Crate"; }
    bool Store(IOzaObject* file, int) override {
        file->FieldWriteI("Weight", Weight);
        return true;
    }
    // Registers itself before it says whether it is accepted. A refused crate thus leaves a name
    // and a cleanup request behind, which the reader has to take back.
    bool Retrieve(IOzaObject* file, int mode) override {
        LastMode = mode;
        if (mode == kModeCleanup) {
            file->ObjectUnregister(static_cast<KObject*>(this));
            return true;
        }
        Weight = file->FieldReadI("Weight", 0);
        file->AddToCleanupCallback(this);
        file->ObjectRegister("Model::Latest", static_cast<KObject*>(this));
        return Weight >= 0;
    }

    static IKObject* Create(IKObject*, const char* name, void*) {
        return static_cast<KObject*>(new Crate(name));
    }

    int Weight;
    int LastMode = 0;
    // Counts living crates, so that the end of each test can tell whether one was left over.
    static inline int Count = 0;
};

constexpr int kModeRead = 1;

class ObjectFile : public ProjectFolder {
protected:
    ObjectFile() {
        KBaseLib_Init();
        mFile = KOzaObjectCreate();
        Object_Register("OzaStorable/Model", "Crate", "", Crate::Create, false, "", nullptr);
    }
    // The file goes before the classes and the library it works with. By then the test must have
    // destroyed its own crates, or the count is not 0.
    ~ObjectFile() override {
        mFile->Destroy();
        Object_UnregisterAll();
        EXPECT_EQ(Crate::Count, 0);
        KBaseLib_Terminate();
    }

    static IKObject* AsInterface(KObject& object) { return &object; }
    // Asks the object for its KObject part first, since the interface alone does not give the way
    // to Crate. Null passes through.
    static Crate* AsCrate(IKObject* object) {
        return object ? static_cast<Crate*>(static_cast<KObject*>(object->IQuery(kInterfaceKObject)))
                      : nullptr;
    }

    /// A file with a crate, one to be refused, one of unknown type, and a reference to the first.
    void WriteScene() {
        ASSERT_TRUE(mFile->ProjectCreate(GetPath("scene.oza").c_str(), true));
        // Both are locals that end with this function; only their blocks in the file remain. The
        // name ends in "_s" twice for the test of suffixes.
        Crate crate("Crate_s_s", 5), refused("Refused", -1);
        EXPECT_TRUE(mFile->FieldWriteObject(AsInterface(crate)));
        EXPECT_TRUE(mFile->FieldWriteObject(AsInterface(refused)));
        // A block written by hand, of a type for which no class is registered.
        mFile->FieldWriteObjectBegin("Model", "Model::Strange", "Strange");
        mFile->FieldWriteObjectEnd();
        mFile->FieldWriteObjectReference("Target", AsInterface(crate));
        ASSERT_TRUE(mFile->ProjectClose());
        ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
    }

    IOzaObject* mFile;
};

TEST_F(ObjectFile, NamesStandForObjects) {
    KObject cube("Group:Cube", nullptr), other;
    // Two names now lead to the cube: this one and its own, "Group:Cube".
    mFile->ObjectRegister("Model::Cube&001&", &cube);
    // A mark is "&", three characters and "&" at the end. "&xyz&" is dropped when the whole name
    // is unknown, which leads to the cube, while "&xy&" is too short to be a mark. Case and the
    // part before the colons count.
    const struct {
        const char* Name;
        bool IsFound;
    } cases[] = {
        {"Model::Cube", true}, {"Model::Cube&xyz&", true}, {"Model::Cube&xy&", false}, {"Group:Cube", true},
        {"Cube", false},       {"model::cube", false},     {"Group:Cube&001&", false}, {"", false}};
    for (const auto& test : cases)
        EXPECT_EQ(mFile->ObjectFetch(test.Name), test.IsFound ? &cube : nullptr) << test.Name;

    // A whole name goes before one without its mark, and a second registration waits for the end of the
    // first.
    mFile->ObjectRegister("Model::Cube", &other);
    mFile->ObjectRegister("Model::Cube", &cube);
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube"), &other);
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube&xyz&"), &other);
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube&001&"), &cube);
    {
        // Inside the scope the outer names are hidden, and a name registered there ends with it.
        const IOzaObject::NameScope inner(*mFile);
        EXPECT_EQ(mFile->ObjectFetch("Model::Cube"), nullptr);
        mFile->ObjectRegister("Model::Inner", &other);
    }
    EXPECT_EQ(mFile->ObjectFetch("Model::Inner"), nullptr);
    // With the other object gone, the cube's waiting registration under the same name moves up.
    mFile->ObjectUnregister(&other);
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube"), &cube);
    // The first round removes the cube's whole name, and the second still finds it through the
    // name with the mark. After two removals nothing answers.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(mFile->ObjectFetch("Model::Cube"), &cube);
        mFile->ObjectNameUnregister("Model::Cube");
    }
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube"), nullptr);
    mFile->ObjectUnregister(&cube);
    EXPECT_EQ(mFile->ObjectFetch("Model::Cube&001&"), nullptr);
    EXPECT_EQ(mFile->ObjectFetch("Group:Cube"), nullptr);
}

TEST_F(ObjectFile, ObjectsComeBackUnderTheirNames) {
    WriteScene();
    // Exactly enough for the 12 characters of "Model::Crate" and the final zero.
    char name[13];
    bool found = false;
    Crate* crate =
        AsCrate(mFile->FieldReadBeginObjectAppend("_s", "Model", name, sizeof(name), kModeRead, &found));
    ASSERT_TRUE(crate);
    EXPECT_EQ(crate->Weight, 5);
    EXPECT_EQ(crate->LastMode, kModeRead);
    // The suffix is taken off as often as it occurs: "Crate_s_s" becomes "Crate".
    EXPECT_STREQ(name, "Model::Crate");
    EXPECT_FALSE(found);
    mFile->FieldReadEndObject();

    // What is refused or unknown is gone, and the reader stands behind it.
    EXPECT_FALSE(mFile->FieldReadBeginObject("Model", kModeRead));
    EXPECT_EQ(Crate::Count, 1);
    // The refused crate had registered this name as well; only the accepted one may still answer
    // to it.
    EXPECT_EQ(AsCrate(mFile->ObjectFetch("Model::Latest")), crate);
    EXPECT_FALSE(mFile->FieldReadBeginObject("Model", kModeRead));
    EXPECT_FALSE(mFile->FieldReadBegin("Model"));

    // The stored reference says "Model::Crate_s_s", and the suffix "_t" is added before the
    // search, so the crate needs this name to be found.
    mFile->ObjectRegister("Model::Crate_s_s_t", AsInterface(*crate));
    EXPECT_FALSE(mFile->FieldReadObjectReference("Missing"));
    EXPECT_EQ(AsCrate(mFile->FieldReadObjectReferenceAppend("Target", "_t")), crate);

    // The same blocks again, into an object that exists.
    mFile->FieldReadResetPosition();
    EXPECT_EQ(AsCrate(mFile->FieldReadBeginObjectAppend("_s", "Model", nullptr, 0, kModeRead, &found)),
              crate);
    // After the reset the name "Model::Crate" is already taken by the crate, so it is filled again
    // instead of a new one being made.
    EXPECT_TRUE(found);
    mFile->FieldReadEndObject();
    // The caller's own object is filled from the refused block: it keeps the -1 and is not
    // destroyed.
    EXPECT_TRUE(mFile->FieldReadBeginObject(AsInterface(*crate), "Model", kModeRead));
    EXPECT_EQ(crate->Weight, -1);
    mFile->FieldReadEndObject();
    crate->Destroy();
}

TEST_F(ObjectFile, NewObjectsTakeThePlaceOfOldOnes) {
    WriteScene();
    KObject old;
    // Has the very name of the first block, so that the new crate meets it.
    mFile->ObjectRegister("Model::Crate_s_s", &old);
    IKObject* previous = nullptr;
    Crate* crate = AsCrate(mFile->FieldReadBeginObjectWithDuplicate("Model", kModeRead, &previous));
    ASSERT_TRUE(crate);
    EXPECT_EQ(previous, &old);
    EXPECT_EQ(AsCrate(mFile->ObjectFetch("Model::Crate_s_s")), crate);
    mFile->FieldReadEndObject();

    // Models that can't be made become empty ones, where there is a class for these.
    EXPECT_FALSE(mFile->FieldReadBeginObjectWithDuplicate("Model", kModeRead, &previous));
    Object_Register("OzaStorable/Model", "Null", "", Crate::Create, false, "", nullptr);
    Crate* empty = AsCrate(mFile->FieldReadBeginObjectWithDuplicate("Model", kModeRead, nullptr));
    ASSERT_TRUE(empty);
    EXPECT_EQ(AsCrate(mFile->ObjectFetch("Model::Strange")), empty);
    // The empty object only stands in for the strange one: it has its name, but its Retrieve is
    // not called.
    EXPECT_EQ(empty->LastMode, 0);
    mFile->FieldReadEndObject();
    empty->Destroy();
    crate->Destroy();
}

TEST_F(ObjectFile, OnlyLivingObjectsOfOldFilesAreCalledBack) {
    WriteScene();
    // The flag counts when a callback is asked for, not when the callbacks run: it is off again
    // before DoCleanupCallback, and the requests made under it still hold.
    mFile->SetIsBeforeVersion6(true);
    Crate* crate = AsCrate(mFile->FieldReadBeginObject("Model", kModeRead));
    ASSERT_TRUE(crate);
    mFile->FieldReadEndObject();
    Crate next("Next");
    mFile->AddToCleanupCallback(&next);
    auto* gone = new Crate("Gone");
    mFile->AddToCleanupCallback(gone);
    // Destroyed between request and callback. The list has to forget it, or the call would reach
    // freed memory.
    gone->Destroy();
    Crate newer("Newer");
    mFile->SetIsBeforeVersion6(false);
    mFile->AddToCleanupCallback(&newer);

    mFile->DoCleanupCallback();
    EXPECT_EQ(crate->LastMode, IOzaStorable::kModeCleanup);
    EXPECT_EQ(next.LastMode, IOzaStorable::kModeCleanup);
    EXPECT_EQ(newer.LastMode, 0);
    crate->Destroy();
}

TEST_F(ObjectFile, StoringCanBeLimitedToASet) {
    KObject member, other;
    KObjectSet set;
    set.ConnectSrc(&member);
    // The last round shows that the limit can be lifted again. Under the limit null counts as an
    // object outside the set.
    for (bool onlyThese : {false, true, false}) {
        mFile->SpecifyObjectsToPersist(set, onlyThese);
        EXPECT_TRUE(mFile->MustPersist(&member));
        EXPECT_EQ(mFile->MustPersist(&other), !onlyThese);
        EXPECT_EQ(mFile->MustPersist(nullptr), !onlyThese);
    }
}

TEST_F(ObjectFile, ExtractedFilesAreTemporary) {
    WriteFile("wood.jpg", "bark");
    ASSERT_TRUE(mFile->ProjectCreate(GetPath("scene.oza").c_str(), true));
    mFile->FieldWriteBegin("Content");
    mFile->FieldWriteEmbeddedFile(GetPath("wood.jpg").c_str(), "");
    mFile->FieldWriteEnd();
    ASSERT_TRUE(mFile->ProjectClose());

    ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
    ASSERT_TRUE(mFile->FieldReadBegin("Content"));
    KString name = GetPath("wood.jpg").c_str(), relativeName;
    ASSERT_TRUE(mFile->FieldReadEmbeddedFile(name, relativeName));
    // The extracted copy goes into a folder named after the scene, so the picture beside the scene
    // is not overwritten.
    EXPECT_EQ(ReadFile("scene.ozm/wood.jpg"), "bark");

    // Keeping is turned off just for this cleaning and on again at once, as the manager is shared
    // and later code would meet the setting. The copy and its folder go, and the source picture
    // stays.
    GetTempFileManager()->SetKeepAllFileOverride(false);
    GetTempFileManager()->CleanAllFile();
    GetTempFileManager()->SetKeepAllFileOverride(true);
    EXPECT_FALSE(std::filesystem::exists(GetPath("scene.ozm")));
    EXPECT_EQ(ReadFile("wood.jpg"), "bark");
}

} // namespace
