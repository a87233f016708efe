/*
 * Measures a table of numbers, then reads it line by line, and picks the kinds of values its
 * columns hold. Both counting methods go back to the first line and leave the reader wherever they
 * stopped, so reading rows after them has to begin with first set.
 */
#include "ozafilesdk/motion/kozafilelumivexmov.h"

namespace ozaplugins_200602 {

bool KOzaFileLumivexMov::GetRowCount(int& count) {
    count = 0;
    for (bool isLine = FirstLine(); isLine; isLine = NextLine())
        ++count;
    return count > 0;
}

bool KOzaFileLumivexMov::GetColumnCount(int& count) {
    count = 0;
    FirstLine();
    for (double value; GetDouble(value, 1.0);)
        ++count;
    // Anything left in the line is something GetDouble could not take as a number.
    char rest;
    return count > 0 && !PeakChar(rest);
}

bool KOzaFileLumivexMov::ReadRow(KSdkVector<double>& values, int count, bool first) {
    if (!(first ? FirstLine() : NextLine()))
        return false;
    // A short line gives a short row and still answers true.
    for (double value; static_cast<int>(values.size()) < count && GetDouble(value, 1.0);)
        values.push_back(value);
    return true;
}

KSdkVector<KOzaVectorKeyWriter::EKind> GetChannelGroups(const KStreamOptionsMotion& options) {
    constexpr std::pair<KStreamOptionsMotion::EOption, KOzaVectorKeyWriter::EKind> kGroups[] = {
        {KStreamOptionsMotion::kTranslation, KOzaVectorKeyWriter::eTranslation},
        {KStreamOptionsMotion::kRotation, KOzaVectorKeyWriter::eRotation},
        {KStreamOptionsMotion::kScaling, KOzaVectorKeyWriter::eScaling},
    };
    // With rotation off, scaling moves up to the second group.
    KSdkVector<KOzaVectorKeyWriter::EKind> groups;
    for (const auto& [option, kind] : kGroups)
        if (options.GetOption(option) == kOptionOn)
            groups.push_back(kind);
    return groups;
}

} // namespace ozaplugins_200602
