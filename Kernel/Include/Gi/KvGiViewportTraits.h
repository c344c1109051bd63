// KvGiViewportTraits: receives the lighting and rendering settings of a view or viewport. Its visual style is passed to
// setVisualStyle, and its sun to addLight.
#pragma once

#include "KvGiSubEntityTraits.h"

class KvGiToneOperatorParameters;

class KvGiViewportTraits : public KvGiSubEntityTraits {
public:
  KV_DECLARE_MEMBERS(KvGiViewportTraits);
  enum DefaultLightingType : KvUInt8 { kOneDistantLight = 0, kTwoDistantLights = 1 };

  virtual void setDefaultLightingOn(bool on) = 0;
  virtual void setDefaultLightingType(DefaultLightingType type) = 0;
  virtual void setAmbientLightColor(const KvCmEntityColor& color) = 0;
  virtual void setBrightness(double brightness) = 0;
  virtual void setContrast(double contrast) = 0;
  virtual void setBackground(KvDbStub* id) = 0;
  virtual void setRenderEnvironment(KvDbStub* id) = 0;
  virtual void setRenderSettings(KvDbStub* id) = 0;
  virtual void setToneOperatorParameters(const KvGiToneOperatorParameters& parameters) = 0; // valid during the call
};
