#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaScene;
class KOzaTakeInfo;

/// Takes back what a reader has made when it does not get to its end, whatever the scene held before.
///
///     bool SomeReader::Read(KOzaScene& scene, KStreamOptions* options) {
///         KOzaUnfinishedRead unfinished(scene);
///         return ReadNodes(scene) && ReadMotion(scene) && unfinished.Finish();
///     }
///
/// All objects that the manager has made since are destroyed, in the scene or not, with the takes that came
/// to the scene. What else the reader changed stays changed: global settings, or values of older nodes. So it
/// does that last, after Finish where it can't fail any more.
class KOzaUnfinishedRead {
public:
    explicit KOzaUnfinishedRead(KOzaScene& scene);
    ~KOzaUnfinishedRead();
    KOzaUnfinishedRead(const KOzaUnfinishedRead&) = delete;
    KOzaUnfinishedRead& operator=(const KOzaUnfinishedRead&) = delete;

    /// Where readers put nodes that are still being made. Finish moves them below the root of the scene:
    /// until then nobody hears of them, who might destroy them.
    KOzaNode& GetNewNodes();

    /// Moves all children of one node below another. Whoever hears of one may destroy the others, and both
    /// nodes.
    static void MoveChildren(KOzaNode& from, KOzaNode& to);

    /// Keeps everything. When memory ran low meanwhile, something may be missing: then all is taken back, and
    /// the answer is false.
    bool Finish();

private:
    void JoinScene();
    void TakeBack();
    void TakeBackTakes();

    using TakeInfos = ozaplugins_200602_KBaselib::KNameMap<KOzaTakeInfo>;

    /// Null once everything is kept or taken back.
    KOzaScene* mScene;
    std::uint64_t mCreationCount;
    KOzaNode* mNewNodes = nullptr;

    /// What was known of each take of the scene.
    TakeInfos mOldTakes{true};
    KString mCurrentTakeName;
};

} // namespace ozaplugins_200602
