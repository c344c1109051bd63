// What "by layer", "by block" and default traits come to.
#include "Gi/KvGiLinetypeTraits.h"
#include "Gi/KvGiTextStyle.h"
#include "Gi/KvPsPlotStyleData.h"
#include "KvDbStub.h"
#include "KvGiBaseVectorizerImpl.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// The special values of KvDb::LineWeight and KvDb::PlotStyleNameType, which the database module defines.
constexpr int kWeightByLayer = -1, kWeightByBlock = -2;
constexpr int kPlotStyleByLayer = 0, kPlotStyleByBlock = 1;

// Passed to setAttributes of a layer, it writes the properties straight into the caller's Values,
// which must outlive it. Any setter marks the drawable as a layer, and readLayer relies on that to
// reject other objects.
template<class Values> class LayerReader : public KvStaticRxObject<KvGiLayerTraits> {
public:
  explicit LayerReader(Values& values) : m_values(values) {}
  bool isOfLayer() const { return m_isOfLayer; } // only layers set any of these properties
  void setColor(const KvCmEntityColor& color) override { set().trueColor = color; }
  void setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id) override {
    set().plotStyleNameType = type;
    // Can bypass set() because the line above has already marked the layer.
    m_values.plotStyleNameId = id;
  }
  void setLinetype(KvDbStub* id) override { set().lineType = id; }
  void setLineWeight(KvDb::LineWeight weight) override { set().lineWeight = weight; }
  void setMaterial(KvDbStub* id) override { set().material = id; }
  void setTransparency(const KvCmTransparency& transparency) override { set().transparency = transparency; }

private:
  Values& set() {
    m_isOfLayer = true;
    return m_values;
  }
  Values& m_values;
  bool m_isOfLayer = false;
};

class LinetypeReader : public KvStaticRxObject<KvGiLinetypeTraits> {
public:
  void setDashes(const KvGiLinetype::Dashes& dashes) override { m_dashes = dashes; }
  double scale() const override { return m_scale; }
  void setScale(double scale) override { m_scale = scale; }
  // Ignored, since the function setDashes below adds up the length itself.
  void setPatternLength(double) override {}
  // The scale is applied here and not in the setters, so dashes and scale may arrive in either
  // order.
  std::vector<double> scaledDashes() const {
    std::vector<double> dashes;
    for (KvUInt32 i = 0; i < m_dashes.size(); ++i) dashes.push_back(m_dashes[i].length * m_scale);
    return dashes;
  }

private:
  KvGiLinetype::Dashes m_dashes;
  double m_scale = 1;
};

// A true colour gives its low 24 bits, and an index below 256 other than the foreground is looked
// up. All else, including a colour still "by block" outside every block, becomes the foreground
// that suits the background.
KvUInt32 rgbOf(const KvCmEntityColor& color, const KvGiContext& context) {
  if (color.isByColor()) return color.color() & 0xFFFFFF;
  const KvUInt16 index = color.colorIndex();
  if (color.isByACI() && index != KvCmEntityColor::kACIforeground && index < 256)
    return color.lookUpRGB(KvUInt8(index));
  return kvcmAcadPalette(context.paletteBackground())[KvCmEntityColor::kACIforeground]; // black or white
}

// A pattern without any length would never end.
void setDashes(KvGiStroke& stroke, const std::vector<double>& dashes, double scale) {
  // Cleared first, so a pattern that is rejected below leaves a continuous line.
  stroke.dashes.clear();
  // Absolute values are added, because gaps are negative: {0.5, -0.25} has length 0.75 and not
  // 0.25. With scale 2 it is stored as {1, -0.5}.
  const double length =
      std::accumulate(dashes.begin(), dashes.end(), 0.0, [](double sum, double dash) { return sum + std::abs(dash); });
  // Written as a negated comparison so that NaN is rejected as well.
  if (!(length * std::abs(scale) > 1e-10) || !std::isfinite(length * scale)) return;
  for (const double dash : dashes) stroke.dashes.push_back(dash * std::abs(scale));
}

} // namespace

// --- layers and linetypes

