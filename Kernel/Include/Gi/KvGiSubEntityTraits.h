// KvGiSubEntityTraits: the properties of the geometry that is drawn next. They are stored as the drawable sets them:
// "by layer" stays "by layer".
#pragma once

#include "KvGiDrawableTraits.h"
#include "KvCmEntityColor.h"
#include "KvCmTransparency.h"

class KvGiMapper;

enum KvGiFillType : int { kFillAlways = 1, kFillNever = 2 };

class KvGiSubEntityTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiSubEntityTraits);
  KvGiSubEntityTraits* entityTraits() final { return this; }
  enum ShadowFlags : int { kCastsAndReceives = 0, kDoesNotCast = 1, kDoesNotReceive = 2, kNeither = 3 };

  // Which traits an entity should set, of those that need a look-up in the drawing.
  enum SetupFlags : KvUInt32 { kWantsPlotStyle = 1, kWantsMaterialAndShadows = 2 };
  virtual KvUInt32 setupForEntity() { return 0; }

#define KV_TRAIT(T, name, setter)                                                                                      \
  T name() const { return m_values.name; }                                                                             \
  virtual void setter(T value) {                                                                                       \
    m_values.name = value;                                                                                             \
    onTraitsModified();                                                                                                \
  }
  KV_TRAIT(KvDbStub*, layer, setLayer)
  KV_TRAIT(const KvCmEntityColor&, trueColor, setTrueColor)
  KV_TRAIT(KvDbStub*, lineType, setLineType)
  KV_TRAIT(double, lineTypeScale, setLineTypeScale)
  KV_TRAIT(KvDb::LineWeight, lineWeight, setLineWeight)
  KV_TRAIT(double, thickness, setThickness) // along the normal, for all shapes that have one
  KV_TRAIT(const KvCmTransparency&, transparency, setTransparency)
  KV_TRAIT(KvDbStub*, material, setMaterial)
  KV_TRAIT(const KvGiMapper*, mapper, setMapper) // owned by the drawable, valid while it is drawn; may be null
  KV_TRAIT(ShadowFlags, shadowFlags, setShadowFlags)
  KV_TRAIT(KvDbStub*, visualStyle, setVisualStyle)
  KV_TRAIT(KvGiFillType, fillType, setFillType)
  KV_TRAIT(KvUInt32, drawFlags, setDrawFlags)
  KV_TRAIT(KvUInt32, selectionFlags, setSelectionFlags)
  KV_TRAIT(KvInt32, selectionMarker, setSelectionMarker) // identifies a part of the drawable; 0: all of it
  KV_TRAIT(bool, selectionGeom, setSelectionGeom)        // for selection only, never displayed or measured
#undef KV_TRAIT

  void setColor(KvUInt16 index); // sets the true colour to a colour index
  KvDb::PlotStyleNameType plotStyleNameType() const { return m_values.plotStyleNameType; }
  KvDbStub* plotStyleNameId() const { return m_values.plotStyleNameId; }
  virtual void setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id);
  virtual void addLight(KvDbStub*) {} // for renderers

  // --- all traits at once, so that they can be restored later
  struct Values {
    KvDbStub* layer = nullptr;
    KvDbStub* lineType = nullptr;
    KvDbStub* plotStyleNameId = nullptr;
    KvDbStub* material = nullptr;
    KvDbStub* visualStyle = nullptr;
    const KvGiMapper* mapper = nullptr;
    double lineTypeScale = 1;
    double thickness = 0;
    KvCmEntityColor trueColor{KvCmEntityColor::kByLayer};
    KvCmTransparency transparency;
    KvDb::LineWeight lineWeight{-1};             // by layer
    KvDb::PlotStyleNameType plotStyleNameType{}; // by layer
    ShadowFlags shadowFlags = kCastsAndReceives;
    KvGiFillType fillType = kFillNever;
    KvUInt32 drawFlags = 0;
    KvUInt32 selectionFlags = 0;
    KvInt32 selectionMarker = 0;
    bool selectionGeom = false;
  };
  const Values& values() const { return m_values; }
  void setValues(const Values& values);

protected:
  virtual void onTraitsModified() {}

private:
  Values m_values;
};
