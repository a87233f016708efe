#pragma once

#include "kbaselib/kfile.h"
#include "kbaselib/ktextfile.h"
#include "kobject/kinterface.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"

#include <cstdint>
#include <memory>

namespace ozaplugins_200602 {

/// What takes a motion file apart, or prints one, is of two kinds, each released in its own way.
struct KOzaMotionFileRelease {
    void operator()(ozaplugins_200602_KBaselib::KTextFile* file) const { delete file; }
    void operator()(ozaplugins_200602_KBaselib::IKObject* file) const { file->Destroy(); }
};

/// The base of the readers of recorded motion.
///
/// A format says what its options are and how it reads. This class sees to the rest: the checks before it, a
/// scene that is as it was when the import fails, and the reason.
class KOzaMotionReader : public KOzaReader {
public:
    using KOzaReader::KOzaReader;

    /// Reads the file's header, whatever the flag says.
    KStreamOptionsMotion* GetReadOptions(bool parseFile) override;
    bool Read(KOzaScene& scene, KStreamOptions* options) override;

protected:
    /// Puts the defaults of the format and what the file says into new options. False leaves error 0.
    virtual bool ReadOptions(KStreamOptionsMotion& options) = 0;

    /// Brings what it has made into the scene last. False without an error of its own leaves error 0; what it
    /// has made goes in any case.
    virtual bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) = 0;

    /// Whether a text file is long enough for so many numbers. Ask before making room for what it claims.
    bool CanHold(std::int64_t numberCount) const;

    /// Leaves as the reason that a file has fewer frames than it promises. Always false.
    bool FailAfterFrames(int readCount, int promisedCount);

    /// Whether all names of a tree differ. If not, the user hears which.
    bool CheckNames(KOzaNode* root, const KStreamOptionsMotion& options);
    /// Adds a text to the message, and shows it under "Error" or "Warning".
    void Tell(const KStreamOptionsMotion& options, const char* caption, const KString& text);

    /// The name given to FileOpen; empty when no file is open.
    KString mFileName;

    /// In which frames the scene shows its times after the import; the global mode leaves that as it is.
    KTime::ETimeMode mSceneTimeMode = KTime::eModeGlobal;

private:
    bool FailCorrupted();
};

/// The same with the open file, of the class that takes the format apart.
template <typename File> class KOzaMotionFileReader : public KOzaMotionReader {
public:
    using KOzaMotionReader::KOzaMotionReader;

    bool FileOpen(const char* fileName) override {
        if (IsFileOpen())
            FileClose();
        // Others may never end.
        if (ozaplugins_200602_KBaselib::FileIsRegular(fileName))
            mFile.reset(CreateFileObject(fileName));
        if (IsFileOpen())
            mFileName = fileName;
        else
            mError.SetLastErrorID(eFileNotOpened);
        return IsFileOpen();
    }

    bool FileClose() override {
        const bool wasOpen = IsFileOpen();
        if (!wasOpen)
            mError.SetLastErrorID(eFileNotOpened);
        mFile.reset();
        mFileName.Empty();
        return wasOpen;
    }

    bool IsFileOpen() const override { return mFile != nullptr; }

protected:
    /// Opens a file for reading; null when it can't.
    virtual File* CreateFileObject(const char* fileName) = 0;

    std::unique_ptr<File, KOzaMotionFileRelease> mFile;
};

/// A new object of the class, which has opened the file; null when it can't.
template <typename File> File* OpenMotionFile(const char* fileName, const char* mode) {
    auto file = std::make_unique<File>();
    return file->Open(fileName, mode) ? file.release() : nullptr;
}

} // namespace ozaplugins_200602
