// KvDefaultObjects: finds out which objects of a drawing are the same as in a new drawing. AC1009 files cannot store
// most of them, but they are not lost, since every program that reads the file creates them again.
#pragma once

#include "DbDatabase.h"

class KvDefaultObjects {
public:
  // Returns true if a new drawing has the same object in the same dictionary, or if nothing of the object has been set.
  // Of a layout, only the page setup is compared.
  bool contains(const KvDbObject* object);

private:
  KvDbDatabasePtr m_pNew; // created when it is first needed
};
