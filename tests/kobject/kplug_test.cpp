/*
 * Tests the connections between plugs: notifications, refusals, filtered views, backups, external
 * handlers, handles and the class table. RecordingPlug writes each notification into a trace
 * shared by a test's plugs, so the order in which both ends are told can be compared as one
 * string. PlugCrowd goes further and lets plugs change each other at random, even from inside
 * notifications, checking after each change that both ends agree. Since handlers may destroy
 * plugs, these tests follow them by handle or index and not by a pointer that may be stale.
 */
#include "kobject/kplug.h"

#include "tests/kobject/libraryfixture.h"

#include <iterator>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Writes down every connection notification as "<name><action>@<index>".
class RecordingPlug : public KPlug {
public:
    RecordingPlug(const char* name, std::string& trace) : mName(name), mTrace(trace) {}
    ~RecordingPlug() override { DestructOnce(); }

    bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                    kConnectionType type, KPlug* extra) override {
        mTrace += mName + std::to_string(action) + "@" + std::to_string(index) + " ";
        // The exchange yields the old value and disarms the plug if it matches, before Destroy is
        // called. Destroying raises further notifications, which would otherwise trigger it again.
        if (action == std::exchange(DestroyOtherAt, action == DestroyOtherAt ? -1 : DestroyOtherAt))
            other->Destroy();
        // The trace is written first, so a refused action still appears in it. The base class is
        // asked only if the action is not refused here.
        return action != Refused && KPlug::PlugNotify(callstack, action, plug, index, other, type, extra);
    }

    int Refused = -1;
    int DestroyOtherAt = -1;

private:
    std::string mName;
    std::string& mTrace;
};

std::vector<KPlug*> GetSources(const KPlug& plug) {
    std::vector<KPlug*> sources;
    for (int i = 0; i < plug.GetSrcCount(); ++i)
        sources.push_back(plug.GetSrc(i));
    return sources;
}

class PlugTest : public LibraryTest {
protected:
    std::string TakeTrace() { return std::exchange(mTrace, ""); }

    // Declared before the plugs, so it is destroyed after them; they hold a reference to it and
    // may still write while they end.
    std::string mTrace;
    RecordingPlug mSource{"s", mTrace};
    RecordingPlug mDestination{"d", mTrace};
};

TEST_F(PlugTest, TellsBothEndsOfConnectingDisconnectingAndReplacing) {
    EXPECT_TRUE(mDestination.ConnectSrc(&mSource));
    // Both ends are asked first (0 and 1), then told before (2 and 3) and after (4 and 5) the
    // change. The index is -1 until the connection has a place.
    EXPECT_EQ(TakeTrace(), "d0@-1 s1@-1 d2@-1 s3@-1 d4@0 s5@0 ");

    RecordingPlug replacement("r", mTrace);
    EXPECT_TRUE(mDestination.ReplaceSrcAt(0, &replacement));
    // Replacing is announced to the old pair first and closed with them last. In between runs a
    // whole disconnection, 6 to 9, and a whole connection to the new source, 0 to 5.
    EXPECT_EQ(TakeTrace(),
              "d12@-1 s10@-1 d6@0 s7@0 d8@0 s9@0 d0@-1 r1@-1 d2@-1 r3@-1 d4@0 r5@0 d13@-1 s11@-1 ");

    EXPECT_TRUE(replacement.DisconnectDst(&mDestination));
    EXPECT_EQ(TakeTrace(), "d6@0 r7@0 d8@0 r9@0 ");
    EXPECT_FALSE(replacement.DisconnectDst(&mDestination));
    EXPECT_EQ(TakeTrace(), "");
}

TEST_F(PlugTest, RefusedConnectionsLeaveNoTrace) {
    EXPECT_FALSE(mSource.ConnectSrc(&mSource));
    EXPECT_FALSE(mSource.ConnectSrc(nullptr));
    mSource.Refused = kPlugRequestDst;
    EXPECT_FALSE(mDestination.ConnectSrc(&mSource));
    // From here on the source accepts no destinations. The destination is still asked, but the
    // refusal comes before the source hears of it, so the trace gains only one more "d0@-1".
    mSource.SetDirection(KPlug::kDirectionSrc);
    EXPECT_FALSE(mDestination.ConnectSrc(&mSource));
    EXPECT_EQ(TakeTrace(), "d0@-1 s1@-1 d0@-1 ");
    EXPECT_EQ(mDestination.GetSrcCount() + mSource.GetDstCount(), 0);
}

