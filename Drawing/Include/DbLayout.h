// KvDbLayout: a layout with its own paper space, or the layout of model space. It is a page setup with a name, a tab
// and a block; the block of a paper-space layout contains its viewports. Layouts are created, renamed and deleted
// through the database, and one of them is current:
//
//   KvDbLayoutPtr plan = drawing->createLayout(L"Plan").safeOpenObject();
//   drawing->setCurrentLayout(L"Plan");        // initialises the paper on the first call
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
  // Also renames its entry in the layout dictionary. Throws eModelLayoutName for the layout of model space. If the
  // layout is in a drawing, throws eBadLayoutName if the name contains one of <>/\":;?*|,=` and eLayoutNameInUse if it
  // is empty or another layout has it.
  virtual void setLayoutName(const KvString& name);
  int getTabOrder() const;
  virtual void setTabOrder(int order); // stored in 16 bits
  bool getTabSelected() const;
  virtual void setTabSelected(bool selected); // not saved in files and not restored by undo

  // --- block
  KvDbObjectId getBlockTableRecordId() const;
  virtual void setBlockTableRecordId(const KvDbObjectId& block);
  // Adds the layout to the drawing as its last tab and links it with the block. An empty name or one in use is replaced
  // by a numbered one. Throws eNoDatabase if `database` is null, eDifferentDatabase if the block is in another drawing,
  // eBlockConflict if it is neither model space nor a paper space or belongs to another layout, and an error if it
  // cannot be opened for write; nothing has changed then.
  virtual void addToLayoutDict(KvDbDatabase* database, KvDbObjectId block);
  bool isInitialized() const; // true for model space and if the block has entities
  bool isEmpty() const;       // true if the block has no entities except the overall viewport

  // --- limits, extents and base point. For the active paper-space layout these are the header variables PLIMMIN and so
  // on. The layout of model space follows LIMMIN and so on, but may have older values from its file. Setters set both.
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
  void setPSLTSCALE(bool on); // no effect for the layout of model space

  // --- viewports. The first viewport of a paper-space layout is the overall viewport, which shows the paper. The
  // others show model space.
  KvDbObjectIdArray getViewportArray() const;      // without erased viewports
  KvDbObjectId overallVportId() const;             // null for model space and before the layout is initialised
  KvDbObjectId activeViewportId() const;           // for model space the active model-space viewport
  void setActiveViewportId(KvDbObjectId viewport); // throws eInvalidInput if it is in another layout
  bool annoAllVisible() const;                     // whether annotative objects are shown at all scales
  void setAnnoAllVisible(bool on);                 // cannot be switched on outside a drawing

  // --- preview image, as the bytes of a bitmap (see KvThumbnailImage) or as a raster image; null if there is none
  const void* thumbnailBitmap(unsigned long& size) const; // valid until the image changes
  void setThumbnailBitmap(const void* data, unsigned long size);
  KvSmartPtr<KvGiRasterImage> getPreviewImage() const;
  void setPreviewImage(const KvGiRasterImage* image); // throws eInvalidInput if it cannot be stored as a bitmap

  // The extents of all floating viewports that are on. Without floating viewports, and for model space, the limits; if
  // these are invalid, a standard paper size. Returns eInvalidExtents if the layout has no block.
  KvResult getGeomExtents(KvGeExtents3d& extents) const override;
  // Gives the copy an unused name and the last tab. If the block is not copied too, the copy gets an empty one.
  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  // Draws the paper, its border and its margins, unless the context is for plotting or has no drawing.
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  void subClose() override;
};

using KvDbLayoutPtr = KvSmartPtr<KvDbLayout>;

// For applications that draw the paper of layouts themselves. Attach an object to the class KvDbLayout. Each function
// gets the four corners of its rectangle, clockwise from the lower left, and returns true if it has drawn it.
class KvDbLayoutPaperPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayoutPaperPE);
  virtual bool drawPaper(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
  virtual bool drawBorder(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
  virtual bool drawMargins(const KvDbLayout* layout, KvGiWorldDraw* draw, const KvGePoint3d* corners) = 0;
};

// --- iterators over the viewports of a layout, without erased ones. The first goes by viewport number, the second from
// the last activated viewport to the first.
KvDbObjectIteratorPtr kvdbNewViewportsIterator(const KvDbLayout* layout);
KvDbObjectIteratorPtr kvdbNewViewportsActivityIterator(const KvDbLayout* layout);
void kvdbInvalidateLayoutViewports(const KvDbLayout* layout); // searches the block for its viewports again

// Creates a layout for an existing block. Throws eBadLayoutName if the name contains a forbidden character; otherwise
// the same errors as KvDbLayout::addToLayoutDict.
KvDbLayoutPtr createLayout(KvDbDatabase* database, const KvString& name, KvDbObjectId block);

// --- functions for loaders
// Repairs the layouts of a drawing that has been read: model space and the active paper space get a layout if they lack
// one, layouts and blocks refer to each other, and tabs are numbered from 0 without gaps.
void kvAdjustLayouts(KvDbDatabase* database);
// The reactor that copies changes of header variables to the layouts. All new drawings share one object.
KvDbDatabaseReactor* dbLayoutUpdater();
