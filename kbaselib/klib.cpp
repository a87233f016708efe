/*
 * Holds settings shared by the process in static variables and answers questions about the machine
 * through system calls. The setters and getters work on those variables without any lock, so
 * callers must stay on one thread. The system queries keep nothing and ask anew on each call.
 */
#include "kbaselib/klib.h"

#include "kbaselib/kpath.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <sys/sysinfo.h>
#include <unistd.h>

namespace ozaplugins_200602_KBaselib {

/// A text that is never destroyed, since logs are written while the program ends, too.
union LastingText {
    constexpr LastingText() : mText() {}
    // The empty body is deliberate: a union does not destroy its members by itself, so mText
    // remains readable by destructors that run at exit.
    ~LastingText() {}

    KString mText;
};

// Being initialised at compile time, these can be used by constructors of static objects in any
// other file, whatever their order.
static constinit LastingText Global_Directory;
static constinit LastingText Home_Directory;
static constinit LastingText Config_Directory;

static char gProjectFilePath[1024];

static bool gGlobalApplicationQuitting = false;
static bool gGlobalApplicationNew = false;
static bool gGlobalApplicationMerge = false;
static int gGlobalApplicationLock = 0;

const char* KLib_GetMasterDirectory() { return Global_Directory.mText; }
const char* KLib_GetHomeDirectory() { return Home_Directory.mText; }
const char* KLib_GetConfigDirectory() { return Config_Directory.mText; }
void KLib_SetMasterDirectory(const char* directory) { Global_Directory.mText = directory; }
void KLib_SetHomeDirectory(const char* directory) { Home_Directory.mText = directory; }
void KLib_SetConfigDirectory(const char* directory) { Config_Directory.mText = directory; }

void KLib_SetProjectFilePath(const char* path) {
    // The cut comes after cleaning, so the limit applies to the final text, and it leaves one byte
    // for the terminator that strcpy adds.
    const KString cleaned = KCleanPath(path).Left(sizeof(gProjectFilePath) - 1);
    std::strcpy(gProjectFilePath, cleaned);
}

const char* KLib_GetProjectFilePath() { return gProjectFilePath; }

bool KLib_GetApplicationQuit() { return gGlobalApplicationQuitting; }
void KLib_SetApplicationQuit(bool quitting) { gGlobalApplicationQuitting = quitting; }
bool KLib_GetApplicationNew() { return gGlobalApplicationNew; }
void KLib_SetApplicationNew(bool startingNewScene) { gGlobalApplicationNew = startingNewScene; }
bool KLib_GetApplicationMerge() { return gGlobalApplicationMerge; }
void KLib_SetApplicationMerge(bool merging) { gGlobalApplicationMerge = merging; }
bool KLib_GetApplicationClearModel() { return gGlobalApplicationNew || gGlobalApplicationQuitting; }

bool KLib_GetApplicationLock() { return gGlobalApplicationLock > 0; }

void KLib_SetApplicationLock(bool lock) {
    // Stopping at 0 keeps a surplus unlock from cancelling a later lock. After two locks and one
    // unlock the count is 1 and the application is still locked.
    gGlobalApplicationLock = std::max(gGlobalApplicationLock + (lock ? 1 : -1), 0);
}

bool KLib_GetComputerName(char* text, int size) {
    if (size < 1)
        return false;

    // Some systems cut a name that does not fit instead of refusing it, and leave it without an end.
    if (gethostname(text, size) == 0 && std::memchr(text, '\0', size))
        return true;

    // With a size of 1 the terminator replaces the "?", leaving an empty text.
    std::strncpy(text, "?", size);
    text[size - 1] = '\0';
    return false;
}

bool KLib_GetOSVersion(char*, int) { return false; }

// Counts the configured processors, including those that are currently offline.
int KLib_GetProcessorCount() { return sysconf(_SC_NPROCESSORS_CONF); }
int KLib_GetPageSize() { return sysconf(_SC_PAGESIZE); }

int KLib_GetMaxFreeSize() {
    struct sysinfo facts;
    if (sysinfo(&facts) != 0)
        return 0;

    // The product is formed in 64 bits before the shift: 524,288 units of 4,096 bytes give 2,048.
    // As bytes, that amount would already overflow the int returned.
    const auto toMebibytes = [&](unsigned long long units) { return units * facts.mem_unit >> 20; };
    return static_cast<int>(toMebibytes(facts.freeram) + toMebibytes(facts.freeswap));
}

int KLib_GetSerialDeviceCount() { return 2; }
int KLib_GetSerialDevicePortNumber(int device) { return device == 0 ? 2 : 1; }

void KLib_GetCurrentLocalTime(kLocalTime& time) {
    const std::time_t now = std::time(nullptr);
    std::tm local;
    // If the conversion fails, the caller's time stays untouched.
    if (localtime_r(&now, &local))
        time = {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
                local.tm_hour,        local.tm_min,     local.tm_sec};
}

bool KLib_SetLocalTime(const kLocalTime& time) {
    std::tm local = {};
    local.tm_year = time.mYear - 1900;
    local.tm_mon = time.mMonth - 1;
    local.tm_mday = time.mDay;
    local.tm_hour = time.mHour;
    local.tm_min = time.mMinute;
    local.tm_sec = time.mSecond;

    const std::time_t seconds = std::mktime(&local);
    const timespec clock = {seconds, 0};
    // A failed conversion yields -1 and stops here, before the clock is touched. The milliseconds
    // of the input are ignored.
    return seconds != -1 && clock_settime(CLOCK_REALTIME, &clock) == 0;
}

} // namespace ozaplugins_200602_KBaselib
