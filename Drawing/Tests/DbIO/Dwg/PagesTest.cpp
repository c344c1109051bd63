// The pages of a DWG file: the tree of gaps between them, and maps that are damaged or made up.
#include "DbIO/Dwg/DwgPages.h"
#include "KvMemoryStream.h"
#include "KvTestHost.h"
#include <malloc.h>
#include <map>
#include <random>

namespace {

using namespace KvDwgPages;
using enum KvDwgSection;
using DwgPages = KvTestHost;

// Random insertions, three steps in five, and erasures run on the tree and on a sorted multimap
// alike. After each step both must agree; the fixed seed makes a failure repeatable.
TEST_F(DwgPages, gapsAreFoundBySize) {
  std::mt19937 random(1);
  GapsTree tree;
  PagesMap entries;
  std::multimap<KvUInt32, GapsTree::Node*> expected;
  for (int i = 0; i < 3000; ++i) {
    if (random() % 5 < 3) {
      const KvUInt32 size = 0x20 * (1 + random() % 40);
      // Numbers run -1, -2 and so on, so sizeOf can look a gap up by its number. A node refers to
      // its entry, so entries stay here even after their gap is erased from the tree.
      entries.push_back({-i - 1, size, 0});
      expected.emplace(size, tree.insert(size, std::prev(entries.end())));
    } else if (!expected.empty()) {
      const auto erased = std::next(expected.begin(), static_cast<std::ptrdiff_t>(random() % expected.size()));
      tree.erase(erased->second);
      expected.erase(erased);
    }
    const KvUInt32 wanted = 0x20 * (1 + random() % 40);
    const GapsTree::Node *const exact = tree.find(wanted), *const next = tree.findOnRightSpine(wanted);
    ASSERT_EQ(exact != nullptr, expected.contains(wanted));
    // A null from findOnRightSpine is accepted even if a larger gap exists, but what it returns
    // must be large enough. For 0x20, the smallest size used here, any gap fits, so null is no
    // longer allowed below.
    ASSERT_TRUE((!exact || exact->entry->size == wanted) && (!next || next->entry->size >= wanted));
    KvUInt64 sum = 0;
    for (const auto& [size, node] : expected) sum += size;
    ASSERT_EQ(std::pair(tree.size(), tree.totalSize()), std::pair(expected.size(), sum));
    if (expected.empty()) continue;
    ASSERT_GE(tree.findOnRightSpine(0x20)->key, 0x20u);
    const auto sizeOf = [&](KvInt32 number) {
      return std::ranges::find(entries, number, &PagesMapEntry::number)->size;
    };
    ASSERT_EQ(sizeOf(tree.numberOfSmallest()), expected.begin()->first);
    ASSERT_EQ(sizeOf(tree.numberOfLargest()), expected.rbegin()->first);
  }
}

// A file that consists only of a head and the two maps; its data pages contain zeros.
struct FileOfMaps {
  PagesMap pages;
  // The first entry stays empty, so the ids that add gives start at 1.
  std::vector<SectionEntry> sections = std::vector<SectionEntry>(1);

  // Reserves room for the pages but writes nothing there. Each page stands for kPageSize bytes of
  // the section, while the file holds a head and storedSize bytes.
  void add(KvDwgSection name, KvUInt32 count, KvUInt32 storedSize) {
    const auto id = static_cast<KvUInt32>(sections.size());
    SectionEntry section{kvDwgSectionName(name), KvUInt64(count) * kPageSize, kPageSize, kPacked, id};
    for (KvUInt32 i = 0; i < count; ++i)
      section.pages.push_back({take(kDataHeadSize + storedSize), storedSize, KvUInt64(i) * kPageSize});
    sections.push_back(section);
  }

