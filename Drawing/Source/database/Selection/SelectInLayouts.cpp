// Selecting all entities of a drawing that a filter accepts.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbSelectionSetImpl.h"
#include "SelectionFiltering.h"

// Lists the blocks of the layouts, or just model space and paper space if the drawing has no
// dictionary of layouts.
static KvDbObjectIdArray spacesOf(const KvDbDatabase* database) {
  const KvDbObjectId layouts = database->getLayoutDictionaryId(false);
  if (layouts.isNull()) return {database->getModelSpaceId(), database->getPaperSpaceId()};
  KvDbObjectIdArray spaces;
  const KvDbDictionaryPtr dictionary = layouts.safeOpenObject();
  for (KvDbDictionaryIterator& entry : *dictionary)
    spaces.append(KvDbLayoutPtr(entry.objectId().safeOpenObject())->getBlockTableRecordId());
  return spaces;
}

// A null database ends in createObject with eNoDatabase, before any space is looked up.
KvDbSelectionSetPtr KvDbSelectionSet::select(const KvDbDatabase* database, const KvRxObject* filter) {
  const KvDbDatabasePtr kept(database); // the filter may release it
  const KvDbSelectionSetPtr selected = createObject(database);
  KvSelectionFiltering filtering(filter, database);
  KvDbObjectIdArray accepted;
  for (const KvDbObjectId& space : spacesOf(database)) {
    // Leaves out a whole space that the filter cannot accept, without opening its block.
    if (!filtering.mayAcceptIn(space == database->getModelSpaceId())) continue;
    const KvDbBlockTableRecordPtr block = space.safeOpenObject();
    for (const KvDbObjectIteratorPtr it = block->newIterator(); !it->done(); it->step())
      if (const KvDbObjectId id = it->objectId(); filtering.accepts(id)) accepted.append(id);
  }
  // The ids are collected first and added in one call, so the set can reserve its space once. They
  // follow the order of the spaces, and within a space that of its block.
  selected->append(accepted);
  return selected;
}
