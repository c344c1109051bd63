// Up to three optional pointer-sized values of an owner object. A bit in the owner's flags marks each value that is
// present. A single value is stored in the owner's data word, several values in a linked list that the data word points
// to. The owner derives from this class, supplies flags(), setFlags() and dataWord(), and serialises access.
#pragma once

#include "KvAssert.h"
#include <utility>

template<class Owner> class KvAuxDataBitList {
public:
  static constexpr KvUInt32 kFirstBit = 0x10000, kLastBit = 0x40000, kControlBit = 0x800000;

  // Returns null if there is no such value.
  void* getData(KvUInt32 id, bool remove = false) {
    KV_ASSERT(id >= kFirstBit && id <= kLastBit);
    if (!has(id)) return nullptr;
    if (owner().flags() & kControlBit) {
      void* value = word();
      if (remove) {
        word() = nullptr;
        owner().setFlags(0, id | kControlBit);
      }
      return value;
    }
    Node** link = findLink(id);
    void* value = (*link)->value;
    if (remove) {
      unlink(link);
      owner().setFlags(0, id);
    }
    return value;
  }

  void setData(KvUInt32 id, void* value) {
    KV_ASSERT(id >= kFirstBit && id <= kLastBit);
    const bool direct = owner().flags() & kControlBit;
    if (!has(id) && !direct && !word()) {
      word() = value;
      owner().setFlags(id | kControlBit, id | kControlBit);
    } else if (has(id)) {
      (direct ? word() : (*findLink(id))->value) = value;
    } else {
      if (direct) {
        word() = new Node{word(), nullptr};
        owner().setFlags(0, kControlBit);
      }
      Node** link = findLink(id);
      *link = new Node{value, *link};
      owner().setFlags(id, id);
    }
  }

protected:
  void clearData() {
    if (!(owner().flags() & kControlBit))
      for (Node* node = static_cast<Node*>(word()); node;) delete std::exchange(node, node->next);
    word() = nullptr;
  }

private:
  struct Node {
    void* value;
    Node* next;
  };
  Owner& owner() { return static_cast<Owner&>(*this); }
  void*& word() { return owner().dataWord(); }
  bool has(KvUInt32 id) { return owner().flags() & id; }
  // The link to the node of `id`, or to where it has to be inserted. The list is in ascending order of ids.
  Node** findLink(KvUInt32 id) {
    Node** link = reinterpret_cast<Node**>(&word());
    KvUInt32 bit = kFirstBit;
    for (; bit < id; bit <<= 1)
      if (has(bit) && *link) link = &(*link)->next;
    KV_ASSERT(bit == id);
    return link;
  }
  void unlink(Node** link) {
    delete std::exchange(*link, (*link)->next);
    Node* head = static_cast<Node*>(word());
    if (head && !head->next) {
      word() = head->value;
      delete head;
      owner().setFlags(kControlBit, kControlBit);
    }
  }
};
