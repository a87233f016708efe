/*
 * Writes numbers, names, times and parameters as libxml2 elements below a parent that the caller
 * gives. Nearly all of it ends in DAE_AddElement and DAE_AddProperty, which make text storable and
 * turn a lack of memory into an exception. A source is built in a fixed order: the "source"
 * element, then its array, then a technique with an accessor that refers to the array by an id
 * derived from the source's. Functions for the newer and the older form share the same helpers and
 * differ by an EForm, which decides the technique element and whether parameters carry a flow.
 * There is no state between calls; the tree itself is the result, and the returned nodes belong to
 * it.
 */
#include "ozafilesdk/collada/daebuilder.h"

#include "kbaselib/knumbertext.h"

#include <libxml/parserInternals.h>
#include <span>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNumberText;
using ozaplugins_200602_KBaselib::kTextToDouble;

namespace {

// libxml2 takes unsigned bytes; this changes the pointer's type and converts no text.
const xmlChar* ToXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

/// A new element or attribute, unless there was no memory for it or for its name.
template <typename Part> Part* Check(Part* part) {
    // libxml2 can hand back a part whose name couldn't be copied, so the pointer alone doesn't
    // prove success.
    if (!part || !part->name)
        throw std::bad_alloc();
    return part;
}

/// Whether a document can hold the text as it is, without looking any closer at other alphabets.
bool IsPlain(const char* text) {
    // Bytes from 0x80 on stop the loop whether char is signed or not: they are negative or above
    // 0x7F. A carriage return or 0x7F stops it too, but DAE_ToStorable then keeps them. The text
    // must not be null.
    while ((*text >= ' ' && *text < 0x7F) || *text == '\n' || *text == '\t')
        ++text;
    return *text == '\0';
}

/// Numbers with a blank between them.
DAE_Text JoinNumbers(std::span<const double> numbers) {
    DAE_Text text;
    for (const double number : numbers) {
        if (!text.empty())
            text += ' ';
        text += KNumberText::Fixed(number);
    }
    return text;
}

DAE_Text JoinNumbers(const KOzaColor& color, bool withAlpha) {
    const double numbers[] = {color.mRed, color.mGreen, color.mBlue, color.mAlpha};
    // The alpha is last in the array, so a shorter span is enough to leave it out.
    return JoinNumbers(std::span(numbers, withAlpha ? 4 : 3));
}

DAE_Text JoinNumbers(const KOzaVector4& vector) {
    // The fourth component is left out, which fits the "float3" that the callers write.
    const double numbers[] = {vector[0], vector[1], vector[2]};
    return JoinNumbers(std::span(numbers));
}

/// Seconds with as many decimals as give the time back, and no fewer than other numbers have.
KNumberText ToSeconds(KTime time) {
    constexpr int kMostDecimals = 17;
    const double seconds = time.GetSecondDouble();
    // Starts at six decimals and adds one until the text, read back, gives the same time. The loop
    // has no condition of its own: the limit of 17 is what ends it for a time that never comes
    // back equal.
    for (int decimals = 6;; ++decimals) {
        const KNumberText text = KNumberText::Fixed(seconds, decimals);
        KTime read;
        read.SetSecondDouble(kTextToDouble(text));
        if (read == time || decimals == kMostDecimals)
            return text;
    }
}

// Array and accessor both get the id from here, which keeps the reference between them intact. For
// "pos" it is "pos-array".
KString GetArrayId(const char* source) { return KString(source) + "-array"; }

/// An array with a record of numbers on each line.
template <typename T, typename Getter>
void AddRecords(xmlNode* parent, const char* id, KArrayTemplate<T>& values, int size, const char* begin,
                Getter getNumber) {
    DAE_Text text = begin;
    for (const T& value : values)
        for (int i = 0; i < size; ++i) {
            // Numbers within a record are parted by blanks and the last one ends the line: with
            // size 3, a blank follows numbers 0 and 1 and a line break number 2.
            text += KNumberText::Fixed(getNumber(value, i));
            text += i + 1 < size ? ' ' : '\n';
        }
    // The array counts single numbers, not records: 4 points of size 3 give 12, while their
    // accessor says 4.
    createChildArray(parent, "float", text.c_str(), id, values.GetCount() * size);
}

/// The form of a document: from version 1.4 on, or before.
enum class EForm { eNew, eOld };

/// What holds an accessor for everybody, or one for this system alone.
xmlNode* AddTechnique(xmlNode* source, EForm form, bool common) {
    // Just this one combination has an element of its own. Values for this system need a profile
    // in the new form too, and the old form tells both kinds apart by profile.
    if (form == EForm::eNew && common)
        return DAE_AddElement(source, "technique_common");
    return DAE_AddTechnique(source, common ? "COMMON" : "TAVO");
}

void AddAccessorParam(xmlNode* accessor, EForm form, const char* name, const char* type) {
    xmlNode* param = DAE_AddElement(accessor, "param");
    DAE_AddProperty(param, "name", name);
    DAE_AddProperty(param, "type", type);
    if (form == EForm::eOld)
        DAE_AddFlow(param, eFlowOut);
}

/// An accessor whose parameters are still missing. Its id may be null.
xmlNode* AddAccessor(xmlNode* technique, const char* id, const char* array, int count, int stride) {
    xmlNode* accessor = DAE_AddElement(technique, "accessor");
    if (id)
        DAE_AddProperty(accessor, "id", id);
    // The array's id is given without "#", which is added here to make it a reference within the
    // document.
    DAE_AddProperty(accessor, "source", KString("#") + array);
    DAE_AddProperty(accessor, "count", count);
    // A reader takes a missing stride as 1, so leaving it out loses nothing.
    if (stride != 1)
        DAE_AddProperty(accessor, "stride", stride);
    return accessor;
}

/// The accessor of records that have a number for each letter.
void AddLetterAccessor(xmlNode* technique, EForm form, const char* array, int count, const char* letters,
                       const char* type = "float") {
    // The letters set the stride as well as the parameters: "XYZ" gives stride 3 and parameters X,
    // Y and Z. They must be as many as the numbers that each record has in the array. The length
    // is taken before the loop moves the pointer.
    xmlNode* accessor = AddAccessor(technique, nullptr, array, count, static_cast<int>(std::strlen(letters)));
    for (; *letters; ++letters)
        AddAccessorParam(accessor, form, KString(*letters, 1), type);
}

xmlNode* AddSource(xmlNode* parent, const char* id) {
    xmlNode* source = DAE_AddElement(parent, "source");
    DAE_AddProperty(source, "id", id);
    return source;
}

/// A source whose records have a number for each letter.
template <typename T>
xmlNode* AddLetterSource(xmlNode* parent, EForm form, const char* id, KArrayTemplate<T>& values,
                         const char* letters) {
    xmlNode* source = AddSource(parent, id);
    // How many numbers a record gets is decided by the DAE_ExportArray overload for T, so the
    // letters that a caller passes must match it: three for KOzaVector4, two for KOzaVector2.
    DAE_ExportArray(source, GetArrayId(id), values);
    AddLetterAccessor(AddTechnique(source, form, true), form, GetArrayId(id), values.GetCount(), letters);
    return source;
}

// Adds to a source that exists already, so that callers who make the "source" themselves can share
// it with those who want a whole one.
void AddColors(xmlNode* source, EForm form, const char* id, KArrayTemplate<KOzaColor>& colors) {
    DAE_ExportArray(source, GetArrayId(id), colors);
    AddLetterAccessor(AddTechnique(source, form, true), form, GetArrayId(id), colors.GetCount(), "RGBA",
                      "double");
}

/// The accessor of a source that has an id of its own, with one parameter.
void AddSourceAccessor(xmlNode* source, EForm form, const char* id, bool common, int count, int stride,
                       const char* param, const char* type) {
    xmlNode* technique = AddTechnique(source, form, common);
    AddAccessorParam(AddAccessor(technique, KString(id) + "-accessor", GetArrayId(id), count, stride), form,
                     param, type);
}

/// The same with a parameter for each name.
void AddNamedAccessor(xmlNode* source, EForm form, const char* id, bool common, int valueCount,
                      const KStringList& names) {
    xmlNode* technique = AddTechnique(source, form, common);
    xmlNode* accessor = AddAccessor(technique, KString(id) + "-accessor", GetArrayId(id),
                                    valueCount / names.GetCount(), names.GetCount());
    for (int i = 0; i < names.GetCount(); ++i)
        AddAccessorParam(accessor, form, names.GetStringAt(i), "float");
}

template <typename Matrix> KArrayTemplate<double> GetElements(const KArrayTemplate<Matrix>& matrices) {
    KArrayTemplate<double> elements;
    elements.Reserve(matrices.GetCount() * 16);
    for (const Matrix& matrix : matrices)
        for (int i = 0; i < 16; ++i)
            elements.Add(matrix.Get(i / 4, i % 4));
    return elements;
}

template <typename Matrix>
xmlNode* AddMatrices(xmlNode* parent, const char* id, const KArrayTemplate<Matrix>& matrices) {
    xmlNode* source = AddSource(parent, id);
    KArrayTemplate<double> elements = GetElements(matrices);
    DAE_ExportArray(source, GetArrayId(id), elements);
    // One parameter stands for all 16 numbers, so the count is that of the matrices and the stride
    // is 16. DAE_ExportArray happens to break lines after 16 numbers as well, which puts each
    // matrix on its own line.
    AddSourceAccessor(source, EForm::eNew, id, true, matrices.GetCount(), 16, "", "float4x4");
    return source;
}

xmlNode* AddParam(xmlNode* parent, const char* name, const char* type, const char* text, DAE_Flow flow) {
    // The text may be null, which leaves the element without content. A flow outside the enum is
    // left out by DAE_AddFlow.
    xmlNode* param = DAE_AddElement(parent, "param", text);
    DAE_AddProperty(param, "name", name);
    if (type)
        DAE_AddProperty(param, "type", type);
    DAE_AddFlow(param, flow);
    return param;
}

/// An element that is its own "sid", with the value in a child.
xmlNode* AddValue(xmlNode* parent, const char* name, const char* type, const DAE_Text& text) {
    xmlNode* element = DAE_AddElement(parent, name);
    DAE_AddProperty(element, "sid", name);
    DAE_AddElement(element, type, text.c_str());
    return element;
}

const char* GetText(bool value) { return value ? "TRUE" : "FALSE"; }

} // namespace

