// KvDbBaseDatabasePE: gives the layers below the database module access to a database, which they only know as a
// KvRxObject. The database module attaches this protocol extension to the database class.
#pragma once

#include "KvRxDefs.h"

class KvDbBaseHostAppServices;

class KvDbBaseDatabasePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseDatabasePE);
  virtual KvDbBaseHostAppServices* appServices(KvRxObject* database) const = 0; // null if it has none
  // Evaluates all fields again. Returns the first failure, or eServiceNotFound if the module with the fields is
  // missing.
  virtual KvResult evaluateFields(KvRxObject* database, int context) const = 0;
};