KvGiBaseVectorizer::Styles::Layer KvGiBaseVectorizer::Styles::readLayer(KvDbStub* id) const {
  // A layer is read in two passes: setAttributes gives its general properties, then drawing it
  // into a second vectorizer gives those of this viewport. Flags for freezing and plotting are
  // added last, as they depend on the view and the context.
  Layer layer;
  layer.id = id;
  KvGiContext& context = *m_vectorizer.m_pContext;
  // Colour that remains if no layer can be opened or the layer sets none.
  layer.traits.trueColor.setColorMethod(KvCmEntityColor::kForeground);
  const KvSmartPtr<KvGiDrawable> drawable = id ? context.openDrawable(id) : KvSmartPtr<KvGiDrawable>();
  LayerReader reader(layer.traits);
  const KvUInt32 flags = drawable.isNull() ? 0 : drawable->setAttributes(&reader);
  // In a damaged file, the id may lead to anything, even to the block that is being drawn. Then all is as on layer "0".
  if (id) layer.flags = reader.isOfLayer() ? flags : KvUInt32{KvGiLayerTraits::kLayerPlottable};
  if (reader.isOfLayer()) {
    KvStaticRxObject<KvGiBaseVectorizer> overrides; // receives the properties that the layer has only in this viewport
    overrides.setContext(&context);
    overrides.setView(m_vectorizer.viewport(), m_vectorizer.viewportObjectId());
    // The helper starts from the general properties, so whatever the viewport does not override
    // comes back unchanged from values().
    overrides.setValues(layer.traits);
    if (!drawable->worldDraw(&overrides)) drawable->viewportDraw(&overrides);
    layer.traits = overrides.values();
  }
  const View* view = m_vectorizer.m_pView.get();
  // the layers of an xref are redirected to those of the host drawing, which the view contains
  KvDbStub* own = id && id->flags(kRedirected) ? static_cast<KvDbStub*>(id->getData(kRedirectionData)) : id;
  // Both ids are tested, so the layer is found whether the view lists the redirected id or its
  // target.
  if (view && (view->frozenLayers.contains(id) || view->frozenLayers.contains(own)))
    layer.flags |= KvGiLayerTraits::kLayerFrozen;
  // While plotting, a layer that is not plottable counts as off and not as frozen, so block
  // references on it can still show entities on other layers.
  if (!(layer.flags & KvGiLayerTraits::kLayerPlottable) && context.isPlotGeneration())
    layer.flags |= KvGiLayerTraits::kLayerOff;
  return layer;
}

KvGiBaseVectorizer::Styles::Linetype KvGiBaseVectorizer::Styles::readLinetype(KvDbStub* id) const {
  Linetype linetype;
  // Null counts as "by layer", which makes ownerOf continue with the linetype of the layer. An id
  // that cannot be opened gives no flags and no dashes, hence a continuous line.
  if (!id) {
    linetype.flags = KvGiLinetypeTraits::kByLayer;
  } else if (const KvSmartPtr<KvGiDrawable> drawable = m_vectorizer.m_pContext->openDrawable(id); !drawable.isNull()) {
    LinetypeReader reader;
    linetype.flags = drawable->setAttributes(&reader);
    linetype.dashes = reader.scaledDashes();
  }
  return linetype;
}

// --- strokes

// Returns the traits from which a property is taken: for "by block" those of the block reference, or of the next one
// outside that has a value of its own, and for "by layer" those of the layer.
template<class IsByBlock, class IsByLayer>
const KvGiSubEntityTraits::Values& KvGiBaseVectorizer::ownerOf(IsByBlock isByBlock, IsByLayer isByLayer) const {
  // The traits and the node advance together, so node is the drawable in which these traits were
  // set. That matters for layer "0", whose replacement depends on the node.
  const Values* traits = &values();
  Node* node = m_pNode;
  // If everything is "by block" up to the outermost drawable, the loop ends with a null node and
  // traits that are still "by block". The callers turn these into defaults.
  for (; node && isByBlock(*traits); node = node->outer) traits = &node->outerTraits;
  // An entity "by block" in a reference "by layer" thus gets the property of the reference's
  // layer, not of its own.
  return isByLayer(*traits) ? styles().layer(traits->layer, node).traits : *traits;
}

// The reference is to one member that the next resolved stroke overwrites, so a caller that needs
// the old values later must copy them.
const KvGiStroke& KvGiBaseVectorizer::stroke() const {
  if (!m_isStrokeKnown) resolveStroke();
  m_isStrokeKnown = true;
  return m_stroke;
}

