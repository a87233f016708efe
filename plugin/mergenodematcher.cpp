/*
 * Pairs the nodes of a file with those of the host's scene, so that a merge changes existing
 * nodes. Apply first lists both sides with parents as indices, leaving out root helpers so that
 * they don't disturb the comparison. Match then runs in several rounds, from strict to loose, over
 * what is still waiting; NodeNumbers gives both sides equal numbers where a round sees no
 * difference. A pair is fixed by Bind and isn't reconsidered in later rounds. Root helpers come
 * last, because they are found through their children's pairs.
 */
#include "plugin/mergenodematcher.h"

#include "host/api/mfnattribute.h"
#include "host/api/mfnnode.h"
#include "host/api/miterators.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/hostnames.h"
#include "plugin/import/ozatavoimport.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <set>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// User properties.

/// Whether an attribute of the host holds what an import makes of such a property.
static bool UserPropertyTypesMatch(const KOzaUserProperty& property, const MObject& attribute) {
    const KOzaUserProperty::EUserPropertyType type = property.GetPropertyType();
    MStatus status;
    // Creating the function set fails for an attribute of another kind, and the status then leads
    // on to the tests for text and enumeration below.
    const MFnNumericAttribute number(attribute, &status);
    if (status) {
        switch (number.unitType()) {
        case MFnNumericData::kBoolean:
            return type == KOzaUserProperty::eBool;
        case MFnNumericData::kByte:
        case MFnNumericData::kChar:
        case MFnNumericData::kShort:
        case MFnNumericData::kLong:
            return type == KOzaUserProperty::eInteger;
        case MFnNumericData::kFloat:
        case MFnNumericData::kDouble:
            return type == KOzaUserProperty::eReal;
        // Three numbers may be a colour or a vector, and the attribute doesn't tell which, so both
        // fit.
        case MFnNumericData::k3Float:
        case MFnNumericData::k3Double:
            return type == KOzaUserProperty::eColor || type == KOzaUserProperty::eVector;
        default:
            return false;
        }
    }
    // Files have no texts: each is an enumeration of one value, which old versions leave out.
    const MFnTypedAttribute text(attribute, &status);
    if (status)
        return text.attrType() == MFnData::kString && type == KOzaUserProperty::eEnum &&
               property.ListValueGetCount() <= 1;
    return type == KOzaUserProperty::eEnum && attribute.hasFn(MFn::kEnumAttribute);
}

/// Finds the attributes that an earlier import added for the node's user properties, or the user.
static void ResolveUserPropertyNames(OzaTavoNode& node) {
    if (node.GetPropertyCount(KOzaUserProperty::eUser) == 0)
        return;
    const MFnTransform transform(*node.GetDagPath());
    // Names already given to a property of this node, so that two properties don't share one
    // attribute.
    std::set<KString> taken;
    const auto isFound = [&](const KOzaUserProperty& property, const KString& label, const KString& name) {
        MStatus status;
        const MObject attribute = transform.attribute(name.ToChars(), &status);
        // The attribute must have been added to this very node, not come with its type. The name
        // is inserted last, after the other tests have passed, so a name that doesn't fit isn't
        // marked as taken.
        if (status.error() || transform.attributeClass(attribute) != MFnDependencyNode::kLocalDynamicAttr ||
            !UserPropertyTypesMatch(property, attribute) || !taken.insert(name).second)
            return false;
        node.mUserPropertyNames.emplace(label, name);
        return true;
    };

    // Plain names are settled for the whole node before numbers are tried. With properties "size"
    // and "size1", the attribute "size1" thus goes to the second, and the first can't grab it.
    KSdkVector<KOzaUserProperty*> waiting;
    for (int i = 0; i < node.GetPropertyCount(); ++i) {
        KOzaUserProperty* property = node.GetProperty(i);
        const KString label = property->GetLabel(true);
        // Older exports wrote two of their own.
        if (property->GetFlag(KOzaUserProperty::eUser) && label != kTarnselAttribute && label != "ozaID" &&
            !isFound(*property, label, MakeHostName(label)))
            waiting.push_back(property);
    }
    // Where the name was taken, a number follows it.
    constexpr int kHighestNumber = 10;
    for (const KOzaUserProperty* property : waiting) {
        const KString label = property->GetLabel(true);
        // A property that finds nothing up to 10 gets no entry in mUserPropertyNames.
        for (int number = 1; number <= kHighestNumber; ++number)
            if (isFound(*property, label, MakeHostName(label + number)))
                break;
    }
}

// Both sides.

static void Bind(OzaTavoNode& node, const MDagPath& path) {
    // The path has to be set first, because ResolveUserPropertyNames reads it from the node.
    node.SetDagPath(&path);
    node.mIsMatched = true;
    // The path leads to the transform, while a camera or light is its shape below. Other nodes
    // keep no shape object from here.
    const MObject shape = node.GetCamera()  ? MFnCamera(path).object()
                          : node.GetLight() ? MFnLight(path).object()
                                            : MObject();
    if (!shape.isNull())
        node.SetShapeObject(&shape);
    ResolveUserPropertyNames(node);
}

