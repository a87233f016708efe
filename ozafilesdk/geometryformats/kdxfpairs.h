#pragma once

#include "ozafilesdk/geometryformats/ktextwords.h"
#include "ozafilesdk/io/kozalinereader.h"

namespace ozaplugins_200602 {

/// Reads DXF files, where two lines make a pair: a code, and the value that it tells the meaning of. Code 0
/// begins something new.
class KDxfPairs {
public:
    bool Open(const char* path) { return mLines.Open(path); }
    void Close() { mLines.Close(); }
    bool IsOpen() const { return mLines.IsOpen(); }

    /// Reads the next pair. False when the file ends before the end of its value's line.
    bool GetLine();
    /// The next pair is this one again, which is gone until then.
    void GiveBack() { mLines.GoTo(mPlace); }
    /// Reads all pairs up to the next one with code 0, which comes again. False when there is none.
    template <typename Operation> bool ReadItem(Operation operation) {
        while (GetLine()) {
            if (mCode == 0) {
                GiveBack();
                return true;
            }
            operation(mCode);
        }
        return false;
    }

    int GetCode() const { return mCode; }
    /// Without the white space at its ends; valid until the next pair.
    std::string_view GetValue() const { return mValue; }
    KString GetWord() const;
    /// Whether the pair is that one.
    bool Is(int code, std::string_view value) const { return mCode == code && mValue == value; }

    // What is no number leaves the variable as it is.

    void ReadValue(int& number) const;
    void ReadValue(double& number) const;

    /// Of the next pair. The first one is at a place of its own, {}.
    KOzaLineReader::Place GetPlace() const { return mLines.GetPlace(); }
    void GoTo(const KOzaLineReader::Place& place) { mLines.GoTo(place); }
    int GetLineNumber() const { return mLines.GetNumber(); }

private:
    KOzaLineReader mLines;
    KOzaLineReader::Place mPlace;
    int mCode = -1;
    std::string_view mValue;
};

} // namespace ozaplugins_200602
