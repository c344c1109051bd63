// The interfaces through which image files are loaded.
#pragma once

#include "KvGiRasterImage.h"
#include "KvRxModule.h"

// The optional module "RxRasterServices", which reads image files.
class KvRxRasterServices : public KvRxModule {
public:
  virtual KvGiRasterImagePtr loadRasterImage(const KvString& path) = 0; // null if the file is not an image
};

// Finds and loads the image files of a drawing: a protocol extension of its context.
class KvGiRasterImageLoaderPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiRasterImageLoaderPE);
  // `hint` is the kind of file, as for KvDbBaseHostAppServices::findFile. Returns null if the image cannot be loaded.
  virtual KvGiRasterImagePtr loadRasterImage(const KvString& fileName, KvRxObject* database, int hint) = 0;
};
