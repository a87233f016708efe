#pragma once

#include "ozafilesdk/io/kozaoutputfile.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/motion/kozamotionreader.h"
#include "ozafilesdk/motion/kozanodesampler.h"

namespace ozaplugins_200602 {

/// The base of the writers of recorded motion.
///
/// A format says what its options are and how it writes. This class sees to the rest: the checks before it,
/// an older file that stays until the new one is complete, and the reason of a failure.
class KOzaMotionWriter : public KOzaWriter {
public:
    using KOzaWriter::KOzaWriter;

    KStreamOptionsMotion* GetWriteOptions() override;
    /// With true, the file is complete and in its place. New options have no frames, which most formats can't
    /// do without: set them before.
    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    // These formats ask for no other names or forms.
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

protected:
    /// Sets the defaults of the format.
    virtual void SetWriteOptions(KStreamOptionsMotion& options) = 0;

    /// Prints all of the file. False without an error of its own leaves error 5.
    virtual bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) = 0;

    /// Whether a file of the format is whole without frames.
    virtual bool IsWholeWithoutFrames() const { return false; }

    /// Has the curves of a tree tell all of its motion, whatever its pivots and limits do.
    static void BakeAnimation(KOzaNode& root, const KStreamOptionsMotion& options);

    /// For formats without a hierarchy: bakes and samples the selected nodes, parents first, but not the
    /// references of markers. Places are seen from the scene's only branch unless the options ask for the
    /// world.
    KOzaNodeSampler SampleSelectedNodes(KOzaScene& scene, const KStreamOptionsMotion& options);
    /// Whether there are markers, and no more than a file may have. If not, that is the reason.
    bool CheckMarkerCount(const KOzaNodeSampler& sampler);

    /// For formats of one figure: the first node to write, with its animation baked. Null leaves an error:
    /// the reason given when there is none, or which names have blanks.
    KOzaNode* FindFigure(KOzaScene& scene, const KStreamOptionsMotion& options, const char* format,
                         const char* reason);
    /// What a figure's place is seen from: its parent, unless the options ask for the world.
    static KOzaNode& GetFigureTop(KOzaScene& scene, KOzaNode& root, const KStreamOptionsMotion& options);
    /// Whether a reader can tell the names in a file apart: they differ, have a text, and none has a
    /// character that separates names or begins with a sign. If not, the user hears which.
    bool CheckWrittenNames(const KSdkVector<KString>& names, const char* format, const char* separators,
                           const char* signs, const KStreamOptionsMotion& options);
    /// Shows a text under "Error" and fails with it.
    bool Refuse(const KStreamOptionsMotion& options, const KString& text);

    KOzaOutputFile mOutput;

private:
    /// Whether all that was printed has reached the disk.
    virtual bool CloseFile() = 0;
};

/// The same with the file, of the class that prints the format.
template <typename File> class KOzaMotionFileWriter : public KOzaMotionWriter {
public:
    using KOzaMotionWriter::KOzaMotionWriter;

    bool FileCreate(const char* fileName) override {
        mFile.reset();
        if (mOutput.Create(fileName))
            mFile.reset(CreateFileObject(mOutput.GetPath()));
        if (mFile)
            return true;
        mOutput.Discard();
        return Fail(eFileNotOpened, KString("Cannot open file \"") + fileName + "\" for writing.");
    }

    /// What Write did not complete goes.
    bool FileClose() override {
        const bool wasOpen = IsFileOpen();
        mFile.reset();
        mOutput.Discard();
        return wasOpen || Fail(eFileNotOpened);
    }

    bool IsFileOpen() const override { return mFile != nullptr; }

protected:
    /// Opens a file for writing; null when it can't.
    virtual File* CreateFileObject(const char* fileName) = 0;

    std::unique_ptr<File, KOzaMotionFileRelease> mFile;

private:
    bool CloseFile() override { return mFile->Close(); }
};

} // namespace ozaplugins_200602
