#include "kobject/kobjectlist.h"

namespace ozaplugins_200602_KBaselib {

// Walks over graphs of any depth. They keep their way in an array, since files nest objects deeper than the
// stack is, and mark the objects on it. Nobody is told of anything before the marks are gone.

namespace {

struct WalkStep {
    KObject* Object;
    int NextSrc;

    bool operator==(const WalkStep&) const = default;
};

/// Lists an object once for each way that leads to it. Ways that come back to themselves end there.
template <typename Wanted> void CollectObjects(KObject* root, KObjectList& list, Wanted wanted) {
    KArrayTemplate<HdlKObject> found;
    KArrayTemplate<WalkStep> way;
    const auto enter = [&](KObject* object) {
        if (!object || object->GetObjectStatusFlag(KObject::kVisited))
            return;
        if (wanted(object))
            found.Add(HdlKObject(object));
        if (way.Add({object, 0}) >= 0)
            object->SetObjectStatusFlag(KObject::kVisited, true);
    };

    enter(root);
    while (way.GetCount() > 0) {
        WalkStep& step = way[way.GetCount() - 1];
        if (step.NextSrc < step.Object->GetSrcCount())
            enter(KObject::Cast(step.Object->GetSrc(step.NextSrc++)));
        else
            way.RemoveLast().Object->SetObjectStatusFlag(KObject::kVisited, false);
    }

    // The list tells of each addition, which may end objects and the list itself.
    KPlugWatch watch(&list);
    for (int i = 0; watch.IsAlive() && i < found.GetCount(); ++i) {
        if (found[i].IsValid())
            list.Add(found[i]);
    }
}

} // namespace

void ObjectListGet(KObject* root, KObjectList& list, int classId) {
    CollectObjects(root, list, [classId](KObject* object) { return object->Is(classId); });
}

void SelectedObjectListGet(KObject* root, KObjectList& list, int classId) {
    CollectObjects(root, list,
                   [classId](KObject* object) { return object->Is(classId) && object->IsSelected(); });
}

bool KObject::IsParentOf(KObject* object, kParentType type, int classId, const KStackItem* stack) {
    KArrayTemplate<KObject*> visited;
    const auto visit = [&](KObject* next) {
        if (next && !next->GetObjectStatusFlag(kVisited) && !KStackItem::Contains(stack, next) &&
            visited.Add(next) >= 0)
            next->SetObjectStatusFlag(kVisited, true);
    };
    const auto isOfClass = [](const KPlug* plug, int wanted) {
        const KPlugFilter* filter = KPlug_GetFilter(wanted);
        return !filter || filter->Is(plug);
    };

    // Only the first step may go to parents of every class, and only the first one may not count.
    const bool countsHere = classId == K_CLASS_ANY || Is(classId);
    int parentClassId = type & kParentsOfAnyClass ? K_CLASS_ANY : classId;
    bool isDirectWanted = type & kDirectParent;
    bool found = false;
    visit(object);
    for (int i = 0; !found && i < visited.GetCount(); ++i) {
        KObject* child = visited[i];
        for (int j = 0; !found && j < child->GetDstCount(); ++j) {
            KObject* parent = isOfClass(child->GetDst(j), parentClassId) ? Cast(child->GetDst(j)) : nullptr;
            found = parent == this && isDirectWanted && countsHere;
            if (type & kAnyAncestor)
                visit(parent);
        }
        parentClassId = classId;
        isDirectWanted = true;
    }

    for (KObject* marked : visited)
        marked->SetObjectStatusFlag(kVisited, false);
    return found;
}

} // namespace ozaplugins_200602_KBaselib
