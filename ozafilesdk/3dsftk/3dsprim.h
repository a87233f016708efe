#pragma once

#include "ozafilesdk/3dsftk/3dserr.h"
#include "ozafilesdk/3dsftk/3dsfile.h"

#include <bit>
#include <cstddef>
#include <cstdint>

/// The values of a 3DS file: how they stand in memory, and how each is read from and written to the current
/// file (3dsfile.h).
///
/// What can't be read is an error and 0; what can't be written is an error. A record stops at its first
/// failure, and the rest of it keeps its start values.

constexpr int True3ds = 1;
constexpr int False3ds = 0;
constexpr int __FTKRevisionLevel3ds = 2;

// Bytes in the file.
constexpr std::uint32_t ByteSize3ds = 1;
constexpr std::uint32_t ShortSize3ds = 2;
constexpr std::uint32_t LongSize3ds = 4;
constexpr std::uint32_t FloatSize3ds = 4;
constexpr std::uint32_t DoubleSize3ds = 8;
constexpr std::uint32_t PointSize3ds = 12;
constexpr std::uint32_t TextVertSize3ds = 8;
constexpr std::uint32_t FaceSize3ds = 8;
constexpr std::uint32_t HeaderSize3ds = 6;
constexpr std::uint32_t TrackHeaderSize3ds = 14;

struct point3ds {
    float x, y, z;
};

struct textvert3ds {
    float u, v;
};

struct fcolor3ds {
    float r, g, b;
};

enum faceflags3ds : std::uint16_t {
    FaceCAVisable3ds = 0x1,
    FaceBCVisable3ds = 0x2,
    FaceABVisable3ds = 0x4,
    FaceUWrap3ds = 0x8,
    FaceVWrap3ds = 0x10
};

struct face3ds {
    std::uint16_t a, b, c; ///< vertices
    std::uint16_t flag;    ///< bits of faceflags3ds
};

enum trackflags3ds : std::uint16_t {
    TrackSingle3ds = 0,
    TrackRepeats3ds = 2,
    TrackLoops3ds = 3,
    TrackLockX3ds = 0x8,
    TrackLockY3ds = 0x10,
    TrackLockZ3ds = 0x20,
    TrackNoLinkX3ds = 0x100,
    TrackNoLinkY3ds = 0x200,
    TrackNoLinkZ3ds = 0x400
};

struct trackheader3ds {
    std::uint16_t flags;
    std::uint32_t reserved1, reserved2;
    std::uint32_t keycount;
};

/// Which of its parameters a key has in the file.
enum keyflags3ds : std::uint16_t {
    KeyUsesTension3ds = 0x1,
    KeyUsesCont3ds = 0x2,
    KeyUsesBias3ds = 0x4,
    KeyUsesEaseTo3ds = 0x8,
    KeyUsesEaseFrom3ds = 0x10
};

struct keyheader3ds {
    std::uint32_t time; ///< a frame
    std::uint16_t flags;
    float tension, continuity, bias, easeto, easefrom;
};

/// The flags of keyframer nodes.
enum kfnodeflags3ds : std::uint16_t {
    KfNodeHasPath3ds = 0x1,
    KfNodeAutoSmooth3ds = 0x2,
    KfNodeFrozen3ds = 0x4,
    KfNodeOff3ds = 0x8,
    KfMotionBlur3ds = 0x10,
    KfBlurBranch3ds = 0x20,
    KfMorphMtl3ds = 0x40,
    KfMorphOb = 0x80,
    KfHideNode3ds = 0x800,
    KfFastNode3ds = 0x1000
};

constexpr point3ds DefPoint3ds = {0, 0, 0};
constexpr textvert3ds DefTextVert3ds = {0, 0};
constexpr face3ds DefFace3ds = {0, 1, 2, 0};
constexpr trackheader3ds DefTrackHeader3ds = {0, 0, 0, 1};
constexpr keyheader3ds DefKeyHeader3ds = {0, 0, 0, 0, 0, 0, 0};

// Files are little-endian, as is every machine that this is built for: values are copied as they are.
static_assert(std::endian::native == std::endian::little);

std::int8_t ReadByte3ds();
std::uint8_t ReadUByte3ds();
std::int16_t ReadShort3ds();
std::uint16_t ReadUShort3ds();
std::int32_t ReadLong3ds();
std::uint32_t ReadULong3ds();
float ReadFloat3ds();
double ReadDouble3ds();
void ReadVoid3ds(std::uint32_t size, void* bytes);
void SkipVoid3ds(std::uint32_t size);

void WriteByte3ds(std::int8_t value);
void WriteUByte3ds(std::uint8_t value);
void WriteShort3ds(std::int16_t value);
void WriteUShort3ds(std::uint16_t value);
void WriteLong3ds(std::int32_t value);
void WriteULong3ds(std::uint32_t value);
void WriteFloat3ds(float value);
void WriteDouble3ds(double value);
void WriteVoid3ds(std::uint32_t size, const void* bytes);

/// Texts end with a zero byte. One that does not end within the buffer is cut, and an error. A fixed text
/// takes all its size in the file.
void ReadString3ds(char* buffer, std::uint32_t size);
void ReadFixedString3ds(char* buffer, std::uint32_t size);
void WriteString3ds(const char* text);

/// A text that is too long is cut.
void WriteFixedString3ds(const char* text, std::uint32_t size);

/// The same for texts of at most max characters, into a new block; it goes back with sm_free.
void ReadAndAllocString3ds(char** out, std::uint32_t max);
void ReadAndAllocFixedString3ds(char** out, std::uint32_t max);

/// The head of a chunk: its tag and its length. FinishHeader3ds puts the true length into the head of a chunk
/// that was written from start to end.
void ReadHeader3ds(chunk3ds* chunk, std::uint32_t* length);
void WriteHeader3ds(std::uint16_t tag, std::uint32_t length);
void FinishHeader3ds(std::uint32_t start, std::uint32_t end);

void ReadPoint3ds(point3ds* point);
void ReadTextVert3ds(textvert3ds* vertex);
void ReadFace3ds(face3ds* face);
void ReadTrackHeader3ds(trackheader3ds* header);
void ReadKeyHeader3ds(keyheader3ds* header);

void WritePoint3ds(const point3ds* point);
void WriteTextVert3ds(const textvert3ds* vertex);
void WriteFace3ds(const face3ds* face);
void WriteTrackHeader3ds(const trackheader3ds* header);
void WriteKeyHeader3ds(const keyheader3ds* header);

/// The memory of the toolkit: blocks of the SDK's hooks. The place of the call is not used, and a tag marks
/// nothing yet.
void* sm_malloc(const char* file, int line, std::size_t size);
void* sm_calloc(const char* file, int line, std::size_t count, std::size_t size);
void* sm_realloc(const char* file, int line, void* block, std::size_t size);
void sm_free(void* block);
inline void sm_tag(const char*) {}
inline void sm_untag() {}

/// Null without memory.
char* strdup3ds(const char* text);

/// Zeroed records, to be released with sm_free. Null when count is 0, and with an error when there is no
/// memory.
template <typename Record> Record* Allocate3ds(std::size_t count) {
    if (count == 0)
        return nullptr;
    void* records = sm_calloc(__FILE__, __LINE__, count, sizeof(Record));
    if (!records)
        PushErrList3ds(ERR_NO_MEM);
    return static_cast<Record*>(records);
}

/// Gives an owned text a new content, empty for a null text.
void SetText3ds(char*& text, const char* content);
