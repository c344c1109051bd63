// The named views of a drawing: places to come back to, in model space or on a sheet.
//
//   KvDbViewTableRecordPtr view = KvDbViewTableRecord::createObject();
//   view->setName(L"Front");
//   table->add(view);
//   view->setViewDirection(-KvGeVector3d::kYAxis);
//   view->setUcs(KvDb::kFrontView);   // from now on it has a coordinate system of its own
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
  bool isUcsAssociatedToView() const; // since a setUcs
  void disassociateUcsFromView();

  // --- objects of other modules
  KvDbObjectId camera() const; // in no file and no copy; it is erased with the view
  void setCamera(const KvDbObjectId& camera);
  bool isCameraPlottable() const;
  void setIsCameraPlottable(bool on);
  KvDbObjectId liveSection() const;
  void setLiveSection(const KvDbObjectId& section);

  // --- kept in the extension dictionary: empty until they are set, which is eNoDatabase outside a drawing
  KvString getCategoryName() const;
  void setCategoryName(const KvString& name);
  KvString getLayerState() const;
  void setLayerState(const KvString& name);
  KvDbObjectId getLayout() const;
  void setLayout(const KvDbObjectId& layout);
  bool isViewAssociatedToViewport() const;
  void setViewAssociatedToViewport(bool on);
  void getThumbnail(KvBinaryData* image) const; // replaces what it holds; the bytes are not looked at
  void setThumbnail(const KvBinaryData* image);
  KvSmartPtr<KvDbAnnotationScale> annotationScale() const;       // the unit scale until then; null outside a drawing
  KvResult setAnnotationScale(const KvDbAnnotationScale* scale); // eInvalidInput for one that the list does not have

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