TEST_F(PlugTest, OneWayConnectionsStandOnlyAtTheirDestinationAndEndWithTheirSource) {
    // In a one-way connection the source neither lists the destination nor is notified, yet its
    // end must still remove it from the destination.
    mDestination.ModifyPlugFlags(KPlug::kOneWay, true);
    auto source = std::make_unique<RecordingPlug>("o", mTrace);
    EXPECT_TRUE(mDestination.ConnectSrc(source.get()));
    EXPECT_EQ(TakeTrace(), "d0@-1 d2@-1 d4@0 ");
    EXPECT_EQ(source->GetDstCount(), 0);
    source.reset();
    EXPECT_EQ(mDestination.GetSrcCount(), 0);
}

TEST_F(PlugTest, DyingPlugsLeaveNeighboursThatNoLongerAcceptThem) {
    auto source = std::make_unique<KPlug>();
    auto destination = std::make_unique<KPlug>();
    mDestination.ConnectSrc(source.get());
    destination->ConnectSrc(&mSource);
    // The filter and the direction change after the connections were made, so both now break the
    // rules. An ordinary disconnection is refused for that reason, but the end of a plug must
    // remove its connections regardless.
    mDestination.SetFilter(KPlug_GetFilter(KPlugList::ClassId), KPlug::kPlugType);
    mSource.SetDirection(KPlug::kDirectionSrc);
    EXPECT_FALSE(mDestination.DisconnectSrc(source.get()));
    source.reset();
    destination.reset();
    EXPECT_EQ(mDestination.GetSrcCount(), 0);
    EXPECT_EQ(mSource.GetDstCount(), 0);
}

TEST_F(PlugTest, HandlersMayDestroyTheOtherEnd) {
    for (const kPlugAction action :
         {kPlugConnectSrcBefore, kPlugConnectSrcAfter, kPlugDisconnectSrcBefore, kPlugDisconnectSrcAfter}) {
        auto* source = new KPlug;
        mDestination.DestroyOtherAt = action;
        mDestination.ConnectSrc(source);
        // For the two disconnecting actions the source is still connected here and has to be taken
        // off to set them off. It goes by index, as the source pointer may already be stale.
        if (mDestination.GetSrcCount() > 0)
            mDestination.DisconnectSrcAt(0);
        EXPECT_EQ(mDestination.GetSrcCount(), 0) << action;
    }
}

/// Plugs of several classes that connect, move, replace and destroy each other at random, also from within
/// the notifications of such changes.
class PlugCrowd {
public:
    explicit PlugCrowd(unsigned seed) : mRandom(seed) {}
    ~PlugCrowd() {
        // Handlers rest during the cleanup, as they could otherwise fill emptied places with new
        // plugs. Each handle is read just before use, because ending one plug may end others.
        mHandlersAct = false;
        for (const HdlKPlug& handle : mHandles) {
            if (KPlug* plug = handle.GetPlug())
                plug->Destroy();
        }
    }

    void ChangeSomething() {
        KPlug* first = Pick();
        KPlug* second = Pick();
        const auto type = PickNumber(4) ? kConnectionDefault : kConnectionOneWay;
        // Five of the twelve numbers connect, so that the changes which disconnect or destroy do
        // not empty the crowd. Each case makes one call on first and then leaves, since handlers
        // may have destroyed it meanwhile. Both picks may also be the same plug.
        switch (PickNumber(12)) {
        case 0:
            return first->Destroy();
        case 1:
            return first->DisconnectAllDst();
        case 2:
            first->DisconnectSrcAt(PickNumber(3));
            return;
        case 3:
            first->ReplaceSrcAt(PickNumber(3), second);
            return;
        case 4:
            first->ReplaceDstAt(PickNumber(3), second);
            return;
        case 5:
            first->MoveSrcAt(PickNumber(4), PickNumber(4));
            return;
        case 6:
            return first->SetDirection(PickNumber(4) ? KPlug::kDirectionBoth : KPlug::kDirectionSrc);
        default:
            first->ConnectSrcAt(PickNumber(4), second, type);
        }
    }

