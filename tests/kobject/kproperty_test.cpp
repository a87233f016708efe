/*
 * Tests the property system of KObject: declaring, naming, converting, referencing, announcing and
 * destroying properties. Lens gets its properties from a table of rows passed to
 * DeclareProperties() in its constructor, and the tests then reach the same values through its
 * members, through lookup by name and through its accessors. Listener and Witness override the
 * notification methods and record what arrives, Witness also being able to refuse a notice or
 * destroy the sender in the middle of one. Other tests create properties at run time on plain
 * KObjects, and the long naming test compares the property list with a simple vector of strings.
 */
#include "kobject/kpropertytable.h"

#include "kbaselib/kstringlist.h"
#include "tests/kobject/libraryfixture.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

// The numeric values matter: tests set Gate with the integer 1 and ask for the text of value 1,
// expecting eGateFill and "Fill".
enum EGate : int { eGateNone, eGateFill };

/// An object as the scene classes declare them.
class Lens : public KObject {
    K_DECLARE_CLASS(Lens, KObject)
public:
    // Defined below the table, since it needs kLensProperties, which in turn names the members of
    // this class.
    Lens();
    K_DECLARE_PROPERTY(bool, Crop)
    K_DECLARE_PROPERTY(EGate, Gate)
    const char* GateAsString(EGate value) { return value == eGateFill ? "Fill" : nullptr; }

    // Width has no storage of its own that counts: setting 3.0 stores 1.5 in mHalfWidth and
    // reading doubles it again. A value that bypassed the accessors would show up as a wrong
    // number.
    KPropertyTemplate<double> Width;
    void WidthSet(double value) { mHalfWidth = value / 2; }
    double WidthGet() { return mHalfWidth * 2; }
    // Has a getter but no setter, so its row must be a read-only one.
    KPropertyTemplate<double> Length;
    double LengthGet() { return 35.0; }

    K_DECLARE_PROPERTY(KgeRGBVector, Tint)
    K_DECLARE_PROPERTY(KString, Maker)
    KPropertyObjectList Targets;
    // Filled through OfDestinations(): an added object gets this list as its source, the reverse
    // of a list that collects sources.
    KPropertyObjectList Users;
    // Filled through OfOwner(): an added object becomes a source of the Lens itself, not just of
    // the list.
    KPropertyObjectList Inputs;

private:
    // Half of 2, which agrees with the initial Width in kLensProperties.
    double mHalfWidth = 1.0;
};

K_DEFINE_CLASS(Lens, KObject)

const KPropertyRow kLensProperties[] = {
    K_PROPERTY(Lens, Crop),
    K_ANIMATED_PROPERTY("Roll", "Roll").Initially(0.25),
    K_PROPERTY(Lens, Width).Animatable().Initially(2),
    K_ENUM_PROPERTY(Lens, Gate).Initially(eGateFill),
    K_READ_ONLY_PROPERTY(Lens, Length),
    K_OBJECT_LIST_PROPERTY(Lens, Targets, 15).OfClass(Lens::ClassId),
    K_OBJECT_LIST_PROPERTY(Lens, Users, -1).Named("Used By").OfDestinations(),
    K_OBJECT_LIST_PROPERTY(Lens, Inputs, 1).OfOwner(),
    K_PROPERTY(Lens, Tint).Initially(0.1, 0.2, 0.3),
    K_PROPERTY(Lens, Maker).Initially("unknown"),
};

// Runs in the body because the rows register members and write initial values through accessors
// such as WidthSet(), so the members and mHalfWidth must already be constructed. The order of the
// rows becomes the order of the property list.
Lens::Lens() { DeclareProperties(*this, kLensProperties); }

