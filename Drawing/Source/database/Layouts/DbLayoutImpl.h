#pragma once

#include "DbDatabase.h"
#include "DbLayout.h"
#include "KvThumbnailImage.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "Views/UCSInfo.h"

class KvDbDictionary;
class KvDbViewport;

// What a layout has in common with the drawing's variables; see LayoutVariables.def.
struct KvLayoutValues {
  KvGePoint2d m_limMin, m_limMax;
  KvGePoint3d m_insBase, m_extMin, m_extMax;
  bool m_limCheck = false, m_psLtScale = true;

  static KvLayoutValues ofModelSpace(const KvDbDatabase* database);
  static KvLayoutValues ofPaperSpace(const KvDbDatabase* database);
};

class KvDbLayoutImpl : public KvDbPlotSettingsImpl, public KvUCSInfo, public KvLayoutValues {
public:
  KvDbLayoutImpl() { setDiffUndoEnabled(false); } // it follows the variables without a record

  bool isModelLayout() const override;
  bool holdsModelSpace() const { return isOfSpace(&KvDbDatabase::getModelSpaceId); } // of its own drawing
  bool holdsPaperSpace() const { return isOfSpace(&KvDbDatabase::getPaperSpaceId); }
  static bool isValidLayoutName(const KvString& name);
  // For what follows from the rest of the drawing, or is recorded with it. Open for read will do.
  static KvDbLayoutImpl* changeSilently(const KvDbLayout* layout);

  static void activated(const KvDbLayout* layout); // it has been entered, or has got paper space

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void audit(ObjectAudit& audit) override;

  // --- the paper in paper space. A rectangle: lower left, upper left, upper right, lower right; z stays as it is.
  void getBorderMarginRotatedRects(KvGePoint3d* border, KvGePoint3d* margin) const;
  static void getLayoutPaperExtents(const KvDbLayout* layout, KvGeExtents2d& extents); // adds the paper to them
  double psUnitToMM() const;

  // --- the two lists of viewports. They hold the same ids, erased ones too, or differ in length: then they are stale,
  // and the stack begins with the last active viewport, if that is known. Read them through validateLists.
  static KvDbLayoutImpl* validateLists(const KvDbLayout* layout);
  static void onViewportAdded(const KvDbViewport* viewport); // to any block; nothing when it is listed
  void buildListsFromDXF();   // by the numbers and ranks that the viewports were read with
  void buildListsFromVXTAB(); // of the sheet that holds paper space; stale when the table is damaged
  void setListsStale(KvDbObjectId lastActive = KvDbObjectId());
  void setLists(const KvDbObjectIdArray& viewports, const KvDbObjectId& lastActive); // the others in their order
  void bringToFront(KvDbObjectId viewport);                                          // of the stack, if it is there
  KvDbObjectId lastActiveViewport() const; // the first living one of the stack
  void forgetIds() override { m_viewports = m_viewportStack = {}; }

  KvString m_layoutName;
  KvDbSoftPointerId m_PaperSpaceId;
  KvInt32 m_tabOrder = 0;
  KvUInt16 m_otherLayoutFlags = 0; // from a file, of unknown meaning
  bool m_isTabSelected = false;
  bool m_owesTileModeNotice = false; // until it is closed
  KvThumbnailImage m_thumbnail;
  KvDbObjectIdArray m_viewports;     // the overall one first
  KvDbObjectIdArray m_viewportStack; // the last active one first

private:
  void auditViewports(ObjectAudit& audit);
  void auditBlockName(ObjectAudit& audit);
  bool isOfSpace(KvDbObjectId (KvDbDatabase::*space)() const) const;
};

// It gets a free name and the last tab.
void kvdbAddLayoutToDictionary(KvDbLayout* layout, KvDbDictionary* dictionary);
KvDbLayoutPtr kvdbCreateModelLayout(KvDbDatabase* database, KvDbObjectId modelSpace);
KvDbLayoutPtr kvdbCreatePaperLayout(KvDbDatabase* database, KvDbObjectId block, int tabOrder);
KvDbObjectId kvdbGetBlockLayoutId(const KvDbObjectId& block); // throws when the block does not open
