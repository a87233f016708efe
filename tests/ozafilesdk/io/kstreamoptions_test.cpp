/*
 * Checks the option objects that callers hand to readers and writers: those for Oza files, for
 * motion files and for the geometry formats, which share one table of options. The main concerns
 * are indices outside of a table, what an assignment copies or leaves behind, and who releases the
 * objects that options point to. Options that refer to a destroyed object must end up with a null
 * pointer, so several tests destroy things in a deliberate order.
 */
#include "ozafilesdk/io/kstreamoptions3ds.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/io/kstreamoptionsobj.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <gtest/gtest.h>

namespace ozaplugins_200602 {
namespace {

using Oza = KStreamOptionsOza;
using Motion = KStreamOptionsMotion;
using Table = KStreamOptionsBase;

class StreamOptionsTest : public testing::Test {
protected:
    // Runs after the locals of a test body have ended, so options declared there are gone before
    // the manager is.
    ~StreamOptionsTest() override { mManager->DestroyKOzaSdkManager(); }

    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
};

TEST_F(StreamOptionsTest, OzaOptionsSayWhatTravels) {
    Oza options;
    // Goes one step past both ends: -1 and kOptionCount read as off, and within the table all but
    // two options start as on.
    for (int i = -1; i <= Oza::kOptionCount; ++i) {
        const auto option = Oza::EOption(i);
        const bool isOn =
            i >= 0 && i < Oza::kOptionCount && i != Oza::kMergeLayersAndTimeWarps && i != Oza::kEmbedMedia;
        EXPECT_EQ(options.GetOption(option), isOn) << i;
    }
    // Writes outside of the table are dropped, so the reads below still give false and 0.
    options.SetOption(Oza::EOption(Oza::kOptionCount), true);
    options.SetOption(Oza::EOption(-1), true);
    options.SetContentCount(Oza::EContentCount(6), 5);
    EXPECT_FALSE(options.GetOption(Oza::EOption(Oza::kOptionCount)));
    EXPECT_EQ(options.GetContentCount(Oza::EContentCount(6)), 0);
}

TEST_F(StreamOptionsTest, CopiesOfOzaOptionsHaveTakeInfosOfTheirOwn) {
    KOzaSceneInfo* info = mManager->CreateKOzaSceneInfo();
    Oza copy;
    {
        Oza* options = KStreamOptionsOzaCreate();
        for (const char* name : {"Walk", "Run"}) {
            // The test never deletes the take infos; they belong to the options that they are
            // added to.
            auto* takeInfo = new KOzaTakeInfo;
            takeInfo->mName = name;
            options->mTakeInfos.Add(takeInfo);
        }
        options->mSceneInfo = info;
        options->mPassword = "secret";
        options->SetOption(Oza::kPivots, false);
        options->SetContentCount(Oza::kContentMedia, 7);
        // The assignment has to replace this entry rather than append to it: the count afterwards
        // is 2, not 3.
        copy.mTakeInfos.Add(new KOzaTakeInfo);
        copy = *options;
        // Ends the source before the copy is looked at, so take infos shared between the two would
        // be dangling by then.
        options->Destroy();
    }
    ASSERT_EQ(copy.mTakeInfos.GetCount(), 2);
    EXPECT_STREQ(copy.mTakeInfos[1]->mName, "Run");
    EXPECT_STREQ(copy.mPassword, "secret");
    EXPECT_FALSE(copy.GetOption(Oza::kPivots));
    EXPECT_EQ(copy.GetContentCount(Oza::kContentMedia), 7);
    EXPECT_EQ(copy.mSceneInfo, info);

    // The scene info stays the manager's, and nobody is left with a pointer to one that is gone.
    Oza other;
    other = copy;
    // Forgets the scene info without destroying it, which is why the manager can still destroy it
    // below.
    copy.Reset();
    EXPECT_EQ(copy.mSceneInfo, nullptr);
    EXPECT_EQ(copy.mTakeInfos.GetCount(), 0);
    EXPECT_TRUE(mManager->DestroyKOzaSceneInfo(info));
    // The pointer was not reset by hand: destroying the scene info cleared it in the options that
    // still referred to it.
    EXPECT_EQ(other.mSceneInfo, nullptr);
}

TEST_F(StreamOptionsTest, MotionOptionsKnowTheirFrames) {
    // With mode 0 the rate decides: 30.0 finds mode 6 and 29.97 mode 8, while 17.0 fits none and
    // is kept with mode 0. A rate of 0 falls back to the global mode. With any other mode the rate
    // is ignored, so mode 11 gives 24.0 in spite of 99.0.
    const struct {
        int Mode;
        double Rate;
        int ExpectedMode;
        double ExpectedRate;
        double Period;
    } cases[] = {
        {0, 0.0, KTime::GetGlobalTimeMode(), KTime::GetFrameRate(KTime::GetGlobalTimeMode()),
         1.0 / KTime::GetFrameRate(KTime::GetGlobalTimeMode())},
        {0, 30.0, 6, 30.0, 1.0 / 30.0},
        {0, 29.97, 8, 29.97, 1.0 / 29.97},
        {0, 17.0, 0, 17.0, 1.0 / 17.0},
        {11, 99.0, 11, 24.0, 1.0 / 24.0},
    };
    Motion options;
    EXPECT_EQ(options.GetFrameRate(), KTime::GetFrameRate(KTime::GetGlobalTimeMode()));
    for (const auto& frames : cases) {
        options.SetTimeMode(KTime::ETimeMode(frames.Mode), frames.Rate);
        EXPECT_EQ(options.GetTimeMode(), frames.ExpectedMode) << frames.Rate;
        EXPECT_EQ(options.GetFrameRate(), frames.ExpectedRate);
        EXPECT_NEAR(options.GetFramePeriod().GetSecondDouble(), frames.Period, 1e-5) << frames.Rate;
    }
    // A negative count is taken as 0.
    options.SetFrameCount(-5);
    EXPECT_EQ(options.GetFrameCount(), 0);
    EXPECT_EQ(options.GetOption(Motion::kTranslation), kOptionUnset);
    // Index 18 lies outside of the table and reads like an option that nobody has set; its name is
    // empty, not null.
    EXPECT_EQ(options.GetOption(Motion::EOption(18)), kOptionUnset);
    EXPECT_STREQ(Motion::GetOptionName(Motion::EOption(6)), "ImportSetOccludedToLastValidPosition");
    EXPECT_STREQ(Motion::GetOptionName(Motion::EOption(18)), "");
}

TEST_F(StreamOptionsTest, OnlyTheOwnerOfAnAsfSceneReleasesIt) {
    auto* scene = new KObject;
    Motion owner, copy;
    // The true hands the scene over to these options, which release it on Reset or at their end.
    owner.SetASFScene(scene, true);
    // Copies the pointer but not the ownership. If the copy released the scene on Reset, the
    // owner's pointer would be null below.
    copy = owner;
    EXPECT_EQ(copy.GetASFScene(), scene);
    copy.Reset();
    EXPECT_EQ(owner.GetASFScene(), scene);
    copy = owner;
    owner.Reset();
    EXPECT_EQ(copy.GetASFScene(), nullptr); // and no pointer to what is gone

    owner.SetASFScene(new KObject, true); // goes with its options
}

TEST_F(StreamOptionsTest, GeometryFormatsOfferTheirOwnOptions) {
    KStreamOptionsDxf dxf;
    EXPECT_FALSE(dxf.IsValid(Table::kMaterials));
    EXPECT_STREQ(dxf.GetName(Table::EOption(6)), "Layer~Block~Entity");
    EXPECT_EQ(dxf.GetType(Table::EOption(5)), Table::kHeading);
    EXPECT_EQ(dxf.GetObjectDerivation(), KStreamOptionsDxf::eByLayer);
    // The value -1 counts as off, although it is not zero.
    dxf.SetOption(Table::kWeldVertices, -1);
    EXPECT_FALSE(dxf.GetWeldVertices());

    // These indices lie outside of the table. Writes to them vanish, and reads give neutral
    // values: 0, both directions and the type of a heading.
    for (const int missing : {-1, 0, 18}) {
        const auto option = Table::EOption(missing);
        dxf.SetOption(option, 5);
        dxf.SetMode(option, Table::kImport);
        EXPECT_EQ(dxf.GetOption(option), 0);
        EXPECT_EQ(dxf.GetMode(option), Table::kImportAndExport);
        EXPECT_EQ(dxf.GetType(option), Table::kHeading);
    }

    // Reset leaves alone what the format does not offer.
    KStreamOptionsObj obj;
    obj.SetOption(Table::EOption(5), 9);
    obj.SetOption(Table::kForceTriangulation, 1);
    obj.Reset();
    EXPECT_EQ(obj.GetOption(Table::EOption(5)), 9);
    EXPECT_EQ(obj.GetOption(Table::kForceTriangulation), 0);
    // This format keeps no take name and answers null, while the 3ds options below return an empty
    // text when none is set.
    obj.SetTakeName("Take 001");
    EXPECT_EQ(obj.GetTakeName(), nullptr);

    KStreamOptions3ds options, copy;
    // Options are grouped: number 8 belongs to the group that number 7 stands for.
    EXPECT_EQ(options.GetGroupId(Table::EOption(8)), Table::EOption(7));
    options.SetTakeName("Take 001");
    options.SetOption(Table::kRescale, 0);
    options.SetContentCount(KStreamOptions3ds::EContentCount(2), 4);
    options.SetAddPrefix(true);
    // Carries over the table and the content counts, but neither the take name nor the prefix
    // setting.
    copy = options;
    EXPECT_STREQ(options.GetTakeName(), "Take 001");
    EXPECT_STREQ(copy.GetTakeName(), "");
    EXPECT_EQ(copy.GetOption(Table::kRescale), 0);
    EXPECT_EQ(copy.GetContentCount(KStreamOptions3ds::EContentCount(2)), 4);
    EXPECT_FALSE(copy.GetAddPrefix());
    copy.Reset();
    EXPECT_EQ(copy.GetContentCount(KStreamOptions3ds::EContentCount(2)), 0);
}

TEST_F(StreamOptionsTest, KnowTheirClass) {
    const KStreamOptionsDxf dxf;
    // An object is of its own class and of the classes above it, but not of sibling classes, as
    // the next line shows.
    EXPECT_TRUE(dxf.Is(KStreamOptionsBase::ClassId) && dxf.Is(KStreamOptions::ClassId));
    EXPECT_FALSE(dxf.Is(KStreamOptionsOza::ClassId) || dxf.Is(KStreamOptionsObj::ClassId));
    EXPECT_STREQ(dxf.GetClassIdName(), "KStreamOptionsDxf");
}

} // namespace
} // namespace ozaplugins_200602
