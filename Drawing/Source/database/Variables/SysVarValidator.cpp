// The checks of variables that depend on objects of the drawing.
#include "SysVarValidator.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingSettings.h"
#include "DbEntityExtensions.h"
#include "DbMLeaderStyle.h"
#include "DbSymbolTable.h"

namespace {

// Tables and dictionaries have separate lists because their getters differ in signature: those of
// dictionaries can also create what is missing. A new target needs a row in one of the lists, or
// kvdbHasReferenceTarget returns false for it.
constexpr struct {
  KvReferenceTarget where;
  KvDbObjectId (KvDbDatabase::*tableId)() const;
} kTables[] = {
    {KvReferenceTarget::kBlock, &KvDbDatabase::getBlockTableId},
    {KvReferenceTarget::kLayer, &KvDbDatabase::getLayerTableId},
    {KvReferenceTarget::kTextStyle, &KvDbDatabase::getTextStyleTableId},
    {KvReferenceTarget::kLinetype, &KvDbDatabase::getLinetypeTableId},
    {KvReferenceTarget::kDimStyle, &KvDbDatabase::getDimStyleTableId},
    {KvReferenceTarget::kUcs, &KvDbDatabase::getUCSTableId},
};

constexpr struct {
  KvReferenceTarget where;
  KvDbObjectId (KvDbDatabase::*dictionaryId)(bool createIfNotFound) const;
} kDictionaries[] = {
    {KvReferenceTarget::kLayout, &KvDbDatabase::getLayoutDictionaryId},
    {KvReferenceTarget::kMLineStyle, &KvDbDatabase::getMLStyleDictionaryId},
    {KvReferenceTarget::kTableStyle, &KvDbDatabase::getTableStyleDictionaryId},
    {KvReferenceTarget::kMLeaderStyle, &KvDbDatabase::getMLeaderStyleDictionaryId},
    {KvReferenceTarget::kMaterial, &KvDbDatabase::getMaterialDictionaryId},
    {KvReferenceTarget::kVisualStyle, &KvDbDatabase::getVisualStyleDictionaryId},
    {KvReferenceTarget::kPlotStyleName, &KvDbDatabase::getPlotStyleNameDictionaryId},
    {KvReferenceTarget::kDetailViewStyle, &KvDbDatabase::getDetailViewStyleDictionaryId},
    {KvReferenceTarget::kSectionViewStyle, &KvDbDatabase::getSectionViewStyleDictionaryId},
};

} // namespace

// Tells whether the id is a present member of the very table or dictionary that `where` names, so
// the id of a layer does not pass as a linetype. Only with `createDictionary` can the call change
// the drawing.
bool kvdbHasReferenceTarget(KvDbDatabase* database, KvReferenceTarget where, const KvDbObjectId& id,
                            bool createDictionary) {
  if (id.isErased()) return false; // tables also contain their erased records
  // a block of an xref is listed too, but is not in this drawing
  if (id.originalDatabase() != database && id.database() != database) return false;
  for (const auto& row : kTables)
    if (row.where == where) {
      const KvDbObjectId table = (database->*row.tableId)();
      return !table.isNull() && KvDbSymbolTablePtr(table.safeOpenObject())->has(id);
    }
  // Without a named-object dictionary there is nothing to hold these dictionaries, so the search
  // ends with false and nothing is created.
  for (const auto& row : kDictionaries)
    if (row.where == where && !database->getNamedObjectsDictionaryId().isNull()) {
      // The guard is given the drawing only if the next call may create the dictionary; a mere
      // lookup writes nothing.
      const KvDbDerivedWrite derived(createDictionary ? database : nullptr);
      const KvDbObjectId dictionary = (database->*row.dictionaryId)(createDictionary);
      return !dictionary.isErased() && KvDbDictionaryPtr(dictionary.safeOpenObject())->has(id);
    }
  return false;
}

// The result is null both if the object cannot be opened and if it is of another class, so callers
// need a single test.
KvSmartPtr<KvDbMLeaderStyle> kvdbOpenMLeaderStyle(const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  return dynamic_cast<KvDbMLeaderStyle*>(object.get());
}

bool kvdbIsMLeaderStyleAnnotative(const KvDbDatabase* database) {
  const KvSmartPtr<KvDbMLeaderStyle> style = kvdbOpenMLeaderStyle(database->getCMLEADERSTYLE());
  return !style.isNull() && style->isAnnotative();
}

// Besides answering, this writes: at the first annotative entity of the model space it sets
// ANNOTATIVEDWG to 0 and returns true. If there is none, the variable keeps its value. Entities in
// other blocks are not looked at.
bool kvdbCheckAnnotativeObjects(KvDbDatabase* database) {
  // Tested first, so that the model space is not asked for in a drawing that has no block table
  // yet.
  if (database->getBlockTableId().isNull()) return false;
  const KvDbBlockTableRecordPtr space = KvDbBlockTableRecord::cast(database->getModelSpaceId().openObject());
  if (space.isNull()) return false;
  for (const KvDbEntityPtr entity : space->entities()) {
    const KvSmartPtr<KvDbAnnotativeObjectPE> extension = KvDbAnnotativeObjectPE::cast(entity);
    // Having the extension is not enough, since it only means that the entity can be asked; its
    // state decides.
    if (extension.isNull() || !extension->annotativeState(entity)) continue;
    KvDbDrawingSettings::of(database).setANNOTATIVEDWG(0);
    return true;
  }
  return false;
}