DAE_Text DAE_ToStorable(const char* text) {
    if (IsPlain(text))
        return text;
    DAE_Text result;
    // The whole text is judged at once. A single malformed byte makes all of it count as Latin-1,
    // and a two-byte UTF-8 letter elsewhere in it then comes out as two characters.
    const bool isUtf8 = xmlCheckUTF8(ToXml(text));
    for (int length = 1; *text; text += length) {
        // In Latin-1 the byte is the character's number. Without the cast, 0xE9 would be negative
        // where char is signed, and would be dropped instead of becoming the two bytes C3 A9.
        int character = static_cast<unsigned char>(*text);
        if (isUtf8) {
            // xmlGetUTF8Char reads from length how many bytes it may use and writes back how many
            // it used. It has to be set anew for each character, or a short one would limit the
            // next.
            length = 4;
            character = xmlGetUTF8Char(ToXml(text), &length);
        }
        // A character that XML forbids is skipped, and the loop still steps past its bytes.
        if (!IS_CHAR(character))
            continue;
        xmlChar bytes[4];
        result.append(reinterpret_cast<const char*>(bytes), xmlCopyCharMultiByte(bytes, character));
    }
    return result;
}

xmlNode* DAE_AddElement(xmlNode* parent, const char* name, const char* content) {
    const bool isStorable = !content || IsPlain(content);
    // xmlNewTextChild escapes markup, where xmlNewChild would take an ampersand for the start of
    // an entity. The converted text is a temporary that lives until the call is over, which is
    // enough because libxml2 copies it. Null content goes through as null.
    return Check(xmlNewTextChild(parent, nullptr, ToXml(name),
                                 ToXml(isStorable ? content : DAE_ToStorable(content).c_str())));
}

