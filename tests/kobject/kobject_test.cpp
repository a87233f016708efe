/*
 * Exercises objects, object lists, entities, merging and worlds on small graphs that each test
 * builds for itself. The usual course is to name or connect some objects, change or destroy one,
 * and then check the side that must have noticed. ConnectSrc makes its argument a child of the
 * object it is called on, and an entity's members are its sources too. Many objects live on the
 * stack and end in reverse order of declaration, while those that must end earlier are held by a
 * unique_ptr or watched through a handle. The last test starts and stops the library itself and
 * therefore uses no fixture.
 */
#include "kobject/kentity.h"
#include "kobject/kmerge.h"
#include "kobject/kpropertytemplate.h"
#include "kobject/kworld.h"

#include "tests/kobject/libraryfixture.h"

#include <iterator>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

using ObjectTest = LibraryTest;

// Names.

TEST(KObjectNames, FullNamesAreSplitAndJoined) {
    // Each row holds a full name and the four parts expected from it. In "E:::G::p1:p2:N" three
    // colons end the entity, two end the group and the last single one precedes the name, so the
    // prefix keeps its inner colon. In "a::b::c" the last double colon counts, which leaves "a::b"
    // as the group.
    const struct {
        const char* FullName;
        const char* Entity;
        const char* Group;
        const char* Prefix;
        const char* Name;
    } cases[] = {
        {"Model::ns:Cube", "", "Model", "ns", "Cube"},
        {"E:::G::p1:p2:N", "E", "G", "p1:p2", "N"},
        {"a::b::c", "", "a::b", "", "c"},
        {"Cube", "", "", "", "Cube"},
        {"E::::N", "E", "", "", "N"},
        {"", "", "", "", ""},
    };
    for (const auto& row : cases) {
        KString entity, group, prefix, name;
        ExtractNameParts(row.FullName, entity, group, prefix, name);
        EXPECT_STREQ(entity, row.Entity) << row.FullName;
        EXPECT_STREQ(group, row.Group) << row.FullName;
        EXPECT_STREQ(prefix, row.Prefix) << row.FullName;
        EXPECT_STREQ(name, row.Name) << row.FullName;
    }
    EXPECT_STREQ(MakeFullName(nullptr, "Model", "ns", "Cube"), "Model::ns:Cube");
    // The entity "E" does not show up in the result when group and prefix are both empty.
    EXPECT_STREQ(MakeFullName("E", "", "", "Cube"), "Cube");

    // Parent prefix, own prefix and the expected joined one. Stray colons at either end are
    // dropped, so "a" with ":b" or "b:" gives "a:b". The parent is not added again where the own
    // prefix already contains it, as in "x:a:b".
    const char* const prefixes[][3] = {{"a", "b", "a:b"}, {"a", ":b", "a:b"},      {"a", "", "a"},
                                       {"", ":b", "b"},   {"a", "x:a:b", "x:a:b"}, {"a", "b:", "a:b"}};
    for (const auto& [parent, own, joined] : prefixes) {
        KString result;
        ConcatPrefixes(result, parent, own);
        EXPECT_STREQ(result, joined);
    }

    KObject object;
    // Path, child prefix and what the child adds to the path. "x:a:b" ends with the "a:b" that
    // "a:b:c" begins with, so only "c" remains; with nothing in common the whole child prefix
    // remains, and with everything in common nothing does.
    const char* const childPrefixes[][3] = {{"x:a:b", "a:b:c", "c"}, {"x", "a:b", "a:b"}, {"a:b", "a:b", ""}};
    for (const auto& [path, child, rest] : childPrefixes) {
        KString result;
        EXPECT_STREQ(object.ExtractUniqueChildPrefix(KString(path), KString(child), result), rest);
    }
}

