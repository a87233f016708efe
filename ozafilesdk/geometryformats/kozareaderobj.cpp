/*
 * Reads an open OBJ file in two stages: the parser gathers statements and materials into a content
 * object, and the scene builder then makes nodes from it. A parsing error thus ends the reading
 * before any node is built.
 */
#include "ozafilesdk/geometryformats/kozareaderobj.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/geometryformats/kobjparser.h"
#include "ozafilesdk/geometryformats/kobjscenebuilder.h"
#include "ozafilesdk/io/kozaunfinishedread.h"

namespace ozaplugins_200602 {

bool KOzaReaderObj::FileOpen(const char* fileName) {
    FileClose();
    if (!mStatements.Open(fileName))
        return Fail(eFileNotOpened, KString("File can't be opened: ") + fileName);
    mFileName = fileName;
    return true;
}

bool KOzaReaderObj::FileClose() {
    mStatements.Close();
    mFileName.Empty();
    return true;
}

bool KOzaReaderObj::Read(KOzaScene& scene, KStreamOptions* options) {
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    if (!options || !options->Is(KStreamOptionsObj::ClassId))
        return Fail(eStreamOptionsNotSet);

    KOzaUnfinishedRead unfinished(scene);
    KObjMaterials materials(mManager, mFileName);
    KObjContent content;
    // Earlier reading may have moved the position, so each Read starts from the first statement.
    mStatements.Rewind();
    KObjParser parser(mStatements, materials, content);
    const bool isRead = parser.Read();
    // Taken over before the result is looked at, so the parser's remarks also survive a failure.
    mMessage += parser.GetMessage();
    if (!isRead)
        return Fail(eFileCorrupted, mFileName + ", " + parser.GetError());

    KString referenceNodeName;
    if (static_cast<KStreamOptionsObj*>(options)->GetOption(KStreamOptionsObj::kCreateReferenceNode) == 1)
        referenceNodeName = ozaplugins_200602_KBaselib::ExtractFileName(mFileName, false) + "_root";
    // Finish is reached only if the builder succeeds.
    return KObjSceneBuilder(mManager, content).LoadScene(unfinished.GetNewNodes(), referenceNodeName) &&
           unfinished.Finish();
}

} // namespace ozaplugins_200602
