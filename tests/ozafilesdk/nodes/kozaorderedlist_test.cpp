/*
 * Runs two containers through long random sequences and compares them with plain vectors that are
 * kept in step. The ordered list must agree on membership, count, index and order, and the name
 * index on which object is the nth of a name. The fixed seeds make a failure repeatable.
 */
#include "ozafilesdk/nodes/kozaorderedlist.h"

#include "ozafilesdk/nodes/kozanameindex.h"
#include "scenefixture.h"

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

namespace ozaplugins_200602 {
namespace {

struct Item {
    // The list reaches this through the member pointer in its template arguments.
    KOzaPlace Place;
};

TEST(KOzaOrderedListTest, KeepsTheOrderWhateverIsRemoved) {
    std::mt19937 random(1);
    // Never resized, so the item pointers held by the list and by the model stay valid.
    std::vector<Item> items(200);
    std::vector<Item*> expected;
    KOzaOrderedList<Item, &Item::Place> list;
    for (int step = 0; step < 20000; ++step) {
        // Each step toggles one item: an absent one is added at the end, a present one is refused
        // by Add and then removed.
        Item* item = &items[random() % items.size()];
        const auto found = std::find(expected.begin(), expected.end(), item);
        ASSERT_EQ(list.Contains(item), found != expected.end());
        if (found == expected.end()) {
            ASSERT_TRUE(list.Add(item));
            expected.push_back(item);
        } else {
            ASSERT_FALSE(list.Add(item));
            ASSERT_TRUE(list.Remove(item));
            expected.erase(found);
        }
        ASSERT_EQ(list.GetCount(), static_cast<int>(expected.size()));
        // The comparison of the whole order walks the list, so it runs on every seventh step only.
        // The test for empty also keeps the modulo below from dividing by zero.
        if (step % 7 == 0 && !expected.empty()) {
            const int index = random() % expected.size();
            ASSERT_EQ(list.GetAt(index), expected[index]);
            ASSERT_EQ(list.GetIndex(expected[index]), index);
            ASSERT_TRUE(std::equal(list.begin(), list.end(), expected.begin(), expected.end()));
        }
    }
}

class KOzaNameIndexTest : public SceneTest {};

TEST_F(KOzaNameIndexTest, FollowsRenamedAndDestroyedObjects) {
    std::mt19937 random(2);
    std::vector<std::unique_ptr<Swatch>> objects;
    KOzaNameIndex index;
    for (int step = 0; step < 3000; ++step) {
        const char* names[] = {"a", "b", "A", "long name", ""};
        const char* name = names[random() % std::size(names)];
        if (objects.size() < 40 && random() % 3 == 0) {
            objects.push_back(std::make_unique<Swatch>(*mManager, name));
            index.Add(*objects.back());
        } else if (!objects.empty() && random() % 4 == 0) {
            // The index is not told of this or of the renaming below; it has to notice both by
            // itself.
            objects.erase(objects.begin() + random() % objects.size());
        } else if (!objects.empty()) {
            objects[random() % objects.size()]->SetName(name);
        }

        // The vector keeps the order of addition, so its nth match must be the nth match of the
        // index. With three matches, 0 to 2 give the objects and 3 gives null.
        int count = 0;
        for (const auto& object : objects) {
            if (KString(name) == object->GetName()) {
                ASSERT_EQ(index.Find(name, count++), object.get());
            }
        }
        ASSERT_EQ(index.Find(name, count), nullptr);
    }
}

} // namespace
} // namespace ozaplugins_200602