TEST_F(ObjectTest, NamesKeepTheirOriginals) {
    KObject object;
    object.SetObjectFullName("Group::ns:Cube");
    EXPECT_STREQ(object.GetObjectFullName(), "ns:Cube");
    // A unique name replaces only the present name. The original name stays "Cube", and the prefix
    // goes on standing in front of both.
    object.SetObjectUniqueName("Cube 1");
    EXPECT_STREQ(object.GetObjectName(), "Cube 1");
    EXPECT_STREQ(object.GetObjectOriginalName(), "Cube");
    EXPECT_STREQ(object.GetObjectFullOriginalName(), "ns:Cube");
    EXPECT_STREQ(object.GetObjectLabelName(false), "ns:Cube 1");
    object.SetObjectPrefixName("");
    EXPECT_STREQ(object.GetObjectFullName(), "Cube 1");
    // A name made of blanks alone is not kept; the object is called "1" instead.
    object.SetObjectName("   ");
    EXPECT_STREQ(object.GetObjectName(), "1");

    // The given text may be the object's own.
    object.SetObjectName("abc");
    // The argument points one character into the stored "abc". A setter that freed or overwrote
    // its buffer before copying would read text that is already gone.
    object.SetObjectName(object.GetObjectName() + 1);
    EXPECT_STREQ(object.GetObjectName(), "bc");
}

// Selection and relations.

TEST_F(ObjectTest, SelectionIsOrdered) {
    KObject a, b;
    EXPECT_EQ(a.GetSelectOrder(), 0);
    EXPECT_TRUE(a.SetSelectFlag(KObject::kSelected));
    EXPECT_TRUE(b.SetSelectFlag(KObject::kSelected));
    // Orders are compared with each other and not with fixed numbers. Zero means not selected, and
    // each new selection gets one more than the last.
    const int order = b.GetSelectOrder();
    EXPECT_EQ(order, a.GetSelectOrder() + 1);
    EXPECT_FALSE(b.SetSelectFlag(KObject::kSelected));
    EXPECT_EQ(b.GetSelectOrder(), order);
    // Setting the same flags again changed nothing, but a different set of flags counts as a new
    // selection and moves the object to the end of the order.
    EXPECT_TRUE(b.SetSelectFlag(KObject::kSelected | KObject::kMarked));
    EXPECT_EQ(b.GetSelectOrder(), order + 1);
}

TEST_F(ObjectTest, ParentsAreFoundUpwardsAndCyclesEnd) {
    KObject root, middle, leaf;
    KPlug plain;
    // The plain plug takes the first source place so that the index of middle among the objects,
    // 0, differs from its place among all sources, 1.
    root.ConnectSrc(&plain);
    root.ConnectSrc(&middle);
    middle.ConnectSrc(&leaf);
    // Combining two enumerators gives an integer, so the combination needs a cast back to the
    // enum.
    const auto anyLevel = static_cast<KObject::kParentType>(KObject::kDirectParent | KObject::kAnyAncestor);
    EXPECT_TRUE(root.IsParentOf(&middle, KObject::kDirectParent));
    EXPECT_FALSE(root.IsParentOf(&leaf, KObject::kDirectParent));
    EXPECT_TRUE(root.IsParentOf(&leaf, anyLevel));
    EXPECT_EQ(root.ObjectFindIndex(&middle), 0);
    middle.SetObjectName("m");
    EXPECT_EQ(root.FindByName("m", KObject::kFindName), &middle);
    EXPECT_EQ(root.FindByName("m", static_cast<KObject::kObjectSetFindType>(2)), nullptr);

    // This closes the cycle middle, leaf, middle. The upward search for a stranger can never
    // succeed and has to notice that it goes round. The listing below has to stop as well, with
    // root, middle and leaf once each and without the plain plug.
    leaf.ConnectSrc(&middle);
    KObject stranger;
    EXPECT_FALSE(stranger.IsParentOf(&leaf, anyLevel));
    KObjectList all;
    ObjectListGet(&root, all, KObject::ClassId);
    EXPECT_EQ(all.GetCount(), 3);
}

