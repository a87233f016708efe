/*
 * Puts the state of the toolkit into words: the first error, the error stack, chunk heads, keys,
 * and the nodes in the global nodeList. The tree reports first sort that list into a Hierarchy by
 * parent number and then walk down from a root, using up the children as they go. They do this
 * inside kWithoutMemory, and a false result becomes ERR_NO_MEM.
 */
#include "ozafilesdk/3dsftk/3dsreport.h"

#include "kbaselib/kfile.h"
#include "kbaselib/knumbertext.h"

#include <cinttypes>
#include <iterator>
#include <map>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kIndentation[] = "|  |  |  |  |  |  |  |  |  |  |  |  |  |  ";
constexpr int kLevelWidth = 3;
// The text has 42 characters, so this is 14. Its length has to stay a multiple of kLevelWidth.
constexpr int kLevelCount = (sizeof(kIndentation) - 1) / kLevelWidth;

using Entry = const nodeentry3ds*;

/// The nodes that are still to be printed, by the numbers of their parents. Each is printed once, also when a
/// damaged file has several nodes of one number, or nodes below themselves.
class Hierarchy {
public:
    // A multimap keeps entries of one key in the order of insertion, so the children of a node are
    // printed in the order of nodeList.
    Hierarchy() {
        for (Entry entry = nodeList; entry; entry = entry->next)
            mChildren.emplace(entry->parentid, entry);
    }

    // Walks with a stack of its own instead of calling itself, so a deep tree does not use up the
    // call stack.
    void Print(FILE* stream, Entry entry, int depth) {
        Vector<std::pair<Entry, int>> pending = {{entry, depth}};
        while (!pending.empty()) {
            const auto [next, level] = pending.back();
            pending.pop_back();
            std::fprintf(stream, "%s%s\n", std::string(level, '-').c_str(), next->name);

            // The first child comes next.
            const auto [first, last] = mChildren.equal_range(next->id);
            // Pushed from last to first, as the stack gives back the latest: children 5, 6, 7 go
            // on as 7, 6, 5, and 5 is printed next, followed by what is below it.
            for (auto child = last; child != first;)
                pending.emplace_back((--child)->second, level + 1);
            // Once taken, the children are gone from the map. That ends a loop of parents, and a
            // second node of the same number finds none. It has to follow the loop above, whose
            // iterators it invalidates.
            mChildren.erase(first, last);
        }
    }

private:
    template <typename Item> using Vector = std::vector<Item, KSdkAllocator<Item>>;

    std::multimap<int, Entry, std::less<>, KSdkAllocator<std::pair<const int, Entry>>> mChildren;
};

} // namespace

KString FirstErrorToString3ds() {
    if (!ftkerr3ds)
        return "";
    KString text = ErrStack[0].text;
    if (const errplace3ds* place = ReturnErrorPlace3ds()) {
        text += " (";
        text += ChunkTagToString3ds(place->tag);
        text += " at byte ";
        text += KNumberText::Integer(place->position).ToChars();
        text += ")";
    }
    return text;
}

void DumpErrList3ds(FILE* stream) {
    for (int i = kErrorCount3ds - 2; i >= 0; --i)
        if (ErrStack[i].id != NO_FTK_ERRORS)
            std::fprintf(stream, "%s\n", ErrStack[i].text);
}

const char* indent(std::int16_t level) {
    // Returns the tail of the constant text that has the wanted length: level 2 skips 36
    // characters and leaves 6. Levels below 0 give an empty text, those above 14 the whole one.
    // Nothing is to be released, and several results can be used in one call.
    return kIndentation + kLevelWidth * (kLevelCount - std::clamp<int>(level, 0, kLevelCount));
}

void ChunkHeaderReport3ds(FILE* stream, const chunk3ds* chunk, std::int16_t level) {
    std::fprintf(stream, "\n%sChunk %s (%0" PRIx32 "H) \n%sLength is %" PRIu32 " (%0" PRIx32 "H) \n",
                 indent(level), ChunkTagToString3ds(chunk->tag), chunk->tag, indent(level), chunk->size,
                 chunk->size);
}

void PrintKeyHeader3ds(FILE* stream, const keyheader3ds* key, std::int16_t level) {
    constexpr const char* kNames[] = {"Tens", "Cont", "Bias", "Ease to", "Ease from"};
    // In the order of the key flags, as are the names: flags of 0x9 print "Tens" and "Ease to".
    const float values[] = {key->tension, key->continuity, key->bias, key->easeto, key->easefrom};
    std::fprintf(stream, "%sFrame %" PRIu32, indent(level), key->time);
    for (std::size_t i = 0; i < std::size(values); ++i)
        if (key->flags & 1 << i)
            std::fprintf(stream, ", %s %s", kNames[i], KNumberText::Fixed(values[i], 2).ToChars());
    std::fputc('\n', stream);
}

void PrintNodeList(FILE* stream) {
    for (const nodeentry3ds* entry = nodeList; entry; entry = entry->next)
        std::fprintf(stream, "ID:%d\tName:%s\tParent:%d\n", entry->id,
                     JoinNodeName3ds(entry->name, entry->instance).ToChars(), entry->parentid);
}

void PrintHierarchy(FILE* stream) {
    const bool isPrinted = kWithoutMemory(false, [stream] {
        // One hierarchy serves all the roots, so children printed below one root don't come again
        // below another. Nodes that can't be reached from a parent of -1 are not printed.
        Hierarchy hierarchy;
        for (Entry entry = nodeList; entry; entry = entry->next)
            if (entry->parentid == -1)
                hierarchy.Print(stream, entry, 0);
        return true;
    });
    if (!isPrinted)
        PushErrList3ds(ERR_NO_MEM);
}

void printNode(FILE* stream, const nodeentry3ds* entry, int depth) {
    const bool isPrinted = kWithoutMemory(false, [=] {
        // Each call sorts the whole list anew, so earlier calls have no effect on what is printed.
        Hierarchy().Print(stream, entry, depth);
        return true;
    });
    if (!isPrinted)
        PushErrList3ds(ERR_NO_MEM);
}
