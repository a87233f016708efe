/*
 * Checks the option object that exports and imports share: what it keeps from one life to the
 * next, how its unit texts follow the host, and how it reads an option that is stored as text.
 * UserParamsRef gives the current object and FreeUserParams ends it, after which the next
 * UserParamsRef starts another one. The fixture sets a config directory of its own before the
 * first use, so a test starts without stored options.
 */
#include "plugin/ozatavouserparams.h"

#include "host/api/munits.h"
#include "kbaselib/klib.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

using ozaplugins_200602_KBaselib::KLib_SetConfigDirectory;
using Params = OzaTavoUserParams;

class UserParamsTest : public testing::Test {
protected:
    UserParamsTest() {
        std::filesystem::create_directories(directory);
        KLib_SetConfigDirectory(directory.c_str());
    }
    // The object is freed while its config directory is still set and in place; only then is the
    // setting emptied and the directory removed. The unit belongs to the host as a whole and would
    // otherwise reach the next test.
    ~UserParamsTest() override {
        Params::FreeUserParams();
        KLib_SetConfigDirectory("");
        std::filesystem::remove_all(directory);
        MDistance::setUIUnit(MDistance::kCentimeters);
    }

    // Members are initialized before the constructor body runs, which already needs this one. The
    // process id keeps test processes that run at the same time apart.
    const std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("ozatavouserparams_test" + std::to_string(getpid()));
};

TEST_F(UserParamsTest, ANewObjectContinuesWhereTheLastEnded) {
    Params* params = Params::UserParamsRef();
    // With nothing stored yet the type is kCreate, while Reset at the end of this test gives
    // kMerge: the two starting points differ.
    EXPECT_EQ(params->GetImportType(), Params::kCreate);
    EXPECT_EQ(params->GetQuaternionImportType(), Params::kEuler);
    for (int id = 0; id < params->GetNbParameters(); ++id)
        EXPECT_EQ(params->Entry(id)->mId, id);

    params->SetImportType(Params::kExclusiveMerge);
    // So small a scale has to come back exactly, not rounded to a few decimals.
    params->SetMasterScale(0.00009, true);
    Params::FreeUserParams();
    // The second call finds nothing to free and must do no harm.
    Params::FreeUserParams();
    params = Params::UserParamsRef();
    EXPECT_EQ(params->GetImportType(), Params::kExclusiveMerge);
    EXPECT_EQ(params->GetMasterScale(true), 0.00009);

    params->Reset();
    EXPECT_EQ(params->GetImportType(), Params::kMerge);
    EXPECT_EQ(params->GetMasterScale(true), 1);
}

TEST_F(UserParamsTest, UnitTextsFollowTheHostWhenAWindowOpens) {
    const std::pair<MDistance::Unit, const char*> units[] = {
        {MDistance::kInches, "Inch"},
        {MDistance::kFeet, "Feet"},
        {MDistance::kYards, "Yard"},
        {MDistance::kMiles, "Mile"},
        {MDistance::kMillimeters, "Millimeter"},
        {MDistance::kCentimeters, "Centimeter"},
        {MDistance::kMeters, "Meter"},
        {MDistance::kKilometers, "Kilometer"},
    };
    Params& params = *Params::UserParamsRef();
    params.SetMasterScale(3, false);
    for (const auto& [unit, name] : units) {
        MDistance::setUIUnit(unit);
        // Renews the unit text for the unit just set, but has to leave the scale of 3 alone, as
        // the check after the loop shows.
        params.ResetExport();
        const std::string text = params.GetMasterUnitStr(false).ToChars();
        EXPECT_EQ(text.substr(0, text.find('\n')), std::string("Detected source world unit = ") + name);
    }
    EXPECT_EQ(params.GetMasterScale(false), 3);

    // The next session speaks of its own host, not of the last one's.
    Params::FreeUserParams();
    MDistance::setUIUnit(MDistance::kMeters);
    EXPECT_STREQ(Params::UserParamsRef()->GetMasterUnitStr(true),
                 "Detected destination world unit = Meter\n1 centimeter = 0.01 meter");
}

TEST_F(UserParamsTest, DerivationIsReadWhateverItsCase) {
    Params& params = *Params::UserParamsRef();
    auto derivation = Params::EObjectDerivation::eByLayer;
    params.SetStringParam(Params::kImportDXFObjectDerivation, "KBYBLOCK");
    EXPECT_TRUE(params.GetDXFObjectDerivation(derivation));
    EXPECT_EQ(derivation, Params::EObjectDerivation::eByBlock);

    params.SetStringParam(Params::kImportDXFObjectDerivation, "kByColor");
    // A text that is not known fails and leaves the variable with the value of the call before.
    EXPECT_FALSE(params.GetDXFObjectDerivation(derivation));
    EXPECT_EQ(derivation, Params::EObjectDerivation::eByBlock);
    // The text stored above has to be still there after the setter is called with 3.
    params.SetDXFObjectDerivation(Params::EObjectDerivation(3));
    EXPECT_EQ(params.GetStringParam(Params::kImportDXFObjectDerivation), "kByColor");
}
