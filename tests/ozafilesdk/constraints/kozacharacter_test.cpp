/*
 * Checks how the body parts, properties, filter set, links and input of a character stay in step
 * with one another. The first two tests ask static lookups about ids, names and groups; the others
 * work on characters and nodes made for the test. There a value or a node goes in on one side,
 * such as a property or a link list, and is read back on the other, such as the filter set or the
 * link. Later tests reset, copy or destroy the objects, even in the middle of a change. Most lines
 * build on the state that earlier lines of the same test left, so their order matters.
 */
#include "characterfixture.h"

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

/// The name of a body part, or "" when it has none.
std::string GetNodeName(int id) {
    // The result of the lookup is ignored. For an id without a name the string must still not be
    // null afterwards, since a std::string cannot be made from a null pointer.
    const char* name = "";
    KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(id), name);
    return name;
}

// Goes round in a circle for each group member: group and index give a name, the name gives an id,
// and the id must lead back to the same group and index. A part listed in two places would fail,
// because one id can give back just one such pair.
TEST(KOzaCharacterGroups, NameEachBodyPartOnce) {
    int count = 0;
    for (int group = 0; group < kCharacterGroupCount; ++group) {
        const ECharacterGroupId groupId{group};
        count += KOzaCharacter::GetCharacterGroupCount(groupId);
        for (int i = 0; i < KOzaCharacter::GetCharacterGroupCount(groupId); ++i) {
            const char* name = KOzaCharacter::GetCharacterGroupNameByIndex(groupId, i);
            ECharacterNodeId id;
            // An assertion rather than an expectation, because id has no value to go on with when
            // the name is not found.
            ASSERT_TRUE(KOzaCharacter::GetCharacterNodeIdFromNodeName(name, id)) << name;
            EXPECT_EQ(id, KOzaCharacter::GetCharacterGroupElementByIndex(groupId, i));
            ECharacterGroupId foundGroup;
            int index;
            ASSERT_TRUE(KOzaCharacter::GetCharacterGroupIndexByElement(id, foundGroup, index));
            EXPECT_EQ(std::pair(foundGroup, index), std::pair(groupId, i));
        }
    }
    // Ids run from 0 to 190, which would be 191 parts, but some numbers in between belong to no
    // group, so the groups add up to 186.
    EXPECT_EQ(count, 186);

    EXPECT_EQ(GetNodeName(0), "Hips");
    EXPECT_EQ(GetNodeName(67), "Reference");
    EXPECT_EQ(GetNodeName(87), "GameModeParentRightElbowRoll");
    EXPECT_EQ(GetNodeName(190), "RightFootExtraFinger4");
    // -1 and 191 lie just outside the range of ids. The other four are gaps within it: 68 and 69
    // follow "Reference" at 67, and 88 and 89 follow the part at 87.
    for (const int id : {-1, 68, 69, 88, 89, 191})
        EXPECT_EQ(GetNodeName(id), "") << id;
    // Members of one group need not share a version: in the auxiliary group it goes from 4000 at
    // index 4 to 4500 at index 5.
    EXPECT_EQ(KOzaCharacter::GetCharacterGroupVersionByIndex(eCharacterGroupAuxiliary, 4), 4000);
    EXPECT_EQ(KOzaCharacter::GetCharacterGroupVersionByIndex(eCharacterGroupAuxiliary, 5), 4500);

    // Outside the groups.
    EXPECT_EQ(KOzaCharacter::GetCharacterGroupCount(ECharacterGroupId(12)), 0);
    // Each lookup has its own answer for a place outside the groups: a count of 0, an element of
    // -1 and a null name.
    EXPECT_EQ(KOzaCharacter::GetCharacterGroupElementByIndex(eCharacterGroupSpecial, 1), -1);
    EXPECT_EQ(KOzaCharacter::GetCharacterGroupNameByIndex(eCharacterGroupBase, -1), nullptr);
}

