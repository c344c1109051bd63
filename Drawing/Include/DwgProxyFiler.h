// KvDwgProxyFiler: writes and reads the data that a proxy stores for an object whose class is missing. They consist of
// a block of bits, an optional separate block of texts, and the object ids in the order in which they were written.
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

// The data of a proxy. Other objects also use it for data that they read from a file without interpreting them.
struct KvProxyStuff {
  KvSmartPtr<KvRxClass> representedClass;  // the missing class; null if the object is not a proxy
  KvDb::SaveType format = KvDb::kDwg;      // kDxf: `data` contains DXF groups instead of bits
  KvInt16 dwgVersion = KvDb::kDHL_CURRENT; // version of the data format
  KvInt16 maintRelease = KvDb::kMReleaseCurrent;
  KvBitBinaryData data;
  KvBitBinaryData strings; // empty if the texts are part of `data`
  KvArray<KvDbTypedId> ids;
  // Nonzero if the object already was a proxy in the file that it was read from: the version of that file. The data can
  // be written unchanged to files of this version, whatever dwgVersion is, and to newer ones unless it is an entity.
  KvInt16 proxyFileVersion = 0;
  bool hasDxfGroups = false; // true: the data of that proxy are the groups of a DXF file
};

class KvDwgProxyFiler : public KvRxObjectImpl<KvDwgStream> {
public:
  // `stuff` specifies the version of the data format; null selects the newest version. It must outlive the filer.
  KvDwgProxyFiler(KvDbDatabase* database, const KvProxyStuff* stuff) : m_pDatabase(database), m_pStuff(stuff) {}

  void openR(const KvBitBinaryData* data, const KvBitBinaryData* strings);
  void openW(KvBitBinaryData* data, KvBitBinaryData* strings); // also clears the ids
  void close() override;                                       // after writing, sets the final sizes of the blocks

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
  // Returns the next stored id. Asserts if it was stored as another kind of reference, and throws KvError_InvalidIndex
  // if there are no more ids.
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;

private:
  using KvDwgStream::openR; // hidden because they open only the data block
  using KvDwgStream::openW;

  KvDbDatabase* m_pDatabase;
  const KvProxyStuff* m_pStuff;
  KvArray<KvDbTypedId> m_ids;
  int m_nextId = 0; // -1 while writing
  KvSmartPtr<KvDwgStream> m_pStrings;
  KvBitBinaryData* m_pDataBlock = nullptr; // while writing
  KvBitBinaryData* m_pStringBlock = nullptr;
};
