/*
 * Reads a DXF file two lines at a time into a code and a trimmed view of its value, and turns that
 * value into a word or numbers when asked.
 */
#include "ozafilesdk/geometryformats/kdxfpairs.h"

#include "kbaselib/knumbertext.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KDxfPairs::GetLine() {
    // Kept before the code's line is read, so that GiveBack() returns to the whole pair.
    mPlace = mLines.GetPlace();
    const char* code = mLines.Next();
    if (!code)
        return false;
    if (int number; kReadInt(code, number) != code)
        mCode = number;
    const char* value = mLines.Next();
    if (!value || !mLines.HasLineEnd())
        return false;
    mValue = Trim({value, static_cast<std::size_t>(mLines.GetLength())});
    return true;
}

KString KDxfPairs::GetWord() const {
    std::string_view value = mValue;
    return ToKString(TakeWord(value));
}

void KDxfPairs::ReadValue(int& number) const {
    if (int read; kReadInt(mValue.data(), read) != mValue.data())
        number = read;
}

void KDxfPairs::ReadValue(double& number) const { ReadNumbers(mValue, &number, 1); }

} // namespace ozaplugins_200602