// The group is both input and output: it says where to search and, after a hit, where the name was
// found. With true the search keeps to that group, so "Neck1" is missed; with false it is found in
// the neck group. Even then not every group is covered, as "Reference" is a valid name but is not
// found from here.
TEST(KOzaCharacterGroups, SearchNamesUpToAGroup) {
    ECharacterGroupId group = eCharacterGroupGameModeParent;
    // A marker that no search has written yet. It must still be 7 after the three failures, which
    // also pass the same group on to the next call.
    int index = 7;
    EXPECT_FALSE(KOzaCharacter::FindCharacterGroupIndexByName("Neck1", true, group, index));
    EXPECT_FALSE(KOzaCharacter::FindCharacterGroupIndexByName("Reference", false, group, index));
    EXPECT_FALSE(KOzaCharacter::FindCharacterGroupIndexByName("hips", false, group, index));
    EXPECT_EQ(index, 7);
    EXPECT_TRUE(KOzaCharacter::FindCharacterGroupIndexByName("Neck1", false, group, index));
    EXPECT_EQ(group, eCharacterGroupNeck);
    EXPECT_EQ(index, 0);
}

// Files store the properties in this order.
TEST_F(CharacterTest, ListsItsPropertiesInTheOrderOfFiles) {
    KOzaCharacterProperties& properties = *CreateCharacter("Bob")->GetPropertyHandler();
    // The value is compared just for numeric properties, so the 0 of the object lists is a filler.
    // Link lists start at 191 and at first follow the ids: "Reference" has id 67 and stands at 191
    // + 67 = 258. Further on they move up, because some ids have no list: id 190 stands at 377,
    // not at 381.
    const struct {
        int index;
        const char* name;
        kPropertyType type;
        double value;
    } cases[] = {
        {0, "Active", kPropertyBool, 1},
        {1, "Lock", kPropertyBool, 0},
        {2, "Weight", kPropertyDouble, 100},
        {7, "ScaleCompensationMode", kPropertyEnum, 1},
        {14, "MassCenterCompensation", kPropertyDouble, 80},
        {38, "ReachActorLeftAnkleRotation", kPropertyDouble, 100},
        {45, "HipsTOffset", kPropertyVector3D, 0},
        {61, "RightForeArmRoll", kPropertyDouble, 60.000003814697266},
        {87, "HandFingerContactRollStiffness", kPropertyDouble, 0},
        {110, "CtrlResistLeftKnee", kPropertyDouble, 50},
        {132, "SyncMode", kPropertyBool, 1},
        {158, "AnkleStabilizationRecoveryTimeMode", kPropertyEnum, 1},
        {182, "RightFootExtraFingerTip", kPropertyDouble, 0.5},
        {190, "ContactBehaviour", kPropertyEnum, 0},
        {191, "HipsLink", kPropertyObject, 0},
        {258, "ReferenceLink", kPropertyObject, 0},
        {259, "HipsTranslationLink", kPropertyObject, 0},
        {377, "RightFootExtraFinger4Link", kPropertyObject, 0},
        {378, "SourceObject", kPropertyObject, 0},
        {382, "ControlSet", kPropertyObject, 0},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        KProperty* property = properties.GetProperty(expected.index);
        EXPECT_STREQ(property->GetPropertyName(), expected.name);
        EXPECT_EQ(property->GetPropertyType(), expected.type);
        if (property->IsNumeric()) {
            // The comparison is exact. 60.000003814697266 is 60 plus 2 to the power of -18, the
            // next float after 60, so a default of plain 60 would fail here.
            EXPECT_EQ(property->AsDouble(), expected.value);
        }
    }
    // The last index is 382. A wrong count ends the test here, as the totals below would then mean
    // nothing.
    ASSERT_EQ(properties.GetPropertyCount(), 383);

    int animatable = 0, readOnly = 0;
    for (int i = 0; i < properties.GetPropertyCount(); ++i) {
        // Both answers are booleans and count as 0 or 1 in the sums.
        animatable += properties.GetProperty(i)->IsAnimatable();
        readOnly += properties.GetProperty(i)->IsReadOnly();
    }
    EXPECT_EQ(animatable, 100);
    EXPECT_EQ(readOnly, 75);
    // Enum texts belong to the single property: value 2 reads "Toes" on one and "Fingers" on
    // another. A value past the last text gives null, as 3 does for the property at index 7.
    EXPECT_STREQ(properties.GetProperty(66)->GetValueAsString(2), "Toes");
    EXPECT_STREQ(properties.GetProperty(78)->GetValueAsString(2), "Fingers");
    EXPECT_EQ(properties.GetProperty(7)->GetValueAsString(3), nullptr);
}

