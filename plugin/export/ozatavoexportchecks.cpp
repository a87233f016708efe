/*
 * Warns when children of the export root share a namespace, and gives the scene the time mode that
 * matches the host's current time unit.
 */
#include "plugin/export/ozatavoexport.h"

#include "ozafilesdk/scene/kozaglobaltimesettings.h"

#include <iterator>
#include <set>

using namespace ozaplugins_200602;

void OzaTavoExport::WarnForNamespacesInFirstChildren() {
    std::set<KString> namespaces;
    for (int i = 0; i < mRoot->GetChildCount(); ++i) {
        const KString name = mRoot->GetChild(i)->GetNameWithoutNameSpacePrefix();
        const int end = name.ReverseFind(':');
        // A position of -1 means no colon, and 0 an empty prefix; neither counts. "a:b:leg" gives
        // "a:b". The insertion fails for a prefix already met, and one warning covers all further
        // repeats.
        if (end > 0 && !namespaces.insert(name.Left(end)).second) {
            Warn({sgNamespaceAtRoots_WARNING, sgNamespaceAtRoots_WARNING_1, sgNamespaceAtRoots_WARNING_2});
            return;
        }
    }
}

void OzaTavoExport::SetGlobalTimeFrame() {
    constexpr struct {
        MTime::Unit Unit;
        KTime::ETimeMode Mode;
    } kModes[] = {
        {MTime::k24FPS, KTime::eMode24},   {MTime::k25FPS, KTime::eModePAL},  {MTime::k30FPS, KTime::eMode30},
        {MTime::k48FPS, KTime::eMode48},   {MTime::k50FPS, KTime::eMode50},   {MTime::k60FPS, KTime::eMode60},
        {MTime::k100FPS, KTime::eMode100}, {MTime::k120FPS, KTime::eMode120},
    };
    // Stays in force when the host's unit is not in the table.
    KTime::ETimeMode mode = KTime::eModeGlobal;
    for (const auto& row : kModes)
        if (row.Unit == MTime::uiUnit())
            mode = row.Mode;
    mScene->GetGlobalTimeSettings().SetTimeMode(mode);
}
