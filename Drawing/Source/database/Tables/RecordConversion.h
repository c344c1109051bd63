// What the records of external references need before the records of a drawing are converted one by one.
#pragma once

#include "DbObjectId.h"

// While one lives, the external references whose records have too long names for the version are marked to get short
// names themselves.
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

// When the blocks of a DXF file have been read: each dependent record finds its external reference by its name.
void kvdbAdjustXrefDependenceFromDXF(KvDbDatabase* database);