// What a new value of a property does to the filter set, and how a value of the filter set comes back.
TEST_F(CharacterTest, KeepsPropertiesAndFilterSetInLine) {
    KOzaCharacter& character = *CreateCharacter("Bob");
    KOzaFilterSet& filterSet = character.GetFilterSet();
    // The rows run in order on one character, and what they leave in the properties is used again
    // below. Limits apply to the property first: 45.5 becomes 30 and 0 becomes 0.01, while 12.25
    // lies within the range and keeps its fraction.
    const struct {
        const char* property;
        // What is given to the property, and what it holds afterwards.
        double set, kept;
        const char* parameter;
        // Needed because a mode and a value can share one parameter name: "ScaleCompensation" has
        // the mode 2 and the value 100 at the same time.
        bool isMode;
        // This can differ from what the property kept. A mode of 5 stays 5 in the property but
        // arrives as 1. In the last three rows the filter set has its old value still, such as 100
        // after 50 was set, until all properties are written together.
        double written; ///< at once
    } cases[] = {
        {"PullIterationCount", 45.5, 30, "PullIterationCount", false, 30},
        {"PullIterationCount", 12.25, 12.25, "PullIterationCount", false, 12.25},
        {"FootBottomToAnkle", 0, 0.01, "FootBottomToAnkle", false, 0.01},
        {"LeftHandThumbTip", 2000, 1000, "LeftHandThumbTip", false, 1000},
        {"Posture", 1, 1, "Posture", false, 1},
        {"ForceActorSpace", 1, 1, "ForceActorSpace", true, 1},
        {"MirrorMode", 1, 1, "Mirror", true, 1},
        {"ScaleCompensationMode", 2, 2, "ScaleCompensation", true, 2},
        {"LeftUpLegRollMode", 1, 1, "LeftUpLegRoll", true, 1},
        {"HipsHeightCompensationMode", 5, 5, "HipsHeightCompensation", true, 1},
        {"ScaleCompensation", 50, 50, "ScaleCompensation", false, 100},
        {"OrientationDamping", 0.2, 0.2, "Orientation", false, 0},
        {"CtrlPullHead", 30, 30, "CtrlPullHead", false, 0},
    };
    const auto get = [&](const char* parameter, bool isMode) {
        const int index = KOzaFilterSet::GetParameterIndex(parameter);
        return isMode ? filterSet.GetParameterMode(index) : filterSet.GetParameterValue(index);
    };
    for (const auto& change : cases) {
        SCOPED_TRACE(change.property);
        // SetDouble serves the boolean and enum properties as well, so one table can cover every
        // kind of row.
        Find(character, change.property)->SetDouble(change.set);
        EXPECT_EQ(Find(character, change.property)->AsDouble(), change.kept);
        EXPECT_EQ(get(change.parameter, change.isMode), change.written);
    }

    // Everything at once, animated values and vectors included.
    const double offset[4] = {1, 2, 3, 1};
    Find(character, "HipsTOffset")->SetDoubleBuffer(offset);
    // Brings over the values that the rows above left waiting, so 50, 0.2 and 30 now arrive. The
    // vector is split into one parameter for each component: Z gets 3, the third number of the
    // buffer.
    character.GetPropertyHandler()->PropertiesToFilterSet();
    EXPECT_EQ(get("ScaleCompensation", false), 50);
    EXPECT_EQ(get("Orientation", false), 0.2);
    EXPECT_EQ(get("CtrlPullHead", false), 30);
    EXPECT_EQ(get("HipsTOffsetZ", false), 3);
    EXPECT_EQ(get("RightLegRoll", false), 60.000003814697266);

    // And back; what a file holds is not corrected.
    filterSet.Reset();
    // 0 is below the 0.01 that the property would enforce if it were set directly. Coming from the
    // filter set it has to stay 0 in the property, and the property must not send a raised value
    // back.
    filterSet.SetParameterValue(KOzaFilterSet::GetParameterIndex("FootBottomToAnkle"), 0);
    filterSet.SetParameterValue(KOzaFilterSet::GetParameterIndex("HipsTOffsetY"), 9);
    character.GetPropertyHandler()->FilterSetToProperties();
    // Carries the values on from the properties to the curves of the default take, where the 9 is
    // looked up at the end.
    character.UpdateDefaultTakeFromProperties();
    EXPECT_EQ(Find(character, "FootBottomToAnkle")->AsDouble(), 0);
    EXPECT_EQ(get("FootBottomToAnkle", false), 0);
    // The property held 50 until now, and the mode below held 5; the reset filter set brings back
    // 100 and 1.
    EXPECT_EQ(Find(character, "ScaleCompensation")->AsDouble(), 100);
    EXPECT_EQ(Find(character, "HipsHeightCompensationMode")->AsInteger(), 1);
    EXPECT_EQ(Find(character, "LeftLegRoll")->AsDouble(), 60.000003814697266);
    double hips[4];
    Find(character, "HipsTOffset")->AsDoubleBuffer(hips);
    // The three components are checked, with Y taken from its own parameter; the fourth element of
    // the buffer is left open.
    EXPECT_THAT(hips, testing::ElementsAre(0, 9, 0, testing::_));
    EXPECT_EQ(character.GetDefaultTakeNode()->GetKFCurve(nullptr, "HipsTOffset", "Y")->GetValue(), 9);
}

