// KvCmTransparency: the transparency of an object, packed into one 32-bit word as files store it. The top byte is the
// method, the lowest byte the alpha value (255 = opaque).
#pragma once

#include "KvTypes.h"

class KvCmTransparency {
public:
  enum TransparencyMethod : KvUInt8 { kByLayer = 0, kByBlock = 1, kByAlpha = 2, kErrorValue = 3 };

  KvCmTransparency() = default; // by layer
  explicit KvCmTransparency(TransparencyMethod method) { setMethod(method); }
  bool operator==(const KvCmTransparency&) const = default;

  TransparencyMethod method() const { return static_cast<TransparencyMethod>(m_AM >> 24); }
  void setMethod(TransparencyMethod method) { m_AM = KvUInt32{method} << 24; }
  bool isByLayer() const { return method() == kByLayer; }
  bool isByBlock() const { return method() == kByBlock; }
  bool isByAlpha() const { return method() == kByAlpha; }
  bool isInvalid() const { return method() == kErrorValue; }

  KvUInt8 alpha() const { return isByAlpha() ? static_cast<KvUInt8>(m_AM) : 255; }
  void setAlpha(KvUInt8 alpha) { m_AM = KvUInt32{kByAlpha} << 24 | alpha; }
  double alphaPercent() const { return alpha() / 255.0; } // 0 to 1
  void setAlphaPercent(double part) {                     // limited to 0 to 1
    setAlpha(part >= 1 ? 255 : part > 0 ? static_cast<KvUInt8>(part * 255) : 0);
  }

  // --- the word as files store it
  KvUInt32 serializeOut() const { return m_AM; }
  void serializeIn(KvUInt32 word) { m_AM = word; }
  KvUInt32 storedWord() const { return serializeOut(); }
  void setStoredWord(KvUInt32 word) { serializeIn(word); }

private:
  KvUInt32 m_AM = 0;
};
