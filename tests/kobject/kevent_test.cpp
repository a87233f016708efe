#include "kobject/kevent.h"
#include "kobject/kplug.h"
#include "kobject/kprogress.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Writes its name down when it is called, then does what the test asks.
class Listener : public ICallback {
public:
    Listener(const char* name, std::string& trace) : mName(name), mTrace(trace) {}
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}

    void Hear(IRegister*, KEventBase* event) {
        mTrace += mName;
        if (Action)
            Action(event);
    }

    std::function<void(KEventBase*)> Action;

private:
    std::string mName;
    std::string& mTrace;
};

const auto kHear = static_cast<KEventHandler>(&Listener::Hear);

class EventTest : public testing::Test {
protected:
    EventTest() {
        for (Listener* listener : {&mA, &mB, &mC})
            mList->Add(listener, kHear, RegisterEntryList::kAllEvents);
    }
    std::string Call() {
        mTrace.clear();
        KEventBase event;
        EXPECT_TRUE(mList->Call(nullptr, &event));
        return mTrace;
    }

    std::string mTrace;
    Listener mA{"A", mTrace}, mB{"B", mTrace}, mC{"C", mTrace}, mD{"D", mTrace};
    std::unique_ptr<RegisterEntryList> mList = std::make_unique<RegisterEntryList>();
};

TEST_F(EventTest, ListenersMayChangeTheListWhileItIsCalled) {
    EXPECT_EQ(Call(), "ABC");
    mB.Action = [](KEventBase* event) { event->Handled = true; };
    EXPECT_EQ(Call(), "AB");

    // A new listener waits for the next call; a removed one is not reached.
    mA.Action = [this](KEventBase*) {
        mA.Action = nullptr;
        mList->Add(&mD, kHear, RegisterEntryList::kAllEvents);
        mList->Remove(&mC, kHear);
    };
    mB.Action = [this](KEventBase*) { mList->Remove(&mB, kHear); };
    EXPECT_EQ(Call(), "AB");
    EXPECT_EQ(Call(), "AD");

    // A call within a call runs completely.
    mA.Action = [this](KEventBase*) {
        mA.Action = nullptr;
        KEventBase inner;
        mList->Call(nullptr, &inner);
    };
    EXPECT_EQ(Call(), "AADD");
    mA.Action = [this](KEventBase*) { mList->RemoveAll(); };
    EXPECT_EQ(Call(), "A");
}

TEST_F(EventTest, AListenerMayDestroyTheList) {
    mB.Action = [this](KEventBase*) { mList.reset(); };
    EXPECT_EQ(Call(), "AB");
}

TEST_F(EventTest, MasksChooseListeners) {
    RegisterEntryList list;
    list.Add(&mA, kHear, 4);
    list.Add(&mB, kHear, 2);
    list.Add(&mC, kHear, 5);
    KEventBase event;
    event.Handled = true;
    list.Call(nullptr, &event, 4);
    EXPECT_EQ(mTrace, "AC");
}

TEST_F(EventTest, ProcessWideEventsAreFoundByNameOrRunOnce) {
    {
        KGlobalNamedEvent registration;
        EXPECT_TRUE(registration.Register("Changed", &mA, kHear));
        KEventBase event;
        EXPECT_TRUE(GlobalNamedEventCall("CHANGED", nullptr, &event));
    }
    EXPECT_FALSE(GlobalNamedEventCall("Changed", nullptr, nullptr));

    int data = 5;
    mC.Action = [&](KEventBase* event) {
        mTrace += std::to_string(*static_cast<int*>(static_cast<KGlobalEvent*>(event)->Data));
    };
    GlobalEventAdd(&mB, kHear, nullptr, 0);
    GlobalEventAdd(&mC, kHear, &data, sizeof(data));
    GlobalEventAdd([](void* trace) { *static_cast<std::string*>(trace) += "f"; }, &mTrace);
    GlobalEventAdd([](void* trace) { *static_cast<std::string*>(trace) += "g"; }, &mTrace);
    GlobalEventCall();
    GlobalEventCall();
    EXPECT_EQ(mTrace, "AC5Bgf");
}

TEST_F(EventTest, ARegistrationTakesBackOnlyItself) {
    KGlobalNamedEvent lost, kept;
    lost.Register("Changed", &mA, kHear);
    GlobalNamedEventRemove("Changed");
    kept.Register("Changed", &mA, kHear);
    EXPECT_FALSE(lost.Unregister());
    KEventBase event;
    EXPECT_TRUE(GlobalNamedEventCall("Changed", nullptr, &event));
    EXPECT_EQ(mTrace, "A");
    EXPECT_TRUE(kept.Unregister());
    EXPECT_FALSE(GlobalNamedEventCall("Changed", nullptr, &event));
}

TEST_F(EventTest, TheQueueMayBeRunByACallbackOfItsOwn) {
    mA.Action = [](KEventBase*) { GlobalEventCall(); };
    const auto callAgain = [](void* trace) {
        *static_cast<std::string*>(trace) += "f";
        GlobalEventCall();
    };
    for (int i = 0; i < 3; ++i) {
        GlobalEventAdd(callAgain, &mTrace);
        GlobalEventAdd(&mA, kHear, nullptr, 0);
    }
    GlobalEventCall();
    EXPECT_EQ(mTrace, "AAAfff");
}

TEST(KProgress, KeepsStatusAndCancelRequest) {
    IProgress* progress = KGetGlobalProgress();
    EXPECT_EQ(progress->IQuery(kInterfaceProgress), progress);
    progress->SetStatus("Reading");
    EXPECT_STREQ(progress->GetProgressTitle(), "Reading");
    EXPECT_FALSE(progress->GetCanCancelCommand());
    progress->SetCancelCommand();
    EXPECT_TRUE(progress->GetCancelCommand() && progress->GetCanCancelCommand());
    progress->ProgressClear();
    EXPECT_FALSE(progress->GetCanCancelCommand());
    progress->Destroy();
    EXPECT_STREQ(KGetGlobalProgress()->GetProgressTitle(), "");
    KGetGlobalProgress()->Destroy();
}

} // namespace
