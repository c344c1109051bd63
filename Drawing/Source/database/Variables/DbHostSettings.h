// KvDbHostSettings: the settings of the application for one drawing. It stores no values: for each row of
// ApplicationVariables.def it has a getter, for example getPICKBOX(), which always asks the application services.
#pragma once

#include "DbDatabase.h"
#include "Database/DrawingPart.h"

class KvDbHostSettings : public KvDrawingPart<KvDbHostSettings> {
public:
  // Like all functions below, throws eServiceNotFound if the drawing has no application services.
  KvDbHostAppServices& hostServices() const;

#define KV_APP(Name, Type, ...) Type get##Name() const;
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
};
