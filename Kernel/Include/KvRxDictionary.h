// KvRxDictionary: a dictionary of runtime objects by name. Every key also has an id, which stays the same until the key
// is removed; the id is then reused. The system registry and the service dictionary hold the objects that the whole
// process shares.
#pragma once

#include "KvRxIterator.h"

class KvRxDictionary : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxDictionary);
  static constexpr KvUInt32 kNoId = 0xFFFFFFFFu;

  virtual void reserve(KvUInt32) {}
  virtual KvRxObjectPtr getAt(KvUInt32 id) const = 0;         // null for an unknown or removed id
  virtual KvRxObjectPtr getAt(const KvString& key) const = 0; // null if there is none
  // Both return the previous value, or null. An unknown id throws eKeyNotFound. An existing key keeps its spelling and
  // id.
  virtual KvRxObjectPtr putAt(KvUInt32 id, KvRxObject* object) = 0;
  virtual KvRxObjectPtr putAt(const KvString& key, KvRxObject* object, KvUInt32* id = nullptr) = 0;
  virtual bool resetKey(KvUInt32 id, const KvString& newKey) = 0; // false for an unknown id
  virtual KvRxObjectPtr remove(KvUInt32 id) = 0;                  // the removed value, or null
  virtual KvRxObjectPtr remove(const KvString& key) = 0;
  virtual bool has(KvUInt32 id) const = 0;                 // true if the id has an object
  virtual bool has(const KvString& key) const = 0;         // true if the key exists, even with a null object
  virtual KvUInt32 idOfKey(const KvString& key) const = 0; // kNoId if there is none
  virtual KvString keyOfId(KvUInt32 id) const = 0;         // throws KvError_InvalidIndex if out of range
  virtual KvUInt32 numEntries() const = 0;
  // The iterator keeps the dictionary alive and locks it only during a step, so entries may be added and removed
  // meanwhile.
  virtual KvSmartPtr<KvRxDictionaryIterator> newIterator(KvRx::DictIterType type = KvRx::kDictSorted) = 0;
  virtual bool caseSensitive() const = 0;
};

KvSmartPtr<KvRxDictionary> kvrxCreateRxDictionary();     // for one thread
KvSmartPtr<KvRxDictionary> kvrxCreateSyncRxDictionary(); // for several threads
KvSmartPtr<KvRxDictionary> kvrxSysRegistry();            // this and the next are null while the root layer is stopped
KvSmartPtr<KvRxDictionary> kvrxServiceDictionary();
