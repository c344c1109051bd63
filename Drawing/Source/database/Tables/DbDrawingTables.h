// KvDbDrawingTables: the symbol tables of a drawing, and the records that every drawing has.
#pragma once

#include "Database/DrawingPart.h"
#include "Objects/NamedId.h"
#include <vector>

class KvDbDrawingTables : public KvDrawingPart<KvDbDrawingTables> {
public:
#define KV_SYMBOL_TABLE(Class, getter, id)                                                                             \
  KvDbHardOwnershipId& id() { return m_##id; }
#include "SymbolTables.def"
  bool isInitialized() const { return !m_blockTableId.isNull(); } // by its defaults or by a file
  void createTables();                                            // those of a new drawing
  struct Slot {
    const KvChar* className; // as "KvDbLayerTable"
    KvRxClass* cls;          // null while nobody has registered it
    KvDbHardOwnershipId* id;
  };
  std::vector<Slot> slots();                               // one for each table
  KvDbHardOwnershipId* tableId(const KvString& className); // null for a class that is none of theirs
  void forgetStandardRecords();                            // other tables are coming
  bool addRegApp(const KvString& name); // as newRegApp, but whatever characters the name has: files bring such
  KvUInt32 nextRepairNumber() { return ++m_numSymbolRepairs; } // for the names that KvDbSymUtil repairs
  KvDbObjectId currentVxRecordId; // of the active viewport, as a file or updateVxTable left it

private:
#define KV_SYMBOL_TABLE(Class, getter, id) KvDbHardOwnershipId m_##id;
#include "SymbolTables.def"
  KvNamedId m_layerZeroId, m_linetypeContinuousId, m_regAppAcadId;
  KvUInt32 m_numSymbolRepairs = 0;

  friend class KvDbDatabase;
};
