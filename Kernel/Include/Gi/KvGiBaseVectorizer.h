// KvGiBaseVectorizer: implements all the interfaces that a drawable draws into. It draws nested drawables, manages
// traits, transforms and the path, leaves out what is hidden, and passes the rest to a sink.
//
//   KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
//   vectorizer.setContext(&context);
//   vectorizer.setDestGeometry(sink);
//   vectorizer.draw(entity);
//
// Only one thread may use a vectorizer, but several vectorizers may draw the same drawing at once.
#pragma once

#include "KvGiGeometrySink.h"
#include "KvGiStroke.h"
#include "KvGiViewportDraw.h"
#include "KvGiWorldDraw.h"
#include <memory>
#include <vector>

class KvGiBaseVectorizer : public KvGiWorldDraw,
                           public KvGiWorldGeometry,
                           public KvGiSubEntityTraits,
                           public KvGiViewportDraw,
                           public KvGiViewportGeometry {
public:
  KvGiBaseVectorizer();
  ~KvGiBaseVectorizer() override;
  KvRxObject* queryX(const KvRxClass* cls) const override; // finds any of the five base classes

  // --- settings, to be made before drawing. Objects passed here must exist as long as the vectorizer draws.
  void setContext(KvGiContext* context); // null: a context without a drawing
  void setDestGeometry(KvGiGeometrySink& sink) { m_pSink = &sink; }
  void setOutputTransform(const KvGeMatrix3d& fromWorld); // affine; the default is world coordinates
  void setRegenType(KvGiRegenType type) { m_regenType = type; }
  // With a view, objects on hidden layers are left out: layers that are frozen, frozen in this view, off, or not
  // plottable in a plot.
  void setView(const KvGiViewport& viewport, KvDbStub* viewportId, std::span<KvDbStub* const> frozenLayers = {});
  void setAlwaysVisible(bool always) { m_isAlwaysVisible = always; } // also draws hidden objects
  // Layers and linetypes are read again for each call of draw(), because they may have changed in between. With `keep`,
  // they are read once.
  void setKeepStyles(bool keep) { m_keepsStyles = keep; }

  // Traits, transforms and clips are restored at the end, even after an exception. Without a view, the outermost
  // drawable is drawn even if it is invisible. Drawables nested deeper than kMaxDepth are left out.
  void draw(const KvGiDrawable* drawable) override;
  static constexpr int kMaxDepth = 200; // 100 nested block references, which fit on a stack of 256 KB

  // What the traits of the geometry that is being drawn come to. It is determined when it is asked for, and valid until
  // the traits change, or a text begins or ends.
  const KvGiStroke& stroke() const;
  bool isFilling() const; // stroke().isFilled, without determining the rest

  // True if the geometry serves to find out what a user has picked. It then includes what can only be picked, and a
  // text is a filled box.
  virtual bool isSelecting() const { return false; }

  // --- information for drawables
  KvGiContext* context() const override { return m_pContext; }
  KvGiRegenType regenType() const override { return m_regenType; }
  bool regenAbort() const override;
  KvGiSubEntityTraits& subEntityTraits() const override { return geometry(); }
  KvGiBaseVectorizer& geometry() const override { return *const_cast<KvGiBaseVectorizer*>(this); }
  KvGiGeometry& rawGeometry() const override { return static_cast<KvGiWorldGeometry&>(geometry()); }
  const KvGiPathNode* currentGiPath() const override;
  bool isDragging() const override { return false; }
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return 0; }
  KvUInt32 numberOfIsolines() const override;
  bool displayModelerSilhouettes() const override;
  const KvGiViewport& viewport() const override; // a plan view if none is set
  KvDbStub* viewportObjectId() const override;

  KvUInt32 setupForEntity() override; // plot styles are wanted while plotting with plot style names

  // --- geometry from drawables
  KvGeMatrix3d getModelToWorldTransform() const override;
  void pushModelTransform(const KvGeMatrix3d& matrix) override;
  void popModelTransform() override;
  void pushClipBoundary(const KvGiClipBoundary* boundary, const KvGiAbstractClipBoundary* other = nullptr) override;
  void popClipBoundary() override;
  void polyline(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr,
                KvInt32 marker = -1) override;
  void polygon(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr) override;
  void worldLine(const KvGePoint3d ends[2]) override;
  void xline(const KvGePoint3d& first, const KvGePoint3d& second) override;
  void ray(const KvGePoint3d& start, const KvGePoint3d& through) override;
  void ellipArc(const KvGeEllipArc3d& arc, KvGiArcType type = kArcOpen) override;
  void circle(const KvGePoint3d& center, double radius, const KvGeVector3d& normal) override;
  void circle(const KvGePoint3d& first, const KvGePoint3d& second, const KvGePoint3d& third) override;
  void circularArc(const KvGePoint3d& center, double radius, const KvGeVector3d& normal,
                   const KvGeVector3d& startVector, double sweep, KvGiArcType type = kArcOpen) override;
  void circularArc(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end,
                   KvGiArcType type = kArcOpen) override;
  void pline(const KvGiPolyline& polyline, KvUInt32 first = 0, KvUInt32 end = 0) override;
  void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction, const KvChar* text,
            int length, bool raw, const KvGiTextStyle* style) override;
  void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction, double height,
            double widthFactor, double oblique, const KvString& text) override;
  void mesh(KvInt32 rows, KvInt32 columns, const KvGePoint3d* vertices) override;
  void shell(KvInt32 count, const KvGePoint3d* vertices, KvInt32 listSize, const KvInt32* faceList) override;
  void setExtents(const KvGePoint3d[2]) override {}
  void startAttributesSegment() override {}

