/*
 * Checks that constraints have the right properties and keep the values of each source with that
 * source. A value set on a constraint goes into its properties and on to the curves of its takes,
 * and the tests read it back from both ends. Properties of a source are named after its node, so
 * most tests give nodes equal or changing names, then switch between working names and file names
 * with NameSourceProperties. The rest fill lists with unsuitable objects or destroy objects in
 * different orders and in the middle of a change.
 */
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <string>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;
using testing::ElementsAre;

// Creates constraints by their class and turns their properties into short texts, so that a whole
// constraint can be compared with a list of strings. Order, type, animation and value are then
// checked together.
class KOzaConstraintTest : public SceneTest {
protected:
    // The manager wants an enum value, so the class is translated first. The cast relies on that
    // translation having picked the matching type.
    template <typename T> T* Create(const char* name = "Pull") {
        return static_cast<T*>(mManager->CreateKOzaConstraint(name, TypeOf<T>()));
    }
    // Tries the enum values upwards from position until one has the class id of T. There is no
    // other way out of the loop, so T must be a class that the lookup knows.
    template <typename T> static EOzaConstraintType TypeOf() {
        int type = eConstraintPosition;
        while (GetConstraintClassIdFromType(EOzaConstraintType(type)) != T::GetClassID())
            ++type;
        return EOzaConstraintType(type);
    }

    /// Name, type and value of a property as files hold them, and "~" when it is animated.
    static std::string Describe(KProperty& property) {
        std::string text = property.GetPropertyName();
        if (auto* list = dynamic_cast<KPropertyObjectList*>(&property)) {
            int contentValue, classId;
            list->GetContentSpec(contentValue, classId);
            // The arrow gives the direction, as in "Source <-1" or "Constrained Object >1". The
            // ending about a class is added when the list names one; no expected text has it, so
            // these lists must leave the class open.
            return text + (list->GetDirection() == KPlug::kDirectionSrc ? " <" : " >") +
                   std::to_string(contentValue) + (classId == -1 ? "" : " of one class");
        }
        // An animated property shows the name of its data type after the tilde, others the name of
        // their property type: "Weight ~Weight 100" against "Active bool 0".
        if (property.IsAnimatable() && property.IsAnimated())
            text += std::string(" ~") + property.GetPropertyDataType()->GetName();
        else
            text += std::string(" ") + property.GetPropertyTypeName();
        // Room for four numbers, though just as many are printed as the property has curves. The
        // cast drops fractions, so 100.0 reads "100".
        double values[4] = {};
        EXPECT_TRUE(property.AsDoubleBuffer(values));
        for (int i = 0; i < GetCurveCount(property); ++i)
            text += " " + std::to_string(static_cast<int>(values[i]));
        // Values need a text here, because null cannot be appended to a string.
        if (property.GetPropertyType() == kPropertyEnum)
            text += std::string(" ") + property.GetValueAsString(property.AsInteger());
        return text;
    }
    static std::vector<std::string> DescribeAll(KOzaConstraint& constraint) {
        std::vector<std::string> texts;
        KArrayTemplate<KProperty*> properties;
        constraint.FillPropertyList(&properties);
        for (KProperty* property : properties)
            texts.push_back(Describe(*property));
        return texts;
    }
    /// The properties behind "Weight", which belong to sources.
    static std::vector<std::string> DescribeSources(KOzaConstraint& constraint) {
        std::vector<std::string> texts = DescribeAll(constraint);
        // Looks for texts that begin with "Weight ". The space and the fixed start keep
        // "Arm.Weight" from matching. The constraint's own weight is dropped after the loop, so it
        // has to be there.
        while (!texts.empty() && texts.front().rfind("Weight ", 0) != 0)
            texts.erase(texts.begin());
        texts.erase(texts.begin());
        return texts;
    }
};

TEST_F(KOzaConstraintTest, TakesFindTheCurvesOfEachSource) {
    auto* constraint = Create<KOzaConstraintParent>();
    // The second name begins with the first and adds a slash, so a search that stops at part of a
    // name would find the wrong curves.
    for (const char* name : {"Arm", "Arm/Left"}) {
        KOzaNode* source = CreateNode(name);
        constraint->AddConstraintSource(source, 25);
        KOzaTakeNode* take = constraint->GetDefaultTakeNode();
        ASSERT_NE(take->GetConstraintObjectWeight(source), nullptr) << name;
        EXPECT_EQ(take->GetConstraintObjectWeight(source)->GetValue(), 25);
        EXPECT_NE(take->GetParentConstraintTranslationOffsetY(source), nullptr);
        EXPECT_NE(take->GetParentConstraintRotationOffsetZ(source), nullptr);
    }
}

