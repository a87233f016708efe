/*
 * Compares two scenes by what they show, not by how they are built. SceneView turns a scene into a
 * flat list of items, RemoveCommon strikes out the pairs that match in whatever order they come,
 * and Describe prints what is left on either side. Items for triangles do not name their mesh, so
 * a format may split or join meshes without making a difference. Taking a view changes the scene a
 * little: it fills layer arrays and drops evaluated results.
 */
#include "tests/ozafilesdk/scenecomparison.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>

namespace ozaplugins_200602 {

namespace {

struct Number {
    double Value;
    // Has to be greater than 0, since GetKey divides by it. It is kept with each number because
    // one item mixes colours with places.
    double Tolerance;
};

/// Something that a scene shows: a text that is the same or not, and numbers that may be nearly the same.
struct Item {
    std::string Text;
    std::vector<Number> Numbers;

    void Add(const double* values, int count, double tolerance) {
        for (int i = 0; i < count; ++i)
            Numbers.push_back({values[i], tolerance});
    }
    // The tolerances are those of this item, not of the other one. Lists of different length are
    // never alike, so a triangle with a material does not match one without.
    bool IsLike(const Item& other) const {
        const auto isNear = [](const Number& a, const Number& b) {
            return std::abs(a.Value - b.Value) <= a.Tolerance;
        };
        return Text == other.Text && std::ranges::equal(Numbers, other.Numbers, isNear);
    }

    // Numbers that are nearly the same give keys no further apart than the range; others hardly ever do.
    double GetKey() const {
        // A value that is off by its whole tolerance moves its term by 1 before weighting, so the
        // weights alone sum up to the range. For two numbers that is 1/1.5 + 1/2.5, about 1.07.
        return Sum([](const Number& number) { return number.Value / number.Tolerance; });
    }
    double GetKeyRange() const {
        return Sum([](const Number&) { return 1; });
    }

private:
    template <typename Term> double Sum(Term term) const {
        double sum = 0;
        // The weight falls with the position, so that the same values in another order get another
        // key: with tolerance 1, the pair 1, 2 gives about 1.47 and 2, 1 about 1.73.
        for (std::size_t i = 0; i < Numbers.size(); ++i)
            sum += term(Numbers[i]) / (i + 1.5);
        return sum;
    }
};

/// The material or texture that layer 0 puts on a polygon; null for none.
template <typename Element> auto FindLook(const KOzaMesh& mesh, int polygon) {
    const KOzaLayer* layer = mesh.GetLayer(0);
    const Element* element = layer ? layer->Get<Element>() : nullptr;
    // Corner 0 speaks for the whole polygon. A missing layer, element or value ends up as -1
    // alike.
    const int index = element ? element->FindCornerValue(mesh.GetCorner(polygon, 0)) : -1;
    return index >= 0 ? element->mDirectArray[index] : nullptr;
}

std::string DescribeImage(const KOzaTexture& texture) {
    const std::filesystem::path path = texture.GetFileName();
    // With a file the bytes are the description, so a copy under another name is the same image.
    // Without one only the last part of the path counts, as folders differ between scenes.
    if (!std::filesystem::is_regular_file(path))
        return path.filename();
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// Takes down what a scene shows.
class SceneView {
public:
    SceneView(KOzaScene& scene, const SceneComparison& comparison) : mComparison(comparison) {
        // FindLook reads the direct arrays, so they have to be filled before the first node is
        // looked at.
        scene.BuildMaterialLayersDirectArray();
        scene.BuildTextureLayersDirectArray();
        // A walk of its own, so that no global matrix is worked out while a node still holds an
        // old result.
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();)
            node->InvalidateEvaluation();
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
            if (comparison.Times.empty())
                AddNode(*node, node->GetGlobalFromDefaultTake(), "");
            // The time goes into the text, so an item only matches one that was taken at the same
            // time.
            for (const KTime time : comparison.Times)
                AddNode(*node, node->GetGlobalFromCurrentTake(time),
                        "at " + std::to_string(time.GetTicks()) + ' ');
        }
    }

    std::vector<Item> Items;

private:
    void AddNode(KOzaNode& node, const KOzaXMatrix& global, const std::string& when) {
        // The root has no parent and is left out.
        if (mComparison.Nodes && node.GetParent()) {
            Item item{when + "node " + std::string(node.GetNameWithoutNameSpacePrefix()), {}};
            // Four rows of three values make 12 numbers; the fourth value of a row is not
            // compared.
            for (int row = 0; row < 4; ++row)
                item.Add(global.GetRow(row), 3, mComparison.PlaceTolerance);
            Items.push_back(item);
        }
        const KOzaMesh* mesh = node.GetMesh();
        for (int polygon = 0; mComparison.Triangles && mesh && polygon < mesh->GetPolygonCount(); ++polygon)
            AddPolygon(*mesh, polygon, global * GetGeometryOffset(node), when);
    }

