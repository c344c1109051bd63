// KvGiSubEntityTraits: the properties with which the geometry that follows is drawn. They are kept as the drawable
// gives them: "by layer" stays "by layer".
#pragma once

#include "KvGiDrawableTraits.h"
#include "KvCmEntityColor.h"
#include "KvCmTransparency.h"

class KvGiMapper;

enum KvGiFillType : int { kFillAlways = 1, kFillNever = 2 };

class KvGiSubEntityTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiSubEntityTraits);
  enum ShadowFlags : int { kCastsAndReceives = 0, kDoesNotCast = 1, kDoesNotReceive = 2, kNeither = 3 };

  // Which of the traits that cost a look into the drawing an entity shall give.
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
  KV_TRAIT(double, thickness, setThickness) // along the normal, of all geometry that has one
  KV_TRAIT(const KvCmTransparency&, transparency, setTransparency)
  KV_TRAIT(KvDbStub*, material, setMaterial)
  KV_TRAIT(const KvGiMapper*, mapper, setMapper) // the drawable's own, while it is drawn; may be null
  KV_TRAIT(ShadowFlags, shadowFlags, setShadowFlags)
  KV_TRAIT(KvDbStub*, visualStyle, setVisualStyle)
  KV_TRAIT(KvGiFillType, fillType, setFillType)
  KV_TRAIT(KvUInt32, drawFlags, setDrawFlags)
  KV_TRAIT(KvUInt32, selectionFlags, setSelectionFlags)
  KV_TRAIT(KvInt32, selectionMarker, setSelectionMarker) // names a part of the drawable; 0: all of it
  KV_TRAIT(bool, selectionGeom, setSelectionGeom)        // only picked, never shown or measured
#undef KV_TRAIT

  void setColor(KvUInt16 index); // the true colour, as a colour index
  KvDb::PlotStyleNameType plotStyleNameType() const { return m_values.plotStyleNameType; }
  KvDbStub* plotStyleNameId() const { return m_values.plotStyleNameId; }
  virtual void setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id);
  virtual void addLight(KvDbStub*) {} // for those who render

  // --- all of them at once, to put them back later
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
