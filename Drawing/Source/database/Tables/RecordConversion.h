// Preparations for the records of xrefs, before the records of a drawing are converted one by one.
#pragma once

#include "DbObjectId.h"

// While such an object exists, xrefs with record names that are too long for the version are marked, so that they get
// short names themselves.
class KvShortXrefNames {
public:
  KvShortXrefNames(KvDbDatabase* database, KvDb::DwgVersion version);
  ~KvShortXrefNames() { unmark(); }
  KvShortXrefNames(const KvShortXrefNames&) = delete;
  KvShortXrefNames& operator=(const KvShortXrefNames&) = delete;

private:
  void unmark();
  KvDbObjectIdArray m_marked;
};

// Call this after the blocks of a DXF file have been read. It finds the xref of each dependent record by its name.
void kvdbAdjustXrefDependenceFromDXF(KvDbDatabase* database);
