#pragma once

#include "kbaselib/kquaternion.h"
#include "kbaselib/ktextfile.h"
#include "kbaselib/ktime.h"
#include "kbaselib/kvector.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KTime;

/// A BRD file: a line for each frame of each sensor, in any order.
class KOzaFileAscension : public ozaplugins_200602_KBaselib::KTextFile {
public:
    KOzaFileAscension() : KTextFile("BRD", " \t\r\n", "", true, false) {}

    /// Reads the first or the next line. False at the end of the file, and for a line with other content.
    /// Some devices count seconds since 1970, which KTime can't.
    bool ReadLine(int& frame, int& sensor, KOzaVector4& position, KOzaQuaternion& rotation, double& seconds,
                  bool first);
    void PrintLine(int frame, int sensor, const KOzaVector4& position, const KOzaQuaternion& rotation,
                   KTime time);

private:
    bool ReadMark(char mark);
};

} // namespace ozaplugins_200602
