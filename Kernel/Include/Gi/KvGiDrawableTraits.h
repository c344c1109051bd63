// KvGiDrawableTraits: receives the properties of a drawable for the graphics system. It is passed to setAttributes,
// which uses cast() to find out which kind of traits it got. Each kind is an interface of its own:
//
//   if (const KvSmartPtr<KvGiLayerTraits> layer = KvGiLayerTraits::cast(traits); !layer.isNull())
//     layer->setLinetype(id);
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvCmEntityColor;
class KvCmTransparency;
class KvGiSubEntityTraits;
namespace KvDb {
enum LineWeight : int;
enum PlotStyleNameType : int;
} // namespace KvDb

class KvGiDrawableTraits : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiDrawableTraits);
  // Those of an entity, or null. Faster than cast(), because it is called for every entity that is drawn.
  virtual KvGiSubEntityTraits* entityTraits() { return nullptr; }
};
