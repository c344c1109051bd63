// Drawing a shape. It is a sequence of commands for a pen, each of them a byte followed by its arguments.
#include "Ge/KvGeEllipArc3d.h"
#include "Gi/KvGiPolyline.h"
#include "Gi/KvGiTextStyle.h"
#include "Gi/KvShxFont.h"
#include <vector>

class KvShxFont::Pen {
public:
  Pen(const KvShxFont& font, double scale, bool isVertical, const Stroke& stroke)
      : m_font(font), m_stroke(stroke), m_isVertical(isVertical), m_scale(scale) {}

  KvGeVector2d draw(const Shape& shape) {
    run(shape, 0);
    endStroke();
    return m_at.asVector();
  }

private:
  enum Command { // from 16 on: a length in the upper four bits, one of 16 directions in the lower four
    kEnd,
    kDown,
    kUp,
    kDivide,
    kMultiply,
    kPush,
    kPop,
    kSubshape,
    kStep,
    kSteps,
    kOctantArc,
    kFractionalArc,
    kBulge,
    kBulges,
    kOnlyIfVertical
  };
  static constexpr int kMaxDepth = 8;
  static constexpr double kMaxScale = 1e9; // larger than any font needs, and too small to overflow

  struct Bytes { // returns zeros after the end, which end every list and the shape
    std::string_view rest;
    int next() {
      if (rest.empty()) return 0;
      const KvUInt8 byte = static_cast<KvUInt8>(rest.front());
      rest.remove_prefix(1);
      return byte;
    }
    int nextSigned() { return static_cast<KvInt8>(next()); }
    int nextWord() {
      const int high = next();
      return high << 8 | next();
    }
    KvGeVector2d nextStep() {
      const int x = nextSigned();
      return KvGeVector2d(x, nextSigned());
    }
  };

  void run(const Shape& shape, int depth) {
    Bytes bytes{shape.commands};
    for (int command; m_stepsLeft-- > 0 && (command = bytes.next()) != kEnd;) {
      if (command != kOnlyIfVertical)
        execute(command, bytes, depth);
      else if (!m_isVertical)
        skip(bytes.next(), bytes);
    }
  }

  void execute(int command, Bytes& bytes, int depth) {
    switch (command) {
    case kDown: m_isDown = true; return;
    case kUp: m_isDown = false; return endStroke();
    case kDivide: m_scale /= std::max(bytes.next(), 1); return;
    case kMultiply: m_scale = std::min(m_scale * std::max(bytes.next(), 1), kMaxScale); return;
    case kPush: return m_places.push_back(m_at);
    case kPop: return pop();
    case kSubshape: return subshape(bytes, depth);
    case kStep: return stepBy(bytes.nextStep());
    case kOctantArc:
    case kFractionalArc: return octantArc(bytes, command == kFractionalArc);
    case kBulge: {
      const KvGeVector2d step = bytes.nextStep();
      return bulgeBy(step, bytes.nextSigned());
    }
    case kSteps:
    case kBulges:
      for (KvGeVector2d step; m_stepsLeft-- > 0 && !(step = bytes.nextStep()).isZeroLength();)
        bulgeBy(step, command == kBulges ? bytes.nextSigned() : 0);
      return;
    default: return stepBy(direction(command & 15) * (command >> 4));
    }
  }

  // Skips a command with its arguments, by executing it with a pen that draws nothing and calls no subshape.
  void skip(int command, Bytes& bytes) {
    const Stroke nothing = [](auto) {};
    Pen idle(m_font, 1, false, nothing);
    idle.m_stepsLeft = m_stepsLeft;
    idle.execute(command, bytes, kMaxDepth);
    m_stepsLeft = idle.m_stepsLeft;
  }

  static KvGeVector2d direction(int number) { // from the centre to the edge of a square
    static constexpr double kX[] = {1, 1, 1, 0.5, 0, -0.5, -1, -1, -1, -1, -1, -0.5, 0, 0.5, 1, 1};
    return {kX[number], kX[(number + 12) % 16]};
  }

  void pop() {
    if (m_places.empty()) return;
    endStroke();
    m_at = m_places.back();
    m_places.pop_back();
  }

  void subshape(Bytes& bytes, int depth) {
    const int number = m_font.m_isUnicode ? bytes.nextWord() : bytes.next();
    const Shape* shape = number != 0 && depth < kMaxDepth ? m_font.find(static_cast<KvUInt32>(number)) : nullptr;
    if (shape) run(*shape, depth + 1);
  }

  // The last byte contains the direction, the first octant and the number of octants. A fractional arc begins and ends
  // inside an octant, at a fraction given in 256ths.
  void octantArc(Bytes& bytes, bool isFractional) {
    const double intoFirst = isFractional ? bytes.next() / 256.0 : 0;
    const double intoLast = isFractional ? bytes.next() / 256.0 : 0;
    const double radius = (isFractional ? bytes.nextWord() : bytes.next()) * m_scale;
    const int octants = bytes.next(), first = octants >> 4 & 7, count = octants & 7 ? octants & 7 : 8;
    const double sense = octants & 0x80 ? -1 : 1, octant = std::numbers::pi / 4;
    const double start = (first + sense * intoFirst) * octant;
    const double end = (first + sense * (intoLast > 0 ? count - 1 + intoLast : count)) * octant;
    const KvGePoint2d center = m_at - KvGeVector2d(radius, 0).rotateBy(start);
    follow(KvGeEllipArc3d({center, 0}, {radius, 0, 0}, {0, radius, 0}, start, end));
  }

  void bulgeBy(const KvGeVector2d& step, int bulge) {
    const KvGiPolyline::Vertex ends[] = {{m_at, bulge / 127.0}, {m_at + step * m_scale}};
    if (const auto arc = KvGiPolyline{ends}.arcOf(0)) return follow(KvGeEllipArc3d(*arc));
    stepBy(step);
  }

  void follow(const KvGeEllipArc3d& arc) {
    m_stepsLeft -= 20; // it takes as long as that many steps
    KvArray<KvGePoint3d> points;
    // This deviation gives steps of 1/16 of a half turn, so that the points include the ends of octants.
    arc.getSamplePoints(arc.a().length() / 200, points);
    for (KvUInt32 i = 1; i < points.size(); ++i) moveTo(points[i].convert2d());
  }

  void stepBy(const KvGeVector2d& step) { moveTo(m_at + step * m_scale); }
  void moveTo(const KvGePoint2d& point) {
    if (m_isDown && m_points.empty()) m_points.push_back(m_at);
    if (m_isDown) m_points.push_back(point);
    m_at = point;
  }
  void endStroke() {
    if (!m_points.empty()) m_stroke(m_points);
    m_points.clear();
  }

  const KvShxFont& m_font;
  const Stroke& m_stroke;
  const bool m_isVertical;
  double m_scale;
  bool m_isDown = true;
  int m_stepsLeft = 10000; // ends the loop if subshapes call each other
  KvGePoint2d m_at;
  std::vector<KvGePoint2d> m_points, m_places;
};

std::optional<KvGeVector2d> KvShxFont::draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const {
  const Shape* shape = shapeOf(ch, style.codePage());
  if (!shape) return {};
  // Shape 0 describes the font: its height above and below the baseline, and a 2 if it supports vertical text.
  const Shape* about = find(0);
  const std::string_view facts = about ? std::string_view(about->commands) : std::string_view();
  const int above = facts.empty() ? 1 : std::max<int>(static_cast<KvUInt8>(facts[0]), 1);
  return Pen(*this, 1.0 / above, style.isVertical() && facts.size() > 2 && facts[2] == 2, stroke).draw(*shape);
}
