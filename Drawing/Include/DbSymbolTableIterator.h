// KvDbSymbolTableIterator: iterates over the records of a symbol table in the order in which they were added, and keeps
// the table open:
//
//   for (KvDbSymbolTableIteratorPtr it = table->newIterator(); !it->done(); it->step()) use(it->getRecord());
//
// getRecord() throws if the drawing was opened partially and the record cannot be read: its file is damaged, or has
// been changed since. KvDbRecordCollectionView and KvDbRecordIdCollectionView do the same for range-based loops.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbSymbolTable;
class KvDbSymbolTableRecord;
using KvDbSymbolTableRecordPtr = KvSmartPtr<KvDbSymbolTableRecord>;

class KvDbSymbolTableIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbSymbolTableIterator);
  explicit KvDbSymbolTableIterator(const KvDbSymbolTable* table);
  ~KvDbSymbolTableIterator() override;

  virtual void start(bool atBeginning = true, bool skipDeleted = true);
  virtual bool done() const;
  // Moves to the next or, if `forward` is false, to the previous record. Returns false if there is none; a step in the
  // other direction then returns to the last or first record.
  virtual bool step(bool forward = true, bool skipDeleted = true);
  bool seek(const KvDbSymbolTableRecord* record);
  // Moves to the given record, which may be erased. Returns false, and does not move, if it is not in the table.
  virtual bool seek(const KvDbObjectId& id);

  // --- the current record. These functions throw KvError_InvalidIndex if done.
  virtual KvDbObjectId getRecordId() const; // null if the record at this position has been removed from the table
  // Returns null if the record cannot be opened in this mode.
  KvDbSymbolTableRecordPtr getRecord(KvDb::OpenMode mode = KvDb::kForRead, bool openErasedRecord = false) const;

private:
  void skipErased(int direction);
  KvSmartPtr<KvDbSymbolTable> m_pTable;
  KvInt64 m_position = 0; // index in the table's list; negative for the records that precede the list
  bool m_skipsErased = true;
};

using KvDbSymbolTableIteratorPtr = KvSmartPtr<KvDbSymbolTableIterator>;

// A view for one range-based loop, as its iterators share one position. Erased records are skipped.
template<class Entry> class KvDbTableView {
public:
  explicit KvDbTableView(const KvDbSymbolTableIteratorPtr& it) : m_it(it) {}
  class iterator {
  public:
    explicit iterator(const KvDbSymbolTableIteratorPtr& it) : m_it(it) {}
    Entry operator*() const {
      if constexpr (std::is_same_v<Entry, KvDbObjectId>)
        return m_it->getRecordId();
      else
        return m_it->getRecord();
    }
    iterator& operator++() {
      if (!m_it->step()) m_it.release();
      return *this;
    }
    bool operator==(const iterator& other) const { return m_it.get() == other.m_it.get(); }

  private:
    KvDbSymbolTableIteratorPtr m_it; // null at the end
  };
  iterator begin() const { return iterator(m_it->done() ? KvDbSymbolTableIteratorPtr() : m_it); }
  iterator end() const { return iterator(nullptr); }

private:
  KvDbSymbolTableIteratorPtr m_it;
};
using KvDbRecordCollectionView = KvDbTableView<KvDbSymbolTableRecordPtr>;
using KvDbRecordIdCollectionView = KvDbTableView<KvDbObjectId>;