// Makes one constraint of each kind and compares its fresh state with the table, in which the
// order of the texts counts as well.
TEST_F(KOzaConstraintTest, EachTypeHasThePropertiesThatFilesKnow) {
    struct {
        EOzaConstraintType Type;
        const char* TypeName;
        std::vector<std::string> Properties;
    } const cases[] = {
        {eConstraintPosition,
         "Position From Positions",
         {"Active bool 0", "Lock bool 0", "Constrained Object >1", "Source <-1", "AffectX bool 0",
          "AffectY bool 0", "AffectZ bool 0", "Translation ~Vector 0 0 0", "Weight ~Weight 100"}},
        {eConstraintRotation,
         "Rotation From Rotations",
         {"Active bool 0", "Lock bool 0", "Constrained Object >1", "Source <-1", "AffectX bool 0",
          "AffectY bool 0", "AffectZ bool 0", "Rotation ~Vector 0 0 0", "Weight ~Weight 100"}},
        {eConstraintScale,
         "Scale From Scales",
         {"Active bool 0", "Lock bool 0", "Constrained Object >1", "Source <-1", "AffectX bool 0",
          "AffectY bool 0", "AffectZ bool 0", "Scaling ~Vector 0 0 0", "Weight ~Weight 100"}},
        {eConstraintParent,
         "Parent-Child",
         {"Active bool 0", "Lock bool 0", "Constrained object (Child) >1", "Source (Parent) <-1",
          "AffectTranslationX bool 0", "AffectTranslationY bool 0", "AffectTranslationZ bool 0",
          "AffectRotationX bool 0", "AffectRotationY bool 0", "AffectRotationZ bool 0",
          "AffectScalingX bool 0", "AffectScalingY bool 0", "AffectScalingZ bool 0", "Weight ~Weight 100"}},
        {eConstraintSingleChainIK,
         "Single Chain IK",
         {"Active bool 0", "Lock bool 0", "First Joint >1", "End Joint >1", "Effector <1",
          "Pole Vector Object <-1", "SolverType enum 1 ikSCSolver", "PoleVectorType enum 0 Vector",
          "EvaluateTSAnim enum 0 Never", "PoleVector ~Vector 0 0 0", "Twist ~Number 0",
          "Weight ~Weight 100"}},
        {eConstraintAim,
         "Aim",
         {"Active bool 0", "Lock bool 0", "Constrained Object >1", "Aim At Object <-1", "World Up Object <1",
          "WorldUpType enum 0 Scene Up", "AffectX bool 0", "AffectY bool 0", "AffectZ bool 0",
          "WorldUpVector ~Vector 0 1 0", "UpVector ~Vector 0 1 0", "AimVector ~Vector 1 0 0",
          "RotationOffset ~Vector 0 0 0", "Weight ~Weight 100"}},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.TypeName);
        KOzaConstraint* constraint = mManager->CreateKOzaConstraint("Pull", expected.Type);
        ASSERT_NE(constraint, nullptr);
        EXPECT_EQ(constraint->GetConstraintType(), expected.Type);
        EXPECT_EQ(constraint->GetTypeName(), expected.TypeName);
        // The name given was "Pull"; the prefix is added on creation.
        EXPECT_STREQ(constraint->GetName(), "Constraint::Pull");
        EXPECT_EQ(constraint->GetTypeFlags().GetCount(), 1);
        EXPECT_EQ(DescribeAll(*constraint), expected.Properties);
        EXPECT_EQ(constraint->GetPropertyCount(), static_cast<int>(expected.Properties.size()));

        // Each animated property has its channel, and nothing else has one.
        int channelCount = 0;
        // Each tilde stands for one channel: two for a position constraint, from Translation and
        // Weight, and five for an aim constraint, from its four vectors and Weight.
        for (const std::string& property : expected.Properties)
            channelCount += property.find('~') != std::string::npos;
        EXPECT_EQ(constraint->GetDefaultTakeNode()->GetKFCurveNode()->GetCount(), channelCount);

        // Index 0 counts within the type, so each new constraint is the first of its kind, however
        // many others exist already.
        EXPECT_EQ(mManager->GetKOzaConstraint(0, expected.Type), constraint);
        EXPECT_EQ(mManager->GetKOzaConstraintCount(expected.Type), 1);
        EXPECT_TRUE(constraint->GetPropertyHandler()->Is(KOzaConstraintProperty::GetClassID()));
    }
    EXPECT_EQ(mManager->GetKOzaConstraintCount(), 6);
    // A character is a constraint type too, but this function does not make one and returns null.
    EXPECT_EQ(mManager->CreateKOzaConstraint("Pull", eConstraintCharacter), nullptr);
    EXPECT_FALSE(IsConstraintTypeValid(EOzaConstraintType(8)));
    EXPECT_EQ(GetConstraintClassIdFromType(eConstraintUnidentified), -1);
}