// Translates a parameter into its property, mode and component, and then each name it got back
// into the parameter. An empty text in the table stands for a null pointer: "ForceActorSpace" has
// a mode but no property, while "Orientation" has both.
TEST_F(CharacterTest, KnowsWhichPropertiesShowAParameter) {
    const KOzaCharacter& character = *CreateCharacter("Bob");
    const struct {
        const char *parameter, *property, *mode;
        int component;
    } cases[] = {
        {"HipsTOffsetZ", "HipsTOffset", "", 2},
        {"Orientation", "OrientationDamping", "OrientationDampingMode", 0},
        {"ForceActorSpace", "", "ForceActorSpace", 0},
        {"ParamFootContactStiffness", "FootContactStiffness", "", 0},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.parameter);
        const char *property, *mode, *parameter;
        int component;
        ASSERT_TRUE(character.GetPropertyNameAndModeNameAndIndexFromFilterSetName(property, mode, component,
                                                                                  expected.parameter));
        EXPECT_STREQ(property ? property : "", expected.property);
        EXPECT_STREQ(mode ? mode : "", expected.mode);
        EXPECT_EQ(component, expected.component);
        // Either name must lead to the same parameter by itself, with the component that came out
        // of the first lookup.
        for (const char* name : {property, mode}) {
            if (name) {
                EXPECT_TRUE(
                    character.GetFilterSetNameFromPropertyNameOrModeAndIndex(parameter, name, component));
                EXPECT_STREQ(parameter, expected.parameter);
            }
        }
    }
    int mapped = 0;
    for (int i = 0; i < KOzaFilterSet::GetParameterCount(); ++i) {
        const char *property, *mode;
        int component;
        mapped += character.GetPropertyNameAndModeNameAndIndexFromFilterSetName(
            property, mode, component, KOzaFilterSet::GetParameterName(i));
    }
    EXPECT_EQ(mapped, 168);
    // Not null beforehand, to show that a failed lookup clears the pointer. Component 3 fails
    // because a vector has the components 0 to 2, and "Active" fails because no parameter belongs
    // to it.
    const char* parameter = "";
    EXPECT_FALSE(character.GetFilterSetNameFromPropertyNameOrModeAndIndex(parameter, "HipsTOffset", 3));
    EXPECT_EQ(parameter, nullptr);
    EXPECT_FALSE(character.GetFilterSetNameFromPropertyNameOrModeAndIndex(parameter, "Active", 0));
}

