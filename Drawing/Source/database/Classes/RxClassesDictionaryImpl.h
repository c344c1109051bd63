// KvRxClassesDictionaryImpl: the class list of a drawing. An entry's id is the class's number in files, less 500.
// Objects in files carry the number as their type, so a class keeps it, and a number that became free in the middle is
// not given out again. One class may have several numbers; its name finds the newest.
#pragma once

#include "KvRxDictionaryImpl.h"
#include "ProxyClass.h"
#include <atomic>

class KvRxClassesDictionaryImpl : public KvRxDictionaryImpl<KvString::lessnocase, KvSharedMutex> {
public:
  static constexpr KvUInt32 kFirstNumber = 500, kLastNumber = 32767;

  // --- adding. The list keeps a description of the class, which outlives the application that defines it.
  bool addNew(KvRxClass* cls); // under the next number; false when its name is listed: nothing happens
  // When the name is listed, the listed class gets the new number. 0 stands for the next one; eOutOfRange outside the
  // two above, eDuplicateKey for a number that lies before the next one.
  void add(KvRxClass* cls, KvUInt32 number = 0);

  // --- removing leaves an empty entry, unless it is the last. Null when the name is not listed any more.
  KvRxObjectPtr remove(KvUInt32 id) override; // KvError_InvalidIndex behind the last entry
  KvRxObjectPtr remove(const KvString& name) override;
  bool resetKey(KvUInt32 id, const KvString& newKey) override;
  void clear(); // the numbers start again

  KvUInt32 numEntries() const override; // with the empty ones

  // --- the whole list, to put it back after a failure
  struct State {
    std::vector<Item> items;
    KvNameIndex<KvString::lessnocase> index;
  };
  State state() const;
  void restore(State&& state);

private:
  // These run under the writer's lock.
  void append(KvRxClass* cls, KvUInt32 number);
  KvRxObjectPtr takeOut(KvUInt32 id);
  KvUInt32 nextNumber() const { return kFirstNumber + static_cast<KvUInt32>(m_items.size()); }
  void remember(const KvString& listedName);

  // Objects come in long rows of one class. The name that was asked for last is known by the address of its text, which
  // no other name can have while this copy shares it.
  KvString m_lastName;
  std::atomic<const KvChar*> m_pLastText{nullptr};
};
