/*
 * Stores named coordinate systems: an origin, two axes and up to six separate origins for
 * orthographic views. The record's Impl takes the UCS values from KvUCSInfo and adds the list of
 * base origins, which setters, audit, moves and both file formats have to treat along with them.
 * The DWG reader and writer must keep the same field order. DXF has a second pair of methods for
 * the oldest files, where points are split into single coordinates. Axes that were read are
 * checked later, in composeForLoad or in the audit, except for input from memory.
 */
#include "DbUCSTable.h"

#include "Module/ClassTable.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Ge/KvGeMatrix3d.h"
#include "Objects/ObjectAudit.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "UCSInfo.h"
#include <algorithm>

class KvDbUCSTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"UCS"; }
  bool isValidRecordClass(const KvRxClass* cls) const override {
    return cls && cls->isDerivedFrom(KvDbUCSTableRecord::desc());
  }
};
KV_DB_DEFINE_OBJECT(KvDbUCSTable, KvDbSymbolTable);

class KvDbUCSTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvUCSInfo {
public:
  // One for each view from top to right. The setter throws beyond this limit, and the readers drop
  // what exceeds it.
  static constexpr size_t kMostBaseOrigins = 6;
  struct BaseOrigin {
    KvInt16 view;
    KvGePoint3d origin;
  };
  std::vector<BaseOrigin> m_baseOrigins; // in the order in which they were added

  // The readers do not look for duplicates. If a file lists a view twice, both elements are kept
  // and the first one is found here.
  size_t indexOf(KvDb::OrthographicView view) const { // the number of elements if there is none
    const auto isOfView = [view](const BaseOrigin& each) { return each.view == view; };
    return static_cast<size_t>(std::find_if(m_baseOrigins.begin(), m_baseOrigins.end(), isOfView) -
                               m_baseOrigins.begin());
  }

  void audit(KvObjectAudit& audit) override {
    KvDbSymbolTableRecordImpl::audit(audit);
    KvUCSInfo::audit(audit);
    // The base origins are not part of KvUCSInfo, so its audit does not reach them.
    for (BaseOrigin& each : m_baseOrigins) audit.checkFinite({&each.origin.x, &each.origin.y, &each.origin.z});
    kvdbCheckUcsAxes(ucs(), audit.info(), audit.object());
  }
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override {
    KvDbSymbolTableRecordImpl::composeForLoad(object, type, version, auditInfo);
    if (!auditInfo) kvdbCheckUcsAxes(ucs(), nullptr, object); // otherwise an audit follows
  }
};
KV_DB_DEFINE_OBJECT(KvDbUCSTableRecord, KvDbSymbolTableRecord);

// --- origin and axes

KvGePoint3d KvDbUCSTableRecord::origin() const { return reading<Impl>(this)->m_ucsOrigin; }
void KvDbUCSTableRecord::setOrigin(const KvGePoint3d& origin) { writing<Impl>(this)->m_ucsOrigin = origin; }
KvGeVector3d KvDbUCSTableRecord::xAxis() const { return reading<Impl>(this)->m_ucsXAxis; }
// Only the direction is kept: (3, 4, 0) is stored as (0.6, 0.8, 0). The other axis is not
// adjusted, so a caller who turns the UCS has to set both.
void KvDbUCSTableRecord::setXAxis(const KvGeVector3d& axis) { writing<Impl>(this)->m_ucsXAxis = axis.normal(); }
KvGeVector3d KvDbUCSTableRecord::yAxis() const { return reading<Impl>(this)->m_ucsYAxis; }
void KvDbUCSTableRecord::setYAxis(const KvGeVector3d& axis) { writing<Impl>(this)->m_ucsYAxis = axis.normal(); }

// A view without an origin of its own uses the origin of the UCS.
KvGePoint3d KvDbUCSTableRecord::ucsBaseOrigin(KvDb::OrthographicView view) const {
  const Impl* impl = reading<Impl>(this);
  const size_t index = impl->indexOf(view);
  return index < impl->m_baseOrigins.size() ? impl->m_baseOrigins[index].origin : impl->m_ucsOrigin;
}

