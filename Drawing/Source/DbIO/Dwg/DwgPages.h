// The format of the paged container, shared by its writer and its reader:
//
//   head of the file, with a masked block that contains the position of the page map
//   data pages            a masked head, then a part of one section, packed or plain
//   section map           a system page: the name of each section and the numbers of its pages
//   page map              a system page: number and size of each page, in the order of the file
//   the masked block again
#pragma once

#include "DwgContainerKinds.h"

namespace KvDwgPages {

constexpr KvUInt32 kFirstPage = 0x100, kAlignment = 0x20, kPageSize = 0x7400;
constexpr KvUInt32 kBlockPlace = 0x80, kBlockSize = 0x6C, kBlockCrcAt = 0x68;
constexpr KvUInt32 kDataHeadSize = 0x20, kSystemHeadSize = 20;
constexpr KvUInt32 kDataPage = 0x4163043B, kSectionMapPage = 0x4163003B, kPageMapPage = 0x41630E3B;
constexpr KvUInt32 kPlain = 1, kPacked = 2;
constexpr KvUInt32 kNotEncrypted = 0, kEncrypted = 1, kUnknownEncryption = 2;
// The sections by id, from 1 on. The first ones always have these ids; the others are numbered without gaps.
constexpr size_t kNumFixedIds = 8;
inline constexpr KvDwgSection kSectionsById[] = {
    KvDwgSection::kHeader,      KvDwgSection::kAuxHeader,    KvDwgSection::kClasses,   KvDwgSection::kHandles,
    KvDwgSection::kTemplate,    KvDwgSection::kObjFreeSpace, KvDwgSection::kObjects,   KvDwgSection::kRevHistory,
    KvDwgSection::kSummaryInfo, KvDwgSection::kPreview,      KvDwgSection::kAppInfo,   KvDwgSection::kAppInfoHistory,
    KvDwgSection::kBulkData,    KvDwgSection::kFileDepList,  KvDwgSection::kVbaProject};
constexpr size_t kNameSize = 64;

inline void maskDataHead(KvUInt8* head, size_t placeInFile) { // calling it again removes the mask
  const KvUInt32 mask = 0x4164536B ^ static_cast<KvUInt32>(placeInFile);
  for (KvUInt8* at = head; at != head + kDataHeadSize; at += 4)
    kvDwgStore<KvUInt32>(at, kvDwgNumberAt<KvUInt32>(at) ^ mask);
}

} // namespace KvDwgPages
