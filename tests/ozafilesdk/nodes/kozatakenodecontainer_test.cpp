/*
 * Checks how takes, channels and curves work together with the properties of an object. The first
 * take is bound to the properties: a change on one side shows on the other, while later takes
 * start as copies and keep their own values. Much here is about channels that must not be shared,
 * such as those of the node, of its attribute and of properties whose names differ only in case.
 * Other tests cover curves that are made late, scarce memory, and listeners that destroy a node
 * during a change.
 */
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include "ozafilesdk/attributes/kozalight.h"
#include "scenefixture.h"
#include "tests/kbaselib/limitedmemory.h"

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

// Helpers for animated properties. Most tests below compare a property with its curve in the first
// take, since that is the pair that must stay equal.
class KOzaTakeNodeContainerTest : public SceneTest {
protected:
    KOzaUserProperty* AddAnimated(KOzaNode* node, const char* name) {
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty(name, "Real", "");
        // Set before the property is added, so that the node already meets an animatable one.
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node->AddProperty(property);
        return property;
    }

    /// Whether each property that the object animates equals its curves, and follows when these change.
    static void ExpectBound(KOzaTakeNodeContainer& object) {
        KArrayTemplate<KProperty*> properties;
        object.FillPropertyList(&properties);
        for (KProperty* property : properties) {
            const KFCurveNode* channel = object.FindPropertyChannel(*property, *object.GetDefaultTakeNode());
            // A property without a channel isn't animated and has nothing to compare.
            if (!channel)
                continue;
            // A property with several components has one child channel for each, of which the
            // first stands for the rest. A single number has its curve on the channel itself.
            KFCurve* curve = channel->GetCount() ? channel->Get(0)->FCurveGet() : channel->FCurveGet();
            double values[4] = {};
            property->AsDoubleBuffer(values);
            // Curves hold floats and properties doubles, so the value is narrowed before the
            // comparison.
            EXPECT_EQ(static_cast<float>(values[0]), curve->GetValue()) << property->GetPropertyName();
            // Half a unit more makes a stale property visible. No call stands between this and the
            // next reading, so the property has to follow by itself.
            curve->SetValue(curve->GetValue() + 0.5f);
            property->AsDoubleBuffer(values);
            EXPECT_EQ(static_cast<float>(values[0]), curve->GetValue()) << property->GetPropertyName();
        }
    }
};

TEST_F(KOzaTakeNodeContainerTest, AChannelWithoutMemoryIsLeftOut) {
    KOzaNode* node = CreateNode("Ball");
    node->CreateTakeNode("Walk");
    KProperty* property = AddAnimated(node, "Bend")->GetKProperty();
    int madeCount = 0;
    // 75 budgets and two takes make 150 attempts, from no memory at all up to plenty.
    for (std::size_t bytes = 0; bytes < 3000; bytes += 40) {
        for (int take = 0; take < 2; ++take) {
            KOzaTakeNode* takeNode = node->GetTakeNode(take);
            KFCurveNode* root = takeNode->GetKFCurveNode();
            // Removes what the last round made, so the count below shows only what this attempt
            // achieved.
            root->Delete(root->Find("Bend"));
            const LimitedMemory memory;
            LimitedMemory::BytesLeft = bytes;
            node->CreateChannelsForProperty(property, takeNode);
            // Lifts the limit before the search, which then judges the attempt and not the
            // shortage.
            LimitedMemory::BytesLeft = SIZE_MAX / 2;
            madeCount += root->Find("Bend") >= 0;
        }
    }
    // Bounds on both sides prove that the budgets cover failure as well as success. If either kind
    // were missing, the test would show little.
    EXPECT_GT(madeCount, 50);
    EXPECT_LT(madeCount, 150);
}

