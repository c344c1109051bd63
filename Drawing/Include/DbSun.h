// KvDbSun: the sunlight of a view or viewport, which owns it (setSun). The class is implemented in the entity module.
#pragma once

#include "CmColor.h"
#include "DbDate.h"
#include "DbObject.h"

class KvDbSun : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSun, KvDbSunImpl);

  // --- light
  bool isOn() const;
  void setOn(bool on);
  KvCmColor sunColor() const;
  void setSunColor(const KvCmColor& color);
  double intensity() const;
  void setIntensity(double intensity);

  // --- local time, which determines the position of the sun at the geographic location of the drawing
  KvDbDate dateTime() const;
  void setDateTime(const KvDbDate& moment);
  bool isDayLightSavingsOn() const;
  void setDayLightSavingsOn(bool on);

  // --- shadows
  struct Shadows {
    bool areOn = true;
    KvInt32 type = 0; // 0 ray-traced, 1 shadow map
    KvInt16 mapSize = 256;
    KvUInt8 softness = 1;
    bool operator==(const Shadows&) const = default;
  };
  Shadows shadows() const;
  void setShadows(const Shadows& shadows);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbSunPtr = KvSmartPtr<KvDbSun>;