TEST_F(ObjectTest, GraphsMayBeDeepAndFullOfWays) {
    // A walk that called itself once per level would need 20000 nested calls here and could
    // exhaust the stack.
    constexpr int kDepth = 20000;
    const auto anyLevel = static_cast<KObject::kParentType>(KObject::kDirectParent | KObject::kAnyAncestor);
    std::vector<std::unique_ptr<KObject>> chain;
    for (int i = 0; i < kDepth; ++i) {
        chain.push_back(std::make_unique<KObject>());
        if (i > 0)
            chain[i - 1]->ConnectSrc(chain[i].get());
    }
    EXPECT_TRUE(chain.front()->IsParentOf(chain.back().get(), anyLevel));
    KObjectList all;
    ObjectListGet(chain.front().get(), all, KObject::ClassId);
    EXPECT_EQ(all.GetCount(), kDepth);

    // Each layer of two doubles the ways.
    KObject layers[60][2], stranger;
    // Both objects of a layer become parents of both objects in the next, so the ways from the
    // first layer to the last are far too many to follow one by one.
    for (int i = 1; i < 60; ++i) {
        for (KObject& parent : layers[i - 1]) {
            parent.ConnectSrc(&layers[i][0]);
            parent.ConnectSrc(&layers[i][1]);
        }
    }
    EXPECT_TRUE(layers[0][1].IsParentOf(&layers[59][0], anyLevel));
    // The negative answer is the hard one: it comes only after every ancestor has been ruled out,
    // so ancestors already seen must not be searched again.
    EXPECT_FALSE(stranger.IsParentOf(&layers[59][0], anyLevel));
    KObjectList ways;
    // Unlike the parent search, the listing has an entry for each way. From layer 50 down to 59
    // that is 1 + 2 + 4 + ... + 512 = 1023 entries for 19 different objects, which is why it
    // starts so near the end.
    ObjectListGet(&layers[50][0], ways, KObject::ClassId);
    EXPECT_EQ(ways.GetCount(), 1023);
}

TEST_F(ObjectTest, ListenersHearOfNewAndLostChildren) {
    struct Ear : KPlug {
        // The cast is unchecked, so this handler may only be registered where the events are tree
        // events. It also reads the child's name, which needs a child that still lives.
        void Hear(IRegister*, KEventBase* event) {
            const auto* treeEvent = static_cast<KObjectTreeEvent*>(event);
            Trace += std::to_string(treeEvent->ListEvent) + treeEvent->Other.Get()->GetObjectName() + " ";
        }
        std::string Trace;
    } ear;
    const auto hear = static_cast<KEventHandler>(&Ear::Hear);
    KObject parent, child;
    child.SetObjectName("c");
    parent.Register(&ear, hear);
    parent.ConnectSrc(&child);
    parent.ClearChildren();
    // Each entry is the number of the event followed by the child's name. Connecting yields 1 and
    // 4, clearing the children yields 2 and 5.
    EXPECT_EQ(ear.Trace, "1c 4c 2c 5c ");
    parent.Unregister(&ear, hear);
    parent.ConnectSrc(&child);
    EXPECT_EQ(ear.Trace, "1c 4c 2c 5c ");
}

TEST_F(ObjectTest, EvaluationDataGrowsWithItsMembers) {
    KObject object;
    KStateMember first{true, -1}, second{true, -1};
    int out = 0;
    // The result is the offset of the member's data, and out receives the total size so far. The
    // first member takes bytes 0 to 3; the second starts at 16 instead of 4, so offsets are
    // rounded up, and 16 + 8 gives 24.
    EXPECT_EQ(object.StateMemberAdd(&first, 4, out), 0);
    EXPECT_EQ(out, 4);
    // The mark is written before the second member enlarges the data, to show that growing keeps
    // the contents.
    object.GetEvaluationState(1)->Data[0] = 'x';
    EXPECT_EQ(object.StateMemberAdd(&second, 8, out), 16);
    EXPECT_EQ(out, 24);
    EXPECT_EQ(object.GetEvaluationState(1)->Data[0], 'x');

    KEvaluateInfo info;
    info.EvaluationId = 7;
    info.CurrentState = 3;
    // Asking through the info picks the state by CurrentState, here 3, and stamps it with the
    // evaluation's identifier.
    EXPECT_EQ(object.GetEvaluationState(&info, &first)->Stamp, 7);
    EXPECT_EQ(object.GetEvaluationState(&info, &first), object.GetEvaluationState(3));
}

TEST_F(ObjectTest, TransfersValuesByPlaceAndName) {
    KObject from, to;
    for (KObject* object : {&from, &to}) {
        object->CreatePropertyFromType("a", kPropertyInt);
        // Both objects have "a" in the first place, but the second place holds "b" in one and "c"
        // in the other. A transfer by place alone would put the 2 into "c"; it has to reach the
        // "b" that stands third in the target.
        object->CreatePropertyFromType(object == &from ? "b" : "c", kPropertyInt);
    }
    to.CreatePropertyFromType("b", kPropertyInt);
    from.FindPropertyByName("a")->SetInteger(1);
    from.FindPropertyByName("b")->SetInteger(2);
    // The last argument makes this a user property. The target has none of that name, so the
    // transfer must create it as well as copy its text.
    from.CreatePropertyFromType("user", kPropertyString, nullptr, false, true)->SetString("text");
    to.TransferPropertiesFrom(from, static_cast<KObject::kPropertiesTransferType>(KObject::kTransferStatic |
                                                                                  KObject::kCloneUser |
                                                                                  KObject::kTransferUser));
    EXPECT_EQ(to.FindPropertyByName("a")->AsInteger(), 1);
    EXPECT_EQ(to.FindPropertyByName("b")->AsInteger(), 2);
    EXPECT_EQ(to.FindPropertyByName("c")->AsInteger(), 0);
    EXPECT_STREQ(to.FindPropertyByName("user")->AsString(), "text");
}

