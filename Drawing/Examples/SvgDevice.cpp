/*
 * Turns the views of a device into the text of one SVG picture. SvgDevice::update() writes the
 * frame and the background and lets an SvgWriter draw each visible view. The view calls back
 * polylineOut() and polygonOut(), which append elements to the same string. They depend on m_pView
 * for line widths, dashes and transparency, so draw() sets it before the view starts to draw.
 */
#include "SvgDevice.h"

#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "Gs/KvGsViewImpl.h"
#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

constexpr double kThinnest = 0.7; // pixels

// The same text on every computer: no locale, and no "-0.00".
std::string number(double value) {
  char text[64];
  // Rounding -0.001 gives -0.0, and adding 0.0 turns that into 0.0. The clamp limits the text to
  // 14 characters, so it fits into the buffer.
  const double rounded = std::round(std::clamp(value, -1e9, 1e9) * 100) / 100 + 0.0;
  return {text, std::to_chars(text, std::end(text), rounded, std::chars_format::fixed, 2).ptr};
}

std::string colorText(KvUInt32 rgb) {
  char text[8];
  std::snprintf(text, sizeof text, "#%06X", rgb & 0xFFFFFF);
  return text;
}

// Writes what a view shows as SVG elements.
class SvgWriter : public KvGiGeometrySimplifier {
public:
  SvgWriter(std::string& out, const KvGsDCRect& paper) : m_out(out), m_paper(paper) {}

  void draw(const KvGsViewImpl& view, int index) {
    const std::string name = "view" + std::to_string(index);
    // The index keeps the ids of the clip paths apart within the picture. With the even-odd rule,
    // an outline inside another one cuts a hole.
    m_out += "<clipPath id=\"" + name + "\"><path clip-rule=\"evenodd\" d=\"" + outlineOf(view) + "\"/></clipPath>\n";
    m_out += "<g clip-path=\"url(#" + name + ")\">\n";
    m_pView = &view;
    view.drawTo(*this);
    m_out += "</g>\n";
  }

  // A view also draws what lies beyond its edges. This makes pictures of large models huge; a device can leave it out.
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    const KvGiStroke& stroke = drawContext()->stroke();
    const double width = std::max(m_pView->lineWidth(stroke.lineWeight), kThinnest);
    m_out += "<polyline points=\"" + textOf(count, points);
    // The point is repeated to give a line of no length, which the round caps set in update() make
    // visible.
    if (count == 1) m_out += " " + textOf(1, points); // a dot
    m_out += "\" stroke=\"" + colorText(stroke.color) + "\" stroke-width=\"" + number(width) + "\"";
    if (const std::string dashes = dashesOf(stroke); !dashes.empty()) m_out += " stroke-dasharray=\"" + dashes + "\"";
    // This also closes the element, so nothing can be added to it afterwards.
    addOpacity(stroke, "stroke");
  }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
    const KvGiStroke& stroke = drawContext()->stroke();
    m_out += "<polygon points=\"" + textOf(count, points) + "\" fill=\"" + colorText(stroke.color) + "\"";
    addOpacity(stroke, "fill");
  }

private:
  template<class Point> std::string textOf(const Point& point) const {
    // With the paper (0, 600, 800, 0), y is kept. With (0, 0, 800, 600), y points up, and 100
    // becomes 500.
    const bool isDown = m_paper.min.y > m_paper.max.y; // as in SVG pictures
    const double left = std::min(m_paper.min.x, m_paper.max.x);
    return number(point.x - left) + "," + number(isDown ? point.y - m_paper.max.y : m_paper.max.y - point.y);
  }
  std::string textOf(KvInt32 count, const KvGePoint3d* points) const {
    std::string text;
    for (KvInt32 i = 0; i < count; ++i) text += (i ? " " : "") + textOf(points[i]);
    return text;
  }
  // The clip region of the view, or else its rectangle.
  std::string outlineOf(const KvGsViewImpl& view) const {
    KvArray<int> counts;
    KvArray<KvGePoint2d> points;
    view.viewportClipRegion(counts, points);
    if (counts.isEmpty()) {
      KvGsDCRectDouble area;
      view.getViewport(area);
      counts = {4};
      points = {area.min, {area.max.x, area.min.y}, area.max, {area.min.x, area.max.y}};
    }
    std::string path;
    KvUInt32 next = 0;
    for (const int count : std::as_const(counts)) {
      for (int i = 0; i < count; ++i) path += (i == 0 ? "M" : "L") + textOf(points.getAt(next++));
      if (count > 0) path += "Z";
    }
    return path;
  }
  // SVG needs a dash, a gap, a dash, and so on.
  std::string dashesOf(const KvGiStroke& stroke) const {
    // The deviation at the target is taken as half a pixel: 0.25 units give 2 pixels per unit.
    const double pixelsPerUnit = 0.5 / m_pView->deviation(kDeviationOfArcs, m_pView->target());
    std::vector<double> lengths;
    double total = 0;
    for (const double dash : stroke.dashes) {
      const bool isGap = dash < 0, isGapNext = lengths.size() % 2 == 1;
      // A length of 0 is put in where two dashes or two gaps meet, or where the pattern starts
      // with a gap. The pattern -10, 40 becomes 0, 10, 40 before scaling.
      if (isGap != isGapNext) lengths.push_back(0);
      lengths.push_back(std::abs(dash) * pixelsPerUnit);
      total += lengths.back();
    }
    if (total < 2) return {}; // too small to be seen
    // SVG repeats a list of odd length, which would swap dashes and gaps the second time.
    if (lengths.size() % 2 == 1) lengths.push_back(0);
    std::string text;
    for (const double length : lengths) text += (text.empty() ? "" : " ") + number(length);
    return text;
  }
  void addOpacity(const KvGiStroke& stroke, const std::string& what) {
    if (stroke.alpha < 255 && m_pView->plotTransparency())
      m_out += " " + what + "-opacity=\"" + number(stroke.alpha / 255.0) + "\"";
    m_out += "/>\n";
  }

  std::string& m_out;
  const KvGsDCRect m_paper;
  const KvGsViewImpl* m_pView = nullptr;
};

} // namespace

KvGsViewPtr SvgDevice::createView(const KvGsClientViewInfo* info, bool isDynamic) {
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->init(this, info, isDynamic);
  view->setUserGiContext(userGiContext());
  return view;
}

void SvgDevice::update(const KvGsDCRect*) {
  const std::string size = "width=\"" + std::to_string(std::abs(m_paper.max.x - m_paper.min.x)) + "\" height=\"" +
                           std::to_string(std::abs(m_paper.max.y - m_paper.min.y)) + "\"";
  // The device keeps red in the lowest byte, but colorText() expects it in the highest of the
  // three: 0x0000FF becomes 0xFF0000.
  const KvUInt32 color = getBackgroundColor(), rgb = (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
  std::string picture = "<svg xmlns=\"http://www.w3.org/2000/svg\" " + size +
                        " fill=\"none\" stroke-linecap=\"round\" stroke-linejoin=\"round\">\n";
  picture += "<rect " + size + " fill=\"" + colorText(rgb) + "\"/>\n";
  // The writer holds a reference to this string, so all views append to it in turn, and later ones
  // cover earlier ones.
  SvgWriter writer(picture, m_paper);
  for (int i = 0; i < numViews(); ++i)
    if (const KvGsViewImplPtr view = KvGsViewImpl::cast(viewAt(i)); !view.isNull() && view->isVisible())
      writer.draw(*view, i);
  // The member is replaced only now, so picture() keeps the previous result until all views are
  // drawn.
  m_picture = picture + "</svg>\n";
  m_needsUpdate = false;
}
