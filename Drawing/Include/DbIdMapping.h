// KvDbIdMapping: what becomes of each object while objects are copied: the source's id, the copy's, and how the copy
// came about.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbDatabase;
class KvDbIdMappingIter;

namespace KvDb {
enum DeepCloneType : int { kDcSymTableMerge = 4, kDcWblock = 7 }; // what the copying is for; others have no name
}

class KvDbIdPair {
public:
  explicit KvDbIdPair(const KvDbObjectId& key = KvDbObjectId()) : m_key(key) {}
  KvDbIdPair(const KvDbObjectId& key, const KvDbObjectId& value, bool isCloned, bool isOwnerXlated, bool isPrimary)
      : m_key(key), m_value(value), m_isCloned(isCloned), m_isOwnerXlated(isOwnerXlated), m_isPrimary(isPrimary) {}

  const KvDbObjectId& key() const { return m_key; }
  const KvDbObjectId& value() const { return m_value; }  // null while there is none yet
  bool isCloned() const { return m_isCloned; }           // false: the value was there before
  bool isOwnerXlated() const { return m_isOwnerXlated; } // came with its owner, and stays with it
  bool isPrimary() const { return m_isPrimary; }         // named by the caller
  void setKey(const KvDbObjectId& key) { m_key = key; }
  void setValue(const KvDbObjectId& value) { m_value = value; }
  void setCloned(bool on) { m_isCloned = on; }
  void setOwnerXlated(bool on) { m_isOwnerXlated = on; }
  void setPrimary(bool on) { m_isPrimary = on; }
  void set(const KvDbObjectId& key, const KvDbObjectId& value, bool isCloned, bool isOwnerXlated, bool isPrimary) {
    *this = KvDbIdPair(key, value, isCloned, isOwnerXlated, isPrimary);
  }

private:
  KvDbObjectId m_key, m_value;
  bool m_isCloned = false, m_isOwnerXlated = false, m_isPrimary = false;
};

class KvDbIdMapping : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbIdMapping);
  virtual void assign(const KvDbIdPair& pair) = 0; // in place of the key's pair, if any
  // completes the pair of its key; false and unchanged when there is none
  virtual bool lookup(KvDbIdPair& pair) const = 0;
  virtual bool remove(const KvDbObjectId& key) = 0;
  virtual KvSmartPtr<KvDbIdMappingIter> newIterator() = 0;
  virtual KvDbDatabase* destDb() const = 0; // the source's until it is set
  virtual void setDestDb(KvDbDatabase* database) = 0;
  virtual KvDbDatabase* origDb() const = 0;
  virtual KvDbObjectId insertingXrefBlockId() const = 0;
  virtual KvDb::DeepCloneType deepCloneContext() const = 0;
  virtual KvDb::DuplicateRecordCloning duplicateRecordCloning() const = 0;
};
