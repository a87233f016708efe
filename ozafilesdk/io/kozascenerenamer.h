#pragma once

#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaScene;

/// Renames everything in a scene for where it goes: nodes, materials, textures, constraints and poses. Poses,
/// the default camera and the camera switcher, which know nodes by name, follow. Of generic nodes,
/// control-set plugs and clips, only those that share a name with another one get a new one, for files.
///
///     KOzaSceneRenamer(scene).RenameFor(KOzaSceneRenamer::eFromOza);
class KOzaSceneRenamer {
public:
    /// Files need unique names; KOzaRenamingStrategy tells how names become unique and come back. Where case
    /// counts, "Arm" and "arm" are two names; elsewhere they clash.
    enum ERenamingMode : int {
        eToOza5 = 1,             ///< namespaces of different hierarchies get different names
        eToOza = 2,              ///< namespaces stay
        eToOza6 = 3,             ///< as eToOza5
        eToOzaCaseSensitive = 4, ///< as eToOza5, but case counts
        eToOzaOfVersion = 6,     ///< writers choose one of the first three; here the same as eToOza
        eFromOza = 7,            ///< only letters, digits and '_' remain
        eFromDotted = 10,        ///< "Rig.Arm" becomes "Rig:Arm"; case counts
        eToDotted = 11,          ///< the way back
        eToOzaExactly = 12,      ///< repetitions are all that changes
        eFromOzaExactly = 13,    ///< the way back
        eFromUnderlined = 16,    ///< "Rig_Arm" becomes "Rig:Arm"; case counts
        eToUnderlined = 17,      ///< the way back
    };

    explicit KOzaSceneRenamer(KOzaScene& scene) : mScene(scene) {}
    virtual ~KOzaSceneRenamer() = default;

    /// Other numbers change nothing.
    void RenameFor(ERenamingMode mode);

private:
    struct Rules;

    void ResolveNameClashing(const Rules& rules);

    KOzaScene& mScene;
};

} // namespace ozaplugins_200602
