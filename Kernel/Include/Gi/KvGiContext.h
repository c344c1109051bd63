// KvGiContext: information about the drawing and the application for drawables and vectorizers. The functions of this
// base class are for use without a drawing; a database has a context of its own.
#pragma once

#include "KvDbHandle.h"
#include "KvRxDefs.h"

class KvFont;
class KvDbStub;
class KvGeMatrix3d;
class KvGePoint3d;
class KvGeVector3d;
class KvGiContextualColorsImpl;
class KvGiDrawable;
class KvGiGeometrySink;
class KvGiPathNode;
class KvGiSectionGeometryManager;
class KvGiTextStyle;
class KvGsView;
class KvString;
struct KvGiSelectionStyle;
struct KvGsClientViewInfo;
struct KvPsPlotStyleData;

class KvGiContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiContext);

  // --- objects
  virtual KvRxObject* database() const { return nullptr; }
  virtual KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id); // for reading; null if it cannot be opened
  virtual KvDbStub* getStubByID(const KvDbHandle&) const { return nullptr; }
  virtual KvDbHandle getIDByStub(KvDbStub* id) const; // these three return null for a null stub
  virtual KvRxObject* getDatabaseByStub(KvDbStub* id) const;
  virtual KvDbStub* getOwnerIDByStub(KvDbStub* id) const;
  // Return the material with this name or handle, or null. If `database` is null, the drawing of the context is used.
  virtual KvDbStub* getStubByMatName(KvRxObject* /*database*/, const KvString& /*name*/) const { return nullptr; }
  virtual KvDbStub* getStubByMaterialId(KvRxObject* /*database*/, const KvDbHandle&) const { return nullptr; }
  // Returns null if the program has no module for sections.
  virtual KvSmartPtr<KvGiSectionGeometryManager> getSectionGeometryManager() const;

  // --- settings
  virtual int defaultLineWeight() const { return 25; } // 1/100 mm
  virtual double commonLinetypeScale() const { return 1; }
  virtual KvUInt32 numberOfIsolines() const { return 4; }
  virtual KvUInt32 circleZoomPercent(KvDbStub* /*viewport*/) const { return 100; }
  virtual KvUInt32 textQuality() const { return 50; }
  virtual bool fillMode() const { return true; } // false: only the outlines of filled areas are drawn
  virtual bool fillTtf() const { return true; }
  virtual bool ttfPolyDraw() const { return false; }
  virtual bool useTtfTriangleCache() const { return false; }
  virtual bool quickTextMode() const { return false; }
  virtual bool isZeroTextNormals() const { return false; }
  enum ImageQuality : int { kImageQualityDraft = 0, kImageQualityHigh = 1 };
  virtual ImageQuality imageQuality() const { return kImageQualityHigh; }
  virtual KvUInt32 imageSelectionBehavior() const { return 1; }
  enum FadingType : int { kLockedLayerFading = 0, kXrefFading = 1, kReferenceEditingFading = 2 };
  virtual KvUInt32 fadingIntensityPercentage(FadingType) const { return 0; }
  virtual KvUInt32 antiAliasingMode() const { return 0; }
  virtual bool xrefPropertiesOverride() const { return false; } // objects of xrefs look as if all was by layer
  virtual bool linetypeGapsSelection() const { return false; }  // a line can be selected in the gaps of its linetype
  // Returns 0 and changes nothing if there is no such style.
  virtual KvUInt32 selectionStyle(KvUInt32 /*index*/, KvGiSelectionStyle&) const { return 0; }
  enum CoordinatesSystem : int { kCompatibleCS = 0 }; // the others are passed through unchanged
  virtual CoordinatesSystem customViewportGeometryCS(CoordinatesSystem requested) const { return requested; }
  virtual bool isPlotGeneration() const { return false; }
  virtual bool forceSortents() const { return false; } // use the draw order even while exploding
  virtual KvUInt32 paletteBackground() const { return 0; }
  enum SilhouetteFlags : KvUInt32 { kModelerSilhouettes = 1, kSilhouettesWanted = 2 };
  virtual KvUInt32 displaySilhouettes() const { return 0; }
  virtual void getDefaultTextStyle(KvGiTextStyle&) {}

  // --- plot styles. They are used while isPlotGeneration(), unless the type is kNoPlotStyles.
  enum PStyleType : int { kNoPlotStyles = 0, kPlotStylesByColor = 1, kPlotStylesByName = 2 };
  virtual PStyleType plotStyleType() const { return kNoPlotStyles; }
  // Set `data` to the plot style of a colour index or of a plot style name, or to kDefault if there is none.
  virtual void plotStyle(int penNumber, KvPsPlotStyleData& data) const;
  virtual void plotStyle(KvDbStub* plotStyleName, KvPsPlotStyleData& data) const;

  // --- a line of text, in its own coordinates: it begins at the origin and runs along X. It is drawn in the loaded
  // font of the style. If there is none, it is drawn in the built-in font, or if the style asks for a TrueType font, in
  // the font that fontWithCharacter returns for "A". A negative length means that the text ends with a zero.
  enum TextFlags : KvUInt32 { kRawText = 1 }; // control sequences (KvTextIterator.h) are ordinary text
  virtual void drawText(KvGiGeometrySink& sink, const KvGeMatrix3d& transform, const KvGeVector3d& extrusion,
                        const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags) const;
  // Returns a font for a character that the font of a text lacks. Null stands for the built-in font, or for a question
  // mark if that lacks the character, too.
  virtual KvSmartPtr<KvFont> fontWithCharacter(KvChar ch, const KvFont& lacking) const;
  // Returns the extents of the text, which are the origin if there is nothing to draw, and in `end` where the next text
  // would begin.
  virtual void textExtentsBox(const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags,
                              KvGePoint3d& min, KvGePoint3d& max, KvGePoint3d* end = nullptr) const;

  // --- controlling the regeneration
  virtual bool regenAbort() const { return false; }
  // The first function may return the number of a filter, other than 0, for everything that is drawn inside a drawable.
  // The second is then called for each drawable inside it, with the flags that its setAttributes returned.
  enum FilterResult : KvUInt32 { kSkipDrawable = 1 };
  virtual KvUInt32 drawableFilterFunctionId(KvDbStub*) const { return 0; }
  virtual KvUInt32 drawableFilterFunction(KvUInt32 /*filter*/, const KvGiPathNode*, KvUInt32 /*flags*/) { return 0; }
};

// The base of contexts with settings that an application can change.
class KvGiDefaultContext : public KvGiContext {
public:
  KV_DECLARE_MEMBERS(KvGiDefaultContext);
  virtual void setPlotGeneration(bool) {}
  virtual void setPaletteBackground(KvUInt32) {}
  virtual bool useGsModel() const { return false; } // the graphics system keeps the graphics of drawables
  virtual void enableGsModel(bool) {}
  enum SolidHatchAsPolygonMode : int { kHatchPolygonOff = 0, kHatchPolygonOn = 1, kHatchPolygonDC = 2 };
  virtual SolidHatchAsPolygonMode hatchAsPolygon() const { return kHatchPolygonOff; }
  virtual void setHatchAsPolygon(SolidHatchAsPolygonMode) {}

  // --- for new views and views that have changed
  virtual void fillGsClientViewInfo(KvDbStub* /*viewport*/, KvGsClientViewInfo&) const {}
  virtual void updateContextualColors(KvGsView*) const {}
  virtual void fillContextualColors(KvGiContextualColorsImpl*) const {}
};
