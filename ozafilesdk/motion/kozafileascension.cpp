/*
 * Reads and writes sensor samples, one on a line: frame, sensor, position behind a P, rotation
 * behind a Q, and the time as seconds and microseconds.
 */
#include "ozafilesdk/motion/kozafileascension.h"

namespace ozaplugins_200602 {

namespace {

constexpr double kMicrosecondsPerSecond = 1e6;

} // namespace

bool KOzaFileAscension::ReadLine(int& frame, int& sensor, KOzaVector4& position, KOzaQuaternion& rotation,
                                 double& seconds, bool first) {
    double microseconds;
    const bool isRead = (first ? FirstLine() : NextLine()) && GetInteger(frame) && GetInteger(sensor) &&
                        ReadMark('P') && GetVector(&position[0], 1.0) && ReadMark('Q') &&
                        GetVector(&rotation[0], 1.0) && GetDouble(rotation[3], 1.0) &&
                        GetDouble(seconds, 1.0) && GetDouble(microseconds, 1.0);
    // 12 seconds and 500000 microseconds become 12.5. After a false result, the arguments may be
    // partly filled.
    if (isRead)
        seconds += microseconds / kMicrosecondsPerSecond;
    return isRead;
}

// The character is used up even if it is the wrong one.
bool KOzaFileAscension::ReadMark(char mark) {
    char found;
    return GetChar(found) && found == mark;
}

void KOzaFileAscension::PrintLine(int frame, int sensor, const KOzaVector4& position,
                                  const KOzaQuaternion& rotation, KTime time) {
    // Splits the time the way ReadLine joins it: 2.25 seconds are printed as 2 and 250000.
    const double seconds = static_cast<double>(time.GetSecond(true));
    const double microseconds = (time.GetSecondDouble() - seconds) * kMicrosecondsPerSecond;
    Print(0, "%d\t%d\tP\t%g\t%g\t%g\tQ\t%g\t%g\t%g\t%g\t%g\t%g\n", frame, sensor, position[0], position[1],
          position[2], rotation[0], rotation[1], rotation[2], rotation[3], seconds, microseconds);
}

} // namespace ozaplugins_200602