/// Counts what it hears of its properties.
class Listener : public KObject {
    K_DECLARE_CLASS(Listener, KObject)
public:
    explicit Listener(std::map<kObjectListEvent, int>& heard);
    bool PropertyNotify(kObjectListEvent event, KProperty* property, bool dynamic, const char*) override {
        // Adds 1 for a property declared as a member and 0 for a dynamic one.
        mHeard[event] += !dynamic;
        // The property is last in the list exactly while it is a member of it: after
        // kListPropertyAdded and still at kListPropertyRemoveBefore. With two properties this also
        // fixes the order of removal, last one first.
        EXPECT_EQ(GetPropertyCount() > 0 && GetProperty(GetPropertyCount() - 1) == property,
                  event == kListPropertyAdded || event == kListPropertyRemoveBefore);
        return true;
    }
    K_DECLARE_PROPERTY(bool, First)
    K_DECLARE_PROPERTY(int, Second)

private:
    // A reference to the map of the test, because the removal events arrive while the Listener is
    // being destructed and are read after it is gone. The map must outlive the object.
    std::map<kObjectListEvent, int>& mHeard;
};

K_DEFINE_CLASS(Listener, KObject)

const KPropertyRow kListenerProperties[] = {K_PROPERTY(Listener, First), K_PROPERTY(Listener, Second)};

Listener::Listener(std::map<kObjectListEvent, int>& heard) : mHeard(heard) {
    DeclareProperties(*this, kListenerProperties);
}

using PropertyTest = LibraryTest;

// Two declared properties give each of the four events a count of 2.
TEST_F(PropertyTest, AnObjectHearsOfEachMemberThatComesAndGoes) {
    std::map<kObjectListEvent, int> heard;
    const int liveBefore = KPlug::GetLivePlugCount();
    {
        // The inner scope ends the Listener before the checks, so that its removal events are
        // counted and its plugs are no longer alive.
        Listener listener(heard);
        EXPECT_EQ(listener.First.GetOwnerObject(), &listener);
    }
    EXPECT_EQ(KPlug::GetLivePlugCount(), liveBefore);
    EXPECT_EQ(heard, (std::map<kObjectListEvent, int>{{kListPropertyAddBefore, 2},
                                                      {kListPropertyAdded, 2},
                                                      {kListPropertyRemoveBefore, 2},
                                                      {kListPropertyRemoved, 2}}));
}

// Follows one Lens from its table to its list, its values and its connections.
TEST_F(PropertyTest, OneTableDeclaresThePropertiesOfAClass) {
    Lens lens;
    std::string names;
    for (int i = 0; i < lens.GetPropertyCount(); ++i)
        names += std::string(lens.GetProperty(i)->GetPropertyName()) + ":" +
                 lens.GetProperty(i)->GetPropertyTypeName() + " ";
    // Properties appear in row order under their row names, so Users is listed as "Used By".
    EXPECT_EQ(names, "Crop:bool Roll:double Width:double Gate:enum Length:double Targets:object "
                     "Used By:object Inputs:object Tint:ColorRGB Maker:KString ");

    // The Roll row names no member, so the property is created dynamically and can be reached only
    // by looking it up.
    KProperty* roll = lens.FindPropertyByName("Roll");
    EXPECT_TRUE(roll->IsDynamic() && roll->IsAnimatable() && roll->IsAnimated());
    EXPECT_STREQ(roll->GetPropertyDataType()->GetName(), "Roll");
    EXPECT_TRUE(lens.Width.IsAnimatable() && lens.Length.IsReadOnly());

    // Values go through the accessors of the class.
    lens.Width = 3.0;
    EXPECT_EQ(lens.WidthGet(), 3.0);
    EXPECT_EQ(lens.FindPropertyByName("Width")->AsDouble(), 3.0);
    lens.FindPropertyByName("Gate")->SetInteger(1);
    EXPECT_EQ(lens.Gate.Get(), eGateFill);
    EXPECT_STREQ(lens.Gate.AsString(), "Fill");
    EXPECT_EQ(lens.Length.Get(), 35.0);

    // A plain KObject fails the OfClass(Lens::ClassId) filter of Targets, though the unfiltered
    // Users and Inputs take the same object further down.
    KObject other;
    EXPECT_FALSE(lens.Targets.Add(&other));
    // Declared after lens, as is other, so both are destroyed first, while they are still
    // connected to its lists.
    Lens target;
    EXPECT_TRUE(lens.Targets.Add(&target));
    EXPECT_EQ(lens.Targets.FindIndex(&target), 0);
    EXPECT_TRUE(lens.Users.Add(&other));
    EXPECT_TRUE(other.IsConnectedSrc(&lens.Users));
    EXPECT_TRUE(lens.Inputs.Add(&other));
    EXPECT_TRUE(lens.IsConnectedSrc(&other));
    EXPECT_EQ(lens.Inputs.GetAt(0), &other);
}