  std::unique_ptr<KvDwgContainer> open(KvDwgContainer::DamageReport report = {}) {
    const KvDwgBytes sectionMap = systemPage(kSectionMapPage, sectionMapBytes(sections));
    const KvUInt32 mapNumber = take(sectionMap.size()), number = take(0);
    // The page map lists itself, so its size is known only once it is built. It is built with size
    // 0 to measure it, then again with the measured size plus 20 bytes of slack.
    KvDwgBytes file(m_end), pageMap = systemPage(kPageMapPage, pagesMapBytes(pages, {}));
    pages.back().size = static_cast<KvUInt32>(roundedUp(pageMap.size() + 20, kAlignment));
    pageMap = systemPage(kPageMapPage, pagesMapBytes(pages, {}));
    // The page map was taken last, so the entry before the last is the section map.
    std::ranges::copy(sectionMap, file.begin() + static_cast<std::ptrdiff_t>(std::prev(pages.end(), 2)->place));
    KvDwgByteWriter(file).bytes(pageMap).zeros(pages.back().size);
    const KvDwgBytes block = maskedBlock({KvUInt32(pages.size()), m_end, number, mapNumber, pages.back().place}, {});
    std::ranges::copy(fileHead({.version = KvDb::vAC32}, {}, block), file.begin());
    const auto stream = KvMemoryStream::createNew();
    stream->putBytes(file.data(), static_cast<KvUInt32>(file.size()));
    return KvDwgContainer::open(stream.get(), std::move(report));
  }

private:
  // Returns the number of the new page, counted from 1. take(0) leaves the end where it is, so the
  // page map begins exactly where open appends it.
  KvUInt32 take(size_t size) {
    size = roundedUp(size, kAlignment);
    pages.push_back({static_cast<KvInt32>(pages.size() + 1), static_cast<KvUInt32>(size), m_end});
    m_end += size;
    return static_cast<KvUInt32>(pages.size());
  }
  size_t m_end = kFirstPage;
};

TEST_F(DwgPages, onlyNeededSectionsMustHaveASoundList) {
  for (int i = 0; i <= int(kRevHistory); ++i) {
    const auto section = KvDwgSection(i);
    SCOPED_TRACE(kvDwgSectionName(section));
    FileOfMaps file;
    for (const KvDwgSection each :
         {kPreview, kObjFreeSpace, kRevHistory, kHeader, kClasses, kObjects, kHandles, section})
      if (std::ranges::count(file.sections, kvDwgSectionName(each), &SectionEntry::name) == 0) file.add(each, 1, 0x80);
    // At most eight pages of sections and two of maps exist, so page 99 is in no map.
    std::ranges::find(file.sections, kvDwgSectionName(section), &SectionEntry::name)->pages[0].number = 99;
    switch (section) {
    case kHeader:
    case kClasses:
    case kObjects:
    case kHandles:
    case kBulkData:
    case kVbaProject: EXPECT_THROW(file.open(), KvError_DwgDamaged); break;
    default: {
      // Damage in these sections shows only when they are read; the file opens and kObjects stays
      // usable.
      const auto opened = file.open();
      EXPECT_EQ(opened->size(kObjects), kPageSize);
      EXPECT_THROW(opened->whole(section), KvError_DwgDamaged);
      EXPECT_EQ(opened->maps(), nullptr);
    }
    }
  }
}

TEST_F(DwgPages, aSmallFileHasNoHugeSections) {
  FileOfMaps usual, huge;
  usual.add(kObjects, 5000, 0x2000);
  EXPECT_EQ(usual.open()->size(kObjects), 5000 * kPageSize);
  // Ten times the pages but less data: 50,000 * 0x80 is 6.4 million stored bytes, against about 41
  // million for 5000 * 0x2000.
  huge.add(kObjects, 50'000, 0x80);
  EXPECT_THROW(huge.open(), KvError_DwgDamaged);
  FileOfMaps hasHugeMap;
  hasHugeMap.add(kObjects, 1, 0x80);
  hasHugeMap.sections.resize(100'000); // which are empty
  EXPECT_THROW(hasHugeMap.open(), KvError_DwgDamaged);
}

TEST_F(DwgPages, takeNoMoreMemoryThanTheirSectionNeeds) {
  FileOfMaps file;
  file.add(kObjects, 1, 1 << 20);
  // The page claims 1 GiB while the section needs kPageSize bytes, and memory must follow the
  // latter. hblkhd counts what malloc has taken by mmap, as it does for large blocks.
  file.sections.back().pageSize = 1 << 30;
  const auto opened = file.open([](const KvError&) {});
  const size_t before = mallinfo2().hblkhd;
  (void)opened->read(kObjects, 0, 1);
  EXPECT_LT(mallinfo2().hblkhd, before + (100 << 20));
}

TEST_F(DwgPages, mayLackThoseWithZeros) {
  constexpr KvUInt64 kMost = 64 << 20;
  for (const KvUInt64 size : {kMost, kMost + kPageSize + 1}) {
    FileOfMaps file;
    file.add(kBulkData, 1, 0x80);
    // The single page covers only the start. Up to 64 MiB the rest reads as zeros, such as the
    // last two bytes; one page and one byte more is refused.
    file.sections.back().size = size;
    if (size > kMost) {
      EXPECT_THROW(file.open(), KvError_DwgDamaged);
    } else {
      EXPECT_TRUE(std::ranges::equal(file.open()->read(kBulkData, kMost - 2, 2), KvDwgBytes(2)));
    }
  }
}

} // namespace
