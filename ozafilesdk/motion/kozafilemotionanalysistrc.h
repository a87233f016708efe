#pragma once

#include "ozafilesdk/motion/kozamarkertextfile.h"

#include <cstdint>

namespace ozaplugins_200602 {

/// A TRC file: a table whose fields are separated by tabs, since names have spaces. A marker that was not
/// seen has empty fields. The last markers may have no names yet, and then the header need not count them.
class KOzaFileMotionAnalysisTrc : public KOzaMarkerTextFile {
public:
    KOzaFileMotionAnalysisTrc() : KOzaMarkerTextFile("TRC", " \t\r\n", "", true, false) {}

    bool ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                    double& scaleFactor) override;
    bool ReadAnimationHeader(KSdkVector<KString>& names, bool actorPrefix) override;
    /// Time and counter become those of the line.
    bool ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount, KTime& time, int& counter,
                            KTime period, bool isZeroOccluded) override;

    void PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                     double scaleFactor) override;
    void PrintAnimationHeader(const KSdkVector<KString>& names) override;
    void PrintAnimationFrame(const KOzaVector4* samples, int count, KTime time, int index) override;

private:
    bool ReadUnits(double& scaleFactor);
    KSdkVector<int> FindNamedMarkers(std::size_t markerCount) const;
    int ReadNames(KSdkVector<KString>& names);
    bool ReadName(KString& name);
    bool IsAtColumns() const;
    std::int64_t ReadColumns();
};

} // namespace ozaplugins_200602
