/*
 * Holds what the writers of all formats share: the last error with its text, the versions that a
 * format knows, and two walks through the nodes of a scene. A derived writer registers its
 * versions before one is chosen, since SetFileExportVersion accepts registered names alone and the
 * first of them is the default.
 */
#include "ozafilesdk/io/kozawriter.h"

#include "ozafilesdk/io/kozanodenamelist.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstring>

namespace ozaplugins_200602 {

namespace {

// Indexed by EError, so the texts keep the order of its numbers: eOutOfDiskSpace is 3 and finds
// the fourth text.
constexpr const char* sErrorTable[] = {
    "File is corrupted", "File not opened",        "File not created",
    "Out of disk space", "Stream options not set", "Unidentified error",
};

} // namespace

KOzaWriter::KOzaWriter(KOzaSdkManager& manager)
    : mManager(manager), mError(sErrorTable, std::size(sErrorTable)) {}

KOzaWriter::~KOzaWriter() { DeleteAndClear(mSupportedVersions); }

bool KOzaWriter::Fail(EError error, const char* reason) {
    mError.SetLastError(error, reason ? reason : mError.GetErrorString(error));
    return false;
}

// A null list adds nothing, and a further call appends, which leaves the default version as it
// was.
void KOzaWriter::FillSupportedVersionArray(const char* const* versions) {
    for (; versions && *versions; ++versions)
        mSupportedVersions.Add(new KString(*versions));
}

bool KOzaWriter::SetFileExportVersion(const KString& version) {
    for (const KString* supported : mSupportedVersions) {
        if (std::strcmp(*supported, version) == 0) {
            mFileExportVersion = version;
            return true;
        }
    }
    return false;
}

KString KOzaWriter::GetFileExportVersion() const {
    if (mFileExportVersion.IsEmpty() && mSupportedVersions.GetCount() > 0)
        return *mSupportedVersions[0];
    return mFileExportVersion;
}

KOzaNode* KOzaWriter::FindRootNode(KOzaScene& scene) {
    // Each child is tested before its own children are counted, so a selected node where the way
    // forks is still found. The scene's root itself is not tested.
    for (KOzaNode* node = scene.GetRootNode(); node && node->GetChildCount() == 1;) {
        node = node->GetChild(0);
        if (node->GetSelected(false))
            return node;
    }
    return nullptr;
}

bool KOzaWriter::CheckSpaceInNodeNameRecursive(KOzaNode* node, KString& message) {
    return ListFaultyNodeNames(node, message,
                               [](const char* name) { return std::strpbrk(name, " \t\n") != nullptr; });
}

} // namespace ozaplugins_200602