void DAE_AddProperty(xmlNode* node, const char* name, const char* value) {
    // xmlNewProp doesn't look for an attribute of the same name, so adding one twice would leave
    // the element with both and the document malformed. The value must not be null.
    Check(xmlNewProp(node, ToXml(name), ToXml(IsPlain(value) ? value : DAE_ToStorable(value).c_str())));
}

void DAE_AddProperty(xmlNode* node, const char* name, int value) {
    Check(xmlNewProp(node, ToXml(name), ToXml(KNumberText::Integer(value))));
}

xmlNode* createChildArray(xmlNode* parent, const char* type, const char* content, const char* id, int count) {
    // An empty name means that the type has no array element of its own; the general "array" then
    // has to state the type. The count is written as given, so it is up to the caller that it fits
    // the content.
    const KString name = arrayOfType(type);
    xmlNode* array = DAE_AddElement(parent, name.IsEmpty() ? "array" : name, content);
    if (name.IsEmpty())
        DAE_AddProperty(array, "type", type);
    DAE_AddProperty(array, "id", id);
    DAE_AddProperty(array, "count", count);
    return array;
}

void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<double>& values) {
    constexpr int kNumbersPerLine = 16;
    DAE_Text text;
    for (int i = 0; i < values.GetCount(); ++i) {
        // The separator comes before the number: a line break for numbers 0, 16, 32 and so on, a
        // blank for the others. Without values, a single line break remains and the count is 0.
        text += i % kNumbersPerLine ? ' ' : '\n';
        text += KNumberText::Fixed(values[i]);
    }
    text += '\n';
    createChildArray(parent, "float", text.c_str(), id, values.GetCount());
}

