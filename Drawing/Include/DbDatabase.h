// KvDbDatabase: a drawing in memory. It owns its objects, which are identified by ids and handles, stores the system
// variables of the drawing, and records changes for undo. A database is created by the host application services and
// held in a KvDbDatabasePtr; it is destroyed when the last such pointer is released.
//
//   KvDbDatabasePtr drawing = services.createDatabase();
//   KvDbObjectId id = drawing->addKvDbObject(MyObject::createObject());
#pragma once

#include "CmColor.h"
#include "DbDate.h"
#include "DbObject.h"
#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "KvCmTransparency.h"
#include "KvCodePage.h"
#include "KvDbHandle.h"
#include "Variables/VariableModes.h"

class KvDbAnnotationScale;
class KvDbBlockTableRecord;
class KvDbAppInfoRecordSet;
class KvDbDatabaseImpl;
class KvDbDatabaseReactor;
class KvDbDimStyleTableRecord;
class KvDbDictionary;
class KvDbHostAppServices;
class KvDbLayerStateManager;
class KvDbObjectContextManager;
class KvDbObjectIdGraph;
class KvDbTransactionReactor;
class KvDbUndoFiler;
class KvDbUnitsFormatter;
class KvFileDependencyManager;
class KvResBuf;
class KvStreamBuf;
class KvThumbnailImage;
struct KvSecurityParams;
template<class T> class KvSharedPtr;

namespace KvDb {
enum LayerAdskType : int { kSystemLightsLayer, kConstraintsLayer };
} // namespace KvDb

struct KvDbReadOptions {
  bool allowCPConversion = false; // texts may be converted to the system code page
  bool partial = false;           // objects are read from the file when they are first opened
  KvString password;              // for a protected drawing; it is not stored
  KvDbAuditInfo* audit = nullptr; // if not null, damaged files are recovered, and errors are reported here
};

struct KvDbWriteOptions {
  KvDb::SaveType type = KvDb::kDwg;
  KvDb::DwgVersion version{}; // 0: for a DWG file the version that `save` chooses, for a DXF file the newest
  bool savePreview = false;   // write the preview image of the drawing
  // DXF: decimal places of lengths, coordinates and angles, and of header variables. What rounds to 0 is lost: with 3
  // decimals, LTSCALE 0.0004 becomes 0. 16 and -1: the exact value
  int precision = 16;
};

using KvDbAnnotationScalePtr = KvSmartPtr<KvDbAnnotationScale>;

class KvDbDatabase : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabase);
  ~KvDbDatabase() override;
  void release() override; // destroys the database when the last smart pointer is released

  // Creates the contents that every drawing has: system variables, symbol tables with their standard records, and
  // dictionaries. Undo recording starts afterwards.
  void initialize(KvDb::MeasurementValue measurement);

  // --- objects
  // Adds the object, with the given owner and handle (null: the next free one), and returns its id. Returns null if
  // `object` is null or already in this database. Throws eDifferentDatabase if it is in another database, and
  // eDuplicateKey if the handle is in use.
  KvDbObjectId addKvDbObject(KvDbObject* object, const KvDbObjectId& ownerId = KvDbObjectId(), KvDbHandle handle = 0);
  // Returns the id for a handle, or null if there is none. With createIfNotFound, creates an id whose object can be
  // added later; a null handle then throws eInvalidInput.
  KvDbObjectId getKvDbObjectId(const KvDbHandle& handle, bool createIfNotFound = false, KvUInt32 reserved = 0);
  long approxNumObjects() const;
  KvDbHandle handseed() const; // the handle that the next object will get

  // --- symbol tables: getLayerTableId() and so on for each row of SymbolTables.def
