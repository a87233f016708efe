#pragma once

#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "token/iozaobject.h"

#include <memory>

namespace ozaplugins_200602 {

struct KOzaReadContext;

/// What both readers of OZA files do alike. They differ in the versions that they are for, and so in how they
/// find out which layout a file has.
///
///     reader.FileOpen("scene.oza");
///     KStreamOptions* options = reader.GetReadOptions(true);
///     const bool read = reader.Read(*scene, options);
///     options->Destroy();
class KOzaNativeReader : public KOzaReader {
public:
    using IOzaObject = ozaplugins_200602_KOzaObject::IOzaObject;

    ~KOzaNativeReader() override;

    bool FileOpen(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile != nullptr; }

    // What the file's header tells.

    /// 0 for an ASCII file, 1 for a binary and 2 for an encrypted one.
    int GetImportMode() const;
    void GetVersion(int& major, int& minor, int& revision) const;
    /// Whether the open file has the layout from before version 6. Version 5.8.0 came with either, so this
    /// looks into the file.
    bool IsBeforeVersion6();
    /// False, and the arguments as they were, when the file names no resolution.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                    double& height) const;

    /// Options with what the file's summary tells. Without a summary, and with parseFile, they come from the
    /// content, and the file gets a summary if it can be written.
    KStreamOptions* GetReadOptions(bool parseFile) override { return GetReadOptions(nullptr, parseFile); }
    /// The same of the block that is open in another file.
    virtual KStreamOptions* GetReadOptions(IOzaObject* file, bool parseFile);

    /// Puts the scene information and takes of the options into the file's summary. Always false.
    virtual bool UpdateImportOptions(KStreamOptions* options);

    /// Replaces the content of the scene, and may be called again. After a failure the scene is empty.
    bool Read(KOzaScene& scene, KStreamOptions* options) override { return Read(scene, options, nullptr); }
    /// Reads from the block that is open in another file. Null stands for the reader's own file.
    virtual bool Read(KOzaScene& scene, KStreamOptions* options, IOzaObject* file);

protected:
    KOzaNativeReader(KOzaSdkManager& manager, KOzaIO& frontEnd);

    /// Tells the file which layout its main section has. That section is open.
    virtual void FindLayout(IOzaObject& file) = 0;

private:
    class NestedLayout;

    bool OpenMainSection(IOzaObject& file);
    bool ReadPassword(IOzaObject& file, const KStreamOptionsOza& options);
    bool ReadScene(KOzaReadContext& context);
    void TellFileError(IOzaObject& file);
    bool ReadOptions(IOzaObject& file, KStreamOptionsOza& options, bool parseFile);

    KOzaIO& mFrontEnd;
    IOzaObject* mFile = nullptr;
    ozaplugins_200602::KOzaFileHeaderInfo mHeader;
};

} // namespace ozaplugins_200602
