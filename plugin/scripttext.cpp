/*
 * Builds quoted script words, putting a backslash before quotes and backslashes in the text.
 */
#include "plugin/scripttext.h"

#include <string>

static MString Quote(const MString& text, bool keepsLineBreaks) {
    std::string quoted = "\"";
    for (const char* next = text.asChar(); *next; ++next) {
        // When line breaks are kept, a backslash before an n stays single, while one before a t is
        // doubled.
        const bool isLineBreak = keepsLineBreaks && next[0] == '\\' && next[1] == 'n';
        if (*next == '"' || (*next == '\\' && !isLineBreak))
            quoted += '\\';
        quoted += *next;
    }
    return quoted + '"';
}

MString QuoteText(const MString& text) { return Quote(text, false); }

MString QuoteDialogText(const MString& text) { return Quote(text, true); }

MString ValueFlag(bool value) { return value ? " -v true" : " -v false"; }
