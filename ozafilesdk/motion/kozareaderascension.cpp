/*
 * Turns lines of sensor samples into one marker per sensor. LoadFileInfo reads the lines into
 * mEntries and notes the lowest and highest frame; ReadOptions derives start, length and rate from
 * these, and ReadMotion cuts the sorted entries into runs from which CreateAnimation writes keys.
 * Both load the file first, and the later call finds it done. The runs only point into mEntries,
 * so it must stay unchanged until the keys are written.
 */
#include "ozafilesdk/motion/kozareaderascension.h"

#include "ozafilesdk/motion/kozamarkernodes.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <climits>
#include <tuple>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

KOzaFileAscension* KOzaReaderAscension::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAscension>(fileName, "r");
}

bool KOzaReaderAscension::FileClose() {
    // The reset flag makes the next load read again. Swapping with an empty vector gives the
    // memory back, which clear() need not do.
    mIsLoaded = false;
    KSdkVector<KFrameEntry>().swap(mEntries);
    return KOzaMotionFileReader::FileClose();
}

// The whole file, which is read once.

bool KOzaReaderAscension::LoadFileInfo() {
    if (mIsLoaded)
        return true;
    mEntries.clear();
    for (bool isFirst = true; !OzaSdkIsMemoryLow(); isFirst = false) {
        KFrameEntry entry;
        KOzaVector4 position;
        KOzaQuaternion rotation;
        double seconds;
        // A line that can't be read ends the loop. The load still succeeds if the file is at its
        // end or has no further line; with more lines behind it, the load fails.
        if (!mFile->ReadLine(entry.Frame, entry.Sensor, position, rotation, seconds, isFirst)) {
            // A last line may be cut short.
            mIsLoaded = mFile->IsAtEnd() || !mFile->NextLine();
            break;
        }
        entry.Line = mFile->GetLineNumber();
        std::ranges::transform(&position[0], &position[3], entry.Position, ToKeyValue);
        std::ranges::transform(&rotation[0], &rotation[0] + 4, entry.Rotation, ToKeyValue);
        mEntries.push_back(entry);
        if (isFirst || entry.Frame < mLowest.Frame)
            mLowest = {entry.Frame, seconds};
        if (isFirst || entry.Frame > mHighest.Frame)
            mHighest = {entry.Frame, seconds};
    }
    SortEntries();
    return mIsLoaded;
}

/// Of several lines for the same frame of a sensor, the last one counts.
void KOzaReaderAscension::SortEntries() {
    std::ranges::sort(mEntries, {}, [](const KFrameEntry& entry) {
        return std::tuple(entry.Sensor, entry.Frame, -std::int64_t(entry.Line));
    });
    const auto isSameFrame = [](const KFrameEntry& a, const KFrameEntry& b) {
        return a.Sensor == b.Sensor && a.Frame == b.Frame;
    };
    mEntries.erase(std::unique(mEntries.begin(), mEntries.end(), isSameFrame), mEntries.end());
}

bool KOzaReaderAscension::ReadOptions(KStreamOptionsMotion& options) {
    if (!LoadFileInfo())
        return false;
    // Frames 10 to 109, recorded from 1.0 to 4.3 seconds, give a count of 100, a rate of 99 / 3.3
    // = 30 and a start at 10 / 30 s, which comes from the frame number and not from the recorded
    // time. The 64-bit count holds even when the frame numbers span more than an int.
    const std::int64_t count = mEntries.empty() ? 0 : std::int64_t(mHighest.Frame) - mLowest.Frame + 1;
    const double duration = mHighest.Seconds - mLowest.Seconds;
    const double rate =
        duration > 0.0 ? (count - 1) / duration : KTime::GetFrameRate(KTime::GetGlobalTimeMode());
    KTime start;
    start.SetSecondDouble(mLowest.Frame / rate);
    options.SetStart(start);
    options.SetFrameCount(static_cast<int>(std::min<std::int64_t>(count, INT_MAX)));
    options.SetTimeMode(KTime::eModeGlobal, rate);
    options.SetOption(KStreamOptionsMotion::kImportAsOpticalSegments, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kImportSetOccludedToLastValidPosition, kOptionOn);
    return true;
}

