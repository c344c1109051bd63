// Shared by tests of DWG files: a small drawing with named object ids, and a file split into parts that can be changed.
#pragma once

#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbIO/Dwg/DwgFileStream.h"
#include "DbIO/Dwg/DwgSums.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbUtils.h"
#include "DbXrecord.h"
#include "Files.h"
#include "ResBuf.h"
#include "TestDrawing.h"

inline constexpr KvDb::DwgVersion kDwgVersions[] = {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

// The constructor takes a file apart, tests change the parts, and file() puts them together again.
// The objects section is rebuilt from `records`, so a change made to that section directly is
// lost.
struct FileParts : KvDwgContents {
  explicit FileParts(const std::string& file) {
    const auto container = KvDwgContainer::open(streamOf(file).get());
    head = container->head();
    preview = container->preview();
    // The preview is left out here because it has a member of its own.
    for (int i = 0; i <= int(KvDwgSection::kRevHistory); ++i)
      if (const auto section = KvDwgSection(i); section != KvDwgSection::kPreview && container->has(section))
        sections[section] = container->whole(section);
    const KvDwgByteSpan all = sections[KvDwgSection::kObjects];
    for (const auto& [handle, place] : container->objectMap()) {
      // The end of a record isn't known in advance: the head is read from everything that follows
      // `place`, and its length then cuts out the record.
      const KvDwgByteSpan record = all.subspan(place, headOf(all.subspan(place)).length());
      records[handle].assign(record.begin(), record.end());
    }
  }
  // Depends on head.version, which is why the constructor sets `head` before it reads any records.
  KvDwgRecordHead headOf(KvDwgByteSpan record) const {
    return KvDwgRecordHead::of(record, KvUInt32(record.size()), head.version).value();
  }
  // Throws std::out_of_range if the file has no record for the id. After a change through the
  // reference, the record needs seal() for its CRC to match.
  KvDwgBytes& recordOf(const KvDbObjectId& id) { return records.at(id.getHandle()); }
  // Updates the CRC at the end of an object's file record or, if `marks` is the size of the markers, of a marked
  // section.
  static void seal(KvDwgBytes& bytes, size_t marks = 0) {
    // The CRC takes the last two bytes, before the end marker if there is one. In a record of 20
    // bytes it covers bytes 0 to 17 and is stored at 18; in a marked section it starts after the
    // first marker.
    const size_t end = (marks ? endMarkOf(bytes) : bytes.size()) - 2;
    kvDwgStore<KvUInt16>(&bytes[end], kvDwgCrc16({&bytes[marks], end - marks}));
  }
  // Derives the end marker from the marker at the start of the section and searches for it.
  // Returns the size of the section if it isn't found.
  static size_t endMarkOf(const KvDwgBytes& section) {
    KvDwgMark mark;
    std::copy_n(section.begin(), mark.size(), mark.begin());
    mark = kvDwgEndMark(mark);
    return size_t(std::search(section.begin(), section.end(), mark.begin(), mark.end()) - section.begin());
  }
  // Adds the file record with another handle. Returns false if the handles differ in more than the last byte.
  bool putCopy(KvDwgBytes record, KvUInt64 handle) {
    const KvDwgRecordHead own = headOf(record);
    const KvUInt64 differing = handle ^ own.handle;
    if (differing > 0xFF) return false;
    // The handle ends the head, so bit 0 of the difference belongs to the head's last bit, and
    // higher bits to those before it. From 0x41 to 0x43 the difference is 2, and only the last bit
    // but one is flipped. The record keeps its length, so nothing else has to move.
    for (unsigned bit = 0; bit < 8; ++bit)
      if (const size_t at = 8 * own.lead + own.endOfHead - 1 - bit; differing >> bit & 1)
        record[at / 8] ^= 0x80 >> at % 8;
    seal(record);
    records[handle] = record;
    return true;
  }

  // --- the references of a record, which follow its data
  struct Reference {
    size_t bit, bytes; // the position of its code, and the length of its handle
    KvUInt64 handle;   // for a code above 5, relative to the own handle
  };
  std::vector<Reference> referencesOf(const KvDwgBytes& record) const {
    const KvDwgRecordHead head = headOf(record);
    std::vector<Reference> found;
    // References need not start at a byte boundary, so positions are counted in bits, up to the
    // two bytes of the CRC. The low half of the first byte is the number of handle bytes: 42 01 5A
    // has code 4 and the handle 0x15A, and the next reference follows 24 bits later.
    for (size_t bit = 8 * head.lead + head.firstReference, end = 8 * (record.size() - 2); bit + 8 <= end;) {
      const size_t bytes = byteAt(record, bit) & 0xF;
      // A length that a 64-bit handle can't have, or that passes the end, shows that no more
      // references follow.
      if (bytes > 8 || bit + 8 + 8 * bytes > end) break;
      KvUInt64 handle = 0;
      for (size_t i = 1; i <= bytes; ++i) handle = handle << 8 | byteAt(record, bit + 8 * i);
      // Null references have no handle bytes. They are passed over but not listed.
      if (bytes) found.push_back({bit, bytes, handle});
      bit += 8 + 8 * bytes;
    }
    return found;
  }
  // Returns false, and changes nothing, if the handle is too long for the place.
  static bool redirect(KvDwgBytes& record, const Reference& reference, KvUInt64 handle) {
    // A shift by 64 bits would be undefined, hence the test for 8 bytes first. With one byte,
    // 0x1FF is refused.
    if (reference.bytes < 8 && handle >> 8 * reference.bytes) return false;
    // Codes above 5 mean an offset from the own handle. Code 4 makes the new value count as it is.
    if (byteAt(record, reference.bit) >> 4 > 5) setByteAt(record, reference.bit, KvUInt8(0x40 | reference.bytes));
    // Fills the place from its last byte backwards, so a shorter handle gets leading zeros and the
    // record keeps its length.
    for (size_t i = reference.bytes; i; --i, handle >>= 8) setByteAt(record, reference.bit + 8 * i, KvUInt8(handle));
    seal(record);
    return true;
  }
  // The first reference to `from` leads to `to`.
  bool redirect(const KvDbObjectId& object, const KvDbObjectId& from, const KvDbObjectId& to) {
    KvDwgBytes& record = recordOf(object);
    for (const Reference& each : referencesOf(record))
      if (each.handle == from.getHandle()) return redirect(record, each, to.getHandle());
    return false;
  }

  std::string file() const {
    // Works on a copy, so tests can go on changing the parts and compose another file.
    KvDwgContents contents = *this;
    KvDwgBytes& all = contents.sections[KvDwgSection::kObjects];
    all.assign(std::begin(kDwgObjectsLead), std::end(kDwgObjectsLead));
    KvDwgObjectMap map;
    for (const auto& [handle, record] : records) {
      // The position is taken before the record is appended. The first one isn't 0, since the
      // section begins with kDwgObjectsLead.
      map.push_back({handle, KvUInt32(all.size())});
      KvDwgByteWriter(all).bytes(record);
    }
    if (changeMap) changeMap(map);
    for (const auto& [handle, place] : map) contents.objectMap.add(handle, place);
    KvDwgBytes bytes;
    for (const KvDwgBytes& piece : kvDwgComposeFile(std::move(contents))) KvDwgByteWriter(bytes).bytes(piece);
    return {bytes.begin(), bytes.end()};
  }

  std::map<KvUInt64, KvDwgBytes> records; // by handle
  // If set, file() lets it alter the handles and positions after the records are laid out, so the
  // map can disagree with them.
  std::function<void(KvDwgObjectMap&)> changeMap;

  // Reads 8 bits from any bit position: from AB CD at bit 4 it gets BC. The following byte is read
  // even at a byte boundary, so it must exist.
  static KvUInt8 byteAt(const KvDwgBytes& bytes, size_t bit) {
    return KvUInt8((bytes[bit / 8] << 8 | bytes[bit / 8 + 1]) >> (8 - bit % 8));
  }
  // Sets bit by bit, so the neighboring bits in both bytes keep their values.
  static void setByteAt(KvDwgBytes& bytes, size_t bit, KvUInt8 value) {
    for (size_t i = 0; i < 8; ++i) {
      const int mask = 0x80 >> (bit + i) % 8;
      KvUInt8& byte = bytes[(bit + i) / 8];
      byte = KvUInt8(value & 0x80 >> i ? byte | mask : byte & ~mask);
    }
  }
};

class DwgFiles : public TestDrawing {
protected:
  DwgFiles() : TestDrawing(KvDb::kMetric) {
    kvdbEntitiesModule();
    database->setLTSCALE(2.5);
    walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Wände");
    door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
    leaf = add(KvDbLine::createObject(), door);
    const KvDbAttributeDefinitionPtr number = KvDbAttributeDefinition::createObject();
    number->setTag(L"NUMBER");
    number->setTextString(L"Дверь 1");
    add(number, door);
    for (int i = 0; i < 7; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({1.5, double(i), 0});
      // add() applies the drawing's defaults, so the layer is set after it; otherwise the default
      // layer would replace it.
      lines.push_back(add(line));
      EXPECT_EQ(line->setLayer(walls), eOk);
    }
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(door);
    entrance = add(reference);
    KvDbUtils::appendAttributeToBlockRef(reference, door);
    const KvDb2dPolylinePtr outline = KvDb2dPolyline::createObject();
    for (int i = 0; i < 3; ++i) outline->appendVertex(KvDb2dVertex::createObject());
    add(outline);
    folder = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())
                 ->setAt(L"NOTES", KvDbDictionary::createObject());
    const KvDbXrecordPtr text = KvDbXrecord::createObject();
    note = openAs<KvDbDictionary>(folder)->setAt(L"First", text);
    EXPECT_EQ(text->setFromRbChain(KvResBuf::newRb(1, L"keep dry")), eOk);
    const KvResBufPtr xData = KvResBuf::newRb(1001, L"ACAD");
    xData->setNext(KvResBuf::newRb(1000, L"load-bearing"));
    openAs(lines[0])->setXData(xData);
  }

  // A null block stands for model space.
  KvDbObjectId add(KvDbEntity* entity, const KvDbObjectId& block = {}) {
    entity->setDatabaseDefaults(database);
    return openAs<KvDbBlockTableRecord>(block.isNull() ? database->getModelSpaceId() : block)->appendKvDbEntity(entity);
  }
  std::string file(KvDb::DwgVersion version = KvDb::vAC32) { return fileOf(database, {KvDb::kDwg, version}); }
  KvDbDatabasePtr read(const std::string& bytes) { return services.readFile(streamOf(bytes).get()); }
  KvDbDatabasePtr readPartially(const std::string& bytes) {
    return services.readFile(streamOf(bytes).get(), false, true);
  }
  // An id belongs to one drawing, but handles are kept in the file, so the handle leads to the
  // same object in a drawing that was read.
  static KvDbObjectId in(KvDbDatabase* other, const KvDbObjectId& id) { return other->getKvDbObjectId(id.getHandle()); }

  KvDbObjectId walls, door, leaf, entrance, folder, note;
  std::vector<KvDbObjectId> lines;
};

// Catches KvError only; other exceptions reach the test.
template<class Act> std::string failureOf(Act act) { // returns an empty string if nothing is thrown
  try {
    act();
  } catch (const KvError& error) {
    return error.description().toUtf8();
  }
  return "";
}