TEST_F(KOzaTakeNodeContainerTest, LaterTakesBeginAsCopiesOfTheDefaultTake) {
    Swatch swatch(*mManager, "Material::Skin");
    swatch.GetDefaultTakeNode()
        ->GetKFCurve(nullptr, nullptr, "Gloss")
        ->KeyAdd(KTime(1 * KTime::kTicksPerSecond));
    // The new take copies the default take as it is now, with one key. The key added to the
    // default take afterwards must not appear in it.
    ASSERT_NE(swatch.CreateTakeNode("Run"), nullptr);
    swatch.GetDefaultTakeNode()
        ->GetKFCurve(nullptr, nullptr, "Gloss")
        ->KeyAdd(KTime(2 * KTime::kTicksPerSecond));
    EXPECT_EQ(swatch.GetTakeNode(1)->GetKFCurve(nullptr, nullptr, "Gloss")->KeyGetCount(), 1);
    // The name is found without regard to case.
    EXPECT_TRUE(swatch.IsChannelAnimated(nullptr, nullptr, "gloss"));
    // A curve without keys doesn't count as animated.
    EXPECT_FALSE(swatch.IsChannelAnimated(nullptr, "Tint", "X"));

    EXPECT_EQ(swatch.CreateTakeNode("Run"), nullptr);
    EXPECT_STREQ(swatch.mError.GetLastErrorString(), "Take node already exists");
    EXPECT_FALSE(swatch.RemoveTakeNode("Default"));
    EXPECT_STREQ(swatch.mError.GetLastErrorString(), "Cannot remove default take node");
    EXPECT_FALSE(swatch.RemoveTakeNode(-1));
}

TEST_F(KOzaTakeNodeContainerTest, TheCurrentTakeStaysWhenAnEarlierOneGoes) {
    Swatch swatch(*mManager, "Material::Skin");
    for (const char* name : {"A", "B", "C"})
        swatch.CreateTakeNode(name);
    // The takes are now Default, A, B and C at 0 to 3, with C current. When A goes, C moves from 3
    // to 2 and must remain current, so the index has to move along.
    EXPECT_TRUE(swatch.SetCurrentTakeNode("C"));
    EXPECT_TRUE(swatch.RemoveTakeNode("A"));
    EXPECT_STREQ(swatch.GetCurrentTakeNodeName(), "C");
    // Index 2 is C by now. When the current take itself goes, the one before it takes over.
    EXPECT_TRUE(swatch.RemoveTakeNode(2));
    EXPECT_STREQ(swatch.GetCurrentTakeNodeName(), "B");
    // A bad index is reported and makes the default take current.
    EXPECT_FALSE(swatch.SetCurrentTakeNode(9));
    EXPECT_STREQ(swatch.GetCurrentTakeNodeName(), "Default");
}

TEST_F(KOzaTakeNodeContainerTest, FindsTheFirstTakeOfANameAmongFewAndMany) {
    for (const int count : {3, 30}) {
        SCOPED_TRACE(count);
        Swatch swatch(*mManager, "Material::Skin");
        // The default take has index 0, so the take named "3" is at index 3. The answers must be
        // the same for a short and a long list.
        for (int i = 1; i <= count; ++i)
            swatch.CreateTakeNode(std::to_string(i).c_str());
        KOzaTakeNode* const first = swatch.GetTakeNode(1);
        KOzaTakeNode* const third = swatch.GetTakeNode(3);
        EXPECT_EQ(swatch.FindTakeNode("3"), third);

        // Two takes are now called "3", and the one with the lower index must win. The old name
        // has to be forgotten at once.
        first->SetName("3");
        EXPECT_EQ(swatch.FindTakeNode("1"), nullptr);
        EXPECT_EQ(swatch.FindTakeNode("3"), first);
        // Removal by name takes the first match too. The third take then moves from index 3 to 2
        // and is the only one of that name.
        EXPECT_TRUE(swatch.RemoveTakeNode("3"));
        EXPECT_EQ(swatch.FindTakeNode("3"), third);
        EXPECT_TRUE(swatch.SetCurrentTakeNode("3"));
        EXPECT_EQ(swatch.GetCurrentTakeNodeIndex(), 2);
        EXPECT_TRUE(swatch.RemoveTakeNode("3"));
        EXPECT_EQ(swatch.FindTakeNode("3"), nullptr);
    }
}

