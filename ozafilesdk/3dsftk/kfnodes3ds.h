#pragma once

#include "kbaselib/kstring.h"
#include "ozafilesdk/3dsftk/dbase3ds.h"

/// Keyframer nodes and their hierarchy.
///
/// A file tells a node's parent by number, the toolkit by name: a PARENT_NAME below the node's header, which
/// is never written. Reading and writing a database convert the one into the other.

/// The kinds of nodes that take part in the hierarchy; 0 ends them. Ambient light does not.
extern const std::uint32_t nodeTags[];
bool IsNode3ds(std::uint32_t tag);

/// What a node is called: by its name, and an object node with an instance name as "name.instance". This is
/// also how its children name it.
ozaplugins_200602_KBaselib::KString GetNodeName3ds(chunk3ds* node);
ozaplugins_200602_KBaselib::KString JoinNodeName3ds(const char* name, const char* instance);

void AssignParentNames(database3ds* db);

/// More than 32,768 nodes can't be numbered, which is an error.
void ComputeNodeIds(database3ds* db);

/// The nodes of a database in the order of the file, with their numbers and those of their parents (-1:
/// none). Nodes are numbered by their places when one has no number.
struct nodeentry3ds {
    std::int16_t id;
    std::uint32_t tag;
    char* name;
    char* instance; ///< null without one
    std::int16_t parentid;
    nodeentry3ds* next;
    chunk3ds* node; ///< where the database has it
};

/// One list for the process: ParseDb makes it, and whoever called that releases it. Reading or writing a
/// database replaces it.
extern nodeentry3ds* nodeList;
void ParseDb(database3ds* db);
void InitNodeList();
void ReleaseNodeList();

/// Add chunks where the format expects them. A track needs keys and values; only that of the roll is also
/// added without any.
chunk3ds* kfPutGenericNode(std::uint32_t tag, chunk3ds* parent);
void kfPutNodeId(chunk3ds* node);
void kfPutNodeHeader(const char* name, std::uint16_t flags1, std::uint16_t flags2, const char* parentname,
                     chunk3ds* node);
void kfAddParentName(chunk3ds* chunk, const char* name);
void kfPutPosTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                   const point3ds* positions, chunk3ds* node);
void kfPutColorTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                     const fcolor3ds* colors, chunk3ds* node);
void kfPutRollTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys, const float* rolls,
                    chunk3ds* node);

/// The target of a camera, or else of a spot light.
chunk3ds* kfPutTargetTrack(const char* parentname, std::uint32_t keycount, std::uint16_t flags,
                           const keyheader3ds* keys, const point3ds* positions, const char* name,
                           std::uint16_t nodeflags1, std::uint16_t nodeflags2, int camera, chunk3ds* kfdata);

/// Any track; its values have so many bytes each.
chunk3ds* kfPutTrack(std::uint32_t tag, std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                     const void* values, std::size_t valuesize, chunk3ds* node);

/// The first node of that tag whose header has that name, whatever its instance is called.
void kfFindNamedAndTaggedChunk(database3ds* db, const char* name, std::uint32_t tag, chunk3ds** out);
std::uint32_t kfGetGenericNodeCount(database3ds* db, std::uint32_t tag);
void kfGetGenericNodeNameList(database3ds* db, std::uint32_t tag, namelist3ds** list);

/// The KFDATA right below top, which is added when missing.
void kfGetKfSeg(chunk3ds* top, chunk3ds** out);

/// Room for the longest name of a parent, with an instance.
constexpr std::size_t ParentNameSize3ds = 22;
void kfGetParentName(chunk3ds* chunk, char* buffer);

/// Empties a node that is to be replaced, and answers its extended data as the caller's. Without such a node,
/// out stays as it is.
void kfExtractXdata(database3ds* db, const char* name, std::uint32_t tag, chunk3ds** out);

/// Checks its arguments and adds nothing.
void kfAddGenericNodeXData(database3ds* db, const char* name, const void* arg, std::uint32_t tag,
                           chunk3ds* xdata);
