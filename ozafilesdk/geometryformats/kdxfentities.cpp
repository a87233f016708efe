/*
 * Turns the pairs of a DXF file into layer colours, faces and inserted blocks. ReadTables has to
 * come before the entities, because FindColor looks up the layer's colour for those that name none
 * of their own. Each call of Next then reads on to an entity that it can use and leaves the result
 * in mShape or mInsert. The layer name carries over from one entity to the next until Begin
 * empties it. Readers return false only for an incomplete record; an entity without usable faces
 * still counts as read.
 */
#include "ozafilesdk/geometryformats/kdxfentities.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>

namespace ozaplugins_200602 {

// Layers.

bool KDxfEntities::ReadTables() {
    while (mPairs.GetLine()) {
        if (mPairs.Is(0, "ENDSEC"))
            return true;
        if (mPairs.Is(0, "LAYER") && !ReadLayer())
            return false;
    }
    return false;
}

bool KDxfEntities::ReadLayer() {
    const bool isComplete = mPairs.ReadItem([this](int code) {
        if (code == 2)
            mLayerName = mPairs.GetWord();
        else if (code == 62)
            mPairs.ReadValue(mLayerColor);
    });
    // Colours below 0 survive the cast to an unsigned number and the one back to int in
    // GetLayerColor, so hidden layers stay recognisable.
    if (isComplete && !mLayerName.IsEmpty())
        mLayerColors.Add(mLayerName, static_cast<std::uintptr_t>(mLayerColor));
    return isComplete;
}

/// The colour of an entity's faces, from the one that it names.
int KDxfEntities::FindColor(int color) const {
    constexpr int kByLayer = 256;
    // Hidden layers have theirs below 0, and files any number.
    const std::int64_t index =
        color == 0 || color == kByLayer ? std::abs(std::int64_t(GetLayerColor(mLayer))) : color;
    // 0 means no usable colour. On a layer of colour -3, an entity with 256 gets 3, while 300 or
    // an entity's own -3 gives 0. The wide type keeps std::abs from overflowing for the lowest
    // int.
    return index >= 1 && index <= 255 ? static_cast<int>(index) : 0;
}

// Entities.

KDxfEntities::EKind KDxfEntities::Next() {
    static constexpr struct {
        std::string_view Name;
        EKind Kind;
        bool (KDxfEntities::*Read)();
    } kEntities[] = {{"POLYLINE", ePolyline, &KDxfEntities::ReadPolyline},
                     {"3DFACE", e3DFace, &KDxfEntities::Read3DFace},
                     {"INSERT", eInsert, &KDxfEntities::ReadInsert}};
    while (mPairs.GetLine()) {
        if (mPairs.Is(0, "ENDSEC") || mPairs.Is(0, "ENDBLK")) {
            mPairs.GiveBack();
            return eEnd;
        }
        for (const auto& [name, kind, read] : kEntities) {
            if (!mPairs.Is(0, name))
                continue;
            // The readers add to the shape, so what the last entity left has to go first.
            mShape.Clear();
            if (!(this->*read)())
                return eIncomplete;
            if (kind == eInsert || !mShape.Faces.empty())
                return kind;
            // Leaves only the table of kinds; the outer loop reads on to the next entity.
            break;
        }
    }
    return eIncomplete;
}

/// What the first record of a polyline says. A mesh is a grid of M × N points. When it was smoothed, the
/// points of the surface come as well, and have a grid of their own.
struct KDxfEntities::Polyline {
    enum EFlag : int { eClosedM = 1, eMesh = 16, eClosedN = 32 };