protected:
  const KvGeMatrix3d& modelToOutput() const;
  bool isGeometryWanted(); // with the current traits
  virtual void drawClipOutline(const KvGiClipBoundary& boundary, const KvGeMatrix3d& clipToModel);
  // To be called by overrides. It is also called before and after each text, whose stroke differs from that of lines.
  void onTraitsModified() override { m_isStrokeKnown = m_areLayerFlagsKnown = false; }

private:
  class Node;
  class Styles;
  struct View;
  struct Transform {
    KvGeMatrix3d toWorld, toOutput;
  };

  bool isSkipped(KvUInt32 flags);
  KvUInt32 layerFlags(); // of the layer of the current traits
  Styles& styles() const;
  void startStyles() const;
  void forgetStyles();
  KvDbStub* effectiveLayer(KvDbStub* layer, Node* node) const; // replaces layer "0" inside a node
  template<class IsByBlock, class IsByLayer> const Values& ownerOf(IsByBlock isByBlock, IsByLayer isByLayer) const;
  void resolveStroke() const;
  void applyPlotStyle(const KvCmEntityColor& color) const;
  void applyTextStyle() const;
  KvGiGeometrySink::Points toOutput(size_t count, const KvGePoint3d* points);
  KvGiGeometrySink::Points moved(size_t count, const KvGePoint3d* points);
  KvGeVector3d extrusionAlong(const KvGeVector3d* normal) const;

  KvGiContext* m_pContext;
  KvGiGeometrySink* m_pSink;
  KvGiRegenType m_regenType = kRegenWireframe;
  bool m_isAlwaysVisible = false, m_keepsStyles = false;
  std::unique_ptr<View> m_pView;
  Node* m_pNode = nullptr;
  const KvGiTextStyle* m_pTextStyle = nullptr; // of the text that is being drawn
  std::unique_ptr<KvGeMatrix3d> m_pWorldToOutput;
  std::vector<Transform> m_transforms;
  size_t m_numClips = 0;
  std::vector<KvGePoint3d> m_transformedPoints;
  mutable std::unique_ptr<Styles> m_pStyles;
  mutable KvGiStroke m_stroke;
  mutable bool m_isStrokeKnown = false; // false after a change of the traits, like the next one
  bool m_areLayerFlagsKnown = false;
  KvUInt32 m_layerFlags = 0;
};
