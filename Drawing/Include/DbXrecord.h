// KvDbXrecord: a list of typed values of any shape, kept in the drawing under a name in a dictionary. Each value has a
// DXF group code from 1 to 4999, which says what it is:
//
//   KvResBufPtr values = KvResBuf::newRb(1, L"oak");
//   values->last()->setNext(KvResBuf::newRb(40, 2.5));
//   KvDbXrecordPtr data = object->createXrecord(L"MY_MATERIAL");
//   data->setFromRbChain(values);
//   for (KvDbXrecordIterator& item : *data)
//     if (item.curRestype() == 40) use(item.getCurResbuf()->getDouble());
//
// Codes of handles and layers (5, 105, 1003, 1005) carry text here. References are kept as handles;
// KvResBuf::getObjectId turns them into ids.
#pragma once

#include "DbNextIterator.h"
#include "DbObject.h"

class KvDbXrecord;
class KvXDataIterator;

class KvDbXrecordIterator : public KvRxObject { // keeps the xrecord open; a change of the values ends its use
public:
  KV_DECLARE_MEMBERS(KvDbXrecordIterator);
  explicit KvDbXrecordIterator(const KvDbXrecord* xrecord);
  ~KvDbXrecordIterator() override;

  void start();
  bool done() const;
  bool next();            // true while an item is current after the step; eBadTypedData where the data are damaged
  int curRestype() const; // the group code
  // null at the end and for a code that carries no value
  KvResBufPtr getCurResbuf(KvDbDatabase* database = nullptr) const;

private:
  KvSmartPtr<KvDbXrecord> m_pXrecord;
  KvSmartPtr<KvXDataIterator> m_pItems;
};
using KvDbXrecordIteratorPtr = KvSmartPtr<KvDbXrecordIterator>;

class KvDbXrecord : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbXrecord, KvDbXrecordImpl);

  // Finds the xrecord that stands under the last key, in the dictionaries named by the others, from the owner's
  // extension dictionary on. Null when something is missing; with a mode for writing all that is missing is made. The
  // xrecord is open for write.
  static KvSmartPtr<KvDbXrecord> open(KvDbObject* owner, const KvArray<KvString>& keys, KvDb::OpenMode mode,
                                      KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);
  static KvSmartPtr<KvDbXrecord> open(KvDbObject* owner, const KvString& key, KvDb::OpenMode mode,
                                      KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);

  // --- values. A buffer that cannot be stored is left out, the others are stored, and the answer tells why:
  // eBadTypedData for a code that carries no value, eXdataSizeExceeded for a text of more than 65535 characters. Long
  // binary data become several items.
  KvResult setFromRbChain(const KvResBuf* chain, KvDbDatabase* database = nullptr);
  KvResult appendRbChain(const KvResBuf* chain, KvDbDatabase* database = nullptr);
  // A new list, null when there are no values. Damaged data: what comes before them, and eBadTypedData in status or
  // thrown.
  KvResBufPtr rbChain(KvDbDatabase* database = nullptr, KvResult* status = nullptr) const;
  KvDbXrecordIteratorPtr newIterator(KvDbDatabase* database = nullptr) const;
  KvDbNextIteratorWrap<KvDbXrecordIterator> begin() const {
    return KvDbNextIteratorWrap<KvDbXrecordIterator>(newIterator());
  }
  KvDbNextIteratorWrap<KvDbXrecordIterator> end() const { return {}; }

  // --- copying
  bool isXlateReferences() const; // references follow what is copied along
  void setXlateReferences(bool translate);
  KvDb::DuplicateRecordCloning mergeStyle() const override;
  virtual void setMergeStyle(KvDb::DuplicateRecordCloning style);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbXrecordPtr = KvSmartPtr<KvDbXrecord>;
