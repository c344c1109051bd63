// KvDbDrawingXrefs: what a drawing keeps as the host of external references, and as one of them.
#pragma once

#include "DbDatabase.h"
#include "DbIdMapping.h"
#include "Database/DrawingPart.h"
#include <vector>

class KvDbSymbolTable;
class KvDbSymbolTableRecord;

// All that loading changes in the drawing that is loaded. It changes without a word to that drawing's undo and
// reactors: the host records it (kvdbWriteXrefLinkUndo), so that one history has both sides.
struct KvXrefLink {
  struct Place {
    KvDbObjectId table;
    KvString name, baseName;
  };
  struct Loan { // a record that stands in a table of the host, and is still this drawing's
    KvDbObjectId id;
    Place home, abroad;
  };
  struct Bound { // a record for which the host has got one of its own, for good
    KvDbObjectId id, hostId;
  };

  KvDbObjectId blockId;     // of the host; null unless it is loaded
  KvDbIdMappingPtr mapping; // its keys lead to its values; null while the drawing has its own names
  std::vector<Loan> loans;
  std::vector<Bound> bound; // they outlast unloading
};

class KvDbDrawingXrefs : public KvDrawingPart<KvDbDrawingXrefs> {
public:
  ~KvDbDrawingXrefs(); // drawings that outlive their host have their own names again

  // --- as a reference. The caller has written the host's undo.
  const KvXrefLink& link() const { return m_link; }
  void setLink(KvXrefLink link);
  void setXrefIdMapping(KvDbIdMapping* idMap); // its inserting block becomes the block; the loans stay
  void lend(const KvDbObjectId& record, const KvXrefLink::Place& abroad);
  void addBoundRecord(const KvDbObjectId& record, const KvDbObjectId& hostId); // counts from the next merge on

  // While one lives a loaded drawing has its own names and records, to be saved or copied. Its host is not changed, and
  // is not to be worked on meanwhile. Any other drawing stays as it is.
  class OwnNames {
  public:
    explicit OwnNames(KvDbDatabase* database);
    ~OwnNames();
    OwnNames(const OwnNames&) = delete;
    OwnNames& operator=(const OwnNames&) = delete;

  private:
    KvDbDatabasePtr m_pReference; // null: there was nothing to do
  };

  // --- as a host. Undo records name the drawings that were read, and their objects: it keeps them as long as those.
  struct FileState {
    KvString name;
    KvUInt64 stamp;
    KvUInt32 crc;
    bool operator==(const FileState&) const = default;
  };
  KvDbDatabase* findCachedXrefDatabase(const KvDbObjectId& block, const FileState& file) const; // or null
  void addCachedXrefDatabase(const KvDbObjectId& block, const FileState& file, KvDbDatabase* reference);
  void removeCachedXrefDatabase(KvDbDatabase* reference); // unless it is loaded
  void releaseUnloadedXrefs();                            // when the history is gone
  void handOnRendering(); // those that are loaded render with several threads while the host does

  KvDbObjectId deadendXrefBlock(); // stands for references that are not followed; made when it is missing
  KvDbObjectId longTransactionId;  // while that lives, references stay as they are
  bool areUserMarksValid = true;   // kNamesNothingOfXrefs; undo may make records dependent again

private:
  struct Cached {
    KvDbObjectId block;
    FileState file;
    KvDbDatabasePtr reference;
    bool isRendering = false;
  };
  void applyLink(bool on);
  bool clearIdsOf(const KvDbDatabase* reference);

  KvXrefLink m_link;
  bool m_isLinkSuspended = false;
  std::vector<Cached> m_cached;
  KvDbObjectId m_deadendId;
};

// --- undo records, each before its change

void kvdbWriteXrefBlockUndo(KvDbBlockTableRecord* block); // its drawing, and how the last load went
// In the host: the whole link. code: kUndoXrefSymbolsRestored, kUndoXrefSymbolsForwarded or kUndoXrefTables.
void kvdbWriteXrefLinkUndo(KvDbDatabase* host, KvDbDatabase* reference, int code);
// Undo of the host's step also undoes a step in the drawings of these blocks; with `redo` it does one again.
void kvdbWriteXrefDatabasesUndo(KvDbDatabase* host, const KvDbObjectIdArray& blocks, bool redo);
void kvdbWriteLongTransactionUndo(KvDbDatabase* database, const KvDbObjectId& id); // and makes it the current one
void writeIdMappingToUndoFiler(KvDbIdMapping& idMap, KvDbDwgFiler* filer);
KvDbIdMappingPtr readIdMappingFromUndoFiler(KvDbDwgFiler* filer, KvDbDatabase* destination, KvDbDatabase* origin);
