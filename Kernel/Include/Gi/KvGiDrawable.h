// KvGiDrawable: whatever can be drawn. Base of every database object; the graphics system keeps one node (KvGsCache) on
// it.
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvGeExtents3d;
class KvGiDrawableTraits;
class KvGiViewportDraw;
class KvGiWorldDraw;
class KvGsCache;

class KvGiDrawable : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiDrawable);

  // What a drawable is, as setAttributes answers it.
  enum SetAttributesFlags : KvUInt32 {
    kDrawableIsAnEntity = 0x1,
    kDrawableIsCompoundObject = 0x2,
    kDrawableUsesNesting = 0x4,
    kDrawableIsInvisible = 0x10,
    kDrawableHasAttributes = 0x20,
    kDrawableIsExternal = 0x2000 // shows another drawing
  };

  virtual KvUInt32 setAttributes(KvGiDrawableTraits* traits) const { return subSetAttributes(traits); }
  virtual bool worldDraw(KvGiWorldDraw* draw) const { return subWorldDraw(draw); } // false: draw per view as well
  virtual void viewportDraw(KvGiViewportDraw* draw) const { subViewportDraw(draw); }
  virtual KvUInt32 viewportDrawLogicalFlags(KvGiViewportDraw* draw) const { return subViewportDrawLogicalFlags(draw); }
  virtual KvUInt32 regenSupportFlags() const { return subRegenSupportFlags(); }
  virtual bool isPersistent() const = 0;
  virtual KvDbStub* id() const = 0; // null for a transient drawable
  // A counted node hands one reference over; whoever takes it off with null releases it.
  virtual void setGsNode(KvGsCache* node) = 0;
  virtual KvGsCache* gsNode() const = 0;
  virtual KvResult getGeomExtents(KvGeExtents3d& extents) const; // eNotImplemented here, the argument untouched

protected:
  virtual KvUInt32 subSetAttributes(KvGiDrawableTraits*) const { return 0; }
  virtual bool subWorldDraw(KvGiWorldDraw*) const { return true; }
  virtual void subViewportDraw(KvGiViewportDraw*) const {}
  virtual KvUInt32 subViewportDrawLogicalFlags(KvGiViewportDraw*) const { return 0; }
  virtual KvUInt32 subRegenSupportFlags() const { return 0; }
};
