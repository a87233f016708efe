/*
 * Turns a table of numbers, with the time in its first column, into numbered markers. ReadOptions
 * samples the first rows for start and rate; ReadMotion loads the table through ReadRows and hands
 * each marker its block of columns, three for each kind of motion that the options select. The
 * number of markers therefore depends on the options.
 */
#include "ozafilesdk/motion/kozareaderlumivexmov.h"

#include "ozafilesdk/motion/kozamarkernodes.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

namespace {

/// The rate at which the first times follow each other. 0 when they do not rise.
double EstimateFrameRate(const KSdkVector<double>& times) {
    double rate = 0.0;
    for (std::size_t i = 1; i < times.size(); ++i) {
        const double period = times[i] - times[i - 1];
        // Each new period counts half, so later ones weigh more: times 0, 0.1 and 0.3 give 10,
        // then (10 + 5) / 2 = 7.5. Steps that don't rise are passed over.
        if (period > 0.0)
            rate = rate == 0.0 ? 1.0 / period : (rate + 1.0 / period) / 2.0;
    }
    return rate;
}

} // namespace

KOzaFileLumivexMov* KOzaReaderLumivexMov::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileLumivexMov>(fileName, "r");
}

bool KOzaReaderLumivexMov::ReadOptions(KStreamOptionsMotion& options) {
    int columnCount, rowCount;
    if (!mFile->GetColumnCount(columnCount) || !mFile->GetRowCount(rowCount))
        return false;
    KSdkVector<double> times;
    // At most ten rows are read, and only their time column, so the rate reflects just the start
    // of the file.
    for (int i = 0; i < std::min(rowCount, 10); ++i) {
        KSdkVector<double> row;
        if (mFile->ReadRow(row, 1, i == 0) && !row.empty())
            times.push_back(row[0]);
    }

    KTime start;
    start.SetSecondDouble(times[0]);
    options.SetStart(start);
    options.SetFrameCount(rowCount);
    options.SetTimeMode(KTime::eModeGlobal, EstimateFrameRate(times));
    for (const auto option : {KStreamOptionsMotion::kTranslation, KStreamOptionsMotion::kRotation,
                              KStreamOptionsMotion::kScaling})
        options.SetOption(option, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kImportAsOpticalSegments, kOptionOff);
    return true;
}

bool KOzaReaderLumivexMov::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    const Groups groups = GetChannelGroups(options);
    if (groups.empty())
        return Fail(eUnidentifiedError, "No animation to import.");
    int columnCount;
    Rows rows;
    if (!mFile->GetColumnCount(columnCount) || !ReadRows(options, columnCount, rows))
        return false;

    // The first column is the time. With 19 columns, translation and rotation make 6 per marker,
    // so there are (19 - 1) / 6 = 3 markers, and marker 1 begins at column 7. Columns that don't
    // fill a marker are dropped. The check for empty groups above keeps the divisor from being 0.
    const int columnsPerNode = 3 * static_cast<int>(groups.size());
    const int nodeCount = (columnCount - 1) / columnsPerNode;
    if (nodeCount > kMostMarkers)
        return false;
    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = CreateMarkerReference(mManager, "MOV", options);
    for (int i = 0; i < nodeCount; ++i) {
        options.ProgressCallback(nullptr, "Loading MOV animation frames in nodes",
                                 50.0f + 50.0f * i / nodeCount);
        const KOzaNode* node = CreateMarker(mManager, reference, KString("Marker") + i, takeName);
        if (OzaSdkIsMemoryLow() || !CreateAnimation(options, *node, groups, rows, 1 + i * columnsPerNode))
            return false;
    }
    scene.GetRootNode()->AddChild(reference);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    mSceneTimeMode = options.GetTimeMode();
    return true;
}

bool KOzaReaderLumivexMov::ReadRows(const KStreamOptionsMotion& options, int columnCount, Rows& rows) {
    const int rowCount = options.GetFrameCount();
    std::int64_t presentCount = 0;
    KSdkVector<double> values;
    for (int i = 0; i < rowCount; ++i) {
        options.ProgressCallback(nullptr, "Reading MOV animation frames", 50.0f * i / rowCount);
        values.clear();
        // A row that can't be read ends the table without an error of its own; the rows before it
        // go on to the check at the end.
        if (!mFile->ReadRow(values, columnCount, i == 0))
            break;
        if (OzaSdkIsMemoryLow())
            return false;
        KSdkVector<float>& row = rows.emplace_back(values.size());
        std::ranges::transform(values, row.begin(), ToKeyValue);
        presentCount += std::ssize(row);
    }
    // Rows may be short: 100 rows of 7 columns with 690 numbers lack 10, which CreateAnimation
    // fills with zeros if the check lets them pass.
    const std::int64_t missingCount = std::int64_t(columnCount) * std::ssize(rows) - presentCount;
    return !rows.empty() && CanMakeUpSamples(missingCount, presentCount);
}

/// Fills the node's curves from the columns that begin there. What a row lacks is 0.
bool KOzaReaderLumivexMov::CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& node,
                                           const Groups& groups, const Rows& rows, int column) {
    const KTime period = options.GetFramePeriod();
    // The order of the groups must match that of the columns, as each kind takes the next three.
    // Key times run from the start in even steps; the time column isn't used here.
    for (const auto kind : groups) {
        KOzaVectorKeyWriter keys;
        if (!keys.Begin(*node.GetCurrentTakeNode(), kind, static_cast<int>(rows.size())))
            return false;
        KTime time = options.GetStart();
        for (const KSdkVector<float>& row : rows) {
            double values[3] = {};
            for (int i = 0; i < 3 && column + i < std::ssize(row); ++i)
                values[i] = row[column + i];
            keys.Add(time, values);
            time = time + period;
        }
        keys.End();
        keys.Clean();
        column += 3;
    }
    return true;
}

} // namespace ozaplugins_200602