TEST_F(ObjectTest, TemporaryPropertiesAreReusedAndUserPropertiesGiveWay) {
    KObject object;
    bool created;
    KProperty* temporary = object.CreateDynamicProperty("p", kPropertyInt, nullptr, false, &created);
    EXPECT_TRUE(created);
    // Once it is marked temporary, asking for the same name gives back the same property, reports
    // that nothing was created and clears the mark.
    temporary->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kTemporary, true);
    EXPECT_EQ(object.CreateDynamicProperty("p", kPropertyInt, nullptr, false, &created), temporary);
    EXPECT_FALSE(created || temporary->IsTemporary());

    KProperty* user = object.CreatePropertyFromType("u", kPropertyInt, nullptr, false, true);
    // The name passed in is the user property's own text, and that property is renamed to "u 1"
    // during this very call. The new property must still end up as "u", so the text has to be kept
    // before the renaming.
    KProperty* plain =
        object.CreateDynamicProperty(user->GetPropertyName(), kPropertyInt, nullptr, false, &created);
    EXPECT_STREQ(user->GetPropertyName(), "u 1");
    EXPECT_STREQ(plain->GetPropertyName(), "u");
    // The flag stops new user properties from being made, but those that exist can still be
    // removed. Only one is left, so index 1 is refused and index 0 succeeds.
    object.EnableObjectFlags(KObject::kNoUserProperties);
    EXPECT_EQ(object.CreatePropertyFromType("v", kPropertyInt, nullptr, false, true), nullptr);
    EXPECT_FALSE(object.RemoveUserProperty(1));
    EXPECT_TRUE(object.RemoveUserProperty(0));
}

// Object lists.

TEST_F(ObjectTest, ListsOutliveTheirObjects) {
    KObjectList list;
    auto first = std::make_unique<KObject>();
    KObject second;
    second.SetObjectName("second");
    list.Add(HdlKObject(first.get()));
    list.Add(HdlKObject(&second));
    // Adding the same object twice is allowed and gives two entries.
    list.Add(HdlKObject(&second));
    // The entry of the dead object stays and keeps its place, so "second" is still found at 1.
    // Cleanup then drops the dead entry and Remove takes one of the two equal ones, which leaves a
    // single entry.
    first.reset();
    EXPECT_EQ(list.GetCount(), 3);
    EXPECT_EQ(list.FindIndex("second"), 1);
    EXPECT_TRUE(list.Cleanup());
    EXPECT_TRUE(list.Remove(HdlKObject(&second)));
    // The list is added to itself, so the number of entries to copy must be settled beforehand, or
    // the loop would chase its own end.
    EXPECT_EQ(list.AddList(list), 1);
    EXPECT_EQ(list.GetCount(), 2);
    // Each round hands the list its own first entry while the list grows from 2 to 42. If that is
    // a reference into the storage, it must be read before the storage moves.
    for (int i = 0; i < 40; ++i)
        list.InternalAdd(list.InternalGet(0));
    EXPECT_EQ(list.GetCount(), 42);
    EXPECT_EQ(list.Find("nobody"), HdlNull);
}

TEST_F(ObjectTest, ATargetMayRefuseChangesOfAList) {
    struct Target : KObject {
        // Returning false vetoes the change that is being announced; exactly one kind of event is
        // refused at a time.
        bool ListNotify(KObject*, kObjectListEvent event, KObject*, int) override { return event != Refused; }
        int Refused = kListAddBefore;
    };
    struct List : KObjectList {
        using KObjectList::SetNotificationTarget;
    } list;
    KObject object;
    {
        // The target ends with this block while the list still has it set. The list has to forget
        // it, so the removal after the block meets no veto.
        Target target;
        list.SetNotificationTarget(&target);
        EXPECT_EQ(list.Add(HdlKObject(&object)), -1);
        target.Refused = kListRemoveBefore;
        EXPECT_EQ(list.Add(HdlKObject(&object)), 0);
        EXPECT_FALSE(list.Remove(0));
    }
    EXPECT_TRUE(list.Remove(0));
}

