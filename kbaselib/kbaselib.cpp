/*
 * Brings up the plug handles, then the memory pools, then the current world on the first start,
 * and takes them down in the opposite order, so that the world goes while the others still stand.
 */
#include "kbaselib/kbaselib.h"

#include "kbaselib/kpool.h"
#include "kobject/kplughandle.h"
#include "kobject/kworld.h"

namespace ozaplugins_200602_KBaselib {

constinit int KBaseLib_RefCount = 0;

bool KBaseLib_Init() {
    if (KBaseLib_RefCount++ > 0)
        return true;
    KPlug_Init();
    KMemoryReusePool::InitAll();
    KWorld::SetCurrent(KWorld::Create());
    return true;
}

void KBaseLib_Terminate() {
    if (KBaseLib_RefCount == 0 || --KBaseLib_RefCount > 0)
        return;
    if (KWorld* world = KWorld::GetCurrent())
        world->Destroy();
    KMemoryReusePool::DestroyAll();
    KPlug_Terminate();
}

} // namespace ozaplugins_200602_KBaselib
