/*
 * Remembers a camera's object and, if its direct parent aims it, that group.
 */
#include "plugin/export/ozatavoexport.h"

KTavoExportCameraInfo::KTavoExportCameraInfo(const MDagPath& path) : mCameraObject(MFnCamera(path).object()) {
    MDagPath parent = path;
    if (parent.pop() && parent.apiType() == MFn::kLookAt)
        mLookAtObject = parent.node();
}
