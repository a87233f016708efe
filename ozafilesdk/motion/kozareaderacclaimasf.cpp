/*
 * Builds the nodes of a skeleton from an ASF file and puts them into the scene below a reference
 * node. The skeleton itself then goes to the options, where a later import of an AMC file looks
 * for it.
 */
#include "ozafilesdk/motion/kozareaderacclaimasf.h"

#include "ozafilesdk/motion/kozaskeletonnodes.h"

namespace ozaplugins_200602 {

KOzaFileAcclaimAsf* KOzaReaderAcclaimAsf::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAcclaimAsf>(fileName, "r");
}

bool KOzaReaderAcclaimAsf::ReadOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kImportCreateReferenceNode, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kImportDummyNodes, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kImportLimits, kOptionOff);
    // Only defaults are set and nothing of the file is read, so this can't fail.
    return true;
}

bool KOzaReaderAcclaimAsf::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    options.ProgressCallback(nullptr, "Reading ASF node hierarchy", 0.0f);
    // The pointer gets rid of the skeleton on each early return below.
    std::unique_ptr<KOzaAsfScene, KOzaMotionFileRelease> skeleton(new KOzaAsfScene);
    const bool keepsDummies = options.GetOption(KStreamOptionsMotion::kImportDummyNodes) == kOptionOn;
    if (!mFile->Read(skeleton.get(), !keepsDummies))
        return false;

    const bool limits = options.GetOption(KStreamOptionsMotion::kImportLimits) == kOptionOn;
    KOzaNode* root = skeleton->ASFToOZA(mManager, limits);
    if (OzaSdkIsMemoryLow() || !CheckNames(root, options))
        return false;
    KOzaNode* reference = mManager.CreateKOzaNode("Model::" + skeleton->GetReferenceName());
    reference->AddChild(root);
    AddFigure(scene, *reference, options);
    // Comes last, when nothing can fail any more: from here on the skeleton belongs to the
    // options.
    options.SetASFScene(skeleton.release(), true);
    return true;
}

} // namespace ozaplugins_200602
