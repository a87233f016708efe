#pragma once

#include "kbaselib/kstring.h"
#include "ozafilesdk/3dsftk/kfnodes3ds.h"

/// What the toolkit can tell people: errors, chunks and nodes, by name.

/// The first error with the chunk that it concerns and that chunk's byte in the file, if any. Empty without
/// an error.
ozaplugins_200602_KBaselib::KString FirstErrorToString3ds();

/// The texts of the errors, a line each, the latest first.
void DumpErrList3ds(FILE* stream);

/// White space with bars, for up to 14 levels.
const char* indent(std::int16_t level);

void ChunkHeaderReport3ds(FILE* stream, const chunk3ds* chunk, std::int16_t level);
void PrintKeyHeader3ds(FILE* stream, const keyheader3ds* key, std::int16_t level);

/// These report the nodes that ParseDb (kfnodes3ds.h) has listed: one a line, or each below its parent.
void PrintNodeList(FILE* stream);
void PrintHierarchy(FILE* stream);
void printNode(FILE* stream, const nodeentry3ds* entry, int depth);