void OzaTavoMergeNodeMatcher::CollectFileNodes(OzaTavoNode& root) {
    // One entry for each level of the walk: the index in mFileNodes that nodes below take as their
    // parent, or -1 for none. Each step down pushes one entry and each way up pops one.
    KSdkVector<int> parents{-1};
    for (KOzaNodeWalk walk(&root); walk.Step();) {
        KOzaNode* node = walk.GetNode();
        if (walk.IsWayUp()) {
            parents.pop_back();
        } else if (node == &root || mImport.IsExcludedOzaRoot(node) ||
                   (mImport.IsOzaRootNode(node) && node->GetChildCount() > 0)) {
            // A node that is left out passes on the parent from above it. For root, helper, Hips
            // and Spine, Hips gets index 0 with parent -1, and Spine gets parent 0. A helper
            // without children is listed like any other node.
            parents.push_back(parents.back());
        } else {
            auto* record = static_cast<OzaTavoNode*>(node);
            const KString name = node->GetNameWithoutNameSpacePrefix();
            mFileNodes.push_back({name, parents.back(), IsCameraGroup(node), true, record, {}});
            parents.push_back(int(mFileNodes.size()) - 1);
        }
    }
}

/// Whether a node is the host's own: a handle of the character solver, which names and builds it itself, or
/// one of the cameras of every scene.
static bool IsOfHost(const MDagPath& path, const MString& name) {
    // The two questions differ: the path also answers for the shape below a transform, which finds
    // cameras, while its node is the transform alone.
    return path.node().hasFn(MFn::kZelHandle) ||
           (path.hasFn(MFn::kCamera) && OzaTavoUtility::IsCameraNameReserved(name.asChar()));
}

static bool HasNodesBelow(const MDagPath& path) {
    // Shapes don't count here, so a transform that just carries a mesh has no nodes below.
    for (unsigned i = 0; i < path.childCount(); ++i)
        if (path.child(i).hasFn(MFn::kTransform))
            return true;
    return false;
}

void OzaTavoMergeNodeMatcher::CollectHostNodes() {
    // The way down to the current node, with the parent that each node is for those below.
    KSdkVector<std::pair<MDagPath, int>> way;
    for (MItDag iterator(MItDag::kDepthFirst, MFn::kTransform); !iterator.isDone(); iterator.next()) {
        MDagPath path;
        if (iterator.getPath(path).error())
            continue;
        MDagPath above = path;
        above.pop();
        // Drops the branches that are finished until the parent of the current node is on top.
        // After A|B|C comes A|D: C and B go, A stays.
        while (!way.empty() && !(way.back().first == above))
            way.pop_back();
        const int parent = way.empty() ? -1 : way.back().second;

        const MString name = MFnDependencyNode(path.node()).name();
        const bool isHelper = mImport.IsOzaRootName(name.asChar()) && HasNodesBelow(path);
        // Nodes of the host itself are listed without waiting: they can't be paired, but the nodes
        // below them still find their parent.
        if (!isHelper)
            mHostNodes.push_back({name.asChar(), parent, path.node().hasFn(MFn::kLookAt),
                                  !IsOfHost(path, name), nullptr, path});
        // The nodes below a helper count as children of whatever stands above it, as in
        // CollectFileNodes.
        way.emplace_back(path, isHelper ? parent : int(mHostNodes.size()) - 1);
    }
}

/// Numbers for nodes, equal for those that a comparison can't tell apart.
class OzaTavoMergeNodeMatcher::NodeNumbers {
public:
    explicit NodeNumbers(EComparison comparison) : mComparison(comparison) {}

    /// Parents come before their children.
    KSdkVector<int> Make(const KSdkVector<ComparedNode>& nodes) {
        // The first list is what nodes are compared by, the second what they stand for as parents.
        // They differ in rounds that are strict about a node's own name but not about what stands
        // above it.
        KSdkVector<int> numbers, asParents;
        for (const ComparedNode& node : nodes) {
            const int parent =
                node.Parent < 0 || IsByName(mComparison) ? -1 : asParents[std::size_t(node.Parent)];
            numbers.push_back(Find(parent, node.Name));
            // Paired nodes share the index of the host node, so their children get the same parent
            // number even if the names differ. Keys start at -2 to stay clear of -1, for no
            // parent, and of real numbers: pair 0 gives -2, pair 3 gives -5.
            if (mComparison == eFoundParents && node.Pair >= 0)
                asParents.push_back(Find(-2 - node.Pair, {}));
            else if (mComparison == eParentsLoosely)
                asParents.push_back(node.IsCameraGroup
                                        ? parent
                                        : Find(parent, node.Name.Mid(node.Name.ReverseFind(':') + 1)));
            else
                asParents.push_back(numbers.back());
        }
        return numbers;
    }
    std::size_t GetCount() const { return mNumbers.size(); }
    static bool IsByName(EComparison comparison) {
        return comparison == eUniqueName || comparison == eNameAlone;
    }

private:
    int Find(int parent, const KString& name) {
        // A new combination of parent and name gets the next free number, from 0 up; a known one
        // gets its old number back.
        return mNumbers.try_emplace({parent, name}, int(mNumbers.size())).first->second;
    }

