#include "kobject/kentity.h"

#include "tests/kobject/libraryfixture.h"

#include <iterator>
#include <random>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Two entities and some objects. Whoever hears of a change may make others, of any kind, in the middle of
/// it.
class EntityListeners : public LibraryTest {
protected:
    EntityListeners() {
        for (HdlKEntity& entity : mEntities)
            MakeEntity(entity);
    }
    ~EntityListeners() override {
        mDepth = kMaxDepth;
        for (const HdlKObject& object : mAll)
            Destroy(object.Get());
        for (const HdlKEntity& entity : mEntities)
            Destroy(entity.Get());
    }

    void Change() {
        KObject* object = Choose();
        KObject* other = Choose();
        HdlKEntity& place = mEntities[mRandom() % 2];
        KEntity* entity = place.Get();
        const char* const names[] = {"a", "A", "a 1", "ns:a", "b"};
        const char* name = names[mRandom() % std::size(names)];
        const int kind = mRandom() % 12;
        if (kind < 2) {
            KObject* made = mRandom() % 3 ? new KObject : new KObjectSet;
            made->SetObjectFullName(name);
            mObjects[mRandom() % std::size(mObjects)] = HdlKObject(made);
            mAll.Add(HdlKObject(made));
        } else if (kind == 2 && mRandom() % 10 == 0) {
            Destroy(entity);
            MakeEntity(place);
        }
        if (!object || !other || !entity)
            return;

        switch (kind) {
        case 3:
            return object->Destroy();
        case 4:
            object->ConnectSrc(other);
            return;
        case 5:
            object->DisconnectSrc(other);
            return;
        case 6:
            return entity->RecursiveAdd(object);
        case 7:
            return entity->RecursiveRemove(object);
        case 8:
            return object->SetObjectFullName(name);
        case 9:
            object->SetSelectFlag(mRandom() % 4);
            return;
        case 10:
            return entity->SelectAll(mRandom() % 2);
        case 11:
            entity->ObjectGetSelectedCount(K_CLASS_ANY);
            return;
        }
    }

    /// What has to hold between two changes.
    void Check() {
        for (const HdlKEntity& handle : mEntities) {
            KEntity* entity = handle.Get();
            for (int i = 0; entity && i < entity->GetSrcCount(); ++i) {
                KObject* member = KObject::Cast(entity->GetSrc(i));
                ASSERT_EQ(member->GetEntity(), entity);
                ASSERT_EQ(entity->FindObjectByName(member->GetObjectFullName()), member);
            }
        }
    }

    std::mt19937 mRandom{1};

private:
    static constexpr int kMaxDepth = 3;

    struct Listener : KPlug {
        explicit Listener(EntityListeners& test) : Test(test) {}
        void Hear(IRegister*, KEventBase*) {
            if (Test.mDepth >= kMaxDepth || Test.mRandom() % 8 != 0)
                return;
            ++Test.mDepth;
            Test.Change();
            --Test.mDepth;
        }
        EntityListeners& Test;
    };

    KObject* Choose() { return mObjects[mRandom() % std::size(mObjects)].Get(); }
    static void Destroy(KObject* object) {
        if (object)
            object->Destroy();
    }
    void MakeEntity(HdlKEntity& place) {
        if (place.Get())
            return;
        place = HdlKEntity(new KEntity);
        place.Get()->EntityRegister(&mListener, static_cast<KEventHandler>(&Listener::Hear));
        place.Get()->EntityPlugNotifyRegister(&mListener, static_cast<KEventHandler>(&Listener::Hear));
    }

    Listener mListener{*this};
    int mDepth = 0;
    HdlKObject mObjects[12];
    HdlKEntity mEntities[2];
    /// Also those that have lost their place among the twelve.
    KArrayTemplate<HdlKObject> mAll;
};

TEST_F(EntityListeners, MayChangeAnythingAndNamesStayTrue) {
    for (int i = 0; i < 10000; ++i) {
        Change();
        Check();
        if (HasFatalFailure())
            FAIL() << "change " << i;
    }
}

} // namespace