// The scene.

bool KOzaReaderAscension::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    if (!LoadFileInfo())
        return false;
    KSdkVector<Entries> sensors;
    // Works only because the entries are sorted by sensor. Each run has at least one entry, so
    // front() below is valid.
    for (auto first = mEntries.begin(); first != mEntries.end();) {
        const auto end = std::find_if(
            first, mEntries.end(), [&](const KFrameEntry& entry) { return entry.Sensor != first->Sensor; });
        sensors.emplace_back(first, end);
        first = end;
    }
    const auto sensorCount = static_cast<int>(sensors.size());
    // A sensor gets a key for each frame, present or not. Two lines for frames 0 and 2000000000
    // would ask for two billion keys, so the missing samples are checked against the present ones
    // before any node is created.
    const std::int64_t sampleCount = std::int64_t(options.GetFrameCount()) * sensorCount;
    if (sensorCount > kMostMarkers ||
        !CanMakeUpSamples(sampleCount - std::ssize(mEntries), std::ssize(mEntries)))
        return false;

    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = CreateMarkerReference(mManager, "BRD", options);
    for (int i = 0; i < sensorCount; ++i) {
        options.ProgressCallback(nullptr, "Loading BRD animation frames in nodes", 100.0f * i / sensorCount);
        const KString name = KString("Marker") + sensors[i].front().Sensor;
        const KOzaNode* node = CreateMarker(mManager, reference, name, takeName);
        if (OzaSdkIsMemoryLow() || !CreateAnimation(options, *node, sensors[i]))
            return false;
    }
    scene.GetRootNode()->AddChild(reference);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    mSceneTimeMode = options.GetTimeMode();
    return true;
}

bool KOzaReaderAscension::CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& node,
                                          Entries entries) const {
    KOzaTakeNode& take = *node.GetCurrentTakeNode();
    const int frameCount = options.GetFrameCount();
    KOzaVectorKeyWriter places, rotations;
    KOzaKeyWriter occlusion;
    if (!places.Begin(take, KOzaVectorKeyWriter::eTranslation, frameCount) ||
        !rotations.Begin(take, KOzaVectorKeyWriter::eRotation, frameCount) ||
        !occlusion.Begin(take.GetOcclusion(), frameCount, kCurveConstant))
        return false;

    // A frame that the sensor lacks hides the marker.
    const bool holdsPlace =
        options.GetOption(KStreamOptionsMotion::kImportSetOccludedToLastValidPosition) == kOptionOn;
    const KTime period = options.GetFramePeriod();
    KOzaVector4 place, rotation;
    auto entry = entries.begin();
    for (int i = 0; i < frameCount; ++i) {
        // One pass is enough, as a sensor's frames rise and occur once. With a lowest frame of 10
        // and entries for 10, 11 and 13, steps 0, 1 and 3 match; step 2 is hidden and keeps the
        // place of 11, or goes to zero without the option. The lowest frame is that of all
        // sensors, which keeps the markers in step.
        const bool isSeen = entry != entries.end() && entry->Frame == std::int64_t(mLowest.Frame) + i;
        if (isSeen) {
            std::ranges::copy(entry->Position, &place[0]);
            KgeRMatrix matrix;
            const KOzaQuaternion quaternion(entry->Rotation[0], entry->Rotation[1], entry->Rotation[2],
                                            entry->Rotation[3]);
            KmRtoVXYZ(&rotation[0], KmQtoR(matrix, &quaternion[0]));
            ++entry;
        } else if (!holdsPlace) {
            place = rotation = {};
        }
        const KTime time = options.GetStart() + period * i;
        places.Add(time, &place[0]);
        rotations.Add(time, &rotation[0]);
        occlusion.Add(time, isSeen ? 0.0 : 1.0);
    }
    places.End();
    rotations.End();
    occlusion.End();
    places.Clean();
    rotations.Clean();
    return true;
}

} // namespace ozaplugins_200602
