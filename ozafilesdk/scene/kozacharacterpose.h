#pragma once

#include "ozafilesdk/nodes/kozaobject.h"

namespace ozaplugins_200602 {

class KOzaCharacter;
class KOzaNode;
class KOzaScene;

/// A pose of a character: copies of its nodes, and a character that is bound to them, in a scene of their
/// own. The scene that made the pose destroys it.
class KOzaCharacterPose : public KOzaObject {
public:
    /// The name is taken as it is; the scene passes it with its prefix.
    KOzaCharacterPose(KOzaSdkManager& manager, const char* name);
    ~KOzaCharacterPose() override;

    /// Adds copies of the other pose's nodes below the root, and binds this pose's character to them.
    KOzaCharacterPose& operator=(const KOzaCharacterPose& source);

    /// Makes it as new: a root without children, and a character without nodes.
    void Reset();
    /// Call it before a pose is read from a file, which brings its own character.
    void DestroyCharacters();

    KOzaNode* GetRootNode() const;
    /// Null in a pose that was read without one.
    KOzaCharacter* GetCharacter() const;
    /// What files store of the pose. It belongs to the pose.
    KOzaScene& GetScene() const { return *mScene; }

    ENameSpace GetNameSpace() const override { return eCharacterPoseNameSpace; }

    /// Copies everything below one node to below another.
    static void CopyNode(KOzaNode* source, KOzaNode* target);
    /// Copies input, body parts, settings and control set. A node below the root that has a node's name takes
    /// its place: of several, the one whose parents' names agree furthest up. What has no such node stays as
    /// it is in the target.
    static void CopyCharacter(const KOzaCharacter* source, KOzaCharacter* target, KOzaNode* root);

private:
    /// It lives as long as the pose, and can be watched.
    KPlug* GetRootHandler() const;

    KOzaScene* mScene;
};

} // namespace ozaplugins_200602
