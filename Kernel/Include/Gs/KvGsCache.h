// What the graphics system keeps of the drawing, and the notices by which the database tells it of changes.
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvGeExtents3d;
class KvGiDrawable;
class KvGiPathNode;
class KvGsModel;

// The node on a drawable.
class KvGsCache : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsCache);
  virtual KvGsModel* model() const = 0;                   // may be null
  virtual void drawableGone() = 0;                        // the object is being destroyed; the node must forget it now
  virtual bool extents(KvGeExtents3d& extents) const = 0; // false: unknown, the argument untouched
};

using KvGiOpenDrawableFn = KvSmartPtr<KvGiDrawable> (*)(KvDbStub*);

// One family of graphics. `parent` is the stub of the owner, or the owning drawable; either may be null.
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
