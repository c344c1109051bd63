// What lies around the records of a DWG file: sums, packing, object map and containers.
#include "DbIO/Dwg/DwgContainer.h"
#include "DbIO/Dwg/DwgPacking.h"
#include "DbIO/Dwg/DwgSums.h"
#include "KvMemoryStream.h"
#include "KvTestHost.h"
#include <random>
#include <sstream>

namespace {

using enum KvDwgSection;
using DwgBytes = KvTestHost;

KvDwgBytes hex(const std::string& digits) {
  KvDwgBytes bytes;
  std::istringstream in(digits);
  for (unsigned byte; in >> std::hex >> byte;) bytes.push_back(static_cast<KvUInt8>(byte));
  return bytes;
}

KvDwgBytes text(std::string_view letters) { return KvDwgBytes(letters.begin(), letters.end()); }

KvDwgBytes piece(const KvDwgBytes& bytes, size_t place, size_t n) { return {&bytes[place], &bytes[place] + n}; }

bool contains(const KvDwgBytes& bytes, const KvDwgBytes& part) {
  return std::search(bytes.begin(), bytes.end(), part.begin(), part.end()) != bytes.end();
}

// Fresh bytes and repetitions of every length and distance.
KvDwgBytes sample(size_t size, std::mt19937& random) {
  KvDwgBytes bytes;
  while (bytes.size() < size) {
    const size_t n = 1 + random() % (1u << random() % 11), back = 1 + random() % (1u << random() % 17);
    const bool repeats = back <= bytes.size() && random() % 3;
    for (size_t i = 0; i < n; ++i) bytes.push_back(repeats ? +bytes[bytes.size() - back] : KvUInt8(random()));
  }
  bytes.resize(size);
  return bytes;
}

KvDwgBytes marked(const KvDwgMark& mark, const KvDwgBytes& content) {
  KvDwgBytes bytes;
  KvDwgByteWriter(bytes).bytes(mark).u32(content.size()).bytes(content).u16(0).bytes(kvDwgEndMark(mark));
  return bytes;
}

KvDwgObjectMapWriter writerOf(const KvDwgObjectMap& map) {
  KvDwgObjectMapWriter writer;
  for (const auto& [handle, place] : map) writer.add(handle, place);
  return writer;
}

KvDwgContents someContents(KvDb::DwgVersion version, size_t objectBytes) {
  std::mt19937 random(version);
  KvDwgContents contents{{version, KvDb::kMReleaseCurrent, kCpAnsi1251},
                         {{KvDwgImageKind::kHeader, KvDwgBytes(80)}, {KvDwgImageKind::kPng, sample(300, random)}},
                         {},
                         {{kHeader, marked(kDwgHeaderMark, sample(500, random))},
                          {kClasses, marked(kDwgClassesMark, sample(90, random))},
                          {kTemplate, hex("00 00 01 00")}}};
  if (version != KvDb::vAC15) {
    contents.sections[kSummaryInfo] = sample(300, random);
    contents.sections[kFileDepList] = sample(0x101, random);
  }
  KvDwgByteWriter(contents.sections[kObjects]).bytes(kDwgObjectsLead).bytes(sample(objectBytes, random));
  for (KvUInt64 handle = 1; handle < objectBytes / 20; handle += 1 + random() % 5)
    contents.objectMap.add(handle, static_cast<KvUInt32>(4 + random() % (objectBytes - 100)));
  return contents;
}

KvDwgBytes composed(const KvDwgContents& contents) {
  KvDwgBytes file;
  for (const KvDwgBytes& each : kvDwgComposeFile(contents)) KvDwgByteWriter(file).bytes(each);
  return file;
}

std::unique_ptr<KvDwgContainer> opened(const KvDwgBytes& file, int* damages = nullptr) {
  const auto stream = KvMemoryStream::createNew();
  if (!file.empty()) stream->putBytes(file.data(), static_cast<KvUInt32>(file.size()));
  if (!damages) return KvDwgContainer::open(stream.get());
  return KvDwgContainer::open(stream.get(), [=](const KvError&) { ++*damages; });
}

TEST_F(DwgBytes, sumsAndMaskAreThoseOfTheFormat) {
  EXPECT_EQ(kvDwgCrc16(text("123456789")), 0x7E6C);
  EXPECT_EQ(kvDwgCrc16(hex("41 43 31 30 31 35 00 00 00 00 00 00 01 00 00 00 00 17 00 1E 00 03 00 00 00 00 00 01 00 00 "
                           "10 00 00 00 01 00 02 00 00 10 00 00 00 02 00 03 00 00 10 00 00 00")),
            0x2F7F);
  const KvDwgBytes letters = text("The sum is taken eight bytes a step");
  for (unsigned n = 0, crc = 0xC0C1; n < letters.size(); ++n) { // against one that is taken bit by bit
    EXPECT_EQ(kvDwgCrc16({letters.data(), n}), crc) << n;
    crc ^= letters[n];
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
  }
  EXPECT_EQ(kvDwgCrc32(text("123456789")), 0xCBF43926u);
  EXPECT_EQ(kvDwgPageSum(text("123456789")), 0x091501DDu);
  KvDwgBytes mask(16);
  kvDwgMask(mask);
  EXPECT_EQ(mask, hex("29 23 BE 84 E1 6C D6 AE 52 90 49 F1 F1 BB E9 EB"));
}

TEST_F(DwgBytes, packedBytesAreUnpackedOrRefused) {
  const struct {
    const char* packed;
    std::string plain;
    bool isSound = true;
  } cases[] = {
      {"01 61 62 63 64 11 00 00", "abcd"},
      {"01 61 62 63 64 4D 00 78 11 00 00", "abcdabcx"},
      {"02 61 62 63 64 65 27 0E 00 2D 21 11 00 00", "abcdebcdebcdeb-!"},
      {"00 02 30 31 32 33 34 35 36 37 38 39 41 42 43 44 45 46 47 48 49 4A 11 00 00", "0123456789ABCDEFGHIJ"},
      {"02 61 61 61 61 61 20 1A 00 00 11 00 00", std::string(64, 'a')},
      {"02 61 61 61 61 61 20 1B 00 00 11 00 00", "aaaaa", false}, // beyond the limit
      {"01 61 62 63 64 40 01 11 00 00", "abcd", false},           // before the start
      {"01 61 62 63 64 01 61 62 63 64 11 00 00", "abcd", false},  // a run where a copy must stand
      {"01 61 62 63 64 4D 00 78 01 61 62 63 64 11", "abcdabcx", false},
      {"01 61 62 63 64", "abcd", false},
      {"01 61 62 63 64 20 00", "abcd", false},
      {"", "", false},
  };
  for (const auto& c : cases) {
    KvDwgBytes plain;
    EXPECT_EQ(kvDwgUnpack(hex(c.packed), 64, plain), c.isSound) << c.packed;
    EXPECT_EQ(plain, text(c.plain)) << c.packed;
  }
}

TEST_F(DwgBytes, theFarthestCopiesAreReadInBothForms) {
  std::mt19937 random(1);
  for (const auto& [size, length, distance] : {std::tuple(0x8005, 5, 0x8001), {0x4005, 13, 0x4001}}) {
    KvDwgBytes expected = sample(size, random), packed, plain;
    kvDwgPack(expected, packed);
    packed.resize(packed.size() - 3);
    KvDwgByteWriter(packed).bytes(hex("1B 04 00 11 00 00"));
    KvDwgByteWriter(expected).bytes(piece(expected, size - distance, length));
    EXPECT_TRUE(kvDwgUnpack(packed, 0x10000, plain));
    EXPECT_EQ(plain, expected);
  }
}

TEST_F(DwgBytes, whatIsPackedComesBackAndIsSmaller) {
  std::mt19937 random(2);
  size_t plainSizes = 0, packedSizes = 0;
  for (int i = 0; i < 120; ++i) {
    const KvDwgBytes bytes = sample(4 + random() % (1u << i % 18), random);
    KvDwgBytes packed, plain;
    kvDwgPack(bytes, packed);
    ASSERT_TRUE(kvDwgUnpack(packed, static_cast<KvUInt32>(bytes.size()), plain));
    ASSERT_EQ(plain, bytes);
    plainSizes += bytes.size();
    packedSizes += packed.size();
  }
  EXPECT_LT(packedSizes, plainSizes * 2 / 3);
}

TEST_F(DwgBytes, theObjectMapHasStepsInCheckedBlocks) {
  const KvDwgObjectMap map = {{1, 4}, {2, 100}, {0x1000, 50}};
  KvDwgBytes bytes = hex("00 0A 01 04 01 E0 00 FE 1F 72 B2 97 00 02 01 D0");
  EXPECT_EQ(writerOf(map).bytes(0), bytes);
  EXPECT_EQ(kvDwgReadObjectMap(bytes, 101), map);
  EXPECT_THROW(kvDwgReadObjectMap(bytes, 100), KvError_DwgDamaged);
  EXPECT_THROW(kvDwgReadObjectMap(piece(bytes, 0, 12), 101), KvError_DwgDamaged);
  EXPECT_THROW(kvDwgReadObjectMap(writerOf({{7, 4}, {7, 9}}).bytes(0), 101), KvError_DwgDamaged);
  bytes[3] = 5;
  EXPECT_THROW(kvDwgReadObjectMap(bytes, 200), KvError_DwgDamaged);
}

TEST_F(DwgBytes, theObjectMapIsWrittenInOrderAndWithEachHandleOnce) {
  std::mt19937 random(4);
  KvDwgObjectMapWriter writer;
  KvDwgObjectMap expected;
  for (KvUInt32 i = 0, handle = 1; i < 3000; ++i) {
    handle = 1 + (random() % 8 ? handle : random() % 4000);
    expected.push_back({handle, handle * 7919 % 5000});
    writer.add(handle, expected.back().place);
  }
  writer.sort();
  kvDwgSortObjectMap(expected);
  EXPECT_EQ(kvDwgReadObjectMap(writer.bytes(0), 5000), expected);
}

TEST_F(DwgBytes, sectionsComeBackFromEveryContainer) {
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32}) {
    SCOPED_TRACE(version);
    const KvDwgContents contents = someContents(version, 150'000);
    const auto file = opened(composed(contents));
    EXPECT_EQ(file->head().version, version);
    EXPECT_EQ(file->head().maintenance, KvDb::kMReleaseCurrent);
    EXPECT_EQ(file->head().codePage, kCpAnsi1251);
    EXPECT_EQ(file->preview(), contents.preview);
    EXPECT_FALSE(file->has(kBulkData));
    for (const auto& [section, bytes] : contents.sections)
      EXPECT_TRUE((section == kObjects && version == KvDb::vAC15) || file->whole(section) == bytes);
    const KvDwgObjectMap map = file->objectMap();
    const KvDwgObjectMap given = kvDwgReadObjectMap(contents.objectMap.bytes(0), 150'000);
    ASSERT_EQ(map.size(), contents.objectMap.size());
    for (size_t i = 0; i < map.size(); ++i) {
      ASSERT_EQ(map[i].handle, given[i].handle);
      ASSERT_TRUE(std::ranges::equal(file->read(kObjects, map[i].place, 100),
                                     piece(contents.sections.at(kObjects), given[i].place, 100)));
    }
    EXPECT_THROW(file->read(kObjects, file->size(kObjects) - 1, 2), KvError_DwgDamaged);
  }
}

TEST_F(DwgBytes, packingPagesAsTheyFillMakesTheSameFile) {
  for (const size_t size : {3 * 0x7400, 3 * 0x7400 + 1}) {
    const KvDwgContents whole = someContents(KvDb::vAC32, size - sizeof kDwgObjectsLead);
    KvDwgContents growing = whole;
    growing.sections[kObjects].resize(40'000);
    EXPECT_EQ(kvDwgPackFullPages(growing), 0x7400u);
    KvDwgByteWriter(growing.sections[kObjects]).bytes(piece(whole.sections.at(kObjects), 40'000, size - 40'000));
    EXPECT_EQ(kvDwgPackFullPages(growing), 2 * 0x7400u);
    EXPECT_EQ(composed(growing), composed(whole));
  }
}

TEST_F(DwgBytes, aPagedFileHasWhatOthersLookFor) {
  const KvDwgContents contents = someContents(KvDb::vAC32, 1000);
  const KvDwgBytes file = composed(contents);
  const auto numberAt = [&](size_t place) { return kvDwgNumberAt<KvUInt32>(&file[place]); };
  EXPECT_EQ(piece(file, 0x80, 12), hex("68 40 F8 F7 92 2A B5 EF 18 DD 0B F1"));
  EXPECT_EQ(piece(file, 0xEC, 20), hex("F8 46 6A 04 96 73 0E D9 16 2F 67 68 D4 F7 4A 4A D0 57 68 76"));
  EXPECT_EQ(numberAt(0x100), 0x00075650u);
  EXPECT_TRUE(std::ranges::equal(piece(file, numberAt(0x0D), 16), kDwgPreviewMark));
  EXPECT_EQ(piece(file, numberAt(0x20), 300), contents.sections.at(kSummaryInfo));
  EXPECT_EQ(piece(file, numberAt(numberAt(0x0D) + 31), 300), contents.preview.at(KvDwgImageKind::kPng));
}

TEST_F(DwgBytes, otherVersionsAndEncryptedFilesAreRefusedByName) {
  KvDwgBytes file = composed(someContents(KvDb::vAC18, 1000));
  file[0x18] = 1;
  EXPECT_THROW(opened(file), KvError_DwgEncrypted);
  std::ranges::copy(text("AC1021"), file.begin());
  const std::function<void()> calls[] = {[&] { opened(file); }, [] { kvDwgCheckVersion(KvDb::vAC21); }};
  for (const auto& call : calls) try {
      call();
      ADD_FAILURE();
    } catch (const KvError& error) {
      EXPECT_STREQ(error.what(), "DWG files of version AC1021 are not supported; save the drawing as another version");
    }
}

TEST_F(DwgBytes, recoveryFindsTheSectionsWithoutTheMaps) {
  const struct {
    KvDb::DwgVersion version;
    void (*damage)(KvDwgBytes&);
    int reports;
  } cases[] = {
      {KvDb::vAC15, [](KvDwgBytes& file) { file[0x1B] ^= 1; }, 1},
      {KvDb::vAC15, [](KvDwgBytes& file) { file.resize(file.size() * 3 / 4); }, 1},
      {KvDb::vAC32, [](KvDwgBytes& file) { file.resize(file.size() * 3 / 4); }, 1},
      {KvDb::vAC32, [](KvDwgBytes& file) { file[0xD4] ^= 1; }, 0}, // the copy of the block serves
  };
  for (const auto& c : cases) {
    const KvDwgContents contents = someContents(c.version, 150'000);
    KvDwgBytes bytes = composed(contents);
    c.damage(bytes);
    if (c.reports) {
      EXPECT_THROW(opened(bytes), KvError_DwgDamaged);
    }
    int reports = 0;
    const auto file = opened(bytes, &reports);
    EXPECT_EQ(reports, c.reports);
    for (const auto& [section, n] : {std::pair(kHeader, 538), {kClasses, 128}, {kObjects, 60'000}})
      EXPECT_TRUE(contains(file->whole(section), piece(contents.sections.at(section), 4, n - 4)));
  }
}

TEST_F(DwgBytes, damagedContainersAreReadOrRefusedWithinBounds) {
  std::mt19937 random(3);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    const KvDwgBytes sound = composed(someContents(version, 400));
    for (int i = 0; i < 600; ++i) {
      KvDwgBytes bytes = sound;
      for (int n = 0; n < 3; ++n) bytes[random() % bytes.size()] = static_cast<KvUInt8>(random());
      if (i % 10 == 0) bytes.resize(random() % bytes.size());
      try {
        int reports = 0;
        const auto file = opened(bytes, i % 2 ? &reports : nullptr);
        for (const KvDwgSection section : {kHeader, kSummaryInfo, kObjects})
          EXPECT_LT(file->whole(section).size(), 5u << 20);
        file->preview();
        file->objectMap();
      } catch (const KvError& error) {
        EXPECT_EQ(error.code(), eTextError) << error.what();
      }
    }
  }
}

} // namespace
