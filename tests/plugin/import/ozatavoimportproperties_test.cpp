/*
 * Checks which attributes a node gets in the host for its user properties. One node carries
 * properties whose labels are bad as attribute names, already taken or not meant to be imported.
 * After Import, ListAttributes gives the names that were added, and the host's attribute classes
 * show limits, enum fields and text.
 */
#include "host/api/mfnattribute.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;

namespace {

class OzaTavoImportPropertiesTest : public RoundTripScene {
protected:
    /// The attributes that were added to a node, with those of compounds.
    static std::vector<std::string> ListAttributes(const char* name) {
        const MFnDependencyNode node(Find(name));
        std::vector<std::string> names;
        for (unsigned i = 0; i < node.attributeCount(); ++i)
            if (const MObject attribute = node.attribute(i);
                node.attributeClass(attribute) == MFnDependencyNode::kLocalDynamicAttr)
                names.push_back(MFnAttribute(attribute).name().asChar());
        return names;
    }
};

} // namespace

TEST_F(OzaTavoImportPropertiesTest, EachTypeGetsAnAttributeWithAFreeName) {
    KOzaNode* node = Add("box");
    node->SetNodeAttribute(writer.CreateKOzaNull());
    // Spaces and hyphens become underscores, a leading digit gets one in front, and "visibility",
    // which the host's node already has, gets a number. No attribute is expected for ozaID and
    // tarnselTypeID.
    constexpr struct {
        const char* Type;
        const char* Label;
    } kProperties[] = {{"Real", "Max Speed"}, {"Bool", "X-Pos"}, {"Integer", "visibility"},
                       {"Vector", "3rd"},     {"Color", "Tint"}, {"Enum", "Choice"},
                       {"Enum", "Info"},      {"Real", "ozaID"}, {"Real", "tarnselTypeID"}};
    // Quotes, a semicolon and a backslash at the end would cut a quoted script string short or
    // change it. The text has to arrive exactly as it is here.
    constexpr char kText[] = "a \"quote\"; delete box; \\";
    for (const auto& [type, label] : kProperties) {
        KOzaUserProperty* property = writer.CreateKOzaUserProperty(label, type, label);
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        node->AddProperty(property);
        if (std::string(label) == "Max Speed")
            property->SetLimits(0, 10);
        // An enum with a single value stands for text and becomes a string attribute. Choice has
        // three values and stays an enum, with "High" as field 2.
        if (std::string(label) == "Info")
            property->AddListValueString(kText);
        if (std::string(label) == "Choice")
            for (const char* value : {"Low", "Mid", "High"})
                property->AddListValueString(value);
    }
    ASSERT_FALSE(Import().error());

    EXPECT_THAT(ListAttributes("box"),
                ElementsAre("Max_Speed", "X_Pos", "visibility1", "_3rd", "Tint", "Choice", "Info"));
    double limit = 0;
    EXPECT_TRUE(MFnNumericAttribute(FindPlug("box", "Max_Speed").attribute()).getSoftMax(limit));
    EXPECT_EQ(limit, 10);
    EXPECT_EQ(MFnEnumAttribute(FindPlug("box", "Choice").attribute()).fieldName(2), "High");
    MString text;
    FindPlug("box", "Info").getValue(text);
    EXPECT_EQ(text, kText);
}
