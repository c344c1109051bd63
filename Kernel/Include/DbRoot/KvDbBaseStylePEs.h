// Protocol extensions that give code that knows no database classes access to linetypes, materials and visual styles.
// They are used like KvDbBaseLayerPE. For drawings, the functions throw KvError_NotThatKindOfClass if the object is of
// another class, except for KvDbBaseLinetypePE::name, which returns an empty text.
#pragma once

#include "KvString.h"
#include "KvRxDefs.h"

class KvDbBaseLinetypePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseLinetypePE);
  virtual KvString name(const KvRxObject*) const { return {}; }
};

class KvDbBaseMaterialPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseMaterialPE);
  virtual KvString name(const KvRxObject*) const { return {}; }
  virtual bool isDefault(const KvRxObject*) const { return false; } // ByBlock, ByLayer or Global
};

class KvDbBaseVisualStylePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseVisualStylePE);
  virtual KvString name(const KvRxObject*) const { return {}; }
  virtual bool isInternal(const KvRxObject*) const { return false; } // not to be offered to users
};

using KvBaseLinetypePEImpl = KvDbBaseLinetypePE; // the bases for other kinds of databases
using KvBaseMaterialPEImpl = KvDbBaseMaterialPE;
using KvBaseVisualStylePEImpl = KvDbBaseVisualStylePE;
