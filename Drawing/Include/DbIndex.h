// KvDbIndex: the base class of indexes, which find entities of a block for a filter. A block keeps its indexes in its
// extension dictionary. They are brought up to date only by KvDbIndexFilterManager::updateIndexes, which the
// application calls:
//
//   class PipeIndex : public KvDbIndex {
//     void rebuildFull(KvDbIndexUpdateData* data) override { readAll(data->objectBeingIndexedId()); }
//     void rebuildModified(KvDbBlockChangeIterator* changes) override {
//       for (changes->start(); !changes->done(); changes->next()) readAgain(changes->id());
//     }
//   };
//   KvDbIndexFilterManager::addIndex(block, pipes);
//   KvDbIndexFilterManager::updateIndexes(database);
//
// rebuildModified is called instead of rebuildFull if KvDbDatabase::indexingMode() contains the value 2 and the index
// was up to date when the list of changes began.
#pragma once

#include "DbDate.h"
#include "DbObject.h"

class KvDbBlockChangeIterator;
class KvDbFilter;
class KvDbFilteredBlockIterator;
class KvDbIndexUpdateData;

class KvDbIndex : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbIndex, KvDbIndexImpl);

  // --- the last update, in local time or, with U, in universal time
  KvDbDate lastUpdatedAt() const;
  void setLastUpdatedAt(const KvDbDate& date);
  KvDbDate lastUpdatedAtU() const;
  void setLastUpdatedAtU(const KvDbDate& date);
  bool isUptoDate() const; // not older than the database's TDUPDATE; false outside a database

  // Returns an iterator over the entities that the filter accepts, or null if the index cannot be used for it. The
  // default implementation throws eNotImplemented.
  virtual KvSmartPtr<KvDbFilteredBlockIterator> newIterator(const KvDbFilter* filter) const;
  virtual void rebuildFull(KvDbIndexUpdateData*) {}

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  virtual void rebuildModified(KvDbBlockChangeIterator*) {}
  friend class KvDbBlockChanges;
};
using KvDbIndexPtr = KvSmartPtr<KvDbIndex>;