// A body part's node can be changed through its property list or through its link, and each must
// follow the other. The steps share one list and one slot, so each expectation depends on
// everything done before it.
TEST_F(CharacterTest, ListsAndLinksOfABodyPartFollowEachOther) {
    KOzaCharacter& character = *CreateCharacter("Bob");
    KOzaSlotList& list = *FindList(character, "LeftFootLink");
    KOzaNode *first = CreateNode("First"), *second = CreateNode("Second");

    // Filled without a node at first. The name, offset and limits set here are the fields that
    // must outlast every later change of the node.
    KOzaCharacterLink link;
    link.mTemplateName = "Foot";
    link.mTranslationOffset = {1, 2, 3, 1};
    link.mRotationLimits.SetLimitMin({-5, 0, 0, 0});
    EXPECT_TRUE(character.SetCharacterLink(kLeftFoot, link));

    // Whatever comes and goes through the list, the other fields stay.
    const auto expectNode = [&](const KOzaNode* node) {
        KOzaCharacterLink read;
        EXPECT_TRUE(character.GetCharacterLink(kLeftFoot, &read));
        EXPECT_EQ(read.mNode, node);
        EXPECT_STREQ(read.mTemplateName, "Foot");
        EXPECT_EQ(read.mTranslationOffset[2], 3);
        EXPECT_EQ(read.mRotationLimits.GetLimitMin()[0], -5);
        EXPECT_EQ(GetSlots(first), node == first ? "0.3.0 " : "");
        EXPECT_EQ(GetSlots(second), node == second ? "0.3.0 " : "");
    };
    list.Add(first->GetPropertyHandler());
    expectNode(first);
    list.SetAt(0, second->GetPropertyHandler());
    expectNode(second);

    // Files may put several nodes into one list; only the slot's own counts when it leaves.
    list.InsertAt(0, first->GetPropertyHandler());
    // The node that came last wins, wherever it stands: first went in at index 0, ahead of second,
    // and still takes the slot.
    expectNode(first);
    list.Remove(second->GetPropertyHandler());
    expectNode(first);
    list.Add(second->GetPropertyHandler());
    // The character itself is no node, so it may stand in the list but leaves the slot with
    // second.
    list.Add(character.GetPropertyHandler());
    expectNode(second);

    list.Add(second->GetPropertyHandler());
    // Second was added twice, and its earlier entry is still there after the last one goes, so the
    // slot keeps it.
    list.RemoveAt(list.GetCount() - 1);
    expectNode(second);

    // A link that is set is the only one in the list.
    link.mNode = first;
    EXPECT_TRUE(character.SetCharacterLink(kLeftFoot, link));
    expectNode(first);
    EXPECT_EQ(list.GetCount(), 1);
    EXPECT_EQ(list.GetAt(0), first->GetPropertyHandler());
    list.Clear();
    expectNode(nullptr);

    // What a node leaves behind when it dies.
    link.mNode = second;
    character.SetCharacterLink(kLeftFoot, link);
    character.SetCharacterLink(eCharacterLeftFootFloor, link);
    mManager->DestroyKOzaNode(second, false);
    // The destroyed node must not be asked for its slots. The lambda captures by reference, so
    // from here on it asks first twice.
    second = first;
    expectNode(nullptr);
    EXPECT_EQ(list.GetCount(), 0);
    KOzaCharacterLink floor;
    EXPECT_TRUE(character.GetCharacterLink(eCharacterLeftFootFloor, &floor));
    EXPECT_EQ(floor.mNode, nullptr);

    // The nearest ids on either side of the valid range from 0 to 190.
    for (const int outside : {-1, 191}) {
        EXPECT_FALSE(character.SetCharacterLink(ECharacterNodeId(outside), link));
        EXPECT_FALSE(character.GetCharacterLink(ECharacterNodeId(outside), nullptr));
    }
}

// The link has limits taken from a joint but no node. Destroying the joint must not touch them, so
// the 45 has to be held by the link itself.
TEST_F(CharacterTest, KeepsTheLimitsOfAJointThatIsGone) {
    KOzaCharacter& character = *CreateCharacter("Bob");
    KOzaNode* joint = CreateNode("Knee");
    joint->GetLimits().mRotationLimits.SetLimitMax({45, 0, 0, 0});
    const KOzaCharacterLink link{.mTemplateName = "Knee",
                                 .mRotationLimits = joint->GetLimits().mRotationLimits};
    EXPECT_TRUE(character.SetCharacterLink(kLeftFoot, link));
    mManager->DestroyKOzaNode(joint, false);
    KOzaCharacterLink read;
    EXPECT_TRUE(character.GetCharacterLink(kLeftFoot, &read));
    EXPECT_EQ(read.mRotationLimits.GetLimitMax()[0], 45);
}