TEST_F(PropertyTest, RowsGiveTheirInitialValuesBack) {
    Lens lens;
    KProperty* roll = lens.FindPropertyByName("Roll");
    // Joins the five values into one text, so that one comparison covers a dynamic property, an
    // accessor pair, an enum, a colour and a string.
    const auto getValues = [&] {
        return roll->AsString() + " " + lens.Width.AsString() + " " + lens.Gate.AsString() + " " +
               lens.Tint.AsString() + " " + lens.Maker.AsString();
    };
    const KString initial = getValues();
    // The Tint row gives three components; the fourth reads back as 1.
    EXPECT_STREQ(initial, "0.250000 2.000000 Fill {0.100000,0.200000,0.300000,1.000000} unknown");
    EXPECT_EQ(lens.WidthGet(), 2.0);

    // Moves every compared value away from its initial one; otherwise a reset that did nothing
    // would pass.
    const auto change = [&] {
        roll->SetDouble(1.0);
        lens.Width = 5.0;
        lens.Gate = eGateNone;
        lens.Tint = KgeRGBVector{1, 1, 1, 1};
        lens.Maker = KString("me");
    };
    change();
    SetInitialValues(lens, kLensProperties);
    EXPECT_STREQ(getValues(), initial);

    // Some rows only; a member is found whatever its property is called by now.
    change();
    // Renamed before the reset, to show that the row for Width finds its member without the name
    // "Width".
    lens.Width.SetPropertyName("Height", false);
    // Row 2, counted from 0, is Width alone: it returns from 5 to 2 while Maker keeps "me".
    // Inserting a row before it in the table would shift this index.
    SetInitialValues(lens, std::span(kLensProperties).subspan(2, 1));
    EXPECT_EQ(lens.Width.Get(), 2.0);
    EXPECT_STREQ(lens.Maker.AsString(), "me");
}

// Each row sets one text on a fresh property. Numbers are read from the front, so " 12abc" gives
// 12 and "2.5e1x" gives 25; a refused text leaves the initial value in place.
TEST_F(PropertyTest, ConvertsEveryTypeToTextAndNumbers) {
    const struct {
        kPropertyType Type;
        // Null, here or in Result, skips the comparison, as for kPropertyTime, where only
        // acceptance and the number are checked.
        const char* Initial;
        const char* Text;
        // What SetString() must return. Bool accepts "TRUE" in any case shown but refuses "yes".
        bool Accepted;
        const char* Result;
        double Number;
    } cases[] = {
        {kPropertyInt, "0", " 12abc", true, "12", 12},
        {kPropertyBool, "False", "TRUE", true, "True", 1},
        {kPropertyBool, "False", "yes", false, "False", 0},
        {kPropertyDouble, "0.000000", "2.5e1x", true, "25.000000", 25},
        {kPropertyTime, nullptr, "00:00:02:00", true, nullptr, 0},
        {kPropertyString, "", "a \"b\"", true, "a \"b\"", 0},
        {kPropertyEnum, "", "1", false, "", 0},
        {kPropertyObject, "Object!", "x", false, "Object!", 0},
        {kPropertyVector3D, "{0.000000,0.000000,0.000000}", "x", false, "{0.000000,0.000000,0.000000}", 0},
        {kPropertyColorRGB, "{0.000000,0.000000,0.000000,1.000000}", "x", false,
         "{0.000000,0.000000,0.000000,1.000000}", 0},
        {kPropertyAction, "False", "true", false, "False", 0},
        {kPropertyReference, "?", "x", false, "?", 0},
    };
    for (const auto& row : cases) {
        // New objects for each row, so the name "value" is free every time and no earlier property
        // interferes.
        KObject object, copyOwner;
        KProperty* property = object.CreatePropertyFromType("value", row.Type);
        ASSERT_TRUE(property) << row.Type;
        EXPECT_EQ(property->GetPropertyType(), row.Type);
        if (row.Initial) {
            EXPECT_STREQ(property->AsString(), row.Initial) << row.Type;
        }
        EXPECT_EQ(property->SetString(row.Text), row.Accepted) << row.Type;
        if (row.Result) {
            EXPECT_STREQ(property->AsString(), row.Result) << row.Type;
        }
        EXPECT_EQ(property->AsDouble(), row.Number) << row.Type;

        // A clone has the type, and takes the value on demand.
        KProperty* clone = property->ClonePropertyTo(&copyOwner);
        ASSERT_TRUE(clone) << row.Type;
        EXPECT_EQ(clone->GetPropertyType(), row.Type);
        clone->CopyPropertyValueFrom(property);
        EXPECT_STREQ(clone->AsString(), property->AsString()) << row.Type;
    }

    // These types cannot be created this way: the call returns null and must leave nothing behind
    // in the list.
    KObject object;
    for (const kPropertyType type : {kPropertyUnknown, kPropertyFloat, kPropertyCharptr, kPropertyEvent,
                                     kPropertyStringList, kPropertyVector4D})
        EXPECT_EQ(object.CreatePropertyFromType("none", type), nullptr);
    EXPECT_EQ(object.GetPropertyCount(), 0);
}

