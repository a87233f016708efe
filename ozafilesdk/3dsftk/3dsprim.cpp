/*
 * Moves single values and small records between memory and the current file, byte for byte as they
 * stand in memory. Nearly everything passes through Read and Write, which turn a missing file or a
 * short transfer into one error and a false result; ReadAll and WriteAll chain them over the
 * fields of a record and stop at the first false. ReadString3ds goes character by character
 * instead, because the length of its text is not known beforehand. The position of the current
 * file is the shared state: each call goes on where the last one ended, so fields have to be read
 * in the order in which they were written. The toolkit's memory functions stand at the end.
 */
#include "ozafilesdk/3dsftk/3dsprim.h"

#include "kbaselib/kalloc.h"
#include "ozafilesdk/3dsftk/chunk3ds.h"

#include <algorithm>
#include <cstring>
#include <utility>

using namespace ozaplugins_200602;

namespace {

// After a short read the buffer may already hold some of the bytes. Callers that must not show
// such a value read into a local first, or overwrite the buffer.
bool Read(void* bytes, std::size_t size) {
    FILE* file = GetFile3ds();
    if (file && std::fread(bytes, 1, size, file) == size)
        return true;
    PushErrList3ds(ERR_READING_FILE);
    return false;
}

bool Write(const void* bytes, std::size_t size) {
    FILE* file = GetFile3ds();
    if (file && std::fwrite(bytes, 1, size, file) == size)
        return true;
    PushErrList3ds(ERR_WRITING_FILE);
    return false;
}

template <typename Value> Value ReadValue() {
    Value value;
    return Read(&value, sizeof(value)) ? value : Value{};
}

// Values one after the other; the first one that fails ends it.
template <typename... Values> bool ReadAll(Values&... values) {
    // Reads into a local, so that a field keeps its start value when the file ends in the middle
    // of it.
    const auto readOne = [](auto& value) {
        std::remove_reference_t<decltype(value)> found;
        const bool isRead = Read(&found, sizeof(found));
        if (isRead)
            value = found;
        return isRead;
    };
    // The fold over && ends at the first false, so a cut record gives one error, not one for each
    // field left.
    return (readOne(values) && ...);
}

// Fields are passed one by one, which keeps the padding of structs out of the file: a track header
// takes 2 + 4 + 4 + 4 = 14 bytes there, but more in memory. The type of each argument decides how
// many bytes are written.
template <typename... Values> bool WriteAll(const Values&... values) {
    return (Write(&values, sizeof(values)) && ...);
}

// The parameters of a key in the order of their flags.
constexpr float keyheader3ds::*kKeyParameters[] = {&keyheader3ds::tension, &keyheader3ds::continuity,
                                                   &keyheader3ds::bias, &keyheader3ds::easeto,
                                                   &keyheader3ds::easefrom};

// Reads a text of at most max characters with one of the two readers, into a block of its own length.
void ReadAndAlloc(char** out, std::uint32_t max, void (*read)(char*, std::uint32_t)) {
    if (!out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = nullptr;
    // One more than max, for the zero byte. The sum is made in std::size_t.
    char* buffer = Allocate3ds<char>(std::size_t(max) + 1);
    if (!buffer)
        return;
    read(buffer, max + 1);
    *out = strdup3ds(buffer);
    if (!*out)
        PushErrList3ds(ERR_NO_MEM);
    sm_free(buffer);
}

} // namespace

std::int8_t ReadByte3ds() { return ReadValue<std::int8_t>(); }
std::uint8_t ReadUByte3ds() { return ReadValue<std::uint8_t>(); }
std::int16_t ReadShort3ds() { return ReadValue<std::int16_t>(); }
std::uint16_t ReadUShort3ds() { return ReadValue<std::uint16_t>(); }
std::int32_t ReadLong3ds() { return ReadValue<std::int32_t>(); }
std::uint32_t ReadULong3ds() { return ReadValue<std::uint32_t>(); }
float ReadFloat3ds() { return ReadValue<float>(); }
double ReadDouble3ds() { return ReadValue<double>(); }

void ReadVoid3ds(std::uint32_t size, void* bytes) { Read(bytes, size); }

// The end is compared with the length of the file before seeking, so a skip beyond it is an error
// and leaves the position where it was.
void SkipVoid3ds(std::uint32_t size) {
    const std::int64_t end = GetFilePosition3ds() + size;
    if (end > GetFileLength3ds() || FileSeek3ds(end) != 0)
        PushErrList3ds(ERR_READING_FILE);
}

void WriteByte3ds(std::int8_t value) { WriteAll(value); }
void WriteUByte3ds(std::uint8_t value) { WriteAll(value); }
void WriteShort3ds(std::int16_t value) { WriteAll(value); }
void WriteUShort3ds(std::uint16_t value) { WriteAll(value); }
void WriteLong3ds(std::int32_t value) { WriteAll(value); }
void WriteULong3ds(std::uint32_t value) { WriteAll(value); }
void WriteFloat3ds(float value) { WriteAll(value); }
void WriteDouble3ds(double value) { WriteAll(value); }

void WriteVoid3ds(std::uint32_t size, const void* bytes) { Write(bytes, size); }

// Reads up to and including the zero byte. With a size of 4 and "abcdef" in the file, four
// characters are consumed, the buffer becomes "abc", and an error is pushed. At the end of the
// file the text read so far is kept, also with an error.
void ReadString3ds(char* buffer, std::uint32_t size) {
    FILE* file = GetFile3ds();
    for (std::uint32_t i = 0; i < size; ++i) {
        const int character = file ? std::fgetc(file) : EOF;
        buffer[i] = character == EOF ? 0 : static_cast<char>(character);
        if (character == EOF)
            break;
        if (character == 0)
            return;
    }
    if (size > 0)
        buffer[size - 1] = 0;
    PushErrList3ds(ERR_READING_FILE);
}

void ReadFixedString3ds(char* buffer, std::uint32_t size) {
    // A size of 0 reads nothing and is no error. After a failed read the first byte is cleared,
    // since the buffer may hold part of a text without an end.
    if (size == 0 || !Read(buffer, size)) {
        if (size > 0)
            *buffer = 0;
        return;
    }
    if (!std::memchr(buffer, 0, size)) {
        buffer[size - 1] = 0;
        PushErrList3ds(ERR_READING_FILE);
    }
}

void WriteString3ds(const char* text) { Write(text, std::strlen(text) + 1); }

void WriteFixedString3ds(const char* text, std::uint32_t size) {
    // Leaves room for at least one zero byte: with a size of 10, "abc" gives 3 characters and 7
    // zeros; with a size of 4, "abcdef" gives "abc" and one zero.
    const std::size_t length = size > 0 ? strnlen(text, size - 1) : 0;
    if (!Write(text, length))
        return;
    for (std::size_t i = length; i < size; ++i)
        if (!WriteAll('\0'))
            return;
}

void ReadAndAllocString3ds(char** out, std::uint32_t max) { ReadAndAlloc(out, max, ReadString3ds); }

void ReadAndAllocFixedString3ds(char** out, std::uint32_t max) { ReadAndAlloc(out, max, ReadFixedString3ds); }

// When the tag can't be read, the chunk gets tag 0 and *length keeps what the caller had put
// there. When just the length fails, it becomes 0.
void ReadHeader3ds(chunk3ds* chunk, std::uint32_t* length) {
    std::uint16_t tag = 0;
    if (ReadAll(tag))
        *length = ReadULong3ds();
    chunk->tag = tag;
}

void WriteHeader3ds(std::uint16_t tag, std::uint32_t length) { WriteAll(tag, length); }

// The length stands behind the two bytes of the tag and counts the head too. For a chunk from 100
// to 150, 50 is written at byte 102, and the position then returns to 150 so that writing can go
// on behind the chunk.
void FinishHeader3ds(std::uint32_t start, std::uint32_t end) {
    if (FileSeek3ds(std::int64_t(start) + ShortSize3ds) != 0 || !WriteAll(end - start) ||
        FileSeek3ds(end) != 0)
        PushErrList3ds(ERR_WRITING_FILE);
}

void ReadPoint3ds(point3ds* point) {
    *point = DefPoint3ds;
    ReadAll(point->x, point->y, point->z);
}

void ReadTextVert3ds(textvert3ds* vertex) {
    *vertex = DefTextVert3ds;
    ReadAll(vertex->u, vertex->v);
}

void ReadFace3ds(face3ds* face) {
    *face = DefFace3ds;
    ReadAll(face->a, face->b, face->c, face->flag);
}

void ReadTrackHeader3ds(trackheader3ds* header) {
    *header = DefTrackHeader3ds;
    ReadAll(header->flags, header->reserved1, header->reserved2, header->keycount);
}

void ReadKeyHeader3ds(keyheader3ds* header) {
    *header = DefKeyHeader3ds;
    bool isRead = ReadAll(header->time, header->flags);
    // A parameter takes space in the file only when its bit is set. Flags of 0x5 mean that tension
    // and bias follow, 8 bytes; the other three stay 0.
    for (int i = 0; i < 5 && isRead; ++i)
        if (header->flags & 1 << i)
            isRead = ReadAll(header->*kKeyParameters[i]);
}

void WritePoint3ds(const point3ds* point) { WriteAll(point->x, point->y, point->z); }
void WriteTextVert3ds(const textvert3ds* vertex) { WriteAll(vertex->u, vertex->v); }
void WriteFace3ds(const face3ds* face) { WriteAll(face->a, face->b, face->c, face->flag); }

void WriteTrackHeader3ds(const trackheader3ds* header) {
    WriteAll(header->flags, header->reserved1, header->reserved2, header->keycount);
}

// Has to mirror ReadKeyHeader3ds. A parameter whose bit is not set is left out, whatever its
// value.
void WriteKeyHeader3ds(const keyheader3ds* header) {
    bool isWritten = WriteAll(header->time, header->flags);
    for (int i = 0; i < 5 && isWritten; ++i)
        if (header->flags & 1 << i)
            isWritten = WriteAll(header->*kKeyParameters[i]);
}

void* sm_malloc(const char*, int, std::size_t size) { return OzaSdkMalloc(size); }

void* sm_calloc(const char*, int, std::size_t count, std::size_t size) { return OzaSdkCalloc(count, size); }

void* sm_realloc(const char*, int, void* block, std::size_t size) { return OzaSdkRealloc(block, size); }

void sm_free(void* block) { OzaSdkFree(block); }

// Pushes no error itself; its callers here do that when they get null.
char* strdup3ds(const char* text) {
    const std::size_t size = std::strlen(text) + 1;
    auto* copy = static_cast<char*>(sm_malloc(__FILE__, __LINE__, size));
    if (copy)
        std::memcpy(copy, text, size);
    return copy;
}

// The copy is made before the old text is released, so content may point into that text. Without
// memory the old text is released all the same, and text becomes null.
void SetText3ds(char*& text, const char* content) {
    char* copy = strdup3ds(content ? content : "");
    if (!copy)
        PushErrList3ds(ERR_NO_MEM);
    sm_free(std::exchange(text, copy));
}
