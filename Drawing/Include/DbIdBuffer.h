// KvDbIdBuffer: a persistent list of object ids, in the order in which they were added. It may contain an id several
// times. Files do not contain the ids of erased objects.
//
//   buffer->addId(wall);
//   for (KvDbIdBufferIteratorPtr it = buffer->newIterator(); !it->done(); it->next()) use(it->id());
#pragma once

#include "DbObject.h"

class KvDbIdBufferIterator : public KvRxObject { // keeps the buffer open
public:
  virtual void start() = 0;
  virtual bool done() const = 0;
  virtual void next() = 0;
  virtual KvDbObjectId id() const = 0; // null at the end
  // Goes to the first occurrence of the id; returns false, and goes to the end, if there is none.
  virtual bool seek(const KvDbObjectId& id) = 0;
  // Continues with the id after the removed one. Throws eNotOpenForWrite if the buffer is not open for write.
  virtual void removeCurrentId() = 0;
};
using KvDbIdBufferIteratorPtr = KvSmartPtr<KvDbIdBufferIterator>;

class KvDbIdBuffer : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbIdBuffer, KvDbIdBufferImpl);

  void addId(const KvDbObjectId& id);
  void addIds(const KvDbObjectIdArray& ids);
  int numIds() const;
  void removeAll();
  KvDbIdBufferIteratorPtr newIterator() const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbIdBufferPtr = KvSmartPtr<KvDbIdBuffer>;
