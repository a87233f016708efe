/*
 * Turns the statements of an OBJ file into a KObjContent: vertices, coordinates and normals in
 * file order, faces by group, and free-form surfaces. Read fetches one statement at a time, and
 * ReadStatement finds the method for its keyword in a table. Group, smoothing group, material,
 * curve type and degrees are kept as state that faces and surfaces copy when they are read, so
 * statements have to be handled in file order. A method that returns false ends the reading;
 * lesser trouble is told or passed over.
 */
#include "ozafilesdk/geometryformats/kobjparser.h"

#include "kbaselib/kalloc.h"
#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <iterator>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

struct KObjParser::Statement {
    std::string_view Keyword;
    bool (KObjParser::*Read)(Text text);
};

bool KObjParser::Read() {
    while (mStatements.ReadLine()) {
        if (!ReadStatement() || OzaSdkIsMemoryLow())
            return false;
    }
    return !mStatements.HasFailed() || Fail("the file can't be read on");
}

bool KObjParser::ReadStatement() {
    // The most frequent ones come first.
    static constexpr Statement kStatements[] = {
        {"v", &KObjParser::ReadVertex},
        {"f", &KObjParser::ReadFace},
        {"vt", &KObjParser::ReadTextureCoordinate},
        {"vn", &KObjParser::ReadNormal},
        {"usemtl", &KObjParser::ReadMaterial},
        {"g", &KObjParser::ReadGroup},
        {"s", &KObjParser::ReadSmoothingGroup},
        {"o", &KObjParser::Ignore},
        {"mtllib", &KObjParser::ReadMaterialLibrary},
        {"vp", &KObjParser::ReadParameterVertex},
        {"cstype", &KObjParser::ReadCurveType},
        {"deg", &KObjParser::ReadDegree},
        {"surf", &KObjParser::ReadSurface},
        {"curv", &KObjParser::SkipCurve},
        {"curv2", &KObjParser::SkipCurve},
        {"mg", &KObjParser::Ignore},
        {"bmat", &KObjParser::Ignore},
        {"step", &KObjParser::Ignore},
    };
    const std::string_view keyword = mStatements.GetKeyword();
    if (keyword.starts_with('#'))
        return true;
    const auto* statement = std::ranges::find(kStatements, keyword, &Statement::Keyword);
    if (statement != std::end(kStatements))
        return (this->*statement->Read)(mStatements.GetText());

    Tell(KString("Object not supported : ") + ToKString(keyword) + "\n");
    return true;
}

bool KObjParser::Fail(const char* reason) {
    mError = KString("line ") + mStatements.GetLineNumber() + ": " + reason;
    return false;
}

/// Says everything once: a file may have a million lines of one kind. What is no OBJ file even has other
/// words on each line.
void KObjParser::Tell(const KString& message) {
    constexpr int kMostMessages = 100;
    if (message.IsEmpty() || mTold.GetCount() > kMostMessages || mTold.Get(message))
        return;
    // The 101st different message gives way to the closing line. Adding it lifts the count to 101,
    // above the limit, so nothing follows.
    mMessage += mTold.GetCount() < kMostMessages ? message : "More was passed over.\n";
    mTold.Add(message, 1);
}

// Vertices.

bool KObjParser::ReadVertex(Text text) {
    // The fourth number stays 1 when the file leaves it out: "v 1 2 3" gives (1, 2, 3, 1). A bad
    // vertex ends the reading, as dropping it would shift the numbers by which faces name the
    // later ones.
    double numbers[4] = {0, 0, 0, 1};
    if (ReadNumbers(text, numbers, 4) < 3)
        return Fail("a vertex needs three numbers");
    mContent.VertexPositions.emplace_back(numbers);
    return true;
}

bool KObjParser::ReadTextureCoordinate(Text text) {
    double numbers[2] = {};
    if (ReadNumbers(text, numbers, 2) < 1)
        return Fail("a texture coordinate needs a number");
    mContent.VertexTextureCoordinates.emplace_back(numbers[0], numbers[1]);
    return true;
}

bool KObjParser::ReadNormal(Text text) {
    double numbers[4] = {};
    if (ReadNumbers(text, numbers, 3) < 3)
        return Fail("a normal needs three numbers");
    mContent.VertexNormals.emplace_back(numbers);
    return true;
}

