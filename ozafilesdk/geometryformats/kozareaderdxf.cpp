/*
 * Reads the pairs of an open DXF file into a scene by means of a scene builder. FileOpen has to
 * come first, and Read also needs options of the DXF class. The file stays open after Read, until
 * FileClose or the next FileOpen.
 */
#include "ozafilesdk/geometryformats/kozareaderdxf.h"

#include "ozafilesdk/geometryformats/kdxfscenebuilder.h"
#include "ozafilesdk/io/kozaunfinishedread.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

bool KOzaReaderDxf::FileOpen(const char* fileName) {
    FileClose();
    if (!mPairs.Open(fileName))
        return Fail(eFileNotOpened, KString("File can't be opened: ") + fileName);
    mFileName = fileName;
    return true;
}

bool KOzaReaderDxf::FileClose() {
    mPairs.Close();
    mFileName.Empty();
    return true;
}

bool KOzaReaderDxf::Read(KOzaScene& scene, KStreamOptions* options) {
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    if (!options || !options->Is(KStreamOptionsDxf::ClassId))
        return Fail(eStreamOptionsNotSet);

    KOzaUnfinishedRead unfinished(scene);
    KDxfSceneBuilder builder(mManager, mPairs, static_cast<const KStreamOptionsDxf&>(*options), IsOurs());
    if (builder.Read(unfinished.GetNewNodes()))
        return unfinished.Finish();

    // The builder fails without an error text when the file just ends. The nodes are then kept,
    // though Read still answers false.
    const bool isCutShort = builder.GetError().IsEmpty();
    if (isCutShort)
        unfinished.Finish();
    return Fail(eFileCorrupted,
                mFileName + ", line " + mPairs.GetLineNumber() + ": " +
                    (isCutShort ? KString("The file ends amid its entities") : builder.GetError()));
}

/// Whether our writer made the file.
bool KOzaReaderDxf::IsOurs() {
    mPairs.GoTo({});
    const bool isOurs = mPairs.GetLine() && mPairs.Is(999, "Quorbel Dxf writer for OZA");
    // Goes back to the start again, so the builder also gets the pair that was looked at.
    mPairs.GoTo({});
    return isOurs;
}

} // namespace ozaplugins_200602
