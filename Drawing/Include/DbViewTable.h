// The named views of a drawing. A named view stores a camera for model space or for a layout, so that the user can
// return to it.
//
//   KvDbViewTableRecordPtr view = KvDbViewTableRecord::createObject();
//   view->setName(L"Front");
//   table->add(view);
//   view->setViewDirection(-KvGeVector3d::kYAxis);
//   view->setUcs(KvDb::kFrontView);   // from now on the view stores its own UCS
#pragma once

#include "DbAbstractViewTable.h"

class KvDbAnnotationScale;

class KvDbViewTable : public KvDbAbstractViewTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewTable, KvDbViewTableImpl);
};

class KvDbViewTableRecord : public KvDbAbstractViewTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewTableRecord, KvDbViewTableRecordImpl);

  bool isPaperspaceView() const;
  void setIsPaperspaceView(bool on);
  bool isUcsAssociatedToView() const; // true after setUcs, until disassociateUcsFromView
  void disassociateUcsFromView();

  // --- objects whose classes belong to other modules
  KvDbObjectId camera() const; // neither saved in files nor copied; erased together with the view
  void setCamera(const KvDbObjectId& camera);
  bool isCameraPlottable() const;
  void setIsCameraPlottable(bool on);
  KvDbObjectId liveSection() const;
  void setLiveSection(const KvDbObjectId& section);

  // --- properties stored in the extension dictionary. They are empty until they are set. The setters throw eNoDatabase
  // if the view is not in a database; setAnnotationScale returns it.
  KvString getCategoryName() const;
  void setCategoryName(const KvString& name);
  KvString getLayerState() const;
  void setLayerState(const KvString& name);
  KvDbObjectId getLayout() const;
  void setLayout(const KvDbObjectId& layout);
  bool isViewAssociatedToViewport() const;
  void setViewAssociatedToViewport(bool on);
  void getThumbnail(KvBinaryData* image) const; // replaces the contents of `image`; the format is not checked
  void setThumbnail(const KvBinaryData* image); // throws eNullPointer if `image` is null
  // Returns the 1:1 scale until a scale is set, and null if the view is not in a database.
  KvSmartPtr<KvDbAnnotationScale> annotationScale() const;
  // Returns eInvalidInput if `scale` is null or the drawing's scale list has no scale of its name.
  KvResult setAnnotationScale(const KvDbAnnotationScale* scale);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  void subClose() override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
};

using KvDbViewTablePtr = KvSmartPtr<KvDbViewTable>;
using KvDbViewTableRecordPtr = KvSmartPtr<KvDbViewTableRecord>;
