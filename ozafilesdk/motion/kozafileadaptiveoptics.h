#pragma once

#include "ozafilesdk/motion/kozamarkertextfile.h"

namespace ozaplugins_200602 {

/// An AOA or MCD file: a line with counts and rate, then the three coordinates of each marker on a line of
/// its own, frame by frame. Markers have no names, and nothing tells which were hidden.
class KOzaFileAdaptiveOptics : public KOzaMarkerTextFile {
public:
    KOzaFileAdaptiveOptics() : KOzaMarkerTextFile("AOA", " \t\r\n", "", true, false) {}

    /// Lines before the header are passed over.
    bool ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                    double& scaleFactor) override;
    bool ReadAnimationHeader(KSdkVector<KString>& names, bool actorPrefix) override;
    bool ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount, KTime& time, int& counter,
                            KTime period, bool isZeroOccluded) override;

    void PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                     double scaleFactor) override;
    void PrintAnimationHeader(const KSdkVector<KString>&) override {}
    void PrintAnimationFrame(const KOzaVector4* samples, int count, KTime time, int index) override;

private:
    bool ReadCount(int& count);
};

} // namespace ozaplugins_200602
