// KvDbDatabase: a drawing in memory. It owns its objects, names them by ids and handles, carries the drawing's
// settings, and records what changes so that it can be undone. Create one through the host services, hold it in a
// KvDbDatabasePtr, and let it go: the last holder's release destroys it.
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
  bool allowCPConversion = false; // texts may change to the code page of the system
  bool partial = false;           // objects stay in the file until they are opened
  KvString password;              // of a protected drawing; in memory only
  KvDbAuditInfo* audit = nullptr; // given: the file is recovered, and the audit told what was wrong
};

struct KvDbWriteOptions {
  KvDb::SaveType type = KvDb::kDwg;
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT;
  bool savePreview = false; // the file gets the picture that the drawing has
  int precision = 16;       // DXF: decimals of reals; 16 and -1 write each so that it reads back as it was
};

using KvDbAnnotationScalePtr = KvSmartPtr<KvDbAnnotationScale>;

class KvDbDatabase : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabase);
  ~KvDbDatabase() override;
  void release() override; // destroys the database when only its own stub still holds it

  // Gives an empty drawing what every drawing has: settings, symbol tables with their standard records, dictionaries.
  // From then on undo is recorded.
  void initialize(KvDb::MeasurementValue measurement);

  // --- objects
  // Gives the object an id, an owner and a handle (null: the next free one). Null id for a null object or one that is
  // here already; eDifferentDatabase for an object of another database; eDuplicateKey for a handle that carries a
  // living object.
  KvDbObjectId addKvDbObject(KvDbObject* object, const KvDbObjectId& ownerId = KvDbObjectId(), KvDbHandle handle = 0);
  // The id of a handle. createIfNotFound makes one that waits for its object; a null handle then is eInvalidInput.
  KvDbObjectId getKvDbObjectId(const KvDbHandle& handle, bool createIfNotFound = false, KvUInt32 reserved = 0);
  long approxNumObjects() const;
  KvDbHandle handseed() const; // the handle the next object gets

  // --- symbol tables: getLayerTableId() and so on for each row of SymbolTables.def
#define KV_SYMBOL_TABLE(Class, getter, id) virtual KvDbObjectId getter() const;
#include "SymbolTables.def"
  KvDbObjectId getModelSpaceId() const; // the blocks of the model and of the current sheet
  KvDbObjectId getPaperSpaceId() const;
  KvDbObjectId getLayerZeroId() const;
  KvDbObjectId getLayerDefpointsId(bool createIfNotFound = false) const;
  KvDbObjectId getLayerAdskId(KvDb::LayerAdskType type, bool createIfNotFound = false) const; // eInvalidInput
  KvDbObjectId getLinetypeByBlockId() const;
  KvDbObjectId getLinetypeByLayerId() const;
  KvDbObjectId getLinetypeContinuousId() const;
  KvDbObjectId getTextStyleStandardId() const; // the first text style, whatever its name
  KvDbObjectId getRegAppAcadId() const;        // of the application "ACAD"
  bool newRegApp(const KvString& name);        // registers the application; false when it is already
  // Adds the linetypes of a definition file (DbLinetypeFile.h) whose names match a pattern such as "DASH*". eNoLinetype
  // when none does, and for a bad definition; KvError_DuplicateRecordName unless told what to do. Earlier ones stay.
  void loadLineTypeFile(const KvString& namePattern, const KvString& fileName,
                        KvDb::DuplicateLinetypeLoading duplicates = KvDb::kDltNotApplicable,
                        KvDb::TextFileEncoding encoding = KvDb::kTextFileEncodingDefault);

  // --- dictionaries: the root of all named objects, and getLayoutDictionaryId(createIfNotFound) and so on for each row
  // of StandardDictionaries.def. Null when there is none.
  KvDbObjectId getNamedObjectsDictionaryId() const;
