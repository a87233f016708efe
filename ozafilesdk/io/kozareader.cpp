/*
 * Records errors with their texts and finds repeated node names, by a count that the lambda keeps
 * while ListFaultyNodeNames asks about names.
 */
#include "ozafilesdk/io/kozareader.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/io/kozanodenamelist.h"

namespace ozaplugins_200602 {

namespace {

// An EError picks its text by position, so both lists must keep the same order.
constexpr const char* sErrorTable[] = {
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Wrong password",
    "Stream options not set",
    "Unidentified error",
};

} // namespace

KOzaReader::KOzaReader(KOzaSdkManager& manager)
    : mManager(manager), mError(sErrorTable, std::size(sErrorTable)) {}

bool KOzaReader::Fail(EError error, const char* reason) {
    mError.SetLastError(error, reason ? reason : mError.GetErrorString(error));
    return false;
}

bool KOzaReader::CheckDuplicateNodeNames(KOzaNode* node, KString& message) {
    KCharPtrSet timesSeen;
    timesSeen.SetCaseSensitive(true);
    return ListFaultyNodeNames(node, message, [&](const char* name) {
        auto* seen = timesSeen.FindEqual(name);
        if (!seen)
            timesSeen.Add(name, 1);
        // True on the second appearance alone: for "Arm" three times the answers are false, true,
        // false, so the message gets it once.
        return seen && seen->Value++ == 1;
    });
}

} // namespace ozaplugins_200602
