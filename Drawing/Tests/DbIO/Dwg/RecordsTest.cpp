// The bits of single records and marked sections.
#include "DbDictionaryVar.h"
#include "DbEntitiesModule.h"
#include "DbPlaceHolder.h"
#include "DwgFiles.h"
#include <sstream>

namespace {

// Reads hexadecimal numbers between any amount of white space and stops at the first thing that is
// none. "0B 00 54" gives the three bytes 0x0B, 0 and 0x54.
KvDwgBytes hex(const std::string& digits) {
  KvDwgBytes bytes;
  std::istringstream in(digits);
  for (unsigned byte; in >> std::hex >> byte;) bytes.push_back(static_cast<KvUInt8>(byte));
  return bytes;
}

struct DwgRecords : Host {
  DwgRecords() {
    kvdbEntitiesModule();
    controller.setDatabase(drawing);
    // The fixed handle 0xE is part of the expected bytes, because a record names the owner of its
    // object.
    owner = drawing->addKvDbObject(KvDbDictionary::createObject(), {}, 0xE);
  }
  // The version stays set in the controller, and readInto takes it from there. A record is
  // therefore read in the version of the latest call of recordOf.
  KvDwgBytes recordOf(const KvDbObject* object, KvUInt16 type, KvDb::DwgVersion version) {
    controller.setDwgVer(version);
    KvDwgBytes record;
    KvDwgFileWriter(controller).writeRecord(object, type, record);
    return record;
  }
  // Reads one record and demands that its data, texts and references are used up. The object must
  // belong to the drawing already. The head is returned so that the type and the handle can be
  // checked, which the object does not take over.
  KvDwgRecordHead readInto(KvDbObject* object, const KvDwgBytes& record) {
    const KvDwgRecordHead head = KvDwgRecordHead::of(record, KvUInt32(record.size()), controller.getDwgVer()).value();
    KvDwgFileReader reader(controller, 0xFFFF);
    reader.openRecord(head, record);
    EXPECT_EQ(reader.readObject(object, head.type), eOk);
    EXPECT_TRUE(reader.isEof() && !reader.hasTextsLeft() && !reader.hasReferencesLeft());
    return head;
  }

