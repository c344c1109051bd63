// KvDbBaseGeoDataExportPE: attached to the class of databases by a module that exports pictures together with their
// place on the earth. Its functions are those of the module; see KvDbBaseDatabasePE::getGeoData.
#pragma once

#include "KvRxDefs.h"

class KvDbBaseGeoDataExportPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseGeoDataExportPE);
};