    /// Both ends know of each connection, and the views of a class show what the plug has of it.
    void ExpectConsistent() {
        // Asking for a view may create it and raise notifications, and the crowd must not change
        // while it is being checked.
        mHandlersAct = false;
        for (const HdlKPlug& handle : mHandles) {
            KPlug* plug = handle.GetPlug();
            for (int i = 0; plug && i < plug->GetDstCount(); ++i)
                ASSERT_TRUE(plug->GetDst(i)->IsConnectedSrc(plug));
            if (!plug)
                continue;
            std::vector<KPlug*> lists = GetSources(*plug);
            // Keeps just the sources that belong to the class of the view, in their order. The
            // view must match this exactly, order included.
            std::erase_if(lists, [](KPlug* source) { return !source->Is(KPlugList::ClassId); });
            ASSERT_EQ(GetSources(*plug->SubPlugGetOrCreate(KPlug_GetFilter(KPlugList::ClassId))), lists);
        }
        mHandlersAct = true;
    }

private:
    class Member : public KPlugList {
    public:
        explicit Member(PlugCrowd& crowd) : mCrowd(crowd) {}
        ~Member() override { DestructOnce(); }
        bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                        kConnectionType type, KPlug* extra) override {
            // The reaction may destroy any plug of this call, this one included. The watch is
            // asked before the base class gets the pointers, and a dead plug turns the answer into
            // a refusal.
            KPlugWatch watch(this, plug, other, extra);
            mCrowd.ReactToNotification();
            return watch.IsAlive() && KPlug::PlugNotify(callstack, action, plug, index, other, type, extra);
        }

    private:
        PlugCrowd& mCrowd;
    };

    int PickNumber(int count) { return static_cast<int>(mRandom() % count); }

    KPlug* Pick() {
        HdlKPlug& handle = mHandles[PickNumber(std::size(mHandles))];
        // An empty place is refilled at once, in two of three cases with a plug that reacts and
        // otherwise with a plain one, so a pick never yields a dead plug.
        if (!handle.IsValid() && PickNumber(3))
            handle = HdlKPlug(new Member(*this));
        else if (!handle.IsValid())
            handle = HdlKPlug(new KPlug);
        return handle.GetPlug();
    }

    void ReactToNotification() {
        // One notification in six leads to a change, and at most three changes nest, which keeps
        // the chain of reactions finite.
        if (!mHandlersAct || mDepth > 2 || PickNumber(6) > 0)
            return;
        ++mDepth;
        ChangeSomething();
        --mDepth;
    }

    std::minstd_rand mRandom;
    HdlKPlug mHandles[12];
    int mDepth = 0;
    bool mHandlersAct = true;
};

TEST_F(PlugTest, HandlersMayChangeAndDestroyAnyPlugs) {
    const int liveBefore = KPlug::GetLivePlugCount();
    for (unsigned seed = 1; seed <= 100; ++seed) {
        // Each crowd ends with its round, so the count of live plugs after the loop covers the
        // cleanup too. The seed and step printed on failure are enough to repeat a run.
        PlugCrowd crowd(seed);
        for (int i = 0; i < 200; ++i) {
            crowd.ChangeSomething();
            ASSERT_NO_FATAL_FAILURE(crowd.ExpectConsistent()) << seed << " " << i;
        }
    }
    EXPECT_EQ(KPlug::GetLivePlugCount(), liveBefore);
}

TEST_F(PlugTest, ViewsFollowTheirFilterAndTheirOwner) {
    KPlug owner;
    KPlugList list;
    KDataPlug data, view;
    auto before = std::make_unique<KPlug>();
    owner.ConnectSrc(&list);
    owner.ConnectSrc(&data);
    view.ConnectSrc(before.get());
    // The view already has a source of its own. As a view with a filter it shows only what the
    // owner has of that class, so its earlier connection must go.
    owner.ConnectOwnedPlug(&view);
    view.SetFilter(KPlug_GetFilter(KPlugList::ClassId), KPlug::kSubPlugType);
    EXPECT_EQ(before->GetDstCount(), 0);
    EXPECT_EQ(GetSources(view), std::vector<KPlug*>{&list});
    view.SetFilter(KPlug_GetFilter(KDataPlug::ClassId), KPlug::kSubPlugType);
    EXPECT_EQ(GetSources(view), std::vector<KPlug*>{&data});
    // Without an owner there is nothing to show, so the view becomes empty.
    owner.DisconnectOwnedPlug(&view);
    EXPECT_EQ(view.GetSrcCount(), 0);
}

