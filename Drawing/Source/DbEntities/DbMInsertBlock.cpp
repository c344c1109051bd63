#include "DbMInsertBlock.h"

#include "Blocks/DbBlockReferenceImpl.h"
#include "DbDwgFiler.h"
#include "DxfGroups.h"
#include "Objects/ObjectAudit.h"
#include "ValidValues.h"
#include <algorithm>

class KvDbMInsertBlockImpl : public KvDbBlockReferenceImpl {
public:
  KvBlockGrid m_grid;

  KvBlockGrid grid() const override { return m_grid; }
  void setGrid(const KvBlockGrid& grid) override { m_grid = grid; }

  // Files may contain 0 instead of 1 for the number of rows or columns.
  static int filedCount(KvInt16 count) { return std::max<int>(count, 1); }
  static int validCount(KvUInt16 count) { return validIf(count >= 1 && count <= INT16_MAX, count); }

  void audit(KvObjectAudit& audit) override {
    KvDbBlockReferenceImpl::audit(audit);
    audit.checkFinite({&m_grid.columnSpacing, &m_grid.rowSpacing});
  }

  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    switch (groupCode) {
    case 70: m_grid.columns = filedCount(filer->rdInt16()); return eOk;
    case 71: m_grid.rows = filedCount(filer->rdInt16()); return eOk;
    case 44: m_grid.columnSpacing = filer->rdDouble(); return eOk;
    case 45: m_grid.rowSpacing = filer->rdDouble(); return eOk;
    default: return KvDbBlockReferenceImpl::dxfReadData(filer, groupCode, graphics);
    }
  }
  void dxfOutGrid(KvDbDxfFiler* filer) const {
    wrSubclass(filer, L"AcDbMInsertBlock");
    filer->wrInt16Opt(70, static_cast<KvInt16>(m_grid.columns), 1);
    filer->wrInt16Opt(71, static_cast<KvInt16>(m_grid.rows), 1);
    filer->wrDoubleOpt(44, m_grid.columnSpacing, 0);
    filer->wrDoubleOpt(45, m_grid.rowSpacing, 0);
  }
};

KV_DB_DEFINE_OBJECT(KvDbMInsertBlock, KvDbBlockReference);

KvUInt16 KvDbMInsertBlock::columns() const { return static_cast<KvUInt16>(reading<Impl>(this)->m_grid.columns); }
void KvDbMInsertBlock::setColumns(KvUInt16 count) { writing<Impl>(this)->m_grid.columns = Impl::validCount(count); }
KvUInt16 KvDbMInsertBlock::rows() const { return static_cast<KvUInt16>(reading<Impl>(this)->m_grid.rows); }
void KvDbMInsertBlock::setRows(KvUInt16 count) { writing<Impl>(this)->m_grid.rows = Impl::validCount(count); }
double KvDbMInsertBlock::columnSpacing() const { return reading<Impl>(this)->m_grid.columnSpacing; }
void KvDbMInsertBlock::setColumnSpacing(double spacing) {
  writing<Impl>(this)->m_grid.columnSpacing = validNumber(spacing);
}
double KvDbMInsertBlock::rowSpacing() const { return reading<Impl>(this)->m_grid.rowSpacing; }
void KvDbMInsertBlock::setRowSpacing(double spacing) { writing<Impl>(this)->m_grid.rowSpacing = validNumber(spacing); }

// --- writing and reading

void KvDbMInsertBlock::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbBlockReference::dwgOutFields(filer);
  const KvBlockGrid& grid = implOf<Impl>(this)->m_grid;
  filer->wrInt16(static_cast<KvInt16>(grid.columns));
  filer->wrInt16(static_cast<KvInt16>(grid.rows));
  filer->wrDouble(grid.columnSpacing);
  filer->wrDouble(grid.rowSpacing);
}

KvResult KvDbMInsertBlock::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbBlockReference::dwgInFields(filer); failed != eOk) return failed;
  KvBlockGrid& grid = implOf<Impl>(this)->m_grid;
  grid.columns = Impl::filedCount(filer->rdInt16());
  grid.rows = Impl::filedCount(filer->rdInt16());
  grid.columnSpacing = filer->rdDouble();
  grid.rowSpacing = filer->rdDouble();
  return eOk;
}

void KvDbMInsertBlock::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbBlockReference::dxfOutFields(filer);
  // a list of values already contains these groups
  if (filer->filerType() != KvDbFiler::kBagFiler) implOf<Impl>(this)->dxfOutGrid(filer);
}

void KvDbMInsertBlock::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbBlockReference::dxfOutFields_R12(filer);
  implOf<Impl>(this)->dxfOutGrid(filer);
}

KvResult KvDbMInsertBlock::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbBlockReference::dxfInFields(filer);
  if (result == eOk) rdSubclass(filer, L"AcDbMInsertBlock", implOf<Impl>(this));
  return result;
}