    const EComparison mComparison;
    std::map<std::pair<int, KString>, int> mNumbers;
};

void OzaTavoMergeNodeMatcher::Match(EComparison comparison) {
    NodeNumbers numbers(comparison);
    // Both sides must go through the same object, or equal numbers would mean nothing. The lists
    // below are sized after that, when the count is final.
    const KSdkVector<int> fileNumbers = numbers.Make(mFileNodes), hostNumbers = numbers.Make(mHostNodes);

    // By number: the file's nodes, the first one last.
    KSdkVector<KSdkVector<ComparedNode*>> namesakes(numbers.GetCount());
    // Filled backwards, so that the node that comes first in the file is at the back and can be
    // taken off cheaply.
    for (std::size_t i = mFileNodes.size(); i-- > 0;)
        namesakes[std::size_t(fileNumbers[i])].push_back(&mFileNodes[i]);
    KSdkVector<int> hostCounts(numbers.GetCount());
    for (const int number : hostNumbers)
        ++hostCounts[std::size_t(number)];

    for (std::size_t i = 0; i < mHostNodes.size(); ++i) {
        // By unique name, both sides must have the name just once, counting nodes that are already
        // paired. By name alone, the host may have several, and the first that is waiting gets the
        // file's node.
        KSdkVector<ComparedNode*>& candidates = namesakes[std::size_t(hostNumbers[i])];
        // The name alone tells nothing where the file has several of it.
        if (!mHostNodes[i].IsWaiting || (NodeNumbers::IsByName(comparison) && candidates.size() > 1) ||
            (comparison == eUniqueName && hostCounts[std::size_t(hostNumbers[i])] > 1))
            continue;
        // Nodes paired in an earlier round or by a namesake before are dropped for good, as a
        // paired node doesn't wait again.
        while (!candidates.empty() && !candidates.back()->IsWaiting)
            candidates.pop_back();
        if (candidates.empty())
            continue;
        Bind(*candidates.back()->Record, mHostNodes[i].Path);
        candidates.back()->IsWaiting = mHostNodes[i].IsWaiting = false;
        // Both sides remember the same host index, from which the rounds by found parents number
        // the children.
        candidates.back()->Pair = mHostNodes[i].Pair = int(i);
    }
}

/// Root helpers have names that tell little: one stands for the helper above the host node of a child.
void OzaTavoMergeNodeMatcher::MatchRootHelpers(OzaTavoNode& root) {
    const auto& manager = static_cast<OzaTavoSdkManager&>(root.GetSdkManager());
    for (KOzaNodeWalk walk(&root); walk.Step();) {
        auto* node = static_cast<OzaTavoNode*>(walk.GetNode());
        // Acts on the way up, when the children are done, so a helper inside another one is bound
        // before the outer one looks at it.
        if (!walk.IsWayUp() || node == &root || !mImport.IsOzaRootNode(node) ||
            mImport.IsExcludedOzaRoot(node))
            continue;
        for (int i = 0; i < node->GetChildCount() && !node->mIsMatched; ++i) {
            const MDagPath* child = static_cast<OzaTavoNode*>(node->GetChild(i))->GetDagPath();
            MDagPath path = child ? *child : MDagPath();
            // The order of the tests matters: pop turns the child's path into that of its parent,
            // whose name is then asked. A host helper that another node already has isn't given
            // out twice.
            if (child && !path.pop().error() &&
                mImport.IsOzaRootName(MFnDependencyNode(path.node()).name().asChar()) &&
                !manager.FindOzaTavoNodeFromDagPath(path))
                Bind(*node, path);
        }
    }
}

void OzaTavoMergeNodeMatcher::Apply(OzaTavoNode& root) {
    CollectFileNodes(root);
    CollectHostNodes();
    // Surer comparisons come first, so that a loose one can't take a node that a strict one would
    // place. The round by found parents runs again at the end, because pairs made by name alone
    // may give further children a known parent. Rounds are skipped once no file node is waiting.
    for (const EComparison comparison :
         {eParents, eParentsLoosely, eUniqueName, eFoundParents, eNameAlone, eFoundParents})
        if (std::any_of(mFileNodes.begin(), mFileNodes.end(),
                        [](const auto& node) { return node.IsWaiting; }))
            Match(comparison);
    MatchRootHelpers(root);
}