  KvDbDatabasePtr drawing = services.createDatabase(false);
  KvStaticRxObject<KvDbFilerController> controller;
  KvDbObjectId owner;
};

TEST_F(DwgRecords, areTheKnownBytes) {
  const KvDbObjectPtr placeholder = KvDbPlaceHolder::createObject().get();
  const KvDbDictionaryVarPtr variable = KvDbDictionaryVar::createObject();
  variable->setValue(L"1:1");
  drawing->addKvDbObject(placeholder, owner, 0xF);
  drawing->addKvDbObject(variable, owner, 0x2A);
  // A record starts with its size, low byte first, and ends with a CRC of two bytes that the size
  // does not count: 0B 00 is 11, and 2 + 11 + 2 are the 15 bytes of the first row. From vAC24 on,
  // the number of bits with references follows the size. In that row it is 10, so the last 16 bits
  // before the CRC, 41 0E, are the references, here the owner 0xE.
  const std::tuple<KvDbObject*, KvUInt16, KvDb::DwgVersion, const char*> kCases[] = {
      {placeholder, 80, KvDb::vAC15, "0B 00 54 0F 80 00 00 00 43 E9 04 38 C0 7C 4F"},
      {placeholder, 80, KvDb::vAC18, "0A 00 54 0F C0 00 00 00 43 EA 82 1C 40 B4"},
      {placeholder, 80, KvDb::vAC24, "06 00 10 14 00 43 EA 41 0E ED 54"},
      {placeholder, 80, KvDb::vAC27, "07 00 17 14 00 43 EA 20 87 00 B2 20"},
      {placeholder, 80, KvDb::vAC32, "07 00 17 14 00 43 EA 20 87 00 B2 20"},
      {variable, 500, KvDb::vAC15, "12 00 3D 00 5E 00 00 00 00 4A A8 01 04 31 3A 31 00 41 0E 30 7D 77"},
      {variable, 500, KvDb::vAC32, "11 00 15 41 00 4A AA 00 40 CC 40 0E 80 0C 40 0E 80 28 21 C0 65 33"}};
  for (const auto& [object, type, version, digits] : kCases) {
    EXPECT_EQ(recordOf(object, type, version), hex(digits)) << version;
    const KvDbObjectPtr read = object->isA()->create();
    drawing->addKvDbObject(read);
    // The expected bytes are read, not the ones just written, so reading is checked even if
    // writing has failed.
    const KvDwgRecordHead head = readInto(read, hex(digits));
    EXPECT_EQ(head.type, type);
    EXPECT_EQ(head.handle, KvUInt64(object->handle()));
    EXPECT_EQ(read->ownerId(), owner);
    // The object is treated as a variable only for type 500, as the || leaves the rest out for
    // placeholders.
    EXPECT_TRUE(type != 500 || KvDbDictionaryVarPtr(read)->value() == L"1:1");
  }
}

// The values lie on both sides of limits. Where texts are stored apart, 2046 characters take 18 +
// 2046 * 16 = 32754 bits, which 15 bits can count, but 2047 take 32770. With 40000 characters the
// record is longer than the 0x7FFF bytes that fit into the first two bytes of its size. In newer
// versions a type up to 255 is one byte, one up to 0x2EF is a byte to which 0x1F0 is added, and
// from 0x2F0 on it takes two bytes.
TEST_F(DwgRecords, haveLongerFormsForLargeSizesAndTypes) {
  const KvDbDictionaryVarPtr variable = KvDbDictionaryVar::createObject(), read = KvDbDictionaryVar::createObject();
  drawing->addKvDbObject(variable, owner);
  for (const KvDb::DwgVersion version : kDwgVersions)
    for (const auto& [length, type] : {std::pair(2046, 255), {2047, 256}, {2048, 0x2EF}, {40000, 0x2F0}}) {
      variable->setValue(std::wstring(size_t(length), L'x').c_str());
      EXPECT_EQ(readInto(read, recordOf(variable, KvUInt16(type), version)).type, type);
      EXPECT_EQ(read->value(), variable->value()) << version << " " << length;
    }
}

TEST_F(DwgRecords, mayNameHandlesRelativeToTheirOwn) {
  // The upper half of the first byte is the kind and the lower half the number of bytes that
  // follow. For the own handle 0x10, kind 6 is the next handle, 0x11, and 8 the previous one, 0xF.
  // A adds, 0x10 + 0x10 = 0x20, and C subtracts, 0x10 - 2 = 0xE. The others are absolute: 50 is
  // null, and 0x10000 is above the limit of 0xFFFF given to the reader, so it is read as null too.
  const KvDwgBytes references = hex("60  80  A1 10  C1 02  50  42 FF FF  43 01 00 00");
  KvDwgFileReader reader(controller, 0xFFFF);
  controller.setDwgVer(KvDb::vAC15);
  KvDwgBytes bytes = references;
  // The byte in front takes the place of the data, so the references begin at bit 8, the last
  // number of the head below.
  bytes.insert(bytes.begin(), 0);
  reader.openRecord({0, KvUInt32(bytes.size()), 80, 0x10, 0, 8}, bytes);
  for (const KvUInt64 handle : {0x11, 0xF, 0x20, 0xE, 0, 0xFFFF, 0})
    EXPECT_EQ(KvUInt64(reader.rdSoftPointerId().getHandle()), handle);
  // Reading past the last reference must throw. A null handle would look like a reference that is
  // stored as null.
  EXPECT_THROW(reader.rdSoftPointerId(), KvError_DwgObjectImproperlyRead);
}

TEST_F(DwgRecords, ofAttributesWithSeveralLinesComeBackAsTheyCameOrWithAWarning) {
  // Writes the record of an attribute definition whose text has several lines, field by field,
  // since the order of the calls is the layout that the reader expects.
  struct WithLines : KvDbAttributeDefinition {
    void dwgOutFields(KvDbDwgFiler* filer) const override {
      const KvDbTextPtr text = KvDbText::createObject();
      text->setTextString(L"one two");
      database()->addKvDbObject(text);
      text->dwgOutFields(filer);
      // The length is given because the data start with a zero byte: 2 bytes and 14 characters
      // make 16.
      filer->wrBytes("\0\4 and its lines", 16);
      for (const KvChar* each : {L"one\\Ptwo", L"TAG", L"Prompt"}) filer->wrString(each);
      filer->wrHardPointerId(database()->getLayerZeroId());
      filer->wrInt16(0);
      // 8 is the flag of a preset attribute, which isPreset checks after reading.
      filer->wrUInt8(8);
      filer->wrBool(false);
      filer->wrUInt8(0);
    }
  };
  drawing = services.createDatabase();
  // The controller still has the drawing that the fixture made, so it must be told about the new
  // one before anything is written.
  controller.setDatabase(drawing);
  const KvDbObjectPtr written = KvDbNewObject<WithLines>::createObject().get();
  drawing->addKvDbObject(written);
  const KvDbAttributeDefinitionPtr read = KvDbAttributeDefinition::createObject();
  readInto(read, recordOf(written, 3, KvDb::vAC32));
  EXPECT_EQ(read->textString() + read->tag() + read->prompt(), L"one twoTAGPrompt");
  EXPECT_TRUE(read->isPreset());

  const KvDwgBytes original = recordOf(written, 3, KvDb::vAC32);
  // The clone has to carry the data of the lines along, although they are not interpreted. The
  // comparison with the original bytes shows whether it does.
  const KvDbAttributeDefinitionPtr copy = read->clone();
  written->handOverTo(copy); // for the same handle
  EXPECT_EQ(recordOf(copy, 3, KvDb::vAC32), original);
  EXPECT_TRUE(services.warnings.empty());
  // The lines fit neither into an older version nor to a changed text. Writing the copy in vAC27
  // and then with the text "three" leads to the two warnings that are expected at the end.
  recordOf(copy, 3, KvDb::vAC27);
  copy->setTextString(L"three");
  readInto(read, recordOf(copy, 3, KvDb::vAC32));
  EXPECT_EQ(read->textString() + read->tag() + read->prompt(), L"threeTAGPrompt");
  EXPECT_EQ(services.warnings.size(), 2u);
}

// --- the forms in which other programs write the header

using DwgHeaders = DwgFiles;

TEST_F(DwgHeaders, ofOldMaintenanceNumbersHaveNoUpperHalfOfTheirSize) {
  // The mark is followed by the lower half of the size in 4 bytes, and usually by 4 more bytes
  // with the upper half.
  constexpr size_t kSizeAt = sizeof(KvDwgMark), kEndOfSize = kSizeAt + 4;
  FileParts parts(file(KvDb::vAC24));
  for (const KvDwgSection name : {KvDwgSection::kHeader, KvDwgSection::kClasses}) {
    KvDwgBytes& section = parts.sections[name];
    section.erase(section.begin() + kEndOfSize, section.begin() + kEndOfSize + 4); // the upper half of the size
    // The bytes behind the size have moved, so the CRC has to be computed again.
    FileParts::seal(section, sizeof(KvDwgMark));
  }
  parts.head.maintenance = KvDb::MaintReleaseVer(3);
  const KvDbDatabasePtr old = read(parts.file());
  // A value of the header comes out right only if its content was found 4 bytes earlier than
  // usual.
  EXPECT_EQ(old->getLTSCALE(), 2.5);
  FileParts saved(fileOf(old, {KvDb::kDwg, KvDb::vAC24}));
  // Where the upper half would be, it would be 0 for sections of this size. A number other than 0
  // shows that the content starts there, so the save has kept the short form.
  for (const KvDwgSection name : {KvDwgSection::kHeader, KvDwgSection::kClasses})
    EXPECT_NE(kvDwgNumberAt<KvUInt32>(&saved.sections[name][kEndOfSize]), 0u);
}

// Times and GUIDs make one saved header in 65,536 such a one.
TEST_F(DwgHeaders, areNotTakenForTheShorterFormWhenItsCrcIsRightByChance) {
  constexpr size_t kMark = sizeof(KvDwgMark), kContentAt = kMark + 8;
  KvDwgBytes section = FileParts(file()).sections[KvDwgSection::kHeader];
  // In the shorter form the content would start 4 bytes earlier, and so its CRC would lie 4 bytes
  // before the end of the real content. The right CRC of the shorter form is stored there, and
  // then the section is sealed, so that both forms fit.
  const size_t size = kvDwgNumberAt<KvUInt32>(&section[kMark]);
  kvDwgStore<KvUInt16>(&section[kMark + 4 + size], kvDwgCrc16({&section[kMark], 4 + size}));
  FileParts::seal(section, kMark);

  const KvDwgMarkedSection found = KvDwgMarkedSection::of(section, kDwgHeaderMark).value();
  EXPECT_TRUE(found.hasRightCrc);
  // Both forms pass the check of the CRC, so the place of the content tells which one was chosen:
  // 8 bytes behind the mark, not 4.
  EXPECT_EQ(found.content.data(), &section[kContentAt]);
}

} // namespace
