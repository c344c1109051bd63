// A drawing with named views, model-space viewports and coordinate systems, in which no value is the default.
#pragma once

#include "DbDictionary.h"
#include "DbPlaceHolder.h"
#include "DbUCSTable.h"
#include "DbViewTable.h"
#include "DbViewportTable.h"
#include "TestDrawing.h"
#include "Views/DbViewTableRecordImpl.h"
#include "Views/DbViewportTableRecordImpl.h"

using View = KvDbViewTableRecord;
using Tile = KvDbViewportTableRecord;
using Ucs = KvDbUCSTableRecord;
// Named here because the axes of kernel vectors are long to spell; all three have length 1.
inline constexpr KvGeVector3d kX = KvGeVector3d::kXAxis, kY = KvGeVector3d::kYAxis, kZ = KvGeVector3d::kZAxis;

class Views : public TestDrawing {
protected:
  // The result is an id, so a test opens the record itself when it needs to read or change it.
  KvDbObjectId addView(const KvChar* name = L"VIEW") { return addRecord<View>(database->getViewTableId(), name); }
  // The viewport table may hold several records of the same name. Calling this repeatedly with the
  // default name adds further tiles to the active configuration.
  KvDbObjectId addTile(const KvChar* name = L"*Active") {
    return addRecord<Tile>(database->getViewportTableId(), name);
  }
  // The axes are perpendicular but 2 and 3 long, so they are directions and not unit vectors. The
  // record is released on return, and a test opens it again through the id.
  KvDbObjectId addUcs(const KvChar* name = L"TURNED") { // rotated by 90 degrees
    const KvDbUCSTableRecordPtr ucs = openAs<Ucs>(addRecord<Ucs>(database->getUCSTableId(), name));
    ucs->setOrigin({1, 2, 3});
    ucs->setXAxis({0, 2, 0});
    ucs->setYAxis({-3, 0, 0});
    return ucs->objectId();
  }
  // Without an owner the object joins the drawing with a null owner id.
  template<class T = KvDbPlaceHolder> KvDbObjectId addAnything(const KvDbObjectId& owner = KvDbObjectId()) {
    return database->addKvDbObject(T::createObject(), owner);
  }
  KvDbViewportTablePtr tiles() { return openAs<KvDbViewportTable>(database->getViewportTableId()); }
  // The result is a bare pointer that holds no reference, so the caller must keep the view alive
  // while using it.
  static KvDbAbstractViewTableRecordImpl* recordOf(KvDbObject* view) {
    return writing<KvDbAbstractViewTableRecordImpl>(view);
  }

  static void fillCamera(KvDbAbstractViewTableRecord* view) { // only properties that the oldest files support
    view->setCenterPoint({1, 2});
    view->setHeight(4);
    view->setWidth(6);
    view->setTarget({7, 8, 9});
    view->setViewDirection({1, -1, 2});
    view->setViewTwist(0.25);
    view->setLensLength(35);
    view->setFrontClipDistance(11);
    view->setBackClipDistance(-12);
    view->setPerspectiveEnabled(true);
    view->setBackClipEnabled(true);
    // The front distance of 11 is stored, but front clipping is not switched on here.
    view->setFrontClipAtEye(false);
  }
};
