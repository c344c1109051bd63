// KvDbCameraModule: what the optional module "ACCAMERA" implements. It keeps a camera object for each named view.
#pragma once

#include "KvRxModule.h"

class KvDbViewTableRecord;

class KvDbCameraModule : public KvRxModule {
public:
  virtual void updateCamera(KvDbViewTableRecord* view) = 0; // as it closes: it is new, or changed and has a camera
};