    int Color = 0;
    int Flags = 0;
    int M = 0, N = 0;
    int SurfaceM = 0, SurfaceN = 0;
    KSdkVector<KOzaVector4> SurfacePoints{};
};

bool KDxfEntities::ReadPolyline() {
    Polyline polyline;
    const bool isComplete = mPairs.ReadItem([&](int code) {
        const std::pair<int, int*> numbers[] = {{62, &polyline.Color},    {70, &polyline.Flags},
                                                {71, &polyline.M},        {72, &polyline.N},
                                                {73, &polyline.SurfaceM}, {74, &polyline.SurfaceN}};
        if (code == 8)
            mLayer = mPairs.GetWord();
        for (const auto& [number, value] : numbers) {
            if (code == number)
                mPairs.ReadValue(*value);
        }
    });
    if (!isComplete)
        return false;
    // Waits for the whole record, since the layer that FindColor asks for may come after the
    // colour.
    polyline.Color = FindColor(polyline.Color);

    while (mPairs.GetLine() && mPairs.Is(0, "VERTEX")) {
        if (!ReadVertex(polyline))
            return false;
    }
    // The pair that ended the loop belongs to what follows. If it were swallowed here, Next would
    // miss an ENDSEC or another entity.
    mPairs.GiveBack();
    if (polyline.Flags & Polyline::eMesh)
        AddGrid(polyline);

    // Any number may stand for a corner.
    const int pointCount = static_cast<int>(mShape.Points.size());
    // Faces may come before the points they name, so this waits for the last vertex. AddFace
    // yields no corner below 0, which leaves the upper end to check: with 5 points, number 6 is
    // kept as corner 5 and its face goes.
    std::erase_if(mShape.Faces, [=](const KDxfFace& face) {
        return std::any_of(face.Corners, face.Corners + face.CornerCount,
                           [=](int corner) { return corner >= pointCount; });
    });
    return true;
}

// Sorts a vertex by its flags. Exactly 128 is a face. In a mesh, bit 8 marks a point of the
// smoothed surface, and the others are points of the grid. Elsewhere only 192 is a point, so the
// vertices of plain lines are dropped.
bool KDxfEntities::ReadVertex(Polyline& polyline) {
    constexpr int kPoint = 192;
    constexpr int kFace = 128;
    constexpr int kSurfacePoint = 8;

    double point[3] = {0, 0, 0};
    int corners[4] = {0, 0, 0, 0};
    int flags = 0;
    int color = polyline.Color;
    bool hasColor = false;
    const bool isComplete = mPairs.ReadItem([&](int code) {
        if (code == 10 || code == 20 || code == 30)
            mPairs.ReadValue(point[code / 10 - 1]);
        else if (code >= 71 && code <= 74)
            mPairs.ReadValue(corners[code - 71]);
        else if (code == 70)
            mPairs.ReadValue(flags);
        else if (code == 62) {
            mPairs.ReadValue(color);
            hasColor = true;
        }
    });
    if (!isComplete)
        return false;

    // A colour taken over from the polyline has been looked up already. A second lookup would turn
    // the 0 that an unusable 300 gave into the layer's colour.
    if (flags == kFace)
        AddFace(corners, hasColor ? FindColor(color) : color);
    else if ((polyline.Flags & Polyline::eMesh) && (flags & kSurfacePoint))
        polyline.SurfacePoints.push_back(ToSdkPoint(point));
    else if ((polyline.Flags & Polyline::eMesh) || flags == kPoint)
        mShape.Points.push_back(ToSdkPoint(point));
    return true;
}

/// Adds a face whose corners are given as the file counts: from 1 on, below 0 where an edge is invisible, and
/// 0 for none.
void KDxfEntities::AddFace(const int (&numbers)[4], int color) {
    KDxfFace face{color, numbers[3] == 0 ? 3 : 4, {}};
    if (std::count(numbers, numbers + 3, 0) > 0)
        return;
    // Both 3 and -3 become 2. Adding 1 before negating keeps the lowest int from overflowing.
    std::transform(numbers, numbers + face.CornerCount, face.Corners,
                   [](int number) { return number < 0 ? 0 - (number + 1) : number - 1; });
    const int* corners = face.Corners;
    if (face.CornerCount == 3 &&
        (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]))
        return;
    if (mAreCornersReversed)
        std::reverse(face.Corners, face.Corners + face.CornerCount);
    mShape.Faces.push_back(face);
}