TEST_F(CharacterTest, ResetEmptiesListsThatStillWorkAfterwards) {
    KOzaCharacter& character = *CreateCharacter("Bob");
    KOzaNode* node = CreateNode("Hips");
    character.SetCharacterLink(kHips, {.mNode = node});
    character.GetControlSet().SetControlSetLink(kHips, {node, "Hips"});
    // Something that is no node makes no link, yet Reset has to take it out of the list too.
    FindList(character, "HeadLink")->Add(character.GetPropertyHandler());

    character.Reset();
    EXPECT_EQ(GetSlots(node), "");
    // False means that no link is stored at all. A link that merely lost its node would still be
    // found.
    EXPECT_FALSE(character.GetCharacterLink(kHips, nullptr));
    EXPECT_EQ(FindList(character, "HipsLink")->GetCount(), 0);
    EXPECT_EQ(FindList(character, "HeadLink")->GetCount(), 0);
    character.SetCharacterLink(kHips, {.mNode = node});
    // Shows that the list is still tied to its slot after the reset, since setting the link fills
    // it again.
    EXPECT_EQ(FindList(character, "HipsLink")->GetCount(), 1);
}

// In the first four calls the kind and the object do not fit or one of them is missing, so no
// input may remain. Later a character offered as its own input is turned down, and the input it
// had before stays.
TEST_F(CharacterTest, TakesOnlyInputsOfTheKindThatIsNamed) {
    KOzaCharacter &character = *CreateCharacter("Bob"), &other = *CreateCharacter("Alice");
    KOzaNode* node = CreateNode("Node");
    character.SetInput(eCharacterInputCharacter, node);
    character.SetInput(eCharacterInputActor, &other);
    character.SetInput(eCharacterInputNone, &other);
    character.SetInput(eCharacterInputCharacter, nullptr);
    EXPECT_EQ(character.GetInputType(), eCharacterInputNone);
    EXPECT_EQ(character.GetInputObject(), nullptr);

    character.SetInput(eCharacterInputCharacter, &other);
    character.SetInput(eCharacterInputCharacter, &character);
    EXPECT_EQ(character.GetInputType(), eCharacterInputCharacter);
    EXPECT_EQ(character.GetInputObject(), &other);
    EXPECT_EQ(character.GetPropertyHandler()->Character.GetAt(0), other.GetPropertyHandler());
}

// Each round destroys the character one step later within the same change, until a round gets
// through without being interrupted. That last round must come after step 3, which proves that at
// least four steps were really tried.
TEST_F(CharacterTest, MayEndAtEveryStepOfAChange) {
    for (int step = 0, isOver = false; !isOver; ++step) {
        KOzaCharacter &character = *CreateCharacter("Bob"), &other = *CreateCharacter("Alice");
        character.SetInput(eCharacterInputCharacter, &other);
        Interruption end(character, step, [&] { mManager->DestroyKOzaConstraint(&character); });
        character.SetInput(eCharacterInputCharacter, &other);
        isOver = !end.HasHappened();
        EXPECT_TRUE(!isOver || step > 3);
    }
}

