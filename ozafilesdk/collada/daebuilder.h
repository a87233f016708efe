#pragma once

#include "kbaselib/kmatrix.h"
#include "kbaselib/kstringlist.h"
#include "kbaselib/ktime.h"
#include "ozafilesdk/collada/daeelement.h"
#include "ozafilesdk/nodes/kozacolor.h"

#include <string>

/// Adding elements to a COLLADA document.
///
/// Attributes stand in the document in the order in which they are added. Real numbers have six decimals.
/// Whatever the document can't hold as it is gets a form that it can: markup is escaped, text that is no
/// UTF-8 counts as Latin-1, and control characters are left out.
namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KStringList;

/// A long text in the making. Appending to it costs what is appended.
using DAE_Text = std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>>;

/// The text as a document can hold it.
DAE_Text DAE_ToStorable(const char* text);

// Without memory, these throw std::bad_alloc, as standard containers do.

/// A new last child, with a text unless that is null.
xmlNode* DAE_AddElement(xmlNode* parent, const char* name, const char* content = nullptr);
void DAE_AddProperty(xmlNode* node, const char* name, const char* value);
void DAE_AddProperty(xmlNode* node, const char* name, int value);

/// An array element for values of the type, see arrayOfType; an "array" that names its type for any other.
xmlNode* createChildArray(xmlNode* parent, const char* type, const char* content, const char* id, int count);

// The array elements of each kind of values.

void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<double>& values);
void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& values);
void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& values);
void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& values);
void DAE_ExportArray(xmlNode* parent, const char* id, KStringList& names);

/// Offset and set are left out when they are -1, the source when it is null.
void DAE_AddInput14(xmlNode* parent, const char* semantic, const char* source, int offset, int set);

// An element that holds a colour, respectively a number, and is its own "sid".
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaColor& color);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, double value);

// Whole sources: a "source" with the id, its array and an accessor. The answer is the "source".

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& points);
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& coordinates);
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& colors);
void DAE_ExportSourceArray14(xmlNode* source, const char* id, KArrayTemplate<KOzaColor>& colors);
/// The elements in the order in which they are stored, unlike matrixToString.
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaMatrix>& matrices);
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaXMatrix>& matrices);
/// With several names, each record of the array has a value for each. What is not common is for this system.
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KStringList& names,
                            KArrayTemplate<double>& values, bool common);
xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KStringList& names, const char* type,
                            bool common);
/// Times in seconds, with as many decimals as give them back.
xmlNode* DAE_ExportTimes14(xmlNode* parent, const char* id, const KArrayTemplate<KTime>& times);

// The same for documents before version 1.4, whose accessors stand in a "technique" and whose parameters have
// a flow.

enum DAE_Flow : int { eFlowIn = 0, eFlowOut = 1, eFlowInOut = 2 };

void DAE_AddFlow(xmlNode* node, DAE_Flow flow);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaColor& color, DAE_Flow flow);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaVector4& vector, DAE_Flow flow);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaVector4& vector);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, double value, DAE_Flow flow);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, bool value, DAE_Flow flow);
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, bool value);
/// Type and value may be null.
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const char* type, const char* value,
                          DAE_Flow flow);
/// The text stands in the element itself and, unless that is null, in a child.
xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const char* child, const char* value);

xmlNode* DAE_AddTechnique(xmlNode* parent, const char* profile);
void DAE_AddInput(xmlNode* parent, const char* semantic, const char* source, int idx);

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& points);
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& coordinates);
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& colors);
void DAE_ExportSourceArray(xmlNode* source, const char* id, KArrayTemplate<KOzaColor>& colors);
/// Without accessor.
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaXMatrix>& matrices);
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KStringList& names, KArrayTemplate<double>& values,
                          bool common);
/// The stride is at least 1.
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, const char* param, KArrayTemplate<double>& values,
                          int stride, const char* type, bool common);
xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KStringList& names, const char* param,
                          const char* type, bool common);

// Accessors alone, in both forms.

xmlNode* DAE_ExportAccessor(xmlNode* parent, const char* id, const char* source, int count, int stride,
                            const char* param, const char* type);
xmlNode* DAE_ExportAccessor14(xmlNode* parent, const char* id, const char* source, int count, int stride,
                              const char* param, const char* type);
void DAE_AddXYZAccessor(xmlNode* parent, const char* profile, const char*, const char* source, int count);
void DAE_AddXYZAccessor14(xmlNode* parent, const char* profile, const char*, const char* source, int count);
void DAE_AddSTAccessor(xmlNode* parent, const char* profile, const char*, const char* source, int count);
void DAE_AddSTAccessor14(xmlNode* parent, const char* profile, const char*, const char* source, int count);

} // namespace ozaplugins_200602