void KDxfEntities::AddGrid(const Polyline& polyline) {
    const bool isSmoothed = !polyline.SurfacePoints.empty();
    if (isSmoothed)
        mShape.Points = polyline.SurfacePoints;
    const int mCount = isSmoothed ? polyline.SurfaceM : polyline.M;
    const int nCount = isSmoothed ? polyline.SurfaceN : polyline.N;
    // The product is taken in 64 bits, so that huge counts cannot wrap round and pass. Once it
    // passes, getPoint stays within the points.
    if (mCount < 2 || nCount < 2 ||
        std::int64_t(mCount) * nCount > static_cast<std::int64_t>(mShape.Points.size()))
        return;

    const int mEnd = polyline.Flags & Polyline::eClosedM ? mCount : mCount - 1;
    const int nEnd = polyline.Flags & Polyline::eClosedN ? nCount : nCount - 1;
    // Points run along N first: in a grid of 3 × 4, (2, 1) is 2 * 4 + 1 = 9. When M is closed, row
    // 3 wraps to row 0, which makes 9 faces instead of 6 if N is open.
    const auto getPoint = [=](int m, int n) { return m % mCount * nCount + n % nCount; };
    for (int m = 0; m < mEnd; ++m)
        for (int n = 0; n < nEnd; ++n)
            mShape.Faces.push_back(
                {polyline.Color,
                 4,
                 {getPoint(m, n), getPoint(m + 1, n), getPoint(m + 1, n + 1), getPoint(m, n + 1)}});
}

bool KDxfEntities::Read3DFace() {
    double corners[4][3] = {};
    bool hasFourth = false;
    int color = 0;
    const bool isComplete = mPairs.ReadItem([&](int code) {
        if (code == 8)
            mLayer = mPairs.GetWord();
        else if (code == 62)
            mPairs.ReadValue(color);
        else if (code >= 10 && code < 40 && code % 10 < 4) {
            // The last digit picks the corner and the first one the axis: 21 is the y of corner 1.
            mPairs.ReadValue(corners[code % 10][code / 10 - 1]);
            hasFourth = hasFourth || code % 10 == 3;
        }
    });
    if (!isComplete)
        return false;

    // A fourth corner that is missing or repeats a neighbour leaves a triangle.
    KOzaVector4 points[4];
    std::ranges::transform(corners, points, ToSdkPoint);
    const int count = hasFourth && !(points[3] == points[2]) && !(points[3] == points[0]) ? 4 : 3;
    // Any other points that coincide spoil the face. True with an empty shape makes Next pass over
    // it, where false would report an incomplete file.
    for (int i = 0; i < count; ++i) {
        if (std::find(points, points + i, points[i]) != points + i)
            return true;
    }
    if (mAreCornersReversed)
        std::reverse(points, points + count);
    mShape.Points.assign(points, points + count);
    // The points themselves have been reversed where needed, so the corners keep their plain
    // order. For a triangle, the count leaves the fourth one unused.
    mShape.Faces.push_back({FindColor(color), count, {0, 1, 2, 3}});
    return true;
}

bool KDxfEntities::ReadInsert() {
    // Begins with the defaults, so that a scale or rotation that is left out does not come from
    // the insert before.
    mInsert = KDxfInsert();
    const bool isComplete = mPairs.ReadItem([this](int code) {
        if (code == 2)
            mInsert.BlockName = ToKString(mPairs.GetValue());
        else if (code == 10 || code == 20 || code == 30)
            mPairs.ReadValue(mInsert.Place[code / 10 - 1]);
        else if (code >= 41 && code <= 43)
            mPairs.ReadValue(mInsert.Scale[code - 41]);
        else if (code == 50)
            mPairs.ReadValue(mInsert.Rotation);
    });
    // Some programs write 0 for flat drawings.
    if (mInsert.Scale[2] == 0)
        mInsert.Scale[2] = 1;
    return isComplete;
}

} // namespace ozaplugins_200602
