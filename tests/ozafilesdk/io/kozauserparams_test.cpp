/*
 * Checks the parameter table through a subclass that stands in for the host and reports a unit and
 * a scale chosen by the test. The cases go from the entries themselves over partial resets, unit
 * conversion and the sampling rate to a round trip through a settings file on disk. Every test
 * builds its own table, so they can run in any order. Values are compared mostly as text, because
 * that is how an entry holds them.
 */
#include "ozafilesdk/io/kozauserparams.h"

#include "kbaselib/kconfigfile.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <unistd.h>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::KConfigFile;

namespace {

// Gives the host-dependent part of the table fixed answers. The two using declarations are needed
// because the overrides without arguments would otherwise hide the inherited Load and Save that
// take a file.
class Params : public KOzaUserParams {
public:
    using KOzaUserParams::Load;
    using KOzaUserParams::Save;
    void Load() override {}
    bool Save() override { return true; }
    ESysUnits GetSystemUnitInfo() const override { return unit; }
    double GetSystemScale(ESysUnits) const override { return scale; }

    // What the two overrides above report; a test sets both before it calls ComputeMasterScale.
    ESysUnits unit = eUnit;
    double scale = 1;
};

} // namespace

TEST(KOzaUserParams, EveryIdNamesItsEntry) {
    Params params;
    ASSERT_EQ(params.GetNbParameters(), 53);
    for (int id = 0; id < 53; ++id) {
        ASSERT_NE(params.Entry(id), nullptr) << id;
        EXPECT_EQ(params.Entry(id)->mId, id);
    }
    EXPECT_EQ(params.GetStringParam(16), "OZA200602_KV75");
    EXPECT_EQ(params.GetDoubleParam(19), 0.00009);
    EXPECT_EQ(params.Entry(53), nullptr);

    // A missing id reads as nothing; what is added is a copy.
    KOzaUserParamEntry added{"kExtra", KOzaUserParamEntry::eBool, "true", 53};
    KArrayTemplate<KOzaUserParamEntry*> list;
    list.Add(&added);
    // There is no entry 53 yet, so this write has nowhere to go and must not create one.
    params.SetBoolParam(53, true);
    EXPECT_FALSE(params.GetBoolParam(53));
    params.AddUserParams(list);
    // Changes only the local entry. The table still says true afterwards, which shows that it
    // holds no pointer to this one.
    added.mValue = "false";
    EXPECT_TRUE(params.GetBoolParam(53));
    // Drops added entries as well, so the table ends at id 52 again.
    params.Reset();
    EXPECT_EQ(params.Entry(53), nullptr);
}

TEST(KOzaUserParams, ResetsReachOneDirection) {
    Params params;
    for (int id = 0; id < 53; ++id)
        params.SetStringParam(id, "changed");
    // Both ends belong to the range, so 0 to 29 covers 30 entries.
    const auto countChanged = [&](int first, int last) {
        int count = 0;
        for (int id = first; id <= last; ++id)
            count += params.GetStringParam(id) == "changed";
        return count;
    };
    params.ResetImport();
    // Two of the 30 entries are back to their defaults. As 0, 1 and 29 survive both resets, those
    // two lie between 2 and 28.
    EXPECT_EQ(countChanged(0, 29), 28);
    EXPECT_EQ(countChanged(30, 52), 0);
    EXPECT_EQ(params.GetStringParam(40), "kEuler");
    params.ResetExport();
    EXPECT_EQ(countChanged(0, 1) + countChanged(29, 29), 3);
    EXPECT_EQ(countChanged(2, 28), 0);
}

