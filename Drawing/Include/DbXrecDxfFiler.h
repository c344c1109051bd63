// KvDbXrecDxfFiler: a DXF filer that writes to and reads from an xrecord, so that everything with a dxfOut or dxfIn
// function can be stored in an xrecord. Written items are collected, and appended to the xrecord by push() or by the
// destructor, which ignores errors:
//
//   KvDbXrecDxfFiler filer(xrecord, database);
//   colour.dxfOut(&filer);
//   filer.push();
//
// Use a filer either for writing or for reading. Default values are not written, so a reader must use the default for
// an item that is missing.
#pragma once

#include "DbRbDxfFiler.h"
#include "DbXrecord.h"
#include "KvRefCounter.h"

class KvDbXrecDxfFiler : public KvDbRbDxfFiler {
public:
  KvDbXrecDxfFiler(KvDbXrecord* xrecord, KvDbDatabase* database);
  ~KvDbXrecDxfFiler() override;
  // Appends the collected items to the xrecord. If an item cannot be stored, it is omitted and the error is returned,
  // as by KvDbXrecord::appendRbChain.
  KvResult push();

  void addRef() override { ++m_nRefCounter; }
  void release() override; // deletes the filer with the last reference; only for a filer that was created with new
  long numRefs() const override { return m_nRefCounter; }
  FilerType filerType() const override { return kCopyFiler; }

  // --- reading
  bool atEOF() override { return !m_isPushedBack && m_pIterator->done(); }
  int nextItem() override;      // throws eEndOfData at the end, and eBadTypedData if the data are damaged
  void pushBackItem() override; // throws eNotImplemented if an item has already been pushed back

private:
  KvRefCounter m_nRefCounter{1};
  KvDbXrecordPtr m_pXrecord;
  KvDbXrecordIteratorPtr m_pIterator;
  bool m_isPushedBack = false;
};
