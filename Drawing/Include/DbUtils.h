// KvDbUtils: records by their place in a table, lineweights by their place in the list of them, as older files store
// both; and small services for objects and lists of ids.
#pragma once

#include "DbObject.h"

class KvDbBlockReference;
class KvDbMlineStyle;
class KvDbSymbolTable;

class KvDbUtils {
public:
  // --- places count from 0. A record that is not in the table is KvError_InvalidKey, a place outside it gives the
  // default
  static long symbolTableRecordIndex(const KvDbSymbolTable* table, const KvDbObjectId& id);
  static long symbolTableRecordIndex(const KvDbSymbolTable* table, const KvString& name);
  static KvDbObjectId symbolTableRecordIdByIndex(const KvDbSymbolTable* table, long index,
                                                 const KvDbObjectId& defaultId);

  // The same for the tables of a drawing, with -1 for a record that is not there; no plot style at a place is the
  // default one.
  static long layerIndexById(const KvDbObjectId& id, const KvDbDatabase* database);
  static long linetypeIndexById(const KvDbObjectId& id, const KvDbDatabase* database);
  static KvDbObjectId layerIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId);
  static KvDbObjectId linetypeIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId);
  static KvDbObjectId plotstyleIdByIndex(KvUInt32 index, const KvDbDatabase* database);

  static KvInt8 lineWeightIndex(KvDb::LineWeight weight);  // -1 for a weight that is not in the list
  static KvDb::LineWeight lineWeightByIndex(KvInt8 index); // by layer for a place outside the list

  // Adds the values to the extended data that the object has for "ACAD". When they become too many, the host is warned
  // and nothing changes.
  static void appendAcadXData(KvDbObject* object, const KvResBufPtr& items);

  // "Standard": two lines, 1 apart. Throws while the entity module is not loaded.
  static KvSmartPtr<KvDbMlineStyle> createDefaultMlineStyle(const KvDbObjectId& linetypeId);

  // An attribute for each definition of the block that is not constant, where the reference shows that.
  static void appendAttributeToBlockRef(KvDbBlockReference* reference, const KvDbObjectId& blockId);

  static void stubPtrArrayToObjectIdsArray(const KvArray<KvDbStub*>& stubs, KvDbObjectIdArray& ids);
  static void objectIdsArrayToStubPtrArray(const KvDbObjectIdArray& ids, KvArray<KvDbStub*>& stubs);
};
