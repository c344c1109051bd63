// KvDbCameraModule: interface of the optional module "ACCAMERA", which maintains a camera object for each named view.
#pragma once

#include "KvRxModule.h"

class KvDbViewTableRecord;

class KvDbCameraModule : public KvRxModule {
public:
  // Called when a view is closed that is new, or that was modified and has a camera.
  virtual void updateCamera(KvDbViewTableRecord* view) = 0;
};
