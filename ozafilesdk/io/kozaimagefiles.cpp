#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KString GetImagePath(const char* fileName, const char* imageName) {
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(fileName));
    const KString path = MakeFullPath(folder, imageName);
    return FileIsRegular(path) ? path : KString(imageName);
}

} // namespace ozaplugins_200602
