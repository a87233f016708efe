#pragma once

#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "token/iozaobject.h"

#include <initializer_list>

namespace ozaplugins_200602 {

struct KOzaWriteContext;

/// What both writers of OZA files do alike. They differ in the version of their files, in how a scene is
/// prepared for it, and in the order of its sections.
///
/// An older file stays in place until a whole scene is written and closed.
class KOzaNativeWriter : public KOzaWriter {
public:
    using IOzaObject = ozaplugins_200602_KOzaObject::IOzaObject;

    enum EExportMode : int { eExportASCII = 0, eExportBinary = 1, eExportEncrypted = 2 };

    ~KOzaNativeWriter() override;

    /// For the files that are created from now on; binary at first.
    void SetExportMode(EExportMode mode) { mExportMode = mode; }

    bool FileCreate(const char* fileName) override;
    /// False, and the older file stays, unless a scene was written and everything is on the disk.
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile != nullptr; }

    KStreamOptions* GetWriteOptions() override { return GetWriteOptions(nullptr); }
    virtual KStreamOptions* GetWriteOptions(IOzaObject* file);

    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    /// Writes into the block that is open in another file. Null stands for the writer's own file, and for a
    /// scene that is prepared already.
    ///
    /// Options for motion files write nodes and animation only.
    virtual bool Write(KOzaScene& scene, KStreamOptions* options, IOzaObject* file);

protected:
    KOzaNativeWriter(KOzaSdkManager& manager, KOzaIO& frontEnd, int fileVersion);

    /// Makes what files of this version hold in place of something else; the scene keeps it. It comes before
    /// the objects get the names of the file, also for a scene within another one's file.
    virtual void ConvertScene(KOzaScene& scene) = 0;

    /// Writes the content of the main section. False as soon as something could not be written.
    virtual bool WriteSections(KOzaWriteContext& context) = 0;

    /// A section, and the option that must be on for it.
    struct Section {
        int Option;
        void (*Write)(KOzaWriteContext&);
    };
    static constexpr int kAlways = -1;

    /// Stops behind the first that could not be written.
    bool WriteInOrder(KOzaWriteContext& context, std::initializer_list<Section> sections);

    /// The password of the options, when there is one.
    static void WritePassword(KOzaWriteContext& context);

    /// How many clips the section of media holds; the summary tells it.
    int mClipCount = 0;

private:
    static KStreamOptionsOza* ChooseOptions(KStreamOptions* options, KStreamOptionsOza& localOptions);
    bool IsWritten(KOzaWriteContext& context);
    bool CanWrite(const KStreamOptionsOza* options, const IOzaObject* file);
    void TellWhatIsLeftOut(const KOzaWriteContext& context);

    KOzaIO& mFrontEnd;
    int mFileVersion;
    IOzaObject* mFile = nullptr;
    EExportMode mExportMode = eExportBinary;
    bool mSceneWritten = false;
};

} // namespace ozaplugins_200602
