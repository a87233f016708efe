/*
 * Moves the keyframer's settings between plain records and the KFDATA section of a 3DS database.
 * Every getter and setter first goes through one helper, which checks the record and the database
 * and then finds or creates the section. The functions for the whole record call those for its two
 * parts, and each part has chunks of its own.
 */
#include "ozafilesdk/3dsftk/3dskfsets.h"

#include <utility>

namespace {

// The KFDATA of a database that can be used; null after an error.
chunk3ds* GetMotion(database3ds* db, const void* record) {
    // A null record is refused before the database is looked at, so such a call adds no KFDATA.
    if (record)
        return CheckDatabase3ds(db) ? FindOrAddSection3ds(db, KFDATA) : nullptr;
    PushErrList3ds(ERR_INVALID_ARG);
    return nullptr;
}

} // namespace

void InitKfSets3ds(kfsets3ds** sets) {
    if (!sets) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // The pointer must be null or point to a record, because a record that is there is reset in
    // place.
    if (!*sets)
        *sets = Allocate3ds<kfsets3ds>(1);
    if (!*sets)
        return;
    InitKeyInfo3ds(&(*sets)->keyinfo);
    InitKfSegment3ds(&(*sets)->segment);
}

void InitKeyInfo3ds(keyinfo3ds* info) {
    if (info)
        *info = {30, 0};
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void InitKfSegment3ds(kfsegment3ds* segment) {
    if (segment)
        *segment = {False3ds, 0, 30};
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void ReleaseKfSets3ds(kfsets3ds** sets) {
    if (sets)
        sm_free(std::exchange(*sets, nullptr));
}

void GetKfSets3ds(database3ds* db, kfsets3ds** sets) {
    if (!GetMotion(db, sets))
        return;
    InitKfSets3ds(sets);
    if (!*sets)
        return;
    // The parts overwrite only what the database holds, so the start values just set remain for
    // the rest.
    GetKeyInfo3ds(db, &(*sets)->keyinfo);
    GetKfSegment3ds(db, &(*sets)->segment);
}

void GetKeyInfo3ds(database3ds* db, keyinfo3ds* info) {
    chunk3ds* motion = GetMotion(db, info);
    if (const auto* header = GetChildRecord3ds<kfheaderdata3ds>(motion, KFHDR))
        info->animlength = static_cast<std::uint32_t>(header->animlength);
    if (const auto* frame = GetChildRecord3ds<std::uint32_t>(motion, KFCURTIME))
        info->curframe = *frame;
}

void GetKfSegment3ds(database3ds* db, kfsegment3ds* segment) {
    // Without a KFSEG, use is not cleared either. A caller that reuses a segment has to reset it
    // first.
    if (const auto* frames = GetChildRecord3ds<segmentdata3ds>(GetMotion(db, segment), KFSEG))
        *segment = {True3ds, static_cast<std::uint32_t>(frames->first),
                    static_cast<std::uint32_t>(frames->last)};
}

void PutKfSets3ds(database3ds* db, const kfsets3ds* sets) {
    if (!GetMotion(db, sets))
        return;
    PutKeyInfo3ds(db, &sets->keyinfo);
    PutKfSegment3ds(db, &sets->segment);
}

void PutKeyInfo3ds(database3ds* db, const keyinfo3ds* info) {
    chunk3ds* motion = GetMotion(db, info);
    if (!motion)
        return;
    if (kfheaderdata3ds* header = EditKfHeader3ds(motion))
        header->animlength = static_cast<std::int32_t>(info->animlength);
    PutRecord3ds(motion, KFCURTIME, info->curframe);
}

void PutKfSegment3ds(database3ds* db, const kfsegment3ds* segment) {
    chunk3ds* motion = GetMotion(db, segment);
    if (!motion)
        return;
    // A segment out of use is told by the absence of KFSEG, so a former one has to go.
    if (segment->use)
        PutRecord3ds(motion, KFSEG,
                     segmentdata3ds{static_cast<std::int32_t>(segment->begin),
                                    static_cast<std::int32_t>(segment->end)});
    else if (chunk3ds* former = FindChild3ds(motion, KFSEG))
        DeleteChunk3ds(former);
}

void CopyKfSets3ds(database3ds* target, database3ds* source) {
    CopySettings3ds(target, source, KFDATA, {KFHDR, KFCURTIME, KFSEG});
}
