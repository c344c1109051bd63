// GapsTree: the unused ranges of a paged DWG file, as a binary search tree by size. The page map stores the tree with
// them. Other programs look there for room, so it is always written completely; the links of a file that is read are
// ignored, and the tree is built anew.
#pragma once

#include "DwgBytes.h"
#include <list>
#include <memory>

namespace IncSaveNamespace {

struct PagesMapEntry { // a page or, with a negative number, a gap
  KvInt32 number;
  KvUInt32 size;
  KvUInt64 place; // in the file. The file does not store it, because pages and gaps follow each other.
  bool isGap() const { return number < 0; }
};
using PagesMap = std::list<PagesMapEntry>; // in the order of the file

class GapsTree {
public:
  struct Node {
    KvUInt32 key;
    PagesMap::iterator entry;
    Node *left = nullptr, *right = nullptr, *parent = nullptr;
    size_t index = 0; // in m_nodes
  };

  Node* insert(KvUInt32 key, PagesMap::iterator entry); // behind all nodes with the same key
  void erase(Node* node);
  void clear();

  Node* find(KvUInt32 key) const; // null if there is no node with exactly this key
  // Returns the first node with at least this key that is reached from the root by links to the right; null if there is
  // none.
  Node* findOnRightSpine(KvUInt32 key) const;

  size_t size() const { return m_nodes.size(); }
  KvUInt64 totalSize() const; // the sum of the sizes of all entries
  KvInt32 numberOfRoot() const { return numberOf(m_pRoot); }
  KvInt32 numberOfSmallest() const { return numberOf(end(&Node::left)); }
  KvInt32 numberOfLargest() const { return numberOf(end(&Node::right)); }
  static void write(const Node& node, KvDwgBytes& out); // as the page map stores it
  const std::vector<std::unique_ptr<Node>>& nodes() const { return m_nodes; }

private:
  static KvInt32 numberOf(const Node* node) { return node ? node->entry->number : 0; }
  const Node* end(Node* Node::*side) const;
  void replace(Node* node, Node* by);

  Node* m_pRoot = nullptr;
  std::vector<std::unique_ptr<Node>> m_nodes;
};

} // namespace IncSaveNamespace