TEST_F(KOzaTakeNodeContainerTest, PropertiesAndTheCurvesOfTheDefaultTakeStayEqual) {
    Swatch source(*mManager, "Material::Skin");
    ExpectBound(source);
    source.FindPropertyByName("Tint")->SetDefaultValue(0.1, 0.2, 0.3);
    // Set through the property and read from the curve of the third component, without any call in
    // between to update the take.
    EXPECT_EQ(source.GetDefaultTakeNode()->GetKFCurve(nullptr, "Tint", "Z")->GetValue(), 0.3f);

    // Curves that were replaced by a copy are bound anew.
    Swatch copy(*mManager, "Material::Other");
    copy = source;
    double x = 0, y = 0, z = 0;
    // The value came over with the assignment. ExpectBound then shows that the copy follows its
    // own new curves.
    copy.FindPropertyByName("Tint")->GetDefaultValue(x, y, z);
    EXPECT_EQ(static_cast<float>(y), 0.2f);
    ExpectBound(copy);

    // What a float can't tell apart keeps its digits.
    source.GetPropertyHandler()->FindPropertyByName("Gloss")->SetDouble(6.4);
    // The curve can only hold 6.4 as a float, about 6.4000001. Writing that back during the
    // binding would spoil the property, hence the exact comparison below.
    source.UpdateDefaultTakeFromProperties();
    source.BindDefaultTake();
    EXPECT_EQ(source.GetPropertyHandler()->FindPropertyByName("Gloss")->AsDouble(), 6.4);
}

TEST_F(KOzaTakeNodeContainerTest, PropertiesNeverTakeOverChannelsOfTheNode) {
    // Names meant to clash with channels that the node has of its own, some of them in another
    // case.
    for (const char* name : {"X", "t", "S", "Transform", "visibility", "Lcl"}) {
        KOzaNode* node = CreateNode("Node");
        node->CreateTakeNode("Run");
        node->SetDefaultT({1, 2, 3, 0});
        // The pointers are remembered before the property comes. Equal pointers at the end mean
        // that the curves were neither replaced nor deleted and made again.
        KFCurve* const curves[] = {node->GetTakeNode(0)->GetTranslationX(), node->GetTakeNode(1)->GetScaleX(),
                                   node->GetTakeNode(1)->GetVisibility()};
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty(name, "Real", "");
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node->AddProperty(property);
        // An odd value that would show up in a curve the property had wrongly taken over.
        property->SetDefaultValue(77.0);
        node->UpdateDefaultTakeFromProperties();
        // Removal also takes away the channel of a property, so a shared one would be lost here.
        node->RemoveProperty(property);

        EXPECT_EQ(node->GetTakeNode(0)->GetTranslationX(), curves[0]) << name;
        EXPECT_EQ(node->GetTakeNode(1)->GetScaleX(), curves[1]) << name;
        EXPECT_EQ(node->GetTakeNode(1)->GetVisibility(), curves[2]) << name;
        // The value comes from SetDefaultT above; the other two are 1 on a new node.
        EXPECT_EQ(curves[0]->GetValue(), 1.0f) << name;
        EXPECT_EQ(curves[1]->GetValue(), 1.0f) << name;
        EXPECT_EQ(curves[2]->GetValue(), 1.0f) << name;
    }
}