#define KV_SYMBOL_TABLE(Class, getter, id) virtual KvDbObjectId getter() const;
#include "SymbolTables.def"
  KvDbObjectId getModelSpaceId() const; // the blocks of model space and of the current paper space
  KvDbObjectId getPaperSpaceId() const;
  KvDbObjectId getLayerZeroId() const;
  KvDbObjectId getLayerDefpointsId(bool createIfNotFound = false) const;
  // Throws eInvalidInput for an unknown `type`.
  KvDbObjectId getLayerAdskId(KvDb::LayerAdskType type, bool createIfNotFound = false) const;
  KvDbObjectId getLinetypeByBlockId() const;
  KvDbObjectId getLinetypeByLayerId() const;
  KvDbObjectId getLinetypeContinuousId() const;
  KvDbObjectId getTextStyleStandardId() const; // the first text style, whatever its name
  KvDbObjectId getRegAppAcadId() const;        // the record of the application "ACAD"
  bool newRegApp(const KvString& name);        // registers an application name; false if it already is registered
  // Loads the linetypes of a definition file (DbLinetypeFile.h) whose names match a pattern such as "DASH*". Throws
  // eNoLinetype if no name matches or a definition is invalid, and KvError_DuplicateRecordName if a linetype exists and
  // `duplicates` does not specify what to do. Linetypes that were loaded before the error remain.
  void loadLineTypeFile(const KvString& namePattern, const KvString& fileName,
                        KvDb::DuplicateLinetypeLoading duplicates = KvDb::kDltNotApplicable,
                        KvDb::TextFileEncoding encoding = KvDb::kTextFileEncodingDefault);

  // --- dictionaries: the named-object dictionary, and getLayoutDictionaryId(createIfNotFound) and so on for each row
  // of StandardDictionaries.def. Return null if there is no such dictionary.
  KvDbObjectId getNamedObjectsDictionaryId() const;
