#include "core/common/scapegoat_tree.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace {

using Common::ScapegoatTree;

uint32_t Height(const ScapegoatTree::Node* node) {
  return node ? 1 + std::max(Height(node->left), Height(node->right)) : 0;
}

std::vector<uint32_t> Keys(const ScapegoatTree& tree) {
  std::vector<uint32_t> keys;
  for (ScapegoatTree::Iterator it(tree.Root()); it.Current(); it.Next()) {
    keys.push_back(it.Current()->key);
  }
  return keys;
}

TEST(ScapegoatTree, AgreesWithASetAndStaysFlat) {
  ScapegoatTree tree;
  std::set<uint32_t> expected;
  std::mt19937 random(1);
  size_t largest = 0;  // an upper bound of what the depth may follow
  for (int i = 0; i < 100000; ++i) {
    // Waves, so that the tree grows to more than a page of nodes and shrinks again.
    const bool growing = i / 5000 % 2 == 0;
    const uint32_t key = random() % 4000;
    if (growing) {
      if (!expected.insert(key).second) continue;
      ScapegoatTree::Node* node = tree.TakeNode(key);
      ASSERT_EQ(*tree.Insert(node), node);
      largest = std::max(largest, expected.size());
      ASSERT_GE(largest, ScapegoatTree::kSmallestSize[Height(tree.Root()) - 1]);
    } else {
      ScapegoatTree::Node** link = tree.Find(key);
      ASSERT_EQ(link != nullptr, expected.erase(key) == 1);
      if (!link) continue;
      ScapegoatTree::Node* node = *link;
      tree.Erase(link);
      tree.ReturnNode(node);
    }
    ASSERT_EQ(tree.Size(), expected.size());
    if (i % 100 == 0) {
      ASSERT_EQ(Keys(tree), std::vector(expected.begin(), expected.end()));
    }
  }
  tree.Clear();
  EXPECT_EQ(tree.Root(), nullptr);
}

TEST(ScapegoatTree, AscendingKeysMakeNoList) {
  ScapegoatTree tree;
  for (uint32_t key = 1; key <= 3000; ++key) {
    tree.Insert(tree.TakeNode(key));
    ASSERT_GE(key, ScapegoatTree::kSmallestSize[Height(tree.Root()) - 1]);
  }
  // Half of the tree gone: what is left is as flat as it can be.
  while (tree.Size() > 1500) tree.Erase(tree.Find(tree.Root()->key));
  EXPECT_EQ(Height(tree.Root()), 11u);
}

}  // namespace
