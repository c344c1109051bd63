// KvGiDrawable: the base of everything that can be drawn, and so of all database objects. The graphics system can
// attach one node (KvGsCache) to it.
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

  // The properties of a drawable, returned by setAttributes.
  enum SetAttributesFlags : KvUInt32 {
    kDrawableIsAnEntity = 0x1,
    kDrawableIsCompoundObject = 0x2,
    kDrawableUsesNesting = 0x4,
    kDrawableIsInvisible = 0x10,
    kDrawableHasAttributes = 0x20,
    kDrawableIsExternal = 0x2000 // displays another drawing
  };

  virtual KvUInt32 setAttributes(KvGiDrawableTraits* traits) const { return subSetAttributes(traits); }
  virtual bool worldDraw(KvGiWorldDraw* draw) const { return subWorldDraw(draw); } // false: call viewportDraw, too
  virtual void viewportDraw(KvGiViewportDraw* draw) const { subViewportDraw(draw); }
  virtual KvUInt32 viewportDrawLogicalFlags(KvGiViewportDraw* draw) const { return subViewportDrawLogicalFlags(draw); }
  virtual KvUInt32 regenSupportFlags() const { return subRegenSupportFlags(); }
  virtual bool isPersistent() const = 0;
  virtual KvDbStub* id() const = 0; // null for a transient drawable
  // The drawable does not count references to its node. If the node is counted, add a reference before attaching it,
  // and release it after detaching the node with null.
  virtual void setGsNode(KvGsCache* node) = 0;
  virtual KvGsCache* gsNode() const = 0;
  virtual KvResult getGeomExtents(KvGeExtents3d& extents) const; // eNotImplemented unless overridden

protected:
  virtual KvUInt32 subSetAttributes(KvGiDrawableTraits*) const { return 0; }
  virtual bool subWorldDraw(KvGiWorldDraw*) const { return true; }
  virtual void subViewportDraw(KvGiViewportDraw*) const {}
  virtual KvUInt32 subViewportDrawLogicalFlags(KvGiViewportDraw*) const { return 0; }
  virtual KvUInt32 subRegenSupportFlags() const { return 0; }
};