void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& values) {
    AddRecords(parent, id, values, 3, "\n", [](const KOzaVector4& vector, int i) { return vector[i]; });
}

void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& values) {
    AddRecords(parent, id, values, 2, "\n", [](const KOzaVector2& vector, int i) { return vector[i]; });
}

void DAE_ExportArray(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& values) {
    AddRecords(parent, id, values, 4, "", [](const KOzaColor& color, int i) {
        // A colour's parts are picked by name, in the order that the letters "RGBA" in AddColors
        // promise.
        return i == 0 ? color.mRed : i == 1 ? color.mGreen : i == 2 ? color.mBlue : color.mAlpha;
    });
}

void DAE_ExportArray(xmlNode* parent, const char* id, KStringList& names) {
    constexpr int kLineLength = 70;
    DAE_Text text = "\n";
    int length = 0;
    for (int i = 0; i < names.GetCount(); ++i) {
        length += names[i]->Text.GetLen();
        // The length adds up the names alone, without the blanks, and a line is broken before the
        // name that would take it past the limit. Line breaks and blanks both part names for a
        // reader, so the layout has no meaning.
        if (length > kLineLength) {
            text += '\n';
            length = 0;
        } else if (length > 0) {
            text += ' ';
        }
        text += names.GetStringAt(i);
    }
    text += '\n';
    createChildArray(parent, "name", text.c_str(), id, names.GetCount());
}

void DAE_AddInput14(xmlNode* parent, const char* semantic, const char* source, int offset, int set) {
    xmlNode* input = DAE_AddElement(parent, "input");
    DAE_AddProperty(input, "semantic", semantic);
    if (offset != -1)
        DAE_AddProperty(input, "offset", offset);
    if (set != -1)
        DAE_AddProperty(input, "set", set);
    if (source)
        DAE_AddProperty(input, "source", KString("#") + source);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaColor& color) {
    return AddValue(parent, name, "color", JoinNumbers(color, true));
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, double value) {
    // A span over the one value, so that a single number is formatted just as those in a list.
    return AddValue(parent, name, "float", JoinNumbers({&value, 1}));
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& points) {
    return AddLetterSource(parent, EForm::eNew, id, points, "XYZ");
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& coordinates) {
    return AddLetterSource(parent, EForm::eNew, id, coordinates, "ST");
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& colors) {
    xmlNode* source = AddSource(parent, id);
    // The id serves here to name the array; the source has had its own since AddSource.
    DAE_ExportSourceArray14(source, id, colors);
    return source;
}

