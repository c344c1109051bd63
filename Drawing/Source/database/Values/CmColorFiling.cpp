/*
 * Reads and writes colours in DWG, DXF and xrecord form, and repairs invalid colour indexes. The
 * version of the filer decides between a plain index and a true colour with names. Each reader
 * expects the items in the order in which its writer puts them out. Indexes read from files go
 * through fixColorIndex(), which reports a bad one and replaces it; the xrecord reader does its
 * own check.
 */
#include "CmColor.h"

#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "Host/HostReports.h"
#include "KvAssert.h"

namespace {

constexpr KvUInt32 kComponents = 0xFFFFFF;
// The method occupies the top byte of a colour word, above the three components.
constexpr KvUInt32 kByColorWord = KvUInt32{KvCmEntityColor::kByColor} << 24;
// in xrecords, means that the colour is given by its index
constexpr KvInt32 kNoTrueColor = static_cast<KvInt32>(0xFF000000);

// Stored as a byte in DWG data; each bit tells the reader that the string follows.
enum NameFlags : KvUInt8 { kHasColorName = 1, kHasBookName = 2 };

bool holdsTrueColors(const KvDbFiler* filer) { return filer->dwgVersion() > KvDb::vAC15; }

} // namespace

// A true colour is reduced to the index that lookUpACI() finds for its components, so its exact
// value is lost where only the index is stored.
KvInt16 KvCmColor::indexToFile() const {
  return static_cast<KvInt16>(isByColor() ? KvCmEntityColor::lookUpACI(red(), green(), blue()) : colorIndex());
}

// The index is corrected in place before it is used, so an invalid one arrives here as ByLayer.
void KvCmColor::setIndexFromFile(KvInt16 index, KvDbFiler* filer) {
  fixColorIndex(index, filer, nullptr);
  setColorIndex(static_cast<KvUInt16>(index));
}

// --- DWG

void KvCmColor::dwgOut(KvDbDwgFiler* filer) const {
  if (holdsTrueColors(filer))
    dwgOutAsTrueColor(filer);
  else
    filer->wrInt16(indexToFile());
}

void KvCmColor::dwgIn(KvDbDwgFiler* filer) {
  if (holdsTrueColors(filer)) return dwgInAsTrueColor(filer);
  const KvInt16 index = filer->rdInt16();
  // This form has no names, so those from an earlier value must go.
  setNames(KvString());
  // Only data from a file is checked. Other filers, such as those for undo, give back the index as
  // it was written.
  if (filer->isFile())
    setIndexFromFile(index, filer);
  else
    setColorIndex(static_cast<KvUInt16>(index));
}

void KvCmColor::dwgOutAsTrueColor(KvDbDwgFiler* filer) const {
  // A zero index precedes the true colour, and dwgInAsTrueColor() checks for it.
  filer->wrInt16(0);
  filer->wrInt32(static_cast<KvInt32>(color()));
  // Names are written only for true colours; a name on an indexed colour is not stored.
  const bool named = isByColor();
  const int flags = (named && hasColorName() ? kHasColorName : 0) | (named && hasBookName() ? kHasBookName : 0);
  filer->wrUInt8(static_cast<KvUInt8>(flags));
  if (flags & kHasColorName) filer->wrString(m_colorName);
  if (flags & kHasBookName) filer->wrString(m_bookName);
}

void KvCmColor::dwgInAsTrueColor(KvDbDwgFiler* filer) {
  if (filer->rdInt16() != 0) KvAssert("nColorIndex==0", __FILE__, __LINE__);
  setColor(static_cast<KvUInt32>(filer->rdInt32()));
  const KvUInt8 flags = filer->rdUInt8();
  // Both names are assigned even if their flags are clear, which removes old ones. The colour name
  // must be read before the book name.
  m_colorName = flags & kHasColorName ? filer->rdString() : KvString();
  m_bookName = flags & kHasBookName ? filer->rdString() : KvString();
  // An invalid index is repaired here only when no audit is running; with audit information it is
  // kept as read.
  if (isByACI() && filer->isFile() && !filer->getAuditInfo())
    setIndexFromFile(static_cast<KvInt16>(colorIndex()), filer);
}

// --- DXF

void KvCmColor::dxfOut(KvDbDxfFiler* filer, int groupCode) const {
  // The group code is an offset: 0 gives the codes 62, 420 and 430, and 1 gives 63, 421 and 431.
  filer->wrInt16(groupCode + 62, indexToFile());
  if (!isByColor() || !holdsTrueColors(filer)) return;
  // The method byte is left out. A caller of dxfIn() restores it with forceByColor.
  filer->wrInt32(groupCode + 420, static_cast<KvInt32>(color() & kComponents));
  if (hasColorName()) filer->wrString(groupCode + 430, getDictionaryKey());
}