#define KV_STANDARD_DICTIONARY(Name, ...) KvDbObjectId get##Name##DictionaryId(bool createIfNotFound) const;
#include "StandardDictionaries.def"
  KvDbObjectId getPointCloudDictionaryId() const;                     // creates it if necessary
  KvSmartPtr<KvDbDictionary> dataLinkDictionary(KvDb::OpenMode mode); // created if `mode` is kForWrite
  KvDbObjectId dataLinkDictionaryId() const;
  KvDbObjectId getSectionManager() const;
  // The default materials. They are created if they are missing, unless the drawing is being loaded or has no
  // dictionaries.
  KvDbObjectId byLayerMaterialId() const;
  KvDbObjectId byBlockMaterialId() const;
  KvDbObjectId globalMaterialId() const;

  // --- layouts: one for model space, and paper-space layouts, one of which is the current paper space. See DbLayout.h,
  // and DbLayoutManager.h for notifications.
  virtual KvDbObjectId findLayoutNamed(const KvString& name) const; // null if there is none
  virtual int countLayouts() const;
  // Creates a paper-space layout with a new block as the last tab. If the name is empty or in use, the layout gets a
  // numbered one, such as "Layout4". Throws eBadLayoutName if the name is not valid.
  virtual KvDbObjectId createLayout(const KvString& name, KvDbObjectId* block = nullptr);
  // Throws if there is no layout oldName. If newName is not allowed, throws eModelLayoutName, eBadLayoutName or
  // eLayoutNameInUse like KvDbLayout::setLayoutName.
  virtual void renameLayout(const KvString& oldName, const KvString& newName);
  // Deletes the layout and its block. If it was the current paper space, the newest other layout takes its place.
  // Throws KvError_InvalidKey if there is no such layout, eModelLayout for that of model space, and eLastLayout if
  // there is no other paper-space layout.
  virtual void deleteLayout(const KvString& name);

  // --- current layout and viewport
  KvDbObjectId currentLayoutId() const; // the model layout if TILEMODE is on, otherwise that of the current paper space
  // Returns the name of the current layout, or with allowModel = false that of the current paper space.
  virtual KvString findActiveLayout(bool allowModel) const;
  virtual KvDbObjectId getActiveLayoutBTRId() const; // the block of the current layout
  // When a paper-space layout becomes current for the first time, it gets its overall viewport, and a paper size if it
  // has none. Has no effect while TRACEMODE is 2. Throws eLayoutNotFound, eDifferentDatabase, and errors thrown by
  // reactors; the current layout is then unchanged.
  virtual void setCurrentLayout(const KvDbObjectId& layout);
  virtual void setCurrentLayout(const KvString& name);
  KvDbObjectId activeViewportId() const;          // of the current layout; null if a sheet has none
  virtual KvDbObjectId paperSpaceVportId() const; // the overall viewport of the current paper space, or null
  // the block for new entities; model space if a viewport of a layout is active
  virtual KvDbObjectId currentSpaceId() const;
  // Computes EXTMIN and EXTMAX from model space, and PEXTMIN and PEXTMAX from paper space, ignoring frozen layers. If a
  // space is empty, its variables are unchanged. `exact` measures the individual entities of rotated block references
  // instead of the bounding box of the block.
  void updateExt(bool exact = false);
  // Set the coordinate system (UCS) of the active viewport, and with it the current one of the drawing. Throw
  // eAxesNotPerpendicular, eInvalidInput if `view` is not one of the six orthographic views, and
  // KvError_NotThatKindOfClass if the object is not a UCS table record. A ucsId that is null, erased or of another
  // database is ignored.
  void setCurrentUCS(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis);
  void setCurrentUCS(KvDb::OrthographicView view);
  void setCurrentUCS(const KvDbObjectId& ucsId);
  // UCSORGTOP, PUCSORGTOP and so on, selected by `view`. Throw eInvalidInput if it is not one of the six orthographic
  // views.
  KvGePoint3d getUCSBASEORG(KvDb::OrthographicView view) const;
  void setUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin);
  KvGePoint3d getPUCSBASEORG(KvDb::OrthographicView view) const;
  void setPUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin);

  KvDbLayerStateManager* getLayerStateManager() const; // owned by the drawing; see DbLayerStateManager.h

  // --- annotation scales; see DbAnnotationScale.h
  // With createIfNotFound, a missing or empty scale list is filled with the usual scales. Throws if it cannot be
  // opened.
  KvDbObjectId getScaleListDictionaryId(bool createIfNotFound) const;
  KvSmartPtr<KvDbObjectContextManager> objectContextManager() const;
  // CANNOSCALE of model space, whichever layout is current. If that scale has been erased, returns 1:1 or the first
  // scale of the list.
  KvDbAnnotationScalePtr cannoscale() const;
  // Uses the drawing's own scale of the same name. Throws eKeyNotFound, or eDifferentDatabase for a scale of another
  // drawing, if there is none, and eWasErased if the scale has been erased. Does nothing if it is current already.
  void setCannoscale(KvDbAnnotationScale* scale);

  // --- cloning. Each operation is a transaction of the destination; nothing remains if it throws. References between
  // the originals become references between their clones, and the mapping (DbIdMapping.h) contains the id of each
  // clone. Clones of entities keep the draw order of the originals, if these have one. Ids that cannot be opened are
  // skipped.
  //
  // If deferXlation is true, the operation remains open, and can be continued by further calls with the same mapping.
  // It is completed by a call with deferXlation = false, or cancelled by abortDeepClone. A mapping can be reused after
  // that, and is cleared first.
  //
  // Clones objects within this drawing, together with all objects that they own. Throws eNullOwner if `owner` is null,
  // and eDifferentDatabase if it or the mapping belongs to another database.
  void deepCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId owner, KvDbIdMapping& idMap,
                        bool deferXlation = false);
  // Clones objects into the drawing of `owner`, together with all objects that they need. `rule` determines what
  // happens if a name exists there. Throws eNullOwner if `owner` is null, and eInvalidInput for kDrcNotApplicable and
  // kDrcXrefMangleName.
  void wblockCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId owner, KvDbIdMapping& idMap,
                          KvDb::DuplicateRecordCloning rule, bool deferXlation = false);
  void abortDeepClone(KvDbIdMapping& idMap); // does nothing unless the operation is open

  // --- exporting to a new drawing, which gets the system variables of this one and everything that its entities need.
  // The forms without a block parameter transform the new model space so that the current UCS becomes the world
  // coordinate system.
  KvSmartPtr<KvDbDatabase> wblock(); // all layouts, but no named views and coordinate systems that nothing uses
  // Exports the entities of a block to model space, or to paper space if the block is a paper space. Throws
  // eDifferentDatabase if it belongs to another drawing, and eNoDatabase if it is an xref that is not loaded.
  KvSmartPtr<KvDbDatabase> wblock(KvDbObjectId block);
  // Apart from the change of the UCS, the entities keep their coordinates: `basePoint`, in the current UCS, becomes
  // INSBASE. Throws eWrongObjectType if an id belongs to another drawing, or an object is neither an entity nor part of
  // every new drawing, for example an xrecord.
  KvSmartPtr<KvDbDatabase> wblock(const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint);
  // Exports into the model space of an existing drawing, without transforming the entities. Throws eNoDatabase if
  // `destination` is null, and eInvalidInput like wblockCloneObjects.
  void wblock(KvDbDatabase* destination, const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint,
              KvDb::DuplicateRecordCloning rule);

  // --- inserting another drawing into this one, together with its layers, styles and blocks. If a name exists in both,
  // the definition of this drawing is kept. `source` is never changed, whatever preserveSourceDatabase is. All forms
  // throw eNoDatabase if `source` is null.
  //
  // Inserts the model space of `source` as a block, with INSBASE as its base point. If a block with this name exists,
  // its content is replaced; its id and the references to it remain. Throws eBlockConflict if `source` contains another
  // block with this name.
  KvDbObjectId insert(const KvString& blockName, KvDbDatabase* source, bool preserveSourceDatabase = true);
  // Inserts a block of `source`. Throws eBlockNotFound if it does not exist, and eNoDatabase if it is an xref that is
  // not loaded. To bring an xref itself, use wblockCloneObjects, if this drawing has no block of its name.
  KvDbObjectId insert(const KvString& sourceBlockName, const KvString& blockName, KvDbDatabase* source,
                      bool preserveSourceDatabase = true);
  // Inserts the model space of `source` into the current space. If `transform` does not scale uniformly, the entities
  // are inserted without transforming them, with a warning.
  void insert(const KvGeMatrix3d& transform, KvDbDatabase* source, bool preserveSourceDatabase = true);

  // --- for a drawing that is loaded as an external reference (XRefMan.h). restoreOriginalXrefSymbols gives the drawing
  // its own names and symbol table records back, and its ids refer to its own objects again.
  // restoreForwardingXrefSymbols merges it into the host drawing again. Both are recorded for undo in the host drawing,
  // and throw eNotXref for any other drawing.
  KvDbObjectId xrefBlockId() const; // in the host drawing; null if this is not an xref
  void restoreOriginalXrefSymbols();
  void restoreForwardingXrefSymbols();

  // --- unused objects: those that are neither hard-owned nor the target of a hard pointer. These functions scan the
  // whole drawing and do not erase anything. Do not call them from several threads at once or while the drawing is
  // being loaded. Do not call them during a save either, such as from its reactors: the objects are then converted to
  // the version of the file, so records that the drawing uses may seem unused. Null ids and ids of other drawings count
  // as used.
  void purge(KvDbObjectIdArray& ids) const; // removes the used objects from `ids`
  // Removes the used objects from a graph of candidates, one node for each; none is a root, and the function adds the
  // edges. Objects that are only used by other unused ones remain in the graph, so one call finds all.
  void purge(KvDbObjectIdGraph& graph) const;
  // adds the number of uses of ids[i] to counts[i]
  void countHardReferences(const KvDbObjectIdArray& ids, KvUInt32* counts) const;

  // --- reactors. What they throw before a change refuses it. After a change it is too late: the change stays.
  void addReactor(KvDbDatabaseReactor* reactor) const; // ignores null, and reactors that are already registered
  void removeReactor(KvDbDatabaseReactor* reactor) const;
  virtual void addTransactionReactor(KvDbTransactionReactor* reactor);
  // if it was added several times, removes it once
  virtual void removeTransactionReactor(KvDbTransactionReactor* reactor);

  // --- transactions; they can be nested. Objects that are changed in a transaction remain open until the outermost one
  // ends or is aborted.
  virtual void startTransaction();
  virtual bool flushAllTransactedChanges(); // sends the pending notifications of changes; false if there are none
  virtual void endTransaction();
  // If the library has started the innermost transaction, for an operation that calls a reactor, this refuses the
  // operation: it takes its changes back when it ends, and throws. A save cannot be refused in this way. Throws
  // eNotApplicable in a loop that waits for such a transaction to end. Throws eNothingToUndo if something was changed
  // in the transaction while undo recording was off; these changes may stay.
  virtual void abortTransaction();
  virtual int numActiveTransactions();

  // --- system variables: getLTSCALE() and setLTSCALE(value), and so on for each row of HeaderVariables.def; dimasz()
  // and setDimasz(value), and so on for each row of DimensionVariables.def. A setter throws KvError_InvalidSysvarValue
  // if the value is not valid for the variable, which is then unchanged. Setting the current value again does nothing.
  // Any other change is recorded for undo, and reactors are notified before and after it. Read-only variables have no
  // setter.