/// These belong to curves, which are passed over.
bool KObjParser::ReadParameterVertex(Text text) {
    double number;
    return ReadNumbers(text, &number, 1) == 1 || Fail("a parameter vertex needs a number");
}

// Faces.

bool KObjParser::ReadFace(Text text) {
    const std::size_t first = mContent.Corners.size();
    // A bad face is dropped without ending the reading. Cutting Corners back removes those it had
    // added before it was given up.
    if (!ParseObjFace(text))
        mContent.Corners.resize(first);
    return true;
}

/// Adds the face to the current group; false when it is none.
bool KObjParser::ParseObjFace(Text text) {
    KSdkVector<KIndexGroup>& corners = mContent.Corners;
    const std::size_t first = corners.size();
    // Without an image, coordinates have nothing to place.
    const std::size_t coordinateCount =
        mContent.UsesTexturedMaterial ? mContent.VertexTextureCoordinates.size() : 0;
    bool hasNormals = true;
    // A comment may follow.
    for (const char* next = text.data(); next < text.data() + text.size() && *next != '#';) {
        KIndexGroup group;
        next = ParseVertexGroup(next, group);
        if (group.Vertex == 0)
            return false;
        group.Vertex = ConvertIndex(group.Vertex, mContent.VertexPositions.size());
        group.TextureCoordinate = ConvertIndex(group.TextureCoordinate, coordinateCount);
        group.Normal = ConvertIndex(group.Normal, mContent.VertexNormals.size());
        // A number out of range costs the face just this corner, unlike the 0 above: a square with
        // one such corner goes on as a triangle.
        if (group.Vertex < 0)
            continue;
        hasNormals = hasNormals && group.Normal >= 0;
        corners.push_back(group);
    }
    const std::size_t count = corners.size() - first;
    if (count < 3)
        return false;

    // The map grows just here, while mGroup is null, so an insertion can't leave the pointer
    // behind. Groups without faces get no entry, and thus no mesh.
    if (!mGroup)
        mGroup = &mContent.GroupMeshes[mGroupName];
    mGroup->Faces.push_back(
        {static_cast<int>(first), static_cast<int>(count), mSmoothingGroup, hasNormals, mMaterial});
    return true;
}

/// Reads "1", "1/2", "1//3" or "1/2/3", as the file counts: from 1 on, and 0 stands for nothing. Answers
/// where the next corner begins.
const char* KObjParser::ParseVertexGroup(const char* text, KIndexGroup& group) {
    // With "1//3" the first slash is stepped over and the second leads to the normal. With "1/2/3"
    // the 2 is read first, and the slash behind it leads there.
    text = kReadInt(text, group.Vertex);
    group.TextureCoordinate = group.Normal = 0;
    if (text[0] == '/' && text[1] != '/')
        text = kReadInt(text + 1, group.TextureCoordinate);
    else if (text[0] == '/')
        ++text;
    if (*text == '/')
        text = kReadInt(text + 1, group.Normal);
    while (*text && !IsBlank(*text))
        ++text;
    while (IsBlank(*text))
        ++text;
    return text;
}

/// From 0 on; -1 for nothing. Indices below 0 count from the end.
int KObjParser::ConvertIndex(int index, std::size_t count) {
    // With a count of 8, 1 becomes 0, 8 becomes 7, -1 becomes 7 and -8 becomes 0, while 0, 9 and
    // -9 become -1. Numbers below 0 have to be converted at once, since the count grows as the
    // file goes on.
    const int size = static_cast<int>(count);
    if (index < 0 && index >= -size)
        return size + index;
    return index < 1 || index > size ? -1 : index - 1;
}

// What holds for the faces that follow.

bool KObjParser::ReadGroup(Text text) {
    mGroupName = text.empty() ? "default" : ToKString(text);
    if (const int blank = mGroupName.FindOneOf(" \t"); blank >= 0)
        mGroupName[blank] = '_';
    const auto known = mContent.GroupMeshes.find(mGroupName);
    mGroup = known == mContent.GroupMeshes.end() ? nullptr : &known->second;
    return true;
}

