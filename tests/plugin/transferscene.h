#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/windows.h"
#include "kbaselib/klib.h"
#include "plugin/ozatavouserparams.h"
#include "tests/plugin/hostscene.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

/// A scene in the host for exports and imports, with a directory for their files and options as they are at
/// first.
class TransferScene : public HostScene {
protected:
    using Params = OzaTavoUserParams;

    TransferScene() {
        std::filesystem::create_directories(directory);
        // The log and the settings lie there.
        ozaplugins_200602_KBaselib::KLib_SetMasterDirectory((directory.string() + "/").c_str());
        ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(directory.c_str());
        Params::UserParamsRef()->Reset();
        tavo::Windows::Get().Clear();
    }
    ~TransferScene() override {
        Params::FreeUserParams();
        ozaplugins_200602_KBaselib::KLib_SetConfigDirectory("");
        ozaplugins_200602_KBaselib::KLib_SetMasterDirectory("");
        std::filesystem::remove_all(directory);
    }

    static void Set(int option, bool value) { Params::UserParamsRef()->SetBoolParam(option, value); }

    static std::string Read(const std::filesystem::path& name) {
        std::stringstream text;
        text << std::ifstream(name).rdbuf();
        return text.str();
    }

    /// A curve with a key at each second, in radians, centimetres or plain numbers.
    static MFnAnimCurve Key(const MPlug& plug, std::initializer_list<double> values) {
        MFnAnimCurve curve;
        curve.create(plug);
        double second = 0;
        for (const double value : values)
            curve.addKey(MTime(second++, MTime::kSeconds), value);
        return curve;
    }
    static MFnAnimCurve Key(const char* node, const char* attribute, std::initializer_list<double> values) {
        return Key(FindPlug(node, attribute), values);
    }

    const std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("ozatavotransfer_test" + std::to_string(getpid()));
    const std::filesystem::path file = directory / "a.oza";
    const std::filesystem::path log = directory / "ozatavolog.txt";
};
