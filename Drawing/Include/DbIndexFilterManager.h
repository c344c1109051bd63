// KvDbIndexFilterManager: adds indexes to blocks and filters to block references, finds and removes them:
//
//   KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
//   clip->setDefinition({{0, 0}, {4, 3}}, KvGeVector3d::kZAxis);
//   KvDbIndexFilterManager::addFilter(house, clip);
//
// They are stored in the extension dictionary of their owner, which must be open for write to add or remove one. An
// index or filter has only one owner: adding it to a second one throws eAlreadyInDb. Add a clone() instead.
#pragma once

#include "DbFilter.h"
#include "DbIndex.h"

class KvDbBlockReference;
class KvDbBlockTableRecord;

namespace KvDbIndexFilterManager {

// Brings all indexes of all blocks up to date. If the system variable INDEXCTL is 1 or 3, model space gets a layer
// index; otherwise its layer index is removed. Call it as often as walks by layer shall be fast.
void updateIndexes(KvDbDatabase* database);

// --- indexes of a block. A class matches exactly, not its derived classes. Positions count from 0, in the order of
// adding. These functions return null if there is no such index. removeIndex removes only the first one of the class.
void addIndex(KvDbBlockTableRecord* block, KvDbIndex* index);
void removeIndex(KvDbBlockTableRecord* block, const KvRxClass* indexClass);
KvDbIndexPtr getIndex(const KvDbBlockTableRecord* block, const KvRxClass* indexClass,
                      KvDb::OpenMode mode = KvDb::kForRead);
KvDbIndexPtr getIndex(const KvDbBlockTableRecord* block, int position, KvDb::OpenMode mode = KvDb::kForRead);
int numIndexes(const KvDbBlockTableRecord* block);

// --- filters of a block reference, in the same way. A second KvDbSpatialFilter replaces the first one.
void addFilter(KvDbBlockReference* reference, KvDbFilter* filter);
void removeFilter(KvDbBlockReference* reference, const KvRxClass* filterClass);
KvDbFilterPtr getFilter(const KvDbBlockReference* reference, const KvRxClass* filterClass,
                        KvDb::OpenMode mode = KvDb::kForRead);
KvDbFilterPtr getFilter(const KvDbBlockReference* reference, int position, KvDb::OpenMode mode = KvDb::kForRead);
int numFilters(const KvDbBlockReference* reference);

} // namespace KvDbIndexFilterManager
