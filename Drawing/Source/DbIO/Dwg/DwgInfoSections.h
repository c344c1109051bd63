// The sections of a DWG file with information about the drawing, and the sections that are kept without being
// interpreted.
#pragma once

#include "DwgContainer.h"

class KvDbDatabase;
class KvThumbnailImage;

KvDwgPreview kvDwgPreviewOf(KvThumbnailImage image, KvDb::DwgVersion version);
void kvDwgTakePreview(const KvDwgPreview& preview, KvThumbnailImage& image);

void kvDwgAddInfoSections(KvDbDatabase* database, KvDwgContents& contents); // the object map must be complete
// A damaged or encrypted section does not prevent loading: `report` is called for each one that cannot be read.
void kvDwgReadInfoSections(KvDwgContainer& file, KvDbDatabase* database,
                           const std::function<void(const KvError&)>& report);

// Bulk data and macros. They are written only if the file has the version that they were read from.
void kvDwgKeepUnreadSections(KvDwgContainer& file, KvDbDatabase* database);
void kvDwgAddUnreadSections(const KvDbDatabase* database, KvDwgContents& contents);
