/*
 * Drives the plug-in's option commands through the host's script and reads the effect from the
 * settings file. The commands change options in memory, so a test has to unload the plug-in before
 * the file can show what they did. One test covers calls that succeed, the other those that are
 * refused.
 */
#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

using OptionCommandsTest = LoadedPlugin;

TEST_F(OptionCommandsTest, EveryCommandStoresItsOwnOption) {
    struct Case {
        const char* call;
        const char* key;
        const char* value;
    };
    // Each value differs from the option's default.
    const Case cases[] = {
        {"OZAImportShowUI -v false", "kImportShowUI", "0"},
        {"OZAImportMergeBackNullPivots -v true", "kImportNullsToPivot", "1"},
        {"OZAImportConvertDeformingNullsToJoint -v true", "kImportDeformNullsAsJoints", "1"},
        {"OZAImportHardEdges -v true", "kImportHardEdges", "1"},
        {"OZAImportOverrideNormalsLock -v true", "kImportOverrideNormalsLock", "1"},
        {"OZAImportProtectDrivenKeys -value true", "kProtectDrivenKeys", "1"},
        {"OZAImportMergeAnimationLayers -v false", "kMergeAnimationLayers", "0"},
        {"OZAImportConstraints -v true", "kImportConstraints", "1"},
        {"OZAImportCharacter -v true", "kImportCharacter", "1"},
        {"OZAExportShowUI -v false", "kExportShowUI", "0"},
        {"OZAExportApplyConstantKeyReducer -v false", "kExportApplyCstKeyRed", "0"},
        {"OZAExportEmbeddedTextures -v true", "kExportEmbedTextures", "1"},
        {"OZAExportConvert2Tif -v true", "kExportConvert_2Tiff", "1"},
        {"OZAExportInAscii -v true", "kAsciiOza", "1"},
        {"OZAExportAnimationOnly -v true", "kExportAnimationOnly", "1"},
        {"OZAExportHardEdges -v true", "kExportHardEdges", "1"},
        {"OZAExportConstraints -v true", "kExportConstraints", "1"},
        {"OZAExportCharacter -v true", "kExportCharacter", "1"},
        {"OZAImportMode -v ExMerge", "kImportLoadMode", "kExclusiveMerge"},
        {"OZAImportQuaternion -v RESAMPLE", "kImportQuatMode", "kResample"},
        {"OZAResamplingRate -v 25", "kImportSamplingRate", "25.000000"},
    };
    // The calls run in one session, one after the other, so a command that spoils the option of an
    // earlier one is noticed too.
    for (const Case& row : cases)
        EXPECT_THAT(Run(row.call), ElementsAre("Success")) << row.call;

    // Options change in memory; the file follows when the plug-in ends.
    const Settings defaults = ReadSettings();
    // Writes the options; the defaults had to be read before this.
    Unload();
    Settings expected = defaults;
    // OZAResamplingRate sets the rate of both import and export, but a row names a single key. The
    // second key is entered by hand.
    expected["kExportSamplingRate"] = "25.000000";
    for (const Case& row : cases) {
        // A value equal to the default would pass even if the command did nothing.
        EXPECT_NE(expected[row.key], row.value) << row.call;
        expected[row.key] = row.value;
    }
    // Whole maps are compared, so a change to a key outside the table fails as well.
    EXPECT_EQ(ReadSettings(), expected);
}

TEST_F(OptionCommandsTest, WrongCallsTellTheSyntaxAndChangeNothing) {
    // The first row differs from a good call in nothing but the capital V: flags are
    // case-sensitive. A missing flag, a surplus argument and an unknown mode are refused in the
    // same way.
    const std::pair<const char*, const char*> cases[] = {
        {"OZAImportShowUI -V false", "Use syntax: OZAImportShowUI -v true|false"},
        {"OZAImportShowUI false", "Use syntax: OZAImportShowUI -v true|false"},
        {"OZAExportInAscii -v true extra", "Use syntax: OZAExportInAscii -v true|false"},
        {"OZAImportMode -v replace", "Use syntax: OZAImportMode -v exmerge | add | merge"},
        {"OZAImportQuaternion", "Use syntax: OZAImportQuaternion -v quaternion | euler | resample"},
        {"OZAResamplingRate 25", "Use syntax: OZAResamplingRate -v float"},
        {"OZAImportMerge -v true", "OZAImportMerge: obsolete command. Use OZAImportMode instead."},
        {"OZAImportMergeAnimationOnly",
         "OZAImportMergeAnimationOnly: obsolete command. Use OZAImportMode instead."},
    };
    // The file still holds the defaults that the fixture's first unloading left.
    const Settings before = ReadSettings();
    for (const auto& [call, message] : cases) {
        EXPECT_THROW(Run(call), tavo::ScriptError) << call;
        // A refused call both throws and prints; its message must be the last one printed.
        EXPECT_EQ(tavo::GetPrinted().back(), message);
    }
    // This command is accepted and reports success but changes no stored setting, so the
    // comparison below covers it too.
    EXPECT_THAT(Run("OZAExportReplacePivotsByNulls -v true"), ElementsAre("Success"));
    // Without this the file would be unchanged in any case, and the comparison would prove
    // nothing.
    Unload();
    EXPECT_EQ(ReadSettings(), before);
}