// The default take is 0, "Run" is 1 and "Walk" is 2. With "Walk" current, a setter must reach
// takes 0 and 2 and leave take 1 at zero.
TEST_F(KOzaConstraintTest, ValuesReachTheCurvesOfTheCurrentAndTheDefaultTake) {
    auto* aim = Create<KOzaConstraintAim>();
    aim->CreateTakeNode("Run");
    aim->CreateTakeNode("Walk");
    aim->SetCurrentTakeNode("Walk");
    aim->SetOffset({1, 2, 3, 9});
    aim->SetAimVector({0, 0, 1, 0});
    aim->SetWeight(40);
    EXPECT_EQ(aim->GetOffset(), KOzaVector4(1, 2, 3, 1));
    // The fourth component is not taken over: 9 went in and 1 comes out.
    EXPECT_EQ(aim->GetOffset()[3], 1);
    EXPECT_EQ(aim->GetAimVector(), KOzaVector4(0, 0, 1, 1));
    for (const int take : {0, 2}) {
        EXPECT_EQ(aim->GetTakeNode(take)->GetAimConstraintOffsetY()->GetValue(), 2);
        EXPECT_EQ(aim->GetTakeNode(take)->GetAimConstraintAimVectorZ()->GetValue(), 1);
        // The getter has SCIK in its name, yet it finds the weight curve of an aim constraint too.
        EXPECT_EQ(aim->GetTakeNode(take)->GetSCIKConstraintWeight()->GetValue(), 40);
    }
    EXPECT_EQ(aim->GetTakeNode(1)->GetAimConstraintOffsetY()->GetValue(), 0);

    // The other way round, only the default take counts.
    aim->GetTakeNode(2)->GetAimConstraintOffsetX()->SetValue(7);
    aim->GetTakeNode(0)->GetAimConstraintOffsetZ()->SetValue(5);
    // X stays 1 although the curve of the current take now says 7, while Z follows the default
    // take to 5.
    EXPECT_EQ(aim->GetOffset(), KOzaVector4(1, 2, 5, 1));
}

