#pragma once

#include "DbDatabase.h"
#include "DbLayout.h"
#include "KvThumbnailImage.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "Views/UCSInfo.h"
#include <unordered_map>
#include <vector>

class KvDbDictionary;
class KvDbViewport;

// Values that a layout shares with header variables; see LayoutVariables.def.
struct KvLayoutValues {
  KvGePoint2d m_limMin, m_limMax;
  KvGePoint3d m_insBase, m_extMin, m_extMax;
  bool m_limCheck = false, m_psLtScale = true;

  static KvLayoutValues ofModelSpace(const KvDbDatabase* database);
  static KvLayoutValues ofPaperSpace(const KvDbDatabase* database);
};

class KvDbLayoutImpl : public KvDbPlotSettingsImpl, public KvUCSInfo, public KvLayoutValues {
public:
  KvDbLayoutImpl() { setDiffUndoEnabled(false); } // fields that follow header variables change without undo records

  bool isModelLayout() const override;
  // Whether its block is the model space, or the active paper space, of its drawing.
  bool holdsModelSpace() const { return isOfSpace(&KvDbDatabase::getModelSpaceId); }
  bool holdsPaperSpace() const { return isOfSpace(&KvDbDatabase::getPaperSpaceId); }
  static bool isValidLayoutName(const KvString& name);
  static void checkNewName(KvDbLayout* layout, const KvString& name); // throws the errors of KvDbLayout::setLayoutName
  // For changes without notification and undo record: those that follow from other objects, or are recorded with them.
  // The layout need only be open for read.
  static KvDbLayoutImpl* changeSilently(const KvDbLayout* layout);

  static void activated(const KvDbLayout* layout); // call this after it was entered or has got the active paper space
  // What a window needs. Neither function has an effect during undo, or while several threads use the drawing.
  // Gives a layout that was never visited its paper and its overall viewport, which shows everything.
  static void prepareForWindow(const KvDbLayout* layout);
  // Files do not contain erased viewports, so another viewport would take the place of an erased overall viewport. Call
  // this when a save begins.
  static void uneraseOverallViewports(const KvDbDatabase* database);
  // Makes this viewport of the layout the overall one, or a new viewport if it is null. The others are floating ones.
  static void setOverallViewport(const KvDbLayout* sheet, KvDbObjectId viewport);
  // Gives the active viewport a sun if it has none. Does nothing if there is something to redo, which would be lost.
  static void addSunForWindow(const KvDbLayout* layout);
  // Call this after a floating viewport of the current layout was erased. If model space had the UCS of this viewport,
  // it gets that of the one that was active before.
  static void viewportErased(const KvDbViewport* viewport);

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void audit(KvObjectAudit& audit) override;

  // --- the rectangles of the paper. Their corners are lower left, upper left, upper right and lower right; z is not
  // changed.
  void getBorderMarginRotatedRects(KvGePoint3d* border, KvGePoint3d* margin) const;
  static void getLayoutPaperExtents(const KvDbLayout* layout, KvGeExtents2d& extents); // adds the paper to `extents`
  double psUnitToMM() const;

  // --- the two lists of viewports, by number and by activity. Both contain the same ids, also those of erased
  // viewports. If their lengths differ they are stale, and the stack contains only the last active viewport, or null if
  // that is unknown. Read the lists through validateLists, which rebuilds stale ones.
  static KvDbLayoutImpl* validateLists(const KvDbLayout* layout);
  static void onViewportAdded(const KvDbViewport* viewport); // in any block; ignores viewports that are already listed
  void buildListsFromDXF();   // sorted by the numbers that the viewports have in the file
  void buildListsFromVXTAB(); // for the active paper space; stale if the table is damaged
  void setListsStale(KvDbObjectId lastActive = KvDbObjectId());
  // The stack begins with `lastActive`, followed by the others in their order.
  void setLists(const KvDbObjectIdArray& viewports, const KvDbObjectId& lastActive);
  void bringToFront(KvDbObjectId viewport); // moves it to the front of the stack, if it is there
  KvDbObjectId lastActiveViewport() const;  // the first one in the stack that is not erased; null if there is none
  void forgetIds() override { m_viewports = m_viewportStack = {}; }

  KvString m_layoutName;
  KvDbSoftPointerId m_PaperSpaceId;
  KvInt32 m_tabOrder = 0;
  KvUInt16 m_otherLayoutFlags = 0; // read from files; their meaning is unknown
  bool m_isTabSelected = false;
  bool m_isTileModeNotificationPending = false; // reactors are notified when the layout is closed
  KvThumbnailImage m_thumbnail;
  KvDbObjectIdArray m_viewports;     // the overall viewport is the first
  KvDbObjectIdArray m_viewportStack; // the last active viewport is the first

private:
  void auditViewports(KvObjectAudit& audit);
  void auditBlockName(KvObjectAudit& audit);
  bool isOfSpace(KvDbObjectId (KvDbDatabase::*space)() const) const;
};

// "Layout1", or as the application translates it. Its text may lack the number.
KvString kvdbNumberedLayoutName(const KvDbDatabase* database, int number);
// Adds the layout as the last tab. An empty name or one in use is replaced by a numbered one.
void kvdbAddLayoutToDictionary(KvDbLayout* layout, KvDbDictionary* dictionary);
KvDbLayoutPtr kvdbCreateModelLayout(KvDbDatabase* database, KvDbObjectId modelSpace);
KvDbLayoutPtr kvdbCreatePaperLayout(KvDbDatabase* database, KvDbObjectId block, int tabOrder);
KvDbObjectId kvdbGetBlockLayoutId(const KvDbObjectId& block); // throws if the block cannot be opened

// --- for damaged drawings
// Searches for the block that refers to a layout. The blocks are only opened once, for the first layout.
class KvDbBlocksOfLayouts {
public:
  KvDbObjectId find(const KvDbLayout* layout); // null if there is none

private:
  std::unordered_map<KvDbStub*, std::vector<KvDbObjectId>> m_blocks; // by layout
  bool m_isFilled = false;
};
// Whether the layout can have the block. Returns false if another layout in the dictionary has it.
bool kvdbIsBlockFor(const KvDbObjectId& block, const KvDbObjectId& layout, const KvDbDictionary* layouts);
