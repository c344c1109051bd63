// KvDbDrawingTables: the symbol tables of a drawing, and the records that every drawing has.
#pragma once

#include "Database/DrawingPart.h"
#include "Objects/NamedId.h"
#include <vector>

// Whether the object is a record that setName refuses to rename, such as layer "0".
bool kvdbHasFixedName(const KvDbObject* record);
// Throws eWrongClass if the successor could not have the id of the object: a block takes only entities, a table only
// its own records, and the drawing itself only tables and a dictionary. Layouts, annotation scales and the markers of
// blocks are only replaced by their like.
void kvdbCheckSuccessor(const KvDbObject* object, const KvDbObject* successor);
// For handOverTo: also throws eWrongClass for the block table, since a new one has no model space, and eInvalidInput if
// a record with a fixed name would be replaced by one of another name.
void kvdbCheckHandOver(const KvDbObject* object, const KvDbObject* successor);
// For swapIdWith: the same, and throws KvError_DuplicateRecordName if a third record has the name of the successor.
void kvdbCheckSwap(const KvDbObject* object, const KvDbObject* successor);
// Whether the object is one of the tables that every drawing must have, or the dictionary of named objects. Older files
// have the VX table in addition.
bool kvdbIsNeeded(const KvDbObject* object);

class KvDbDrawingTables : public KvDrawingPart<KvDbDrawingTables> {
public:
#define KV_SYMBOL_TABLE(Class, getter, id)                                                                             \
  KvDbHardOwnershipId& id() { return m_##id; }
#include "SymbolTables.def"
  // true after the default tables were created or a file was read
  bool isInitialized() const { return !m_blockTableId.isNull(); }
  void createTables(); // creates the tables of a new drawing
  struct Slot {
    const KvChar* className; // for example "KvDbLayerTable"
    KvRxClass* cls;          // null if the class is not registered
    KvDbHardOwnershipId* id;
  };
  std::vector<Slot> slots();                               // one for each table
  KvDbHardOwnershipId* tableId(const KvString& className); // null if no table has this class
  void forgetStandardRecords(); // call this before the tables are replaced, or when a table has other special records
  // Like KvDbDatabase::newRegApp, but accepts any characters, since names in files may be invalid.
  bool addRegApp(const KvString& name);
  KvUInt32 nextRepairNumber() { return ++m_numSymbolRepairs; } // used in the names that KvDbSymUtil repairs
  KvDbObjectId currentVxRecordId; // of the active viewport, as read from a file or set by updateVxTable

private:
#define KV_SYMBOL_TABLE(Class, getter, id) KvDbHardOwnershipId m_##id;
#include "SymbolTables.def"
  KvNamedId m_layerZeroId, m_linetypeContinuousId, m_linetypeByLayerId, m_linetypeByBlockId, m_regAppAcadId;
  KvUInt32 m_numSymbolRepairs = 0;

  friend class KvDbDatabase;
};
