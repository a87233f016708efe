#include "kbaselib/kpolygonsplitter.h"

#include "kbaselib/kgeometry.h"
#include "kbaselib/kxmatrix.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::KTriangulation;

namespace {

using Points = KSdkVector<KOzaVector4>;

Points MakePoints(const std::vector<KOzaVector2>& corners) {
    Points points;
    for (const KOzaVector2& corner : corners)
        points.emplace_back(corner[0], corner[1], 0, 1);
    return points;
}

double GetArea(const Points& points) {
    return GetPolygonNormal(static_cast<int>(points.size()), [&](int i) { return points[i]; })[2] / 2;
}

/// What the triangles of a polygon cover too much or too little, given how it lies on the table and in space.
/// Triangles that all face upwards and have its area together cover each place once.
double FindWrongArea(const Points& flat, const Points& points) {
    KPolygonSplitter splitter;
    const KSdkVector<int>& corners = splitter.Split(points);
    EXPECT_EQ(corners.size(), 3 * (flat.size() - 2));
    double area = 0, covered = 0;
    for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
        const double part = GetArea({flat.at(corners[i]), flat.at(corners[i + 1]), flat.at(corners[i + 2])});
        area += part;
        covered += std::abs(part);
    }
    return std::max(std::abs(area - GetArea(flat)), covered - area);
}

} // namespace

TEST(KPolygonSplitterTest, TrianglesCoverEveryPolygonOnce) {
    std::vector<KOzaVector2> comb = {{0, 0}, {60, 0}};
    std::vector<KOzaVector2> spiral;
    for (int i = 60; i > 0; --i) {
        comb.insert(comb.end(), {{i * 1.0, 9}, {i - 0.5, 1.0 + i % 3}});
        spiral.emplace_back(i * std::cos(i * 0.4), i * std::sin(i * 0.4));
        spiral.emplace(spiral.begin(), (i + 9) * std::cos(i * 0.4), (i + 9) * std::sin(i * 0.4));
    }
    const std::vector<KOzaVector2> polygons[] = {
        // A notch, an arrow, and an L whose inward corner lies on the diagonal.
        {{0, 0}, {2, 0}, {2, 2}, {1.5, 2}, {1.5, 0.5}, {0.5, 0.5}, {0.5, 2}, {0, 2}},
        {{0, 0}, {4, 3}, {0, 6}, {1, 3}},
        {{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}},
        // Straight corners, and several at one place, or nearly.
        {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {1, 1}, {1, 1}, {1, 1}, {0, 1}},
        {{0, 0}, {2, 0}, {1, 1}, {1 + 1e-7, 1 - 2e-7}, {2, 2}, {0, 2}, {-1e-7, 1e-7}},
        // A wall with two windows in a row, each behind a cut, and parts that hold together at their corners.
        {{0, 0},
         {7, 0},
         {7, 3},
         {0, 3},
         {0, 1},
         {1, 1},
         {1, 2},
         {3, 2},
         {3, 1},
         {4, 1},
         {4, 2},
         {6, 2},
         {6, 1},
         {4, 1},
         {3, 1},
         {1, 1},
         {0, 1}},
        {{-1, 3},
         {-1, 4},
         {-2, 5},
         {-3, 4},
         {-2, 3},
         {-1, 3},
         {0, 0},
         {1, 3},
         {2, 3},
         {3, 4},
         {2, 5},
         {1, 4},
         {1, 3},
         {0.5, 2.5},
         {0, 0},
         {-0.5, 2.5}},
        comb,
        spiral,
    };
    for (const auto& polygon : polygons) {
        Points flat = MakePoints(polygon);
        for (std::size_t first = 0; first < flat.size(); ++first) {
            std::ranges::rotate(flat, flat.begin() + 1);
            for (const KOzaVector4& R : {KOzaVector4(), KOzaVector4(90, 0, 0, 0), KOzaVector4(0, 200, 0, 0),
                                         KOzaVector4(35, -50, 75, 0)}) {
                // As it comes from a file with numbers in single precision.
                Points points;
                for (const KOzaVector4& point : flat) {
                    const KOzaVector4 place = KOzaXMatrix({30, -20, 5, 0}, R, {3, 3, 3, 0}).MultT(point);
                    points.emplace_back(float(place[0]), float(place[1]), float(place[2]), 1);
                }
                EXPECT_LE(FindWrongArea(flat, points), 1e-5 * GetArea(flat))
                    << &polygon - polygons << ' ' << first;
            }
            EXPECT_LE(FindWrongArea(flat, flat), 1e-6 * GetArea(flat)) << &polygon - polygons << ' ' << first;
        }
    }

    // Nothing flat is left where it need not be.
    KPolygonSplitter splitter;
    const Points L = MakePoints(polygons[2]);
    const KSdkVector<int>& corners = splitter.Split(L);
    for (std::size_t i = 0; i < corners.size(); i += 3)
        EXPECT_GE(GetArea({L[corners[i]], L[corners[i + 1]], L[corners[i + 2]]}), 0.5);
}

TEST(KPolygonSplitterTest, PolygonsWithoutInwardCornersKeepTheirPattern) {
    Points circle;
    for (int i = 0; i < 200; ++i)
        circle.emplace_back(std::cos(i * 0.03), 7, std::sin(i * 0.03), 1);
    // Rounding must not count, nor what lies on a line or at one place.
    Points sheet = MakePoints({{0, 0}, {0.1, 0.1}, {0.7, 0.7}, {0.9, 0.9}, {0.9, 0.9}, {0, 5}});
    for (KOzaVector4& point : sheet)
        point[2] = 0.3 * point[0];
    KPolygonSplitter splitter;
    for (const Points& points : {circle, sheet, Points(200), Points(3), Points(2), Points()}) {
        std::vector<int> expected(points.size() < 3 ? 0 : 3 * (points.size() - 2));
        KTriangulation(expected.data(), static_cast<int>(points.size()));
        EXPECT_FALSE(splitter.HasInwardCorners(points));
        EXPECT_THAT(splitter.Split(points), testing::ElementsAreArray(expected));
    }
}

TEST(KPolygonSplitterTest, AnyCornersGiveTriangles) {
    constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
    Points star, tangle;
    for (int i = 0; i < 5; ++i)
        star.emplace_back(std::cos(i * 2.513), std::sin(i * 2.513), 0, 1);
    for (int i = 0; i < 3000; ++i)
        tangle.emplace_back(i * 7919 % 1000, i * 104729 % 1000, i % 7, 1);
    KPolygonSplitter splitter;
    for (const Points& points : {star, tangle, MakePoints({{0, 0}, {1, 1}, {1, 0}, {0, 1}}),
                                 MakePoints({{0, 0}, {9, 0}, {1, 1}, {kNone, 2}}),
                                 MakePoints({{0, 0}, {1e300, 0}, {1, 1}, {0, 1e300}}),
                                 MakePoints({{0, 0}, {4, 0}, {4, 4}, {2, 1}, {kNone, 3}})}) {
        const KSdkVector<int>& corners = splitter.Split(points);
        EXPECT_EQ(corners.size(), 3 * (points.size() - 2));
        EXPECT_THAT(corners, testing::Each(testing::AllOf(testing::Ge(0), testing::Lt(points.size()))));
    }
}
