/*
 * Holds the plugin's name functions against the host: each name is given to a real node, and what
 * the host makes of it is the expected answer.
 */
#include "plugin/hostnames.h"

#include "tests/plugin/hostscene.h"

namespace {

class HostNamesTest : public HostScene {};

} // namespace

TEST_F(HostNamesTest, NamesAreThoseThatTheHostGives) {
    const char* const names[] = {"Arm",      "Arm",  "1stBone", "Arm1", "Arm",    "Mia Rig",
                                 "Mia-Rig",  "Arm9", "Arm9",    "Arm",  "Arm9",   "\xe4rm",
                                 "_1stBone", "12",   "12",      "a|b",  "Arm007", "Arm007"};
    Make("transform", "group");
    // Lives through all rounds as the nodes do, so that a repeated name, such as the second Arm,
    // meets the same taken names on both sides.
    HostSiblingNames siblings;
    for (const char* name : names) {
        // The node gets a_b for a|b, while MakeHostName is still asked for a|b itself.
        const MObject node = Make("transform", std::string(name) == "a|b" ? "a_b" : name, "group");
        const auto ours = siblings.Take(MakeHostName(name));
        EXPECT_STREQ(MFnDependencyNode(node).name().asChar(), ours) << name;
        // What is asked for so is given as it is.
        MFnDependencyNode(node).setName(ours.ToChars());
        EXPECT_STREQ(MFnDependencyNode(node).name().asChar(), ours);
    }
}

TEST_F(HostNamesTest, TheStemIsWhatNamesakesShare) {
    for (const char* name : {"Mia Rig", "Mia_Rig", "|Crowd:Mia_Rig12", "Set|Mia-Rig1"})
        EXPECT_STREQ(GetHostNameStem(name), "Mia_Rig");
}

TEST_F(HostNamesTest, NamespacesAreThoseThatTheHostGives) {
    for (const char* name : {"Crowd:1st:Arm", ":Crowd::1st:", "Crowd:1st:a b"})
        EXPECT_STREQ(GetHostNameSpace(name), "Crowd:_1st") << name;
    EXPECT_STREQ(GetHostNameSpace("Arm"), "");
}
