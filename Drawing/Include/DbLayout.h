// KvDbLayout: a sheet of the drawing, or model space seen as one. It is a page setup with a name, a tab and a block of
// its own; the viewports of a sheet lie in that block. The drawing creates, renames and deletes layouts, and has one
// that is current:
//
//   KvDbLayoutPtr plan = drawing->createLayout(L"Plan").safeOpenObject();
//   drawing->setCurrentLayout(L"Plan");        // the first visit sets its paper up
//   KvDbBlockTableRecordPtr paper = plan->getBlockTableRecordId().safeOpenObject(KvDb::kForWrite);
#pragma once

#include "DbObjectIterator.h"
#include "DbPlotSettings.h"

class KvDbDatabaseReactor;
class KvGiRasterImage;
class KvGiWorldDraw;

class KvDbLayout : public KvDbPlotSettings {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayout, KvDbLayoutImpl);

  // --- name and tab
  KvString getLayoutName() const;
  // Its entry in the dictionary follows. eModelLayoutName; in a drawing also eBadLayoutName, for one of <>/\":;?*|,=`
  // in it, and eLayoutNameInUse.
  virtual void setLayoutName(const KvString& name);
  int getTabOrder() const;
  virtual void setTabOrder(int order); // keeps 16 bits
  bool getTabSelected() const;
  virtual void setTabSelected(bool selected); // in no file, and not undone

  // --- its block
  KvDbObjectId getBlockTableRecordId() const;
  virtual void setBlockTableRecordId(const KvDbObjectId& block);
  // It gets the last tab, and a numbered name when its own is empty or taken; the block hears of it. Nothing has
  // changed when it throws: eNoDatabase, eDifferentDatabase, or what opening the block throws.
  virtual void addToLayoutDict(KvDbDatabase* database, KvDbObjectId block);
  bool isInitialized() const; // it is the model's, or its block has an entity
  bool isEmpty() const;       // there is nothing but the overall viewport

  // --- limits, extents and base point. Those of the model are the drawing's LIMMIN and so on, those of the sheet that
  // holds paper space PLIMMIN and so on: their setters set the variable, and the layout follows it.
  const KvGePoint2d& getLIMMIN() const;
  void setLIMMIN(const KvGePoint2d& corner);
  const KvGePoint2d& getLIMMAX() const;
  void setLIMMAX(const KvGePoint2d& corner);
  const KvGePoint3d& getEXTMIN() const;
  void setEXTMIN(const KvGePoint3d& corner);
  const KvGePoint3d& getEXTMAX() const;
  void setEXTMAX(const KvGePoint3d& corner);
  const KvGePoint3d& getINSBASE() const;
  void setINSBASE(const KvGePoint3d& base);
  bool getLIMCHECK() const;
  void setLIMCHECK(bool on);
  bool getPSLTSCALE() const;
  void setPSLTSCALE(bool on); // nothing for the model

  // --- viewports. The first of a sheet is the overall one, which shows the paper; the others look at the model.
  KvDbObjectIdArray getViewportArray() const;      // the living ones
  KvDbObjectId overallVportId() const;             // null for the model, and before the first visit
  KvDbObjectId activeViewportId() const;           // in which the user works; of the model its active tile
  void setActiveViewportId(KvDbObjectId viewport); // eInvalidInput for one of another layout
  bool annoAllVisible() const;                     // annotations are shown whatever their scales
  void setAnnoAllVisible(bool on);                 // stays off outside a drawing

  // --- its picture: the bytes of a bitmap (see KvThumbnailImage), or a raster image. Null is none.
  const void* thumbnailBitmap(unsigned long& size) const; // good until the picture changes
  void setThumbnailBitmap(const void* data, unsigned long size);
  KvSmartPtr<KvGiRasterImage> getPreviewImage() const;
  void setPreviewImage(const KvGiRasterImage* image); // eInvalidInput for one that no bitmap can hold

  // Of the floating viewports that are on; without floating ones, and for the model, the limits; else a usual paper.
  // eInvalidExtents without a block.
  KvResult getGeomExtents(KvGeExtents3d& extents) const override;
  // A copy gets a free name and the last tab; its block is none unless that was copied too.
  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  void subClose() override;
};

using KvDbLayoutPtr = KvSmartPtr<KvDbLayout>;

// For a host that draws the paper of sheets in its own way; it attaches one to the class KvDbLayout. Each gets the four
// corners of its rectangle, clockwise from the lower left, and answers whether it has drawn.
class KvDbLayoutPaperPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayoutPaperPE);
  virtual bool drawPaper(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
  virtual bool drawBorder(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
  virtual bool drawMargins(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
};

// --- the living viewports of a sheet as they are now: in the order of their numbers, and the last active one first
KvDbObjectIteratorPtr kvdbNewViewportsIterator(const KvDbLayout* layout);
KvDbObjectIteratorPtr kvdbNewViewportsActivityIterator(const KvDbLayout* layout);
void kvdbInvalidateLayoutViewports(const KvDbLayout* layout); // they are looked up in its block again

// A layout for a block that is there already; eBadLayoutName, and otherwise as addToLayoutDict.
KvDbLayoutPtr createLayout(KvDbDatabase* database, const KvString& name, KvDbObjectId block);

// --- for who has read a drawing
// Afterwards both spaces have a layout, each layout a block that knows it, and the tabs count from 0 without a gap.
void kvAdjustLayouts(KvDbDatabase* database);
// The reactor by which layouts follow the drawing's variables. New drawings have it; one serves them all.
KvDbDatabaseReactor* dbLayoutUpdater();
