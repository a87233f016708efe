#pragma once

#include "kbaselib/ktime.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/3dsftk/3dscamera.h"
#include "ozafilesdk/3dsftk/3dskfsets.h"
#include "ozafilesdk/3dsftk/3dslight.h"
#include "ozafilesdk/3dsftk/3dsmatr.h"
#include "ozafilesdk/3dsftk/3dsmesh.h"
#include "ozafilesdk/3dsftk/3dsmotion.h"
#include "ozafilesdk/3dsftk/3dsscene.h"
#include "ozafilesdk/nodes/kozacolor.h"

#include <memory>

namespace ozaplugins_200602 {

/// Releases whatever the 3DS toolkit has made.
struct KRelease3ds {
    void operator()(file3ds* file) const { CloseFile3ds(file); }
    void operator()(database3ds* database) const { ReleaseDatabase3ds(&database); }
    void operator()(mesh3ds* record) const { RelMeshObj3ds(&record); }
    void operator()(material3ds* record) const { ReleaseMaterial3ds(&record); }
    void operator()(light3ds* record) const { ReleaseLight3ds(&record); }
    void operator()(camera3ds* record) const { ReleaseCamera3ds(&record); }
    void operator()(background3ds* record) const { ReleaseBackground3ds(&record); }
    void operator()(meshset3ds* record) const { ReleaseMeshSet3ds(&record); }
    void operator()(kfsets3ds* record) const { ReleaseKfSets3ds(&record); }
    template <typename Motion> void operator()(Motion* record) const { motion3ds<Motion>::Release(&record); }
};

/// A record of the toolkit that releases itself.
template <typename Record> using KRecord3ds = std::unique_ptr<Record, KRelease3ds>;

/// A new record, from a function that takes its place first: NewRecord3ds<kfomni3ds>(InitOmnilightMotion3ds,
/// 1, 1). Without memory it throws std::bad_alloc, as containers do.
template <typename Record, typename Make, typename... Arguments>
KRecord3ds<Record> NewRecord3ds(Make make, const Arguments&... arguments) {
    const bool hadFailed = HasFailed3ds();
    Record* record = nullptr;
    make(&record, arguments...);
    KRecord3ds<Record> owned(record);
    if (!owned || HasFailed3ds() != hadFailed)
        OzaSdkThrowNoMemory();
    return owned;
}

/// What a file says, from a function that takes the place last: ReadRecord3ds<mesh3ds>(GetMeshByIndex3ds,
/// database, 0). Null when the file has none.
template <typename Record, typename Read, typename... Arguments>
KRecord3ds<Record> ReadRecord3ds(Read read, const Arguments&... arguments) {
    Record* record = nullptr;
    read(arguments..., &record);
    return KRecord3ds<Record>(record);
}

// What reader and writer convert. Files have Z up, and 30 frames a second.

inline point3ds ConvTQvto3DS(const KOzaVector4& T) {
    return {static_cast<float>(T[0]), static_cast<float>(-T[2]), static_cast<float>(T[1])};
}

inline fcolor3ds ConvColorQvto3DS(const KOzaColor& color) {
    return {static_cast<float>(color.mRed), static_cast<float>(color.mGreen),
            static_cast<float>(color.mBlue)};
}

inline KOzaColor ConvColor3DStoQv(const fcolor3ds& color, double factor = 1.0) {
    return {color.r * factor, color.g * factor, color.b * factor, 1.0};
}

inline KTime GetFrameTime3ds(std::int32_t frame) {
    KTime time;
    time.SetTime(0, 0, 0, frame, 0, KTime::eMode30);
    return time;
}

} // namespace ozaplugins_200602
