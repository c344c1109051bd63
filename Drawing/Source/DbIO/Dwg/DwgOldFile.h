// KvDwgOldFile: the file to which a saver adds the changes of a drawing. It tells which file records of objects stay in
// use.
#pragma once

#include "DwgContainer.h"
#include "DbObjectId.h"
#include <optional>

class KvDbObject;

class KvDwgOldFile {
public:
  // Throws KvError_DwgDamaged unless the stream contains what was last read or saved.
  KvDwgOldFile(KvStreamBuf* stream, const KvDbDatabase* drawing);
  KvDwgContainer& container() const { return *m_pContainer; }

  // Appends the content of the last page of objects, if that is not full, to `records`, so that new records can follow.
  // Returns the size of the section up to that page.
  KvUInt32 takeLastPage(KvDwgBytes& records) const;

  // For an object that has not changed since the file was read or written: returns the position of its file record.
  std::optional<KvUInt32> placeOfUnchanged(const KvDbObject* object);
  // For any other object: returns the position of its old file record if that has the same bytes as the new one.
  std::optional<KvUInt32> replace(KvUInt64 handle, KvDwgByteSpan record);

  // How many bytes of the section with the objects are not used, if it now has this size. Call it after all objects
  // have been written.
  KvUInt64 unusedAfter(KvUInt64 sizeOfObjects) const;

private:
  void compareContents(const KvDbDatabase* drawing);
  bool isOnLayout(const KvDbObject* entity);
  bool mayReferToLost(const KvDbObject* object) const;
  KvUInt32 lengthAt(KvUInt32 place) const; // 0 if there is no file record
  std::optional<size_t> find(KvUInt64 handle);

  std::unique_ptr<KvDwgContainer> m_pContainer;
  KvDwgObjectMap m_map;
  std::vector<bool> m_isKept; // by index in m_map
  size_t m_next = 0;          // objects are mostly written in the order of their handles
  bool m_keepsUnchanged = false;
  bool m_losesObjects = false; // that the old file contains
  KvUInt64 m_usedBefore;
  KvUInt64 m_added = 0; // bytes of new file records
  KvDbObjectId m_lastOwner;
  bool m_isLastOwnerLayout = false;
};