TEST_F(PropertyTest, NumbersAreCutToTheTypeOfTheProperty) {
    KObject object;
    KProperty* integer = object.CreatePropertyFromType("i", kPropertyInt);
    KProperty* flag = object.CreatePropertyFromType("b", kPropertyBool);
    KProperty* real = object.CreatePropertyFromType("d", kPropertyDouble);
    // The fraction is dropped, not rounded: 2.9 becomes 2.
    integer->SetDouble(2.9);
    EXPECT_EQ(integer->AsInteger(), 2);
    // Out of range for an int, where a plain C++ cast would be undefined, so the value must be
    // limited to the largest int.
    integer->SetDouble(1e300);
    EXPECT_EQ(integer->AsInteger(), 2147483647);
    // 0.5 is cut to 0 first and so gives false, whereas a direct C++ conversion to bool would give
    // true.
    flag->SetDouble(0.5);
    EXPECT_EQ(flag->AsInteger(), 0);
    EXPECT_FALSE(real->SetInteger(5));

    // Doubles go in and out of a buffer, whatever the property itself stores.
    integer->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kAnimatable, true);
    double buffer[4] = {7.0, 0.0, 0.0, 0.0};
    EXPECT_TRUE(integer->SetDoubleBuffer(buffer));
    EXPECT_EQ(integer->AsInteger(), 7);
    // Cleared so that the 7.0 checked next can only have come from the property.
    buffer[0] = 0.0;
    EXPECT_TRUE(integer->AsDoubleBuffer(buffer));
    EXPECT_EQ(buffer[0], 7.0);
    KProperty* text = object.CreatePropertyFromType("s", kPropertyString, nullptr, true);
    EXPECT_FALSE(text->SetDoubleBuffer(buffer));
    EXPECT_FALSE(text->AsDoubleBuffer(buffer));
}

// The two types differ: a KgeTVector set with 7 as fourth component compares equal to one with 1,
// while the KgeRGBAVector keeps its 0.4.
TEST_F(PropertyTest, VectorsKeepTheirFourthComponent) {
    KPropertyTemplate<KgeTVector> vector;
    KPropertyTemplate<KgeRGBAVector> color;
    vector.Set({1, 2, 3, 7});
    EXPECT_EQ(vector.Get(), (KgeTVector{1, 2, 3, 1}));
    color.Set({0.1, 0.2, 0.3, 0.4});
    EXPECT_EQ(color.Get(), (KgeRGBAVector{0.1, 0.2, 0.3, 0.4}));
}

