// The sections of a DWG file that tell about the drawing, and those that are carried along unread.
#pragma once

#include "DwgContainer.h"

class KvDbDatabase;
class KvThumbnailImage;

KvDwgPreview kvDwgPreviewOf(KvThumbnailImage image, KvDb::DwgVersion version);
void kvDwgTakePreview(const KvDwgPreview& preview, KvThumbnailImage& image);

void kvDwgAddInfoSections(KvDbDatabase* database, KvDwgContents& contents); // when the object map is there
// No file is refused for these: `damaged` hears of one that cannot be read.
void kvDwgReadInfoSections(KvDwgContainer& file, KvDbDatabase* database, const KvDwgContainer::DamageReport& damaged);

// Bulk data and macros. They are added only to a file of the version that they came from.
void kvDwgKeepUnreadSections(KvDwgContainer& file, KvDbDatabase* database);
void kvDwgAddUnreadSections(const KvDbDatabase* database, KvDwgContents& contents);