void DAE_ExportSourceArray14(xmlNode* source, const char* id, KArrayTemplate<KOzaColor>& colors) {
    AddColors(source, EForm::eNew, id, colors);
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaMatrix>& matrices) {
    return AddMatrices(parent, id, matrices);
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KArrayTemplate<KOzaXMatrix>& matrices) {
    return AddMatrices(parent, id, matrices);
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KStringList& names,
                            KArrayTemplate<double>& values, bool common) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportArray(source, GetArrayId(id), values);
    // Without names each value is a record of its own with one parameter. This also keeps
    // AddNamedAccessor from dividing by zero.
    if (names.GetCount() == 0)
        AddSourceAccessor(source, EForm::eNew, id, common, values.GetCount(), 1, "", "float");
    else
        AddNamedAccessor(source, EForm::eNew, id, common, values.GetCount(), names);
    return source;
}

xmlNode* DAE_ExportSource14(xmlNode* parent, const char* id, KStringList& names, const char* type,
                            bool common) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportArray(source, GetArrayId(id), names);
    // Each name is one record, so the type describes the names for the reader and doesn't affect
    // how they are written.
    AddSourceAccessor(source, EForm::eNew, id, common, names.GetCount(), 1, "", type);
    return source;
}

xmlNode* DAE_ExportTimes14(xmlNode* parent, const char* id, const KArrayTemplate<KTime>& times) {
    DAE_Text text;
    for (const KTime time : times) {
        text += text.empty() ? '\n' : ' ';
        // The text is put together here because DAE_ExportArray has a fixed number of decimals,
        // which could make two close times equal. The first time follows a line break, the others
        // a blank.
        text += ToSeconds(time);
    }
    xmlNode* source = AddSource(parent, id);
    createChildArray(source, "float", text.c_str(), GetArrayId(id), times.GetCount());
    AddSourceAccessor(source, EForm::eNew, id, true, times.GetCount(), 1, "TIME", "float");
    return source;
}

void DAE_AddFlow(xmlNode* node, DAE_Flow flow) {
    static constexpr const char* kFlows[] = {"IN", "OUT", "INOUT"};
    // The flow is the index into the table, so its range is checked first. Any other value adds no
    // attribute and is no error.
    if (flow >= eFlowIn && flow <= eFlowInOut)
        DAE_AddProperty(node, "flow", kFlows[flow]);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaColor& color, DAE_Flow flow) {
    // The older form writes a colour as "float3", so the alpha is lost here, unlike in the
    // overload without a flow.
    return AddParam(parent, name, "float3", JoinNumbers(color, false).c_str(), flow);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaVector4& vector, DAE_Flow flow) {
    return AddParam(parent, name, "float3", JoinNumbers(vector).c_str(), flow);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const KOzaVector4& vector) {
    return AddValue(parent, name, "float3", JoinNumbers(vector));
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, double value, DAE_Flow flow) {
    return AddParam(parent, name, "float", KNumberText::Fixed(value), flow);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, bool value, DAE_Flow flow) {
    return AddParam(parent, name, "bool", GetText(value), flow);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, bool value) {
    // The null child leaves the text in the element itself, and the "type" element is added after
    // it.
    xmlNode* element = DAE_AddParameter(parent, name, static_cast<const char*>(nullptr), GetText(value));
    DAE_AddElement(element, "type", "bool");
    return element;
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const char* type, const char* value,
                          DAE_Flow flow) {
    return AddParam(parent, name, type, value, flow);
}

xmlNode* DAE_AddParameter(xmlNode* parent, const char* name, const char* child, const char* value) {
    xmlNode* element = DAE_AddElement(parent, name, value);
    DAE_AddProperty(element, "sid", name);
    // A child gets the same text that the element already has. A null value leaves both empty.
    if (child)
        DAE_AddElement(element, child, value);
    return element;
}

xmlNode* DAE_AddTechnique(xmlNode* parent, const char* profile) {
    xmlNode* technique = DAE_AddElement(parent, "technique");
    DAE_AddProperty(technique, "profile", profile);
    return technique;
}

