#pragma once

#include "kbaselib/ktextfile.h"
#include "kbaselib/kvector.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KString;

/// A VPM file: one segment after the other, each with all of its frames. Places are in centimetres here, and
/// in inches in the file.
class KOzaFilePuppeteer : public ozaplugins_200602_KBaselib::KTextFile {
public:
    KOzaFilePuppeteer() : KTextFile("VPM", " \t\r\n", "", true, false) {}

    // These take one part of a segment each, in this order, and answer false when it is not there.

    /// With first, that of the first segment in the file.
    bool ReadHeader(KString& name, int& frameCount, double& frameTime, bool first);
    bool ReadAnimationHeader();
    /// The scaling must be there, and is always 1.
    bool ReadAnimationFrame(KOzaVector4& T, KOzaVector4& R, KOzaVector4& S);

    void PrintHeader(const KString& name, int frameCount, double frameTime);
    void PrintAnimationHeader();
    void PrintAnimationFrame(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S);
};

} // namespace ozaplugins_200602