// Entities.

TEST_F(ObjectTest, AnEntityKeepsItsMembersNamesUnique) {
    // The first object keeps "Joint" and the later ones are numbered from 1, so the number matches
    // the index. Trying every number from 1 for each newcomer would take about 12.5 million
    // attempts with this count.
    constexpr int kCount = 5000;
    KEntity entity;
    std::vector<std::unique_ptr<KObject>> joints;
    for (int i = 0; i < kCount; ++i)
        joints.push_back(std::make_unique<KObject>("Joint", &entity));
    EXPECT_STREQ(joints[0]->GetObjectName(), "Joint");
    EXPECT_STREQ(joints[4999]->GetObjectName(), "Joint 4999");
    EXPECT_STREQ(joints[4999]->GetObjectOriginalName(), "Joint");
    EXPECT_EQ(entity.FindObjectByName("Joint 17"), joints[17].get());
    joints[17].reset();
    EXPECT_EQ(entity.FindObjectByName("Joint 17"), nullptr);
    // "Joint" itself still belongs to the first object, so the renamed one gets the lowest free
    // number, the 17 given up just before.
    joints[18]->SetObjectName("Joint");
    EXPECT_STREQ(joints[18]->GetObjectName(), "Joint 17");
}

TEST_F(ObjectTest, MembersAreFoundByTheirNamesAfterAnySequence) {
    // The names are chosen to collide: two differ only in case, some already look numbered, some
    // share a name under a prefix, and one ends in digits with a leading zero.
    const char* const given[] = {"Joint", "joint", "Joint 1", "ns:Joint", "Group::ns:Joint 2", "x08"};
    std::mt19937 random(3);
    KEntity entity;
    std::vector<std::unique_ptr<KObject>> members;
    for (int step = 0; step < 3000; ++step) {
        const char* name = given[random() % std::size(given)];
        // An index equal to the size means no member was chosen, and a new one is added. With no
        // members that is the only possible outcome, so the branches that rename and erase always
        // have a valid index.
        const std::size_t chosen = random() % (members.size() + 1);
        if (chosen == members.size() || random() % 4 == 0)
            members.push_back(std::make_unique<KObject>(name, &entity));
        else if (random() % 2)
            members[chosen]->SetObjectFullName(name);
        else
            members.erase(members.begin() + chosen);

        // After every step each member must be found under its full name, and the set must be as
        // large as the list, which holds only if no two members share a full name. The fixed seed
        // makes a failing step repeatable.
        std::set<std::string> names;
        for (const auto& member : members) {
            ASSERT_EQ(entity.FindObjectByName(member->GetObjectFullName()), member.get()) << "step " << step;
            names.insert(member->GetObjectFullName());
        }
        ASSERT_EQ(names.size(), members.size());
    }
}

TEST_F(ObjectTest, AMemberMayEndItselfWhenItsEntityLetsGo) {
    struct Fleeting : KObject {
        using KObject::KObject;
        // Virtual calls made while this body runs still reach the override below; once the base
        // destructor runs, they would go to the base class.
        ~Fleeting() override { DestructOnce(); }
        void PlugCleanUp(KPlug* plug) override {
            if (plug == this)
                Destroy();
        }
    };
    for (const bool entityEnds : {false, true}) {
        auto entity = std::make_unique<KEntity>();
        // The members delete themselves, so they are watched through handles; plain pointers could
        // not tell whether the objects still exist.
        HdlKObject members[3];
        for (HdlKObject& member : members) {
            member = HdlKObject(new Fleeting("m", entity.get()));
            member.Get()->SetSelectFlag(KObject::kSelected);
        }
        if (entityEnds)
            entity.reset();
        else
            entity->DisconnectSrc(members[1].Get());
        EXPECT_FALSE(members[1].IsValid());
        // In the first round this ends the entity with the two members it still has. In the second
        // round the pointer is already empty and nothing happens.
        entity.reset();
        EXPECT_FALSE(members[0].IsValid() || members[2].IsValid());
    }
}

