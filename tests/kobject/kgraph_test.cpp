#include "kobject/kobjectlist.h"
#include "kobject/kpropertylist.h"
#include "kobject/kpropertytemplate.h"

#include "tests/kobject/libraryfixture.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <random>
#include <utility>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

using Plugs = std::vector<KPlug*>;

Plugs GetEntries(const KPlug& plug, kConnectionSide side) {
    Plugs entries;
    for (int i = 0; i < (side == kSrcSide ? plug.GetSrcCount() : plug.GetDstCount()); ++i)
        entries.push_back(side == kSrcSide ? plug.GetSrc(i) : plug.GetDst(i));
    return entries;
}

/// Takes so many sources and no more, as a property for one object does.
template <typename Class> class Limited : public Class {
public:
    ~Limited() override { this->DestructOnce(); }
    explicit Limited(int limit) : mLimit(limit) {}
    bool PlugNotify(KPlugCallstack*, kPlugAction action, KPlug* plug, int, KPlug*, kConnectionType,
                    KPlug*) override {
        return plug != this || action != kPlugRequestSrc || this->GetSrcCount() < mLimit;
    }

private:
    int mLimit;
};

/// Changes a small graph at random beside plain lists of what each change is to give.
class GraphTest : public LibraryTest {
protected:
    GraphTest() {
        for (const int limit : {1, 2, 100, 100}) {
            mPlugs.push_back(std::make_unique<Limited<KPlugList>>(limit));
            mPlugs.push_back(std::make_unique<Limited<KDataPlug>>(limit));
        }
        mPlugs.back()->SetFilter(KPlug_GetFilter(KPlugList::ClassId), KPlug::kPlugType);
    }

    int PickNumber(int count) { return static_cast<int>(mRandom() % count); }
    KPlug* Pick() { return mPlugs[PickNumber(static_cast<int>(mPlugs.size()))].get(); }
    static KPlug* GetView(KPlug* plug) {
        return plug->SubPlugGetOrCreate(KPlug_GetFilter(KPlugList::ClassId));
    }

    std::vector<Plugs> GetAllLists() {
        std::vector<Plugs> lists;
        for (const auto& plug : mPlugs) {
            for (const kConnectionSide side : {kSrcSide, kDstSide})
                lists.push_back(GetEntries(*plug, side));
        }
        return lists;
    }

    /// Answers whether the change was made, and what the sources of the plug are to be then.
    bool ChangeSources(KPlug* plug, Plugs& expected) {
        const int count = static_cast<int>(expected.size());
        const int index = PickNumber(count + 2), other = PickNumber(count + 1);
        KPlug* source = PickNumber(20) ? Pick() : nullptr;
        const auto place = expected.begin() + std::min(index, count);
        switch (PickNumber(5)) {
        case 0:
            if (index < count)
                expected.erase(place);
            return plug->DisconnectSrcAt(index);
        case 1:
            index < count ? void(*place = source) : expected.push_back(source);
            return plug->ReplaceSrcAt(index, source);
        case 2:
            if (index < count && other < count) {
                KPlug* moved = expected[index];
                expected.erase(place);
                expected.insert(expected.begin() + other, moved);
            }
            return plug->MoveSrcAt(index, other);
        default:
            expected.insert(place, source);
            return plug->ConnectSrcAt(index, source);
        }
    }

    void ExpectBothEndsAndViewsToAgree() {
        std::map<std::pair<KPlug*, KPlug*>, int> connections;
        for (const auto& plug : mPlugs) {
            for (const kConnectionSide side : {kSrcSide, kDstSide}) {
                Plugs entries = GetEntries(*plug, side);
                for (KPlug* entry : entries)
                    side == kSrcSide ? ++connections[{entry, plug.get()}]
                                     : --connections[{plug.get(), entry}];
                std::erase_if(entries, [](KPlug* entry) { return !entry->Is(KPlugList::ClassId); });
                ASSERT_EQ(GetEntries(*GetView(plug.get()), side), entries);
            }
        }
        for (const auto& [pair, difference] : connections)
            ASSERT_EQ(difference, 0);
    }