#define KV_HDR(N, T, ...) virtual T get##N() const;
#include "Variables/HeaderVariables.def"
#define KV_HDR(N, T, Mode, ...) KV_IF_SETTABLE(Mode, virtual void set##N(T value);)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, T, ...)                                                                                              \
  virtual T dim##N() const;                                                                                            \
  virtual void setDim##N(T value);
#include "Variables/DimensionVariables.def"
  KvDbDate getTDCREATE() const; // TDUCREATE and TDUUPDATE in local time
  KvDbDate getTDUPDATE() const;
  void resetTimes();       // as for a drawing created now; without notification and undo
  bool getDIMANNO() const; // true if the current dimension style is annotative
  // DIMFIT and DIMUNIT of old file versions, converted to and from DIMATFIT and DIMTMOVE, and DIMLUNIT and DIMFRAC.
  // Setting them does not notify reactors and is not recorded for undo.
  int dimfit() const;
  int dimunit() const;
  void setDimfit(int fit);
  void setDimunit(int unit);
  static bool isValidLineWeight(KvInt32 weight); // true for standard weights, by layer, by block and default
  static KvDb::LineWeight getNearestLineWeight(KvInt32 weight); // the nearest standard weight, in 1/100 mm
  KvDbObjectId detailViewStyle() const { return getCVIEWDETAILSTYLE(); }
  void setDetailViewStyle(const KvDbObjectId& style) { setCVIEWDETAILSTYLE(style); }
  KvDbObjectId sectionViewStyle() const { return getCVIEWSECTIONSTYLE(); }
  void setSectionViewStyle(const KvDbObjectId& style) { setCVIEWSECTIONSTYLE(style); }
  KvDbUnitsFormatter& formatter() const; // formats values according to the system variables
  KvString getCGEOCS() const;            // the identifier of the geographic coordinate system; empty if there is none

  // --- access to system variables by name (case-insensitive). Besides the variables above, these include variables of
  // the application, and values of the current view, layout and styles. DbSysVarInfo.h lists them and converts values
  // to text. Both functions throw KvError_UnknownSysvar if the name is unknown.
  KvSmartPtr<KvResBuf> getSysVar(const KvString& name) const;
  // Throws eNotImplemented if the variable is read-only, KvError_InvalidResBuf if the value is of the wrong type, and
  // KvError_InvalidSysvarValue if it is not valid. The variable is then unchanged.
  void setSysVar(const KvString& name, const KvResBuf* value);

  // --- styles of the entity module. tablestyle() and mleaderstyle() return the current style; they create the default
  // style if it is missing, and make it current if there is no current style.
  KvDbObjectId tablestyle() const;
  KvDbObjectId mleaderstyle() const;
  void setTablestyle(KvDbObjectId style) { setCTABLESTYLE(style); }
  void setMLeaderstyle(KvDbObjectId style);   // like setCMLEADERSTYLE, but does not change MLEADERSCALE
  KvDbObjectId getDimStyleStandardId() const; // the first dimension style that is not erased
  // Sets all dimension variables to the values of the style; DIMSTYLE is unchanged. If one value is not valid, none is
  // set. These functions throw KvError_NotThatKindOfClass if the object is not a dimension style.
  void setDimstyleData(const KvDbDimStyleTableRecord* style);
  void setDimstyleData(KvDbObjectId style);
  void getDimstyleData(KvDbDimStyleTableRecord* style) const; // copies the dimension variables to `style`
  // A dimension style can have a child style for each type of dimension. Its name is that of the parent, followed by
  // "$" and a digit. Return null if there is none.
  KvDbObjectId getDimstyleChildId(const KvRxClass* dimensionClass, const KvDbObjectId& parentStyle) const;
  KvDbObjectId getDimstyleParentId(const KvDbObjectId& childStyle) const;
  // Returns the style and the values for a new dimension of the class. The style is the child style of the current
  // style or, if there is none, the current style itself. Dimension variables of the drawing that differ from the
  // current style override its values.
  KvResult getDimstyleChildData(const KvRxClass* dimensionClass, KvDbDimStyleTableRecord* values,
                                KvDbObjectId& style) const;

  // --- memory; see KvDbPageController. These return false if the application has no page controller.
  // Removes objects from memory that nobody has open, those that were closed longest ago first, until the controller
  // returns eStopPaging. Does nothing while the drawing is being loaded or used by several threads.
  bool pageObjects();
  bool enqueuePaging(const KvDbObjectId& id); // makes the object a candidate, as closing it does

  // --- undo. The application calls startUndoRecord before each command; undo and redo then revert or repeat one such
  // step. If undo or redo throws, the drawing and its undo history are unchanged, unless a reactor threw in undoEnded:
  // then the step has been undone or redone. In a drawing for which startUndoRecord has never been called, each
  // outermost transaction is a step. During a transaction, these functions do nothing, except for the queries,
  // clearUndo and clearRedo.
  //
  // startUndoRecord ends redo, even if the command is cancelled afterwards. So call it only before commands that change
  // the drawing.
  //
  // undo passes over commands that have changed nothing or were aborted, and takes back the one before. So an
  // application that keeps a list of command names must leave these commands out.
  void startUndoRecord();
  bool hasUndo() const;
  void undo(); // throws eNothingToUndo if there is no step
  bool hasRedo() const;
  void redo(); // does nothing if there is no step; throws eNotApplicable if a reactor aborts the transaction of redo
  void clearUndo(); // an open transaction can still be aborted
  void clearRedo();
  void setUndoMark(); // adds a mark, as a step of its own; without an undo controller, to the next step
  // Reverts all steps back to the last mark, or all steps if there is none. What reactors change in undoEnded is
  // reverted together with the next step; after the last step it stays. Until undoBack returns, startUndoRecord,
  // setUndoMark and blockUndoRecording do nothing.
  void undoBack();
  bool hasUndoMark() const;
  int getUNDOMARKS() const;
  // All steps between begin = true and begin = false are reverted together. Without an undo controller, only the last
  // of them can be.
  void blockUndoRecording(bool begin);
  bool isUndoBlockStarted() const;
  KvDbDwgFiler* undoFiler(); // for partial undo records of the database itself; null if none is to be written
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

  // --- graphics update of objects that are changed in a transaction
  void enableGraphicsFlush(bool enable); // enabled again when the outermost transaction ends
  void flushGraphics();                  // notifies the graphics model of the changes so far

  // --- multithreading. kMTRendering can be set several times, also by several threads, and ends after as many calls
  // with kSTMode. Setting it first reads the rest of the file, and creates missing objects that getters would create.
  virtual void setMultiThreadedMode(KvDb::MultiThreadedMode mode);
  KvDb::MultiThreadedMode multiThreadedMode() const;
  bool isMultiThreadedMode() const { return multiThreadedMode() != KvDb::kSTMode; }

  // --- files. These functions throw KvError_FileNotFound if the module for the file formats is not installed.
  // Reads a DWG or DXF file from the beginning of the stream. Throws eNotApplicable if the database already has
  // contents (see `initialize`). After any other error, the database must not be used any more.
  void readFile(KvStreamBuf* stream, const KvDbReadOptions& options = {});
  void readFile(const KvString& path, const KvDbReadOptions& options = {},
                Kvg::FileShareMode shareMode = Kvg::kShareDenyWrite);
  // Writes to the current position of the stream. Data that the file version does not support is reported as a warning
  // to the application. After an error, the drawing is unchanged, and so is an existing file at `path`. Otherwise the
  // new file replaces it, whatever it contains. Exception: if no file can be created beside the old one, it is
  // overwritten, and may be incomplete after an error.
  //
  // A DWG file at `path` becomes the file of the drawing (getFilename), to which `save` saves. After writing a backup,
  // set the old name again with setFilename.
  void writeFile(KvStreamBuf* stream, const KvDbWriteOptions& options = {});
  void writeFile(const KvString& path, const KvDbWriteOptions& options = {});
  // Saves the drawing as a DWG file in the stream that contains its old file. Most data of unknown format only fits
  // into files of the version from which it was read (see DbProxyObject.h). The new file has the version of the old one
  // if the drawing has such data from that, else the one into which most entities of unknown format fit, and the newest
  // if there are none.
  //
  // If the stream still contains what was last read or saved, in the newest version, only the changes are added to it.
  // A crash or a full disk at any moment then leaves the old drawing or the new one. Otherwise, and if too much of the
  // file is unused (see ISAVEPERCENT), the whole file is written anew.
  void save(KvStreamBuf* stream, bool savePreview = false);
  // Likewise. Throws KvError and changes nothing unless `path` is getFilename(), written in the same way, and the DWG
  // file there has the drawing that this one last read from there or wrote there: somebody else may have saved other
  // work. Copies of that file are accepted. So a new drawing must be written with writeFile first. Another drawing that
  // was opened partially from the same file cannot read further objects from it afterwards.
  void save(const KvString& path, bool savePreview = false);
  // The preview image, which is read from and written to files: the bytes of a bitmap (see KvThumbnailImage.h), or
  // null. The pointer is valid until the image is changed. Setting it is not recorded for undo.
  const void* thumbnailBitmap(unsigned long& size) const;
  void setThumbnailBitmap(const void* data, unsigned long size);
  bool retainOriginalThumbnailBitmap() const; // true: all files are written with it, whatever savePreview is
  void setRetainOriginalThumbnailBitmap(bool retain);
  bool isPartiallyOpened() const; // some objects may not have been read yet
  void closeInput();              // reads all remaining objects and closes the file
  bool isDatabaseLoading() const;
  bool isDatabaseConverting() const;  // while saving; changes are reverted afterwards
  bool isPerObjectConverting() const; // objects are converted one by one as they are read
  // If the bit with the value 2 is set, indexes of blocks are updated step by step (see DbIndex.h); applications may
  // use the other bits. Not written to files.
  KvInt32 indexingMode() const;
  void setIndexingMode(KvInt32 mode);
  KvResult dwgInFields(KvDbDwgFiler* filer) override; // the header; see DbHeaderFiler.h
  void dwgOutFields(KvDbDwgFiler* filer) const override;

  // --- audit: examines the settings and all objects of the drawing
  //
  //   KvDbAuditInfo audit;
  //   audit.setFixErrors(true); // without this, nothing is changed
  //   drawing->auditDatabase(&audit);
  //   for (const KvAuditInfo::Report& report : audit.reports()) ...
  //
  // All repairs together are one transaction, which undo takes back. An application that refuses a repair, for example
  // with an overrule, prevents only that one. If an exception is thrown, the drawing is as it was before. Throws
  // eNullObject if `auditInfo` is null, and KvError_FileNotFound if the entity module is missing.
  void auditDatabase(KvDbAuditInfo* auditInfo);
  void audit(KvDbAuditInfo* auditInfo) override; // the same

  // --- origin of the drawing
  KvDbHostAppServices* appServices() const;
  KvDbAuditInfo* auditInfo() const;        // while a damaged file is being recovered, otherwise null
  KvDb::SaveType originalFileType() const; // kUnknown if it was not read from a file
  KvDb::DwgVersion originalFileVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  // The version of the program that wrote the file; 0 if unknown.
  KvDb::DwgVersion originalFileSavedByVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  bool isEMR() const; // created while the application had the educational stamp enabled
  KvDb::DwgVersion version(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  virtual bool usingCoreOnly() const { return false; }               // true: works without the entity module
  KvSmartPtr<KvFileDependencyManager> fileDependencyManager() const; // the external files that it uses
  virtual KvString originalFilename() const;
  virtual KvString getFilename() const;
  virtual void setFilename(const KvString& name);
  KvInt32 numberOfSaves() const;
  // 0 if it has not been saved
  KvDb::DwgVersion lastSavedAsVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  // Returns true if flags and password are set, so that the DWG files of the drawing are protected.
  bool securityParams(KvSecurityParams& params) const;
  // The program that last wrote the file, and all programs that ever did (DbAppInfo.h); null if the file contains no
  // such information.
  KvSharedPtr<KvDbAppInfoRecordSet> getAppInfo() const;
  KvSharedPtr<KvDbAppInfoRecordSet> getAppInfoHistory() const;
  void setSecurityParams(const KvSecurityParams& params, bool reserved = true);
  KvString classDxfName(const KvRxClass* cls) const; // the name of the class in DXF files

protected:
  KvDbDatabase();
  KvResult subErase(bool) override { return eCannotBeErased; }

private:
  KvDbDatabaseImpl* m_pDatabaseImpl; // m_pImpl with its actual type
  friend class KvDbDatabaseImpl;
};