TEST_F(ObjectTest, SetsMayBeNestedToAnyDepth) {
    constexpr int kDepth = 5000;
    KEntity entity;
    std::vector<std::unique_ptr<KObjectSet>> sets;
    for (int i = 0; i < kDepth; ++i) {
        sets.push_back(std::make_unique<KObjectSet>());
        if (i > 0)
            sets[i - 1]->ConnectSrc(sets[i].get());
    }
    // The innermost set contains the outermost, so adding and removing must visit each set once
    // and must not follow the nesting without end.
    sets.back()->ConnectSrc(sets.front().get());
    entity.RecursiveAdd(sets.front().get());
    EXPECT_EQ(entity.GetSrcCount(), kDepth);
    entity.RecursiveRemove(sets.front().get());
    EXPECT_EQ(entity.GetSrcCount(), 0);
}

TEST_F(ObjectTest, MembersHaveOneEntityAndASelection) {
    KEntity first, second;
    auto a = std::make_unique<KObject>("a", &first);
    KObject b("b", &first);
    EXPECT_FALSE(first.ConnectSrc(a.get()));
    // Membership in an entity does not count as having a parent.
    EXPECT_TRUE(b.IsOrphan());
    // Joining a second entity takes the object out of the first, whose count drops to 1.
    EXPECT_TRUE(second.ConnectSrc(&b));
    EXPECT_EQ(b.GetEntity(), &second);
    EXPECT_EQ(first.GetSrcCount(), 1);

    first.ConnectSrc(&b);
    first.SelectAll(true);
    EXPECT_EQ(first.ObjectGetSelectedCount(-1), 2);
    b.SetSelectFlag(0);
    EXPECT_EQ(first.ObjectGetSelected(0, KObject::ClassId), a.get());
    a->Focus();
    EXPECT_TRUE(a->IsFocused());
    // Ending a member must clear it from the selection and from the focus too, since a was both
    // selected and focused.
    a.reset();
    EXPECT_EQ(first.ObjectGetSelectedCount(-1), 0);
    EXPECT_EQ(first.GetFocus().Get(), nullptr);
    // The new object has no connection besides its entity, so the cleanup ends it. Its pointer is
    // deliberately not kept, and only b remains as a member.
    EXPECT_TRUE(first.CleanupIfInState(kPlugUnconnected, new KObject("c", &first)));
    EXPECT_EQ(first.GetSrcCount(), 1);
}

TEST_F(ObjectTest, ListenersOfAnEntityMayDestroyItsMembers) {
    struct Ear : KPlug {
        void Hear(IRegister*, KEventBase* event) {
            const auto* entityEvent = static_cast<KEntityEvent*>(event);
            // Other may already be dead when a later event arrives, as this handler destroys it at
            // an earlier one, hence the check of the handle first.
            if (entityEvent->EntityEvent == DestroyAt && entityEvent->Other.IsValid())
                entityEvent->Other.Get()->Destroy();
        }
        int DestroyAt = 0;
    } ear;
    for (const kEntityEventType event : {kEntityObjectEntered, kEntityObjectLeft, kEntityChildConnectBefore,
                                         kEntityChildConnected, kEntityChildrenChanged}) {
        KEntity entity;
        KObject parent("parent", &entity);
        // The ear registers only after the parent has joined, so that it does not hear of the
        // parent's own entry and destroy the wrong object.
        entity.EntityRegister(&ear, static_cast<KEventHandler>(&Ear::Hear));
        ear.DestroyAt = event;
        const HdlKObject child(new KObject);
        parent.ConnectSrc(child.Get());
        // Where the chosen event comes only with leaving, the child survives the connection and
        // has to be taken out to set the event off.
        if (child.IsValid())
            entity.DisconnectSrc(child.Get());
        EXPECT_FALSE(child.IsValid()) << event;
        EXPECT_EQ(parent.GetSrcCount(), 0);
        EXPECT_EQ(entity.GetSrcCount(), 1);
    }
}

TEST_F(ObjectTest, AnEntityCannotBeInsideItself) {
    KEntity outer, inner;
    EXPECT_TRUE(outer.ConnectSrc(&inner));
    // Allowing this would make each entity a member of the other.
    EXPECT_FALSE(inner.ConnectSrc(&outer));
    inner.SetObjectName("n");
}