    void AddPolygon(const KOzaMesh& mesh, int polygon, const KOzaXMatrix& toWorld, const std::string& when) {
        Item look{when + "triangle ", {}};
        const auto* image = mComparison.Images ? FindLook<KOzaLayerElementTexture>(mesh, polygon) : nullptr;
        // Some formats need a texture for what shows none.
        if (image && !*image->GetFileName())
            image = nullptr;
        if (image)
            look.Text += DescribeImage(*image);
        if (const auto* material =
                mComparison.Materials ? FindLook<KOzaLayerElementMaterial>(mesh, polygon) : nullptr) {
            const KOzaColor color = material->GetDiffuse();
            const double numbers[] = {color.mRed, color.mGreen, color.mBlue, material->GetOpacity()};
            look.Add(numbers, 4, mComparison.ColorTolerance);
        }

        // Without an image the corners carry no texture coordinates either, as nothing would show
        // them.
        const std::vector<Item> corners = GetCorners(mesh, polygon, toWorld, image != nullptr);
        // Cuts a fan around corner 0: five corners give 0 1 2, 0 2 3 and 0 3 4. An empty list
        // gives no triangle.
        for (std::size_t i = 2; i < corners.size(); ++i) {
            Item triangle = look;
            for (const Item* corner : {&corners[0], &corners[i - 1], &corners[i]})
                triangle.Numbers.insert(triangle.Numbers.end(), corner->Numbers.begin(),
                                        corner->Numbers.end());
            Items.push_back(triangle);
        }
    }

    /// The corners as the world sees them, from one that is told by its place.
    std::vector<Item> GetCorners(const KOzaMesh& mesh, int polygon, const KOzaXMatrix& toWorld,
                                 bool withUVs) {
        std::vector<Item> corners;
        const KOzaLayer* layer = mesh.GetLayer(0);
        const KOzaLayerElementUV* UVs = withUVs && layer ? layer->GetUVs() : nullptr;
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            Item& corner = corners.emplace_back();
            const KOzaCorner numbers = mesh.GetCorner(polygon, i);
            // Nothing shows what lies outside the points.
            if (numbers.Point < 0 || numbers.Point >= mesh.GetControlPointsCount())
                return {};
            corner.Add(toWorld.MultT(mesh.GetControlPoints()[numbers.Point]), 3, mComparison.PlaceTolerance);
            const int UV = UVs ? UVs->FindCornerValue(numbers) : -1;
            if (UV >= 0)
                corner.Add(UVs->mDirectArray[UV], 2, mComparison.PlaceTolerance);
        }
        // A mirroring matrix turns the corners the other way round. Reversing them makes a
        // mirrored node equal to a mesh whose points were mirrored themselves.
        if (ozaplugins_200602_KBaselib::KmRmirrors(toWorld))
            std::ranges::reverse(corners);
        // Files may start the same polygon at different corners. The one with the largest key
        // comes first, so keys 2, 9, 4 become 9, 4, 2; sorting instead would lose which way the
        // polygon faces.
        std::ranges::rotate(corners, std::ranges::max_element(corners, {}, &Item::GetKey));
        return corners;
    }

    // Only a reference, so the comparison has to outlive the view.
    const SceneComparison& mComparison;
};

/// Takes everything off both lists that the other one has, too.
void RemoveCommon(std::vector<Item>& expected, std::vector<Item>& found) {
    std::multimap<double, Item> candidates;
    for (Item& item : found)
        candidates.emplace(item.GetKey(), std::move(item));

    // A candidate is used up by its match, so numbers count: two equal triangles against one leave
    // one missing.
    std::erase_if(expected, [&](const Item& item) {
        const double key = item.GetKey();
        // The keys only narrow the search to a window of one range either way; IsLike decides.
        const auto end = candidates.upper_bound(key + item.GetKeyRange());
        const auto match = std::find_if(candidates.lower_bound(key - item.GetKeyRange()), end,
                                        [&](const auto& candidate) { return item.IsLike(candidate.second); });
        if (match == end)
            return false;
        candidates.erase(match);
        return true;
    });
    // The items were moved into the map, so only empty shells are left here. The rest comes back
    // in the order of the keys.
    found.clear();
    for (auto& [key, item] : candidates)
        found.push_back(std::move(item));
}

void Describe(std::ostream& text, const char* title, const std::vector<Item>& items) {
    constexpr std::size_t kMostLines = 10;
    for (std::size_t i = 0; i < std::min(items.size(), kMostLines); ++i) {
        // The text may hold a whole image file, so it is cut off after 80 characters.
        text << title << items[i].Text.substr(0, 80) << ':';
        for (const Number& number : items[i].Numbers)
            text << ' ' << number.Value;
        text << '\n';
    }
    // With 13 items, ten are written out and the last line says 3 more.
    if (items.size() > kMostLines)
        text << title << items.size() - kMostLines << " more\n";
}

} // namespace

std::string FindDifferences(KOzaScene& expected, KOzaScene& found, const SceneComparison& comparison) {
    std::vector<Item> missing = SceneView(expected, comparison).Items;
    std::vector<Item> surplus = SceneView(found, comparison).Items;
    // The expected items come first, so it is their tolerances that count.
    RemoveCommon(missing, surplus);
    std::ostringstream text;
    Describe(text, "missing ", missing);
    Describe(text, "surplus ", surplus);
    return text.str();
}

} // namespace ozaplugins_200602
