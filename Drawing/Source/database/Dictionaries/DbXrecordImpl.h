// KvDbXrecordImpl: the values of an xrecord as a byte array in the layout of KvXDataIteratorImpl. Texts in memory are
// UTF-16, except in data of an older file that could not be converted completely.
#pragma once

#include "Objects/DbObjectImpl.h"
#include "DbXrecord.h"
#include "XData/XDataIterator.h"

class KvDbXrecordImpl : public KvDbObjectImpl {
public:
  static int formOf(bool isAnsi) {
    return KvXDataIteratorImpl::kXrecord | (isAnsi ? KvXDataIteratorImpl::kAnsiText : 0);
  }
  const KvBinaryData& items() const { return m_items; }
  bool isAnsi() const { return m_isAnsi; }
  KvXDataIteratorPtr newIterator() { return kvdbNewXDataIterator(&m_items, 0, 0, formOf(m_isAnsi), false); }
  static bool isValidCode(int code); // false for a group code that is out of range or has no known type
  // `items` must be empty. Omits values that cannot be stored, and returns the error of the last one.
  KvResult toItems(const KvResBuf* chain, KvBinaryData& items) const;
  // Converts the texts to the other encoding. Returns eBadTypedData if a value is unreadable; `converted` then contains
  // the values before it. Returns eNameTooLong if a text became too long and was split into several items.
  static KvResult convert(const KvBinaryData& items, bool toAnsi, KvBinaryData& converted);

  bool isSavedAsItIs(const KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) const override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;

  void audit(KvObjectAudit& audit) override;

private:
  bool usesItemList(const KvDbDwgFiler* filer) const;
  void reportOwned(KvDbDwgFiler* filer);
  template<class Use> void forEachReference(KvDbDwgFiler* filer, Use use);

  KvBinaryData m_items;
  bool m_isAnsi = false;
  bool m_translatesReferences = true;
  KvDb::DuplicateRecordCloning m_mergeStyle = KvDb::kDrcIgnore;
  friend class KvDbXrecord;
};