TEST_F(ObjectTest, EntitiesMayEndBeforeTheirMembers) {
    auto entity = std::make_unique<KEntity>();
    KObject member("m", entity.get());
    member.SetSelectFlag(KObject::kSelected);
    entity.reset();
    EXPECT_EQ(member.GetEntity(), nullptr);
    EXPECT_EQ(member.GetDstCount(), 0);
    // Renaming normally involves the entity that keeps names unique. With the entity gone, the
    // member must not reach for it.
    member.SetObjectName("n");
}

// Merging.

struct Apply : IApplyManager {
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}
    // Remembers the first reported object so that the test can see which one took over; it counts
    // on a list that is not empty.
    bool ObjectsReplaced(KObjectList& objects, int, int) override {
        Replaced = objects[0].Get();
        return true;
    }
    KObject* Replaced = nullptr;
};

TEST_F(ObjectTest, MergingMovesConnectionsAndTheName) {
    Apply apply;
    KMergeInfo info;
    KEntity entity;
    KObject fresh("fresh", &entity), old, user, shared, child, conflicting;
    old.SetObjectFullName("ns:old");
    conflicting.SetObjectName("conflicting");
    info.ReplacedObjects.Add(HdlKObject(&conflicting));
    // Fresh is connected to three parents. Of these, shared already has old as a child, and
    // conflicting is listed as being replaced itself.
    for (KObject* parent : {&user, &shared, &conflicting})
        fresh.ConnectDst(parent);
    old.ConnectDst(&shared);
    fresh.ConnectSrc(&child);

    const auto passes = static_cast<KObject::kMergePasses>(KObject::kMergeDestinations |
                                                           KObject::kMergeSources | KObject::kMergeReplace);
    EXPECT_TRUE(fresh.MergeOver(old, passes, apply, info));
    EXPECT_TRUE(old.IsConnectedDst(&user) && old.IsConnectedSrc(&child));
    // User has moved over and shared was there already, so it is not entered twice; that makes
    // two.
    EXPECT_EQ(old.GetDstCount(), 2);
    EXPECT_EQ(fresh.GetDstCount(), 1);
    EXPECT_EQ(apply.Replaced, &old);
    EXPECT_STREQ(fresh.GetObjectFullName(), "ns:old");

    // Over itself, nothing happens.
    EXPECT_FALSE(old.MergeOver(old, passes, apply, info));
    EXPECT_TRUE(old.IsConnectedDst(&user) && old.IsConnectedSrc(&child));
}

TEST_F(ObjectTest, ListedObjectsAreKnownByTheirPresentNames) {
    KMergeInfo info;
    KObject a, sameName, nameless, other;
    a.SetObjectName("a");
    sameName.SetObjectName("a");
    info.ReplacedObjects.Add(HdlKObject(&a));
    info.OldObjects.Add(HdlKObject(&nameless));
    // Neither object needs to be the listed one to count: sameName matches by sharing the name "a"
    // with a listed object, while nameless is in the list of old objects itself.
    EXPECT_TRUE(info.IsBeingReplaced(&sameName) && info.IsBeingReplaced(&nameless));
    EXPECT_FALSE(info.IsBeingReplaced(&other));

    // Renaming a listed object changes the answer at once, so names remembered from the time of
    // adding would give wrong results.
    a.SetObjectName("b");
    EXPECT_FALSE(info.IsBeingReplaced(&sameName));
    other.SetObjectName("b");
    EXPECT_TRUE(info.IsBeingReplaced(&other));
    // The entry named "b" gives way to one named "a", so "b" is no longer covered.
    info.ReplacedObjects.SetAt(0, HdlKObject(&sameName));
    EXPECT_FALSE(info.IsBeingReplaced(&other));
    {
        // While this object lives, its name "b" covers other as well; when the block ends, the
        // dead entry must no longer count.
        KObject shortLived;
        shortLived.SetObjectName("b");
        info.ReplacedObjects.Add(HdlKObject(&shortLived));
        EXPECT_TRUE(info.IsBeingReplaced(&other));
    }
    EXPECT_FALSE(info.IsBeingReplaced(&other));
}

// Worlds, start and stop.

