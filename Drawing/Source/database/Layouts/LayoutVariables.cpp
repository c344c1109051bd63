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

// --- the updater. It writes undo records only for values of a layout that differ from the variable, as in files of
// other programs, and after a switch of layouts: undo of the variable calls the updater again, with the old value of
// the variable.

class KvDbLayoutUpdater : public KvStaticRxObject<KvDbDatabaseReactor> {
#define KV_FOLLOWED_VARIABLE(N, space, field)                                                                          \
  void headerSysVar_##N##_WillChange(const KvDbDatabase* db) override { keepOther(db->space(), field, db->get##N()); } \
  void headerSysVar_##N##_Changed(const KvDbDatabase* db) override { update(db->space(), field, db->get##N()); }
#define KV_LAYOUT_VARIABLE(N, field)                                                                                   \
  KV_FOLLOWED_VARIABLE(N, getModelSpaceId, &KvLayoutValues::field)                                                     \
  KV_FOLLOWED_VARIABLE(P##N, getPaperSpaceId, &KvLayoutValues::field)
#include "LayoutVariables.def"
  KV_FOLLOWED_VARIABLE(PSLTSCALE, getPaperSpaceId, &KvLayoutValues::m_psLtScale)
  KV_FOLLOWED_VARIABLE(PUCSNAME, getPaperSpaceId, &KvUCSInfo::m_namedUcsId)
#undef KV_FOLLOWED_VARIABLE

  static KvDbLayoutPtr layoutOf(const KvDbObjectId& space) {
    const KvDbBlockTableRecordPtr block = space.safeOpenObject(KvDb::kForRead, true);
    return block->getLayoutId().safeOpenObject(KvDb::kForRead, true);
  }
  template<class Field, class T> static void keepOther(const KvDbObjectId& space, Field field, const T& old) {
    const KvDbLayoutPtr layout = layoutOf(space);
    if (reading<KvDbLayoutImpl>(layout)->*field == old) return;
    kvThrowIfFailed(layout->upgradeOpen());
    layout->assertWriteEnabled();
  }
  template<class Field, class T> static void update(const KvDbObjectId& space, Field field, const T& value) {
    KvDbLayoutImpl::changeSilently(layoutOf(space))->*field = value;
  }
};

KvDbDatabaseReactor* dbLayoutUpdater() {
  // never deleted, as some drawings live until the program ends
  static KvDbLayoutUpdater* const updater = new KvDbLayoutUpdater;
  return updater;
}
