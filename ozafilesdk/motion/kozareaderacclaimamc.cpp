/*
 * Reads the motion of an AMC file for a skeleton that the options must already hold. ReadMotion
 * first fills curves of its own, and merges them into the scene under a new take only when the
 * whole file has been read.
 */
#include "ozafilesdk/motion/kozareaderacclaimamc.h"

#include "ozafilesdk/motion/kozamotionframes.h"

namespace ozaplugins_200602 {

KOzaFileAcclaimAmc* KOzaReaderAcclaimAmc::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAcclaimAmc>(fileName, "r");
}

bool KOzaReaderAcclaimAmc::ReadOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kImportCreateReferenceNode, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kImportDummyNodes, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kImportLimits, kOptionOff);
    return mFile->ReadOptions(&options);
}

bool KOzaReaderAcclaimAmc::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KObject* object = options.GetASFScene();
    if (!object || !object->Is(KOzaAsfScene::ClassId))
        return Fail(eStreamOptionsNotSet, "An AMC file needs the skeleton of its ASF file");
    auto& skeleton = static_cast<KOzaAsfScene&>(*object);

    KOzaAsfScene::Curves curves;
    KTime end;
    // The scene is still untouched here, and the base class supplies a reason if the file has left
    // none.
    if (!mFile->Read(skeleton, options, curves, end) || OzaSdkIsMemoryLow())
        return false;
    const KString takeName = GenerateMotionTakeName(scene, mFileName);
    skeleton.MergeASFToOZA(scene, takeName, options, curves);
    // The time shown begins at the start in the options and ends where reading the file has put
    // it.
    ShowMotionTake(scene, takeName, {options.GetStart(), end});
    return true;
}

} // namespace ozaplugins_200602
