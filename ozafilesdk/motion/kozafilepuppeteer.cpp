/*
 * Reads and writes motion as text, one segment at a time: a header with name, frame count and
 * frame time, two fixed lines for the columns, then a line for each frame. Each reading method
 * moves on to its own lines, so the calls must keep that order, with one frame call for each frame
 * counted in the header. Translations change between inches and centimetres on the way; rotations
 * pass as they are.
 */
#include "ozafilesdk/motion/kozafilepuppeteer.h"

#include "ozafilesdk/motion/kozamotionnames.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kCentimetresPerInch = 2.54;

// These are positions in the table that ReadHeader gives to Handle, so both must keep the same
// order.
enum EKeyword { eSegment = 0, eFrames = 1, eFrameTime = 2 };

} // namespace

bool KOzaFilePuppeteer::ReadHeader(KString& name, int& frameCount, double& frameTime, bool first) {
    KToken keywords[] = {{"Segment:"}, {"Frames:"}, {"Frame Time:"}, {""}};
    if (!(first ? FirstLine() : NextLine()) || Handle(keywords) != eSegment)
        return false;
    name = ReadNameToLineEnd(*this);
    return !name.IsEmpty() && NextLine() && Handle(keywords) == eFrames && GetInteger(frameCount) &&
           frameCount >= 0 && NextLine() && Handle(keywords) == eFrameTime && GetDouble(frameTime, 1.0) &&
           frameTime > 0.0;
}

/// The names of the channels and their units, which are always the same.
bool KOzaFilePuppeteer::ReadAnimationHeader() { return NextLine() && NextLine(); }

bool KOzaFilePuppeteer::ReadAnimationFrame(KOzaVector4& T, KOzaVector4& R, KOzaVector4& S) {
    const bool isRead =
        NextLine() && GetVector(&T[0], kCentimetresPerInch) && GetVector(&R[0], 1.0) && GetVector(&S[0], 1.0);
    // S has only served to check that the three numbers are there; it is overwritten even when
    // reading failed.
    S = {1, 1, 1, 1};
    return isRead;
}

void KOzaFilePuppeteer::PrintHeader(const KString& name, int frameCount, double frameTime) {
    Print(0, "Segment:\t%s\nFrames:\t%d\nFrame Time:\t%g\n", name.ToChars(), frameCount, frameTime);
}

void KOzaFilePuppeteer::PrintAnimationHeader() {
    Print(0, "XTRAN\tYTRAN\tZTRAN\tXROT\tYROT\tZROT\tXSCALE\tYSCALE\tZSCALE\n"
             "INCHES\tINCHES\tINCHES\tDEGREES\tDEGREES\tDEGREES\tPERCENT\tPERCENT\tPERCENT\n");
}

void KOzaFilePuppeteer::PrintAnimationFrame(const KOzaVector4& T, const KOzaVector4& R,
                                            const KOzaVector4& S) {
    // 5.08 centimetres are written as 2 inches, and a scaling of 1 as 100 percent.
    const KOzaVector4 inches = T / kCentimetresPerInch;
    const KOzaVector4 percent = S * 100.0;
    Print(0, "%g\t%g\t%g\t%g\t%g\t%g\t%g\t%g\t%g\n", inches[0], inches[1], inches[2], R[0], R[1], R[2],
          percent[0], percent[1], percent[2]);
}

} // namespace ozaplugins_200602