#define KV_STANDARD_DICTIONARY(Name, ...) KvDbObjectId get##Name##DictionaryId(bool createIfNotFound) const;
#include "StandardDictionaries.def"
  KvDbObjectId getPointCloudDictionaryId() const;                     // creates it
  KvSmartPtr<KvDbDictionary> dataLinkDictionary(KvDb::OpenMode mode); // made when it is asked for write
  KvDbObjectId dataLinkDictionaryId() const;
  KvDbObjectId getSectionManager() const;
  // The default materials. One that is missing is made, unless the drawing is being loaded or has no dictionaries.
  KvDbObjectId byLayerMaterialId() const;
  KvDbObjectId byBlockMaterialId() const;
  KvDbObjectId globalMaterialId() const;

  // --- layouts: the model's, and sheets, of which one holds paper space. See DbLayout.h; DbLayoutManager.h for who
  // listens.
  virtual KvDbObjectId findLayoutNamed(const KvString& name) const; // null when there is none
  virtual int countLayouts() const;
  // A sheet with a new block and the last tab; a name that is taken gives way to a numbered one. eBadLayoutName.
  virtual KvDbObjectId createLayout(const KvString& name, KvDbObjectId* block = nullptr);
  virtual void renameLayout(const KvString& oldName, const KvString& newName); // throws as KvDbLayout::setLayoutName
  // With its block. Paper space goes to the newest other sheet. KvError_InvalidKey, eModelLayout, eLastLayout.
  virtual void deleteLayout(const KvString& name);

  // --- where the user works
  KvDbObjectId currentLayoutId() const; // the model's while TILEMODE is on, else the sheet that holds paper space
  virtual KvString findActiveLayout(bool allowModel) const; // its name, or that of this sheet in any case
  virtual KvDbObjectId getActiveLayoutBTRId() const;        // its block
  // The first visit gives a sheet its overall viewport, and a paper if it has none. Nothing happens while TRACEMODE
  // is 2. When it throws, the layout that was current still is: eLayoutNotFound, eDifferentDatabase, what a reactor
  // throws.
  virtual void setCurrentLayout(const KvDbObjectId& layout);
  virtual void setCurrentLayout(const KvString& name);
  KvDbObjectId activeViewportId() const;          // that of the current layout; null when there is none
  virtual KvDbObjectId paperSpaceVportId() const; // the overall viewport of the sheet that holds paper space, or null
  virtual KvDbObjectId currentSpaceId() const;    // where new entities belong: in a floating viewport, model space
  // EXTMIN and EXTMAX from model space, PEXTMIN and PEXTMAX from paper space, without frozen layers; those of an empty
  // space stay. exact: a turned block reference counts with its entities, not with the box around its block.
  void updateExt(bool exact = false);
  // The coordinate system of the active viewport, which the drawing follows; they throw as its setUcs.
  void setCurrentUCS(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis);
  void setCurrentUCS(KvDb::OrthographicView view);
  void setCurrentUCS(const KvDbObjectId& ucsId);
  // UCSORGTOP, PUCSORGTOP and their kin, by the view; eInvalidInput for one that is none of the six
  KvGePoint3d getUCSBASEORG(KvDb::OrthographicView view) const;
  void setUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin);
  KvGePoint3d getPUCSBASEORG(KvDb::OrthographicView view) const;
  void setPUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin);

  // --- scales; see DbAnnotationScale.h
  // A list that is missing or empty is created with the usual scales; one that cannot be opened throws.
  KvDbObjectId getScaleListDictionaryId(bool createIfNotFound) const;
  KvSmartPtr<KvDbObjectContextManager> objectContextManager() const;
  // CANNOSCALE of model space, whichever layout is current. While that scale is erased 1:1 or the first one stands in.
  KvDbAnnotationScalePtr cannoscale() const;
  void setCannoscale(KvDbAnnotationScale* scale); // one with the name of the current one is no change

  // --- copies. Each is one transaction of the drawing that gets them, and leaves nothing behind when it throws. Copies
  // point to each other as their originals do; the mapping (DbIdMapping.h) tells what has become of each. Ids that do
  // not open are passed over. With deferXlation the copy stays open for more calls with the mapping, the last without,
  // or for abortDeepClone. A mapping whose copy has ended forgets it when it is used again.
  // Within this drawing, each with all that it owns. eNullOwner, eDifferentDatabase.
  void deepCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId owner, KvDbIdMapping& idMap,
                        bool deferXlation = false);
  // Into the owner's drawing, each with all that it needs. The rule settles names that are taken there; eInvalidInput
  // for kDrcNotApplicable and kDrcXrefMangleName.
  void wblockCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId owner, KvDbIdMapping& idMap,
                          KvDb::DuplicateRecordCloning rule, bool deferXlation = false);
  void abortDeepClone(KvDbIdMapping& idMap); // nothing unless its copy is open

  // --- a drawing of its own, with the settings of this one and all that its entities need. The first and the last form
  // move the model so that the current coordinate system becomes the world.
  KvSmartPtr<KvDbDatabase> wblock();                   // every layout
  KvSmartPtr<KvDbDatabase> wblock(KvDbObjectId block); // as model space; that of a sheet as paper space
  // eWrongObjectType for ids of other drawings, and for what is neither an entity nor a record of a table
  KvSmartPtr<KvDbDatabase> wblock(const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint);
  // into the model space of one that is there
  void wblock(KvDbDatabase* destination, const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint,
              KvDb::DuplicateRecordCloning rule);

  // --- another drawing comes into this one, with its layers, styles and blocks; where a name is taken, what is here
  // stays. The source never changes, whatever the last argument says. eNoDatabase without one.
  // Its model space as a block, from its INSBASE; one of that name keeps its id and references, and shows the new
  // content. eBlockConflict when the source has another block of the name.
  KvDbObjectId insert(const KvString& blockName, KvDbDatabase* source, bool preserveSourceDatabase = true);
  KvDbObjectId insert(const KvString& sourceBlockName, const KvString& blockName, KvDbDatabase* source,
                      bool preserveSourceDatabase = true); // one of its blocks; eBlockNotFound
  // Its model space into the current space. Under a matrix that distorts it lies unmoved, with a warning.
  void insert(const KvGeMatrix3d& transform, KvDbDatabase* source, bool preserveSourceDatabase = true);

  // --- of a drawing that is loaded as an external reference (XRefMan.h). It gets its own names and records back, and
  // its ids lead to its own objects; then it is merged into the host again. Both are undone in the host. eNotXref.
  KvDbObjectId xrefBlockId() const; // in the host; null for any other drawing
  void restoreOriginalXrefSymbols();
  void restoreForwardingXrefSymbols();

  // --- what nobody needs: no hard pointer names it, and no hard owner. These look through the whole drawing, not
  // beside another such look, a load or a save, and erase nothing. Null ids and those of other drawings count as
  // needed.
  void purge(KvDbObjectIdArray& ids) const;   // leaves those in the list that nobody needs
  void purge(KvDbObjectIdGraph& graph) const; // leaves also those that only others of the rest need
  void countHardReferences(const KvDbObjectIdArray& ids, KvUInt32* counts) const; // adds to a counter for each id

  // --- events
  void addReactor(KvDbDatabaseReactor* reactor) const; // null and known reactors are ignored
  void removeReactor(KvDbDatabaseReactor* reactor) const;
  virtual void addTransactionReactor(KvDbTransactionReactor* reactor);
  virtual void removeTransactionReactor(KvDbTransactionReactor* reactor); // one registration of it

  // --- transactions: nested levels. Objects changed inside stay open until the outermost one ends or is aborted.
  virtual void startTransaction();
  virtual bool flushAllTransactedChanges(); // sends the pending modification notices now; false when there are none
  virtual void endTransaction();
  virtual void abortTransaction();
  virtual int numActiveTransactions();

  // --- the drawing's settings: getLTSCALE() and setLTSCALE(value), and so on for each row of HeaderVariables.def;
  // dimasz() and setDimasz(value) for each row of DimensionVariables.def. A value that breaks the variable's rule
  // throws KvError_InvalidSysvarValue, and nothing has happened. The stored value again is no change; any other is
  // announced to the reactors before and after, and undone with its step. Read-only variables have no setter.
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
  void resetTimes();       // made and saved now, and not worked on yet; neither announced nor undone
  bool getDIMANNO() const; // the current dimension style is annotative, says the extension of its class
  // Two settings of old drawings, each made of two of today's (atfit and tmove, lunit and frac). Setting them is
  // neither announced nor undone.
  int dimfit() const;
  int dimunit() const;
  void setDimfit(int fit);
  void setDimunit(int unit);
  static bool isValidLineWeight(KvInt32 weight);                // a standard one, by layer, by block or the default
  static KvDb::LineWeight getNearestLineWeight(KvInt32 weight); // of the standard ones, in hundredths of a millimetre
  KvDbObjectId detailViewStyle() const { return getCVIEWDETAILSTYLE(); }
  void setDetailViewStyle(const KvDbObjectId& style) { setCVIEWDETAILSTYLE(style); }
  KvDbObjectId sectionViewStyle() const { return getCVIEWSECTIONSTYLE(); }
  void setSectionViewStyle(const KvDbObjectId& style) { setCVIEWSECTIONSTYLE(style); }
  KvDbUnitsFormatter& formatter() const; // spells values as these settings say
  KvString getCGEOCS() const;            // the system of its geographic data; empty without such data

  // --- every setting by its name, in any case: those above, those of the application, and what views, layouts and
  // styles hold. DbSysVarInfo.h lists them and turns values into texts. KvError_UnknownSysvar for any other name.
  KvSmartPtr<KvResBuf> getSysVar(const KvString& name) const;
  // eNotImplemented for one that can only be read, KvError_InvalidResBuf for a value of another kind,
  // KvError_InvalidSysvarValue for one that it refuses; nothing has happened then.
  void setSysVar(const KvString& name, const KvResBuf* value);

  // --- styles of the entity module. The first two make the default style when it is missing, and the current one
  // when there is none.
  KvDbObjectId tablestyle() const;
  KvDbObjectId mleaderstyle() const;
  void setTablestyle(KvDbObjectId style) { setCTABLESTYLE(style); }
  void setMLeaderstyle(KvDbObjectId style);   // as setCMLEADERSTYLE, but MLEADERSCALE stays
  KvDbObjectId getDimStyleStandardId() const; // the first that is not erased
  // The dimension variables become those of the style, through their setters: all or, if one is refused, none. DIMSTYLE
  // stays. Here and below an object of another class throws KvError_NotThatKindOfClass.
  void setDimstyleData(const KvDbDimStyleTableRecord* style);
  void setDimstyleData(KvDbObjectId style);
  void getDimstyleData(KvDbDimStyleTableRecord* style) const; // the other way
  // A style may have a child for each kind of dimension, named as it is with "$" and a digit. Null when there is none.
  KvDbObjectId getDimstyleChildId(const KvRxClass* dimensionClass, const KvDbObjectId& parentStyle) const;
  KvDbObjectId getDimstyleParentId(const KvDbObjectId& childStyle) const;
  // What a new dimension of the class gets: the child of the current style, or else that style, and its values, but
  // those of the drawing where they differ from the current style's.
  KvResult getDimstyleChildData(const KvRxClass* dimensionClass, KvDbDimStyleTableRecord* values,
                                KvDbObjectId& style) const;

  // --- undo. A host opens a step before each command; undo and redo take whole steps back and do them again. When
  // something throws on the way, the drawing and its history are as they were before. Within a transaction none of
  // these does anything. Each transaction is a step in a drawing whose host has never opened one.
  void startUndoRecord();
  bool hasUndo() const;
  void undo(); // eNothingToUndo when there is no step
  bool hasRedo() const;
  void redo();      // nothing when there is no step; eNotApplicable when a reactor aborts its transaction
  void clearUndo(); // an open transaction can still be aborted
  void clearRedo();
  void setUndoMark(); // a step of its own, to which undoBack goes
  void undoBack();    // everything when there is no mark
  bool hasUndoMark() const;
  int getUNDOMARKS() const;
  void blockUndoRecording(bool begin); // the steps from begin to end are undone as one
  bool isUndoBlockStarted() const;
  KvDbDwgFiler* undoFiler(); // for partial records of the database itself
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

  // --- graphics of objects that a transaction holds open
  void enableGraphicsFlush(bool enable); // on again when the outermost transaction ends
  void flushGraphics();                  // tells the graphics model what has changed so far

  // --- several threads: rendering is counted by its users
  virtual void setMultiThreadedMode(KvDb::MultiThreadedMode mode);
  KvDb::MultiThreadedMode multiThreadedMode() const;
  bool isMultiThreadedMode() const { return multiThreadedMode() != KvDb::kSTMode; }

  // --- files. KvError_FileNotFound without the module that knows the formats.
  // From the stream's start, into a drawing without default objects (else eNotApplicable). When it fails the drawing is
  // good for nothing.
  void readFile(KvStreamBuf* stream, const KvDbReadOptions& options = {});
  void readFile(const KvString& path, const KvDbReadOptions& options = {},
                Kvg::FileShareMode shareMode = Kvg::kShareDenyWrite);
  // From the stream's position on. The host is warned of what the version cannot hold. When it fails, the drawing and
  // an old file of that name are as they were.
  void writeFile(KvStreamBuf* stream, const KvDbWriteOptions& options = {});
  void writeFile(const KvString& path, const KvDbWriteOptions& options = {});
  // Over what the stream holds, as DWG of the newest version; but a drawing with data that nobody here understands
  // keeps the version of its file, the only one that can hold them.
  void save(KvStreamBuf* stream, bool savePreview = false);
  void save(const KvString& path, bool savePreview = false); // likewise; throws unless this is its own DWG file
  // Its picture, which comes with its file: the bytes of a bitmap (see KvThumbnailImage.h), good until they change.
  // Null is none. Setting it is not undone.
  const void* thumbnailBitmap(unsigned long& size) const;
  void setThumbnailBitmap(const void* data, unsigned long size);
  bool retainOriginalThumbnailBitmap() const; // every file gets it, asked for or not
  void setRetainOriginalThumbnailBitmap(bool retain);
  bool isPartiallyOpened() const; // objects may still lie in its file
  void closeInput();              // reads these, and lets the file go
  bool isDatabaseLoading() const;
  bool isDatabaseConverting() const;  // for a save: what changes now is taken back
  bool isPerObjectConverting() const; // objects are composed one by one, as they come from the file
  KvInt32 indexingMode() const;       // a number of the host's; not filed
  void setIndexingMode(KvInt32 mode);
  KvResult dwgInFields(KvDbDwgFiler* filer) override; // the header; see DbHeaderFiler.h
  void dwgOutFields(KvDbDwgFiler* filer) const override;

  // --- origin
  KvDbHostAppServices* appServices() const;
  KvDbAuditInfo* auditInfo() const;        // while a damaged file is read and recovered, else null
  KvDb::SaveType originalFileType() const; // kUnknown until a file has been read
  KvDb::DwgVersion originalFileVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  // Of the program that wrote the file; 0 when the file does not tell.
  KvDb::DwgVersion originalFileSavedByVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  bool isEMR() const; // its host stamped its drawings as educational ones when it was made
  KvDb::DwgVersion version(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  virtual bool usingCoreOnly() const { return false; }               // true: it does without the entity module
  KvSmartPtr<KvFileDependencyManager> fileDependencyManager() const; // the files that it needs
  virtual KvString originalFilename() const;
  virtual KvString getFilename() const;
  virtual void setFilename(const KvString& name);
  KvInt32 numberOfSaves() const;
  KvDb::DwgVersion lastSavedAsVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const; // 0 before the first save
  bool securityParams(KvSecurityParams& params) const; // true when they protect the drawing: with flags and a password
  // The programs that wrote its file, last and ever (DbAppInfo.h); null when it has brought no such records.
  KvSharedPtr<KvDbAppInfoRecordSet> getAppInfo() const;
  KvSharedPtr<KvDbAppInfoRecordSet> getAppInfoHistory() const;
  void setSecurityParams(const KvSecurityParams& params, bool reserved = true);
  KvString classDxfName(const KvRxClass* cls) const; // under which DXF files of the drawing know it

protected:
  KvDbDatabase();
  KvResult subErase(bool) override { return eCannotBeErased; }

private:
  KvDbDatabaseImpl* m_pDatabaseImpl; // the same record, typed
  friend class KvDbDatabaseImpl;
};

