#pragma once

#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/ozafilesdk/scenecomparison.h"

#include <functional>
#include <initializer_list>
#include <vector>

namespace ozaplugins_200602 {

/// Reads motion files into scenes, and writes scenes into motion files, in a folder of its own.
class MotionTest : public SceneTest {
protected:
    ~MotionTest() override;

    using ChangeOptions = std::function<void(KStreamOptionsMotion& options)>;

    /// The format is that of the file's name. False leaves the reason in mError.
    bool Read(KOzaScene& scene, const std::string& path, const ChangeOptions& change = {});
    /// A new scene with the content of a file; null, with the reason in mError, when it was refused.
    KOzaScene* Read(const std::string& path, const ChangeOptions& change = {});

    /// The same for the content of a file.
    KOzaScene* ReadText(const std::string& fileName, const std::string& text,
                        const ChangeOptions& change = {});

    /// As a change of options: keeps in sMessage what the user is told.
    static void Listen(KStreamOptionsMotion& options);

    /// Writes all nodes below the reference node of an import, or below the root, in the frames in which the
    /// scene was read or written last.
    bool Write(KOzaScene& scene, const std::string& path, const ChangeOptions& change = {});

    /// Writes a scene, reads it again, and answers what then is different in its current take.
    std::string FindDifferencesAfter(KOzaScene& scene, const std::string& fileName,
                                     double placeTolerance = 1e-4, const ChangeOptions& change = {});

    /// Reads a file cut at every byte into a scene that holds something already. What is refused leaves it as
    /// it was. Files with a large header may begin with a length.
    void ReadCutFiles(const std::string& fileName, const std::string& content, std::size_t firstLength = 0);
    /// The same with other texts in the place of one.
    void ReadChangedFiles(const std::string& fileName, const std::string& content, const std::string& text,
                          std::initializer_list<const char*> replacements);

    /// Writes a scene over an older file, on disks that are full earlier or later. The older one stays.
    void WriteOnFullDisks(KOzaScene& scene, const std::string& fileName);

    /// Where a node stands, in centimetres; frames count from 1.
    KOzaVector4 GetPlace(KOzaScene& scene, const char* name, int frame);

    /// Whether the file was read.
    bool ReadIntoOldScene(const std::string& path);

    /// That of the last ASF file, which AMC files are read and written with.
    KObject* mSkeleton = nullptr;

    ScratchDirectory mFolder;
    std::string mError;
    static inline std::string sMessage;
    KTakeFrames mFrames;

private:
    /// Takes the skeleton over from options that have a new one.
    void KeepSkeleton(KStreamOptionsMotion& options);

    std::vector<KObject*> mSkeletons;
};

/// Whether x, y and z are these, to the second decimal.
MATCHER_P3(IsPlace, x, y, z, "") {
    return std::abs(arg[0] - x) < 0.0051 && std::abs(arg[1] - y) < 0.0051 && std::abs(arg[2] - z) < 0.0051;
}

} // namespace ozaplugins_200602
