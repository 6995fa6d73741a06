#pragma once

#include <array>
#include <cstdint>
#include <forward_list>

namespace Common {

// A search tree of 32-bit keys for very many small nodes: they carry no balance and come from pages
// of 1,024. A subtree is rebuilt when a new node lies too deep in it, and the whole tree when half
// of it was erased. Each key should be in the tree once.
class ScapegoatTree {
 public:
  struct Node {
    Node* left;  // the next free node while the node is free
    Node* right;
    uint32_t key;
  };
  class Iterator;

  ScapegoatTree() = default;
  ScapegoatTree(const ScapegoatTree&) = delete;
  ScapegoatTree& operator=(const ScapegoatTree&) = delete;

  // Nodes belong to the tree's pages, whether they are linked or not.
  Node* TakeNode(uint32_t key);
  void ReturnNode(Node* node);

  // Links are the pointers to a node in its parent or at the root; the next change of the tree may
  // move them.
  Node** Insert(Node* node);
  Node** Find(uint32_t key);  // null when there is none
  void Erase(Node** link);    // the node stays with the caller, who returns it
  void Clear();

  Node* Root() const { return root_; }
  uint32_t Size() const { return size_; }

  // Makes a subtree of `size` nodes as flat as it can be.
  static void Rebuild(Node** link, uint32_t size);
  static uint32_t SubtreeSize(Node* node);

  // The smallest tree that may have a node at each depth: 1.5 to the power of the depth, rounded
  // up. No tree with a 32-bit size reaches the last depth.
  static constexpr uint32_t kDepths = 56;
  static const std::array<uint64_t, kDepths> kSmallestSize;

 private:
  void RebuildAll();

  Node* root_ = nullptr;
  uint32_t size_ = 0;
  uint32_t largest_size_ = 0;  // since all was rebuilt
  std::forward_list<std::array<Node, 1024>> pages_;
  Node* free_ = nullptr;
};

// Goes through a subtree by ascending keys.
class ScapegoatTree::Iterator {
 public:
  explicit Iterator(Node* root) { Begin(root); }
  void Begin(Node* root);
  void Next();
  Node* Current() const { return depth_ ? path_[depth_ - 1] : nullptr; }

 private:
  void Descend(Node* node);  // to the smallest key below it

  std::array<Node*, kDepths> path_;  // from the root to the current node
  uint32_t depth_;
};

}  // namespace Common
