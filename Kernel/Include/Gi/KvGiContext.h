// KvGiContext: what drawables and vectorizers may ask about the drawing and the program around it. The answers given
// here are those without a drawing; a database has a context of its own.
#pragma once

#include "KvDbHandle.h"
#include "KvRxDefs.h"

class KvDbStub;
class KvGeMatrix3d;
class KvGePoint3d;
class KvGeVector3d;
class KvGiDrawable;
class KvGiGeometrySink;
class KvGiPathNode;
class KvGiTextStyle;

class KvGiContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiContext);

  // --- objects
  virtual KvRxObject* database() const { return nullptr; }
  virtual KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id); // for reading; null when it does not open
  virtual KvDbStub* getStubByID(const KvDbHandle&) const { return nullptr; }
  virtual KvDbHandle getIDByStub(KvDbStub* id) const; // these three: null for a null stub
  virtual KvRxObject* getDatabaseByStub(KvDbStub* id) const;
  virtual KvDbStub* getOwnerIDByStub(KvDbStub* id) const;

  // --- settings
  virtual int defaultLineWeight() const { return 25; } // 1/100 mm
  virtual double commonLinetypeScale() const { return 1; }
  virtual KvUInt32 numberOfIsolines() const { return 4; }
  virtual KvUInt32 circleZoomPercent(KvDbStub* /*viewport*/) const { return 100; }
  virtual KvUInt32 textQuality() const { return 50; }
  virtual bool fillMode() const { return true; }
  virtual bool quickTextMode() const { return false; }
  virtual bool isPlotGeneration() const { return false; }
  virtual bool forceSortents() const { return false; } // keep to the draw order even while exploding
  virtual KvUInt32 paletteBackground() const { return 0; }
  enum SilhouetteFlags : KvUInt32 { kModelerSilhouettes = 1, kSilhouettesWanted = 2 };
  virtual KvUInt32 displaySilhouettes() const { return 0; }
  virtual void getDefaultTextStyle(KvGiTextStyle&) {}

  // --- a line of text, in its own coordinates: it begins at the origin and runs along X. It is set in the style's
  // loaded font, or else in the built-in one. With a negative length it ends at its zero.
  enum TextFlags : KvUInt32 { kRawText = 1 }; // without control sequences (KvTextIterator.h)
  virtual void drawText(KvGiGeometrySink& sink, const KvGeMatrix3d& transform, const KvGeVector3d& extrusion,
                        const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags) const;
  // The box of its strokes, which is the origin when it has none, and where more text would go on.
  virtual void textExtentsBox(const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags,
                              KvGePoint3d& min, KvGePoint3d& max, KvGePoint3d* end = nullptr) const;

  // --- steering a run
  virtual bool regenAbort() const { return false; }
  // A drawable may name a filter, other than 0, for all that is drawn inside it. The filter gets each of these with the
  // flags that its setAttributes answered.
  enum FilterResult : KvUInt32 { kSkipDrawable = 1 };
  virtual KvUInt32 drawableFilterFunctionId(KvDbStub*) const { return 0; }
  virtual KvUInt32 drawableFilterFunction(KvUInt32 /*filter*/, const KvGiPathNode*, KvUInt32 /*flags*/) { return 0; }
};

// The base of contexts that a host can set up.
class KvGiDefaultContext : public KvGiContext {
public:
  KV_DECLARE_MEMBERS(KvGiDefaultContext);
  virtual void setPlotGeneration(bool) {}
  virtual void setPaletteBackground(KvUInt32) {}
};
