// KvDbHostSettings: the settings of the application as one drawing sees them. It keeps none: getPICKBOX() and so on,
// for each row of ApplicationVariables.def, ask the drawing's host services every time.
#pragma once

#include "DbDatabase.h"
#include "Database/DrawingPart.h"

class KvDbHostSettings : public KvDrawingPart<KvDbHostSettings> {
public:
  KvDbHostAppServices& hostServices() const; // eServiceNotFound for a drawing that has none, as all below

#define KV_APP(Name, Type, ...) Type get##Name() const;
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
};
