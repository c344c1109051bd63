// The settings for all images of a drawing, and those for all wipeouts.
#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbRasterVariables.h"
#include "DbWipeoutVariables.h"
#include "Filers/DwgFields.h"
#include "Objects/DbObjectImpl.h"

// --- images

class KvDbRasterVariablesImpl : public KvDbObjectImpl {
public:
  static constexpr KvInt32 kVersion = 0;

  void fileFields(KvDwgFields file) {
    file.value(kVersion);
    file(m_frame, m_quality, m_units);
  }

  KvInt16 m_frame = KvDbRasterVariables::kFrameAbove, m_quality = KvDbRasterVariables::kHigh, m_units = 0;
};
KV_DB_DEFINE_OBJECT(KvDbRasterVariables, KvDbObject);

KvDbRasterVariables::Frame KvDbRasterVariables::imageFrame() const { return Frame(reading<Impl>(this)->m_frame); }
void KvDbRasterVariables::setImageFrame(Frame frame) { writing<Impl>(this)->m_frame = frame; }
KvDbRasterVariables::Quality KvDbRasterVariables::imageQuality() const {
  return Quality(reading<Impl>(this)->m_quality);
}
void KvDbRasterVariables::setImageQuality(Quality quality) { writing<Impl>(this)->m_quality = quality; }
KvInt16 KvDbRasterVariables::imageUnits() const { return reading<Impl>(this)->m_units; }
void KvDbRasterVariables::setImageUnits(KvInt16 units) { writing<Impl>(this)->m_units = units; }

void KvDbRasterVariables::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  implOf<Impl>(this)->fileFields(KvDwgFields::writer(filer));
}

KvResult KvDbRasterVariables::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  if (result == eOk) implOf<Impl>(this)->fileFields(KvDwgFields::reader(filer));
  return result;
}

void KvDbRasterVariables::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  filer->wrInt32(90, Impl::kVersion);
  filer->wrInt16(70, impl->m_frame);
  filer->wrInt16(71, impl->m_quality);
  filer->wrInt16(72, impl->m_units);
}

KvResult KvDbRasterVariables::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbObject::dxfInFields(filer);
  if (result != eOk || !filer->enterSubclass(desc()->name())) return result;
  Impl* impl = implOf<Impl>(this);
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 90: break; // the version
    case 70: impl->m_frame = filer->rdInt16(); break;
    case 71: impl->m_quality = filer->rdInt16(); break;
    case 72: impl->m_units = filer->rdInt16(); break;
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}

// --- wipeouts

class KvDbWipeoutVariablesImpl : public KvDbObjectImpl {
public:
  KvInt16 m_frame = 0;
};
KV_DB_DEFINE_OBJECT(KvDbWipeoutVariables, KvDbObject);

bool KvDbWipeoutVariables::showFrame() const { return reading<Impl>(this)->m_frame != 0; }

void KvDbWipeoutVariables::setShowFrame(bool show, bool alsoVariable) {
  writing<Impl>(this)->m_frame = show;
  KvDbDatabase* drawing = database();
  if (alsoVariable && drawing && (drawing->getWIPEOUTFRAME() != 0) != show) drawing->setWIPEOUTFRAME(show);
}

void KvDbWipeoutVariables::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  filer->wrInt16(implOf<Impl>(this)->m_frame);
}

KvResult KvDbWipeoutVariables::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  if (result == eOk) implOf<Impl>(this)->m_frame = filer->rdInt16();
  return result;
}

void KvDbWipeoutVariables::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrInt16(70, implOf<Impl>(this)->m_frame);
}

KvResult KvDbWipeoutVariables::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbObject::dxfInFields(filer);
  if (result != eOk || !filer->enterSubclass(desc()->name())) return result;
  while (!filer->atEOF()) {
    if (filer->nextItem() == 70)
      implOf<Impl>(this)->m_frame = filer->rdInt16();
    else
      filer->reportUnknownGroup();
  }
  return eOk;
}