using KvDbDatabasePtr = KvSmartPtr<KvDbDatabase>;

// While one lives, changes of the drawing are derived ones: what looking has to create first, or what closing brings up
// to date. They are not recorded, end no redo and are no business of an abort, so derive only what can be derived
// again. Any other change ends redo, also one that is not recorded.
class KvDbDerivedWrite {
public:
  explicit KvDbDerivedWrite(const KvDbDatabase* database); // nothing for null
  ~KvDbDerivedWrite();
  KvDbDerivedWrite(const KvDbDerivedWrite&) = delete;
  KvDbDerivedWrite& operator=(const KvDbDerivedWrite&) = delete;

private:
  KvDbDatabasePtr m_pDatabase;
};

// Called with each dynamic block that an insert has defined, in any drawing; null: nobody is.
void setBlockRedefinitionCallback(void (*callback)(KvDbBlockTableRecord*));
// The picture of a DWG or DXF file, without reading its drawing; empty when it has none. Throws for a damaged one.
void kvDbGetPreviewBitmap(KvStreamBuf* stream, KvThumbnailImage* image);
// Switches the notifications of the database's reactors off or on; answers the previous state.
bool kvdbSetDbNotificationSuppression(KvDbDatabase* database, bool suppress);
// The file format that the drawing has now; it is undone like a setting, but not announced.
void kvDbSetCurrentVersion(KvDbDatabase* database, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);
// This library with the version that the watermark of the drawing's file tells; empty when it has none.
KvString kvFileWasSavedByKVGSoftware(const KvDbDatabase* database);
// The first of the three texts that a program which had the drawing before has left about itself; empty without them.
KvString kvPreviousProductInfo(const KvDbDatabase* database, KvString* second = nullptr, KvString* third = nullptr);
// Whether a background, red in the lowest byte, wants the palette for light ones.
constexpr bool kvdbIsLightColor(KvUInt32 color) { return (color & 0x808080) != 0; }