TEST_F(KOzaConstraintTest, SourcesOfOneNameKeepTheirOwnValues) {
    // Case does not tell names apart, so all three collide. The first keeps the plain name, the
    // second gets the number 0 and the third the number 1.
    KOzaNode* nodes[] = {CreateNode("Arm"), CreateNode("Arm"), CreateNode("arm")};
    auto* parent = Create<KOzaConstraintParent>();
    parent->CreateTakeNode("Run");
    parent->CreateTakeNode("Walk");
    parent->SetCurrentTakeNode("Run");
    for (int i = 0; i < 3; ++i) {
        parent->AddConstraintSource(nodes[i], 30 + 20 * i);
        parent->SetTranslationOffset(nodes[i], {i + 1.0, 2, 3, 0});
        parent->SetRotationOffset(nodes[i], {0, 0, 90.0 * i, 0});
        // A key at time 1, 2 or 3 in the current take marks each curve, so a mix-up shows even
        // where the values would agree.
        parent->GetSourceCurve(nodes[i], KOzaConstraint::eSourceWeight, parent->GetCurrentTakeNode())
            ->KeyAdd(KTime(i + 1));
    }
    EXPECT_THAT(DescribeSources(*parent),
                ElementsAre("Arm.Weight ~Number 30", "Arm.Offset T ~Translation 1 2 3",
                            "Arm.Offset R ~Translation 0 0 0", "Arm.Weight 0 ~Number 50",
                            "Arm.Offset T 0 ~Translation 2 2 3", "Arm.Offset R 0 ~Translation 0 0 90",
                            "arm.Weight 1 ~Number 70", "arm.Offset T 1 ~Translation 3 2 3",
                            "arm.Offset R 1 ~Translation 0 0 180"));

    // Used before and after a node is renamed, to prove that values are found by the node and not
    // by what it is called at the moment.
    const auto expectOwnValues = [&] {
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(parent->GetConstraintSource(i), nodes[i]);
            EXPECT_EQ(parent->GetSourceWeight(nodes[i]), 30 + 20 * i);
            EXPECT_EQ(parent->GetTranslationOffset(nodes[i]), KOzaVector4(i + 1, 2, 3, 1));
            const KFCurve* weight =
                parent->GetSourceCurve(nodes[i], KOzaConstraint::eSourceWeight, parent->GetTakeNode(1));
            ASSERT_EQ(weight->KeyGetCount(), 1);
            EXPECT_EQ(weight->KeyGetTime(0), KTime(i + 1));
            // Take 2 is neither the default nor the current one, but the weight given on adding
            // has reached it as well.
            EXPECT_EQ(parent->GetTakeNode(2)->GetConstraintObjectWeight(nodes[i])->GetValue(), 30 + 20 * i);
            KOzaTakeNode* take = parent->GetDefaultTakeNode();
            EXPECT_EQ(take->GetParentConstraintTranslationOffsetX(nodes[i])->GetValue(), i + 1);
            EXPECT_EQ(take->GetParentConstraintRotationOffsetZ(nodes[i])->GetValue(), 90 * i);
        }
    };
    expectOwnValues();

    // What a node is called later does not matter, nor does another node of that name.
    nodes[0]->SetName("Model::Leg");
    expectOwnValues();
    KOzaNode* stranger = CreateNode("Arm");
    // Having the name of a source is not enough. A node that was not added has the weight 100, no
    // curve and a zero offset, and null gets the same weight.
    EXPECT_EQ(parent->GetSourceWeight(stranger), 100);
    EXPECT_FALSE(parent->GetDefaultTakeNode()->GetConstraintObjectWeight(stranger));
    EXPECT_EQ(parent->GetTranslationOffset(stranger), KOzaVector4(0, 0, 0, 1));
    EXPECT_EQ(parent->GetSourceWeight(nullptr), 100);

    // Added again, an object gets the new weight and no offsets.
    parent->AddConstraintSource(nodes[1], 5);
    // The node now stands in the list twice, which makes four entries, and asking for its weight
    // gives the newest value, 5, instead of 50.
    EXPECT_EQ(parent->GetConstraintSourceCount(), 4);
    EXPECT_EQ(parent->GetSourceWeight(nodes[1]), 5);
    EXPECT_EQ(parent->GetTranslationOffset(nodes[1]), KOzaVector4(0, 0, 0, 1));
    EXPECT_EQ(parent->GetSourceWeight(nodes[2]), 70);
}

