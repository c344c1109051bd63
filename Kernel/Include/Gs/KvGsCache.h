// The data that the graphics system attaches to drawables, and the notifications that it receives when they change.
#pragma once

#include "KvRxDefs.h"
#include <functional>

class KvDbStub;
class KvGeExtents3d;
class KvGiDrawable;
class KvGiPathNode;
class KvGsModel;

// The node that the graphics system attaches to a drawable.
class KvGsCache : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsCache);
  virtual KvGsModel* model() const = 0;                   // may be null
  virtual void drawableGone() = 0;                        // the drawable is being destroyed and must not be used again
  virtual bool extents(KvGeExtents3d& extents) const = 0; // false and no change if they are unknown
};

using KvGiOpenDrawableFn = std::function<KvSmartPtr<KvGiDrawable>(KvDbStub*)>; // null if it cannot be opened

// The cached graphics of a set of drawables. `parent` is the owner of the drawable, as a stub or as a drawable, and may
// be null.
class KvGsModel : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsModel);
  virtual void setOpenDrawableFn(KvGiOpenDrawableFn open) = 0;
  virtual void onAdded(const KvGiDrawable* drawable, KvDbStub* parent) = 0;
  virtual void onAdded(const KvGiDrawable* drawable, const KvGiDrawable* parent) = 0;
  virtual void onModified(const KvGiDrawable* drawable, KvDbStub* parent) = 0;
  virtual void onModified(const KvGiDrawable* drawable, const KvGiDrawable* parent) = 0;
  virtual void onErased(const KvGiDrawable* drawable, KvDbStub* parent) = 0;
  virtual void onErased(const KvGiDrawable* drawable, const KvGiDrawable* parent) = 0;
  virtual void onUnerased(const KvGiDrawable* drawable, KvDbStub* parent) = 0;
  virtual void onUnerased(const KvGiDrawable* drawable, const KvGiDrawable* parent) = 0;
  virtual void onModifiedGraphics(const KvGiDrawable* drawable, KvDbStub* parent) = 0; // only the geometry changed
  virtual void invalidate(KvUInt32 hint) = 0;                                          // 2: drop all cached graphics
  virtual void highlight(const KvGiPathNode& leaf, bool on) = 0;
  virtual void setRenderType(KvInt32 type) = 0;
  virtual void enableLightsInBlocks(bool enable) = 0;
};
