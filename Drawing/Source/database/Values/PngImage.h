// Images in the PNG format.
#pragma once

#include "Gi/KvGiRasterImage.h"
#include "KvBinaryData.h"

// Images with more than 64 MB of unpacked pixels are too large: kvEncodePng then returns nothing, and kvDecodePng null.
KvBinaryData kvEncodePng(const KvGiRasterImage& image);
KvGiRasterImagePtr kvDecodePng(const KvBinaryData& png); // ignores transparency; returns null if the data is damaged
