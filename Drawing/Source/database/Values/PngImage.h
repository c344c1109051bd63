// Pictures in the PNG format.
#pragma once

#include "Gi/KvGiRasterImage.h"
#include "KvBinaryData.h"

KvBinaryData kvEncodePng(const KvGiRasterImage& image);
KvGiRasterImagePtr kvDecodePng(const KvBinaryData& png); // without transparency; null when damaged
