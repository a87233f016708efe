/*
 * Turns the scene's selected figure at rest into an ASF skeleton and prints it; no animation
 * frames are sampled. WriteMotion samples the default take, builds the skeleton from that pose,
 * checks the names and only then writes. The finished skeleton goes to the options, where the
 * writing of an AMC file can find it afterwards.
 */
#include "ozafilesdk/motion/kozawriteracclaimasf.h"

namespace ozaplugins_200602 {

KOzaFileAcclaimAsf* KOzaWriterAcclaimAsf::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAcclaimAsf>(fileName, "w");
}

void KOzaWriterAcclaimAsf::SetWriteOptions(KStreamOptionsMotion& options) { SetAcclaimOptions(options); }

bool KOzaWriterAcclaimAsf::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNode* root = FindFigure(scene, options, "ASF", "Scene must have a single root node.");
    if (!root)
        return false;
    if (root->FindChild("root"))
        return Refuse(options, "Model name \"root\" is only allowed for the ASF root node.");

    // The predicate holds back no node, while the BVH and HTR writers pass their IsEndSite here.
    KOzaFigureSampler figure(GetFigureTop(scene, *root, options),
                             CollectFigureJoints(*root, [](const KOzaNode&) { return false; }));
    if (!figure.SampleDefault())
        return false;
    // Held here until release() below, so that a failed name check still frees it.
    std::unique_ptr<KOzaAsfScene, KOzaMotionFileRelease> skeleton(new KOzaAsfScene);
    skeleton->OZAToASF(figure, options.GetOption(KStreamOptionsMotion::kTranslation) == kOptionOn);

    KSdkVector<KString> names;
    for (int i = 0; i < skeleton->GetCount(); ++i)
        names.push_back(skeleton->GetNode(i).mName);
    if (!CheckWrittenNames(names, "ASF", KOzaFileAcclaimAsf::kSeparators, KOzaFileAcclaimAsf::kSigns,
                           options))
        return false;
    options.ProgressCallback(nullptr, "Writing ASF node hierarchy", 0.0f);
    mFile->Write(skeleton.get());
    // release() gives up the skeleton, so this must come after its last use here.
    options.SetASFScene(skeleton.release(), true);
    return true;
}

void SetAcclaimOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kTranslation, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportRequireSingleRootNode, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportFrameRate, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportFrameRange, kOptionOff);
}

} // namespace ozaplugins_200602
