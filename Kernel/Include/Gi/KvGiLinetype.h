// KvGiLinetype: a line pattern. It repeats its dashes, and a dash may carry a shape or a text.
#pragma once

#include "Ge/KvGeVector2d.h"
#include "KvArray.h"
#include "KvString.h"

class KvDbStub;

struct KvGiLinetypeDash {
  enum Flags : KvUInt16 { // as files hold them
    kIsUcsOriented = 1,   // the rotation does not follow the line
    kHasText = 2,
    kHasShape = 4,
    kIsUpright = 8
  };
  bool has(Flags flag) const { return (flags & flag) != 0; }
  void set(Flags flag, bool on) { flags = static_cast<KvUInt16>(on ? flags | flag : flags & ~flag); }

  double length = 0; // of the pen; below 0 a gap, 0 a dot
  double shapeScale = 0;
  double shapeRotation = 0;
  KvUInt16 flags = 0;
  KvUInt16 shapeNumber = 0; // in the file of the style
  KvGeVector2d shapeOffset;
  KvString text;
  KvDbStub* styleId = nullptr; // the text style that has the font of the text, or the shapes
};

class KvGiLinetype {
public:
  using Dashes = KvArray<KvGiLinetypeDash>;

  const Dashes& dashes() const { return m_dashes; }
  void setDashes(const Dashes& dashes) { m_dashes = dashes; }
  KvGiLinetypeDash& dash(int index) { return m_dashes[static_cast<KvUInt32>(index)]; } // KvError_InvalidIndex

  // The length after which the pattern repeats. While it is 0 it is found out when asked for, as the sum of the dashes;
  // from then on it stays, whatever the dashes become. Several threads may ask for it at once.
  double patternLength() const;
  void setPatternLength(double length) { m_patternLength = length; }
  double storedPatternLength() const { return m_patternLength; } // 0 until it is found out

private:
  Dashes m_dashes;
  mutable double m_patternLength = 0;
};