/// The values of a node's properties and curves, and which of the properties follow the default take.
std::vector<double> ListValues(KOzaNode& node) {
    std::vector<double> list;
    const auto addProperties = [&] {
        for (int i = 0; i < node.GetPropertyHandler()->GetPropertyCount(); ++i) {
            KProperty* property = node.GetPropertyHandler()->GetProperty(i);
            double values[4] = {};
            // Properties that aren't animated are left out. Three numbers are listed for each of
            // the others, with zeros where it has fewer components.
            if (property->IsAnimated() && property->AsDoubleBuffer(values))
                list.insert(list.end(), values, values + 3);
        }
    };
    addProperties();
    for (int i = node.GetTakeNodeCount() - 1; i >= 0; --i) {
        KOzaTakeNode& take = *node.GetTakeNode(i);
        for (KFCurve* curve : {take.GetTranslationX(), take.GetTranslationZ(), take.GetEulerRotationY(),
                               take.GetScaleX(), take.GetVisibility()}) {
            list.push_back(curve->GetValue());
            // Read first, then overwritten with a number that tells the take: 100 for the default
            // take, 101 for the next.
            curve->SetValue(100.0f + i);
        }
    }
    // The second pass shows the binding. A property bound to one of these curves of the default
    // take now reads 100, while an unbound one still has its old value.
    addProperties();
    return list;
}

TEST_F(KOzaTakeNodeContainerTest, CurvesAreTheSameWheneverSomebodyAsksForThem) {
    KOzaNode& other = *CreateNode("Other");
    // Values that differ from those of a new node, so the row that assigns this node has a visible
    // effect.
    other.SetDefaultS({1.1, 2, 3, 0});
    const auto find = [](KOzaNode& node, const char* name) {
        return node.GetPropertyHandler()->FindPropertyByName(name);
    };
    const struct {
        // Whether the change by itself makes the curves of the default take necessary. Where it is
        // false, they must not be built just for this change.
        bool NeedsCurves;
        std::function<void(KOzaNode& node)> Change;
    } rows[] = {
        {false,
         [](KOzaNode& node) {
             node.SetDefaultT({1.1, 2, 3, 0});
         }},
        {false, [&](KOzaNode& node) { find(node, "Visibility")->SetDouble(0.3); }},
        {false, [](KOzaNode& node) { node.UpdateDefaultTakeFromProperties(); }},
        {false, [](KOzaNode& node) { node.BindDefaultTake(); }},
        {false, [](KOzaNode& node) { node.UnregisterAllDefaultTakeCallback(); }},
        {false, [](KOzaNode& node) { node.PublishProperties(); }},
        {false, [&](KOzaNode& node) { node = other; }},
        {false, [](KOzaNode& node) { node.CreateTakeNode("Walk"); }},
        {false, [](KOzaNode& node) { node.SetCurrentTakeNode("Walk"); }},
        {false, [](KOzaNode& node) { node.GetGlobalFromCurrentTake(KTime(5)); }},
        {false,
         [&](KOzaNode& node) {
             // An earlier row of the same sequence may have renamed the property already, so it
             // need not be found. The row below has the same guard because it destroys its
             // property.
             if (KProperty* property = find(node, "Lcl Translation"))
                 property->SetPropertyName("Place", true);
         }},
        {false,
         [&](KOzaNode& node) {
             if (KProperty* property = find(node, "Lcl Scaling"))
                 node.GetPropertyHandler()->PropertyDestroy(property);
         }},
        {true, [&](KOzaNode& node) { AddAnimated(&node, "Bend")->SetDefaultValue(4.0); }},
        {true, [](KOzaNode& node) { node.GetDefaultTakeNode()->GetScaleX()->SetValue(7); }},
    };
    // Fourteen changes in sequences of three make 2744 combinations, repeats included.
    for (const auto& first : rows)
        for (const auto& second : rows)
            for (const auto& third : rows) {
                KOzaNode *early = CreateNode("Early"), *late = CreateNode("Late");
                // Asking for the root channel makes the early node build its curves now. The late
                // node builds them when a change or the listing below first needs them.
                early->GetDefaultTakeNode()->GetKFCurveNode();
                for (const auto* row : {&first, &second, &third})
                    for (KOzaNode* node : {early, late})
                        row->Change(*node);
                // Only a sequence of one and the same change can tell whether that change needs
                // the curves.
                if (&first == &second && &second == &third) {
                    EXPECT_EQ(late->GetDefaultTakeNode()->HasTree(), first.NeedsCurves) << &first - rows;
                }
                // The listing overwrites the curves, which does no harm because both nodes are
                // destroyed right after.
                ASSERT_EQ(ListValues(*early), ListValues(*late))
                    << &first - rows << " " << &second - rows << " " << &third - rows;
                for (KOzaNode* node : {early, late})
                    mManager->DestroyKOzaNode(node, false);
            }
}

