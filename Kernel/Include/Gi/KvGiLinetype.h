// KvGiLinetype: a line pattern: a sequence of dashes that is repeated. A dash can have a shape or a text.
#pragma once

#include "Ge/KvGeVector2d.h"
#include "KvArray.h"
#include "KvString.h"
#include <atomic>

class KvDbStub;

struct KvGiLinetypeDash {
  enum Flags : KvUInt16 { // as files store them
    kIsUcsOriented = 1,   // the rotation does not follow the line
    kHasText = 2,
    kHasShape = 4,
    kIsUpright = 8
  };
  bool has(Flags flag) const { return (flags & flag) != 0; }
  void set(Flags flag, bool on) { flags = static_cast<KvUInt16>(on ? flags | flag : flags & ~flag); }

  double length = 0; // above 0 a dash, below 0 a gap, 0 a dot
  double shapeScale = 0;
  double shapeRotation = 0;
  KvUInt16 flags = 0;
  KvUInt16 shapeNumber = 0; // in the shape file of styleId
  KvGeVector2d shapeOffset;
  KvString text;
  KvDbStub* styleId = nullptr; // the text style with the font of the text, or with the shape file
};

class KvGiLinetype {
public:
  using Dashes = KvArray<KvGiLinetypeDash>;

  const Dashes& dashes() const { return m_dashes; }
  void setDashes(const Dashes& dashes) { m_dashes = dashes; }
  KvGiLinetypeDash& dash(int index) { return m_dashes[static_cast<KvUInt32>(index)]; } // throws KvError_InvalidIndex

  // Returns the length after which the pattern repeats. If it is 0, the first call sets it to the sum of the dashes; it
  // does not follow later changes of the dashes. Several threads may call this at once.
  double patternLength() const;
  void setPatternLength(double length) { m_patternLength = length; }
  double storedPatternLength() const { return m_patternLength; } // 0 if not yet calculated

  // --- the linetypes that stand for that of the layer or of the block reference
  bool isByLayer() const { return m_isByLayer; }
  void setByLayer(bool on) { m_isByLayer = on; }
  bool isByBlock() const { return m_isByBlock; }
  void setByBlock(bool on) { m_isByBlock = on; }

private:
  struct SharedLength : std::atomic<double> { // can be copied while another thread sets it
    SharedLength() : atomic(0) {}
    SharedLength(const SharedLength& other) : atomic(other.load()) {}
    SharedLength& operator=(const SharedLength& other) { return *this = other.load(); }
    SharedLength& operator=(double length) {
      store(length, std::memory_order_relaxed);
      return *this;
    }
  };
  Dashes m_dashes;
  mutable SharedLength m_patternLength;
  bool m_isByLayer = false, m_isByBlock = false;
};