// Plays a write and a read. Names are first changed to those of the nodes, the properties are
// copied by name to a second constraint, and nodes are then connected there, each of which has to
// find its old values.
TEST_F(KOzaConstraintTest, AFileConnectsSourcesToTheirValuesByName) {
    KOzaNode* nodes[] = {CreateNode("Arm"), CreateNode("Arm"), CreateNode("Leg")};
    auto* parent = Create<KOzaConstraintParent>();
    for (int i = 0; i < 3; ++i) {
        parent->AddConstraintSource(nodes[i], 30 + 20 * i);
        parent->SetTranslationOffset(nodes[i], {i + 1.0, 0, 0, 0});
    }
    const std::vector<std::string> before = DescribeAll(*parent);

    // Before a write, names change: here also to one that another source has had until now.
    const char* const storedNames[] = {"Model::Arm_ncl1_1", "Model::Leg", "Model::Arm"};
    for (int i = 0; i < 3; ++i)
        nodes[i]->SetName(storedNames[i]);
    parent->NameSourceProperties(true);
    const std::vector<std::string> stored = DescribeAll(*parent);
    EXPECT_THAT(DescribeSources(*parent),
                ElementsAre("Arm_ncl1_1.Weight ~Number 30", "Arm_ncl1_1.Offset T ~Translation 1 0 0",
                            "Arm_ncl1_1.Offset R ~Translation 0 0 0", "Leg.Weight ~Number 50",
                            "Leg.Offset T ~Translation 2 0 0", "Leg.Offset R ~Translation 0 0 0",
                            "Arm.Weight ~Number 70", "Arm.Offset T ~Translation 3 0 0",
                            "Arm.Offset R ~Translation 0 0 0"));
    EXPECT_EQ(parent->GetSourceWeight(nodes[1]), 50);
    // The curves have moved to the new names along with the properties, and looking them up
    // ignores case, as "arm.weight" shows.
    EXPECT_EQ(parent->GetDefaultTakeNode()->GetKFCurve(nullptr, "Leg.Offset T", "X")->GetValue(), 2);
    EXPECT_EQ(parent->GetDefaultTakeNode()->GetKFCurve(nullptr, nullptr, "arm.weight")->GetValue(), 70);

    // A reader makes the properties first, then connects objects that have these names.
    auto* read = Create<KOzaConstraintParent>("Read");
    // The last nine properties are those of the sources: weight, translation offset and rotation
    // offset for each of the three.
    for (int i = parent->GetPropertyHandler()->GetPropertyCount() - 9;
         i < parent->GetPropertyHandler()->GetPropertyCount(); ++i) {
        KProperty* property = parent->GetPropertyHandler()->GetProperty(i);
        double values[4] = {};
        property->AsDoubleBuffer(values);
        read->GetPropertyHandler()
            ->CreatePropertyFromType(property->GetPropertyName(), property->GetPropertyType(),
                                     property->GetPropertyDataType(), true)
            ->SetDoubleBuffer(values);
    }
    read->PublishProperties();
    parent->NameSourceProperties(false);
    // Going back must undo the renaming completely, numbers at the end of names included.
    EXPECT_EQ(DescribeAll(*parent), before);

    KOzaNode* readNodes[3];
    for (int i = 0; i < 3; ++i) {
        // Each node is made with its stored name and renamed before it is connected. The values
        // must still be found, so the name it was made with decides and not the present "Arm".
        readNodes[i] = CreateNode(storedNames[i]);
        readNodes[i]->SetName("Model::Arm");
        // Connects to the list directly, as a reader would. AddConstraintSource would give the
        // source a new weight instead of finding the one already there.
        read->GetPropertyHandler()->Source.Add(readNodes[i]->GetPropertyHandler());
    }
    const auto expectReadValues = [&] {
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(read->GetSourceWeight(readNodes[i]), 30 + 20 * i);
            EXPECT_EQ(read->GetTranslationOffset(readNodes[i]), KOzaVector4(i + 1, 0, 0, 1));
        }
    };
    expectReadValues();

    // The same again, with one more source that was added by hand. Equal names give way to each other.
    KOzaNode* added = CreateNode("Arm");
    // Occupies numbered names that the new source would otherwise get, so it has to move on to a
    // free one.
    for (const char* name : {"Arm.Weight 0", "Arm.Weight 1"})
        read->GetPropertyHandler()->CreatePropertyFromType(name, kPropertyDouble);
    read->AddConstraintSource(added, 1);
    expectReadValues();
    read->NameSourceProperties(true);
    expectReadValues();
    EXPECT_EQ(read->GetSourceWeight(added), 1);
    // A parent constraint has 14 properties of its own, at 0 to 13, so index 14 is the weight of
    // the first source. It was "Arm_ncl1_1.Weight" and now follows the present name of its node.
    EXPECT_STREQ(read->GetPropertyHandler()->GetProperty(14)->GetPropertyName(), "Arm.Weight");
    // Naming for a file twice in a row must not make the file names the ones to go back to; the
    // last check of this test would notice.
    read->NameSourceProperties(true);

    // A source that comes now does not take a name that another one goes back to.
    KOzaNode* late = CreateNode("Arm_ncl1_1");
    read->AddConstraintSource(late, 2);
    read->NameSourceProperties(false);
    expectReadValues();
    // The curve and the property must agree for the two sources that compete for the name, which
    // fails if either one finds the other's curve.
    for (KOzaNode* node : {readNodes[0], late}) {
        EXPECT_EQ(
            read->GetSourceCurve(node, KOzaConstraint::eSourceWeight, read->GetDefaultTakeNode())->GetValue(),
            read->GetSourceWeight(node));
    }
    EXPECT_EQ(read->GetSourceWeight(added), 1);
    EXPECT_STREQ(read->GetPropertyHandler()->GetProperty(14)->GetPropertyName(), "Arm_ncl1_1.Weight");
}