/// An attribute with one animated property.
class Glow : public KOzaNodeAttribute {
public:
    // The property lives in a container of the attribute and not in that of the node, so the node
    // can only learn of it through the overrides below.
    explicit Glow(KOzaSdkManager& manager) : KOzaNodeAttribute(manager) {
        mIntensity = mProperties.CreatePropertyFromType("Intensity", kPropertyDouble, nullptr, true);
    }

    EAttributeType GetAttributeType() const override { return eLight; }
    void AddChannels(KOzaTakeNode* takeNode) override {
        // Goes through the node, so the attribute must be attached when this is called.
        GetNode()->CreateChannelsForProperty(mIntensity, takeNode);
    }
    void RemoveChannels(KOzaTakeNode* takeNode) override {
        // Undoes AddChannels for one take. The channel is looked up by name, as no pointer to it
        // is kept.
        takeNode->GetKFCurveNode()->Delete(takeNode->GetKFCurveNode()->Find("Intensity"));
    }
    void FillPropertyList(void* list) override {
        // The list comes without a type. The caller must pass an array of property pointers, as
        // ExpectBound does.
        static_cast<KArrayTemplate<KProperty*>*>(list)->Add(mIntensity);
    }

    // Made by mProperties, which keeps it.
    KProperty* mIntensity;

private:
    KObject mProperties;
};

TEST_F(KOzaTakeNodeContainerTest, AttributesBringTheirChannelsAndKeepThem) {
    KOzaNode* node = CreateNode("Node");
    node->CreateTakeNode("Run");
    Glow glow(*mManager);
    // The second take exists already, so the attribute has to bring its channel to both.
    node->SetNodeAttribute(&glow);
    KFCurve* curve = node->GetTakeNode(0)->GetLightIntensity();
    ASSERT_NE(curve, nullptr);
    ASSERT_NE(node->GetTakeNode(1)->GetLightIntensity(), nullptr);
    // Written to the curve and read from the property, which shows that attributes are bound to
    // the default take as well.
    curve->SetValue(3);
    EXPECT_EQ(glow.mIntensity->AsDouble(), 3);

    // Differs from the property of the attribute only in case. Neither its value 9 nor its removal
    // may reach the curve of the light.
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("intensity", "Real", "");
    property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    node->AddProperty(property);
    property->SetDefaultValue(9.0);
    node->RemoveProperty(property);
    EXPECT_EQ(node->GetTakeNode(0)->GetLightIntensity(), curve);
    EXPECT_EQ(curve->GetValue(), 3);

    EXPECT_EQ(CreateNode("Other")->SetNodeAttribute(&glow), nullptr);
    // An attribute sits on one node at a time. Giving it to another one takes it from this node,
    // together with its channels in the later take.
    EXPECT_EQ(node->GetNodeAttribute(), nullptr);
    EXPECT_EQ(node->GetTakeNode(1)->GetLightIntensity(), nullptr);
    // The attribute is a local variable and ends with this test, so the node must let go of it
    // first.
    glow.GetNode()->SetNodeAttribute(nullptr);
}

