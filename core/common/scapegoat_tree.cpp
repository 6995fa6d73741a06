#include "core/common/scapegoat_tree.h"

#include <algorithm>
#include <bit>

namespace Common {
namespace {

using Node = ScapegoatTree::Node;

void RotateLeft(Node** link) {
  Node* node = *link;
  *link = node->right;
  node->right = (*link)->left;
  (*link)->left = node;
}

void RotateRight(Node** link) {
  Node* node = *link;
  *link = node->left;
  node->left = (*link)->right;
  (*link)->right = node;
}

// Every second node of a list along the left links becomes the right child of the one below it.
void Compress(Node** link, uint64_t rotations) {
  for (; rotations; --rotations) {
    RotateRight(link);
    link = &(*link)->left;
  }
}

Node* CutSmallest(Node** link) {
  while ((*link)->left) link = &(*link)->left;
  Node* smallest = *link;
  *link = smallest->right;
  return smallest;
}

}  // namespace

constinit const std::array<uint64_t, ScapegoatTree::kDepths> ScapegoatTree::kSmallestSize = [] {
  std::array<uint64_t, kDepths> sizes{};
  double power = 1;
  for (uint64_t& size : sizes) {
    size = uint64_t(power);
    if (double(size) < power) ++size;
    power *= 1.5;
  }
  return sizes;
}();

Node* ScapegoatTree::TakeNode(uint32_t key) {
  if (!free_) {
    auto& page = pages_.emplace_front();
    std::for_each(page.rbegin(), page.rend(), [this](Node& node) { ReturnNode(&node); });
  }
  Node* node = free_;
  free_ = node->left;
  node->key = key;
  return node;
}

void ScapegoatTree::ReturnNode(Node* node) {
  node->left = free_;
  free_ = node;
}

Node** ScapegoatTree::Insert(Node* node) {
  node->left = node->right = nullptr;
  std::array<Node**, kDepths> path;
  uint32_t depth = 0;
  Node** link = &root_;
  while (*link) {
    path[depth++] = link;
    link = node->key < (*link)->key ? &(*link)->left : &(*link)->right;
  }
  *link = node;
  largest_size_ = std::max(largest_size_, ++size_);
  if (size_ >= kSmallestSize[depth]) return link;

  // The node lies too deep, so some subtree on the way has fewer nodes than its height asks for.
  uint32_t size = 1;
  Node* below = node;
  for (uint32_t height = 1; height < depth; ++height) {
    Node** ancestor = path[depth - height];
    Node* other = (*ancestor)->left == below ? (*ancestor)->right : (*ancestor)->left;
    size += SubtreeSize(other) + 1;
    if (size < kSmallestSize[height]) {
      Rebuild(ancestor, size);
      return Find(node->key);
    }
    below = *ancestor;
  }
  RebuildAll();
  return Find(node->key);
}

Node** ScapegoatTree::Find(uint32_t key) {
  Node** link = &root_;
  while (*link && (*link)->key != key) {
    link = key < (*link)->key ? &(*link)->left : &(*link)->right;
  }
  return *link ? link : nullptr;
}

void ScapegoatTree::Erase(Node** link) {
  Node* node = *link;
  if (!node->right) {
    *link = node->left;
  } else {
    Node* next = CutSmallest(&node->right);
    next->left = node->left;
    next->right = node->right;
    *link = next;
  }
  if (--size_ && size_ <= largest_size_ / 2) RebuildAll();
}

void ScapegoatTree::Clear() {
  root_ = free_ = nullptr;
  size_ = largest_size_ = 0;
  pages_.clear();
}

void ScapegoatTree::RebuildAll() {
  Rebuild(&root_, size_);
  largest_size_ = size_;
}

// Makes the tree a list along the left links first, then folds pairs of it until it is a tree
// again. That needs no memory.
void ScapegoatTree::Rebuild(Node** link, uint32_t size) {
  for (Node** end = link; *end; end = &(*end)->left) {
    while ((*end)->right) RotateLeft(end);
  }
  uint64_t full = std::bit_floor(uint64_t(size) + 1) - 1;  // without the incomplete last level
  Compress(link, size - full);
  while (full > 1) Compress(link, full /= 2);
}

uint32_t ScapegoatTree::SubtreeSize(Node* node) {
  uint32_t size = 0;
  for (Iterator it(node); it.Current(); it.Next()) ++size;
  return size;
}

void ScapegoatTree::Iterator::Begin(Node* root) {
  depth_ = 0;
  Descend(root);
}

void ScapegoatTree::Iterator::Next() {
  Node* node = Current();
  if (node->right) {
    Descend(node->right);
    return;
  }
  while (--depth_ && Current()->right == node) node = Current();
}

void ScapegoatTree::Iterator::Descend(Node* node) {
  for (; node; node = node->left) path_[depth_++] = node;
}

}  // namespace Common