// Puts a plain object, a constraint, a property and a node into each list of each type. The
// constraint must cope with entries it cannot use and still find the ones it can.
TEST_F(KOzaConstraintTest, ListsMayHoldAnything) {
    KOzaNode* node = CreateNode("Arm");
    KOzaConstraint* other = Create<KOzaConstraintScale>("Other");
    KObject plain;
    KPlug* const plugs[] = {&plain, other->GetPropertyHandler(), node->GetPropertyHandler()->GetProperty(0),
                            node->GetPropertyHandler()};
    // Counts from position to aim, so the enum values of these types have to follow one another
    // without a gap.
    for (int type = eConstraintPosition; type <= eConstraintAim; ++type) {
        KOzaConstraint* constraint = mManager->CreateKOzaConstraint("Pull", EOzaConstraintType(type));
        SCOPED_TRACE(constraint->GetTypeName());
        for (int i = 0; i < constraint->GetPropertyHandler()->GetPropertyCount(); ++i) {
            // Null for properties that are no lists; those are passed over below.
            auto* list = dynamic_cast<KPropertyObjectList*>(constraint->GetPropertyHandler()->GetProperty(i));
            for (KPlug* plug : plugs) {
                if (list)
                    list->GetDirection() == KPlug::kDirectionSrc ? list->ConnectSrc(plug)
                                                                 : list->ConnectDst(plug);
            }
        }
        // The constrained object is null although a node was offered to the same list.
        EXPECT_EQ(constraint->GetConstrainedObject(), nullptr);
        ASSERT_EQ(constraint->GetConstraintSourceCount(), 4);
        // Unsuitable entries keep their place: the plain object at 0 and the property at 2 give
        // null, and the constraint and the node are found at 1 and 3. An index outside the list
        // gives null too.
        EXPECT_EQ(constraint->GetConstraintSource(0), nullptr);
        EXPECT_EQ(constraint->GetConstraintSource(1), other);
        EXPECT_EQ(constraint->GetConstraintSource(2), nullptr);
        EXPECT_EQ(constraint->GetConstraintSource(3), node);
        EXPECT_EQ(constraint->GetConstraintSource(4), nullptr);
        EXPECT_EQ(constraint->GetConstraintSource(-1), nullptr);
        constraint->NameSourceProperties(true);
        constraint->NameSourceProperties(false);
        // The constraint was already in the list without a weight of its own; adding it by hand
        // must still give it 10.
        constraint->AddConstraintSource(other, 10);
        EXPECT_EQ(constraint->GetSourceWeight(other), 10);
        constraint->SetConstrainedObject(nullptr);
        constraint->AddConstraintSource(nullptr, 10);
    }
    // The loop offered this node to the effector list of the single chain too, but that does not
    // make it an effector.
    EXPECT_FALSE(KOzaConstraintUtils::IsNodeSingleChainIKEffector(node));
    EXPECT_FALSE(KOzaConstraintUtils::IsNodeSingleChainIKEffector(nullptr));
}