TEST_F(PlugTest, SubPlugsKeepTheConnectionsOfTheirClassInOrder) {
    KPlug owner, plain;
    KPlugList lists[3];
    KDataPlug data;
    owner.ConnectSrc(&lists[0]);
    owner.ConnectSrc(&plain);
    // The view is made after the first connections and must pick up those already there. Asking
    // again gives the same one, while the filter of -1 excludes nothing, so the owner itself
    // serves.
    KPlug* subPlug = owner.SubPlugGetOrCreate(KPlug_GetFilter(KPlugList::ClassId));
    EXPECT_EQ(subPlug, owner.SubPlugGetOrCreate(KPlug_GetFilter(KPlugList::ClassId)));
    EXPECT_EQ(&owner, owner.SubPlugGetOrCreate(KPlug_GetFilter(-1)));

    // Connecting to the view connects its owner.
    subPlug->ConnectSrc(&lists[1]);
    owner.ConnectSrcAt(0, &lists[2]);
    owner.ConnectSrc(&data);
    EXPECT_EQ(GetSources(owner), (std::vector<KPlug*>{&lists[2], &lists[0], &plain, &lists[1], &data}));
    EXPECT_EQ(GetSources(*subPlug), (std::vector<KPlug*>{&lists[2], &lists[0], &lists[1]}));

    EXPECT_TRUE(owner.MoveSrcAt(3, 0));
    EXPECT_EQ(GetSources(*subPlug), (std::vector<KPlug*>{&lists[1], &lists[2], &lists[0]}));
    // Places in the view are translated to places of the owner. The list at 0 goes behind the
    // view's last one, which puts it at 2 in the owner too, just before the plain plug.
    EXPECT_TRUE(subPlug->MoveSrcAt(0, 2));
    EXPECT_EQ(GetSources(owner), (std::vector<KPlug*>{&lists[2], &lists[0], &lists[1], &plain, &data}));
    // The plain plug is not part of the view, but the swap still changes it: the list that was
    // first is now the last of the three.
    owner.SwapSrc(0, 3);
    EXPECT_EQ(GetSources(owner), (std::vector<KPlug*>{&plain, &lists[0], &lists[1], &lists[2], &data}));
    EXPECT_EQ(GetSources(*subPlug), (std::vector<KPlug*>{&lists[0], &lists[1], &lists[2]}));
    // Moving a source to where it already is, or beyond the last place, is refused.
    EXPECT_FALSE(owner.MoveSrcAt(1, 1));
    EXPECT_FALSE(owner.MoveSrcAt(0, 9));

    owner.DisconnectSrc(&lists[1]);
    EXPECT_EQ(GetSources(*subPlug), (std::vector<KPlug*>{&lists[0], &lists[2]}));
}

TEST_F(PlugTest, ABackupConnectsAgainWhatStillExists) {
    KPlug center, source, destination;
    auto gone = std::make_unique<KPlug>();
    for (KPlug* plug : {&source, gone.get()})
        center.ConnectSrc(plug);
    center.ConnectDst(&destination);
    center.AllocConnections();
    center.BackupConnections(center.GetBackupConnections(), true);
    center.DisconnectAllSrc();
    center.DisconnectAllDst();
    // It ends while only the backup still knows of it, so restoring must recognise the dead plug
    // and skip it.
    gone.reset();
    center.RestoreConnections(center.GetBackupConnections());
    EXPECT_EQ(GetSources(center), std::vector<KPlug*>{&source});
    EXPECT_TRUE(center.IsConnectedDst(&destination));
}

/// Hears the notifications of a plug without owner, and may leave or end the plug while it does.
class Listener : public KPlug {
public:
    bool Hear(KPlugCallstack*, kPlugAction, KPlug* plug, const void*, const void*, int) {
        ++Calls;
        // Counts the call first, since the plug may be gone after the steps below.
        if (Leave)
            plug->UnregisterExternalPlugNotify(this);
        if (End)
            plug->Destroy();
        return true;
    }
    int Calls = 0;
    bool Leave = false;
    bool End = false;
};

