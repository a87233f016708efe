#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace ozaplugins_200602 {

/// Takes a value out of file bytes; swapped says that the file has the other byte order.
///
/// The bytes are reversed before they become a number: a register may change a float that is none.
template <typename T> T LoadValue(const char* bytes, bool swapped) {
    char ordered[sizeof(T)];
    std::memcpy(ordered, bytes, sizeof(T));
    if (swapped)
        std::reverse(ordered, ordered + sizeof(T));
    T value;
    std::memcpy(&value, ordered, sizeof(T));
    return value;
}

/// Puts a value into file bytes.
template <typename T> void StoreValue(char* bytes, T value, bool swapped) {
    std::memcpy(bytes, &value, sizeof(T));
    if (swapped)
        std::reverse(bytes, bytes + sizeof(T));
}

/// Reads typed values out of a block of file bytes, and never past its end.
///
/// The first read that does not fit fails, and every later one with it: a caller reads a whole record and
/// asks IsOK once. The bytes stay the caller's.
class KByteCursor {
public:
    KByteCursor(const char* bytes, std::size_t size, bool swapped)
        : mBytes(bytes), mRemaining(size), mSwapped(swapped) {}

    /// The next value in the machine's byte order; 0 when too few bytes are left.
    template <typename T> T Read() {
        const char* bytes = Take(sizeof(T));
        return bytes ? LoadValue<T>(bytes, mSwapped) : T{};
    }

    /// The next count bytes, in place; null when fewer are left.
    const char* Take(std::uint64_t count) {
        if (!mOK || count > mRemaining) {
            mOK = false;
            return nullptr;
        }
        const char* bytes = mBytes;
        mBytes += count;
        mRemaining -= static_cast<std::size_t>(count);
        return bytes;
    }

    std::size_t GetRemaining() const { return mRemaining; }
    bool IsOK() const { return mOK; }

private:
    const char* mBytes;
    std::size_t mRemaining;
    bool mSwapped;
    bool mOK = true;
};

} // namespace ozaplugins_200602
