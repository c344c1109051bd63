/*
 * Links the gaps of the page map into a binary search tree that is not balanced. The links are
 * plain pointers, while m_nodes owns the nodes, so a node keeps its address until erase or clear,
 * even if the vector moves its contents. insert sets the parent link and the index in m_nodes, and
 * erase relies on both.
 */
#include "GapsTree.h"

#include <utility>

namespace IncSaveNamespace {

GapsTree::Node* GapsTree::insert(KvUInt32 key, PagesMap::iterator entry) {
  Node* const node = m_nodes.emplace_back(new Node{key, entry}).get();
  node->index = m_nodes.size() - 1;
  Node** link = &m_pRoot;
  while (*link) {
    node->parent = *link;
    link = key < node->parent->key ? &node->parent->left : &node->parent->right;
  }
  return *link = node;
}

void GapsTree::replace(Node* node, Node* by) {
  if (by) by->parent = node->parent;
  (!node->parent ? m_pRoot : node->parent->left == node ? node->parent->left : node->parent->right) = by;
}

// The left subtree of a node with two children goes below the smallest node on its right.
void GapsTree::erase(Node* node) {
  if (node->left && node->right) {
    Node* smallest = node->right;
    while (smallest->left) smallest = smallest->left;
    // The smallest node has no left child yet, and the keys moved below it are less than the
    // erased one, so the order holds.
    smallest->left = node->left;
    node->left->parent = smallest;
    replace(node, node->right);
  } else {
    replace(node, node->left ? node->left : node->right);
  }
  // The last node takes over the free place, so nothing has to shift. Its index must change before
  // the swap, while back() is still that node.
  m_nodes.back()->index = node->index;
  std::swap(m_nodes[node->index], m_nodes.back());
  m_nodes.pop_back();
}

void GapsTree::clear() {
  m_pRoot = nullptr;
  m_nodes.clear();
}

GapsTree::Node* GapsTree::find(KvUInt32 key) const {
  Node* node = m_pRoot;
  while (node && node->key != key) node = key < node->key ? node->left : node->right;
  return node;
}

GapsTree::Node* GapsTree::findOnRightSpine(KvUInt32 key) const {
  // With root 40, its right child 90, and 60 to the left of that, a search for 50 returns 90, not
  // 60.
  Node* node = m_pRoot;
  while (node && node->key < key) node = node->right;
  return node;
}

KvUInt64 GapsTree::totalSize() const {
  KvUInt64 sum = 0;
  for (const auto& node : m_nodes) sum += node->entry->size;
  return sum;
}

const GapsTree::Node* GapsTree::end(Node* Node::*side) const {
  const Node* node = m_pRoot;
  while (node && node->*side) node = node->*side;
  return node;
}

void GapsTree::write(const Node& node, KvDwgBytes& out) {
  KvDwgByteWriter(out).u32(node.entry->number, node.entry->size, numberOf(node.parent), numberOf(node.left),
                           numberOf(node.right), 0);
}

} // namespace IncSaveNamespace