// Creation and renaming number differently. Creating a taken "Size" appends a counter from 0,
// giving "Size 0" and then "Size 1"; a validated rename counts up from the number at the end of
// the name, so a taken "Light09" becomes "Light10".
TEST_F(PropertyTest, NamesAreUniqueAndHoldNoQuotes) {
    KObject object;
    const auto create = [&](const char* name) { return object.CreatePropertyFromType(name, kPropertyInt); };
    EXPECT_STREQ(create("Size")->GetPropertyName(), "Size");
    EXPECT_STREQ(create("\"Size\"")->GetPropertyName(), "Size 0");
    KProperty* third = create("Size");
    EXPECT_STREQ(third->GetPropertyName(), "Size 1");
    create("Light09");
    // These two sit at the upper limit of int. Renaming to the first steps over the second to
    // 2147483648; renaming to the second starts a new counter, " 1".
    create("x2147483646");
    create("x2147483647");

    const struct {
        const char* Wanted;
        const char* Name;
    } cases[] = {{"  Size ", "Size 1"},
                 {"Light09", "Light10"},
                 {"   ", "1"},
                 {"Wi\"dth", "Width"},
                 {"Width", "Width"},
                 {"x2147483646", "x2147483648"},
                 {"x2147483647", "x2147483647 1"}};
    // The same property is renamed throughout, so its current name never counts as taken: "Size 1"
    // and the repeated "Width" stay as they are.
    for (const auto& row : cases) {
        third->SetPropertyName(row.Wanted, true);
        EXPECT_STREQ(third->GetPropertyName(), row.Name);
        EXPECT_EQ(object.FindPropertyByName(row.Name), third);
    }
    // The argument points into the property's own current name, so the setter must not release or
    // overwrite that text before it has copied it.
    third->SetPropertyName(third->GetPropertyName() + 1, false);
    EXPECT_STREQ(third->GetPropertyName(), "2147483647 1");
}

// From a hundred properties on, an index answers for the names.
TEST_F(PropertyTest, NamesOfLongListsFollowEveryChange) {
    KObject owner;
    // The model: entry i must equal the name of property i. It is searched linearly, so it needs
    // no index of its own to be right.
    std::vector<std::string> names;
    // A fixed seed makes the sequence, and so a failure at a given step, repeatable.
    std::minstd_rand random(5);
    // Pass the property's own position as except when renaming it, or -1 when creating, where
    // every entry counts.
    const auto isTaken = [&](const std::string& name, int except) {
        for (int i = 0; i < static_cast<int>(names.size()); ++i) {
            if (i != except && names[i] == name)
                return true;
        }
        return false;
    };
    for (int step = 0; step < 2000; ++step) {
        const int index = names.empty() ? 0 : static_cast<int>(random() % names.size());
        const std::string wanted = random() % 2 ? "Size" : "Size " + std::to_string(random() % 200);
        const int action = static_cast<int>(random() % 8);
        // Below 90 names every step creates. Above that, three actions of eight create and two
        // destroy, so the list slowly grows through the size at which the index takes over.
        if (action < 3 || names.size() < 90) {
            std::string name = wanted;
            // Mirrors the numbering on creation: a taken "Size 5" becomes "Size 5 0".
            for (int i = 0; isTaken(name, -1); ++i)
                name = wanted + " " + std::to_string(i);
            names.push_back(name);
            owner.CreatePropertyFromType(wanted.c_str(), kPropertyInt);
        } else if (action < 6) {
            // Action 5 renames without validation, which is how duplicate names get into the list.
            const bool validate = action < 5;
            // Mirrors a validated rename: "Size 5" splits into "Size " and 5, so the next try is
            // "Size 6", while a bare "Size" goes on to "Size 1".
            const std::string stem = wanted == "Size" ? "Size " : wanted.substr(0, 5);
            int number = wanted == "Size" ? 0 : std::stoi(wanted.substr(5));
            std::string name = wanted;
            while (validate && isTaken(name, index))
                name = stem + std::to_string(++number);
            names[index] = name;
            owner.GetProperty(index)->SetPropertyName(wanted.c_str(), validate);
        } else {
            names.erase(names.begin() + index);
            owner.PropertyIndexDestroy(index);
        }
        // The name may occur more than once, and the lookup must then return the property that
        // comes first in the list. The vector is never empty here, because erasing needs at least
        // 90 names.
        const std::string& searched = names[random() % names.size()];
        const auto first = std::find(names.begin(), names.end(), searched) - names.begin();
        ASSERT_EQ(owner.FindPropertyByName(searched.c_str()), owner.GetProperty(static_cast<int>(first)));
        // The whole list is compared only at every 50th step, to limit the cost.
        for (int i = 0; step % 50 == 0 && i < static_cast<int>(names.size()); ++i)
            ASSERT_EQ(names[i], owner.GetProperty(i)->GetPropertyName()) << step;
    }
}