bool KObjParser::ReadSmoothingGroup(Text text) {
    int group;
    if (kReadInt(text.data(), group) != text.data() || TakeWord(text) == "off")
        mSmoothingGroup = group;
    return true;
}

bool KObjParser::ReadMaterialLibrary(Text text) {
    mContent.HasMaterialLibrary = true;
    if (!mMaterials.OpenLibrary(text))
        Tell("Unable to load material library\n");
    return true;
}

bool KObjParser::ReadMaterial(Text text) {
    if (text.empty())
        return true;
    KString message;
    // The address is kept for the faces and surfaces that follow, so mMaterials must leave its
    // materials in place.
    mMaterial = &mMaterials.ReadMaterial(text, message);
    Tell(message);
    // Once set it stays. ParseObjFace drops the coordinates of faces read before the first
    // textured material, and keeps them from then on.
    mContent.UsesTexturedMaterial |= mMaterial->Texture != nullptr;
    return true;
}

// Free-form geometry.

bool KObjParser::ReadCurveType(Text text) {
    constexpr std::string_view kNames[] = {"", "bmatrix", "bezier", "bspline", "cardinal", "taylor"};
    Text word = TakeWord(text);
    if (word == "rat") {
        mIsRational = true;
        word = TakeWord(text);
    }
    const auto* name = std::ranges::find(kNames, word);
    // The place in kNames is taken as the enumerator's value, so the names must stand in the order
    // of ECurveType: "bspline" has place 3. An unknown name leaves the type as it was.
    if (!word.empty() && name != std::end(kNames))
        mCurveType = KObjSurf::ECurveType(name - kNames);
    return true;
}

bool KObjParser::ReadDegree(Text text) {
    const char* end = kReadInt(text.data(), mDegreeU);
    kReadInt(end, mDegreeV);
    return true;
}

bool KObjParser::SkipCurve(Text) {
    // The lines up to "end" belong to the curve. Its "parm" and "end" would be told as unsupported
    // if they reached ReadStatement.
    while (mStatements.ReadLine() && mStatements.GetKeyword() != "end")
        ;
    return true;
}

bool KObjParser::ReadSurface(Text text) {
    if (mCurveType == KObjSurf::eNone)
        return Fail("a surface needs a curve type before it");
    KObjSurf surface{mGroupName, mCurveType, mIsRational, mDegreeU, mDegreeV, mMaterial, {}, {}, {}};
    // The text is valid until the next ReadLine, so the control vertices are taken before the
    // loop.
    ParseObjSurf(surface, text);
    while (mStatements.ReadLine() && mStatements.GetKeyword() != "end") {
        if (mStatements.GetKeyword() == "parm")
            ReadParm(surface, mStatements.GetText());
    }
    mContent.Surfaces.push_back(std::move(surface));
    return true;
}

/// Behind the ranges of both parameters stand the control vertices.
void KObjParser::ParseObjSurf(KObjSurf& surface, Text text) {
    for (int i = 0; i < 4; ++i)
        TakeWord(text);
    for (const char* next = text.data(); next < text.data() + text.size();) {
        KIndexGroup group;
        next = ParseVertexGroup(next, group);
        if (group.Vertex == 0)
            return;
        const int vertex = ConvertIndex(group.Vertex, mContent.VertexPositions.size());
        // A vertex out of range is left out. KObjSceneBuilder compares the count with the knots
        // before it makes a surface.
        if (vertex >= 0)
            surface.ControlVertices.push_back(vertex);
    }
}

/// Reads the knots of one direction.
void KObjParser::ReadParm(KObjSurf& surface, Text text) {
    const Text direction = TakeWord(text);
    KSdkVector<double>* knots = direction.starts_with('u')   ? &surface.KnotsU
                                : direction.starts_with('v') ? &surface.KnotsV
                                                             : nullptr;
    // A word that is no number still adds a knot of 0, so the count stays right. Several "parm"
    // lines for one direction add to the same list.
    while (knots && !text.empty()) {
        double knot = 0;
        ReadNumbers(TakeWord(text), &knot, 1);
        knots->push_back(knot);
    }
}

} // namespace ozaplugins_200602
