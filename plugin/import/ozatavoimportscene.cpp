/*
 * Gets the scene that was read ready for the host: it tells old files from others, converts pivot
 * animation, and settles which nodes are made and what they are called. These steps change the
 * tree itself, so their order counts. Reserved cameras have to go before mNodes is filled, since
 * it holds plain pointers to nodes, and matching has to precede ConvertPivots, whose helpers read
 * mIsMatched.
 */
#include "plugin/import/ozatavoimport.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/hostnames.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

// The file as it was read.

bool OzaTavoImport::IsOldVersion() const {
    int major, minor, revision;
    mImporter->GetFileVersion(major, minor, revision);
    if (!mImporter->IsOZAFileFormat() || major > 5 || minor > 7)
        return false;
    // The version alone doesn't settle it: 5.7 gets this far and 6.0 does not, but at least one
    // node below the root must also have its source pivots in the reference state.
    for (KOzaNodeWalk walk(mRoot); const KOzaNode* node = walk.NextNode();) {
        KOzaNode::EPivotState state;
        node->GetPivotState(KOzaNode::eSourceSet, state);
        if (node != mRoot && state == KOzaNode::ePivotReference)
            return true;
    }
    return false;
}

bool OzaTavoImport::HasPivotsInFile() const {
    int major, minor, revision;
    mImporter->GetFileVersion(major, minor, revision);
    return major >= 6;
}

// Files with bind poses of their own are left alone. Made-up poses matter to skinning, so the
// warning is given only if there are links, and an exclusive merge stays silent.
void OzaTavoImport::MakeMissingBindPoses() {
    if (mManager->GetBindPoseCount(mScene) > 0)
        return;
    mManager->CreateMissingBindPoses(mScene);
    if (mManager->GetKOzaLinkCount() > 0 &&
        Params::UserParamsRef()->GetImportType() != Params::kExclusiveMerge)
        Warn(sgImportWarning, {sgNoBindPose, sgNoBindPose_1});
}

void OzaTavoImport::ConvertPivots() {
    // A sampling period of 0.04 seconds gives a rate of 25 samples per second.
    const double rate = 1 / Params::UserParamsRef()->SamplingPeriod(true).GetSecondDouble();
    if (mIsOldFile) {
        // On both paths the pivots are settled first, because the conversion works from what the
        // sets hold at that moment. Old files are converted by their source set, all others to the
        // destination set that SetTavoPivotsRecursive has just filled.
        RemoveRotationPivotOnNotPresentNode(mRoot);
        mRoot->ConvertPivotAnimation(KOzaNode::eSourceSet, rate, true);
    } else {
        SetTavoPivotsRecursive(mRoot);
        mRoot->ConvertPivotAnimationRecursive(KOzaNode::eDestinationSet, rate, true);
    }
}

// What the host is to have.

/// The cameras that every scene of the host has are not made again.
void OzaTavoImport::ReplaceReservedCameras() {
    // Counts down because destroyed nodes leave the list of children. A camera with children
    // becomes a null instead, so that they keep their parent and its transform.
    for (int i = mRoot->GetChildCount(); i-- > 0;) {
        KOzaNode* node = mRoot->GetChild(i);
        // The name may have been changed since the file was read.
        if (!node->GetCamera() ||
            !OzaTavoUtility::IsCameraNameReserved(kSkipNamePrefix(node->GetInitialName())))
            continue;
        if (node->GetChildCount() > 0)
            mManager->DestroyKOzaNodeAttribute(node->SetNodeAttribute(mManager->CreateKOzaNull()));
        else
            mManager->DestroyKOzaNode(node, true);
    }
}

void OzaTavoImport::FillTarnSelNodeArray() {
    ReplaceReservedCameras();

    // The host makes the nulls that a camera looks at together with the camera.
    KAddressMap<KOzaNode> madeByCameras;
    // This needs a walk of its own, since a target may come before its camera in the tree. A
    // target that carries something else, such as a mesh, is not collected and is made like other
    // nodes.
    for (KOzaNodeWalk walk(mRoot); KOzaNode* node = walk.NextNode();)
        if (node->GetCamera() && node->GetTarget())
            for (const KOzaNode* target : {node->GetTarget(), node->GetTargetUp()})
                if (target && (!target->GetNodeAttribute() || target->GetNull()))
                    madeByCameras.Set(target);

    for (KOzaNodeWalk walk(mRoot); KOzaNode* node = walk.NextNode();)
        if (node != mRoot && !madeByCameras.Contains(node))
            mNodes.push_back(static_cast<OzaTavoNode*>(node));
}

/// What the host calls the node, as far as its siblings allow.
static KString MakeNodeName(const KOzaNode& node) {
    const KString name = node.GetNameWithoutNameSpacePrefix();
    const KString nameSpace = GetHostNameSpace(name);
    // Without a colon ReverseFind gives -1 and the name is taken from 0. For "a:b" the start is 2,
    // which leaves "b"; for "a:" it is 2 as well, but equals the length, so the node becomes
    // "unnamed".
    const int start = name.ReverseFind(':') + 1;
    const KString hostName = start < name.GetLen() ? MakeHostName(name.Mid(start)) : "unnamed";
    return nameSpace.IsEmpty() ? hostName : nameSpace + ":" + hostName;
}

void OzaTavoImport::GiveHostNames() {
    for (KOzaNodeWalk walk(mRoot); KOzaNode* parent = walk.NextNode();) {
        // What stands below a superfluous root helper comes to the top, and is named there.
        if (IsExcludedOzaRoot(parent))
            continue;
        // Names are unique among siblings only, so each parent starts with an empty set. Children
        // of an excluded helper draw from the set of the helper's parent, as they will stand
        // beside its other children.
        HostSiblingNames names;
        // The host's own cameras hold these four names at the top, so an imported "top" has to get
        // another.
        if (parent == mRoot)
            for (const char* camera : {"persp", "top", "front", "side"})
                names.Take(camera);
        const auto giveName = [&](KOzaNode* node) { node->SetName(names.Take(MakeNodeName(*node)), true); };
        for (int i = 0; i < parent->GetChildCount(); ++i) {
            KOzaNode* child = parent->GetChild(i);
            if (!IsExcludedOzaRoot(child))
                giveName(child);
            else
                for (int j = 0; j < child->GetChildCount(); ++j)
                    giveName(child->GetChild(j));
        }
    }
}

// A bone with several links is replaced once, as the next link finds the skeleton there.
// IsJointLike looks for that skeleton too, so a bone that got it after SetTavoPivots could already
// have been given pivots instead of an orient.
void OzaTavoImport::ReplaceNullsUsedAsLinks() {
    for (int i = 0; i < mManager->GetKOzaLinkCount(); ++i) {
        KOzaNode* bone = mManager->GetKOzaLink(i)->GetLink();
        if (!bone || bone->GetSkeleton() || bone->GetGeometry() || bone->GetCamera() || bone->GetLight())
            continue;
        KOzaSkeleton* skeleton = mManager->CreateKOzaSkeleton();
        skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
        mManager->DestroyKOzaNodeAttribute(bone->SetNodeAttribute(skeleton));
    }
}
