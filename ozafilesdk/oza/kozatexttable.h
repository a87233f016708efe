#pragma once

#include <cstring>
#include <iterator>

namespace ozaplugins_200602 {

/// One value of an enumeration and the text that stands for it in files.
struct KOzaTextRow {
    const char* Text;
    int Value;
    /// The text is understood, but no longer written.
    bool OnlyRead = false;
};

/// An enumeration that files store as text, for both directions. Texts are compared exactly.
///
///     constexpr KOzaTextRow kCullingRows[] = {{"CullingOff", 0}, {"CullingOnCCW", 1}, {"CullingOnCW", 2}};
///     constexpr KOzaTextTable kCulling(kCullingRows);
///     file.FieldWriteC("Culling", kCulling.GetText(node.GetCullingType(), "CullingOff"));
class KOzaTextTable {
public:
    template <std::size_t count>
    explicit constexpr KOzaTextTable(const KOzaTextRow (&rows)[count]) : mRows(rows), mCount(count) {}

    /// The first text that is written for the value.
    constexpr const char* GetText(int value, const char* otherwise) const {
        for (std::size_t i = 0; i < mCount; ++i)
            if (mRows[i].Value == value && !mRows[i].OnlyRead)
                return mRows[i].Text;
        return otherwise;
    }

    int GetValue(const char* text, int otherwise = 0) const {
        for (std::size_t i = 0; i < mCount; ++i)
            if (std::strcmp(mRows[i].Text, text) == 0)
                return mRows[i].Value;
        return otherwise;
    }

private:
    const KOzaTextRow* mRows;
    std::size_t mCount;
};

} // namespace ozaplugins_200602
