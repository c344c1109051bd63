#include "VisualStyleUse.h"

#include "Database/DbDatabaseState.h"
#include "DbAbstractViewTable.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbRoot/KvHandleTree.h"
#include "DbViewport.h"
#include "DbVisualStyle.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Filers/IdFiler.h"
#include "Objects/Conversion.h"

bool isAnonymousVisualStyle(const KvDbVisualStyle* style) {
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(style->ownerId().openObject());
  return !owner.isNull() && owner->nameAt(style->objectId()).c_str()[0] == L'*';
}

static bool usesStyle(const KvDbPlotSettings* setup, const KvDbObjectId& style, const KvDbObjectId& apartFrom) {
  const KvDbLayoutPtr layout = KvDbLayout::cast(setup);
  for (const KvDbObjectId& id : layout.isNull() ? KvDbObjectIdArray() : layout->getViewportArray()) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    if (viewport.isNull()) continue;
    if ((id != apartFrom && viewport->visualStyle() == style) || viewport->shadePlotId() == style) return true;
  }
  return setup->shadePlotId() == style;
}

static bool isInUseByView(const KvDbDatabase* database, const KvDbObjectId& style, const KvDbObjectId& apartFrom) {
  for (const KvDbObjectId& tableId : {database->getViewportTableId(), database->getViewTableId()}) {
    const KvDbSymbolTablePtr table = tableId.openObject();
    if (table.isNull()) continue;
    for (const KvDbObjectId& id : table->ids()) {
      const KvSmartPtr<KvDbAbstractViewTableRecord> view = KvDbAbstractViewTableRecord::cast(id.openObject());
      if (!view.isNull() && id != apartFrom && view->visualStyle() == style) return true;
    }
  }
  for (const KvDbObjectId& id :
       {database->getLayoutDictionaryId(false), database->getPlotSettingsDictionaryId(false)}) {
    const KvDbDictionaryPtr setups = KvDbDictionary::cast(id.openObject());
    if (setups.isNull()) continue;
    for (KvDbDictionaryIterator& entry : *setups)
      if (const KvDbPlotSettingsPtr setup = KvDbPlotSettings::cast(entry.getObject());
          !setup.isNull() && usesStyle(setup, style, apartFrom))
        return true;
  }
  return false;
}

// --- all references

namespace {

struct VisualStyleFinder : KvStaticRxObject<KvIdFiler> {
  explicit VisualStyleFinder(KvDbDatabase* database) : drawing(database) {}
  KvDbDatabase* database() const override { return drawing; }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    const bool isPointer = kind == KvDb::kSoftPointerRef || kind == KvDb::kHardPointerRef;
    if (isPointer && !id.isErased() && id != owner && id.objectClass()->isDerivedFrom(KvDbVisualStyle::desc()))
      found.insert(id);
  }
  KvDbDatabase* drawing;
  KvDbObjectId owner; // of the object that is being written
  std::set<KvDbStub*> found;
};

// The styles to which variables refer, or objects except `apartFrom`.
std::set<KvDbStub*> referencedStyles(const KvDbDatabase* database, const KvDbObjectId& apartFrom) {
  VisualStyleFinder finder(const_cast<KvDbDatabase*>(database));
  database->dwgOutFields(&finder); // the variables
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    const KvDbObjectPtr object = id == apartFrom ? nullptr : id.openObject();
    if (object.isNull()) continue;
    finder.owner = object->ownerId();
    object->dwgOut(&finder); // also the extended data
  }
  return std::move(finder.found);
}

} // namespace

const std::set<KvDbStub*>& KvDbConversion::referencedVisualStyles() const {
  if (!m_visualStyles) m_visualStyles = referencedStyles(m_pDatabase, KvDbObjectId());
  return *m_visualStyles;
}

bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style, const KvDbObjectId& apartFrom) {
  if (isInUseByView(database, style, apartFrom)) return true;
  const KvDbConversion* pass = KvDbDatabaseState::getImpl(database)->conversion();
  return pass ? pass->referencedVisualStyles().contains(style) : referencedStyles(database, apartFrom).contains(style);
}

KvDbObjectId kvdbDefaultVisualStyle(const KvDbDatabase* database, const KvChar* name) {
  const auto find = [&] {
    return KvDbDictionaryImpl::listedAt(KvDbDictionaryPtr(database->getVisualStyleDictionaryId(true).safeOpenObject()),
                                        name);
  };
  const KvDbObjectId style = find();
  if (!style.isErased()) return style;
  auto* drawing = const_cast<KvDbDatabase*>(database);
  const KvDbDerivedWrite derived(style.isNull() ? drawing : nullptr); // undo may restore an erased style
  kvdbVerifyDefVisualStyles(drawing);
  return find();
}
