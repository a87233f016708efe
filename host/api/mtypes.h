#pragma once

#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

/// Text. Numbers that are joined to it read back exactly, whatever the locale.
class MString {
public:
    MString() = default;
    MString(const char* text) : mText(text ? text : "") {}
    MString(std::string_view text) : mText(text) {}
    MString(const std::string& text) : mText(text) {}

    const char* asChar() const { return mText.c_str(); }
    unsigned length() const { return unsigned(mText.size()); }
    void clear() { mText.clear(); }

    MString& operator+=(const MString& text);
    MString& operator+=(const char* text);
    MString& operator+=(int number);
    MString& operator+=(double number);

    friend bool operator==(const MString& a, const MString& b) { return a.mText == b.mText; }
    friend bool operator==(const MString& a, const char* b) { return a.mText == (b ? b : ""); }

private:
    std::string mText;
};

template <typename T> MString operator+(MString text, const T& more) {
    text += more;
    return text;
}

inline MString operator+(const char* text, const MString& more) { return MString(text) += more; }

/// How a call ended. Converts to true on success.
class MStatus {
public:
    enum MStatusCode {
        kSuccess = 0,
        kFailure = 1,
        kNameTaken = 3,
        kNotAllowed = 6,
        kNotFound = 7,
    };

    MStatus(MStatusCode code = kSuccess) : mCode(code) {}
    /// A status with its own error text.
    MStatus(MStatusCode code, const MString& text) : mCode(code), mText(text) {}

    explicit operator bool() const { return mCode == kSuccess; }
    bool error() const { return mCode != kSuccess; }
    MStatusCode statusCode() const { return mCode; }
    MString errorString() const;

    /// Prints "text: error text" to the host's output, which also records it.
    void perror(const char* text) const;
    void perror(const MString& text) const { perror(text.asChar()); }

    friend bool operator==(const MStatus& a, const MStatus& b) { return a.mCode == b.mCode; }
    friend bool operator==(const MStatus& a, MStatusCode b) { return a.mCode == b; }

private:
    MStatusCode mCode;
    MString mText;
};

/// A growing list. The named lists below are all that callers use.
template <typename T> class MArray {
public:
    MArray() = default;
    explicit MArray(unsigned count, const T& value = T()) : mItems(count, value) {}
    MArray(std::initializer_list<T> items) : mItems(items) {}
    MArray(const T* items, unsigned count) : mItems(items, items + count) {}

    unsigned length() const { return unsigned(mItems.size()); }
    /// New items are the type's zero.
    void setLength(unsigned count) { mItems.resize(count); }
    void append(const T& item) { mItems.push_back(item); }
    void clear() { mItems.clear(); }
    /// Removes the item at index; later ones move up.
    void remove(unsigned index) { mItems.erase(mItems.begin() + std::ptrdiff_t(index)); }

    T& operator[](unsigned index) { return mItems[index]; }
    const T& operator[](unsigned index) const { return mItems[index]; }

    auto begin() { return mItems.begin(); }
    auto end() { return mItems.end(); }
    auto begin() const { return mItems.begin(); }
    auto end() const { return mItems.end(); }

private:
    std::vector<T> mItems;
};

using MStringArray = MArray<MString>;
using MIntArray = MArray<int>;
using MFloatArray = MArray<float>;
using MDoubleArray = MArray<double>;
