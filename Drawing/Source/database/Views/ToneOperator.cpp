/*
 * Stores the tone operator of an object in xrecords and rebuilds it from them. Reading fetches the
 * tone record first, because readPhotographic must know whether it exists; the photographic record
 * decides the type of the result, and readTone then fills in the shared values. Writing stores the
 * tone record and adds the photographic one only for parameters of that type. The item order
 * matters in both records, since a code can occur twice or depend on an earlier item.
 */
#include "ToneOperator.h"

#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "ResBuf.h"

namespace {

constexpr KvConstString kToneRecord = L"ADSK_XREC_TONE_OPERATOR_INFO",
                        kPhotographicRecord = L"ADSK_XREC_PHOTOGRAPHIC_TONE_OPERATOR_INFO";
constexpr KvUInt32 kComponents = 0xFFFFFF;

// Only the low 24 bits come from the file. The top byte, which tells the kind of colour, stays
// that of a new KvCmEntityColor.
KvCmEntityColor trueColor(KvInt32 components) {
  KvCmEntityColor color;
  color.setColor(color.color() | (static_cast<KvUInt32>(components) & kComponents));
  return color;
}

void readTone(const KvResBuf* item, KvGiToneOperatorParameters& tone) {
  // Group 420 only fills this variable, and 291 hands it over. Without a 420 the colour therefore
  // stays as it was.
  KvCmEntityColor white = tone.whiteColor();
  for (; item; item = item->next()) {
    switch (item->restype()) {
    case 70: tone.setIsActive(item->getInt16() != 0); break;
    case 71: tone.setChromaticAdaptation(item->getInt16() != 0); break;
    case 72: tone.setColorDifferentiation(item->getInt16() != 0); break;
    case 73: tone.setProcessBackground(item->getInt16() != 0); break;
    case 74: tone.setExteriorDaylight(KvGiToneOperatorParameters::ExteriorDaylightMode(item->getInt16())); break;
    case 41: tone.setBrightness(item->getDouble()); break;
    case 42: tone.setContrast(item->getDouble()); break;
    case 43: tone.setMidTones(item->getDouble()); break;
    case 420: white = trueColor(item->getInt32()); break;
    case 291: tone.setWhiteColor(white); break; // "has no name": the last of the colour's three items
    case 62: break;                             // the nearest index
    case 40: break;                             // reserved
    default: KV_FAIL();
    }
  }
}

// The first two values are also in the tone record. If that exists, its values are used.
void readPhotographic(const KvResBuf* item, KvGiPhotographicExposureParameters& camera, bool hasToneRecord) {
  for (bool isFirst41 = true; item; item = item->next()) {
    switch (item->restype()) {
    case 70:
      if (!hasToneRecord) camera.setIsActive(item->getInt16() != 0);
      break;
    case 40: camera.setExposure(item->getDouble()); break;
    // Group 41 occurs twice: first the brightness, then the white point. The exchange marks the
    // first as seen even if a tone record makes its value unneeded, so the second is still
    // recognized.
    case 41:
      if (!std::exchange(isFirst41, false))
        camera.setWhitePoint(item->getDouble());
      else if (!hasToneRecord)
        camera.setBrightness(item->getDouble());
      break;
    case 42:
    case 43: break; // reserved
    default: KV_FAIL();
    }
  }
}

KvResBufPtr number(int code, int value) { return KvResBuf::newRb(code, static_cast<KvInt16>(value)); }
KvResBufPtr real(int code, double value) { return KvResBuf::newRb(code, value); }

} // namespace

KvGiToneOperatorParametersPtr kvdbToneOperatorParameters(const KvDbObject* owner) {
  const KvResBufPtr toneItems = kvdbXrecordItems(owner, kToneRecord);
  KvGiToneOperatorParametersPtr parameters;
  if (const KvResBufPtr items = kvdbXrecordItems(owner, kPhotographicRecord); !items.isNull()) {
    const KvGiPhotographicExposureParametersPtr camera = KvGiPhotographicExposureParameters::createObject();
    readPhotographic(items, *camera, !toneItems.isNull());
    parameters = camera;
  } else {
    parameters = KvGiToneOperatorParameters::createObject();
  }
  // No tone record means a null list, and readTone then changes nothing.
  readTone(toneItems, *parameters);
  return parameters;
}

void kvdbSetToneOperatorParameters(KvDbObject* owner, const KvGiToneOperatorParameters& tone) {
  KvCmEntityColor white = tone.whiteColor();
  const KvUInt16 index =
      white.isByColor() ? KvCmEntityColor::lookUpACI(white.red(), white.green(), white.blue()) : white.colorIndex();
  const KvUInt32 components =
      white.isByColor() ? white.color() & kComponents : KvCmEntityColor::lookUpRGB(static_cast<KvUInt8>(index));
  // Item 420 must stay before 291, because readTone applies the colour at 291.
  kvdbSetXrecordItems(owner, kToneRecord,
                      {number(70, tone.isActive()), real(40, 0), number(71, tone.chromaticAdaptation()),
                       number(72, tone.colorDifferentiation()), number(62, index), KvResBuf::newRb(420, components),
                       KvResBuf::newRb(291, false), number(73, tone.processBackground()), real(41, tone.brightness()),
                       real(42, tone.contrast()), real(43, tone.midTones()), number(74, tone.exteriorDaylight())});
  // The brightness must be the first 41 and the white point the second, as readPhotographic tells
  // them apart by position.
  if (const auto* camera = dynamic_cast<const KvGiPhotographicExposureParameters*>(&tone))
    kvdbSetXrecordItems(owner, kPhotographicRecord,
                        {number(70, tone.isActive()), real(41, tone.brightness()), real(40, camera->exposure()),
                         real(41, camera->whitePoint()), real(42, 0), real(43, 0)});
}
