/*
 * Puts a warning's lines into the log and then, shortened, into a dialog. The log is written
 * before the dialog is decided on, so it holds the lines even when the dialog is held back. Dialog
 * texts carry a backslash and an n for each line break, and their lists are cut after a fixed
 * number of rows, with a note that points to the log.
 */
#include "plugin/ozatavowarnings.h"

#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>
#include <string>

using namespace ozaplugins_200602;

/// What dialogs take for a line break.
static constexpr char kLineBreak[] = "\\n";

/// Dialogs with longer lists would leave the screen, with their button below. The log has all.
static constexpr std::size_t kMostRows = 20;
static constexpr char kRestInLog[] = "The rest stands in ozatavolog.txt.";

static KString JoinLines(OzaTavoWarnings::Lines lines) {
    KString text;
    for (std::size_t i = 0; i < std::min(lines.size(), kMostRows); ++i)
        text += lines[i] + kLineBreak;
    // With 25 lines, 20 are shown and the note follows as row 21; exactly 20 lines get no note.
    if (lines.size() > kMostRows)
        text += KString(kRestInLog) + kLineBreak;
    return text;
}

/// Rows of three names. The last row is empty, or tells where the rest is.
static KString MakeNameRows(const KSdkVector<KString>& names) {
    constexpr std::size_t kNamesInRow = 3;
    constexpr char kIndent[] = "        ";
    // Cuts at 20 rows of three, thus 60 names. Seven names give rows of 3, 3 and 1.
    const std::size_t count = std::min(names.size(), kMostRows * kNamesInRow);
    std::string rows;
    for (std::size_t i = 0; i < count; i += kNamesInRow) {
        rows += kIndent;
        for (std::size_t j = i; j < std::min(i + kNamesInRow, count); ++j) {
            rows += names[j].ToChars();
            // The comma follows each name but the last one shown, so a full row ends in one when
            // another row comes.
            rows += j + 1 < count ? ", " : "";
        }
        rows += kLineBreak;
    }
    return (rows + kIndent + (count < names.size() ? kRestInLog : "") + kLineBreak).c_str();
}

void OzaTavoWarnings::Log(Lines lines) {
    KString start = mLogStart;
    for (const KString& line : lines) {
        mLog += start + line;
        // The opening text stands before the first line alone.
        start.Empty();
    }
    mLog += "";
}

void OzaTavoWarnings::Warn(const char* title, Lines lines, KTavoWarnOnce* once) {
    Log(lines);
    if (once && once->mWasShown)
        return;
    KString message = JoinLines(lines) + kLineBreak;
    if (once) {
        // Counts as shown even when ShowDialog finds the option off.
        once->mWasShown = true;
        message += once->mNote;
    }
    ShowDialog(title, message);
}

void OzaTavoWarnings::WarnOfNames(const char* title, Lines lines, const KSdkVector<KString>& names,
                                  Lines moreLines) {
    for (const KString& line : lines)
        mLog += line;
    for (const KString& name : names)
        mLog += name;
    for (const KString& line : moreLines)
        mLog += line;
    mLog += "";
    ShowDialog(title,
               JoinLines(lines) + kLineBreak + MakeNameRows(names) + kLineBreak + JoinLines(moreLines));
}

KSdkVector<KString> OzaTavoWarnings::SplitLines(const KString& text) {
    KSdkVector<KString> lines;
    // Blank lines and trailing padding are dropped: "a", a blank line and "b" give two lines. A
    // last line without a break ends at the text's length.
    for (int start = 0; start < text.GetLen();) {
        const int found = text.Find('\n', start);
        const int end = found < 0 ? text.GetLen() : found;
        const KString line = text.Mid(start, end - start).UnPad(KString::ePadTrailing);
        if (!line.IsEmpty())
            lines.push_back(line);
        start = end + 1;
    }
    return lines;
}

void OzaTavoWarnings::WarnOfMessage(const char* title, const KString& message) {
    const KSdkVector<KString> lines = SplitLines(message);
    if (!lines.empty())
        Warn(title, lines);
}

void OzaTavoWarnings::ShowDialog(const char* title, const KString& message) const {
    if (!OzaTavoUserParams::UserParamsRef()->GetBoolParam(mShowUIOption))
        return;
    OzaTavoConfirmDialog dialog;
    dialog.Title(title);
    dialog.Message(message);
    dialog.Button(0, "Ok");
    dialog.Pop();
}
