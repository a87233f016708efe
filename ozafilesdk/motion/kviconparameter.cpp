/*
 * Turns the parameter records of C3D files into names, groups and values, and builds such records
 * for new files. Read parses the head of a record and hands the content to ReadValue, bounded by
 * the record's size when it has one; a caller repeats it on the same cursor until it returns
 * false. The Put methods append to one buffer, so the order of calls is the order in the file.
 */
#include "ozafilesdk/motion/kviconparameter.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace ozaplugins_200602 {

namespace {

/// How records describe their values.
enum EValueType : int { eCharacters = -1, eBytes = 1, eIntegers = 2, eReals = 4 };

// A real number of DEC has its two words exchanged, and an exponent that is higher by two.
constexpr std::uint32_t kExponentStep = 1 << 23;
constexpr std::uint32_t GetExponent(std::uint32_t bits) { return bits >> 23 & 0xFF; }

} // namespace

float ReadViconFloat(KByteCursor& bytes, EViconProcessor processor) {
    auto bits = bytes.Read<std::uint32_t>();
    if (processor == eViconDec) {
        // 1.0 is stored as the words 0x4080 and 0x0000; exchanged they give 0x40800000, and two
        // exponent steps less make 0x3F800000. With an exponent of 2 or less the subtraction would
        // leave no normal number or borrow from the sign, so the result is 0.
        bits = std::rotl(bits, 16);
        bits = GetExponent(bits) > 2 ? bits - 2 * kExponentStep : 0;
    }
    return std::bit_cast<float>(bits);
}

// Reading.

bool KViconParameter::Read(KByteCursor& bytes, EViconProcessor processor) {
    *this = {};
    const int nameLength = std::abs(bytes.Read<signed char>()); // negative when it is locked
    const int id = bytes.Read<signed char>();
    const char* name = bytes.Take(nameLength);
    const std::size_t size = bytes.Read<std::uint16_t>();
    if (!bytes.IsOK() || nameLength == 0 || id == 0)
        return false;
    Name = KString(name, nameLength);
    Group = std::abs(id);
    IsGroup = id < 0;

    // The size counts its own two bytes. Without one, the next record begins where this one is read to.
    if (size > 0) {
        // A size of 1 counts as no content instead of wrapping below 0, and one beyond the end is
        // cut to the bytes there are. Taking the content here moves the outer cursor to the next
        // record, even if ReadValue gives up on this one.
        const std::size_t contentSize = std::min(std::max<std::size_t>(size, 2) - 2, bytes.GetRemaining());
        KByteCursor record(bytes.Take(contentSize), contentSize, processor == eViconMips);
        ReadValue(record, processor);
        return true;
    }
    ReadValue(bytes, processor);
    bytes.Take(bytes.Read<unsigned char>()); // a description
    return true;
}

void KViconParameter::ReadValue(KByteCursor& record, EViconProcessor processor) {
    if (IsGroup)
        return;
    const int type = record.Read<signed char>();
    const int dimensionCount = record.Read<unsigned char>();
    const char* sizes = record.Take(dimensionCount);
    if (!record.IsOK() || (type != eCharacters && type != eBytes && type != eIntegers && type != eReals))
        return;

    // All bytes that are left bound the product.
    const std::size_t valueSize = std::abs(type);
    std::size_t count = record.GetRemaining() / valueSize;
    std::uint64_t claimed = 1;
    for (int i = 0; i < dimensionCount; ++i)
        claimed = std::min<std::uint64_t>(claimed * static_cast<unsigned char>(sizes[i]), UINT32_MAX);
    // Texts of 16 by 40 claim 640 bytes; with only 300 left, count is 300 and the loop below
    // yields 18 whole texts. Without dimensions the claim stays 1, a single value.
    count = std::min<std::uint64_t>(count, claimed);

    if (type == eCharacters) {
        const std::size_t length = dimensionCount > 0 ? static_cast<unsigned char>(sizes[0]) : 1;
        // A length of 0 must not enter the loop, which would never advance.
        for (std::size_t i = 0; length > 0 && i + length <= count; i += length) {
            const char* text = record.Take(length);
            const auto used = static_cast<int>(strnlen(text, length));
            Texts.push_back(KString(text, used).UnPad(KString::ePadTrailing));
        }
        return;
    }
    for (std::size_t i = 0; i < count; ++i) {
        Numbers.push_back(type == eReals      ? ReadViconFloat(record, processor)
                          : type == eIntegers ? record.Read<std::int16_t>()
                                              : record.Read<unsigned char>());
    }
}

// Writing.

void KViconOutput::PutShort(int value) {
    PutChar(value);
    PutChar(value >> 8);
}

void KViconOutput::PutFloat(float value) {
    auto bits = std::bit_cast<std::uint32_t>(value);
    // The value must stay below 2 to the 127th, or the raised exponent would run into the sign;
    // numbers too small for a normal exponent become 0.
    bits = GetExponent(bits) > 0 ? bits + 2 * kExponentStep : 0;
    PutShort(static_cast<int>(bits >> 16));
    PutShort(static_cast<int>(bits & 0xFFFF));
}

void KViconOutput::PutText(const KString& text, int length) {
    const int used = std::min(text.GetLen(), length);
    mBytes.insert(mBytes.end(), text.ToChars(), text.ToChars() + used);
    mBytes.insert(mBytes.end(), length - used, ' ');
}

void KViconOutput::FillBlock() {
    mBytes.resize((mBytes.size() + kViconBlockSize - 1) / kViconBlockSize * kViconBlockSize);
}

/// The content follows, and behind it the length of a description.
void KViconOutput::BeginRecord(const char* name, int id, int contentSize) {
    const int length = static_cast<int>(std::strlen(name));
    PutChar(length);
    PutChar(id);
    PutText(name, length);
    // Two bytes for the size itself and one for the description's length, which each caller must
    // therefore put last.
    PutShort(2 + contentSize + 1);
}

void KViconOutput::PutGroup(const char* name) {
    BeginRecord(name, -1, 0);
    PutChar(0);
}

void KViconOutput::PutInteger(const char* name, int value) {
    BeginRecord(name, 1, 4);
    PutChar(eIntegers);
    PutChar(0);
    PutShort(value);
    PutChar(0);
}

void KViconOutput::PutReal(const char* name, float value) {
    BeginRecord(name, 1, 6);
    PutChar(eReals);
    PutChar(0);
    PutFloat(value);
    PutChar(0);
}

void KViconOutput::PutString(const char* name, const char* text) {
    const int length = static_cast<int>(std::strlen(text));
    BeginRecord(name, 1, 3 + length);
    PutChar(eCharacters);
    PutChar(1);
    PutChar(length);
    PutText(text, length);
    PutChar(0);
}

void KViconOutput::PutStrings(const char* name, const KString* texts, int count, int length) {
    // Even 255 texts of 255 characters fit the 16-bit size: 4 + 65025 + 3 is 65032.
    BeginRecord(name, 1, 4 + count * length);
    PutChar(eCharacters);
    PutChar(2);
    PutChar(length);
    PutChar(count);
    for (const KString* text = texts; text != texts + count; ++text) {
        PutText(*text, length - 1);
        PutChar(' ');
    }
    PutChar(0);
}

} // namespace ozaplugins_200602