TEST_F(KOzaConstraintTest, AListForOneObjectKeepsTheLast) {
    KOzaNode* nodes[] = {CreateNode("A"), CreateNode("B"), CreateNode("C"), CreateNode("D")};
    auto* chain = Create<KOzaConstraintSingleChainIK>();
    // The last node is set first and then replaced, so the list must drop it and hold one entry.
    for (KOzaNode* node : {nodes[3], nodes[0]})
        chain->SetFirstJointObject(node);
    chain->SetEndJointObject(nodes[1]);
    for (KOzaNode* node : {nodes[3], nodes[2]})
        chain->SetEffectorObject(node);
    // Pole vector objects are the sources of this constraint, which is why they can be several and
    // have a weight.
    chain->AddPoleVectorObject(nodes[3], 25);
    EXPECT_EQ(chain->GetFirstJointObject(), nodes[0]);
    EXPECT_EQ(chain->GetPropertyHandler()->FirstJoint.GetCount(), 1);
    EXPECT_EQ(chain->GetEndJointObject(), nodes[1]);
    EXPECT_EQ(chain->GetEffectorObject(), nodes[2]);
    EXPECT_EQ(chain->GetPoleVectorObject(0), nodes[3]);
    EXPECT_EQ(chain->GetPoleVectorObjectWeight(nodes[3]), 25);
    // A single chain has a first and an end joint instead of a constrained object.
    EXPECT_EQ(chain->GetConstrainedObject(), nullptr);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(KOzaConstraintUtils::IsNodeSingleChainIKEffector(nodes[i]), i == 2);

    // Values without text are kept.
    chain->SetSolverType(static_cast<KOzaConstraintSingleChainIK::ESolverType>(5));
    EXPECT_EQ(chain->GetSolverType(), 5);
    EXPECT_EQ(chain->GetPropertyHandler()->SolverTypeAsString(chain->GetSolverType()), nullptr);

    auto* aim = Create<KOzaConstraintAim>();
    for (KOzaNode* node : nodes) {
        aim->SetConstrainedObject(node);
        aim->SetWorldUpObject(node);
    }
    EXPECT_EQ(aim->GetConstrainedObject(), nodes[3]);
    EXPECT_EQ(aim->GetWorldUpObject(), nodes[3]);
    EXPECT_EQ(aim->GetPropertyHandler()->ConstrainedObject.GetCount(), 1);
}

// The number of the round chooses what goes first: the source, the constrained node, the entity or
// the constraint. Those that remain must forget it and still be usable.
TEST_F(KOzaConstraintTest, WhateverIsDestroyedFirst) {
    for (int first = 0; first < 4; ++first) {
        KOzaNode* source = CreateNode("Arm");
        KOzaNode* constrained = CreateNode("Hand");
        auto entity = std::make_unique<KOzaEntity>(*mManager);
        auto* constraint = Create<KOzaConstraintPosition>();
        constraint->SetConstrainedObject(constrained);
        constraint->AddConstraintSource(source, 30);
        constraint->SetEntity(entity.get());
        // The entity looks constraints up by their full name with the prefix, not by the name
        // given on creation.
        EXPECT_EQ(entity->GetConstraint("Constraint::Pull"), constraint);
        EXPECT_EQ(entity->GetConstraint(0, eConstraintPosition), constraint);

        if (first == 0) {
            mManager->DestroyKOzaNode(source, false);
            EXPECT_EQ(constraint->GetConstraintSourceCount(), 0);

            // A later node may get its place in memory, but not its weight.
            for (int i = 0; i < 5; ++i)
                EXPECT_EQ(constraint->GetSourceWeight(CreateNode("Arm")), 100);
        } else if (first == 1) {
            mManager->DestroyKOzaNode(constrained, false);
            EXPECT_EQ(constraint->GetConstrainedObject(), nullptr);
        } else if (first == 2) {
            entity.reset();
            EXPECT_EQ(constraint->GetEntity(), nullptr);
        } else {
            EXPECT_TRUE(mManager->DestroyKOzaConstraint(constraint));
            EXPECT_EQ(entity->GetConstraintCount(), 0);
            // The constraint is gone in this round, so the steps below, which use it, are left
            // out.
            continue;
        }
        // Leaving an entity must also work in the round where the entity is gone already.
        constraint->SetEntity(nullptr);
        EXPECT_EQ(entity ? entity->GetConstraintCount() : 0, 0);
        EXPECT_TRUE(mManager->DestroyKOzaConstraint(constraint));
    }
}

// Destroys the constraint one step later in each round, first while a source is added and then
// while properties are named. Each series ends with a round that is not interrupted, which must
// come after step 3.
TEST_F(KOzaConstraintTest, MayEndAtEveryStepOfAChange) {
    for (const bool isAdding : {true, false}) {
        for (int step = 0, isOver = false; !isOver; ++step) {
            KOzaNode* source = CreateNode("Arm");
            auto* parent = Create<KOzaConstraintParent>();
            parent->AddConstraintSource(source, 30);
            // The new name gives the naming something to change, so the constraint enters the
            // tested call with a working name and a different file name.
            source->SetName("Model::Leg");
            parent->NameSourceProperties(true);

            Interruption end(*parent, step, [&] { mManager->DestroyKOzaConstraint(parent); });
            if (isAdding)
                parent->AddConstraintSource(source, 40);
            else
                parent->NameSourceProperties(true);
            isOver = !end.HasHappened();
            // An interrupted round leaves no constraint and the last one leaves its own. In the
            // second series the survivor of the first is still there, so the counts are 1 and
            // finally 2 instead of 0 and 1.
            EXPECT_EQ(mManager->GetKOzaConstraintCount(), isOver + !isAdding);
            EXPECT_TRUE(!isOver || step > 3);
        }
    }
}

