// Values that layouts share with header variables. The updater copies changes of the variables to the layouts.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include "DbLayoutImpl.h"

KvLayoutValues KvLayoutValues::ofModelSpace(const KvDbDatabase* database) {
  KvLayoutValues values;
#define KV_LAYOUT_VARIABLE(N, field) values.field = database->get##N();
#include "LayoutVariables.def"
  return values;
}

KvLayoutValues KvLayoutValues::ofPaperSpace(const KvDbDatabase* database) {
  KvLayoutValues values;
#define KV_LAYOUT_VARIABLE(N, field) values.field = database->getP##N();
#include "LayoutVariables.def"
  values.m_psLtScale = database->getPSLTSCALE();
  return values;
}

template<class T> using LayoutValue = std::conditional_t<std::is_class_v<T>, const T&, T>;

#define KV_LAYOUT_VARIABLE(N, field)                                                                                   \
  LayoutValue<decltype(KvLayoutValues::field)> KvDbLayout::get##N() const { return reading<Impl>(this)->field; }       \
  void KvDbLayout::set##N(LayoutValue<decltype(KvLayoutValues::field)> value) {                                        \
    if (reading<Impl>(this)->holdsModelSpace()) return database()->set##N(value);                                      \
    if (reading<Impl>(this)->holdsPaperSpace()) return database()->setP##N(value);                                     \
    writing<Impl>(this)->field = value;                                                                                \
  }
#include "LayoutVariables.def"

bool KvDbLayout::getPSLTSCALE() const { return reading<Impl>(this)->m_psLtScale; }

void KvDbLayout::setPSLTSCALE(bool on) {
  if (reading<Impl>(this)->holdsModelSpace()) return;
  if (reading<Impl>(this)->holdsPaperSpace()) return database()->setPSLTSCALE(on);
  writing<Impl>(this)->m_psLtScale = on;
}

// --- the updater. It writes no undo records: when a change of the variable is undone, it is called again.

class KvDbLayoutUpdater : public KvStaticRxObject<KvDbDatabaseReactor> {
#define KV_LAYOUT_VARIABLE(N, field)                                                                                   \
  void headerSysVar_##N##_Changed(const KvDbDatabase* db) override {                                                   \
    update(db->getModelSpaceId(), &KvLayoutValues::field, db->get##N());                                               \
  }                                                                                                                    \
  void headerSysVar_P##N##_Changed(const KvDbDatabase* db) override {                                                  \
    update(db->getPaperSpaceId(), &KvLayoutValues::field, db->getP##N());                                              \
  }
#include "LayoutVariables.def"
  void headerSysVar_PSLTSCALE_Changed(const KvDbDatabase* db) override {
    update(db->getPaperSpaceId(), &KvLayoutValues::m_psLtScale, db->getPSLTSCALE());
  }
  void headerSysVar_PUCSNAME_Changed(const KvDbDatabase* db) override {
    // Switching layouts does not change this variable. To abort a transaction that includes a switch, the layout needs
    // its own undo image.
    if (!db->isUndoing()) takeImageForOtherUcs(kvdbGetBlockLayoutId(db->getPaperSpaceId()), db->getPUCSNAME());
    update(db->getPaperSpaceId(), &KvUCSInfo::m_namedUcsId, db->getPUCSNAME());
  }

  static void takeImageForOtherUcs(const KvDbObjectId& sheetId, const KvDbObjectId& ucs) {
    const KvDbLayoutPtr sheet = sheetId.openObject();
    if (sheet.isNull() || KvDbObjectId(reading<KvDbLayoutImpl>(sheet)->m_namedUcsId) == ucs) return;
    if (sheet->database()->numActiveTransactions() > 0 && sheet->upgradeOpen() == eOk) sheet->assertWriteEnabled();
  }

  template<class Field, class T> static void update(const KvDbObjectId& space, Field field, const T& value) {
    const KvDbBlockTableRecordPtr block = space.safeOpenObject(KvDb::kForRead, true);
    const KvDbLayoutPtr layout = block->getLayoutId().safeOpenObject(KvDb::kForRead, true);
    KvDbLayoutImpl::changeSilently(layout)->*field = value;
  }
};

KvDbDatabaseReactor* dbLayoutUpdater() {
  // never deleted, as some drawings live until the program ends
  static KvDbLayoutUpdater* const updater = new KvDbLayoutUpdater;
  return updater;
}
