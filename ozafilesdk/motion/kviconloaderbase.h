#pragma once

#include "kbaselib/kvector.h"
#include "ozafilesdk/motion/kviconparameter.h"

#include <cstdio>

namespace ozaplugins_200602 {

/// One point of a frame, as the file tells it.
struct KViconDataRecord {
    KOzaVector4 Place;
    bool IsValid = false;
};

/// Takes C3D files apart, and puts new ones together.
///
/// A file is a row of blocks of 512 bytes, which it numbers from 1: the header, the parameters, and the
/// frames with their points and analog values.
class KViconLoaderBase {
public:
    KViconLoaderBase() = default;
    ~KViconLoaderBase() { CloseStream(); }
    KViconLoaderBase(const KViconLoaderBase&) = delete;
    KViconLoaderBase& operator=(const KViconLoaderBase&) = delete;

protected:
    struct Header {
        int ParameterBlock = 2;
        int PointCount = 0;
        int AnalogCount = 0; ///< values in each frame
        int FirstFrame = 0;
        int LastFrame = 0;
        float ScaleFactor = -1.0f; ///< of integer coordinates; negative when they are real numbers
        int DataBlock = 0;
        float FrameRate = 30.0f;

        bool HasRealNumbers() const { return ScaleFactor < 0.0f; }
        int GetPointSize() const { return HasRealNumbers() ? 16 : 8; }
        int GetFrameSize() const {
            return PointCount * GetPointSize() + AnalogCount * (HasRealNumbers() ? 4 : 2);
        }
    };

    bool OpenStream(const char* fileName, const char* mode);
    /// False when no file was open or what was written did not all reach it.
    bool CloseStream();

    // Reading.

    /// The header and all parameters, however often it is called. False when the file is no C3D file.
    bool ReadHeader();
    /// The first parameter of that name; in any group with 0. Null when there is none.
    const KViconParameter* FindParameter(const char* name, int group) const;
    /// How many frames there is room for in the file.
    std::int64_t GetStoredFrameCount();

    bool GoToFrames();
    /// The next frame, point by point. False when the file ends before its last point.
    bool ReadFrame();
    KViconDataRecord GetPoint(int index) const;

    // Writing. Whether it succeeded, closing tells.

    /// All that stands before the frames. The header needs no block for them.
    void WriteHeader(const KSdkVector<KString>& names, int frameCount);
    /// Points that the format can't hold become invalid.
    void WriteFrame(const KSdkVector<KViconDataRecord>& points);

    Header mHeader;

private:
    bool ReadAt(std::int64_t offset, char* bytes, std::size_t size);
    std::int64_t GetFileSize();
    bool GetFileProcessorType();
    bool ReadParameters();
    void PutHeader();
    void PutParameters(const KSdkVector<KString>& names, int frameCount);
    void PutNames(const KSdkVector<KString>& names);
    void PutPoint(const KViconDataRecord& point);
    void Flush();

    std::FILE* mStream = nullptr;
    EViconProcessor mProcessor = eViconIntel;
    KSdkVector<KViconParameter> mParameters;
    KSdkVector<char> mFrame;
    KViconOutput mOutput;
};

} // namespace ozaplugins_200602
