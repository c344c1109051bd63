// KvDbDrawingXrefs: the data that a drawing needs as the host drawing of xrefs, and as a loaded xref.
#pragma once

#include "DbDatabase.h"
#include "DbIdMapping.h"
#include "Database/DrawingPart.h"
#include "Objects/DrawingIds.h"
#include <map>
#include <unordered_map>
#include <vector>

class KvDbSymbolTable;
class KvDbSymbolTableRecord;

// Everything that loading changes in the loaded drawing. These changes are not in the undo history of that drawing and
// do not notify its reactors. Instead, the host drawing records them (kvdbWriteXrefLinkUndo), so that one undo history
// covers both drawings.
struct KvXrefLink {
  struct Place {
    KvDbObjectId table;
    KvString name, baseName;
  };
  struct MovedRecord { // a record of this drawing that is listed in a table of the host drawing
    KvDbObjectId id;
    Place home, abroad;
  };
  struct Bound { // a record that has been bound: the host drawing has its own copy
    KvDbObjectId id, hostId;
  };

  KvDbObjectId blockId; // in the host drawing; null unless this drawing is loaded as an xref
  // from ids of this drawing to those of the host drawing; null while the drawing has its original names
  KvDbIdMappingPtr mapping;
  std::vector<MovedRecord> loans;
  std::vector<Bound> bound; // not changed by unloading
};

class KvDbDrawingXrefs : public KvDrawingPart<KvDbDrawingXrefs> {
public:
  ~KvDbDrawingXrefs(); // drawings that outlive their host drawing get their original names back

  // --- as a loaded xref. The caller must have written the undo record of the host drawing.
  const KvXrefLink& link() const { return m_link; }
  void setLink(KvXrefLink link);
  void setXrefIdMapping(KvDbIdMapping* idMap); // also sets blockId to the inserting block of the mapping; keeps `loans`
  void moveToHostDrawing(const KvDbObjectId& record, const KvXrefLink::Place& abroad);
  void forwardRecords(const std::vector<KvXrefLink::Bound>& records); // changes the mapping; null ids remove the pair
  void renameLoans(const KvString& formerPrefix, const KvString& prefix);      // also in the table of the host drawing
  void addBoundRecord(const KvDbObjectId& record, const KvDbObjectId& hostId); // used from the next merge on

  // While such an object exists, a loaded drawing has its original names and records, so that it can be saved or
  // copied. Its host drawing does not change, and must not be used meanwhile: the constructor throws eNotApplicable if
  // several threads use them. No effect for any other drawing.
  class OwnNames {
  public:
    explicit OwnNames(KvDbDatabase* database);
    ~OwnNames();
    OwnNames(const OwnNames&) = delete;
    OwnNames& operator=(const OwnNames&) = delete;

  private:
    KvDbDatabasePtr m_pReference; // null if there was nothing to do
  };

  // --- as a host drawing. Undo records refer to loaded drawings and their objects. Therefore these drawings are kept
  // as long as the undo history.
  struct FileState {
    KvString name;
    KvUInt64 stamp;
    KvUInt32 crc;
    bool operator==(const FileState&) const = default;
  };
  KvDbDatabase* findCachedXrefDatabase(const KvDbObjectId& block, const FileState& file) const; // null if there is none
  void addCachedXrefDatabase(const KvDbObjectId& block, const FileState& file, KvDbDatabase* reference);
  void removeCachedXrefDatabase(KvDbDatabase* reference); // no effect while it is loaded as an xref
  void releaseUnloadedXrefs();                            // call this when the undo history has been deleted
  bool keeps(const KvDbDatabase* reference) const;        // loaded as an xref now, or before and kept for undo
  std::vector<KvDbDatabasePtr> loadedXrefs() const;       // without those that have their original names at the moment
  // Loaded xrefs are in the mode for rendering with several threads while the host drawing is.
  void propagateRenderingMode();
  void noteLoadedIds(); // call this before a loaded drawing changes its link

  KvDbObjectId deadendXrefBlock(); // replaces nested xrefs that are not followed; created if it is missing
  void eraseUnusedDeadend();       // for the duration of a save, since loading creates it again
  using RecordsByName = std::map<KvString, KvDbObjectId, KvString::lessnocase>;
  // What the records of xrefs have become that were bound since the drawing was opened: by block, for each of the
  // dependent tables, by the names in the file of the xref. Not changed by undo, which makes the block an xref again.
  std::unordered_map<KvDbStub*, std::vector<RecordsByName>> boundRecords;
  KvDbObjectId longTransactionId; // while it exists, xrefs cannot be changed
  // Whether the flags kRefersToNoXref are valid. Set this to false when the record of an existing id becomes dependent.
  bool areUserMarksValid = true;

private:
  struct Cached {
    KvDbObjectId block;
    FileState file;
    KvDbDatabasePtr reference;
    bool isRendering = false;
  };
  void applyLink(bool on);
  bool replaceIdsOf(const KvDbDatabase* reference);
  void keepIdsOf(const KvDbDatabase* reference);

  KvXrefLink m_link;
  bool m_isLinkSuspended = false;
  std::vector<Cached> m_cached;
  // Of released drawings, the newest last. The host drawing has listed their blocks, and applications may still have
  // the ids of these.
  std::vector<KvDrawingIds::Holder> m_formerIds;
  KvUInt64 m_mostLoadedIds = 0; // that drawings loaded at the same time have had so far
  KvDbObjectId m_deadendId;
};

// --- undo records, which must be written before the change

void kvdbWriteXrefBlockUndo(KvDbBlockTableRecord* block); // the drawing of the xref, and the result of the last load
// Writes the whole link to the undo history of the host drawing. `code` is kUndoXrefSymbolsRestored,
// kUndoXrefSymbolsForwarded or kUndoXrefTables.
void kvdbWriteXrefLinkUndo(KvDbDatabase* host, KvDbDatabase* reference, int code);
// Call this when a step of the host drawing also changes the loaded drawing. Both histories get a record with the same
// number: undoing or redoing the step of the host drawing does the same in the other one, or throws eNotApplicable if
// that has changed since.
void kvdbRecordSharedStep(KvDbDatabase* host, KvDbDatabase* reference);
// Whether the open undo step of the host drawing has also changed the loaded drawing.
bool kvdbSharesOpenStep(KvDbDatabase* host, const KvDbDatabase* reference);
void kvdbWriteLongTransactionUndo(KvDbDatabase* database, const KvDbObjectId& id); // also makes it the current one
void writeIdMappingToUndoFiler(KvDbIdMapping& idMap, KvDbDwgFiler* filer);
KvDbIdMappingPtr readIdMappingFromUndoFiler(KvDbDwgFiler* filer, KvDbDatabase* destination, KvDbDatabase* origin);
