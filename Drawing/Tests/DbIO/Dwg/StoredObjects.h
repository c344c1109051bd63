// The objects of a DWG file as it stores them, for comparing files bit for bit:
//
//   const StoredObjects original(bytes, database);
//   original.at(0x2A).fields; // the object's own data as a text of zeros and ones
#pragma once

#include "Classes/DbDrawingClasses.h"
#include "DbDwgClassMap.h"
#include "DwgFiles.h"
#include <bitset>

struct StoredObject {
  struct Reference {
    int code; // 2 soft owner, 3 hard owner, 4 soft pointer, 5 hard pointer
    KvUInt64 handle;
    auto operator<=>(const Reference&) const = default;
  };
  std::string className;
  KvUInt16 type = 0;
  bool isEntity = false;
  std::string before;                // extended data, stored graphics, and whether the object is an entity of a space
  std::string fields;                // with the texts, except for those that are stored apart
  std::string texts;                 // of versions that store them apart
  KvUInt64 owner = 0, extension = 0; // an entity of a space has no owner
  std::vector<KvUInt64> reactors;
  std::vector<Reference> references; // all others
  bool operator==(const StoredObject&) const = default;
};

class StoredObjects : public std::map<KvUInt64, StoredObject> {
public:
  // The database must have the classes of the file.
  StoredObjects(const std::string& file, KvDbDatabase* database) {
    const FileParts parts(file);
    m_version = parts.head.version;
    for (const auto& [handle, record] : parts.records) {
      const KvDwgRecordHead head = parts.headOf(record);
      (*this)[handle] = read(head, record, classOf(head.type, database));
    }
  }
  // Null for a type that has no class.
  static const KvRxClass* classOf(KvUInt16 type, KvDbDatabase* database) {
    if (type >= 500) return KvDbDrawingClasses::of(database).classAt(type);
    return kvDbDwgClassMap().getDesc(type == 498 ? kProxyEntityClass : type == 499 ? kProxyObjectClass : type);
  }
  bool hasTextsApart() const { return m_version > KvDb::vAC18; }
  bool hasStoredDataFlag() const { return m_version > KvDb::vAC24; }
  bool isAnonymous(const StoredObject& block) const { // its name begins with a star
    return (hasTextsApart() ? block.texts : block.fields).compare(10, 8, "00101010") == 0;
  }
  // The owners of all objects that have one, by their handles.
  std::map<KvUInt64, KvUInt64> owners() const {
    std::map<KvUInt64, KvUInt64> owners;
    for (const auto& [handle, object] : *this) {
      if (object.extension) owners[object.extension] = handle;
      for (const auto& [code, owned] : object.references)
        if (code < 4 && owned) owners[owned] = handle;
      // Up to AC1015 blocks list only their first and last entity.
      if (m_version <= KvDb::vAC15 && object.isEntity && !owners.contains(handle))
        owners[handle] = object.owner ? object.owner : begin()->first;
    }
    return owners;
  }

private:
  struct Bits : KvStaticRxObject<KvDwgStream> {
    explicit Bits(const KvBinaryData* data) { openR(data); }
    std::string upTo(KvUInt64 end) {
      std::string bits;
      bits.reserve(end - tell() + 32);
      for (; tell() + 32 <= end;) bits += std::bitset<32>(rdBits(32)).to_string();
      while (tell() < end) bits += rdBits(1) ? '1' : '0';
      return bits;
    }
    void skipBytes(KvUInt64 n) { seek(KvInt64(8 * n), KvDb::kSeekFromCurrent); }
  };

  StoredObject read(const KvDwgRecordHead& head, const KvDwgBytes& record, const KvRxClass* cls) const {
    StoredObject object;
    object.type = head.type;
    object.className = cls ? cls->name().toUtf8() : "type " + std::to_string(head.type);
    const bool isEntity = object.isEntity = cls && cls->isDerivedFrom(KvDbEntity::desc());

    KvBinaryData data;
    data.assign(record.data() + head.lead, record.data() + head.lead + head.size);
    Bits in(&data);
    in.seek(KvInt64(head.endOfHead), KvDb::kSeekFromStart);
    if (!cls) { // remains of an object that nobody knows
      object.fields = in.upTo(in.length());
      return object;
    }
    while (const auto size = KvUInt16(in.rdInt16())) { // extended data
      in.rdDbHandle();
      in.skipBytes(size);
    }
    if (isEntity && in.rdBool()) in.skipBytes(m_version > KvDb::vAC21 ? KvUInt64(in.rdInt64()) : in.rdRawUInt32());
    const bool hasOwner = !isEntity || in.rdBools(2) == 0;
    const KvUInt64 endOfBefore = in.tell();
    in.seek(KvInt64(head.endOfHead), KvDb::kSeekFromStart);
    object.before = in.upTo(endOfBefore);
    const KvInt32 numReactors = in.rdInt32();
    const bool hasExtension = m_version <= KvDb::vAC15 || !in.rdBool();
    const KvUInt64 startOfFields = in.tell();
    const KvUInt64 startOfTexts = hasTextsApart() ? findTexts(in, head.firstReference) : head.firstReference;
    in.seek(KvInt64(startOfFields), KvDb::kSeekFromStart);
    object.fields = in.upTo(startOfTexts);
    object.texts = in.upTo(head.firstReference);

    in.seek(KvInt64(head.firstReference), KvDb::kSeekFromStart);
    if (hasOwner) object.owner = next(in, head.handle).handle;
    for (KvInt32 i = 0; i < numReactors; ++i) object.reactors.push_back(next(in, head.handle).handle);
    if (hasExtension) object.extension = next(in, head.handle).handle;
    while (8 * KvUInt64(head.size) - in.tell() >= 8) object.references.push_back(next(in, head.handle));
    return object;
  }

  static StoredObject::Reference next(Bits& in, KvUInt64 own) {
    KvUInt64 handle;
    const int code = in.rdHandleParts(handle) >> 4;
    switch (code) {
    case 6: return {4, own + 1};
    case 8: return {4, own - 1};
    case 10: return {4, own + handle};
    case 12: return {4, own - handle};
    default: return {code, handle};
    }
  }

  // They lie ahead of the references, followed by their size.
  static KvUInt64 findTexts(Bits& in, KvUInt64 end) {
    const auto stepBack = [&](KvUInt64 bits) { in.seek(KvInt64(end -= bits), KvDb::kSeekFromStart); };
    stepBack(1);
    if (!in.rdBool()) return end;
    stepBack(16);
    KvUInt64 size = in.rdRawUInt16();
    if (size >= 0x8000) {
      stepBack(16);
      size = size - 0x8000 + KvUInt64(in.rdRawUInt16()) * 0x8000;
    }
    return end - size;
  }

  KvDb::DwgVersion m_version;
};
