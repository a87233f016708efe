#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

#include <libxml/tree.h>

/// Looking around in a COLLADA document: child elements, attributes and texts. What is found belongs to the
/// document. A null element has no children, attributes or text, so look-ups can follow each other.
namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KArrayTemplate;
using ozaplugins_200602_KBaselib::KString;

/// The next element from this node on, itself included; null when only texts and comments are left.
///
///     for (xmlNode* child = DAE_GetElement(node->children); child; child = DAE_GetElement(child->next))
xmlNode* DAE_GetElement(xmlNode* node);

/// The same for a walk over everything below an element: the children of the current one come next. Null at
/// the end.
xmlNode* DAE_GetNextBelow(xmlNode* root, xmlNode* current);

/// Takes an element out of its document, and frees it with all that it holds.
void DAE_Remove(xmlNode* element);

inline bool DAE_IsType(const xmlNode* element, const char* type) {
    return xmlStrEqual(element->name, reinterpret_cast<const xmlChar*>(type));
}

template <std::size_t Count> bool DAE_IsOneOf(const xmlNode* element, const char* const (&types)[Count]) {
    return std::any_of(types, types + Count, [&](const char* type) { return DAE_IsType(element, type); });
}
inline KString DAE_GetType(const xmlNode* element) {
    return KString(reinterpret_cast<const char*>(element->name));
}

/// An attribute. A missing one is an empty text whose IsOK() is false.
KString DAE_GetProperty(xmlNode* node, const char* name);

/// The id to which a text refers: "#Arm" is "Arm". Some programs leave the '#' out.
KString DAE_ToId(const KString& reference);
/// The same for an attribute.
KString DAE_GetReference(xmlNode* node, const char* name);

/// The number in the attribute, or 0.
int DAE_GetNumber(xmlNode* node, const char* name);
int DAE_GetIdx(xmlNode* node);
int DAE_GetOffset(xmlNode* node);

/// The attribute "url", and what stands behind its first '#'.
struct DAE_Url {
    KString url;
    KString id;
};
DAE_Url DAE_GetUrl(xmlNode* node);

/// All text of an element and of what it holds.
KString DAE_GetContent(xmlNode* node);

/// The same text without a copy, wherever it stands in one piece. The element must stay unchanged meanwhile.
class DAE_Content {
public:
    explicit DAE_Content(xmlNode* node);
    ~DAE_Content() { xmlFree(mCopy); }
    DAE_Content(const DAE_Content&) = delete;
    DAE_Content& operator=(const DAE_Content&) = delete;

    operator const char*() const { return mText; }

private:
    xmlChar* mCopy = nullptr;
    const char* mText = "";
};

// The first child that fits, in the order of the document; null when there is none. Each search begins at the
// first child: many children want a KNameMap.

/// An empty id is nobody's.
xmlNode* findChildById(xmlNode* node, KString id);
/// A child without a name has the empty one.
xmlNode* findChildByName(xmlNode* node, KString name);
xmlNode* findChildByType(xmlNode* node, KString type);
xmlNode* findChildByType(xmlNode* node, const KArrayTemplate<KString*>& types);
xmlNode* getTechniqueNode(xmlNode* node, KString profile);
xmlNode* getTechniqueNode(xmlNode* node);
xmlNode* getTechniqueCommonNode(xmlNode* node);

/// Appends all children of the type.
void findChildrenByType(xmlNode* node, KString type, KArrayTemplate<xmlNode*>& children);

// The parts of a "source". A type of values is "float", "name", "int" or "bool"; others have no array
// element.

xmlNode* getSourceAccessor(xmlNode* source);
xmlNode* getSourceArray(xmlNode* source, const char* type);
/// The name of the element that holds values of the type.
KString arrayOfType(KString type);

} // namespace ozaplugins_200602