void DAE_AddInput(xmlNode* parent, const char* semantic, const char* source, int idx) {
    xmlNode* input = DAE_AddElement(parent, "input");
    DAE_AddProperty(input, "semantic", semantic);
    if (idx != -1)
        DAE_AddProperty(input, "idx", idx);
    if (source)
        DAE_AddProperty(input, "source", KString("#") + source);
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector4>& points) {
    return AddLetterSource(parent, EForm::eOld, id, points, "XYZ");
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaVector2>& coordinates) {
    return AddLetterSource(parent, EForm::eOld, id, coordinates, "ST");
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaColor>& colors) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportSourceArray(source, id, colors);
    return source;
}

void DAE_ExportSourceArray(xmlNode* source, const char* id, KArrayTemplate<KOzaColor>& colors) {
    AddColors(source, EForm::eOld, id, colors);
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KArrayTemplate<KOzaXMatrix>& matrices) {
    xmlNode* source = AddSource(parent, id);
    // Flattened in the same order as for the newer form, so the numbers agree in both.
    KArrayTemplate<double> elements = GetElements(matrices);
    DAE_ExportArray(source, GetArrayId(id), elements);
    return source;
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KStringList& names, KArrayTemplate<double>& values,
                          bool common) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportArray(source, GetArrayId(id), values);
    // Without names nothing would describe the values, so the source then ends with its array. The
    // newer form writes an accessor even then.
    if (names.GetCount() > 0)
        AddNamedAccessor(source, EForm::eOld, id, common, values.GetCount(), names);
    return source;
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, const char* param, KArrayTemplate<double>& values,
                          int stride, const char* type, bool common) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportArray(source, GetArrayId(id), values);
    // The count is that of whole records: 48 values with a stride of 16 give 3. A stride of 0
    // would divide by zero.
    AddSourceAccessor(source, EForm::eOld, id, common, values.GetCount() / stride, stride, param, type);
    return source;
}

xmlNode* DAE_ExportSource(xmlNode* parent, const char* id, KStringList& names, const char* param,
                          const char* type, bool common) {
    xmlNode* source = AddSource(parent, id);
    DAE_ExportArray(source, GetArrayId(id), names);
    AddSourceAccessor(source, EForm::eOld, id, common, names.GetCount(), 1, param, type);
    return source;
}

xmlNode* DAE_ExportAccessor(xmlNode* parent, const char* id, const char* source, int count, int stride,
                            const char* param, const char* type) {
    // The parent is the technique itself: none is added here. The source is the id of the array,
    // without "#".
    xmlNode* accessor = AddAccessor(parent, id, source, count, stride);
    AddAccessorParam(accessor, EForm::eOld, param, type);
    return accessor;
}

xmlNode* DAE_ExportAccessor14(xmlNode* parent, const char* id, const char* source, int count, int stride,
                              const char* param, const char* type) {
    xmlNode* accessor = AddAccessor(parent, id, source, count, stride);
    AddAccessorParam(accessor, EForm::eNew, param, type);
    return accessor;
}

void DAE_AddXYZAccessor(xmlNode* parent, const char* profile, const char*, const char* source, int count) {
    AddLetterAccessor(DAE_AddTechnique(parent, profile), EForm::eOld, source, count, "XYZ");
}

void DAE_AddXYZAccessor14(xmlNode* parent, const char*, const char*, const char* source, int count) {
    // The newer form has one fixed element for common values, so a profile makes no difference
    // here. The count is that of points, not of single numbers.
    AddLetterAccessor(DAE_AddElement(parent, "technique_common"), EForm::eNew, source, count, "XYZ");
}

void DAE_AddSTAccessor(xmlNode* parent, const char* profile, const char*, const char* source, int count) {
    // The two letters fix a stride of 2, so the array must hold pairs.
    AddLetterAccessor(DAE_AddTechnique(parent, profile), EForm::eOld, source, count, "ST");
}

void DAE_AddSTAccessor14(xmlNode* parent, const char*, const char*, const char* source, int count) {
    AddLetterAccessor(DAE_AddElement(parent, "technique_common"), EForm::eNew, source, count, "ST");
}

} // namespace ozaplugins_200602
