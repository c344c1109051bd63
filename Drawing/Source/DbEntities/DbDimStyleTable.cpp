/*
 * Keeps the table of dimension styles and defines the functions that get and set the variables of
 * a style. Besides the usual records, the table has a second list of style ids: DWG data fills it,
 * while DXF output builds its list from the records instead. New styles are checked for references
 * to foreign drawings before they are added. The functions of a style are generated from a single
 * list of variables.
 */
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Files/IdsInFiles.h"
#include "Objects/JoiningDrawings.h"
#include "Objects/ReferencedIds.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Variables/SysVarValidator.h"
#include "XRef/DbDrawingXrefs.h"
#include <algorithm>
#include <cfloat>
#include <functional>

// --- table

class KvDbDimStyleTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"DIMSTYLE"; }
  bool isValidRecordClass(const KvRxClass* cls) const override {
    return cls && cls->isDerivedFrom(KvDbDimStyleTableRecord::desc());
  }

  // A new style can refer to other drawings, but cannot be added while they are open.
  void checkNew(const KvDbSymbolTableRecord* record) const override {
    KvDbSymbolTableImpl::checkNew(record);
    // A record that is already in a database is not searched for foreign ids.
    if (record->isDBRO()) return;
    const auto leadsElsewhere = [this](KvDb::ReferenceType, const KvDbObjectId& id) {
      // Ids without a drawing pass, as do those of this drawing and of drawings that
      // KvDbDrawingXrefs keeps. A single other id is enough to reject the style.
      const KvDbDatabase* drawing = id.originalDatabase();
      return drawing && drawing != database() && !KvDbDrawingXrefs::of(database()).keeps(drawing);
    };
    if (!kvdbReferencedIds(record, leadsElsewhere).isEmpty()) throw KvError(eDifferentDatabase);
  }

  // DWG files contain a second list of styles after the first one. It is kept as it was read.
  std::vector<KvDbObjectId> m_secondList;
};

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbDimStyleTable, KvDbSymbolTable);

// Reading and writing must both ask this, or the reader would look for a count that was not
// written. Data in memory has the list regardless of the version.
static bool hasSecondList(const KvDbFiler* filer) { return !filer->isFile() || filer->dwgVersion() > KvDb::vAC14; }

void KvDbDimStyleTable::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTable::dwgOutFields(filer);
  if (!hasSecondList(filer)) return;
  std::vector<KvDbObjectId> styles = implOf<Impl>(this)->m_secondList;
  const bool isFile = filer->isFile();
  // The count precedes the ids, so those that do not get into the file must be removed before it
  // is written.
  if (isFile) std::erase_if(styles, std::not_fn(kvdbIsInFile));
  filer->wrUInt8(static_cast<KvUInt8>(styles.size()));
  // In memory, they must not count as uses of the styles.
  for (const KvDbObjectId& id : styles) isFile ? filer->wrHardPointerId(id) : filer->wrSoftPointerId(id);
}

KvResult KvDbDimStyleTable::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTable::dwgInFields(filer); failed != eOk || !hasSecondList(filer))
    return failed;
  std::vector<KvDbObjectId>& styles = implOf<Impl>(this)->m_secondList;
  // An object can be read again in memory, and without this the ids would be added to the old
  // ones.
  styles.clear();
  try {
    // Null ids are included in the count but are not kept, so the list can be shorter than the
    // number read.
    for (int n = filer->rdUInt8(); n > 0; --n)
      if (const KvDbObjectId id = filer->isFile() ? filer->rdHardPointerId() : filer->rdSoftPointerId(); !id.isNull())
        styles.push_back(id);
  } catch (const KvError&) { // files of some programs end before this list
  }
  return eOk;
}

void KvDbDimStyleTable::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTable::dxfOutFields(filer);
  if (!hasSecondList(filer)) return;
  std::vector<KvDbObjectId> own;
  // The limit keeps the count within the 16 bits of group 71. Styles without an id for the file
  // are left out.
  for (const KvDbObjectId& id : ids())
    if (!implOf<Impl>(this)->idForFile(id).isNull() && own.size() < INT16_MAX) own.push_back(id);
  filer->wrSubclassMarker(desc()->name());
  filer->wrInt16(71, static_cast<KvInt16>(own.size()));
  for (const KvDbObjectId& id : own) filer->wrObjectId(340, id);
}

KvResult KvDbDimStyleTable::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbSymbolTable::dxfInFields(filer);
  if (result == eOk && filer->atSubclassData(desc()->name()))
    while (!filer->atEOF()) filer->nextItem();
  return result;
}

// --- style

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbDimStyleTableRecord, KvDbSymbolTableRecord);

// For N = scale this gives dimscale, setDimscale and the name "dimscale" for the validator. Check
// is the validator call from the list. It runs before the style is opened for writing, and is
// skipped for an unchanged value, so a style can be given the value it already has even if the
// check would not accept it.
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  T KvDbDimStyleTableRecord::dim##N() const { return reading<Impl>(this)->dim##N(); }                                  \
  void KvDbDimStyleTableRecord::setDim##N(T value) {                                                                   \
    if (!(value == implOf<Impl>(this)->dim##N())) KvSysVarValidator<T>(database(), L"dim" #N, value).Check;            \
    Impl* impl = writing<Impl>(this);                                                                                  \
    impl->setDim##N(kvdbValueTakenOver(this, std::move(value), impl->dim##N()));                                       \
  }
#include "Variables/DimensionVariables.def"
