/*
 * Checks the names of scene objects, the way from a property plug back to the object it belongs
 * to, and the life of user properties. A user property is made by the manager and stays unbound
 * until AddProperty gives it to an object; the tests ask it questions before, during and after
 * that time. Many expected counts rest on a new node having 69 user properties.
 */
#include "ozafilesdk/nodes/kozaobject.h"

#include "scenefixture.h"

#include <limits>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

class KOzaObjectTest : public SceneTest {};

// One node takes on the rows in turn. A namespace is cut off only where it is followed by a colon:
// with "ns", "Model::ns:Arm" loses "Model::" and then "ns:", but "Model::nsArm" keeps "nsArm", and
// "Model::ns" does not end up empty.
TEST_F(KOzaObjectTest, ReadsItsNameWithoutPrefixAndNamespace) {
    const struct {
        const char* Name;
        const char* NameSpace;
        const char* WithoutPrefix;
        const char* Only;
    } rows[] = {{"Model::Arm", "", "Arm", "Arm"},
                {"Texture::Arm", "", "Arm", "Arm"},
                {"Arm", "", "Arm", "Arm"},
                {"Model::ns:Arm", "ns", "ns:Arm", "Arm"},
                {"Model::nsArm", "ns", "nsArm", "nsArm"},
                {"Model::Arms", "ns", "Arms", "Arms"},
                {"Model::ns", "ns", "ns", "ns"}};
    KOzaNode* node = CreateNode("Node");
    for (const auto& row : rows) {
        node->SetName(row.Name);
        node->SetNameSpace(row.NameSpace);
        EXPECT_STREQ(node->GetNameWithoutNameSpacePrefix(), row.WithoutPrefix) << row.Name;
        EXPECT_STREQ(node->GetNameOnly(), row.Only) << row.Name;
    }
    // The renames in the loop above leave the name from the creation of the node untouched.
    EXPECT_STREQ(node->GetInitialName(), "Model::Node");
    // A single colon does not end a prefix, so "a:b" goes as a whole.
    EXPECT_STREQ(KOzaObject::RemovePrefix("a:b::c"), "c");

    Swatch swatch(*mManager, "Material::Skin");
    // The cast picks the assignment of the base class, which accepts an object of another kind.
    // The node keeps the name that the last row gave it.
    static_cast<KOzaObject&>(*node) = swatch;
    EXPECT_STREQ(node->GetName(), "Model::ns");
}

TEST_F(KOzaObjectTest, FindsTheObjectBehindAPlugOfTheRightKindOnly) {
    KOzaNode* node = CreateNode("Node");
    Swatch swatch(*mManager, "Material::Skin");
    KPlug plain;
    EXPECT_EQ(GetKOzaObjectOf(node->GetPropertyHandler()), node);
    EXPECT_EQ(GetKOzaObjectOf(swatch.GetPropertyHandler()), &swatch);
    // The template argument narrows the search: a swatch is not a node, so the result is null
    // instead of a wrongly typed pointer.
    EXPECT_EQ(GetKOzaObjectOf<KOzaNode>(swatch.GetPropertyHandler()), nullptr);
    EXPECT_EQ(GetKOzaObjectOf(&plain), nullptr);
    EXPECT_EQ(GetKOzaObjectOf(nullptr), nullptr);
}

/// What callers see of the user properties of an object.
std::vector<std::string> Describe(KOzaObject& object) {
    std::vector<std::string> names;
    for (int i = 0; i < object.GetPropertyCount(); ++i)
        names.push_back(object.GetProperty(i)->GetName().ToChars());
    return names;
}

TEST_F(KOzaObjectTest, UserPropertiesAreTheSameWhetherOrNotTheyExistedBefore) {
    KOzaNode* lazy = CreateNode("Lazy");
    KOzaNode* eager = CreateNode("Eager");
    // Called for its side effect: walking through the user properties of one node makes them exist
    // before the changes, while the other node is first touched by the changes themselves.
    Describe(*eager);
    for (KOzaNode* node : {lazy, eager}) {
        // One comes, two that were there go, and one goes without its property.
        KOzaUserProperty* added = mManager->CreateKOzaUserProperty("Height", "Real", "How tall");
        added->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node->AddProperty(added);
        // Adding the same property again must not count it twice.
        node->AddProperty(added);
        node->RemoveProperty(node->FindPropertyByName("AxisLen"));
        mManager->DestroyKOzaUserProperty(node->FindPropertyByName("Show"));
        node->GetPropertyHandler()->PropertyDestroy(
            node->GetPropertyHandler()->FindPropertyByName("Visibility"));
        node->PublishProperties();

        // The 69 of a new node and "Height" make 70; "AxisLen", "Show" and "Visibility" are gone,
        // which leaves 67. The added one comes last, at index 66, and index 67 is past the end.
        EXPECT_EQ(node->GetPropertyCount(), 67);
        EXPECT_EQ(node->GetPropertyCount(KOzaUserProperty::eAnimatable), 4);
        EXPECT_EQ(node->GetPropertyCount(KOzaUserProperty::eUser), 0);
        EXPECT_EQ(node->FindPropertyByName("Show"), nullptr);
        EXPECT_EQ(node->GetProperty(66), added);
        EXPECT_EQ(node->GetProperty(added->GetKProperty()), added);
        EXPECT_EQ(node->GetProperty(67), nullptr);
    }
    EXPECT_EQ(Describe(*lazy), Describe(*eager));
}

