// Writing and reading text styles. Files store the typeface in the extended data of "ACAD". Filers in memory get it as
// a field.
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbNames.h"
#include "DbTextStyleTableRecordImpl.h"
#include "ResBuf.h"

using Impl = KvDbTextStyleTableRecordImpl;

namespace {
// These bits are used both for the DWG field and for DXF group 71.
enum GenerationFlags : KvUInt8 { kBackwards = 2, kUpsideDown = 4 };
enum RecordFlags : KvUInt16 { kShapeFile = 1, kVertical = 4 };
} // namespace

KvUInt8 KvDbTextStyleTableRecordImpl::generationFlags() const {
  return static_cast<KvUInt8>((isBackwards() ? kBackwards : 0) | (isUpsideDown() ? kUpsideDown : 0));
}

// Sets both properties in either direction: 6 turns both on, 0 turns both off. Other bits are
// ignored.
void KvDbTextStyleTableRecordImpl::setGenerationFlags(KvUInt8 flags) {
  setBackwards((flags & kBackwards) != 0);
  setUpsideDown((flags & kUpsideDown) != 0);
}

KvUInt16 KvDbTextStyleTableRecordImpl::flags() const {
  const int own = (isShapeFile() ? kShapeFile : 0) | (isVertical() ? kVertical : 0);
  return static_cast<KvUInt16>(KvDbSymbolTableRecordImpl::flags() | own);
}

// Takes its own bits out before the base class gets the rest. With 69 (64 + 4 + 1), the style
// becomes a vertical shape file and the base class receives 64.
void KvDbTextStyleTableRecordImpl::setFlags(KvUInt16 flags) {
  setShapeFile((flags & kShapeFile) != 0);
  setVertical((flags & kVertical) != 0);
  KvDbSymbolTableRecordImpl::setFlags(static_cast<KvUInt16>(flags & ~(kShapeFile | kVertical)));
}

// --- DWG

void KvDbTextStyleTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  // The order of these calls is the format of the record, so a change here needs the same change
  // in dwgInFields().
  KvDbSymbolTableRecord::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrBool(impl->isShapeFile());
  filer->wrBool(impl->isVertical());
  filer->wrDouble(impl->textSize());
  filer->wrDouble(impl->xScale());
  filer->wrDouble(impl->obliquingAngle());
  filer->wrUInt8(impl->generationFlags());
  filer->wrDouble(impl->m_priorSize);
  filer->wrString(impl->fileName());
  filer->wrString(impl->bigFontFileName());
  if (filer->isFile()) return;
  filer->wrInt32(static_cast<KvInt32>(impl->descriptor().flags));
  filer->wrString(impl->descriptor().typeface);
}

KvResult KvDbTextStyleTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  // If the base class fails, its result is returned before fields of the style are read.
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->setShapeFile(filer->rdBool());
  impl->setVertical(filer->rdBool());
  impl->setTextSize(filer->rdDouble());
  impl->setXScale(filer->rdDouble());
  impl->setObliquingAngle(filer->rdDouble());
  impl->setGenerationFlags(filer->rdUInt8());
  impl->m_priorSize = filer->rdDouble();
  impl->setFileName(filer->rdString());
  impl->setBigFontFileName(filer->rdString());
  if (filer->isFile()) {
    // Without extended data, the descriptor stays as it is.
    impl->fontFromXData(xData(regAppAcadName));
  } else {
    // The flags are written before the typeface. They are read into a variable because C++ does
    // not fix the order in which arguments are evaluated, so two reads within one call could be
    // swapped.
    const KvUInt32 flags = static_cast<KvUInt32>(filer->rdInt32());
    impl->setDescriptor(filer->rdString(), flags);
  }
  return eOk;
}

// --- DXF

namespace {

// Shared by the current format and R12. The typeface is not among these groups, so dxfIn() takes
// it from the extended data.
void writeFields(KvDbDxfFiler* filer, const Impl& impl) {
  filer->wrDouble(40, impl.textSize());
  filer->wrDouble(41, impl.xScale(), filer->kAllDigits);
  filer->wrAngle(50, impl.obliquingAngle());
  filer->wrInt16(71, impl.generationFlags());
  filer->wrDouble(42, impl.m_priorSize);
  filer->wrString(3, impl.fileName());
  filer->wrString(4, impl.bigFontFileName());
}

bool readField(KvDbDxfFiler* filer, int code, Impl& impl) { // returns false for other groups, which are skipped
  switch (code) {
  case 40: impl.setTextSize(filer->rdDouble()); return true;
  case 41: impl.setXScale(filer->rdDouble()); return true;
  case 50: impl.setObliquingAngle(filer->rdAngle()); return true;
  case 71: impl.setGenerationFlags(static_cast<KvUInt8>(filer->rdInt16())); return true;
  case 42: impl.m_priorSize = filer->rdDouble(); return true;
  case 3: impl.setFileName(filer->rdString()); return true;
  case 4: impl.setBigFontFileName(filer->rdString()); return true;
  default: return impl.dxfInNameOrFlags(filer, code);
  }
}

} // namespace

void KvDbTextStyleTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  writeFields(filer, *implOf<Impl>(this));
}

void KvDbTextStyleTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  writeFields(filer, *implOf<Impl>(this));
}

KvResult KvDbTextStyleTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass section, the style keeps its values, and this is not a failure.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  // Remembered before the loop, because the flags read there can change the kind of the style.
  const bool wasShapeFile = impl->isShapeFile(), isFile = filer->isFile();
  // Starts with the current name, so a list without group 2 leaves the name unchanged. In a file,
  // group 2 goes through readField() like the other groups.
  KvString name = impl->getDxfName();
  while (!filer->atEOF())
    if (const int code = filer->nextItem(); code == 2 && !isFile)
      name = filer->rdName(); // its rules depend on the flags, which follow
    else if (!readField(filer, code, *impl))
      filer->reportUnknownGroup();
  // Only now are both the name and the new kind known, which decide together whether the name is
  // allowed.
  if (!isFile) impl->takeListedKindAndName(name, wasShapeFile);
  return eOk;
}

KvResult KvDbTextStyleTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  // The loop below stops at the extended data, which it must leave unread. Unlike dxfInFields(),
  // it passes over unknown groups without a report.
  assertWriteEnabled(true, true);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) readField(filer, filer->nextItem(), *implOf<Impl>(this));
  return eOk;
}

KvResult KvDbTextStyleTableRecord::dxfIn(KvDbDxfFiler* filer) {
  const KvResult result = KvDbSymbolTableRecord::dxfIn(filer);
  // Has to follow the base class, which reads the extended data. It is done whatever the result
  // was.
  implOf<Impl>(this)->fontFromXData(xData(regAppAcadName));
  return result;
}
