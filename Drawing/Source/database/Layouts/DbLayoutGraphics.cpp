// A layout as a drawable: its paper, with the border and the margins.
#include "DbLayoutImpl.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiWorldDraw.h"
#include "GiContextForDbDatabase.h"

namespace {

// Draws the sheet of a layout as a filled rectangle with the outlines of its border and margins.
// subWorldDraw gets the corners from the layout's data and offers each rectangle to an application
// extension before drawing it itself. PaperTraits sets the traits they share and resets the draw
// and selection flags when it goes out of scope, so it must exist from before the first rectangle
// until after the last.
class PaperTraits { // for geometry that belongs to no layer and cannot be selected
public:
  explicit PaperTraits(KvGiSubEntityTraits& traits) : m_traits(traits), m_outerFlags(traits.drawFlags()) {
    constexpr KvUInt32 kPaperDrawFlags = 0x2000080;
    m_traits.setDrawFlags(m_outerFlags | kPaperDrawFlags);
    m_traits.setSelectionFlags(1);
    m_traits.setLineWeight(KvDb::LineWeight(0));
    m_traits.setLineType(nullptr);
  }
  ~PaperTraits() {
    m_traits.setSelectionFlags(0);
    m_traits.setDrawFlags(m_outerFlags);
  }

private:
  KvGiSubEntityTraits& m_traits;
  const KvUInt32 m_outerFlags;
};

// Red is in the lowest byte: 0x336699 gives red 0x99, green 0x66 and blue 0x33.
KvCmEntityColor colorOfPalette(KvUInt32 blueGreenRed) {
  return {static_cast<KvUInt8>(blueGreenRed), static_cast<KvUInt8>(blueGreenRed >> 8),
          static_cast<KvUInt8>(blueGreenRed >> 16)};
}

} // namespace

KvUInt32 KvDbLayout::subSetAttributes(KvGiDrawableTraits* traits) const {
  return KvDbPlotSettings::subSetAttributes(traits) | kDrawableIsAnEntity;
}

bool KvDbLayout::subWorldDraw(KvGiWorldDraw* draw) const {
  const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::cast(draw->context());
  // Leaves before anything is drawn, so the paper neither adds to the extents nor appears in a
  // plot.
  if (draw->regenType() == kRegenForExtents || context.isNull() || context->isPlotGeneration()) return true;
  const Impl* impl = reading<Impl>(this);
  if (impl->m_plotType < kDisplay || impl->m_plotType > kLayout) return true;

  KvGePoint3d border[4], margins[4];
  impl->getBorderMarginRotatedRects(border, margins);
  const KvSmartPtr<KvDbLayoutPaperPE> application = KvDbLayoutPaperPE::cast(this);
  using DrawRectangle = bool (KvDbLayoutPaperPE::*)(const KvDbLayout*, KvGiWorldDraw*, const KvGePoint3d*);
  const auto drawRectangle = [&](DrawRectangle own, const KvGePoint3d* corners) {
    // The polygon is the fallback, for when there is no extension or its function returns false.
    if (application.isNull() || !(application.get()->*own)(this, draw, corners)) draw->geometry().polygon(4, corners);
  };

  KvGiSubEntityTraits& traits = draw->subEntityTraits();
  const PaperTraits ofPaper(traits);
  traits.setFillType(kFillAlways);
  traits.setTrueColor(colorOfPalette(context->paletteBackground()));
  // The filled paper comes first, as it would otherwise cover the outlines.
  drawRectangle(&KvDbLayoutPaperPE::drawPaper, border);
  traits.setFillType(kFillNever);
  traits.setColor(7);
  drawRectangle(&KvDbLayoutPaperPE::drawBorder, border);
  drawRectangle(&KvDbLayoutPaperPE::drawMargins, margins);
  return true;
}