TEST_F(PropertyTest, EnumerationTextsComeFromAListOrTheOwner) {
    Lens lens;
    KProperty* user = lens.CreatePropertyFromType("Mode", kPropertyEnum, nullptr, false, true);
    // With false the call only looks and returns null; with true it creates the list when there is
    // none.
    EXPECT_EQ(user->GetEnumStringList(false), nullptr);
    user->GetEnumStringList(true)->Add("On");
    EXPECT_STREQ(user->GetValueAsString(0), "On");
    EXPECT_EQ(user->GetValueAsString(1), nullptr);
    EXPECT_EQ(user->GetValueAsString(-1), nullptr);

    // A property with a text function has no list, and asking for one does no harm.
    EXPECT_EQ(lens.Gate.GetEnumStringList(false), nullptr);
    // Only the call matters: afterwards the text must still come from GateAsString().
    lens.Gate.GetEnumStringList(true);
    EXPECT_STREQ(lens.Gate.GetValueAsString(1), "Fill");
}

TEST_F(PropertyTest, AReferenceLivesAsLongAsWhatItRefersTo) {
    KObject user;
    // Held by pointer so that the test can end the Lens while references to its properties exist.
    auto lens = std::make_unique<Lens>();
    lens->SetObjectName("Cam");
    // With a null name the reference is called after the object and the property, "Cam.Width", so
    // the object name has to be set first.
    KProperty* toStatic = user.AddUserReferenceProperty(&lens->Width, nullptr);
    ASSERT_TRUE(toStatic);
    EXPECT_STREQ(toStatic->GetPropertyName(), "Cam.Width");
    EXPECT_EQ(toStatic->GetRefProperty(), &lens->Width);
    EXPECT_EQ(lens->Width.GetReferenceProperty(0), toStatic);
    EXPECT_EQ(user.GetUserReferencePropertyBasedOnOriginal(&lens->Width), toStatic);

    KProperty* dynamic = lens->CreatePropertyFromType("Extra", kPropertyInt);
    user.AddUserReferenceProperty(dynamic, "a");
    user.AddUserReferenceProperty(dynamic, "b");
    lens->AddUserReferenceProperty(dynamic, "own");
    EXPECT_EQ(user.GetUserPropertyCount(), 3);
    // Destroying the property takes its references along, in other objects and in its own: of
    // "Cam.Width", "a" and "b" only the first remains, and "own" disappears from the Lens.
    lens->PropertyDestroy(dynamic);
    EXPECT_EQ(user.GetUserPropertyCount(), 1);
    EXPECT_EQ(lens->FindPropertyByName("own"), nullptr);

    // A reference cut off from its original does not stay behind empty; it leaves its owner's
    // list.
    toStatic->DisconnectAllSrc();
    EXPECT_EQ(user.GetPropertyCount(), 0);
    KObject copy;
    // The clone refers to lens->Width itself rather than to the reference it was cloned from.
    copy.CloneUserProperty(user.AddUserReferenceProperty(&lens->Width, "again"));
    EXPECT_EQ(copy.GetUserReferencePropertyIndexBasedOnOriginal(&lens->Width), 0);
    lens.reset();
    EXPECT_EQ(user.GetPropertyCount() + copy.GetPropertyCount(), 0);
}

TEST_F(PropertyTest, AnObjectValueEndsWithTheObject) {
    KObject object;
    auto value = std::make_unique<KObject>();
    value->SetObjectName("value");
    KProperty* property = object.CreatePropertyFromType("o", kPropertyObject);
    KObject* pointer = value.get();
    // SetData() takes the address of the value, here of a pointer, hence the named variable.
    property->SetData(&pointer);
    EXPECT_STREQ(property->AsString(), "value");
    value.reset();
    // The property lets go of the ended object and reads as a new, empty one does.
    EXPECT_STREQ(property->AsString(), "Object!");
}

