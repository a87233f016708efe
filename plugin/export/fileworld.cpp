/*
 * Brings a scene from the host's world into the file's by one node above all others, which carries
 * the conversion as its rotation and scale. The constructor fixes the conversion for the life of
 * the object; ConvertMatrix and ConvertDirection apply it to values that don't hang below that
 * node.
 */
#include "plugin/export/fileworld.h"

#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/worldtransform.h"

using namespace ozaplugins_200602;

FileWorld::FileWorld() : mMatrix(MakeWorldTransform(false)), mIsZUp(IsHostZUp()) {}

KOzaMatrix FileWorld::ConvertMatrix(const KOzaMatrix& hostWorld) const {
    // The conversion stands on the left, as the place of a parent does before that of its child.
    return KOzaMatrix(mMatrix) * hostWorld;
}

KOzaVector4 FileWorld::ConvertDirection(const KOzaVector4& direction) const {
    // With Z up, (0, 0, 1) becomes (0, 1, 0) and (0, 1, 0) becomes (0, 0, -1). The fourth
    // component is kept.
    return mIsZUp ? KOzaVector4(direction[0], direction[2], -direction[1], direction[3]) : direction;
}

static bool HasKeys(const KOzaNode& node) {
    KTime start, stop;
    for (int i = 0; i < node.GetTakeNodeCount(); ++i)
        if (node.GetTakeNode(i)->GetAnimationInterval(start, stop))
            return true;
    return false;
}

/// Whether a node at the top does nothing but take back what the new node does.
bool FileWorld::IsSuperfluous(KOzaNode& top) {
    // A node that shows something, has user properties or moves must stay, even if its place
    // cancels the conversion.
    if (!IsOzaRootNode(&top) || (top.GetNodeAttribute() && !top.GetNull()) ||
        top.GetPropertyCount(KOzaUserProperty::eUser) > 0 || HasKeys(top))
        return false;
    top.InvalidateEvaluation();
    return IsIdentity(mMatrix * top.GetGlobalFromDefaultTake());
}

void FileWorld::AddNode(OzaTavoNode& root) {
    if (mMatrix == KOzaXMatrix())
        return;
    auto& manager = static_cast<OzaTavoSdkManager&>(root.GetSdkManager());
    OzaTavoNode* world = manager.CreateOzaTavoNode(mOzaRootName, nullptr);
    if (!world)
        return;
    world->SetDefaultR(mMatrix.GetR());
    world->SetDefaultS(mMatrix.GetS());

    KSdkVector<KOzaNode*> tops;
    // Copied first, because the loop below changes the root's children.
    for (int i = 0; i < root.GetChildCount(); ++i)
        tops.push_back(root.GetChild(i));
    for (KOzaNode* top : tops) {
        if (IsSuperfluous(*top)) {
            // AddChild takes the child away from its old parent, so child 0 is another one each
            // time until none is left.
            while (KOzaNode* child = top->GetChild(0))
                root.AddChild(child);
            manager.DestroyKOzaNode(top, true);
        } else {
            KeepParentScale(*top);
            world->AddChild(top);
        }
    }
    if (world->GetChildCount() > 0)
        root.AddChild(world);
    else
        manager.DestroyOzaTavoNode(world, true);

    // All nodes stand somewhere else now.
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();)
        node->InvalidateEvaluation();
}
