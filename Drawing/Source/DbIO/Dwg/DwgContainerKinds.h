// Shared by the two kinds of container, and the functions that open and compose them.
#pragma once

#include "DwgContainer.h"

constexpr KvUInt64 kDwgLargestFile = 0xFFFFFFFF; // and largest section, since positions have 32 bits
constexpr KvUInt32 kDwgPreviewPlaceAt = 0x0D;    // in the head of the file
constexpr KvUInt32 kDwgWriterPlace = 0x11, kDwgCodePagePlace = 0x13, kDwgCommonHeadSize = 0x15;
constexpr KvUInt32 kDwgMaintenancePlace = 0x3C; // in AC1032 the number no longer fits into its byte
inline int kvDwgMaintenanceByte(const KvDwgFileHead& head) { return head.version < KvDb::vAC32 ? head.maintenance : 0; }

const char* kvDwgSectionName(KvDwgSection section);
KvString kvDwgSectionText(KvDwgSection section); // the name for messages
KvDwgBytes kvDwgCommonHead(const KvDwgFileHead& head, KvUInt32 previewPlace);
KvDwgBytes kvDwgPreviewSection(const KvDwgPreview& preview, size_t placeInFile);
bool kvDwgBeginsWith(KvDwgByteSpan bytes, KvDwgByteSpan start);

KvDwgPieces kvDwgComposePlain(KvDwgContents& contents);
KvDwgPieces kvDwgComposePaged(KvDwgContents& contents);
std::unique_ptr<KvDwgContainer> kvDwgOpenPlain(KvStreamBuf* stream, KvDwgContainer::DamageReport report);
std::unique_ptr<KvDwgContainer> kvDwgOpenPaged(KvStreamBuf* stream, KvDwgContainer::DamageReport report);

// For a recovery: a new head for a file that has lost its own one. Empty if it is not a DWG file.
KvDwgBytes kvDwgNewHeadOfPlain(KvDwgByteSpan file);
KvDwgBytes kvDwgNewHeadOfPaged(KvDwgByteSpan file);
