// KvDbXrecord: an object that stores a list of any values in a drawing, under a name in a dictionary. Each value has a
// DXF group code from 1 to 4999, which determines its type:
//
//   KvResBufPtr values = KvResBuf::newRb(1, L"oak");
//   values->last()->setNext(KvResBuf::newRb(40, 2.5));
//   KvDbXrecordPtr data = object->createXrecord(L"MY_MATERIAL");
//   data->setFromRbChain(values);
//   for (KvDbXrecordIterator& item : *data)
//     if (item.curRestype() == 40) use(item.getCurResbuf()->getDouble());
//
// Values with the group codes 5, 105, 1003 and 1005 (handles and layers) are texts. Values that refer to objects are
// returned as handles; KvResBuf::getObjectId converts them to ids. The `database` arguments below are not used.
#pragma once

#include "DbNextIterator.h"
#include "DbObject.h"

class KvDbXrecord;
class KvXDataIterator;

// Iterates over the values of an xrecord, and keeps it open. Changing the values invalidates the iterator.
class KvDbXrecordIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbXrecordIterator);
  explicit KvDbXrecordIterator(const KvDbXrecord* xrecord);
  ~KvDbXrecordIterator() override;

  void start();
  bool done() const;
  bool next();            // returns false at the end; throws eBadTypedData if the data are damaged
  int curRestype() const; // the group code; throws eBadTypedData at the end
  // Returns null at the end, and for a group code without a known type.
  KvResBufPtr getCurResbuf(KvDbDatabase* database = nullptr) const;

private:
  KvSmartPtr<KvDbXrecord> m_pXrecord;
  KvSmartPtr<KvXDataIterator> m_pItems;
};
using KvDbXrecordIteratorPtr = KvSmartPtr<KvDbXrecordIterator>;

class KvDbXrecord : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbXrecord, KvDbXrecordImpl);

  // Opens the xrecord at a path of keys that starts in the extension dictionary of `owner`: the last key is that of the
  // xrecord, and the others are those of nested dictionaries. If the mode is for writing, everything that is missing is
  // created, and a new xrecord gets the merge style `style`; otherwise, returns null if something is missing. The
  // returned xrecord is open for write in both cases. Creating throws eNoDatabase if the owner is not in a database.
  static KvSmartPtr<KvDbXrecord> open(KvDbObject* owner, const KvArray<KvString>& keys, KvDb::OpenMode mode,
                                      KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);
  static KvSmartPtr<KvDbXrecord> open(KvDbObject* owner, const KvString& key, KvDb::OpenMode mode,
                                      KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);

  // --- values
  // These functions replace all values, or append to them. If a value cannot be stored, it is omitted, the others are
  // stored, and the error is returned: eBadTypedData for a group code that is out of range or has no known type,
  // eXdataSizeExceeded for a text of more than 65535 characters. Long binary data are divided into several values.
  KvResult setFromRbChain(const KvResBuf* chain, KvDbDatabase* database = nullptr);
  KvResult appendRbChain(const KvResBuf* chain, KvDbDatabase* database = nullptr);
  // Returns the values as a new list, or null if there are none. If the data are damaged, throws eBadTypedData; if
  // `status` is given, it receives the error instead, and the values before the damage are returned. `status` is not
  // changed on success.
  KvResBufPtr rbChain(KvDbDatabase* database = nullptr, KvResult* status = nullptr) const;
  KvDbXrecordIteratorPtr newIterator(KvDbDatabase* database = nullptr) const;
  KvDbNextIteratorWrap<KvDbXrecordIterator> begin() const {
    return KvDbNextIteratorWrap<KvDbXrecordIterator>(newIterator());
  }
  KvDbNextIteratorWrap<KvDbXrecordIterator> end() const { return {}; }

  // --- copying
  bool isXlateReferences() const; // if true, handles of objects that are copied too are replaced in the copy
  void setXlateReferences(bool translate);
  KvDb::DuplicateRecordCloning mergeStyle() const override;
  virtual void setMergeStyle(KvDb::DuplicateRecordCloning style);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbXrecordPtr = KvSmartPtr<KvDbXrecord>;
