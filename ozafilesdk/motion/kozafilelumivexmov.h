#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/ktextfile.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/motion/kozamotionkeys.h"

namespace ozaplugins_200602 {

/// A MOV file: a table of numbers, a line for each frame. The first column has the time in seconds; what the
/// others hold, nothing in the file tells.
class KOzaFileLumivexMov : public ozaplugins_200602_KBaselib::KTextFile {
public:
    KOzaFileLumivexMov() : KTextFile("MOV", " \t\r\n", "", true, false) {}

    /// These go through the file from its start. False when it is empty.
    bool GetRowCount(int& count);
    /// How many numbers the first line has; false when there is something else in it.
    bool GetColumnCount(int& count);

    /// Adds the numbers of the first or the next line, up to a count, to an empty row. False at the end of
    /// the file.
    bool ReadRow(KSdkVector<double>& values, int count, bool first);
};

/// What the columns of each node hold, three for each kind: what the options ask for, in this order.
KSdkVector<KOzaVectorKeyWriter::EKind> GetChannelGroups(const KStreamOptionsMotion& options);

} // namespace ozaplugins_200602