TEST(KOzaUserParams, UnitsGiveTheirTextAndScale) {
    Params params;
    params.unit = Params::eMeter;
    params.scale = 2;
    // With true as the second argument the master scale stays 1, although the unit is a meter and
    // the host's scale is 2.
    params.ComputeMasterScale(false, true);
    EXPECT_EQ(params.GetMasterScale(false), 1);
    params.ComputeMasterScale(false, false);
    EXPECT_EQ(params.GetMasterUnitStr(false),
              "Detected source world unit = Meter\n1 meter = 100 centimeters");
    // A meter has 100 centimeters, times the host's scale of 2 gives 200, written with six
    // decimals.
    EXPECT_EQ(params.GetStringParam(4), "200.000000");

    params.unit = Params::eMile;
    params.ComputeMasterScale(true, false);
    // A mile has 160934.4 centimeters, and 1 / 160934.4 is about 0.0000062, which six decimals cut
    // to 0.000006. The host's scale has no part in it: with it the text would differ.
    EXPECT_EQ(params.GetStringParam(30), "0.000006");

    // An unknown unit leaves the text and takes the host's scale.
    params.unit = Params::ESysUnits(9);
    params.ComputeMasterScale(false, false);
    EXPECT_EQ(params.GetMasterUnitStr(false),
              "Detected source world unit = Meter\n1 meter = 100 centimeters");
    EXPECT_EQ(params.GetMasterScale(false), 2);
}

TEST(KOzaUserParams, SamplingPeriodIsAlwaysUsable) {
    const std::int64_t second = KTime::kTicksPerSecond;
    // Rates that are zero, negative, not finite, far too high or no number fall back to 30 frames
    // per second, so none of them yields a period of zero or less.
    const std::pair<const char*, std::int64_t> cases[] = {
        {"25.0", second / 25}, {"0.5", second * 2},  {"0", second / 30},    {"-24", second / 30},
        {"nan", second / 30},  {"inf", second / 30}, {"1e12", second / 30}, {"fast", second / 30},
    };
    Params params;
    for (const auto& [rate, ticks] : cases) {
        params.SetStringParam(Params::kImportSamplingRate, rate);
        EXPECT_EQ(params.SamplingPeriod(true).GetTicks(), ticks) << rate;
    }
}

TEST(KOzaUserParams, FilesKeepTheSettingsButNotTheUnits) {
    // The process id keeps test runs at the same time out of each other's directory.
    const auto directory =
        std::filesystem::temp_directory_path() / ("kozauserparams_test" + std::to_string(getpid()));
    std::filesystem::create_directories(directory);
    Params written;
    written.unit = Params::eInch;
    // Gives the written table a unit text of its own, so that the comparison with a fresh table at
    // the end would notice if it came back from the file.
    written.ComputeMasterScale(true, true);
    written.SetBoolParam(Params::kAsciiOza, true);
    written.SetBoolParam(Params::kExportPivotToNull, true);
    written.SetStringParam(Params::kImportQuatMode, "kResample");
    {
        // The block ends the life of this file object before the text is read below.
        KConfigFile file("settings.txt", directory.c_str());
        EXPECT_TRUE(written.Save(file, "Scene"));
    }
    std::ifstream text(directory / "settings.txt");
    // Counts equals signs as a measure of saved settings: 49 for a table of 53 entries. A unit
    // text such as "1 meter = 100 centimeters" would bring an additional one.
    EXPECT_EQ(std::count(std::istreambuf_iterator<char>(text), {}, '='), 49);

    Params read;
    KConfigFile file("settings.txt", directory.c_str());
    read.Load(file, "Scene");
    EXPECT_TRUE(read.GetBoolParam(Params::kAsciiOza));
    // Was true in the table that was saved, yet it is not restored.
    EXPECT_FALSE(read.GetBoolParam(Params::kExportPivotToNull));
    EXPECT_EQ(read.StringToQuaternionImportMode(read.GetStringParam(Params::kImportQuatMode)),
              Params::kResample);
    EXPECT_EQ(read.GetMasterUnitStr(true), Params().GetMasterUnitStr(true));

    std::filesystem::remove_all(directory);
    // The directory is gone by now, and Save has to report that instead of claiming success.
    EXPECT_FALSE(written.Save(file, "Scene"));
}