TEST_F(PropertyTest, APropertyMayGoBeforeItsObject) {
    KObject object;
    KProperty* property = object.CreatePropertyFromType("a", kPropertyInt);
    object.CreatePropertyFromType("b", kPropertyInt);
    property->Destroy();
    EXPECT_EQ(object.GetPropertyCount(), 1);
    EXPECT_EQ(object.FindPropertyByName("a"), nullptr);

    KObject other;
    property = object.FindPropertyByName("b");
    // With a second object connected to the property, destroying it must still remove it from the
    // list of the first.
    other.ConnectOwnedPlug(property);
    property->Destroy();
    EXPECT_EQ(object.GetPropertyCount(), 0);
}

TEST_F(PropertyTest, TheFirstOfANameIsFoundAfterEveryChange) {
    // Long lists have an index.
    for (const int count : {40, 140}) {
        KObject object;
        KPropertyTemplate<int> first, second;
        // Adding to the list directly does not make names unique, which gives the two equal names
        // the test needs.
        for (KPropertyTemplate<int>* property : {&first, &second}) {
            property->SetPropertyInfo("Twice", &object);
            object.PropertyAddToList(property);
        }
        for (int i = 0; i < count; ++i)
            object.CreatePropertyFromType(("p" + std::to_string(i)).c_str(), kPropertyInt);
        EXPECT_EQ(object.FindPropertyByName("Twice"), &first);
        EXPECT_EQ(object.FindPropertyByName("twice"), nullptr);
        object.PropertyRemoveFromList(&first);
        EXPECT_EQ(object.FindPropertyByName("Twice"), &second);
        object.FindPropertyByName("p39")->SetPropertyName("renamed", false);
        EXPECT_EQ(object.FindPropertyByName("p39"), nullptr);
        EXPECT_TRUE(object.FindPropertyByName("renamed"));
        // Changes the name by another way than SetPropertyName(); the lookup has to follow this
        // one too.
        second.SetPropertyInfo("Once", kPropertyInt);
        EXPECT_EQ(object.FindPropertyByName("Once"), &second);
        EXPECT_TRUE(object.CreatePropertyFromType("late", kPropertyInt) == object.FindPropertyByName("late"));
    }
}

/// Writes down what the properties of the object announce, and may end one of them.
class Witness : public KObject {
public:
    // Called here, while the object is still a Witness, so that notices sent during destruction
    // reach the overrides below; from the base destructor they would not.
    ~Witness() override { DestructOnce(); }
    bool PlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                        const void* previous, int value) override {
        return Hear(action, plug) && KObject::PlugDataNotify(callstack, action, plug, data, previous, value);
    }
    bool PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                         const void* previous, int value) override {
        // The order matters: when Hear() returns false, neither the base class nor Refused is
        // touched, as the Witness itself may be gone. A refused action is still passed to the base
        // class before false is returned.
        return Hear(action, plug) &&
               KObject::PlugStateNotify(callstack, action, plug, data, previous, value) && action != Refused;
    }
    bool Hear(kPlugAction action, KPlug* plug) {
        Trace += std::to_string(action) + " ";
        if (action != DestroyAt)
            return true;
        // Reset before Destroy(), whose own notices come back through here. Afterwards no member
        // may be used, because plug can be this very object.
        DestroyAt = -1;
        plug->Destroy();
        return false;
    }
    std::string TakeTrace() { return std::exchange(Trace, ""); }

    std::string Trace;
    // -1 matches none of the actions used here, so nothing is refused, and likewise nothing
    // destroyed through DestroyAt, until a test asks for it.
    int Refused = -1;
    int DestroyAt = -1;
};

TEST_F(PropertyTest, ChangesReachTheOwner) {
    Witness witness;
    KProperty* property = witness.CreatePropertyFromType("p", kPropertyDouble);
    // Discards the notices that creating the property caused.
    witness.TakeTrace();
    // The new property already holds 0.0, yet setting it is announced all the same.
    property->SetDouble(0.0);
    EXPECT_EQ(witness.TakeTrace(), "20 21 ");
    property->SetPropertyMinMax(0.0, 100.0);
    EXPECT_EQ(witness.TakeTrace(), "");
    // NaN is not equal to itself, so setting it twice counts as a change both times. With
    // SetReadOnly(false) that makes three notices.
    property->SetPropertyMin(std::nan(""));
    property->SetPropertyMin(std::nan(""));
    property->SetReadOnly(false);
    EXPECT_EQ(witness.TakeTrace(), "31 31 31 ");
    property->SetPropertyName("q", false);
    EXPECT_EQ(witness.TakeTrace(), "27 28 ");
    // Refusing the notice that precedes the change stops the rename: no second notice follows and
    // the name stays "q".
    witness.Refused = kPlugNameBefore;
    property->SetPropertyName("r", false);
    EXPECT_EQ(witness.TakeTrace(), "27 ");
    EXPECT_STREQ(property->GetPropertyName(), "q");
}

