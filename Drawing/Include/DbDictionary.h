// KvDbDictionary: a persistent map from names to objects of the drawing. The tree of dictionaries that begins at the
// drawing's named-object dictionary holds whatever has no table of its own. A dictionary owns its entries and forgets
// those that are erased.
//
//   KvDbDictionaryPtr settings = drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
//   KvDbObjectId id = settings->setAt(L"MY_DATA", KvDbXrecord::createObject());
//   for (KvDbDictionaryIterator& entry : *settings) use(entry.name(), entry.objectId());
//
// Names that differ only in case are the same name. One that begins with '*' stands for a new name of the dictionary's
// own:
// "*A1", "*A2" and so on.
#pragma once

#include "DbNextIterator.h"
#include "DbObject.h"
#include "KvRxIterator.h"

class KvDbDictionaryIterator : public KvRxIterator { // keeps the dictionary open
public:
  KV_DECLARE_MEMBERS(KvDbDictionaryIterator);
  KvRxObjectPtr object() const override { return KvRxObjectPtr(getObject(KvDb::kForRead).get()); }
  virtual KvString name() const = 0;
  virtual KvDbObjectPtr getObject(KvDb::OpenMode mode = KvDb::kForRead) const = 0; // null when it cannot be opened
  virtual KvDbObjectId objectId() const = 0;
  virtual bool setPosition(const KvDbObjectId& id) = 0; // false, and the place is as it was, when no entry has the id
};
using KvDbDictionaryIteratorPtr = KvSmartPtr<KvDbDictionaryIterator>;

class KvDbDictionary : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbDictionary, KvDbDictionaryImpl);

  // --- finding
  // null, and eKeyNotFound, without such an entry
  KvDbObjectId getAt(const KvString& name, KvResult* status = nullptr) const;
  // null when there is none or it cannot be opened
  KvDbObjectPtr getAt(const KvString& name, KvDb::OpenMode mode) const;
  bool has(const KvString& name) const;
  bool has(const KvDbObjectId& id) const;
  KvString nameAt(const KvDbObjectId& id) const; // empty when no entry has the id
  KvUInt32 numEntries() const;

  // --- changing
  // Stores the object, which joins the drawing if it is in none yet, and answers its id. An object that had the name is
  // erased. An empty name is as "*". eNullEntry for no object; eNotInDatabase for a new object and a dictionary outside
  // a drawing.
  KvDbObjectId setAt(const KvString& name, KvDbObject* object);
  KvDbObjectId remove(const KvString& name); // the object lives on; null when there is no such entry
  void remove(const KvDbObjectId& id);
  // false: no such entry, or the new name is empty or taken
  bool setName(const KvString& oldName, const KvString& newName);
  // A free name made of a file name without its folder and extension, with "_1", "_2" ... when it is taken; at most
  // maxLength characters. Empty when there is no room for one.
  KvString suggestName(const KvString& text, int maxLength) const;

  // --- walking: in the order of names (kDictSorted), as they were added (kDictById), or the last one first
  KvDbDictionaryIteratorPtr newIterator(KvRx::DictIterType type = KvRx::kDictById) const;
  KvDbNextIteratorWrap<KvDbDictionaryIterator> begin() const {
    return KvDbNextIteratorWrap<KvDbDictionaryIterator>(newIterator());
  }
  KvDbNextIteratorWrap<KvDbDictionaryIterator> end() const { return {}; }

  // --- properties
  bool isTreatElementsAsHard() const; // whoever copies the dictionary copies the entries as well
  void setTreatElementsAsHard(bool hard);
  KvDb::DuplicateRecordCloning mergeStyle() const override;
  virtual void setMergeStyle(KvDb::DuplicateRecordCloning style);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;
  void erased(const KvDbObject* object, bool erasing) override;
  void goodbye(const KvDbObject* object) override;

protected:
  void subClose() override;
  KvResult subGetClassID(void* classId) const override; // some of the standard dictionaries have ids of their own
};
using KvDbDictionaryPtr = KvSmartPtr<KvDbDictionary>;
