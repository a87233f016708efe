/*
 * Keeps the toolkit's one list of errors, the text for each code, and the place in a file where
 * the first error arose. A push records the code and raises ftkerr3ds, which stays up until the
 * list is cleared. ErrorPlace3ds objects tell which chunk is being worked on, and the first push
 * notes that chunk's tag and position. All of it is global and has no lock.
 */
#include "ozafilesdk/3dsftk/3dserr.h"

#include "ozafilesdk/3dsftk/chunk3ds.h"

#include <iterator>

errrec3ds ErrStack[kErrorCount3ds];
std::uint8_t ftkerr3ds = 0;
std::uint8_t ignoreftkerr3ds = 0;

namespace {

// The last entry is for what no longer fits; the one before it always ends the list.
constexpr int kOverflow = kErrorCount3ds - 1;
// With 21 entries, errors go into 0 to 18, entry 19 keeps the ending code 0, and entry 20 is for
// overflow.
constexpr int kListEnd = kOverflow - 1;

const chunk3ds* gCurrentChunk = nullptr;
errplace3ds gPlace;
bool gHasPlace = false;

// The error code is the index, so the order has to follow ErrorId3ds from 0 to 19.
constexpr const char* kErrorTexts[] = {
    "NO_FTK_ERRORS: No errors are pending",
    "ERR_NO_MEM: Not enough memory to complete operation",
    "ERR_INVALID_ARG: The argument passed to the function is invalid.  Usually caused by a NULL pointer or "
    "an "
    "out of range numeric argument.",
    "ERR_INVALID_DATA: The structure passed as an argument to the function has invalid or out of range data "
    "in its fields.",
    "ERR_INVALID_CHUNK: An invalid chunk structure was encountered while reading the database. Usually "
    "caused "
    "by a corrupt database or file",
    "ERR_INVALID_DATABASE: The database passed as an argument has not be created yet.",
    "ERR_WRONG_DATABASE: The database passed as an argument is the wrong kind of database for this function.",
    "ERR_UNFOUND_CHUNK: The database is missing important file chunks needed to fill out the requested "
    "structure.  Usually caused by a corrupt database or file",
    "ERR_WRONG_OBJECT: The name passed to the functions exists, but is not the type of object asked for.  "
    "For "
    "example, asking for a mesh object with the GetCameraByName3ds function.",
    "ERR_NO_SUCH_FILE: The filename passed as an argument for reading does not exist",
    "ERR_INIT_FAILED: Failed to initialize structure passed as an argument",
    "ERR_OPENING_FILE: Could not open requested file",
    "ERR_CLOSING_FILE: Could not close requested file",
    "ERR_READING_FILE: Error occured while reading file",
    "ERR_CREATING_DATABASE: Error occured while creating database",
    "ERR_READING_DATABASE: Error occured while reading database",
    "ERR_WRITING_DATABASE: Error occured while writing database",
    "ERR_WRITING_FILE: Error occured while writing file",
    "ERR_STRING_TOO_LONG: String encountered in file, structure, or as an argument was longer than expected. "
    " "
    "Possibly caused by an uninitialed pointer, corrupt file or database",
    "ERR_TOO_MANY_FILES: The toolkit has reached its maximum open file limit of 252 files.",
};

void Record(errrec3ds& entry, std::uint32_t id) { entry = {id, ErrCodeToString3ds(id)}; }

} // namespace

const char* ErrCodeToString3ds(std::uint32_t id) {
    // N_ERRORS is 22 and lies past the end of the table, so it is answered apart.
    if (id == N_ERRORS)
        return "N_ERRORS: More errors were reported then could be recorded.";
    return id < std::size(kErrorTexts) ? kErrorTexts[id] : "Unknown error code was encountered";
}

void PushErrList3ds(std::uint32_t id) {
    if (id == NO_FTK_ERRORS)
        return;

    // Only what came first has a place of its own: later errors mostly follow from it.
    if (!ftkerr3ds && gCurrentChunk && gCurrentChunk->readslot != InvalidFileContext3ds) {
        // Tag and position are copied, so the place can still be read after the chunk is gone.
        gPlace = {gCurrentChunk->tag, gCurrentChunk->position};
        gHasPlace = true;
    }
    ftkerr3ds = True3ds;

    for (int i = 0; i < kListEnd; ++i)
        if (ErrStack[i].id == NO_FTK_ERRORS) {
            Record(ErrStack[i], id);
            // Ends the list right behind the new entry, whatever that place held before.
            ErrStack[i + 1].id = NO_FTK_ERRORS;
            return;
        }
    // A free overflow entry takes the code itself; one in use turns into N_ERRORS, which tells
    // that more came than could be kept.
    Record(ErrStack[kOverflow], ErrStack[kOverflow].id == NO_FTK_ERRORS ? id : std::uint32_t(N_ERRORS));
}

void ClearErrList3ds() {
    // With the flag down, the next push counts as the first again and may note a new place.
    ftkerr3ds = False3ds;
    gHasPlace = false;
    for (int i = 0; i < kOverflow; ++i)
        ErrStack[i].id = NO_FTK_ERRORS;
}

const errplace3ds* ReturnErrorPlace3ds() { return gHasPlace ? &gPlace : nullptr; }

// The outer chunk is remembered and put back by the destructor, so these objects have to end in
// reverse order, as nested local variables do.
ErrorPlace3ds::ErrorPlace3ds(const chunk3ds* chunk) : mOuterChunk(gCurrentChunk) { gCurrentChunk = chunk; }

ErrorPlace3ds::~ErrorPlace3ds() { gCurrentChunk = mOuterChunk; }