TEST_F(CharacterTest, CopiesKeepEverything) {
    KOzaCharacter &source = *CreateCharacter("Bob"), &copy = *CreateCharacter("Copy");
    KOzaNode* node = CreateNode("Hips");
    KOzaCharacterLink link{.mNode = node};
    link.mTemplateName = "Pelvis";
    source.SetCharacterLink(kHips, link);
    source.GetControlSet().SetEffector(EEffectorNodeId(15), {node, false, true});
    Find(source, "ScaleCompensation")->SetDouble(0.1);
    Find(source, "Posture")->SetInteger(1);
    source.GetFilterSet().SetParameterValue(KOzaFilterSet::GetParameterIndex("GameMode"), 3);
    source.PublishProperties();
    source.CreateTakeNode("Run")->GetKFCurve(nullptr, nullptr, "Weight")->SetValue(25);

    const KOzaCharacter& same = copy;
    // Assigns the character to itself through a second name. It must come through this intact
    // enough to take over the source next.
    copy = same;
    copy = source;
    EXPECT_STREQ(copy.GetName(), "Constraint::Bob");
    EXPECT_TRUE(copy.GetCharacterLink(kHips, &link));
    EXPECT_STREQ(link.mTemplateName, "Pelvis");
    // The node now serves two characters, so its link slot and the slot of effector 15 appear
    // twice, once for the source and once for the copy.
    EXPECT_EQ(GetSlots(node), "0.0.0 2.15.0 0.0.0 2.15.0 ");
    KOzaEffector effector;
    EXPECT_TRUE(copy.GetControlSet().GetEffector(EEffectorNodeId(15), &effector));
    EXPECT_FALSE(effector.mShow);
    EXPECT_EQ(Find(copy, "ScaleCompensation")->AsDouble(), 0.1);
    EXPECT_EQ(Find(copy, "Posture")->AsInteger(), 1);
    EXPECT_TRUE(Find(copy, "Weight")->IsAnimated());
    EXPECT_EQ(copy.GetFilterSet().GetParameterValue(KOzaFilterSet::GetParameterIndex("GameMode")), 3);
    // Take 0 is the default, so take 1 is the copied "Run" with its own weight of 25.
    EXPECT_EQ(copy.GetTakeNode(1)->GetKFCurve(nullptr, nullptr, "Weight")->GetValue(), 25);
}

// Files connect anything to anything.
TEST_F(CharacterTest, BearsForeignObjectsInEveryList) {
    KOzaCharacter &character = *CreateCharacter("Bob"), &other = *CreateCharacter("Alice");
    KOzaNode* node = CreateNode("Node");
    KOzaCharacterProperties& properties = *character.GetPropertyHandler();
    // The casts give the list one element type. A character, a property and a node are offered in
    // turn to each list from index 191, the first link list, up to the last property.
    for (KPlug* plug :
         {static_cast<KPlug*>(other.GetPropertyHandler()), static_cast<KPlug*>(Find(other, "Weight")),
          static_cast<KPlug*>(node->GetPropertyHandler())}) {
        for (int i = 191; i < properties.GetPropertyCount(); ++i)
            properties.GetProperty(i)->ConnectSrc(plug);
    }
    // The lists from 191 to 377 are link lists, which makes 187, and each one accepted the node
    // despite the other entries.
    EXPECT_EQ(node->GetCharacterLinkCount(), 187);
    EXPECT_EQ(character.GetInputObject(), &other);
    character.Reset();
    EXPECT_EQ(node->GetCharacterLinkCount(), 0);
}

// Whatever goes first, nobody is left who points at it.
TEST_F(CharacterTest, NodesCharactersAndPlugsGoInAnyOrder) {
    for (int order = 0; order < 6; ++order) {
        SCOPED_TRACE(order);
        KOzaNode* node = CreateNode("Node");
        // The character and the plug are made with new, so the test deletes them itself, while the
        // node goes through the manager.
        auto* character = new KOzaCharacter(*mManager, "Constraint::Bob");
        auto* plug = new KOzaControlSetPlug(*mManager, "ControlSetPlug::Rig");
        character->SetCharacterLink(kHips, {.mNode = node});
        character->GetControlSet().SetControlSetLink(kHips, {node, ""});
        character->GetControlSet().SetEffectorAux(EEffectorNodeId(2), node, EEffectorSetId(3));
        character->GetControlSet().ToPlug(*plug);
        character->SetInput(eCharacterInputControlSet, plug);

        int steps[] = {0, 1, 2};
        // Moves on by as many permutations as the round number: round 0 keeps 0, 1, 2, round 1
        // gives 0, 2, 1 and round 5 ends at 2, 1, 0.
        for (int i = 0; i < order; ++i)
            std::next_permutation(std::begin(steps), std::end(steps));
        for (const int step : steps) {
            if (step == 0)
                mManager->DestroyKOzaNode(node, false);
            else if (step == 1)
                delete character;
            else
                delete plug;
        }
    }
}

} // namespace
} // namespace ozaplugins_200602
