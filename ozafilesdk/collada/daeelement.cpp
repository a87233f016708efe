/*
 * Searches a libxml2 tree by stepping over sibling elements, and reads attributes and texts into
 * strings. The look-ups by id, name, type and profile are predicates handed to one template,
 * FindChild, which passes over texts and comments and answers a null node with null. That lets
 * getSourceAccessor feed the result of one search straight into the next. Numbers and references
 * are derived from DAE_GetProperty, texts from DAE_Content, which copies only where the text is
 * not in one piece. DAE_Remove frees a whole subtree, so pointers found in it earlier are invalid
 * afterwards.
 */
#include "ozafilesdk/collada/daeelement.h"

#include "ozafilesdk/collada/daetext.h"

namespace ozaplugins_200602 {

namespace {

const xmlChar* ToXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
const char* ToChars(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

template <typename Predicate> xmlNode* FindChild(xmlNode* node, Predicate fits) {
    if (!node)
        return nullptr;
    xmlNode* child = DAE_GetElement(node->children);
    while (child && !fits(child))
        child = DAE_GetElement(child->next);
    return child;
}

} // namespace

xmlNode* DAE_GetElement(xmlNode* node) {
    while (node && node->type != XML_ELEMENT_NODE)
        node = node->next;
    return node;
}

// Goes down first, then climbs until an ancestor has a further sibling: if root holds a and c, and
// a holds b, the walk gives a, b, c, null. The climb ends at root, which keeps root's own siblings
// out, so current must be root or lie below it.
xmlNode* DAE_GetNextBelow(xmlNode* root, xmlNode* current) {
    if (xmlNode* child = DAE_GetElement(current->children))
        return child;
    for (; current != root; current = current->parent)
        if (xmlNode* next = DAE_GetElement(current->next))
            return next;
    return nullptr;
}

// xmlFreeNode does not take the node out of its parent's list, so unlinking has to come first.
void DAE_Remove(xmlNode* element) {
    xmlUnlinkNode(element);
    xmlFreeNode(element);
}

KString DAE_GetProperty(xmlNode* node, const char* name) {
    if (!node || !name)
        return {};
    xmlChar* value = xmlGetProp(node, ToXml(name));
    // A null text makes the string invalid, which tells a missing attribute from an empty one.
    KString property(ToChars(value));
    xmlFree(value);
    return property;
}

KString DAE_ToId(const KString& reference) { return reference[0] == '#' ? reference.Mid(1) : reference; }

KString DAE_GetReference(xmlNode* node, const char* name) { return DAE_ToId(DAE_GetProperty(node, name)); }

int DAE_GetNumber(xmlNode* node, const char* name) {
    const KString text = DAE_GetProperty(node, name);
    const char* cursor = text;
    return strtoint(&cursor);
}

int DAE_GetIdx(xmlNode* node) { return DAE_GetNumber(node, "idx"); }

int DAE_GetOffset(xmlNode* node) { return DAE_GetNumber(node, "offset"); }

DAE_Url DAE_GetUrl(xmlNode* node) {
    DAE_Url result;
    if (const KString url = DAE_GetProperty(node, "url"); !url.IsEmpty()) {
        result.url = url;
        // "file.dae#Arm" gives the id "Arm". Without a '#' the id stays empty, whereas
        // DAE_GetReference would take the whole text as the id.
        if (const int hash = url.Find('#'); hash >= 0)
            result.id = url.Mid(hash + 1);
    }
    return result;
}

KString DAE_GetContent(xmlNode* node) { return KString(static_cast<const char*>(DAE_Content(node))); }

DAE_Content::DAE_Content(xmlNode* node) {
    const xmlNode* only = node ? node->children : nullptr;
    if (!only)
        return;
    // A single text or CDATA node already holds the whole text, so its buffer is used directly.
    // Several pieces or nested elements need the joined copy below, which the destructor frees.
    if (!only->next && (only->type == XML_TEXT_NODE || only->type == XML_CDATA_SECTION_NODE)) {
        if (only->content)
            mText = ToChars(only->content);
        return;
    }
    mCopy = xmlNodeGetContent(node);
    if (mCopy)
        mText = ToChars(mCopy);
}

xmlNode* findChildById(xmlNode* node, KString id) {
    // A missing attribute reads as an empty text, so an empty id would otherwise match the first
    // child that has none.
    if (id.IsEmpty())
        return nullptr;
    return FindChild(node, [&](xmlNode* child) { return DAE_GetProperty(child, "id") == id; });
}

xmlNode* findChildByName(xmlNode* node, KString name) {
    return FindChild(node, [&](xmlNode* child) { return DAE_GetProperty(child, "name") == name; });
}

xmlNode* findChildByType(xmlNode* node, KString type) {
    return FindChild(node, [&](xmlNode* child) { return DAE_IsType(child, type); });
}

xmlNode* findChildByType(xmlNode* node, const KArrayTemplate<KString*>& types) {
    return FindChild(node, [&](xmlNode* child) {
        return std::ranges::any_of(types, [&](const KString* type) { return DAE_IsType(child, *type); });
    });
}

xmlNode* getTechniqueNode(xmlNode* node, KString profile) {
    return FindChild(node, [&](xmlNode* child) {
        return DAE_IsType(child, "technique") && DAE_GetProperty(child, "profile") == profile;
    });
}

xmlNode* getTechniqueNode(xmlNode* node) { return findChildByType(node, "technique"); }

xmlNode* getTechniqueCommonNode(xmlNode* node) { return findChildByType(node, "technique_common"); }

void findChildrenByType(xmlNode* node, KString type, KArrayTemplate<xmlNode*>& children) {
    // Starts at the first match and tests its later siblings in turn; what the array held before
    // stays in front.
    for (xmlNode* child = findChildByType(node, type); child; child = DAE_GetElement(child->next))
        if (DAE_IsType(child, type))
            children.Add(child);
}

xmlNode* getSourceAccessor(xmlNode* source) {
    return findChildByType(getTechniqueCommonNode(source), "accessor");
}

xmlNode* getSourceArray(xmlNode* source, const char* type) {
    // For an unknown type this name is empty, which leaves just a plain "array" to match.
    const KString array = arrayOfType(type);
    return FindChild(source, [&](xmlNode* child) {
        // Older documents hold the values of every type in an "array"; ids are names, too.
        return DAE_IsType(child, "array") || DAE_IsType(child, array) ||
               (array == "Name_array" && DAE_IsType(child, "IDREF_array"));
    });
}

KString arrayOfType(KString type) {
    static constexpr const char* kArrays[][2] = {
        {"float", "float_array"}, {"name", "Name_array"}, {"int", "int_array"}, {"bool", "bool_array"}};
    for (const auto& [name, array] : kArrays)
        if (type == name)
            return array;
    return {};
}

} // namespace ozaplugins_200602
