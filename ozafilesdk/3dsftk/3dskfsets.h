#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// The keyframer's settings in a 3DS database: the length of the animation, the current frame, and the
/// segment that is worked on. All count frames.

struct keyinfo3ds {
    std::uint32_t animlength;
    std::uint32_t curframe;
};

struct kfsegment3ds {
    std::uint8_t use;
    std::uint32_t begin, end;
};

struct kfsets3ds {
    keyinfo3ds keyinfo;
    kfsegment3ds segment;
};

/// Create the record, or reset it: 30 frames, the first one, no segment.
void InitKfSets3ds(kfsets3ds** sets);
void InitKeyInfo3ds(keyinfo3ds* info);
void InitKfSegment3ds(kfsegment3ds* segment);
void ReleaseKfSets3ds(kfsets3ds** sets);

/// What the database does not say stays as it is in the two parts, and has start values in the whole. A
/// database without motion gets an empty KFDATA.
void GetKfSets3ds(database3ds* db, kfsets3ds** sets);
void GetKeyInfo3ds(database3ds* db, keyinfo3ds* info);
void GetKfSegment3ds(database3ds* db, kfsegment3ds* segment);

void PutKfSets3ds(database3ds* db, const kfsets3ds* sets);
void PutKeyInfo3ds(database3ds* db, const keyinfo3ds* info);
void PutKfSegment3ds(database3ds* db, const kfsegment3ds* segment);

void CopyKfSets3ds(database3ds* target, database3ds* source);
