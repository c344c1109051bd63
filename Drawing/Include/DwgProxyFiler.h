// KvDwgProxyFiler: turns an object's fields into what a proxy keeps of an object whose class is missing, and back:
// bits, a separate block of texts (optional), and the object ids in the order they were filed.
//
//   KvDwgProxyFiler filer(database, &stuff);
//   filer.openW(&stuff.data, &stuff.strings);
//   object->dwgOutFields(&filer);
//   stuff.ids = filer.getIds();
//   filer.close();
//
// Reading back: setIds(stuff.ids), openR, dwgInFields, close.
#pragma once

#include "DwgStream.h"

// The data of a proxy, or of another object that keeps them unread.
struct KvProxyStuff {
  KvSmartPtr<KvRxClass> representedClass;  // null: it is of its own class
  KvDb::SaveType format = KvDb::kDwg;      // kDxf: the data are groups, not bits
  KvInt16 dwgVersion = KvDb::kDHL_CURRENT; // format of the data
  KvInt16 maintRelease = KvDb::kMReleaseCurrent;
  KvBitBinaryData data;
  KvBitBinaryData strings; // empty when the texts stand in the data
  KvArray<KvDbTypedId> ids;
  // Of a record that a file has wrapped as a proxy: the version of that file, which counts in place of the other.
  KvInt16 wrappedIn = 0;
  bool isTextGroups = false; // the wrapped data are the groups of a DXF file
};

class KvDwgProxyFiler : public KvRxObjectImpl<KvDwgStream> {
public:
  // The stuff tells the format of the data; null: the newest.
  KvDwgProxyFiler(KvDbDatabase* database, const KvProxyStuff* stuff) : m_pDatabase(database), m_pStuff(stuff) {}

  void openR(const KvBitBinaryData* data, const KvBitBinaryData* strings);
  void openW(KvBitBinaryData* data, KvBitBinaryData* strings); // forgets the ids
  void close() override;                                       // after writing: fixes the sizes of the blocks

  const KvArray<KvDbTypedId>& getIds() const { return m_ids; }
  void setIds(const KvArray<KvDbTypedId>& ids) { m_ids = ids; }
  KvUInt64 getStringStreamSizeInBits() const { return m_pStrings.isNull() ? 0 : m_pStrings->length(); } // 0 once closed

  FilerType filerType() const override { return kFileFiler; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override;
  bool isPersistentMode() const override { return true; }

  KvString rdString() override;
  void wrString(const KvString& value) override;

protected:
  // The next stored id, also when it is of another kind; KvError_InvalidIndex when there is none.
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;

private:
  using KvDwgStream::openR; // the data alone
  using KvDwgStream::openW;

  KvDbDatabase* m_pDatabase;
  const KvProxyStuff* m_pStuff;
  KvArray<KvDbTypedId> m_ids;
  int m_nextId = 0; // -1 while writing
  KvSmartPtr<KvDwgStream> m_pStrings;
  KvBitBinaryData* m_pDataBlock = nullptr; // while writing
  KvBitBinaryData* m_pStringBlock = nullptr;
};
