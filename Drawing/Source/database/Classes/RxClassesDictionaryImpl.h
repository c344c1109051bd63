// KvRxClassesDictionaryImpl: the class list of a drawing. The id of an entry is the number of the class in files, minus
// 500. Files store this number as the type of an object, so a class keeps its number, and numbers that become free
// within the list are not reused. A class may have several numbers; its name then refers to the newest.
#pragma once

#include "KvRxDictionaryImpl.h"
#include "ProxyClass.h"
#include <atomic>

class KvRxClassesDictionaryImpl : public KvRxDictionaryImpl<KvString::lessnocase, KvSharedMutex> {
public:
  static constexpr KvUInt32 kFirstNumber = 500, kLastNumber = 32767;

  // --- adding. The list contains copies of the class data, which remain when the application that defines the class is
  // unloaded.
  bool addNew(KvRxClass* cls); // with the next number; returns false and does nothing if the name is in the list
  // Adds the class with the given number, or the next one if it is 0. If the name is already in the list, the class in
  // the list gets the new number. Throws eOutOfRange if the number is not between the two constants above, and
  // eDuplicateKey if it is less than the next number.
  void add(KvRxClass* cls, KvUInt32 number = 0);

  // --- removing. A removed entry remains as an empty one, unless it is the last. Both functions return the class, or
  // null if there is none.
  KvRxObjectPtr remove(KvUInt32 id) override; // throws KvError_InvalidIndex after the last entry
  KvRxObjectPtr remove(const KvString& name) override;
  bool resetKey(KvUInt32 id, const KvString& newKey) override;
  void clear(); // numbering restarts

  KvUInt32 numEntries() const override; // including empty entries

  // --- a copy of the whole list, to restore it after a failure
  struct State {
    std::vector<Item> items;
    KvNameIndex<KvString::lessnocase> index;
  };
  State state() const;
  void restore(State&& state);

private:
  // Must be called with the writer lock held.
  void append(KvRxClass* cls, KvUInt32 number);
  KvRxObjectPtr takeOut(KvUInt32 id);
  KvUInt32 nextNumber() const { return kFirstNumber + static_cast<KvUInt32>(m_items.size()); }
  void remember(const KvString& listedName);

  // A cache for long runs of objects of one class. It compares the address of the name that was searched for last;
  // m_lastName keeps that text alive, so no other name can have the same address.
  KvString m_lastName;
  std::atomic<const KvChar*> m_pLastText{nullptr};
};
