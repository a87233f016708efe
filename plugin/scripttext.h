#pragma once

#include "host/api/mtypes.h"

// How texts get into statements of the host's script language. Every text that is not written in the source
// itself goes through one of these, so that none can end its quotes early.

/// The text as one quoted word, which reads back as it is.
MString QuoteText(const MString& text);

/// The same for what a dialog shows: a backslash and an n in the text become a line break.
MString QuoteDialogText(const MString& text);

/// " -v true" or " -v false".
MString ValueFlag(bool value);
