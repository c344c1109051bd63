// The interfaces of two optional modules that add objects to windows. The library works without them.
#pragma once

#include "KvArray.h"
#include "KvRxModule.h"

class KvDbDatabase;

// "QX_Ave": objects that are shown in all views of model space.
class KvAveModule : public KvRxModule {
public:
  KV_DECLARE_MEMBERS(KvAveModule);
  virtual void collectObjects(KvDbDatabase* database, KvArray<KvRxObjectPtr>& objects) = 0; // appends them
};

// "ACCAMERA": shows the cameras of a drawing.
class KvCameraModule : public KvRxModule {
public:
  virtual void onDisplayed(KvDbDatabase* database) = 0; // a window has been opened on the drawing
};