    std::minstd_rand mRandom{7};
    std::vector<std::unique_ptr<KPlug>> mPlugs;
};

// A long row is kept in another way than a short one.
TEST(PlugRow, FollowsAPlainListOfAnyLength) {
    std::minstd_rand random(11);
    KPlugRow row;
    Plugs expected;
    std::vector<std::unique_ptr<KPlug>> plugs(2000);
    for (auto& plug : plugs)
        plug = std::make_unique<KPlug>();
    for (int step = 0; step < 12000; ++step) {
        const int count = static_cast<int>(expected.size());
        const int index = static_cast<int>(random() % (count + 1));
        KPlug* plug = plugs[random() % plugs.size()].get();
        const bool grows = step / 2000 % 3 != 2;
        if (index < count && random() % 4 < (grows ? 1 : 3)) {
            expected.erase(expected.begin() + index);
            row.RemoveAt(index);
        } else {
            expected.insert(expected.begin() + index, plug);
            row.InsertAt(index, plug, kConnectionDefault);
        }
        const auto times = std::count(expected.begin(), expected.end(), plug);
        const auto last = std::find(expected.rbegin(), expected.rend(), plug);
        ASSERT_EQ(row.FindLast(plug), static_cast<int>(expected.rend() - last) - 1);
        ASSERT_EQ(row.FindOnly(plug), times == 0   ? KPlugRow::kMissing
                                      : times == 1 ? row.FindLast(plug)
                                                   : KPlugRow::kSeveral);
        if (step % 100 != 0)
            continue;
        ASSERT_EQ(row.GetCount(), static_cast<int>(expected.size()));
        for (int i = 0; i < row.GetCount(); ++i)
            ASSERT_EQ(row[i].Plug, expected[i]);
    }
    EXPECT_TRUE(row.IsLong());
    row.Clear();
}

TEST_F(GraphTest, EachChangeIsMadeAsAskedOrNotAtAll) {
    for (int i = 0; i < 4000; ++i) {
        // Now and then through a view, whose positions are its own.
        KPlug* plug = Pick();
        if (PickNumber(4) == 0)
            plug = GetView(plug);
        const std::vector<Plugs> before = GetAllLists();
        Plugs expected = GetEntries(*plug, kSrcSide);
        if (ChangeSources(plug, expected))
            ASSERT_EQ(GetEntries(*plug, kSrcSide), expected) << i;
        else
            ASSERT_EQ(GetAllLists(), before) << i;
        ASSERT_NO_FATAL_FAILURE(ExpectBothEndsAndViewsToAgree()) << i;
    }
}

// Whoever hears of a change may end anything.

/// Ends itself when its last user lets go.
class Material : public KObject {
    K_DECLARE_CLASS(Material, KObject)
public:
    void DisconnectEnd() override {
        if (GetDstCount() == 0)
            Destroy();
    }
};
K_DEFINE_CLASS(Material, KObject)

using EndingTest = LibraryTest;

TEST_F(EndingTest, ASharedObjectEndsWithItsLastUser) {
    KObject first, second;
    const HdlKObject material(new Material);
    first.ConnectSrc(material.Get());
    second.ConnectSrc(material.Get());

    // A replacement that is refused is no letting go.
    first.DisconnectSrc(material.Get());
    Limited<KPlug> refusing(0);
    refusing.SetDirection(KPlug::kDirectionSrc);
    EXPECT_FALSE(second.ReplaceSrcAt(0, &refusing));
    EXPECT_FALSE(second.ReplaceSrcAt(0, nullptr));
    EXPECT_TRUE(material.IsValid());
    second.DisconnectSrcAt(0);
    EXPECT_FALSE(material.IsValid());

    const HdlKObject replaced(new Material), next(new Material);
    first.ConnectSrc(replaced.Get());
    EXPECT_TRUE(first.ReplaceSrcAt(0, next.Get()));
    EXPECT_FALSE(replaced.IsValid());
    first.ClearChildren();
    EXPECT_FALSE(next.IsValid());
}

