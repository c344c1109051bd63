// The format of the paged container, shared by its reader, its writer and the update of an existing file:
//
//   head of the file, with a masked block that contains the position of the page map
//   data pages            a masked head, then a part of one section, packed or plain
//   section map           a system page: the name of each section and the numbers of its pages
//   page map              a system page: number and size of each page, in the order of the file
//   the masked block again
//
// Data pages lie in any order, and there may be gaps between them.
#pragma once

#include "DwgContainerKinds.h"
#include "GapsTree.h"
#include <string>

namespace KvDwgPages {

constexpr KvUInt32 kFirstPage = 0x100, kAlignment = 0x20, kPageSize = 0x7400;
constexpr KvUInt32 kBlockPlace = 0x80, kBlockSize = 0x6C, kBlockCrcAt = 0x68;
constexpr KvUInt32 kDataHeadSize = 0x20, kSystemHeadSize = 20;
constexpr KvUInt32 kDataPage = 0x4163043B, kSectionMapPage = 0x4163003B, kPageMapPage = 0x41630E3B;
constexpr KvUInt32 kPlain = 1, kPacked = 2;
constexpr KvUInt32 kNotEncrypted = 0, kEncrypted = 1, kUnknownEncryption = 2;
// The sections by id, from 1 on. The first ones always have these ids; the others are numbered without gaps.
constexpr size_t kNumFixedIds = 8;
constexpr KvDwgSection kSectionsById[] = {
    KvDwgSection::kHeader,      KvDwgSection::kAuxHeader,    KvDwgSection::kClasses,   KvDwgSection::kHandles,
    KvDwgSection::kTemplate,    KvDwgSection::kObjFreeSpace, KvDwgSection::kObjects,   KvDwgSection::kRevHistory,
    KvDwgSection::kSummaryInfo, KvDwgSection::kPreview,      KvDwgSection::kAppInfo,   KvDwgSection::kAppInfoHistory,
    KvDwgSection::kBulkData,    KvDwgSection::kFileDepList,  KvDwgSection::kVbaProject};
constexpr size_t kNameSize = 64;
constexpr size_t kMostGaps = 1000; // in a file that can be updated, which would become slow with more

constexpr size_t roundedUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }
void maskDataHead(KvUInt8* head, size_t placeInFile); // calling it again removes the mask

// --- the two maps

using IncSaveNamespace::GapsTree;
using IncSaveNamespace::PagesMap;
using IncSaveNamespace::PagesMapEntry;

struct SectionPage {
  KvUInt32 number, storedSize;
  KvUInt64 place; // in the section
};

struct SectionEntry {
  std::string name; // the first section of each map has none, and no pages
  KvUInt64 size = 0;
  KvUInt32 pageSize = kPageSize, packing = kPacked, id = 0, encryption = kNotEncrypted;
  std::vector<SectionPage> pages{};
};

// Throw KvError_DwgDamaged if the bytes do not fit.
PagesMap readPagesMap(KvDwgByteSpan bytes, KvUInt64 fileSize);
std::vector<SectionEntry> readSectionMap(KvDwgByteSpan bytes);

KvDwgBytes pagesMapBytes(const PagesMap& pages, const GapsTree& gaps); // `gaps` must contain all gaps of the map
KvDwgBytes sectionMapBytes(const std::vector<SectionEntry>& sections);

// --- pages

struct PageForm {
  size_t size;
  KvUInt32 packing, encryption = kNotEncrypted;
};
PageForm formOf(KvDwgSection section, size_t size);               // of a new section with `size` bytes
KvDwgBytes storedPage(KvDwgByteSpan piece, const PageForm& form); // filled up to the size of a page, and packed
KvDwgBytes dataHead(KvUInt32 section, size_t placeInSection, KvDwgByteSpan stored, size_t placeInFile);
KvDwgBytes systemPage(KvUInt32 kind, KvDwgByteSpan content);

// --- the head of the file

struct BlockFacts {
  KvUInt32 numPages;
  KvUInt64 end;                 // of the pages; the copy of the block follows
  KvUInt32 pageMap, sectionMap; // page numbers; the page map is the last page and has the highest number
  KvUInt64 pageMapPlace;
};
KvDwgBytes maskedBlock(const BlockFacts& facts, const GapsTree& gaps);
using Places = std::map<KvDwgSection, size_t>; // of the first byte of each section in the file
KvDwgBytes fileHead(const KvDwgFileHead& facts, const Places& places, KvDwgByteSpan block);

} // namespace KvDwgPages

struct KvDwgMaps {
  KvDwgPages::PagesMap pages;
  std::vector<KvDwgPages::SectionEntry> sections;
  KvUInt64 fileSize = 0;
  KvDwgBytes head{}; // the first kFirstPage bytes of the file
  KvUInt64 gaps() const;
};