TEST_F(KOzaTakeNodeContainerTest, AnimatableUserPropertiesHaveAChannelInEveryTake) {
    KOzaNode* node = CreateNode("Node");
    node->CreateTakeNode("Run");
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Wind", "Vector", "");
    property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    node->AddProperty(property);
    node->SetCurrentTakeNode("Run");
    // The value arrives in both takes, although the other one is current.
    property->SetDefaultValue(1.0, 2.0, 3.0);
    for (int take = 0; take < 2; ++take) {
        EXPECT_EQ(node->GetTakeNode(take)->GetPropertyAnimation(property, 2)->GetValue(), 3.0f);
        // A vector has the components 0 to 2, so 3 has no curve.
        EXPECT_EQ(node->GetTakeNode(take)->GetPropertyAnimation(property, 3), nullptr);
    }
    node->RemoveProperty(property);
    // Removing the property clears its channel from the later take too.
    EXPECT_EQ(node->GetTakeNode(1)->GetKFCurve(nullptr, "Wind", "X"), nullptr);
}

TEST_F(KOzaTakeNodeContainerTest, OnlyTheFirstTakeIsBoundWhateverOthersAreCalled) {
    KOzaNode* node = CreateNode("Node");
    // Differs from the name of the first take only in case. Being first is what binds a take, so
    // this one must stay free.
    KOzaTakeNode* namesake = node->CreateTakeNode("DEFAULT");
    KOzaUserProperty* wind = AddAnimated(node, "Wind");
    wind->SetDefaultValue(5);
    KOzaLight* light = mManager->CreateKOzaLight();
    node->SetNodeAttribute(light);

    // Written to the wrong take on purpose: the property must stay at 5 and the intensity of the
    // light at 100.
    namesake->GetPropertyAnimation(wind, 0)->SetValue(9);
    namesake->GetLightIntensity()->SetValue(9);
    int force = 0;
    wind->GetDefaultValue(force);
    EXPECT_EQ(force, 5);
    EXPECT_EQ(light->GetPropertyHandler()->FindPropertyByName("Intensity")->AsDouble(), 100);
    ExpectBound(*node);
}

TEST_F(KOzaTakeNodeContainerTest, CopiesAnimateWhatTheyHaveThemselves) {
    const auto add = [this](KOzaNode* node, const char* name) {
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty(name, "Real", "");
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node->AddProperty(property);
        return property;
    };
    KOzaNode* source = CreateNode("Source");
    KOzaNode* copy = CreateNode("Copy");
    add(source, "Wind");
    // Only the copy has this one. The takes that replace its own in the assignment come from a
    // node without it.
    KOzaUserProperty* rain = add(copy, "Rain");
    source->CreateTakeNode("Run");
    *copy = *source;

    // The property of the copy alone, and one that comes after its curve.
    for (KOzaUserProperty* property : {rain, add(copy, "Wind")}) {
        // For "Rain" the copied take lacked a channel that had to be added. For "Wind" the channel
        // came with the take before the copy had the property, and is now its own.
        ASSERT_NE(copy->GetTakeNode(1)->GetPropertyAnimation(property, 0), nullptr);
        // Set on the curve only, so the 5 read below proves that the property is bound to the
        // channel it was given.
        copy->GetTakeNode(0)->GetPropertyAnimation(property, 0)->SetValue(5);
        double value = 0;
        property->GetDefaultValue(value);
        EXPECT_EQ(value, 5) << property->GetName().ToChars();
    }
}

