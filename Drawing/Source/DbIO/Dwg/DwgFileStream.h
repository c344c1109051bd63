// The filers of DWG files, for the record of one object or for a marked section (header variables, classes) at a time.
// They keep apart what the file keeps apart, whatever the order in which it is filed:
//
//   data | texts, their size (from AC1021 on) | "has texts" (likewise) | references
//
// Only marked sections up to AC1018 have all in its place. All state of one reading lies in its reader.
#pragma once

#include "DbFilerController.h"
#include "DwgContainer.h"
#include "DwgRecordHead.h"
#include "DwgStream.h"

class KvDbEntity;

class KvDwgFileStream : public KvStaticRxObject<KvDwgStream> {
public:
  FilerType filerType() const override { return kFileFiler; }
  KvDbFilerController* controller() const override { return &m_controller; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override;
  KvDwgStream& references() { return *m_pReferences; } // this stream itself where they lie among the data

protected:
  explicit KvDwgFileStream(KvDbFilerController& controller); // which has its drawing and version
  bool hasTextsApart() const { return m_version >= KvDb::vAC21; }

  // A reference has the code 2 to 5 in a file.
  static KvUInt8 codeOf(KvDb::ReferenceType kind) { return static_cast<KvUInt8>(kind < 2 ? kind + 4 : kind); }
  static KvDb::ReferenceType kindOf(unsigned code) {
    return KvDb::ReferenceType(code >= 2 && code <= 5 ? code % 4 : 0);
  }
  static constexpr KvUInt32 kLongTexts = 0x8000; // from so many bits on their size takes two numbers

  KvDbFilerController& m_controller;
  KvDbDatabase* const m_pDatabase;
  KvDb::MaintReleaseVer m_maintRelease;
  const KvDb::DwgVersion m_version;
  KvBinaryData m_bytes;
  KvStaticRxObject<KvDwgR21Stream> m_texts;
  KvStaticRxObject<KvDwgStream> m_references;
  KvDwgStream* m_pReferences = &m_references; // or this one
};

class KvDwgFileWriter final : public KvDwgFileStream {
public:
  explicit KvDwgFileWriter(KvDbFilerController& controller);

  void writeRecord(const KvDbObject* object, KvUInt16 type, KvDwgBytes& records); // appends it
  void beginSection();
  KvDwgBytes endSection(const KvDwgMark& mark);

  void wrString(const KvString& value) override;
  void wrUnread(const KvProxyStuff& stuff) override;

private:
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override; // null for what the file will not have
  void restart();
  void wrType(KvUInt16 type);
  void wrGraphics(const KvDbEntity* entity, KvUInt16 type);
  void wrWrapping(const KvProxyStuff& stuff);
  void append(const KvDwgStream& part) { wrBitString(part.buffer()->getPtr(), part.length()); }
  KvUInt64 join(const std::optional<KvUInt64>& placeOfSize); // answers where the references begin, and puts it there
  KvDwgByteSpan written() const { return {m_bytes.getPtr(), static_cast<size_t>(length() / 8)}; }

  KvBinaryData m_textBytes, m_referenceBytes;
};

// Throws KvError_DwgObjectImproperlyRead at the end of each of the three parts.
class KvDwgFileReader final : public KvDwgFileStream {
public:
  // References beyond the last handle of the file are null: the drawing gives these handles to new objects.
  KvDwgFileReader(KvDbFilerController& controller, KvUInt64 lastHandle)
      : KvDwgFileStream(controller), m_lastHandle(lastHandle) {}

  void openRecord(const KvDwgRecordHead& head, KvDwgByteSpan record); // takes a copy
  KvResult readObject(KvDbObject* object, KvUInt16 type);             // which has its id
  // In place of that: only whom the record names as its owner, and whether that is one of its reactors.
  std::pair<KvDbObjectId, bool> readOwner(bool isEntity);

  void openSection(KvDwgByteSpan content); // of a marked section
  bool hasTextsLeft() const { return !m_texts.isEof(); }
  bool hasReferencesLeft() const { return m_references.length() - m_references.tell() >= 8; }

  KvString rdString() override;
  KvDbObjectId rdObjectId(KvDb::ReferenceType* type) override;
  void rdUnreadUpToLast(KvProxyStuff& stuff, unsigned bits, unsigned texts) override;

private:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  KvDbObjectId nextReference(unsigned& code);
  void open(KvDwgByteSpan bytes);
  void split(KvUInt64 start, KvUInt64 firstReference);
  KvUInt64 splitOffTexts(KvUInt64 start, KvUInt64 end);
  KvUInt32 rdGraphicsSize();
  void rdGraphics(KvDbEntity* entity);
  void rdWrapping(KvProxyStuff& stuff);
  void rdUnread(KvProxyStuff& stuff);

  const KvUInt64 m_lastHandle;
  KvUInt64 m_ownHandle = 0;
};

struct KvDwgMarkedSection {
  KvDwgByteSpan content;
  bool hasRightCrc;
  static std::optional<KvDwgMarkedSection> of(KvDwgByteSpan bytes, const KvDwgMark& mark); // none when it is cut off
  // whatever its size says
  static std::optional<KvDwgByteSpan> betweenMarks(KvDwgByteSpan bytes, const KvDwgMark& mark);
};
