/*
 * Takes the place of libxml2's structured error handler while it lives, and notes errors that mean
 * lack of memory.
 */
#include "ozafilesdk/collada/daememorywatch.h"

#include <libxml/globals.h>

namespace ozaplugins_200602 {

DAE_MemoryWatch::DAE_MemoryWatch() : mOldHandler(xmlStructuredError), mOldContext(xmlStructuredErrorContext) {
    xmlSetStructuredErrorFunc(this, HearError);
}

// Nested watches must end in reverse order, or a handler whose watch is gone gets restored.
DAE_MemoryWatch::~DAE_MemoryWatch() { xmlSetStructuredErrorFunc(mOldContext, mOldHandler); }

void DAE_MemoryWatch::HearError(void* watch, xmlErrorPtr error) {
    static_cast<DAE_MemoryWatch*>(watch)->mHasFailed |= error->code == XML_ERR_NO_MEMORY;
}

} // namespace ozaplugins_200602
