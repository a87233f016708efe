#pragma once

#include "ozafilesdk/motion/kozafilemotionbase.h"
#include "ozafilesdk/motion/kviconloaderbase.h"

namespace ozaplugins_200602 {

/// A C3D file. Written ones are in millimetres, with Z up, as most are.
class KOzaFileVicon final : private KViconLoaderBase, public IOzaFileMotionBase {
public:
    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool = false) override { delete this; }

    bool Open(const char* fileName, const char* mode) override { return OpenStream(fileName, mode); }
    bool Close() override { return CloseStream(); }

    bool ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                    double& scaleFactor) override;
    /// The time code at the start of the file, 0 without one. Known once the header was read.
    KTime GetTimeOffset() const;
    bool ReadAnimationHeader(KSdkVector<KString>& names, bool actorPrefix) override;
    bool ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount, KTime& time, int& counter,
                            KTime period, bool isZeroOccluded) override;
    bool ReadFooter() override { return true; }

    /// A negative scale factor asks for real numbers.
    void PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                     double scaleFactor) override;
    void PrintAnimationHeader(const KSdkVector<KString>& names) override;
    void PrintAnimationFrame(const KOzaVector4* samples, int count, KTime time, int index) override;
    void PrintFooter() override {}

private:
    /// Where a coordinate of a sample comes from.
    struct Axis {
        int Index;
        double Factor;
    };

    const KViconParameter* FindPointParameter(const char* name) const;
    const char* GetPointText(const char* name) const;
    int CountFrames();
    void FillNames(KSdkVector<KString>& names) const;
    double GetUnitFactor() const;
    void FindAxes();

    int mFrameCount = 0;
    KSdkVector<KViconDataRecord> mPoints;
    Axis mAxes[3];
};

} // namespace ozaplugins_200602
