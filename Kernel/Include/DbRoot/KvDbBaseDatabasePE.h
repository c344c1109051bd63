// KvDbBaseDatabasePE: how the layers below the drawing database ask a drawing, which they know as a plain object. The
// database module attaches it to the class of its drawings.
#pragma once

#include "KvRxDefs.h"

class KvDbBaseHostAppServices;

class KvDbBaseDatabasePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseDatabasePE);
  virtual KvDbBaseHostAppServices* appServices(KvRxObject* database) const = 0; // null for a drawing without a host
  // Computes the texts of all fields anew; the first failure, or eServiceNotFound without the module that has them.
  virtual KvResult evaluateFields(KvRxObject* database, int context) const = 0;
};