void KvGiBaseVectorizer::resolveStroke() const {
  // Each property looks for its owner separately, since colour may be "by block" where line weight
  // has a value of its own. The references stay valid while further layers are read, because an
  // unordered_map does not move its elements.
  const KvCmEntityColor& color = ownerOf([](const Values& v) { return v.trueColor.isByBlock(); },
                                         [](const Values& v) { return v.trueColor.isByLayer(); })
                                     .trueColor;
  const KvCmTransparency& transparency = ownerOf([](const Values& v) { return v.transparency.isByBlock(); },
                                                 [](const Values& v) { return v.transparency.isByLayer(); })
                                             .transparency;
  const int weight = ownerOf([](const Values& v) { return v.lineWeight == kWeightByBlock; },
                             [](const Values& v) { return v.lineWeight == kWeightByLayer; })
                         .lineWeight;
  // Whether a linetype is "by block" or "by layer" is told by the flags of the opened linetype,
  // not by a special id.
  const auto linetypeIs = [this](KvUInt32 flag) {
    return [this, flag](const Values& v) { return (styles().linetype(v.lineType).flags & flag) != 0; };
  };
  m_stroke.linetype =
      ownerOf(linetypeIs(KvGiLinetypeTraits::kByBlock), linetypeIs(KvGiLinetypeTraits::kByLayer)).lineType;
  // Leaves out the common scale of the context, which goes into the dashes alone.
  m_stroke.linetypeScale = lineTypeScale() * viewport().linetypeScaleMultiplier();

  m_stroke.layer = effectiveLayer(layer(), m_pNode);
  m_stroke.color = rgbOf(color, *m_pContext);
  m_stroke.alpha = transparency.alpha();
  // Negative weights are special values, including "by block" without a block to take it from.
  m_stroke.lineWeight = weight < 0 ? m_pContext->defaultLineWeight() : weight;
  m_stroke.isFilled = isFilling();
  setDashes(m_stroke, styles().linetype(m_stroke.linetype).dashes,
            m_stroke.linetypeScale * m_pContext->commonLinetypeScale());
  // The order matters: a plot style replaces the values resolved above, and text then removes even
  // the dashes that the plot style has set.
  if (m_pContext->isPlotGeneration()) applyPlotStyle(color);
  if (m_pTextStyle) applyTextStyle();
}

void KvGiBaseVectorizer::applyTextStyle() const {
  m_stroke.linetype = nullptr;
  m_stroke.dashes.clear();
  if (m_pTextStyle->isTrueType()) m_stroke.lineWeight = 0; // wide outlines would run together
}

void KvGiBaseVectorizer::applyPlotStyle(const KvCmEntityColor& color) const {
  KvPsPlotStyleData style;
  switch (m_pContext->plotStyleType()) {
  case KvGiContext::kPlotStylesByColor: {
    const int pen = color.isByColor() ? 0 : color.colorIndex(); // there is none for a true colour
    // Pens run from 1 to 255. For others, style keeps its initial values.
    if (pen > 0 && pen < 256) m_pContext->plotStyle(pen, style);
    break;
  }
  case KvGiContext::kPlotStylesByName: {
    // The plot style name has an owner of its own, which may differ from that of the colour.
    const Values& owner = ownerOf([](const Values& v) { return v.plotStyleNameType == kPlotStyleByBlock; },
                                  [](const Values& v) { return v.plotStyleNameType == kPlotStyleByLayer; });
    m_pContext->plotStyle(owner.plotStyleNameId, style);
    break;
  }
  default: return;
  }
  if (style.color) m_stroke.color = rgbOf(*style.color, *m_pContext);
  // The factor turns 0.35 into a weight of 35, and a negative value keeps the weight of the
  // entity. The limit keeps the product at 1e8 or less, which fits in an int.
  if (style.lineWeight >= 0) m_stroke.lineWeight = static_cast<int>(std::lround(std::min(style.lineWeight, 1e6) * 100));
  // These dashes replace those of the linetype and are scaled by the size of a millimeter in the
  // viewport, not by the linetype scale.
  if (style.dashes) setDashes(m_stroke, *style.dashes, viewport().millimeter());
}

bool KvGiBaseVectorizer::isFilling() const { return fillType() == kFillAlways && m_pContext->fillMode(); }

KvUInt32 KvGiBaseVectorizer::setupForEntity() {
  // The same condition under which applyPlotStyle reads plotStyleNameId; otherwise drawables need
  // not supply it.
  const bool isByName = m_pContext->isPlotGeneration() && m_pContext->plotStyleType() == KvGiContext::kPlotStylesByName;
  return isByName ? KvUInt32{kWantsPlotStyle} : 0;
}
