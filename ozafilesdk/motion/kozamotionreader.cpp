/*
 * Runs the import of a motion file around the two steps that a format supplies, ReadOptions and
 * ReadMotion. GetReadOptions makes new options and has the format fill them; Read checks the
 * options, lets the format build the motion, and then keeps the result or fails with a reason.
 * Both clear the last error first, which lets FailCorrupted see whether the format has left one of
 * its own.
 */
#include "ozafilesdk/motion/kozamotionreader.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/io/kozaunfinishedread.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"

#include <sys/stat.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

/// For content that could not be read: sees to it that there is a reason. Answers false.
bool KOzaMotionReader::FailCorrupted() {
    // Lack of memory wins over an error already set, as it can make a sound file look corrupted. A
    // negative ID means that nobody has given a reason yet.
    if (OzaSdkIsMemoryLow())
        Fail(eUnidentifiedError, "Out of memory");
    else if (mError.GetLastErrorID() < 0)
        Fail(eFileCorrupted);
    return false;
}

KStreamOptionsMotion* KOzaMotionReader::GetReadOptions(bool) {
    mError.ClearLastError();
    if (!IsFileOpen()) {
        Fail(eFileNotOpened);
        return nullptr;
    }
    KStreamOptionsMotion* options = KStreamOptionsMotionCreate();
    if (!options || !kWithoutMemory(false, [&] { return ReadOptions(*options); })) {
        FailCorrupted();
        if (options)
            options->Destroy();
        return nullptr;
    }
    MakeFramesUsable(*options);
    return options;
}

bool KOzaMotionReader::Read(KOzaScene& scene, KStreamOptions* options) {
    mError.ClearLastError();
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    if (!options || !options->Is(KStreamOptionsMotion::ClassId))
        return Fail(eStreamOptionsNotSet);
    auto& motionOptions = static_cast<KStreamOptionsMotion&>(*options);
    // Done again here, since the caller may have changed the frames after GetReadOptions.
    MakeFramesUsable(motionOptions);

    // The reader can be used more than once: a mode from an earlier import must not reach this
    // scene.
    mSceneTimeMode = KTime::eModeGlobal;
    KOzaUnfinishedRead unfinished(scene);
    const bool isRead = kWithoutMemory(false, [&] { return ReadMotion(scene, motionOptions); });
    if (!isRead || !unfinished.Finish())
        return FailCorrupted();
    // This could not be taken back.
    if (mSceneTimeMode != KTime::eModeGlobal)
        scene.GetGlobalTimeSettings().SetTimeMode(mSceneTimeMode);
    return true;
}

// A file of 5 bytes can hold 3 numbers, as in "1 2 3", since (5 + 1) / 2 is 3; a claim of 4 is
// refused.
bool KOzaMotionReader::CanHold(std::int64_t numberCount) const {
    struct stat facts;
    // Each has a digit and, but for the last one, something behind it.
    return stat(mFileName, &facts) == 0 && numberCount <= (std::int64_t(facts.st_size) + 1) / 2;
}

bool KOzaMotionReader::FailAfterFrames(int readCount, int promisedCount) {
    return Fail(eFileCorrupted, KString("Only ") + readCount + " of the " + promisedCount +
                                    " frames that the file promises can be read");
}

bool KOzaMotionReader::CheckNames(KOzaNode* root, const KStreamOptionsMotion& options) {
    KString message = "Duplicate names found in " + ExtractFileName(mFileName, true) + ":";
    if (CheckDuplicateNodeNames(root, message))
        return true;
    // This sets no error, so a ReadMotion that fails for it ends with eFileCorrupted, unless
    // memory is low.
    Tell(options, "Error", message);
    return false;
}

void KOzaMotionReader::Tell(const KStreamOptionsMotion& options, const char* caption, const KString& text) {
    mMessage += text + "\n";
    options.MessageCallback2(caption, text, "Ok", nullptr, nullptr, 0);
}

} // namespace ozaplugins_200602
