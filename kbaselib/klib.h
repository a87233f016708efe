#pragma once

/// Settings and facts that the whole process shares. They are used on the host's thread only.
namespace ozaplugins_200602_KBaselib {

// Directories. All are "" until set and keep the text as it was given. Log files are written to the master
// directory, whose text ends with a '/'; settings files live in the configuration directory.
const char* KLib_GetMasterDirectory();
const char* KLib_GetHomeDirectory();
const char* KLib_GetConfigDirectory();
void KLib_SetMasterDirectory(const char* directory);
void KLib_SetHomeDirectory(const char* directory);
void KLib_SetConfigDirectory(const char* directory);

/// The path is cleaned and cut to 1,023 characters.
void KLib_SetProjectFilePath(const char* path);
const char* KLib_GetProjectFilePath();

// What the application is doing.
bool KLib_GetApplicationQuit();
void KLib_SetApplicationQuit(bool quitting);
bool KLib_GetApplicationNew();
void KLib_SetApplicationNew(bool startingNewScene);
bool KLib_GetApplicationMerge();
void KLib_SetApplicationMerge(bool merging);

/// Whether the scene is being cleared: the application quits or starts a new one.
bool KLib_GetApplicationClearModel();

/// Locks are counted: each one set needs to be taken back.
bool KLib_GetApplicationLock();
void KLib_SetApplicationLock(bool lock);

/// Writes the host name into a buffer of size bytes. When it is unknown or does not fit, writes "?" and
/// returns false.
bool KLib_GetComputerName(char* text, int size);

/// This platform does not tell: false, and the text stays as it is.
bool KLib_GetOSVersion(char* text, int size);

int KLib_GetProcessorCount();
int KLib_GetPageSize();

/// Free main memory and swap space, in mebibytes.
int KLib_GetMaxFreeSize();

int KLib_GetSerialDeviceCount();
int KLib_GetSerialDevicePortNumber(int device);

struct kLocalTime {
    int mYear = 0;  ///< four digits
    int mMonth = 0; ///< 1 to 12
    int mDay = 0;
    int mHour = 0;
    int mMinute = 0;
    int mSecond = 0;
    int mMillisecond = 0;
};

/// To the second; the millisecond is 0.
void KLib_GetCurrentLocalTime(kLocalTime& time);

/// Sets the computer's clock, which takes the right to do so.
bool KLib_SetLocalTime(const kLocalTime& time);

} // namespace ozaplugins_200602_KBaselib
