// Standard objects that few drawings have; they are looked up by name.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "KvAssert.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Undo/DbTransactImpl.h"

// --- layers

static KvDbObjectId findStandardLayer(const KvDbDatabase* database, const KvString& name, bool createIfNotFound) {
  const KvDbObjectId id = KvDbSymUtil::getLayerId(name, database);
  if (!id.isNull() || !createIfNotFound) return id;
  // Undo must remove the new layer before it restores the name of the other one.
  const bool hadNamesake = implOf<KvDbSymbolTableImpl>(KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject()))
                               ->mayBeRestoredByUndo(name);
  const KvDbSupplyingWrite supplying(database, hadNamesake);
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(name);
  return KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
}

KvDbObjectId KvDbDatabase::getLayerDefpointsId(bool createIfNotFound) const {
  return findStandardLayer(this, KvDbSymUtil::layerDefpointsName(), createIfNotFound);
}

KvDbObjectId KvDbDatabase::getLayerAdskId(KvDb::LayerAdskType type, bool createIfNotFound) const {
  if (type != KvDb::kSystemLightsLayer && type != KvDb::kConstraintsLayer) throw KvError(eInvalidInput);
  return findStandardLayer(this, type == KvDb::kSystemLightsLayer ? layerSystemLightsNameStr : layerConstraintsNameStr,
                           createIfNotFound);
}

// --- entries of the named-object dictionary

static KvDbDictionaryPtr openNamedObjects(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead) {
  return database->getNamedObjectsDictionaryId().safeOpenObject(mode);
}

KvDbObjectId KvDbDatabase::getSectionManager() const { return openNamedObjects(this)->getAt(ACAD_SECTION_MANAGER); }

KvDbDictionaryVarPtr kvDbGetDictionaryVar(const KvDbDatabase* database, const KvString& name, KvDb::OpenMode mode) {
  constexpr KvChar kKey[] = L"AcDbVariableDictionary";
  KvDbDictionaryPtr variables = KvDbDictionary::cast(openNamedObjects(database)->getAt(kKey, KvDb::kForRead));
  KvDbDictionaryVarPtr variable =
      variables.isNull() ? nullptr : KvDbDictionaryVar::cast(variables->getAt(name, KvDb::kForRead));
  if (!variable.isNull())
    return variable->objectId().safeOpenObject(mode); // it exists but cannot be opened now: do not replace it
  if (mode != KvDb::kForWrite) return nullptr;
  if (variables.isNull()) openNamedObjects(database, mode)->setAt(kKey, variables = KvDbDictionary::createObject());
  variable = KvDbDictionaryVar::createObject();
  KvDbDictionaryPtr(variables->objectId().safeOpenObject(mode))->setAt(name, variable);
  return variable;
}

KvString kvPreviousProductInfo(const KvDbDatabase* database, KvString* second, KvString* third) {
  const KvDbXrecordPtr record =
      KvDbXrecord::cast(openNamedObjects(database)->getAt(L"ACAD_CIP_PREVIOUS_PRODUCT_INFO", KvDb::kForRead));
  KvResBufPtr item = kvdbReadableItems(record);
  KvString texts[3];
  size_t count = 0;
  for (; count < std::size(texts) && !item.isNull() && item->restype() == 300; item = item->next())
    texts[count++] = item->getString();
  if (count == std::size(texts) && !item.isNull()) KvAssert("pRb->next().isNull()", __FILE__, __LINE__);
  if (second) *second = texts[1];
  if (third) *third = texts[2];
  return texts[0];
}

// --- names

const KvConstString& KvDbSymUtil::detailViewStyleStandardName(const KvDbDatabase* pDb) {
  KV_ASSERT_ONCE(pDb);
  return pDb && pDb->getMEASUREMENT() == KvDb::kMetric ? standardMetricDictStr : standardImperialDictStr;
}