/// Runs an action once, at the first notification of a kind.
class Ender : public KObject {
    K_DECLARE_CLASS(Ender, KObject)
public:
    bool PropertyNotify(kObjectListEvent event, KProperty* property, bool, const char*) override {
        if (event == At)
            property->Destroy();
        return true;
    }
    bool PlugDataNotify(KPlugCallstack*, kPlugAction action, KPlug*, const void*, const void*, int) override {
        return React(action);
    }
    bool PlugNotify(KPlugCallstack*, kPlugAction action, KPlug*, int, KPlug*, kConnectionType,
                    KPlug*) override {
        return React(action);
    }
    bool React(int action) {
        if (action == At && Action)
            std::exchange(Action, nullptr)();
        return true;
    }

    KPropertyTemplate<int> Member;
    int At = -1;
    std::function<void()> Action;
};
K_DEFINE_CLASS(Ender, KObject)

TEST_F(EndingTest, APropertyMayEndWhereverItIsHeardOf) {
    for (const kObjectListEvent event :
         {kListPropertyAddBefore, kListPropertyAdded, kListPropertyRemoveBefore, kListPropertyRemoved}) {
        Ender object;
        object.At = event;
        if (KProperty* property = object.CreatePropertyFromType("p", kPropertyInt))
            object.PropertyDestroy(property);
        EXPECT_EQ(object.GetPropertyCount(), 0) << event;
    }

    // A member is part of its object.
    Ender object;
    object.Member.SetPropertyInfo("Member", &object);
    object.PropertyAddToList(&object.Member);
    object.Member.Destroy();
    EXPECT_EQ(object.FindPropertyByName("Member"), &object.Member);

    // The target of a copy, while it changes.
    for (const int action : {kPlugValueBefore, kPlugValueAfter}) {
        KPropertyTemplate<int> source;
        auto* target = new KPropertyTemplate<int>(&object, "t", nullptr, false, nullptr, kPropertyFlagNone);
        object.At = action;
        object.Action = [&] { target->Destroy(); };
        *target = source;
        EXPECT_EQ(object.GetPropertyCount(), 1);
    }
}

TEST_F(EndingTest, AnObjectMayEndWhenAnotherOnesPropertyLeavesItsList) {
    struct Host : KObject {
        ~Host() override { DestructOnce(); }
        bool PropertyNotify(kObjectListEvent event, KProperty*, bool, const char*) override {
            if (event == kListPropertyRemoved)
                Destroy();
            return true;
        }
    };
    Ender owner;
    owner.Member.SetPropertyInfo("Member", &owner);
    const HdlKObject host(new Host);
    host.Get()->PropertyAddToList(&owner.Member);
    EXPECT_TRUE(host.Get()->PropertyDestroy(&owner.Member));
    EXPECT_FALSE(host.IsValid());
    EXPECT_EQ(owner.Member.GetOwnerPlug(), &owner);
}

TEST_F(EndingTest, AGetterMayEndItsProperty) {
    struct Owner : KObject {
        double Get() {
            FindPropertyByName("p")->Destroy();
            return 3.0;
        }
    } owner;
    KProperty* property = owner.CreatePropertyFromType("p", kPropertyDouble);
    property->ChangePropertyInfo()->Getter = KPropertyGetter<&Owner::Get>;
    EXPECT_EQ(property->AsDouble(), 3.0);
    EXPECT_EQ(owner.GetPropertyCount(), 0);
}

