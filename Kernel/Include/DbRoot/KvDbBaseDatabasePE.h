// KvDbBaseDatabasePE: gives code that knows no database classes access to a database, which it only knows as a
// KvRxObject, and to its objects, which it only knows by their ids. It is a protocol extension of the database class:
//
//   const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(database);
//   for (const KvSmartPtr<KvRxIterator> it = access->layers(database); !it->done(); it->next()) use(it->object());
//
// A kind of database overrides what it has. Unless stated otherwise, the defaults return null, 0, false or an empty
// text, and eNotImplemented if they return a result. For drawings, the functions throw KvError_NotThatKindOfClass if
// `database` is no drawing, and eNullPointer if it is null.
#pragma once

#include "Gs/KvGsDCRect.h"
#include "KvArray.h"
#include "KvCodePage.h"
#include "KvRxIterator.h"
#include "KvString.h"

class KvBaseTextIterator;
class KvCmEntityColor;
class KvDbBaseHostAppServices;
class KvDbHandle;
class KvDbStub;
class KvGeBoundBlock3d;
class KvGePoint3d;
class KvGiDefaultContext;
struct KvGiAnnoScaleSet;
class KvGiLinetype;
class KvGiMapper;
class KvGiMaterialTraits;
class KvGsDevice;
class KvGsView;
class KvGiTextStyle;
class KvTimeStamp;
class KvUnitsFormatter;

class KvDbBaseDatabasePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseDatabasePE);

  // --- the application and the file
  virtual KvDbBaseHostAppServices* appServices(KvRxObject* database) const;
  virtual KvString getFilename(KvRxObject* database) const;
  virtual KvCodePageId getCodePage(KvRxObject* database) const;
  virtual KvTimeStamp getCreationTime(KvRxObject* database) const;
  virtual KvTimeStamp getUpdateTime(KvRxObject* database) const;
  virtual KvString getFingerPrintGuid(KvRxObject* database) const;
  virtual KvString getVersionGuid(KvRxObject* database) const;
  virtual int getUnits(KvRxObject* database) const;       // as in INSUNITS
  virtual int getMeasurement(KvRxObject* database) const; // 0 imperial, 1 metric
  virtual KvUnitsFormatter* baseFormatter(KvRxObject* database) const;

  // --- editing
  virtual void startTransaction(KvRxObject* database) const;
  virtual void abortTransaction(KvRxObject* database) const;
  virtual KvResult startUndoRecord(KvRxObject* database) const;
  virtual KvResult undo(KvRxObject* database) const;
  // Evaluates all fields again. Returns the first failure, or eServiceNotFound if the module with the fields is
  // missing.
  virtual KvResult evaluateFields(KvRxObject* database, int context) const;
  // The long transaction in which entities are being edited in place; see KvDbBaseLongTransactionPE. Returns null if
  // there is none, and for a null database.
  virtual KvDbStub* getCurrentLongTransation(const KvRxObject* database) const;

  // --- objects and ids. All return null or false for a null id and for objects that are not in a database.
  virtual KvDbStub* getId(const KvRxObject* object) const;
  virtual KvDbStub* getObject(KvRxObject* database, KvUInt64 handle) const; // null if there is none
  KvDbHandle getHandle(KvDbStub* id) const;
  KvRxObject* getDatabase(KvDbStub* id) const;
  KvDbStub* getOwner(KvDbStub* id) const;
  // Returns null if the object is erased or cannot be opened.
  virtual KvRxObjectPtr openObject(KvDbStub* id, bool forWrite = false) const;
  virtual bool upgradeOpen(KvRxObject* object) const; // also false if the object may not be changed now
  virtual void downgradeOpen(KvRxObject* object) const;
  // True for an object that must be drawn as a proxy, and for a reference to the block that contains it.
  virtual bool isAProxy(const KvRxObject* object) const;
  // The annotation scales for which the object has data. If it has none, returns false and leaves `scales` unchanged.
  virtual bool getAnnoScaleSet(KvDbStub* id, KvGiAnnoScaleSet& scales) const;

  // --- layouts and their blocks
  virtual KvSmartPtr<KvRxIterator> layouts(KvRxObject* database) const; // in the order of their tabs
  virtual KvDbStub* findLayoutNamed(KvRxObject* database, const KvString& name) const;
  KvRxObjectPtr getLayout(KvRxObject* database, const KvString& name) const; // open for read
  virtual KvDbStub* currentLayoutId(KvRxObject* database) const;
  virtual KvDbStub* getModelLayoutId(KvRxObject* database) const;
  virtual void setCurrentLayout(KvRxObject* database, const KvString& name) const;
  virtual void setCurrentLayoutId(KvRxObject* database, KvDbStub* layout) const;
  // The layout that a viewport displays: for the viewports on a paper, the model layout.
  virtual KvDbStub* viewportLayoutId(KvRxObject* database, KvDbStub* viewport) const;
  virtual KvDbStub* getModelBlockId(KvRxObject* database) const;
  virtual KvDbStub* getPaperBlockId(KvRxObject* database) const;

  // --- layers and styles
  virtual KvSmartPtr<KvRxIterator> layers(KvRxObject* database) const;
  virtual KvSmartPtr<KvRxIterator> visualStyles(KvRxObject* database) const;
  virtual KvDbStub* getVisualStyleId(KvRxObject* database, const KvString& name) const;
  // Both return false if the record cannot be opened, and throw KvError_NotThatKindOfClass if it is of another kind.
  // The linetype is then continuous, and the text style unchanged.
  virtual bool getLineTypeById(KvRxObject* database, KvDbStub* id, KvGiLinetype& linetype) const;
  virtual bool getTextStyleById(KvRxObject* database, KvDbStub* id, KvGiTextStyle& style) const;

  // --- drawing
  virtual KvSmartPtr<KvGiDefaultContext> createGiContext(KvRxObject* database) const;
  // A context in which only selected entities of the current space are drawn: of model space or, if a layout is
  // current, of its paper. Everything is drawn if `selected` is not a selection set, or an empty one. Returns null for
  // an object that is no drawing.
  virtual KvSmartPtr<KvGiDefaultContext> createFilteredGiContextForExport(KvRxObject* database,
                                                                          const KvRxObject* selected) const;
  // Adds a material with these properties to the drawing `destination`, with a new name, and returns its id in
  // `material`. The other arguments are not used. Returns eInvalidInput if `destination` is no drawing.
  virtual KvResult faceConversionHelper(KvDbStub*& material, KvRxObject* source, KvRxObject* destination,
                                        const KvGiMaterialTraits* traits, const KvGiMapper* mapper = nullptr,
                                        const KvCmEntityColor* color = nullptr) const;
  // Loads the plot style table of a layout into a context of this database, if the context is for plotting and the
  // layout plots with plot styles. This is the layout of the window that has been opened with the context or, without a
  // window, the current one. Does nothing if the file is missing. Use a new context for each plot: otherwise a layout
  // without plot styles gets those of the one that was plotted before.
  virtual void loadPlotstyleTableForActiveLayout(KvGiDefaultContext* context, KvRxObject* database) const;
  // The text must exist as long as the iterator.
  virtual KvSmartPtr<KvBaseTextIterator> createTextIterator(KvRxObject* database, const KvChar* text, int length,
                                                            bool raw, const KvGiTextStyle* style) const;
  // Returns the linetype of obscured lines as in OBSCUREDLTYPE, and their colour index. For another kind of database,
  // returns 0 and leaves the colour unchanged.
  virtual KvInt16 obscuredLineSettings(KvRxObject* database, KvUInt16& color) const;

  // --- windows. The device is one of the application, or a window that one of these functions has returned.
  // Opens a window on the current layout, or on any. See KvDbGsManager (DbGsManager.h), also for the palette.
  virtual KvSmartPtr<KvGsDevice> setupActiveLayoutViews(KvGsDevice* device, KvGiDefaultContext* context) const;
  virtual KvSmartPtr<KvGsDevice> setupLayoutView(KvGsDevice* device, KvGiDefaultContext* context,
                                                 KvDbStub* layout) const;
  virtual void setupPalette(KvGsDevice* device, KvGiDefaultContext* context, KvDbStub* layout,
                            KvUInt32 background) const;
  virtual KvDbStub* getNextViewForActiveLayout(KvGiDefaultContext*, KvDbStub*) const { return nullptr; }
  // Returns what exports a picture with its place on the earth (KvDbBaseGeoDataExportPE). Returns null if there is
  // none, or if the drawing has no geographic location. Also null if a device and a view are given, and the view does
  // not show the drawing from above, or shows the paper of the window.
  virtual KvRxObjectPtr getGeoData(const KvRxObject*, const KvGsDevice* /*device*/, const KvGsView* /*view*/) const {
    return nullptr;
  }

  // What a window is zoomed to. By default, to everything that can be plotted.
  enum ExtentsFlags : KvUInt32 {
    kTightMargin = 1,
    kViewExtents = 2,  // everything that can be seen in the viewport
    kGivenExtents = 4, // the extents of the caller, without a margin
    kDrawnExtents = 8, // what the graphics system draws
  };
  // Places the window on the paper as the page setup of its layout specifies, and resizes the device. The size may be
  // reversed, if the plot is upside down. `dpi` is the resolution of the printer. `clip` receives the part of the paper
  // on which the plot may be printed. Throws eNullObjectId if a pointer is null, KvError_NotThatKindOfClass if the
  // device is not a window, and KvError_WithId if the plotted view cannot be opened.
  virtual void applyLayoutSettings(KvGsDCRect& clip, KvGsDevice* device, KvRxObject* database, KvUInt32 extentsFlags,
                                   KvUInt32 dpi) const;
  // Resizes the device and zooms the window. Unless they are given, returns the extents that it shows then, in eye
  // coordinates. Throws eNullObjectId if a pointer is null or no view shows the layout. The last argument is not used.
  virtual void zoomToExtents(const KvGsDCRect& size, KvGsDevice* device, KvRxObject* database,
                             KvGeBoundBlock3d& extents, KvUInt32 extentsFlags = 0, KvDbStub* = nullptr) const;
  // Appends the names of the views that belong to a layout and, for each, the upper right and the lower left corner of
  // what it shows. With a window, the corners are in device coordinates, and views from another direction are left out.
  virtual void putNamedViewInfo(KvRxObject* database, KvDbStub* layout, KvArray<KvString>& names,
                                KvArray<KvGePoint3d>& corners, KvGsDevice* device = nullptr) const;

  // --- external references and threads
  virtual void loadXrefs(KvRxObject* database) const; // those that have not been loaded yet; failures are not reported
  virtual KvDbStub* xrefBlockId(KvRxObject* database) const; // in the host drawing; null if this is not an xref
  // While this is on, several threads may draw the database, and nobody may change it.
  virtual void setMultiThreadedRender(KvRxObject* database, bool on) const;
  virtual bool isExclusiveReadingEnabled(KvRxObject* database) const; // default: true

  // --- being notified when a database is destroyed. `reactor` is null, or the result of an earlier call for another
  // database. The caller keeps the result, and passes it to removeDatabaseUnloadReactor.
  class DatabaseUnloadReactor {
  public:
    virtual void goodbye(const KvRxObject* database) = 0;

  protected:
    ~DatabaseUnloadReactor() = default;
  };
  virtual KvRxObjectPtr addDatabaseUnloadReactor(KvRxObject* database, KvRxObject* reactor,
                                                 DatabaseUnloadReactor* notified) const;
  virtual void removeDatabaseUnloadReactor(KvRxObject* database, KvRxObject* reactor) const;
};
using KvBaseDatabasePEImpl = KvDbBaseDatabasePE; // the base for other kinds of databases