void KvDbUCSTableRecord::setUcsBaseOrigin(const KvGePoint3d& origin, KvDb::OrthographicView view) {
  // The origin (0, 0, 0) means that the view has no element of its own. The comparison uses zero
  // tolerance, so an origin that is merely close to zero is still stored.
  const bool isNone = origin.isEqualTo(KvGePoint3d(), KvGeContext::gZeroTol);
  const size_t index = reading<Impl>(this)->indexOf(view);
  // Both exits come before write access is requested. Removing an element that is not there
  // changes nothing, and a full list refuses a new view but still accepts a new origin for a view
  // it contains.
  if (index == reading<Impl>(this)->m_baseOrigins.size()) {
    if (isNone) return;
    if (index == Impl::kMostBaseOrigins) throw KvError(eInvalidInput);
  }
  Impl* impl = writing<Impl>(this);
  // Removes every element of the view. If only the first went, a duplicate from a file would take
  // its place.
  if (isNone)
    std::erase_if(impl->m_baseOrigins, [view](const Impl::BaseOrigin& each) { return each.view == view; });
  else if (const size_t place = impl->indexOf(view); place < impl->m_baseOrigins.size())
    impl->m_baseOrigins[place].origin = origin;
  else
    impl->m_baseOrigins.push_back({static_cast<KvInt16>(view), origin});
}

// The base origins are points in the same space as the UCS, so they have to move with it or the
// orthographic views would stay behind.
void kvdbMoveUcsRecord(KvDbUCSTableRecord* record, const KvGeMatrix3d& move) {
  KvDbUCSTableRecordImpl* impl = writing<KvDbUCSTableRecordImpl>(record);
  impl->moveUcs(move);
  for (KvDbUCSTableRecordImpl::BaseOrigin& each : impl->m_baseOrigins) each.origin.transformBy(move);
}

// --- DWG

void KvDbUCSTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrPoint3d(impl->m_ucsOrigin);
  filer->wrVector3d(impl->m_ucsXAxis);
  filer->wrVector3d(impl->m_ucsYAxis);
  // Files up to AC14 end after the axes. dwgInFields stops at the same point, and the two tests
  // must stay alike.
  if (filer->dwgVersion() <= KvDb::vAC14) return;
  filer->wrDouble(impl->m_elevation);
  filer->wrHardPointerId(impl->m_baseUcsId);
  filer->wrHardPointerId(impl->m_namedUcsId);
  filer->wrInt16(static_cast<KvInt16>(impl->m_orthoView));
  filer->wrInt16(static_cast<KvInt16>(impl->m_baseOrigins.size()));
  for (const auto& [view, origin] : impl->m_baseOrigins) {
    filer->wrInt16(view);
    filer->wrPoint3d(origin);
  }
}

KvResult KvDbUCSTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_ucsOrigin = filer->rdPoint3d();
  impl->m_ucsXAxis = filer->rdVector3d();
  impl->m_ucsYAxis = filer->rdVector3d();
  // Cleared before the version test, so that a record read a second time from an old file does not
  // keep its earlier base origins.
  impl->m_baseOrigins.clear();
  if (filer->dwgVersion() <= KvDb::vAC14) return eOk;
  impl->m_elevation = filer->rdDouble();
  impl->m_baseUcsId = filer->rdHardPointerId();
  impl->m_namedUcsId = filer->rdHardPointerId();
  impl->m_orthoView = static_cast<KvDb::OrthographicView>(filer->rdInt16());
  // A count of 9 is cut to 6, and a count of zero or less reads nothing, so a damaged count cannot
  // make the list grow without limit.
  for (int n = std::min<int>(filer->rdInt16(), Impl::kMostBaseOrigins); n > 0; --n) {
    const KvInt16 view = filer->rdInt16();
    impl->m_baseOrigins.push_back({view, filer->rdPoint3d()});
  }
  return eOk;
}

// --- DXF

void KvDbUCSTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrPoint3d(10, impl->m_ucsOrigin);
  filer->wrVector3d(11, impl->m_ucsXAxis);
  filer->wrVector3d(12, impl->m_ucsYAxis);
  const KvInt16 orthoView = static_cast<KvInt16>(impl->m_orthoView);
  // For versions after AC13 up to AC14, both groups go through the optional writers with 0 as the
  // default. Other versions get them unconditionally.
  if (filer->dwgVersion() > KvDb::vAC13 && filer->dwgVersion() <= KvDb::vAC14) {
    filer->wrInt16Opt(79, orthoView, 0);
    filer->wrDoubleOpt(146, impl->m_elevation, 0);
  } else {
    filer->wrInt16(79, orthoView);
    filer->wrDouble(146, impl->m_elevation);
  }
  if (orthoView != 0) filer->wrObjectId(346, impl->m_baseUcsId);
  for (const auto& [view, origin] : impl->m_baseOrigins) {
    // The view has to precede its origin, because the reader assigns group 13 to the last group
    // 71.
    filer->wrInt16(71, view);
    filer->wrPoint3d(13, origin);
  }
}

KvResult KvDbUCSTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  impl->m_baseOrigins.clear();
  for (bool hasView = false; !filer->atEOF();) { // whether group 13 belongs to an orthographic view
    switch (const int code = filer->nextItem()) {
    case 10: filer->rdPoint3d(impl->m_ucsOrigin); break;
    case 11: filer->rdVector3d(impl->m_ucsXAxis); break;
    case 12: filer->rdVector3d(impl->m_ucsYAxis); break;
    case 71:
      // A seventh view is not added and sets hasView to false. Its group 13 is then read into a
      // dummy; otherwise it would overwrite the origin of the sixth view. The same happens to a
      // group 13 ahead of the first 71.
      hasView = impl->m_baseOrigins.size() < Impl::kMostBaseOrigins;
      if (hasView) impl->m_baseOrigins.push_back({filer->rdInt16(), KvGePoint3d()});
      break;
    case 13: {
      KvGePoint3d skipped;
      filer->rdPoint3d(hasView ? impl->m_baseOrigins.back().origin : skipped);
      break;
    }
    case 79:
    case 146:
    case 346: impl->dxfInUcs(filer, code); break;
    default:
      if (!impl->dxfInNameOrFlags(filer, code)) filer->reportUnknownGroup();
    }
  }
  // Only input from memory fails on bad axes, so that the caller learns of it at once. For a file,
  // the result is eOk and the check follows after loading.
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
  return isBag && !kvdbCheckUcsAxes(impl->ucs(), nullptr, nullptr) ? eInvalidInput : eOk;
}

// In the oldest files, each coordinate is a group of its own, and these may be in any order. Only lists in memory
// contain whole points.
void KvDbUCSTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  // The origin gets groups 10, 20 and 30, the x axis 11, 21 and 31, the y axis 12, 22 and 32. The
  // axes are written with all digits, the origin with the precision argument -1.
  int code = 10;
  for (const KvGeVector3d& each : {impl->m_ucsOrigin.asVector(), impl->m_ucsXAxis, impl->m_ucsYAxis}) {
    if (filer->filerType() == KvDbFiler::kBagFiler)
      filer->wrVector3d(code, each);
    else
      for (const int i : {0, 1, 2})
        filer->wrDouble(code + 10 * i, each[static_cast<unsigned>(i)], code == 10 ? -1 : filer->kAllDigits);
    ++code;
  }
}

KvResult KvDbUCSTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  impl->m_baseOrigins.clear();
  // A copy of the origin as a vector, so that all three values fit into one array. It is written
  // back after the loop, and coordinates that the input lacks keep their old values.
  KvGeVector3d origin = impl->m_ucsOrigin.asVector();
  KvGeVector3d* const values[] = {&origin, &impl->m_ucsXAxis, &impl->m_ucsYAxis};
  // Stops ahead of extended data, which is left for the caller to read.
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    // The last digit selects the value and the tens digit the coordinate: 21 gives values[1], the
    // x axis, and index 2 - 1 = 1, its y coordinate. A code such as 25 is skipped, since 5 is no
    // valid last digit.
    if (impl->dxfInNameOrFlags(filer, code) || code < 10 || code > 32 || code % 10 > 2) continue;
    if (filer->filerType() != KvDbFiler::kBagFiler)
      (*values[code % 10])[static_cast<unsigned>(code / 10 - 1)] = filer->rdDouble();
    else if (code <= 12)
      filer->rdVector3d(*values[code % 10]);
  }
  impl->m_ucsOrigin = origin.asPoint();
  return eOk;
}
