// KvDbBaseLayerPE: gives code that knows no database classes access to a layer. It is a protocol extension of the layer
// class:
//
//   const KvSmartPtr<KvDbBaseLayerPE> access = KvDbBaseLayerPE::cast(layer);
//   if (!access->isFrozen(layer)) use(access->name(layer));
//
// For the layers of drawings, the functions throw KvError_NotThatKindOfClass if the object is no layer. For null, they
// do nothing and return the defaults below.
#pragma once

#include "KvString.h"
#include "KvRxDefs.h"

class KvGiLinetype;

class KvDbBaseLayerPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseLayerPE);
  virtual KvString name(const KvRxObject*) const { return {}; }
  virtual bool isOff(const KvRxObject*) const { return false; }
  virtual bool isFrozen(const KvRxObject*) const { return false; }
  // These also accept a layer that is open for read.
  virtual void setIsOff(KvRxObject*, bool /*off*/) const {}
  virtual void setIsFrozen(KvRxObject*, bool /*frozen*/) const {}
  // Returns false if the linetype of the layer cannot be opened; `linetype` is then continuous.
  virtual bool getLineType(const KvRxObject*, KvGiLinetype& /*linetype*/) const { return false; }
};
using KvBaseLayerPEImpl = KvDbBaseLayerPE; // the base for other kinds of databases
