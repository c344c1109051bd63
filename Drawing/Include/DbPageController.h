// KvDbPageController: lets a drawing use less memory than it needs as a whole. Objects that nobody has open can leave
// memory, and are back when they are opened. Derive from it, return a new one from
// KvDbHostAppServices::newPageController, and call KvDbDatabase::pageObjects when memory is short:
//
//   struct Pages : KvDbPageController {
//     int pagingType() const override { return KvDb::kUnload | KvDb::kPage; }
//     KvSmartPtr<KvStreamBuf> read(KvInt64 key) override { ... }        // return what write has stored
//     bool write(KvInt64& key, KvStreamBuf* stream) override { ... }    // store the stream, and set its key
//     ...
//   };
//
// An object that has not changed since it was read from a partially opened drawing is unloaded: it is read from the
// drawing's file again. Any other object is written to a page, which the controller stores. Pages are only valid in the
// process that wrote them, and each is read at most once.
//
// Closing the drawing's file and saving need every object. Those that come into memory meanwhile leave it again, so
// that this does not need memory for the whole drawing. If the controller has no pages, unchanged objects are still
// unloaded after the file has been closed: they are read from a copy of it in memory, which takes much less than the
// objects.
#pragma once

#include "DbObjectId.h"
#include "KvStreamBuf.h"

class KvDbDatabase;

namespace KvDb {
enum PagingType : int {
  kUnload = 1,
  kPage = 2,
  kPageOnRequest = 4 // closing an object does not make it a candidate; only the drawing's file does
};
}

class KvDbPageController : public KvRxObject {
public:
  virtual int pagingType() const = 0; // a combination of KvDb::PagingType; asked for once
  // Returns the page with this key, at its first byte. Return null, or throw, if it cannot be read now: opening the
  // object then fails, and may succeed later. If the stream fails, the rest of the page is read from it later: use the
  // room of a page again only once all its bytes have been read.
  virtual KvSmartPtr<KvStreamBuf> read(KvInt64 key) = 0;
  // Copies the stream from its position to its end, and sets the key. Return false if there is no room: the object then
  // stays in memory.
  virtual bool write(KvInt64& key, KvStreamBuf* stream) = 0;
  virtual void setDatabase(KvDbDatabase* database) = 0; // called once
  virtual KvDbDatabase* database() const = 0;
  // Called before an object leaves memory, also while the drawing is saved. Return eOk to allow it, eStopPaging to end
  // pageObjects, and anything else to keep the object in memory.
  virtual KvResult subPage(const KvDbObjectId&) { return eOk; }
};
