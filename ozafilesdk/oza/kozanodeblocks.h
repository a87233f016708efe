#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaGenericNode;
class KOzaMarker;
class KOzaNode;
class KOzaNull;
class KOzaOpticalReference;
class KOzaSkeleton;
class KOzaUserProperty;

// "Model" blocks: nodes with their properties and the content of their attributes. "GenericNode" blocks.

// Writing.

/// The blocks of everything below the node, parents before children.
void WriteNode(KOzaWriteContext& context, KOzaNode& root);
/// One whole block.
void WriteKOzaNode(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaGenericNodes(KOzaWriteContext& context);

// Pieces of a block, of which other blocks hold some as well.

void WriteNodeType(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeShading(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeAnimationSettings(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeCullingType(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeAttribute(KOzaWriteContext& context, KOzaNode& node);
// These are written before version 6 only.
void WriteKOzaNodeLimits(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeTarget(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeAnimatedProperties(KOzaWriteContext& context, KOzaNode& node);
void WriteKOzaNodeDefaultAttributes(KOzaWriteContext& context, KOzaNode& node);

// Before version 6, readers put the type behind the name of a user property: "Size" of the file comes back as
// "Size (Real)". Its channels must bear that name.

/// The name that the property has after reading.
KString GetUserPropertyNameAfterReading(const KOzaUserProperty& property);
/// What the file says, so that this name comes of it.
KString GetUserPropertyNameBeforeVersion6(const KOzaUserProperty& property);

// Reading.

/// The top-level blocks of a file before version 6.
void ReadNode(KOzaReadContext& context);
/// The content of the block that is open. Type is its kind text; empty before version 6, where the block's
/// "Type" alone counts.
void ReadKOzaNode(KOzaReadContext& context, KOzaNode& node, const char* type);
void ReadKOzaNodeShading(KOzaReadContext& context, KOzaNode& node);
void ReadKOzaNodeCullingType(KOzaReadContext& context, KOzaNode& node);
void ReadKOzaNodeAnimationSettings(KOzaReadContext& context, KOzaNode& node);
void ReadKOzaNodeLimits(KOzaReadContext& context, KOzaNode& node);
void ReadKOzaNodeDefaultAttributes(KOzaReadContext& context, KOzaNode& node);
void ReadKOzaGenericNode(KOzaReadContext& context, KOzaGenericNode& node);

/// Hangs the nodes below each other and connects what they mention, when all are there. For files before
/// version 6, the hierarchy too.
void ReadHierarchy(KOzaReadContext& context);

} // namespace ozaplugins_200602