TEST_F(KOzaTakeNodeContainerTest, PropertiesHaveTheirChannelsForThemselves) {
    // Channels are found without regard to case.
    KOzaNode* node = CreateNode("Node");
    KOzaUserProperty* first = AddAnimated(node, "Bend");
    first->SetDefaultValue(1);
    // Would find the channel of "Bend" if it were simply looked up, and the 2 set next would then
    // overwrite the 1.
    KOzaUserProperty* second = AddAnimated(node, "bend");
    second->SetDefaultValue(2);
    KFCurve* curve = node->GetDefaultTakeNode()->GetPropertyAnimation(first, 0);
    EXPECT_EQ(curve->GetValue(), 1);
    // The second property must not take the channel with it, as that belongs to the first.
    node->RemoveProperty(second);
    EXPECT_EQ(node->GetDefaultTakeNode()->GetPropertyAnimation(first, 0), curve);

    // The takes of a copy may have the channel before the copy has the property.
    KOzaNode* other = CreateNode("Other");
    *other = *node;
    AddAnimated(other, "Bend")->SetDefaultValue(3);
    ExpectBound(*other);

    // No longer animatable when it is removed, yet its channel has to go as well.
    first->ModifyFlag(KOzaUserProperty::eAnimatable, false);
    node->RemoveProperty(first);
    EXPECT_EQ(node->GetDefaultTakeNode()->FindChannel("Bend"), nullptr);

    // One that moves to another object leaves no curve behind that knows it.
    KOzaUserProperty* moved = AddAnimated(node, "Twist");
    // Adding it to another node takes it away from this one, channel included.
    other->AddProperty(moved);
    EXPECT_EQ(node->GetDefaultTakeNode()->FindChannel("Twist"), nullptr);
    // With the former owner gone, moving the curves of the other node must still work and reach
    // the moved property.
    mManager->DestroyKOzaNode(node, true);
    ExpectBound(*other);
}

/// Destroys a node as soon as one of its properties changes.
class NodeEnd : public KPlug {
public:
    explicit NodeEnd(KOzaNode* node) : mNode(node) {
        // The notification takes a handler of KPlug itself, hence the base class and the cast.
        node->GetPropertyHandler()->RegisterExternalPlugNotify(
            this, static_cast<KPlug::PlugDataHandler>(&NodeEnd::Hear), nullptr, nullptr);
    }
    bool Hear(KPlugCallstack*, kPlugAction action, KPlug*, const void*, const void*, int) {
        // Acts only once the new value is in place. The pointer is cleared before the destruction,
        // so a notification that comes while the node goes finds null and doesn't destroy it
        // twice.
        if (KOzaNode* node = action == kPlugValueAfter ? std::exchange(mNode, nullptr) : nullptr)
            node->GetSdkManager().DestroyKOzaNode(node, true);
        return true;
    }

    // Null once the listener has struck, which the test uses as its proof.
    KOzaNode* mNode;
};

TEST_F(KOzaTakeNodeContainerTest, ListenersMayDestroyWhatChanges) {
    // Each of these changes a property in another way, and the node is gone before the call
    // returns. What runs after the notification must not touch it any more.
    void (*const changes[])(KOzaNode&) = {
        [](KOzaNode& node) { node.FindPropertyByName("Lcl Scaling")->SetDefaultValue(1.0, 2.0, 3.0); },
        [](KOzaNode& node) { node.GetDefaultTakeNode()->GetScaleX()->SetValue(2); },
        [](KOzaNode& node) {
            node.SetDefaultT({1, 2, 3, 0});
        },
        [](KOzaNode& node) { node.SetDefaultVisibility(0); },
        [](KOzaNode& node) { node.SetVisibility(false); },
        [](KOzaNode& node) { node = *node.GetParent(); },
        [](KOzaNode& node) { node.GetParent()->ResetPivotSetAndConvertAnimation(); },
    };
    for (const auto& change : changes) {
        KOzaNode* parent = CreateNode("Parent");
        // Differs from the node, so that assigning the parent to it really changes a value.
        parent->SetDefaultT({4, 5, 6, 0});
        KOzaNode* node = CreateNode("Node", parent);
        // Together with the offset this gives the conversion of the pivots something to change on
        // the node.
        node->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
        node->SetRotationOffset(KOzaNode::eSourceSet, {1, 2, 3, 0});
        // Registered last, or the preparations above could set it off.
        NodeEnd end(node);
        change(*node);
        EXPECT_EQ(end.mNode, nullptr);
        // The parent has dropped the child, even where the parent itself led the change.
        EXPECT_EQ(parent->GetChildCount(), 0);
    }
}