TEST_F(EndingTest, ListsMayEndWhileTheyChange) {
    Ender owner;
    KObject first, second;
    const auto create = [&](const char* name) {
        return KPropertyObjectList::Create(&owner, name, KPlug::kPlugType, K_CLASS_ANY, -1,
                                           KPlug::kDirectionSrc, kPropertyFlagNone);
    };
    KPropertyObjectList* source = create("source");
    source->Add(&first);
    source->Add(&second);
    for (const int action :
         {kPlugChangeBegin, kPlugRequestSrc, kPlugConnectSrcBefore, kPlugConnectSrcAfter}) {
        KPropertyObjectList* target = create("target");
        owner.At = action;
        owner.Action = [&] { target->Destroy(); };
        KPropertyObjectList_Abstract::CopyPropertyList(*target, *source);
        EXPECT_EQ(owner.GetPropertyCount(), 1) << action;
        EXPECT_EQ(first.GetDstCount(), 1);
    }

    struct Holder : KObject {
        ~Holder() override { DestructOnce(); }
        KObjectList List;
    };
    const HdlKObject holder(new Holder), other(new KObject);
    KObjectList& list = static_cast<Holder*>(holder.Get())->List;
    list.Add(other);
    list.Add(holder);
    list.Clear(true);
    EXPECT_FALSE(holder.IsValid() || other.IsValid());
}

TEST_F(EndingTest, ABackupMakesWhatIsMissingAndNoMore) {
    Ender object;
    KObject child;
    object.ConnectSrc(&child);
    KProperty* a = object.CreatePropertyFromType("a", kPropertyInt);
    KProperty* b = object.CreatePropertyFromType("b", kPropertyInt);
    a->ConnectSrc(b);
    a->ConnectSrc(b);
    KObject listOwner;
    KPropertyObjectList::Create(&listOwner, "users", KPlug::kPlugType, K_CLASS_ANY, 3, KPlug::kDirectionSrc,
                                kPropertyFlagNone)
        ->Add(&object);
    object.BackupConnections();

    // Within one object each connection is on record at both ends; recording anew meanwhile does no harm.
    for (const bool cut : {false, true}) {
        if (cut) {
            object.ClearChildren();
            a->DisconnectAllSrc();
            listOwner.PropertyIndexDestroy(0);
            object.At = kPlugConnectSrcAfter;
            object.Action = [&] { object.BackupConnections(); };
        }
        object.RestoreConnections();
        EXPECT_EQ(object.GetSrcCount(), 1);
        EXPECT_EQ(a->GetSrcCount(), 2);
        ASSERT_EQ(listOwner.GetPropertyCount(), 1);
        ASSERT_TRUE(listOwner.GetProperty(0)->Is(KPropertyObjectList::ClassId));
        EXPECT_EQ(static_cast<KPropertyObjectList*>(listOwner.GetProperty(0))->GetAt(0), &object);
        EXPECT_EQ(object.GetDstCount(), 1);
    }
}

/// Objects that answer every notification by changing or ending something at random.
class ObjectCrowd {
public:
    explicit ObjectCrowd(unsigned seed) : mRandom(seed) {}
    ~ObjectCrowd() {
        mMembersReact = false;
        for (const HdlKObject& handle : mHandles) {
            if (handle.IsValid())
                handle.Get()->Destroy();
        }
    }

    void ChangeSomething();

private:
    class Member;

    int PickNumber(int count) { return static_cast<int>(mRandom() % count); }
    KObject* Pick();
    KProperty* PickProperty(KObject* object) {
        return object->GetProperty(PickNumber(object->GetPropertyCount()));
    }
    void React() {
        if (!mMembersReact || mDepth > 2 || PickNumber(25) > 0)
            return;
        ++mDepth;
        ChangeSomething();
        --mDepth;
    }

    std::minstd_rand mRandom;
    HdlKObject mHandles[8];
    int mDepth = 0;
    bool mMembersReact = true;
};

class ObjectCrowd::Member : public KObject {
public:
    explicit Member(ObjectCrowd& crowd) : mCrowd(crowd) {
        mCrowd.mMembersReact = false;
        Value.SetPropertyInfo("Value", this);
        PropertyAddToList(&Value);
        List.SetPropertyInfo("List", this);
        PropertyAddToList(&List);
        View.SetPropertyInfo("View", this);
        PropertyAddToList(&View);
        View.SetFilter(View.GetFilter(), kSubPlugType);
        mCrowd.mMembersReact = true;
    }
    ~Member() override { DestructOnce(); }

    bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                    kConnectionType type, KPlug* extra) override {
        KPlugWatch watch(this, plug, other, extra);
        mCrowd.React();
        return watch.IsAlive() && KObject::PlugNotify(callstack, action, plug, index, other, type, extra);
    }
    bool PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                         const void* previous, int value) override {
        KPlugWatch watch(this, plug);
        mCrowd.React();
        return watch.IsAlive() && KObject::PlugStateNotify(callstack, action, plug, data, previous, value);
    }
    bool PropertyNotify(kObjectListEvent, KProperty*, bool, const char*) override {
        mCrowd.React();
        return true;
    }
    void DisconnectEnd() override {
        if (mCrowd.mMembersReact && mCrowd.PickNumber(50) == 0)
            Destroy();
    }

    KPropertyTemplate<double> Value;
    KPropertyObjectList List;
    KPropertyObjectList View;

private:
    ObjectCrowd& mCrowd;
};

KObject* ObjectCrowd::Pick() {
    HdlKObject& handle = mHandles[PickNumber(std::size(mHandles))];
    if (!handle.IsValid() || handle.Get()->GetObjectStatusFlag(KObject::kBeingDestructed))
        handle = HdlKObject(new Member(*this));
    return handle.Get();
}

void ObjectCrowd::ChangeSomething() {
    auto* first = static_cast<Member*>(Pick());
    auto* second = static_cast<Member*>(Pick());
    KProperty* property = PickProperty(first);
    KProperty* other = PickProperty(second);
    KPropertyObjectList& list = PickNumber(2) ? first->List : first->View;
    const std::function<void()> changes[] = {
        [&] { first->Destroy(); },
        [&] { first->DisconnectAll(); },
        [&] { first->ConnectSrcAt(PickNumber(4), second); },
        [&] { first->ReplaceSrcAt(PickNumber(3), second); },
        [&] { first->MoveSrcAt(PickNumber(4), PickNumber(4)); },
        [&] { first->ObjectDestroyChildren(); },
        [&] { first->CreatePropertyFromType("p", kPropertyInt, nullptr, false, true); },
        [&] { first->AddUserReferenceProperty(other, "r"); },
        [&] { first->CloneUserProperties(second); },
        [&] { property->IsDynamic() && first->PropertyDestroy(property); },
        [&] { property->Destroy(); },
        [&] { property->SetDouble(1.0); },
        [&] { property->IsDynamic() ? second->PropertyAddToList(property) : 0; },
        [&] { list.Add(second); },
        [&] { list.SetAt(PickNumber(3), second); },
        [&] { list.RemoveAt(PickNumber(3)); },
        [&] { KPropertyObjectList_Abstract::CopyPropertyList(list, second->List); },
        [&] { first->BackupConnections(); },
        [&] { first->RestoreConnections(); },
    };
    changes[PickNumber(std::size(changes))]();
}

TEST_F(EndingTest, ObjectsBearAnyChangeWhileTheyTellOfOne) {
    const int liveBefore = KPlug::GetLivePlugCount();
    for (unsigned seed = 1; seed <= 60; ++seed) {
        {
            ObjectCrowd crowd(seed);
            for (int i = 0; i < 300; ++i)
                crowd.ChangeSomething();
        }
        ASSERT_EQ(KPlug::GetLivePlugCount(), liveBefore) << seed;
    }
}

TEST_F(EndingTest, AWalkOverConnectionsBearsTheirEnd) {
    auto* parent = new KObject;
    std::vector<HdlKObject> children;
    for (int i = 0; i < 5; ++i) {
        children.push_back(HdlKObject(new KObject));
        parent->ConnectSrc(children.back().Get());
    }
    KPlug plain;
    parent->ConnectSrcAt(1, &plain);
    int count = 0;
    for (KObject* child : parent->GetSources<KObject>()) {
        EXPECT_EQ(child, children[count].Get());
        if (count++ == 2)
            child->Destroy();
    }
    EXPECT_EQ(count, 5);
    for (KObject* child : parent->GetSourcesFromLast<KObject>()) {
        if (child == children[1].Get())
            parent->Destroy();
        child->Destroy();
        --count;
    }
    EXPECT_EQ(count, 2);
    children[0].Get()->Destroy();
}

} // namespace