TEST_F(PlugTest, ExternalHandlersMayLeaveOrEndThePlug) {
    Listener first, second;
    const auto hear = static_cast<KPlug::PlugStateHandler>(&Listener::Hear);
    auto* plug = new KPlug;
    for (Listener* listener : {&first, &second})
        plug->RegisterExternalPlugNotify(listener, nullptr, hear, nullptr);
    // The first listener leaves during its own call. The second must still be reached in that same
    // round, so it hears both rounds and the first only one.
    first.Leave = true;
    for (int i = 0; i < 2; ++i)
        plug->PlugStateNotify(nullptr, kPlugSelected, plug, nullptr, nullptr, 0);
    EXPECT_EQ(first.Calls, 1);
    EXPECT_EQ(second.Calls, 2);
    {
        // It ends without unregistering; the next round must pass it over.
        Listener gone;
        plug->RegisterExternalPlugNotify(&gone, nullptr, hear, nullptr);
    }
    plug->PlugStateNotify(nullptr, kPlugSelected, plug, nullptr, nullptr, 0);
    // The plug ends inside the fourth call and is not touched afterwards: two calls above, one
    // after the short-lived listener, and this one.
    second.End = true;
    plug->PlugStateNotify(nullptr, kPlugSelected, plug, nullptr, nullptr, 0);
    EXPECT_EQ(second.Calls, 4);
}

TEST_F(PlugTest, HandlesOfDestroyedPlugsNeverMatchAgain) {
    EXPECT_FALSE(HdlKPlug(nullptr).IsValid());
    std::vector<HdlKPlug> old;
    for (int i = 0; i < 10300; ++i) {
        // Each plug ends before the next begins and will often have the same address. A handle
        // that relied on the address alone would come back to life.
        KPlug plug;
        old.push_back(HdlKPlug(&plug));
        ASSERT_EQ(old.back().GetPlug(), &plug);
        ASSERT_EQ(old.back(), HdlKPlug(&plug));
    }
    KPlug reusesTheEntry;
    const HdlKPlug handle(&reusesTheEntry);
    EXPECT_TRUE(handle.IsValid());
    for (const HdlKPlug& dead : old)
        ASSERT_FALSE(dead.IsValid());
}

TEST(KClass, TableAnswersByNameAndIdentifier) {
    EXPECT_EQ(KPlug_GetClassId("None"), -1);
    EXPECT_EQ(KPlug_GetClassId("KObject"), 1);
    EXPECT_EQ(KPlug_GetClassId("KPlug"), 2);
    // The case of letters matters here, and an unknown name gives 0, which has no filter. "None"
    // is a known name with the identifier -1, whose filter accepts even a null plug.
    EXPECT_EQ(KPlug_GetClassId("kplug"), 0);
    EXPECT_EQ(KPlug_GetClassId("KDataPlug"), KDataPlug::ClassId);
    EXPECT_EQ(KPlug_GetFilter(0), nullptr);
    EXPECT_EQ(KPlug_GetFilter(700), nullptr);
    EXPECT_TRUE(KPlug_GetFilter(-1)->Is(nullptr));

    KDataPlug plug;
    EXPECT_TRUE(KPlug_GetFilter(KPlug::ClassId)->Is(&plug));
    EXPECT_TRUE(KPlug_GetFilter(KDataPlug::ClassId)->Is(&plug));
    EXPECT_FALSE(KPlug_GetFilter(KPlugList::ClassId)->Is(&plug));
}

TEST(KClass, ClassesMadeAtRunTimeGoWithTheLastStop) {
    KPlug_Init();
    const int classId = KPlug_RegisterSDKClassId("MadeLate");
    EXPECT_EQ(KPlug_GetClassId("MadeLate"), classId);
    KPlug_Terminate();
    // After the stop that matches the start, neither the name nor the identifier of the added
    // class is known any longer.
    EXPECT_EQ(KPlug_GetClassId("MadeLate"), 0);
    EXPECT_EQ(KPlug_GetFilter(classId), nullptr);
}

} // namespace
