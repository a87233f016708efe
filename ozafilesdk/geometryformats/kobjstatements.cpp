/*
 * Cuts the lines of a file into a keyword and its text, passing over empty ones, so that callers
 * see one whole statement at a time.
 */
#include "ozafilesdk/geometryformats/kobjstatements.h"

namespace ozaplugins_200602 {

bool KObjStatements::ReadLine() {
    while (const char* line = mLines.Next()) {
        mText = Trim({line, static_cast<std::size_t>(mLines.GetLength())});
        if (mText.ends_with('\\'))
            mText = JoinLines(mText);
        mKeyword = TakeWord(mText);
        if (!mKeyword.empty())
            return true;
    }
    return false;
}

std::string_view KObjStatements::JoinLines(std::string_view first) {
    mJoined.assign(first.begin(), first.end());
    // Each round turns a '\' into a blank, so the loop ends even when no line is left to add.
    while (!mJoined.empty() && mJoined.back() == '\\') {
        mJoined.back() = ' ';
        if (const char* line = mLines.Next())
            mJoined.insert(mJoined.end(), line, line + mLines.GetLength());
        while (!mJoined.empty() && IsBlank(mJoined.back()))
            mJoined.pop_back();
    }
    mJoined.push_back('\0');
    return Trim({mJoined.data(), mJoined.size() - 1});
}

} // namespace ozaplugins_200602