TEST_F(KOzaConstraintTest, ARemovedSourceLeavesItsWeight) {
    KOzaNode* nodes[] = {CreateNode("A"), CreateNode("B")};
    auto* position = Create<KOzaConstraintPosition>();
    position->AddConstraintSource(nodes[0], 30);
    position->AddConstraintSource(nodes[1], 70);
    EXPECT_FALSE(position->RemoveConstraintSource(nullptr));
    // Two sources are at 0 and 1, so 2 is the first index past the end.
    EXPECT_FALSE(position->RemoveConstraintSource(2));
    EXPECT_FALSE(position->RemoveConstraintSource(-1));
    EXPECT_TRUE(position->RemoveConstraintSource(0));
    // Removing a node that has just left still returns true; among these calls, null and an index
    // outside the list return false.
    EXPECT_TRUE(position->RemoveConstraintSource(nodes[0]));
    EXPECT_EQ(position->GetConstraintSourceCount(), 1);
    // The weight outlives the removal, so asking for the removed node still gives 30.
    EXPECT_EQ(position->GetSourceWeight(nodes[0]), 30);
    EXPECT_EQ(position->GetSourceWeight(nodes[1]), 70);

    // In a file it does not become that of a later source with the same name, wherever it came from.
    position->GetPropertyHandler()->CreatePropertyFromType("C.Weight", kPropertyDouble)->SetDouble(5);
    position->AddConstraintSource(CreateNode("A"), 31);
    position->AddConstraintSource(CreateNode("C"), 51);
    const auto getValue = [&](const char* name) {
        return position->GetPropertyHandler()->FindPropertyByName(name)->AsDouble();
    };
    position->NameSourceProperties(true);
    // In the file the plain names go to the sources that are in the list. The weight of the
    // removed "A", 30, and the handmade 5 have to make way until the names are switched back.
    EXPECT_EQ(getValue("A.Weight"), 31);
    EXPECT_EQ(getValue("C.Weight"), 51);
    position->NameSourceProperties(false);
    EXPECT_EQ(getValue("A.Weight"), 30);
    EXPECT_EQ(getValue("C.Weight"), 5);
}

TEST_F(KOzaConstraintTest, ManySourcesOfOneNameAreToldApart) {
    auto* parent = Create<KOzaConstraintParent>();
    std::vector<KOzaNode*> nodes;
    const auto addSources = [&](int count) {
        for (; count > 0; --count) {
            // The names alternate between "arm" and "Arm", which count as equal. Each weight is
            // the number of nodes so far, so the node at index i has i + 1 and a mix-up is easy to
            // spot.
            nodes.push_back(CreateNode(count % 2 ? "Arm" : "arm"));
            parent->AddConstraintSource(nodes.back(), nodes.size());
        }
    };
    addSources(100);

    // A channel that goes moves all others.
    parent->RemoveProperty(parent->FindPropertyByName("Arm.Weight 4"));
    addSources(20);
    parent->NameSourceProperties(true);
    int missing = 0;
    for (int i = 0; i < 120; ++i) {
        const KFCurve* curve =
            parent->GetSourceCurve(nodes[i], KOzaConstraint::eSourceWeight, parent->GetDefaultTakeNode());
        missing += !curve;
        // A source without its weight property falls back to 100; the others must have the same
        // value in property and curve.
        EXPECT_EQ(parent->GetSourceWeight(nodes[i]), curve ? i + 1 : 100);
        EXPECT_EQ(curve ? curve->GetValue() : i + 1, i + 1);
    }
    // The checks in the loop accept a missing curve, so this makes sure that exactly the one
    // removed is missing.
    EXPECT_EQ(missing, 1);
}

} // namespace
} // namespace ozaplugins_200602
