// An entity class of the application. It defines how the entity is drawn, transformed, written and read. The base class
// provides layer, colour, extents, copies and undo. It can also be exploded into simple entities that look the same.
#include "Chapters.h"
#include "DbBlockTableRecord.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbEntity.h"
#include "DbSymUtl.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiWorldDraw.h"
#include "KvMemoryStream.h"

namespace {

// Bolt stores nothing but a centre and leaves the rest of its state to the base class. The library
// calls the overrides: the field methods when a file is written or read, subWorldDraw for drawing
// and extents, subTransformBy for moves and transformed copies. The functions below take one bolt
// through creation, undo, copying and both file formats. The class must be registered before a
// bolt is created and stay so until the drawings that hold one are gone.
class Bolt : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Bolt);
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    // The base fields come first, and dwgInFields must read in the same order, as DWG data carries
    // no labels.
    KvDbEntity::dwgOutFields(filer);
    filer->wrPoint3d(m_center);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
    m_center = filer->rdPoint3d();
    return eOk;
  }
  void dxfOutFields(KvDbDxfFiler* filer) const override {
    KvDbEntity::dxfOutFields(filer);
    filer->wrSubclassMarker(desc()->name());
    filer->wrPoint3d(10, m_center);
  }
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
    // Without its marker the bolt keeps the default centre, and that is not an error. Otherwise
    // group 10 gives the centre, and other groups are reported.
    if (!filer->enterSubclass(desc()->name())) return eOk;
    while (!filer->atEOF()) filer->nextItem() == 10 ? filer->rdPoint3d(m_center) : filer->reportUnknownGroup();
    return eOk;
  }

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    // The radius is fixed, so scaling a bolt moves its centre but does not enlarge it.
    draw->geometry().circle(m_center, 4, KvGeVector3d::kZAxis);
    return true;
  }
  KvResult subTransformBy(const KvGeMatrix3d& matrix) override {
    // Must come before the change: it makes sure that the bolt is open for writing and saves its
    // state for undo.
    assertWriteEnabled();
    m_center.transformBy(matrix);
    return eOk;
  }

private:
  KvGePoint3d m_center;
};
KV_DB_DEFINE_CLASS(Bolt, KvDbEntity, "WORKSHOP_BOLT", "Workshop");

void print(const char* when, const KvDbEntity* entity) {
  KvGeExtents3d box;
  kvThrowIfFailed(entity->getGeomExtents(box));
  std::printf("%-8s layer %s, colour %s, from (%g, %g) to (%g, %g)\n", when, entity->layer().toUtf8().c_str(),
              entity->color().colorNameForDisplay().toUtf8().c_str(), box.minPoint().x, box.minPoint().y,
              box.maxPoint().x, box.maxPoint().y);
}

void edit(KvDbDatabase* drawing) {
  drawing->setCLAYER(KvDbSymUtil::getLayerId(drawing, L"Steel"));
  // Creates the layer before the undo record starts, so the undo below does not remove it.
  KvDbSymUtil::getLayerId(drawing, L"Spare parts");

  KvDbEntityPtr bolt = Bolt::createObject();
  kvThrowIfFailed(bolt->setColorIndex(1));
  bolt->setDatabaseDefaults(drawing); // sets the current layer and so on, but keeps the colour
  KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(bolt);
  // With the bolt closed for writing, the changes after startUndoRecord begin with a fresh
  // upgradeOpen and fall into the new record.
  bolt->downgradeOpen();
  print("New:", bolt);

  drawing->startUndoRecord();
  kvThrowIfFailed(bolt->upgradeOpen());
  kvThrowIfFailed(bolt->setLayer(L"Spare parts"));
  kvThrowIfFailed(bolt->transformBy(KvGeMatrix3d::translation({100, 50, 0})));
  // The box was (-4, -4) to (4, 4) and is now (96, 46) to (104, 54). The undo restores it, and the
  // layer Steel.
  print("Moved:", bolt);
  drawing->undo();
  print("Undone:", bolt);

  KvDbEntityPtr copy;
  // The copy is not added to the drawing, so the files written later hold one bolt.
  kvThrowIfFailed(bolt->getTransformedCopy(KvGeMatrix3d::translation({20, 0, 0}), copy));
  print("A copy:", copy);
}

void saveAndRead(KvDbDatabase* drawing, KvDb::SaveType type, const char* format) {
  const KvSmartPtr<KvMemoryStream> file = KvMemoryStream::createNew();
  drawing->writeFile(file, {type});
  const KvDbDatabasePtr again = drawing->appServices()->readFile(file);
  const KvDbBlockTableRecordPtr model = again->getModelSpaceId().safeOpenObject();
  for (const KvDbEntityPtr entity : model->entities()) print(format, entity);
}

} // namespace

void showOwnEntity(KvDbHostAppServices& services) {
  Bolt::rxInit();
  {
    const KvDbDatabasePtr drawing = services.createDatabase();
    edit(drawing);
    saveAndRead(drawing, KvDb::kDwg, "DWG:");
    saveAndRead(drawing, KvDb::kDxf, "DXF:");
  }
  // The inner block has ended, so the drawing and its bolt are gone before the class is
  // unregistered.
  Bolt::rxUninit();
}
