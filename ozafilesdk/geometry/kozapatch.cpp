/*
 * Sets the curve types of a patch and has the surface base class make its grid; Reset also opens
 * and uncaps it, which InitControlPoints does not.
 */
#include "ozafilesdk/geometry/kozapatch.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

K_DEFINE_NODE_ATTRIBUTE(Patch, ePatch)

void KOzaPatch::Reset() {
    ResetGrid();
    mUType = mVType = eLinear;
    SetClosed(false, false);
    SetUCapped(false, false);
    SetVCapped(false, false);
}

void KOzaPatch::InitControlPoints(int uCount, EPatchType uType, int vCount, EPatchType vType) {
    mUType = uType;
    mVType = vType;
    InitGrid(uCount, vCount);
}

} // namespace ozaplugins_200602
