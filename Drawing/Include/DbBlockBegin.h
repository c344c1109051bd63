// The markers of lists of entities. KvDbBlockBegin and KvDbBlockEnd frame the entities of a block in files, where the
// first also tells its name, base point and flags. KvDbSequenceEnd closes the attributes or vertices of an entity. The
// library makes them; they draw nothing.
#pragma once

#include "DbEntity.h"

class KvDbBlockBegin : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockBegin, KvDbEntityImpl);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override; // makes its block when the drawing has none of the name
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override; // eWasErased, and so is the marker: the name is taken
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override; // eInvalidExtents, as for all markers
};

class KvDbBlockEnd : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockEnd, KvDbEntityImpl);

  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
};

class KvDbSequenceEnd : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbSequenceEnd, KvDbSequenceEndImpl);

  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvResult subErase(bool erasing) override; // eCannotBeErased: it ends with its owner
  KvResult subGetTransformedCopy(const KvGeMatrix3d&, KvDbEntityPtr&) const override { return eNotImplemented; }
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
};

using KvDbBlockBeginPtr = KvSmartPtr<KvDbBlockBegin>;
using KvDbBlockEndPtr = KvSmartPtr<KvDbBlockEnd>;
using KvDbSequenceEndPtr = KvSmartPtr<KvDbSequenceEnd>;