TEST_F(KOzaTakeNodeContainerTest, CopiedTakesHaveLayersAndTimeWarps) {
    KOzaTakeNode take("Run");
    KFCurveNode* channel = take.GetKFCurveNode()->FindOrCreate("Bend");
    channel->SetMultiLayer(true);
    channel->CreateLayerAt(2);
    channel->LayerGet(2)->FCurveGet()->SetValue(5);
    // One time warp is used twice, by the channel and by its layer, so the copy can be checked for
    // sharing as well as for values.
    KFCurveNode* timeWarp = new KFCurveNode("Warp", "Warp", nullptr, 0, 0);
    timeWarp->CreateFCurve();
    timeWarp->FCurveGet()->SetValue(3);
    channel->TimeWarpSet(timeWarp);
    channel->LayerGet(2)->TimeWarpSet(timeWarp);

    const KOzaTakeNode copy(take);
    // Changed after the copy was made. The copy still reads 3, so it has a time warp of its own.
    timeWarp->FCurveGet()->SetValue(4);
    const KFCurveNode* copied = copy.GetKFCurveNode()->Get(0);
    // LayerGet needs a channel that isn't const, hence the casts.
    ASSERT_NE(const_cast<KFCurveNode*>(copied)->LayerGet(2), nullptr);
    EXPECT_EQ(const_cast<KFCurveNode*>(copied)->LayerGet(2)->FCurveGet()->GetValue(), 5);
    ASSERT_NE(copied->TimeWarpGet(), nullptr);
    EXPECT_EQ(copied->TimeWarpGet()->FCurveGet()->GetValue(), 3);
    // The channel and the layer shared one time warp before and must share one in the copy, not
    // have one each.
    EXPECT_EQ(const_cast<KFCurveNode*>(copied)->LayerGet(2)->TimeWarpGet(), copied->TimeWarpGet());
}

TEST_F(KOzaTakeNodeContainerTest, TurnsTheTranslationAtEveryKey) {
    KOzaTakeNode* take = CreateNode("Node")->GetDefaultTakeNode();
    const KTime one = KTime(1 * KTime::kTicksPerSecond), two = KTime(2 * KTime::kTicksPerSecond);
    // X has its only key at one second and Y at two, so each keeps its single value at the time of
    // the other: the translation is 3, 5, 7 at both.
    take->GetTranslationX()->KeySetValue(take->GetTranslationX()->KeyAdd(one), 3);
    take->GetTranslationY()->KeySetValue(take->GetTranslationY()->KeyAdd(two), 5);
    take->GetTranslationZ()->SetValue(7);
    ASSERT_TRUE(take->AddRotationToTranslation({0, 0, 90, 0}));
    // Z had no key and now has one at each time found on the other curves.
    EXPECT_EQ(take->GetTranslationZ()->KeyGetCount(), 2);
    // A quarter turn around Z makes X the negative of the old Y and Y the old X: 3, 5 becomes -5,
    // 3, and Z stays 7.
    EXPECT_FLOAT_EQ(take->GetTranslationX()->Evaluate(one), -5);
    EXPECT_FLOAT_EQ(take->GetTranslationY()->Evaluate(two), 3);
    EXPECT_FLOAT_EQ(take->GetTranslationZ()->GetValue(), 7);

    // A take outside of any node has no translation curves, which is reported as an error.
    KOzaTakeNode empty("Run");
    EXPECT_FALSE(empty.AddRotationToTranslation({0, 0, 90, 0}));
    EXPECT_STREQ(empty.GetLastErrorString(), "Curve not found");
}

} // namespace
} // namespace ozaplugins_200602
