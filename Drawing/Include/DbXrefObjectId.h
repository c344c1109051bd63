// KvDbXrefObjectId: names an object of the drawing, or one inside an external reference: that by the block of the
// reference and the handle which the object has in its own drawing. So it can be stored, and outlasts a reload.
#pragma once

#include "DbObjectId.h"
#include "KvDbHandle.h"

class KvDbBlockTableRecord;
class KvResBuf;

class KvDbXrefObjectId {
public:
  bool isNull() const { return m_id.isNull(); }
  bool isValid() const { return m_id.isValid(); }
  bool isXref() const { return !m_handle.isNull(); }
  bool operator==(const KvDbXrefObjectId& other) const { return m_id == other.m_id && m_handle == other.m_handle; }
  void setNull() { *this = {}; }

  // --- the two kinds; asking for the other one throws eViewInXref
  KvDbObjectId getLocalId() const;
  void setLocalId(const KvDbObjectId& id);
  KvDbObjectId getXrefId(KvDbHandle& handle) const;                        // answers the block
  void setXrefId(const KvDbObjectId& xrefBlock, const KvDbHandle& handle); // eNullObjectId, eNullHandle

  // Loads the reference as kvdbEnsureXrefLoaded does. Null when it is not loaded then, or has no such object.
  KvDbObjectId resolveObjectId() const;

  // --- as five values of a list
  void serializeToResbuf(KvSmartPtr<KvResBuf>& first, KvSmartPtr<KvResBuf>& last) const;
  // `next` is what follows them. Nothing changes when the list ends early, or has other values (eInvalidResBuf).
  void serializeFromResbuf(KvSmartPtr<KvResBuf> start, KvSmartPtr<KvResBuf>& next, const KvDbDatabase* database);
  // Moves `start` on to the first of the five, and then sets `end` to the last. Null: it is not there.
  static void seekToResbuf(KvSmartPtr<KvResBuf>& start, KvSmartPtr<KvResBuf>& end);

private:
  KvDbObjectId m_id;
  KvDbHandle m_handle;
};

// Loads an external reference that nobody has tried to load yet, and answers as KvDbXRefMan::load. Any other block is
// eOk as it is: loaded, unloaded, failed, missing or ordinary.
KvResult kvdbEnsureXrefLoaded(KvDbBlockTableRecord* block);
