#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometryformats/ktextwords.h"
#include "ozafilesdk/io/kozalinereader.h"

namespace ozaplugins_200602 {

/// Reads OBJ and MTL files, where each line is a statement: a keyword and what it is about. A '\' at the end
/// of a line makes the next one a part of it.
class KObjStatements {
public:
    bool Open(const char* path) { return mLines.Open(path); }
    void Close() { mLines.Close(); }
    bool IsOpen() const { return mLines.IsOpen(); }
    /// Begins with the first line again.
    void Rewind() { mLines.GoTo({}); }

    /// False at the end of the file, and when it can't be read on.
    bool ReadLine();
    bool HasFailed() const { return mLines.HasFailed(); }

    // The statement last read, valid until the next one. Neither has white space at its ends, and numbers can
    // be read right from the text: a NUL follows it.

    std::string_view GetKeyword() const { return mKeyword; }
    std::string_view GetText() const { return mText; }
    /// Of its last line.
    int GetLineNumber() const { return mLines.GetNumber(); }

private:
    std::string_view JoinLines(std::string_view first);

    KOzaLineReader mLines;
    KSdkVector<char> mJoined;
    std::string_view mKeyword;
    std::string_view mText;
};

} // namespace ozaplugins_200602
