#pragma once

#include "host/api/mfnplugin.h"
#include "plugin/hostcreated.h"

/// What lets the host's file dialogs open and save files: a translator runs the command that a script would
/// use, "OZAImport" or "OZAExport", and tells it who calls.
class TavoTranslator : public MPxFileTranslator {
public:
    MStatus reader(const MFileObject& file, const MString& options, FileAccessMode mode) override;
    /// Also notes for the export whether only the selection is wanted.
    MStatus writer(const MFileObject& file, const MString& options, FileAccessMode mode) override;

    bool haveReadMethod() const override { return true; }
    bool haveWriteMethod() const override { return true; }
    bool canBeOpened() const override { return true; }
    MString defaultExtension() const override { return mExtension; }
    MString filter() const override { return "*." + defaultExtension(); }

    /// Goes by the name alone, which may have more endings: "scene.oza.bak" is taken, too.
    FileKind identifyFile(const MFileObject& file, const char* buffer, short size) const override;

protected:
    TavoTranslator(const char* extension, const char* caller) : mExtension(extension), mCaller(caller) {}

private:
    MStatus run(const char* command, const MFileObject& file) const;

    const char* mExtension;
    const char* mCaller;
};

class OzaTavoTranslator : public HostCreated<OzaTavoTranslator, TavoTranslator> {
public:
    OzaTavoTranslator() : HostCreated("oza", "OZATavoTranslator") {}
};

/// Works without the option windows, and merges what it reads.
class DxfTavoTranslator : public HostCreated<DxfTavoTranslator, TavoTranslator> {
public:
    DxfTavoTranslator() : HostCreated("dxf", "OZADXFTavoTranslator") {}

    MStatus reader(const MFileObject& file, const MString& options, FileAccessMode mode) override;
    MStatus writer(const MFileObject& file, const MString& options, FileAccessMode mode) override;
};
