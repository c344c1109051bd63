// Images in the PNG format.
#pragma once

#include "Gi/KvGiRasterImage.h"
#include "KvBinaryData.h"

KvBinaryData kvEncodePng(const KvGiRasterImage& image);
KvGiRasterImagePtr kvDecodePng(const KvBinaryData& png); // ignores transparency; returns null if the data is damaged