TEST_F(KOzaObjectTest, TheManagerFindsUserPropertiesInTheOrderOfTheirCreation) {
    KOzaUserProperty* free = mManager->CreateKOzaUserProperty("Show", "Bool", "");
    KOzaNode* first = CreateNode("First");
    KOzaNode* second = CreateNode("Second");
    // The second node is asked first on purpose: the order in which the nodes were made decides,
    // not the order in which their properties were first used.
    second->FindPropertyByName("AxisLen");
    // The free property was made before both nodes, so it comes before their own "Show".
    EXPECT_EQ(mManager->FindKOzaUserProperty("Show"), free);
    EXPECT_EQ(mManager->FindKOzaUserProperty("AxisLen"), first->FindPropertyByName("AxisLen"));
    mManager->DestroyKOzaNode(first, true);
    EXPECT_EQ(mManager->FindKOzaUserProperty("AxisLen"), second->FindPropertyByName("AxisLen"));
}

TEST_F(KOzaObjectTest, UserPropertiesKeepTheirDescriptionUntilTheyAreBound) {
    const double infinity = std::numeric_limits<double>::infinity();
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Size", "Integer", "");
    int value = 3;
    // Without an object behind the property this has no effect, and the getter below leaves its
    // argument at 3.
    property->SetDefaultValue(5);
    property->GetDefaultValue(value);
    EXPECT_EQ(value, 3);
    EXPECT_EQ(property->GetPropertyType(), KOzaUserProperty::eInteger);
    EXPECT_STREQ(property->GetLabel(), "");
    // With true, an empty label is replaced by the name.
    EXPECT_STREQ(property->GetLabel(true), "Size");
    EXPECT_EQ(property->GetMinLimit(), -infinity);
    EXPECT_EQ(GetPropertyTypeFromName("color"), KOzaUserProperty::eUnidentified);

    KOzaNode* node = CreateNode("Node");
    node->AddProperty(property);
    // The same two calls as above now reach a real property, so 5 comes back.
    property->SetDefaultValue(5);
    property->GetDefaultValue(value);
    EXPECT_EQ(value, 5);

    // The object goes; the user property is its maker's, and unbound again.
    mManager->DestroyKOzaNode(node, true);
    EXPECT_EQ(property->GetKProperty(), nullptr);
    EXPECT_STREQ(property->GetName(), "Size");
}

TEST_F(KOzaObjectTest, UserPropertiesBelongToOneObject) {
    KOzaNode* first = CreateNode("First");
    KOzaNode* second = CreateNode("Second");
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Grip", "Real", "");
    first->AddProperty(property);
    second->AddProperty(property);
    // Adding the property to the second object took it from the first, along with the property
    // underneath. The first handler therefore refuses to destroy it.
    EXPECT_EQ(first->FindPropertyByName("Grip"), nullptr);
    EXPECT_EQ(first->GetPropertyHandler()->FindPropertyByName("Grip"), nullptr);
    EXPECT_FALSE(first->GetPropertyHandler()->DestroyKProperty(property));

    // What stands for a property of an object stays there.
    second->AddProperty(first->FindPropertyByName("Show"));
    // The first node still has its 69, and the second has 69 and "Grip". "Show" was not moved.
    EXPECT_EQ(first->GetPropertyCount(), 69);
    EXPECT_EQ(second->GetPropertyCount(), 70);

    // The end of the former owner must not touch a property that has moved on; its value can still
    // be set and read.
    mManager->DestroyKOzaNode(first, true);
    double value = 0;
    property->SetDefaultValue(2.5);
    property->GetDefaultValue(value);
    EXPECT_EQ(value, 2.5);
    EXPECT_TRUE(second->GetPropertyHandler()->DestroyKProperty(property));
    // Only the property underneath was destroyed. The user property can still be asked and is
    // unbound.
    EXPECT_EQ(property->GetKProperty(), nullptr);
    EXPECT_EQ(second->GetPropertyCount(), 69);
}

TEST_F(KOzaObjectTest, UserPropertiesEditTheTextsOfAnEnumeration) {
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Mode", "Enum", "");
    KString text("old");
    // An unbound property has no list to add to. The failure is told by -1, and the count after
    // binding shows that nothing was kept for later.
    EXPECT_EQ(property->AddListValueString("a"), -1);
    CreateNode("Node")->AddProperty(property);
    EXPECT_EQ(property->ListValueGetCount(), 0);
    EXPECT_EQ(property->AddListValueString("a"), 0);
    EXPECT_EQ(property->AddListValueString("c"), 1);
    EXPECT_EQ(property->AddListValueString(""), -1);
    property->InsertListValueString(1, "b");
    // An index past the end is ignored. The list goes from a, c to a, b, c, stays so here, and is
    // b, c after the removal.
    property->InsertListValueString(9, "x");
    property->RemoveListValueString(0);
    EXPECT_STREQ(property->GetListValueString(0, text), "b");
    // An index past the end gives an empty text, whatever the buffer held before.
    EXPECT_STREQ(property->GetListValueString(5, text), "");
    EXPECT_EQ(property->ListValueGetCount(), 2);
}

} // namespace
} // namespace ozaplugins_200602
