// Markers around lists of entities. In files, KvDbBlockBegin and KvDbBlockEnd enclose the entities of a block, and the
// former also stores the block's name, base point and flags. KvDbSequenceEnd follows the attributes or vertices of an
// entity. The library creates these objects itself; they are not drawn.
#pragma once

#include "DbEntity.h"

class KvDbBlockBegin : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockBegin, KvDbBlockBeginImpl);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override; // creates the block if it does not exist
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  // Erases the marker and returns eWasErased if there already is a block with its name.
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override; // returns eInvalidExtents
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
  KvResult subErase(bool erasing) override; // returns eCannotBeErased: it is erased with its owner
  KvResult subGetTransformedCopy(const KvGeMatrix3d&, KvDbEntityPtr&) const override { return eNotImplemented; }
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
};

using KvDbBlockBeginPtr = KvSmartPtr<KvDbBlockBegin>;
using KvDbBlockEndPtr = KvSmartPtr<KvDbBlockEnd>;
using KvDbSequenceEndPtr = KvSmartPtr<KvDbSequenceEnd>;
