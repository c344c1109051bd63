// KvDbXrefObjectId: identifies an object of the drawing itself or of one of its xrefs. An object of an xref is
// identified by the xref's block and the handle of the object in its own drawing. Such an id can be stored in a file,
// and remains valid when the xref is reloaded.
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

  // --- the two kinds. getLocalId throws eViewInXref if isXref() is true, and getXrefId if it is false.
  KvDbObjectId getLocalId() const;
  void setLocalId(const KvDbObjectId& id);
  KvDbObjectId getXrefId(KvDbHandle& handle) const; // returns the id of the xref's block
  // Throws eNullObjectId or eNullHandle if an argument is null.
  void setXrefId(const KvDbObjectId& xrefBlock, const KvDbHandle& handle);

  // Returns the id of the object. Loads the xref first if that has not been tried yet (see kvdbEnsureXrefLoaded).
  // Returns null if the xref is not loaded or has no such object.
  KvDbObjectId resolveObjectId() const;

  // --- conversion to and from five consecutive values of a list
  void serializeToResbuf(KvSmartPtr<KvResBuf>& first, KvSmartPtr<KvResBuf>& last) const;
  // `next` receives the value behind the five. If the list ends too early, `next` is null and the id is unchanged.
  // Throws KvError_InvalidResBuf, also without changing the id, if the list contains unexpected values.
  void serializeFromResbuf(KvSmartPtr<KvResBuf> start, KvSmartPtr<KvResBuf>& next, const KvDbDatabase* database);
  // Searches the list from `start` on, and sets `start` and `end` to the first and the last of the five values. A value
  // that is not found is set to null; `end` is not changed if there is no first value.
  static void seekToResbuf(KvSmartPtr<KvResBuf>& start, KvSmartPtr<KvResBuf>& end);

private:
  KvDbObjectId m_id;
  KvDbHandle m_handle;
};

// Loads the xref of the block if that has not been tried yet, and returns the result of KvDbXRefMan::load. In all other
// cases it does nothing and returns eOk: if the xref is loaded or was unloaded, if loading it has failed before, and if
// the block is not an xref.
KvResult kvdbEnsureXrefLoaded(KvDbBlockTableRecord* block);
