/*
 * Keeps the sun of a drawing as plain values behind KvDbSun and moves them to and from DWG and
 * DXF. The accessors go through reading() or writing() on each call, while the filing methods take
 * the data with implOf(). DWG uses one list of fields for both directions, whereas DXF has a
 * separate writer and reader, whose group codes and types must be kept in step by hand.
 */
#include "DbSun.h"

#include "Module/ClassTable.h"
#include "DbDxfFiler.h"
#include "Filers/DwgFields.h"
#include "Objects/DbObjectImpl.h"
#include <algorithm>

class KvDbSunImpl : public KvDbObjectImpl {
public:
  // The version leads the sun's own data in both formats. Both readers consume it and ignore its
  // value.
  static constexpr KvInt32 kVersion = 1, kMillisecondsOfADay = 86400000;

  KvDbSunImpl() {
    m_color.setColorIndex(KvCmEntityColor::kACIforeground);
    m_moment.setJulianDate(2451809, 15 * 3600 * 1000); // the same in every drawing: an afternoon at the equinox
  }

  // Writes or reads, depending on the KvDwgFields passed in. The order of the arguments is
  // therefore the layout of the data, and moving or inserting one would misread existing drawings.
  void fileFields(KvDwgFields file) {
    file.value(kVersion);
    file(m_isOn, m_color, m_intensity, m_shadows.areOn, m_moment, m_isSummerTime, m_shadows.type, m_shadows.mapSize,
         m_shadows.softness);
  }

  bool m_isOn = false, m_isSummerTime = false;
  KvCmColor m_color;
  double m_intensity = 1;
  KvDbDate m_moment;
  KvDbSun::Shadows m_shadows;
};
KV_DB_DEFINE_OBJECT(KvDbSun, KvDbObject);

bool KvDbSun::isOn() const { return reading<Impl>(this)->m_isOn; }
void KvDbSun::setOn(bool on) { writing<Impl>(this)->m_isOn = on; }
KvCmColor KvDbSun::sunColor() const { return reading<Impl>(this)->m_color; }
void KvDbSun::setSunColor(const KvCmColor& color) { writing<Impl>(this)->m_color = color; }
double KvDbSun::intensity() const { return reading<Impl>(this)->m_intensity; }
void KvDbSun::setIntensity(double intensity) { writing<Impl>(this)->m_intensity = intensity; }
KvDbDate KvDbSun::dateTime() const { return reading<Impl>(this)->m_moment; }
void KvDbSun::setDateTime(const KvDbDate& moment) { writing<Impl>(this)->m_moment = moment; }
bool KvDbSun::isDayLightSavingsOn() const { return reading<Impl>(this)->m_isSummerTime; }
void KvDbSun::setDayLightSavingsOn(bool on) { writing<Impl>(this)->m_isSummerTime = on; }
KvDbSun::Shadows KvDbSun::shadows() const { return reading<Impl>(this)->m_shadows; }
void KvDbSun::setShadows(const Shadows& shadows) { writing<Impl>(this)->m_shadows = shadows; }

// --- writing and reading

void KvDbSun::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  implOf<Impl>(this)->fileFields(KvDwgFields::writer(filer));
}

KvResult KvDbSun::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  implOf<Impl>(this)->fileFields(KvDwgFields::reader(filer));
  return eOk;
}

void KvDbSun::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  filer->wrInt32(90, Impl::kVersion);
  filer->wrBool(290, impl->m_isOn);
  impl->m_color.dxfOut(filer, 1);
  filer->wrDouble(40, impl->m_intensity, filer->kAllDigits);
  filer->wrBool(291, impl->m_shadows.areOn);
  filer->wrInt32(91, static_cast<KvInt32>(impl->m_moment.julianDay()));
  filer->wrInt32(92, static_cast<KvInt32>(impl->m_moment.msecsPastMidnight()));
  filer->wrBool(292, impl->m_isSummerTime);
  filer->wrInt16(70, static_cast<KvInt16>(impl->m_shadows.type));
  filer->wrInt16(71, impl->m_shadows.mapSize);
  filer->wrUInt8(280, impl->m_shadows.softness);
}

KvResult KvDbSun::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // If the subclass is absent, the sun keeps its present values, and this does not count as a
  // failure.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  // Day and time arrive in separate groups, 91 and 92, but are set together after the loop.
  // Starting from the present moment preserves the half that a file omits, and the two groups may
  // come in either order.
  KvUInt32 day = impl->m_moment.julianDay(), msecs = impl->m_moment.msecsPastMidnight();
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 90: break; // the version
    case 290: impl->m_isOn = filer->rdBool(); break;
    case 63:
      // The color reads its own groups, so the one that was just taken must go back to the filer
      // first.
      filer->pushBackItem();
      impl->m_color.dxfIn(filer, 1);
      break;
    case 40: impl->m_intensity = filer->rdDouble(); break;
    case 291: impl->m_shadows.areOn = filer->rdBool(); break;
    case 91: day = static_cast<KvUInt32>(filer->rdInt32()); break;
    // Keeps the time within one day: 86400000 becomes 86399999, and -5 becomes 0.
    case 92: msecs = static_cast<KvUInt32>(std::clamp(filer->rdInt32(), 0, Impl::kMillisecondsOfADay - 1)); break;
    case 292: impl->m_isSummerTime = filer->rdBool(); break;
    case 70: impl->m_shadows.type = filer->rdInt16(); break;
    case 71: impl->m_shadows.mapSize = filer->rdInt16(); break;
    case 280: impl->m_shadows.softness = filer->rdUInt8(); break;
    default: filer->reportUnknownGroup();
    }
  }
  impl->m_moment.setJulianDate(day, msecs);
  return eOk;
}
