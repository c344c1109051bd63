/*
 * Answers whether a visual style is still needed, and finds default styles by name. A quick look
 * goes through the view tables, the layouts and the page setups. If that finds nothing, the
 * drawing's variables and the objects in its handle tree write themselves to a filer that collects
 * the visual styles to which they point. This search is costly, so a running conversion keeps its
 * result for later questions.
 */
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

// The name comes from the owner's dictionary, not from the style. An empty name gives false, since
// its first character is the terminator.
bool isAnonymousVisualStyle(const KvDbVisualStyle* style) {
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(style->ownerId().openObject());
  return !owner.isNull() && owner->nameAt(style->objectId()).c_str()[0] == L'*';
}

// A page setup that is not a layout has no viewports, so just its own shade plot id counts.
static bool usesStyle(const KvDbPlotSettings* setup, const KvDbObjectId& style, const KvDbObjectId& apartFrom) {
  const KvDbLayoutPtr layout = KvDbLayout::cast(setup);
  for (const KvDbObjectId& id : layout.isNull() ? KvDbObjectIdArray() : layout->getViewportArray()) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    if (viewport.isNull()) continue;
    // The exception covers only the visual style of the viewport. If its shade plot refers to the
    // style, this counts as a use even for the viewport `apartFrom`.
    if ((id != apartFrom && viewport->visualStyle() == style) || viewport->shadePlotId() == style) return true;
  }
  return setup->shadePlotId() == style;
}

// With a null `apartFrom`, no view is left out.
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

// --- references in general

namespace {

// The objects file their own references, so that the search needs no knowledge of their classes.
struct VisualStyleFinder : KvStaticRxObject<KvIdFiler> {
  explicit VisualStyleFinder(const KvDbDatabase* database) : drawing(const_cast<KvDbDatabase*>(database)) {}
  KvDbDatabase* database() const override { return drawing; }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    // Ownership is no use: otherwise the dictionary of the styles would keep each of them in use.
    // Neither is a pointer back to the owner, as from an extension dictionary to its style. A null
    // id counts as erased, so the class is asked for last.
    const bool isPointer = kind == KvDb::kSoftPointerRef || kind == KvDb::kHardPointerRef;
    if (isPointer && !id.isErased() && id != owner && id.objectClass()->isDerivedFrom(KvDbVisualStyle::desc()))
      found.insert(id);
  }
  // Call it before addThoseOfObjects: `owner` is still null then, so that no reference is taken
  // for a pointer to an owner.
  void addThoseOfVariables() { drawing->dwgOutFields(this); }
  void addThoseOfObjects() {
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectPtr object = KvDbObjectId(it.getCurrentObjectId()).openObject();
      if (object.isNull()) continue;
      owner = object->ownerId();
      object->dwgOut(this); // also the extended data
    }
  }
  KvDbDatabase* drawing;
  KvDbObjectId owner; // of the object that is being written
  std::set<KvDbStub*> found;
};

std::set<KvDbStub*> referencedStyles(const KvDbDatabase* database) {
  VisualStyleFinder finder(database);
  finder.addThoseOfVariables();
  finder.addThoseOfObjects();
  // A member of a local variable is not moved implicitly; without std::move the set would be
  // copied.
  return std::move(finder.found);
}

} // namespace

const std::set<KvDbStub*>& KvDbConversion::referencedVisualStyles() const {
  // Filled by the first call. References that are added afterwards do not appear in the stored
  // set.
  if (!m_visualStyles) m_visualStyles = referencedStyles(m_pDatabase);
  return *m_visualStyles;
}

bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style) {
  if (isInUseByView(database, style, KvDbObjectId())) return true;
  const KvDbConversion* pass = KvDbDatabaseState::getImpl(database)->conversion();
  return pass ? pass->referencedVisualStyles().contains(style) : referencedStyles(database).contains(style);
}

bool isVisualStyleShared(const KvDbDatabase* database, const KvDbObjectId& style, const KvDbObjectId& view) {
  VisualStyleFinder finder(database);
  finder.addThoseOfVariables();
  return finder.found.contains(style) || isInUseByView(database, style, view);
}

KvDbObjectId kvdbDefaultVisualStyle(const KvDbDatabase* database, const KvChar* name) {
  const auto find = [&] {
    return KvDbDictionaryImpl::listedAt(KvDbDictionaryPtr(database->getVisualStyleDictionaryId(true).safeOpenObject()),
                                        name);
  };
  const KvDbObjectId style = find();
  if (!style.isErased()) return style;
  auto* drawing = const_cast<KvDbDatabase*>(database);
  // Lives until the return, so it covers the creation of the styles.
  const KvDbDerivedWrite derived(style.isNull() ? drawing : nullptr); // undo may restore an erased style
  kvdbVerifyDefVisualStyles(drawing);
  // Search again, since the id found before was null or erased.
  return find();
}