using KvDbDatabasePtr = KvSmartPtr<KvDbDatabase>;

// While an object of this class exists, changes of the drawing are treated as derived data: objects that are created
// when they are first requested, or data that is updated when an object closes. Such changes are not recorded for undo,
// do not clear redo, and are not reverted when a transaction is aborted. Use it only for data that can be derived
// again. (Other changes clear redo even if undo recording is disabled.)
class KvDbDerivedWrite {
public:
  explicit KvDbDerivedWrite(const KvDbDatabase* database); // does nothing if `database` is null
  ~KvDbDerivedWrite();
  KvDbDerivedWrite(const KvDbDerivedWrite&) = delete;
  KvDbDerivedWrite& operator=(const KvDbDerivedWrite&) = delete;

private:
  KvDbDatabasePtr m_pDatabase;
};

// Sets a function that is called for each dynamic block that is defined by inserting, in any drawing; null removes it.
void setBlockRedefinitionCallback(void (*callback)(KvDbBlockTableRecord*));
// Reads the preview image of a DWG or DXF file without reading the drawing. `image` is empty if there is none. Throws
// if the file is damaged.
void kvDbGetPreviewBitmap(KvStreamBuf* stream, KvThumbnailImage* image);
// Disables or enables the notification of database reactors; returns the previous state.
bool kvdbSetDbNotificationSuppression(KvDbDatabase* database, bool suppress);
// Sets the current file version of the drawing. This is recorded for undo, but reactors are not notified.
void kvDbSetCurrentVersion(KvDbDatabase* database, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);
// The unused bytes in the file of the drawing, which saving has left there. They are used for the next changes.
KvUInt32 getGapsAmount(const KvDbDatabase* database);
// If the DWG file from which the drawing was read was written by this library, returns the name of the library and its
// version at that time; otherwise empty, and always for AC1015 files, which do not contain it.
KvString kvFileWasSavedByKVGSoftware(const KvDbDatabase* database);
// Returns the first of three texts that a previous program has stored in the drawing to identify itself; empty if there
// are none.
KvString kvPreviousProductInfo(const KvDbDatabase* database, KvString* second = nullptr, KvString* third = nullptr);
// Returns whether a background colour (red in the lowest byte) requires the colours for light backgrounds.
constexpr bool kvdbIsLightColor(KvUInt32 color) { return (color & 0x808080) != 0; }
