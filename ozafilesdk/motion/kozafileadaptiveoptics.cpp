/*
 * Reads and writes marker positions as plain text. ReadHeader finds the line with the counts and
 * the rate, ReadAnimationHeader makes up the names, and each ReadAnimationFrame then takes one
 * line for each marker from where the last call ended.
 */
#include "ozafilesdk/motion/kozafileadaptiveoptics.h"

namespace ozaplugins_200602 {

bool KOzaFileAdaptiveOptics::ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                                        double& scaleFactor) {
    start = KTime();
    scaleFactor = 1.0;
    FirstLine();
    // Without any line that begins with "frames", the file is refused.
    while (!ReadWord("frames"))
        if (!NextLine())
            return false;
    // The order is fixed, as in "frames = 100 markers = 8 Hz = 60".
    const bool isRead = ReadCount(frameCount) && ReadWord("markers") && ReadCount(markerCount) &&
                        ReadWord("Hz") && ReadWord("=") && GetDouble(frameRate, 1.0) && frameRate > 0.0;
    // Without markers, frames have no lines, and a file may claim any number of them.
    if (isRead && markerCount == 0)
        frameCount = 0;
    return isRead;
}

bool KOzaFileAdaptiveOptics::ReadCount(int& count) {
    return ReadWord("=") && GetInteger(count) && count >= 0;
}

bool KOzaFileAdaptiveOptics::ReadAnimationHeader(KSdkVector<KString>& names, bool) {
    for (std::size_t i = 0; i < names.size(); ++i)
        names[i] = KString("Marker") + static_cast<int>(i + 1);
    return true;
}

bool KOzaFileAdaptiveOptics::ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount,
                                                KTime& time, int& counter, KTime period,
                                                bool isZeroOccluded) {
    for (int i = 0; i < markerCount; ++i) {
        KOzaVector4 sample(0, 0, 0, 0);
        if (!NextLine() || !GetVector(&sample[0], 1.0))
            return false;
        // The fourth value becomes 1 for a marker that is taken as hidden, which is one exactly at
        // the origin, and 0 for others.
        sample[3] = isZeroOccluded && sample[0] == 0.0 && sample[1] == 0.0 && sample[2] == 0.0;
        samples.Add(sample);
    }
    // Done only after a complete frame, so time and counter stay as they were when a line is
    // missing.
    time = time + period;
    ++counter;
    return true;
}

void KOzaFileAdaptiveOptics::PrintHeader(int markerCount, KTime, int frameCount, double frameRate, double) {
    Print(0, "frames = %d markers = %d Hz = %g\n", frameCount, markerCount, frameRate);
}

void KOzaFileAdaptiveOptics::PrintAnimationFrame(const KOzaVector4* samples, int count, KTime, int) {
    for (const KOzaVector4* sample = samples; sample != samples + count; ++sample)
        Print(0, "%g %g %g\n", (*sample)[0], (*sample)[1], (*sample)[2]);
}

} // namespace ozaplugins_200602
