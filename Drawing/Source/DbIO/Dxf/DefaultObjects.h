// KvDefaultObjects: which objects of a drawing are the same as in a new one. AC1009 has no place for most of them, but
// nothing is lost, because every program that reads the file creates them again.
#pragma once

#include "DbDatabase.h"

class KvDefaultObjects {
public:
  // Whether a new drawing has the same object in the same dictionary, or nothing of the object has been set. Of a layout,
  // only the page setup is compared.
  bool contains(const KvDbObject* object);

private:
  KvDbDatabasePtr m_pNew; // created when it is first needed
};
