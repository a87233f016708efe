#include "ozafilesdk/io/kozareader.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

namespace ozaplugins_200602 {

namespace {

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

bool KOzaReader::CheckDuplicateNodeNames(KOzaNode* node, KString& message) {
    KCharPtrSet names;
    names.SetCaseSensitive(true);
    bool areUnique = true;
    for (KOzaNodeWalk walk(node); KOzaNode* current = walk.NextNode();) {
        auto* known = names.FindEqual(current->GetName());
        if (!known)
            names.Add(current->GetName(), 1);
        else if (known->Value++ == 1) {
            message = message + "\n    " + current->GetName();
            areUnique = false;
        }
    }
    return areUnique;
}

} // namespace ozaplugins_200602