TEST_F(ObjectTest, AWorldGivesTheLowestFreeIdentifiers) {
    KWorld* world = KWorld::Create();
    KObject first, second, third;
    KProperty* property = first.CreatePropertyFromType("p", kPropertyInt);
    // The flag has to be set before the object is registered, because the property gets its
    // identifier along with the object. Properties are numbered apart from objects, so both may
    // have 0.
    property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kInWorld, true);
    EXPECT_EQ(world->RegisterObject(&first), 0);
    EXPECT_EQ(world->RegisterObject(&second), 1);
    EXPECT_EQ(property->GetPropertyInfo()->WorldIdentifier, 0);
    // This frees identifier 0 and sets the property's back to -1. The third object then gets 0
    // again and not 2.
    world->UnregisterObject(&first);
    EXPECT_EQ(property->GetPropertyInfo()->WorldIdentifier, -1);
    EXPECT_EQ(world->RegisterObject(&third), 0);
    KWorldState* state = KWorldState::Create(world, KWorldState::kWithCompanion, nullptr);
    EXPECT_EQ(state->GetIndex(), 2);
    KWorldState* clone = state->Clone();
    // The clone still names state as its parent after this release. Once the clone is released
    // too, index 2 is free for the next state.
    state->Release();
    EXPECT_EQ(clone->GetParent(), state);
    clone->Release();
    state = KWorldState::Create(world, KWorldState::kPlain, nullptr);
    EXPECT_EQ(state->GetIndex(), 2);

    // Objects and states may belong to another world, or outlive theirs.
    KWorld* other = KWorld::Create();
    // The third object carries identifier 0 from the first world, so this world must not take a
    // mere number as proof that the object is its own.
    other->UnregisterObject(&third);
    world->Destroy();
    state->Release();
    other->UnregisterObject(&third);
    other->Destroy();
}

TEST_F(ObjectTest, APropertyLeavesItsWorldWhenEitherEnds) {
    KObject object;
    KWorld* first = KWorld::Create();
    KWorld* second = KWorld::Create();
    const auto getIdentifier = [](KProperty* property) {
        return property->GetPropertyInfo()->WorldIdentifier;
    };
    KProperty* shortLived = object.CreatePropertyFromType("s", kPropertyInt);
    KProperty* property = object.CreatePropertyFromType("p", kPropertyInt);
    first->RegisterProperty(shortLived);
    first->RegisterProperty(property);
    EXPECT_EQ(getIdentifier(property), 1);
    // Destroying a registered property gives its identifier back, so the next one registered gets
    // 0 although 1 is still in use.
    object.PropertyDestroy(shortLived);
    KProperty* next = object.CreatePropertyFromType("n", kPropertyInt);
    first->RegisterProperty(next);
    EXPECT_EQ(getIdentifier(next), 0);

    first->Destroy();
    EXPECT_EQ(getIdentifier(property), -1);
    // Each world counts for itself: the property had 1 in the first world and gets 0 in this one.
    second->RegisterProperty(property);
    EXPECT_EQ(getIdentifier(property), 0);
    second->Destroy();
}

TEST(KBaseLib, ObjectsMayOutliveTheLibrary) {
    KBaseLib_Init();
    // Starts are counted. With two of them the first stop leaves everything running, the second
    // really stops, and the third is surplus and must change nothing.
    KBaseLib_Init();
    auto object = std::make_unique<KObject>();
    object->Construct(KWorld::GetCurrent());
    object->CreatePropertyFromType("p", kPropertyInt)
        ->ChangePropertyInfo()
        ->ModifyFlag(KPropertyInfo::kInWorld, true);
    KEntity entity;
    auto member = std::make_unique<KObject>("member", &entity);
    const HdlKObject handle(object.get());
    KBaseLib_Terminate();
    EXPECT_TRUE(handle.IsValid() && KWorld::GetCurrent());
    KBaseLib_Terminate();
    KBaseLib_Terminate();
    // The object itself still exists here; only its handle and the current world are gone.
    EXPECT_FALSE(handle.IsValid() || KWorld::GetCurrent());
    // The member ends after the library has stopped, and its entity must still drop the name.
    member.reset();
    EXPECT_EQ(entity.FindObjectByName("member"), nullptr);

    KBaseLib_Init();
    KObject other;
    const HdlKObject otherHandle(&other);
    // Handles from before the stop must not match objects that get theirs after the new start,
    // even if the same entry is given out again.
    EXPECT_FALSE(handle.IsValid());
    EXPECT_EQ(HdlKObject(object.get()).Get(), object.get());
    // The old object must give up only its own place and leave the handle of other valid.
    object.reset();
    EXPECT_TRUE(otherHandle.IsValid());
    KBaseLib_Terminate();
}

} // namespace
