// KvGiDrawableTraits: what a drawable tells the graphics system about itself. It is handed one kind of traits in
// setAttributes and asks which one it got; each kind is an interface of its own:
//
//   if (const KvSmartPtr<KvGiLayerTraits> layer = KvGiLayerTraits::cast(traits); !layer.isNull())
//   layer->setLinetype(id);
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvCmEntityColor;
class KvCmTransparency;
namespace KvDb {
enum LineWeight : int;
enum PlotStyleNameType : int;
} // namespace KvDb

class KvGiDrawableTraits : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiDrawableTraits);
};
