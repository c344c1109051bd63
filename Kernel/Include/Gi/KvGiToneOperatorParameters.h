// KvGiToneOperatorParameters: how a renderer maps the brightness of a scene to that of the image.
// KvGiPhotographicExposureParameters: the same, with the two settings of a camera.
#pragma once

#include "KvCmEntityColor.h"
#include "KvRxDefs.h"

// Stores exposure settings as plain values, with a getter and a setter generated for each by this
// macro. The setters check no ranges and notify nobody. The macro expects a member of the same
// name in a struct m_values of the class in which it is used, so a new parameter needs both a line
// there and an entry in the struct. Copying goes through the virtual assign, which accepts either
// class.
#define KV_PARAMETER(T, name, setter)                                                                                  \
  T name() const { return m_values.name; }                                                                             \
  void setter(T value) { m_values.name = value; }

class KvGiToneOperatorParameters : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiToneOperatorParameters);
  enum ExteriorDaylightMode : KvInt32 { kDaylightOff = 0, kDaylightOn = 1, kDaylightAuto = 2 };

  KV_PARAMETER(bool, isActive, setIsActive)
  KV_PARAMETER(bool, chromaticAdaptation, setChromaticAdaptation)
  KV_PARAMETER(bool, colorDifferentiation, setColorDifferentiation)
  KV_PARAMETER(KvCmEntityColor, whiteColor, setWhiteColor)
  KV_PARAMETER(bool, processBackground, setProcessBackground)
  KV_PARAMETER(double, brightness, setBrightness)
  KV_PARAMETER(double, contrast, setContrast)
  KV_PARAMETER(double, midTones, setMidTones)
  KV_PARAMETER(ExteriorDaylightMode, exteriorDaylight, setExteriorDaylight)

  virtual void assign(const KvGiToneOperatorParameters& other); // copies what both classes have

private:
  // Private, so the derived class reaches these values only through the accessors or the base's
  // assign.
  struct {
    bool isActive = false, chromaticAdaptation = false, colorDifferentiation = false, processBackground = true;
    KvCmEntityColor whiteColor{255, 255, 255};
    double brightness = 65, contrast = 50, midTones = 1;
    ExteriorDaylightMode exteriorDaylight = kDaylightOff;
  } m_values;
};

class KvGiPhotographicExposureParameters : public KvGiToneOperatorParameters {
public:
  KV_DECLARE_MEMBERS(KvGiPhotographicExposureParameters);

  KV_PARAMETER(double, exposure, setExposure)
  KV_PARAMETER(double, whitePoint, setWhitePoint)

  void assign(const KvGiToneOperatorParameters& other) override;

private:
  // A second struct beside that of the base, whose name it hides. The macro lines of this class
  // therefore use this one, while inherited accessors still use the other, and a complete copy
  // must cover both.
  struct {
    double exposure = 0, whitePoint = 0;
  } m_values;
};

#undef KV_PARAMETER

using KvGiToneOperatorParametersPtr = KvSmartPtr<KvGiToneOperatorParameters>;
using KvGiPhotographicExposureParametersPtr = KvSmartPtr<KvGiPhotographicExposureParameters>;
