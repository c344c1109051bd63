// KvDbDictionary: a persistent map from names to objects. The dictionaries of a drawing form a tree, whose root is the
// named-object dictionary; they contain all objects that do not belong to a symbol table. A dictionary owns its
// entries, and removes those that are erased.
//
//   KvDbDictionaryPtr settings = drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
//   KvDbObjectId id = settings->setAt(L"MY_DATA", KvDbXrecord::createObject());
//   for (KvDbDictionaryIterator& entry : *settings) use(entry.name(), entry.objectId());
//
// Names are case-insensitive. For a name that begins with '*', the dictionary generates a new name: "*A1", "*A2" and so
// on.
#pragma once

#include "DbNextIterator.h"
#include "DbObject.h"
#include "KvRxIterator.h"

class KvDbDictionaryIterator : public KvRxIterator { // keeps the dictionary open
public:
  KV_DECLARE_MEMBERS(KvDbDictionaryIterator);
  KvRxObjectPtr object() const override { return KvRxObjectPtr(getObject(KvDb::kForRead).get()); }
  virtual KvString name() const = 0;
  virtual KvDbObjectPtr getObject(KvDb::OpenMode mode = KvDb::kForRead) const = 0; // null if it cannot be opened
  virtual KvDbObjectId objectId() const = 0;
  // Returns false and does not move if no entry has this id, or if it is null.
  virtual bool setPosition(const KvDbObjectId& id) = 0;
};
using KvDbDictionaryIteratorPtr = KvSmartPtr<KvDbDictionaryIterator>;

class KvDbDictionary : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbDictionary, KvDbDictionaryImpl);

  // --- finding. Erased objects are not found by name, though nameAt() and numEntries() know them until they close.
  // Returns null, and sets `status` to eKeyNotFound, if there is no such entry.
  KvDbObjectId getAt(const KvString& name, KvResult* status = nullptr) const;
  // Returns null if there is no such entry or it cannot be opened.
  KvDbObjectPtr getAt(const KvString& name, KvDb::OpenMode mode) const;
  bool has(const KvString& name) const;
  bool has(const KvDbObjectId& id) const;
  KvString nameAt(const KvDbObjectId& id) const; // empty if no entry has this id
  KvUInt32 numEntries() const;

  // --- changing
  // Stores the object under the name and returns its id. The object is added to the database if it is not in one. If
  // another object is stored under this name, it is erased. An empty name is treated like "*". Remove an object from
  // its former name or dictionary first. Throws eNullEntry if `object` is null, eNotInDatabase if neither the object
  // nor the dictionary is in a database, eDifferentDatabase if they are in different ones, and eInvalidOwner if the
  // dictionary belongs to the object.
  KvDbObjectId setAt(const KvString& name, KvDbObject* object);
  KvDbObjectId remove(const KvString& name); // does not erase the object; null if there is no such entry
  void remove(const KvDbObjectId& id);
  // Returns false if there is no such entry, or if newName is empty or in use.
  bool setName(const KvString& oldName, const KvString& newName);
  // Suggests an unused name: the file name in `text` without path and extension, shortened to maxLength characters. If
  // it is in use, "_1", "_2" and so on is appended. Returns an empty string if maxLength leaves no room for that.
  KvString suggestName(const KvString& text, int maxLength) const;

  // --- iteration: sorted by name (kDictSorted), in the order of insertion (kDictById), or in reverse order of
  // insertion
  KvDbDictionaryIteratorPtr newIterator(KvRx::DictIterType type = KvRx::kDictById) const;
  KvDbNextIteratorWrap<KvDbDictionaryIterator> begin() const {
    return KvDbNextIteratorWrap<KvDbDictionaryIterator>(newIterator());
  }
  KvDbNextIteratorWrap<KvDbDictionaryIterator> end() const { return {}; }

  // --- properties
  bool isTreatElementsAsHard() const; // true: cloned into another drawing with its entries
  void setTreatElementsAsHard(bool hard);
  KvDb::DuplicateRecordCloning mergeStyle() const override;
  virtual void setMergeStyle(KvDb::DuplicateRecordCloning style);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;
  void erased(const KvDbObject* object, bool erasing) override;
  void goodbye(const KvDbObject* object) override;

protected:
  void subClose() override;
  KvResult subGetClassID(void* classId) const override; // some standard dictionaries have class ids of their own
};
using KvDbDictionaryPtr = KvSmartPtr<KvDbDictionary>;