// The property is destroyed from within the notice its own setter sends, so the setter must not
// use it after that notice returns.
TEST_F(PropertyTest, ListenersMayDestroyWhatChanges) {
    Witness witness;
    for (const kPlugAction action :
         {kPlugValueBefore, kPlugValueAfter, kPlugNameBefore, kPlugNameAfter, kPlugAttributesChanged}) {
        KProperty* property = witness.CreatePropertyFromType("p", kPropertyInt);
        witness.DestroyAt = action;
        if (action == kPlugValueBefore || action == kPlugValueAfter)
            property->SetInteger(1);
        else if (action == kPlugAttributesChanged)
            property->SetReadOnly(true);
        else
            property->SetPropertyName("q", true);
        // An empty list also means that the name "p" is free for the next round.
        EXPECT_EQ(witness.GetPropertyCount(), 0) << action;
    }

    // Allocated with new and owned by nobody, because it destroys itself during HardSelect(); the
    // handle is the only way left to ask about it.
    auto* selected = new Witness;
    const HdlKObject handle(selected);
    selected->DestroyAt = kPlugSelected;
    selected->HardSelect();
    EXPECT_FALSE(handle.IsValid());

    // Whoever destructs an object still has to destroy it.
    auto destructed = std::make_unique<Witness>();
    // Destroy() is called here during Destruct(). It must not free the memory, since the
    // unique_ptr still owns the object and its name is read below.
    destructed->DestroyAt = kPlugDestroyed;
    destructed->Destruct();
    EXPECT_STREQ(destructed->GetObjectName(), "");
}

TEST_F(PropertyTest, ObjectListsCountTheirChanges) {
    KObject owner, a, b;
    KPropertyObjectList* list = KPropertyObjectList::Create(
        &owner, "list", KPlug::kPlugType, KObject::ClassId, 1, KPlug::kDirectionSrc, kPropertyFlagNone);
    KPropertyObjectList* copy = KPropertyObjectList::Create(&owner, "copy", KPlug::kPlugType, -1, -1,
                                                            KPlug::kDirectionDst, kPropertyFlagNone);
    // The two differ in content and direction settings but are both empty, so equality concerns
    // the entries only.
    EXPECT_TRUE(KPropertyObjectList_Abstract::AreEqual(*list, *copy));
    list->Add(&a);
    EXPECT_EQ(list->GetUpdateID(), 2);
    // Connecting a source directly counts as a change just as Add() does.
    list->ConnectSrc(&b);
    EXPECT_EQ(list->GetUpdateID(), 3);
    // The target comes first. Besides the entries in their order, the copy takes over the content
    // spec, replacing its own -1 values.
    KPropertyObjectList_Abstract::CopyPropertyList(*copy, *list);
    EXPECT_TRUE(KPropertyObjectList_Abstract::AreEqual(*list, *copy));
    EXPECT_EQ(copy->GetAt(1), &b);
    int contentValue, classId;
    copy->GetContentSpec(contentValue, classId);
    EXPECT_EQ(contentValue, 1);
    EXPECT_EQ(classId, KObject::ClassId);
    list->Remove(&a);
    EXPECT_EQ(list->FindIndex(&a), -1);
    // Only b is left, so index 5 is out of range and gives null.
    EXPECT_EQ(list->GetAt(5), nullptr);

    // A class that is not there accepts everything.
    constexpr int kNoClass = 690;
    EXPECT_TRUE(KPropertyObjectList::Create(&owner, "any", KPlug::kPlugType, kNoClass, 1,
                                            KPlug::kDirectionSrc, kPropertyFlagNone)
                    ->Add(&a));
}

} // namespace