// Each of the three items may be absent, but their order is fixed. The true colour is read after
// the index and so overrides it.
void KvCmColor::dxfIn(KvDbDxfFiler* filer, int groupCode, bool forceByColor) {
  if (filer->nextIs(groupCode + 62)) setIndexFromFile(filer->rdInt16(), filer);
  if (filer->nextIs(groupCode + 420)) {
    const auto word = static_cast<KvUInt32>(filer->rdInt32());
    setColor(forceByColor ? kByColorWord | (word & kComponents) : word);
  }
  if (filer->nextIs(groupCode + 430))
    setNamesFromDictionaryKey(filer->rdString());
  else
    setNames(KvString());
}

// --- xrecords

void KvCmColor::dxfOutXRec(KvDbDxfFiler* filer, int groupCode) const {
  // Three items are written in every case, because dxfInXRec() expects exactly three. A colour
  // without true components gets kNoTrueColor, and an empty key is replaced by a false flag, under
  // code 291 if the group code is 0. Unlike dxfOut(), this writes the key for indexed colours too.
  filer->wrInt16(groupCode + 62, indexToFile());
  filer->wrInt32(groupCode + 420, isByColor() ? static_cast<KvInt32>(color()) : kNoTrueColor);
  const KvString key = getDictionaryKey();
  if (key.isEmpty())
    filer->wrBool(2 * groupCode + 291, false);
  else
    filer->wrString(groupCode + 430, key);
}

// Returns false if the items don't have the expected codes. The colour is changed only after all
// three have been read, but the filer has moved on by then even on failure.
bool KvCmColor::dxfInXRec(KvDbDxfFiler* filer, int groupCode) {
  if (filer->atEOF() || filer->nextItem() != groupCode + 62) return false;
  const KvInt16 index = filer->rdInt16();

  if (filer->atEOF()) return false;
  const int valueCode = filer->nextItem();
  if (valueCode != groupCode + 420 && valueCode != 2 * groupCode + 290) return false;
  const KvInt32 value = valueCode == groupCode + 420 ? filer->rdInt32() : filer->rdBool();

  if (filer->atEOF()) return false;
  const int keyCode = filer->nextItem();
  if (keyCode != groupCode + 430 && keyCode != 2 * groupCode + 291) return false;
  const KvString key = keyCode == groupCode + 430 ? filer->rdString() : KvString();

  // A true colour wins over the index, and its top byte is replaced by the ByColor method. If
  // there is none and the index is out of range, the colour keeps its value, without a report.
  if (value != kNoTrueColor)
    setColor(kByColorWord | (static_cast<KvUInt32>(value) & kComponents));
  else if (index >= 0 && index <= MaxColorIndex)
    setColorIndex(static_cast<KvUInt16>(index));
  // The empty key from a false flag has no $, so it ends here and clears the names.
  if (!setNamesFromDictionaryKey(key)) setNames(KvString());
  return true;
}

// --- invalid indexes

namespace {

// Returns the name of the object or, while a DXF file is read, of the object being read; empty if neither is known.
KvString ownerName(const KvDbObject* object, const KvDbFiler* filer) {
  if (object) return kvDbGetObjectName(object);
  KvDbFilerController* controller = filer->controller();
  const KvDbDxfLoader* loader = controller ? controller->castToDxfLoader() : nullptr;
  const KvDbObjectId id = loader ? loader->objectBeingRead() : KvDbObjectId();
  if (id.isNull()) return KvString();
  const KvDbObjectPtr reading = id.openObject();
  // The object being read may not open yet; its id then supplies the name.
  return reading.isNull() ? kvDbGetObjectIdName(id) : kvDbGetObjectName(reading);
}

} // namespace

// Leaves an index from 0 to MaxColorIndex alone and turns others into ByLayer. The problem goes to
// the audit as one error found and fixed, or to the host as a warning if no audit is running. The
// object may be null, as it is while a colour is read.
void fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbObject* object) {
  if (index >= 0 && index <= KvCmColor::MaxColorIndex) return;
  if (object) kvdbNoteRepaired(object->objectId());
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  const KvString name = ownerName(object, filer);
  // The text must be made before the index is replaced, since it shows the invalid number.
  const KvString value = host.formatMessage(msgColorIndex, index);
  if (KvDbAuditInfo* audit = filer->getAuditInfo()) {
    audit->reportError(name, value, host.formatMessage(msgNotAColor), host.formatMessage(msgReplaced));
    audit->errorsFound(1);
    audit->errorsFixed(1);
  } else {
    host.warning(name.isEmpty() ? value : name + L": " + value);
  }
  index = KvCmEntityColor::kACIbyLayer;
}
