// The filers of DWG files. They write and read one object, or one marked section (header variables, classes), at a
// time. Objects store their data, texts and references in any order; the file keeps them apart:
//
//   data | texts, their size (since AC1021) | "has texts" (since AC1021) | references
//
// Marked sections up to AC1018 store all of them in the order in which they are written. A reader contains the complete
// state of reading one object.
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
  // The stream of the references. This is the filer itself if the references are stored among the data.
  KvDwgStream& references() { return *m_pReferences; }

protected:
  explicit KvDwgFileStream(KvDbFilerController& controller); // the controller must have a database and a version
  bool hasTextsApart() const { return m_version >= KvDb::vAC21; }

  // References are written with the codes 2 to 5.
  static KvUInt8 codeOf(KvDb::ReferenceType kind) { return static_cast<KvUInt8>(kind < 2 ? kind + 4 : kind); }
  static KvDb::ReferenceType kindOf(unsigned code) {
    return KvDb::ReferenceType(code >= 2 && code <= 5 ? code % 4 : 0);
  }
  // If the texts take this many bits or more, their size is stored in two numbers.
  static constexpr KvUInt32 kLongTexts = 0x8000;

  KvDbFilerController& m_controller;
  KvDbDatabase* const m_pDatabase;
  KvDb::MaintReleaseVer m_maintRelease;
  const KvDb::DwgVersion m_version;
  KvBinaryData m_bytes;
  KvStaticRxObject<KvDwgR21Stream> m_texts;
  KvStaticRxObject<KvDwgStream> m_references;
  KvDwgStream* m_pReferences = &m_references; // or `this`
};

class KvDwgFileWriter final : public KvDwgFileStream {
public:
  explicit KvDwgFileWriter(KvDbFilerController& controller);

  // Appends the file record of an object to `records`.
  void writeRecord(const KvDbObject* object, KvUInt16 type, KvDwgBytes& records);
  void beginSection();
  KvDwgBytes endSection(const KvDwgMark& mark);

  void wrString(const KvString& value) override;
  void wrUnknownData(const KvProxyStuff& stuff) override;

private:
  // Writes a null reference for an object that is not saved.
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;
  void restart();
  void wrType(KvUInt16 type);
  void wrGraphics(const KvDbEntity* entity, KvUInt16 type);
  void wrWrapping(const KvProxyStuff& stuff);
  void append(const KvDwgStream& part) { wrBitString(part.buffer()->getPtr(), part.length()); }
  // Puts the three parts together. Returns the position of the references, and stores it at `placeOfSize`.
  KvUInt64 join(const std::optional<KvUInt64>& placeOfSize);
  KvDwgByteSpan written() const { return {m_bytes.getPtr(), static_cast<size_t>(length() / 8)}; }

  KvBinaryData m_textBytes, m_referenceBytes;
};

using KvDwgReferences = std::vector<std::pair<KvDbObjectId, KvDb::ReferenceType>>;

// Throws KvError_DwgObjectImproperlyRead when reading beyond the end of one of the three parts.
class KvDwgFileReader final : public KvDwgFileStream {
public:
  // References to handles above `lastHandle`, the highest one in the file, are read as null, since the drawing gives
  // these handles to new objects. If `references` is given, the reader serves a worker thread: it adds the references
  // of objects to this list instead of reporting them to the controller, and throws eNotHandled for a handle without an
  // id.
  KvDwgFileReader(KvDbFilerController& controller, KvUInt64 lastHandle, KvDwgReferences* references = nullptr)
      : KvDwgFileStream(controller), m_lastHandle(lastHandle), m_pList(references) {}

  void openRecord(const KvDwgRecordHead& head, KvDwgByteSpan record); // copies the bytes
  KvResult readObject(KvDbObject* object, KvUInt16 type);             // the object must already have its id
  // Reads only the owner of the object instead. The second value is true if the owner is also a reactor of the object.
  std::pair<KvDbObjectId, bool> readOwner(bool isEntity);
  // After readOwner: the handles of the objects that it needs but does not own, such as its layer.
  std::vector<KvUInt64> readNeeded();

  void openSection(KvDwgByteSpan content); // the content of a marked section
  bool hasTextsLeft() const { return !m_texts.isEof(); }
  bool hasReferencesLeft() const { return m_references.length() - m_references.tell() >= 8; }

  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override;
  KvString rdString() override;
  KvDbObjectId rdObjectId(KvDb::ReferenceType* type) override;
  void rdUnknownDataBefore(KvProxyStuff& stuff, unsigned bits, unsigned texts) override;

private:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  KvUInt64 nextHandle(unsigned& code);
  KvDbObjectId nextReference(unsigned& code);
  void open(KvDwgByteSpan bytes);
  void split(KvUInt64 start, KvUInt64 firstReference);
  KvUInt64 splitOffTexts(KvUInt64 start, KvUInt64 end);
  KvUInt32 rdGraphicsSize();
  void rdGraphics(KvDbEntity* entity);
  void rdWrapping(KvProxyStuff& stuff);
  void rdUnread(KvProxyStuff& stuff);

  const KvUInt64 m_lastHandle;
  KvDwgReferences* const m_pList;
  KvUInt64 m_ownHandle = 0;
  std::vector<KvUInt64> m_applications; // whose extended data readOwner has passed over
};

struct KvDwgMarkedSection {
  KvDwgByteSpan content;
  bool hasRightCrc;
  static std::optional<KvDwgMarkedSection> of(KvDwgByteSpan bytes, const KvDwgMark& mark); // none if it is truncated
  // the bytes between the marks, without using the stored size
  static std::optional<KvDwgByteSpan> betweenMarks(KvDwgByteSpan bytes, const KvDwgMark& mark);
};
