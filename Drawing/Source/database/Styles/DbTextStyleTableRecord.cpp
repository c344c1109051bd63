/*
 * Implements text styles and shape files, which share one class but follow different rules for
 * names. The typeface lives in the font descriptor and is copied to and from the extended data of
 * "ACAD", so each change of one has to reach the other. Fonts are loaded when the graphics first
 * ask for them: subClose() marks a modified style as not loaded, and giFromDbTextStyle() then
 * loads it again under a lock. The lookups of shapes by name or number rely on the same path.
 */
#include "DbTextStyleTableRecord.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockTableRecord.h"
#include "DbHostAppServices.h"
#include "DbLinetypeTableRecord.h"
#include "DbNames.h"
#include "DbSymbolTable.h"
#include "DbTextStyleTableRecordImpl.h"
#include "Gi/KvGiTextStyleTraits.h"
#include "Gi/KvShxFont.h"
#include "KvPath.h"
#include "ResBuf.h"
#include "Database/DbMutexPool.h"

using Impl = KvDbTextStyleTableRecordImpl;

KV_DB_DEFINE_OBJECT(KvDbTextStyleTableRecord, KvDbSymbolTableRecord);

// --- simple properties

#define KV_STYLE_VALUE(T, getter, setter, implSetter)                                                                  \
  T KvDbTextStyleTableRecord::getter() const { return reading<Impl>(this)->getter(); }                                 \
  void KvDbTextStyleTableRecord::setter(T value) { writing<Impl>(this)->implSetter(value); }
// The getter has the same name in the implementation, but some setters differ: setIsVertical()
// calls setVertical(), for example. That is why the macro takes a fourth argument.
KV_STYLE_VALUE(double, textSize, setTextSize, setTextSize)
KV_STYLE_VALUE(double, xScale, setXScale, setXScale)
KV_STYLE_VALUE(double, obliquingAngle, setObliquingAngle, setObliquingAngle)
KV_STYLE_VALUE(bool, isVertical, setIsVertical, setVertical)
KV_STYLE_VALUE(bool, isBackwards, setIsBackwards, setBackwards)
KV_STYLE_VALUE(bool, isUpsideDown, setIsUpsideDown, setUpsideDown)
#undef KV_STYLE_VALUE

double KvDbTextStyleTableRecord::priorSize() const { return reading<Impl>(this)->m_priorSize; }

void KvDbTextStyleTableRecord::setPriorSize(double size) {
  // The negated comparison also refuses NaN, which `size <= 0` would let through.
  if (!(size > 0)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_priorSize = size;
}

// Sets sizes, angle and generation flags but leaves the name and the font files to the caller. The
// prior size is 0.2 for English units and otherwise 2.5.
void KvDbTextStyleTableRecordImpl::setDefaultVar(KvDbTextStyleTableRecord* record, KvDb::MeasurementValue measurement) {
  record->setTextSize(0);
  record->setObliquingAngle(0);
  record->setXScale(1);
  implOf<Impl>(record)->setGenerationFlags(0);
  record->setPriorSize(measurement == KvDb::kEnglish ? 0.2 : 2.5);
}

// --- fonts

KvString KvDbTextStyleTableRecord::fileName() const { return reading<Impl>(this)->fileName(); }

// The extended data is written after the change, because it is built from the descriptor as it
// then is.
void KvDbTextStyleTableRecord::setFileName(const KvString& name) {
  writing<Impl>(this)->setFileName(name);
  Impl::fontToXData(this);
}

KvString KvDbTextStyleTableRecord::bigFontFileName() const { return reading<Impl>(this)->bigFontFileName(); }

void KvDbTextStyleTableRecord::setBigFontFileName(const KvString& name) {
  writing<Impl>(this)->setBigFontFileName(name);
}

void KvDbTextStyleTableRecord::font(KvString& typeface, bool& bold, bool& italic, int& charset,
                                    int& pitchAndFamily) const {
  reading<Impl>(this)->font(typeface, bold, italic, charset, pitchAndFamily);
}

// A list of three items: 1001 with the application name, 1000 with the typeface and 1071 with the
// flags. fontFromXData() looks for the last two by these codes.
static KvResBufPtr fontData(const KvString& typeface, KvUInt32 flags) {
  const KvResBufPtr list = KvResBuf::newRb(1001, regAppAcadName.c_str());
  list->setNext(KvResBuf::newRb(1000, typeface))->setNext(KvResBuf::newRb(1071, static_cast<KvInt32>(flags)));
  return list;
}

void KvDbTextStyleTableRecord::setFont(const KvString& typeface, bool bold, bool italic, int charset,
                                       int pitchAndFamily) {
  assertWriteEnabled(false, false);
  // Checked before anything changes, so if the typeface does not fit into the extended data and
  // this throws, the style keeps its old font. Flags of 0 are enough here, as the list has the
  // same items whatever their value.
  m_pImpl->checkXData(fontData(typeface, 0), true);
  Impl* impl = writing<Impl>(this);
  impl->setFont(typeface, bold, italic, charset, pitchAndFamily);
  // Stays empty without a drawing or host services, and the file name then becomes empty as well.
  // Otherwise only the name is stored, without the folder.
  KvString path;
  if (KvDbHostAppServices* host = database() ? database()->appServices() : nullptr)
    host->trueTypeFileForFont(impl->descriptor(), path);
  impl->setFileName(path.mid(kvFileNameStart(path)));
  Impl::fontToXData(this);
}

void KvDbTextStyleTableRecordImpl::fontToXData(KvDbTextStyleTableRecord* record) {
  const KvFontDescriptor& font = implOf<Impl>(record)->descriptor();
  // A style that has neither a font nor earlier extended data needs no change. If the font was
  // removed, a list with just the application name replaces the old one, so the former typeface
  // does not remain.
  const bool hasFont = !font.typeface.isEmpty() || font.flags != 0;
  if (!hasFont && !record->hasXData(regAppAcadName)) return;
  KvDbDatabase* drawing = record->database();
  // Extended data needs a registered application, so this has to come before setXData().
  if (drawing && drawing->getRegAppAcadId().isNull()) drawing->newRegApp(regAppAcadName); // the drawing is damaged
  record->setXData(hasFont ? fontData(font.typeface, font.flags) : KvResBuf::newRb(1001, regAppAcadName.c_str()));
}

void KvDbTextStyleTableRecordImpl::fontFromXData(const KvResBuf* list) {
  // Starts from the current descriptor, so an item that is not in the list keeps its value. A null
  // list changes nothing.
  KvFontDescriptor font = descriptor();
  for (; list; list = list->next()) {
    if (list->restype() == 1000) font.typeface = list->getString();
    if (list->restype() == 1071) font.flags = static_cast<KvUInt32>(list->getInt32());
  }
  setDescriptor(font.typeface, font.flags);
}

void KvDbTextStyleTableRecordImpl::xDataReadFromDwg() { fontFromXData(xData(regAppAcadName, false)); }

void KvDbTextStyleTableRecord::setXData(const KvResBuf* list) {
  KvDbSymbolTableRecord::setXData(list);
  Impl* impl = implOf<Impl>(this);
  // Data set from outside gives the style a typeface only if it has none. Because of this test,
  // the call from fontToXData() does not read back a typeface that was just written.
  if (impl->descriptor().typeface.isEmpty()) impl->fontFromXData(xData(regAppAcadName));
}

// --- names. Several shape files may have the same name.

KvDbObjectId KvDbTextStyleTableRecordImpl::findNameConflict(const KvString& name, bool asShapeFile,
                                                            const KvDbObjectId& table) const {
  // Looks for another record with this name, ignoring case. With asShapeFile, other shape files
  // are passed over: two shape files may both be called MAP, but a shape file and a text style may
  // not. A style without a table or with an empty name has no conflict.
  const KvDbSymbolTablePtr styles = KvDbSymbolTable::cast(table.openObject());
  // A quick way out when the name is not in the table. If it is, the records still have to be
  // searched, since several can have the same name and has() does not tell which kind they are.
  if (styles.isNull() || name.isEmpty() || !styles->has(name)) return KvDbObjectId();
  for (const KvDbTextStyleTableRecordPtr other : styles->records())
    if (!other.isNull() && other->objectId() != objectId() && !(asShapeFile && other->isShapeFile()) &&
        other->getName().iCompare(name) == 0)
      return other->objectId();
  return KvDbObjectId();
}

namespace {
void checkName(const Impl* impl, const KvString& name, bool asShapeFile) {
  // Undo restores names that were valid before, and an erased record does not occupy its name.
  if (impl->isUndoing() || impl->objectId().isErased()) return;
  if (const KvDbObjectId rival = impl->findNameConflict(name, asShapeFile, impl->ownerId()); !rival.isNull())
    throw KvError_DuplicateRecordName(rival);
}
} // namespace

void KvDbTextStyleTableRecordImpl::checkNewName(const KvString& name) const {
  if (!isShapeFile()) return KvDbSymbolTableRecordImpl::checkNewName(name);
  // Setting the same name again is accepted without a search.
  if (name != getName()) checkName(this, name, true);
}

void KvDbTextStyleTableRecordImpl::storeName(const KvString& name) {
  isShapeFile() ? restoreName(name) : KvDbSymbolTableRecordImpl::storeName(name);
}

// True for the style Standard and for the current style of the drawing. A style without a drawing
// is not needed.
static bool isNeededForTexts(const KvDbObjectId& style) {
  const KvDbDatabase* drawing = style.database();
  return drawing && (style == drawing->getTextStyleStandardId() || style == drawing->getTEXTSTYLE());
}

// Called at the end of dxfInFields() with the kind the style had before. If the kind did not
// change, or the style is not in a table yet, the ordinary rules apply.
void KvDbTextStyleTableRecordImpl::takeListedKindAndName(const KvString& name, bool wasShapeFile) {
  if (isShapeFile() == wasShapeFile || ownerId().isNull()) return KvDbSymbolTableRecordImpl::takeListedName(name);
  // A shape file that becomes a text style must get a name. In the other direction the name must
  // be empty, and the style must not be Standard or the current one, because texts cannot use
  // shapes as their font.
  if (!isShapeFile() && name.isEmpty()) throw KvError(eEmptyName);
  if (isShapeFile() && (!name.isEmpty() || isNeededForTexts(objectId()))) throw KvError(eInvalidInput);
  // Calls setName() after the kind has changed, so the name is checked by the rules of the new
  // kind.
  static_cast<KvDbTextStyleTableRecord*>(getObject())->setName(name);
}

bool KvDbTextStyleTableRecordImpl::mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule,
                                              const KvString& name, unsigned index, const KvString& prefix) {
  if (!isShapeFile()) return KvDbSymbolTableRecordImpl::mangleName(context, rule, name, index, prefix);
  if (rule == KvDb::kDrcPlainName) setKeyName(KvString());
  // With index 3, a bound shape file is called SHAPE$3$REF. For a merge of symbol tables the name
  // has no index, so several shape files may get the same one, which is allowed for them.
  if (rule == KvDb::kDrcXrefMangleName)
    setKeyName(context == KvDb::kDcSymTableMerge ? KvString(L"SHAPE|REF") : KvString().format(L"SHAPE$%u$REF", index));
  return true;
}

// Searches the dashes of the linetypes until one refers to the style. Linetypes without dashes
// cannot match.
static bool isUsedByLinetype(const KvDbObjectId& style) {
  const KvDbSymbolTablePtr linetypes = style.database()->getLinetypeTableId().safeOpenObject();
  for (const KvDbLinetypeTableRecordPtr linetype : linetypes->records())
    for (int dash = 0; !linetype.isNull() && dash < linetype->numDashes(); ++dash)
      if (linetype->shapeStyleAt(dash) == style) return true;
  return false;
}

// In DXF files, shape files have no name, so their xref can only be found through one of its linetypes. Otherwise, they
// belong to the drawing itself if it has a linetype that uses them, and are erased if not.
void KvDbTextStyleTableRecordImpl::adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) {
  // The base class goes first, because the xref it may find is what the next line asks for.
  KvDbSymbolTableRecordImpl::adjustXrefDependenceFromDXF(blockTable);
  const bool hasXref = !xRefBlockId(static_cast<KvDbSymbolTableRecord*>(getObject())).isNull();
  if (isShapeFile() && !hasXref && !isUsedByLinetype(objectId())) setErased(true);
}

bool KvDbTextStyleTableRecord::isShapeFile() const { return reading<Impl>(this)->isShapeFile(); }

void KvDbTextStyleTableRecord::setIsShapeFile(bool isShapes) {
  // A shape file may share its name with other shape files, a text style may not. So the name is
  // checked when the style becomes a text style, and before the change. The other direction
  // loosens the rule and needs no check.
  if (isShapeFile() && !isShapes) checkName(reading<Impl>(this), getName(), false);
  writing<Impl>(this)->setShapeFile(isShapes);
}

// The name of a shape file is not examined, as it may be empty or shared. For text styles, the
// second argument is not passed on: the base class gets false.
int KvDbTextStyleTableRecordImpl::verifyName(const KvString& name, bool) const {
  return isShapeFile() ? -1 : KvDbSymbolTableRecordImpl::verifyName(name, false);
}

// --- closing and erasing

// A new style gets the text height that was used last. A modified style has to load its fonts again.
void KvDbTextStyleTableRecord::subClose() {
  Impl* impl = implOf<Impl>(this);
  const KvDbDatabase* drawing = database();
  // A style without a drawing counts as loading, so the next line does not ask a null drawing for
  // its text size.
  const bool isLoading = !drawing || KvDbDatabaseState::getImpl(drawing)->isDatabaseLoading();
  // This replaces the prior size set by setDefaultVar(). Styles that come from a file keep the
  // size stored there.
  if (!isLoading && isNewObject() && !isUndoing() && !isErased()) impl->m_priorSize = drawing->getTEXTSIZE();
  // The next call of giFromDbTextStyle() sees this and loads the fonts again.
  if (isModified()) impl->setPreLoaded(false);
  KvDbSymbolTableRecord::subClose();
}

KvResult KvDbTextStyleTableRecord::subErase(bool erasing) {
  // Restoring an erased style and undo are not hindered, even for a style that texts need.
  const bool isNeeded = erasing && !isUndoing() && isNeededForTexts(objectId());
  return isNeeded ? eCannotBeErased : KvDbSymbolTableRecord::subErase(erasing);
}

// --- graphics

KvDbDatabase* KvDbTextStyleTableRecordImpl::fontDrawing() const {
  // A style from a resolved xref uses the drawing of that xref, so that its fonts are looked up
  // and its code page is taken there. If that drawing is not loaded, the drawing of the style
  // itself is used.
  const KvDbObjectId xref =
      isXrefResolved() ? xRefBlockId(static_cast<KvDbSymbolTableRecord*>(getObject())) : KvDbObjectId();
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(xref.openObject());
  return !block.isNull() && block->xrefDatabase() ? block->xrefDatabase() : database();
}

void giFromDbTextStyle(const KvDbTextStyleTableRecord* record, KvGiTextStyle& style) {
  if (!record) return style.loadStyleRec(nullptr);
  record->assertReadEnabled();
  Impl* impl = implOf<Impl>(record);
  // The record is const here, but loading changes its implementation. The lock comes before the
  // test of isPreLoaded() and lasts until the copy is made, so two threads do not load the same
  // style at once or copy one that is half loaded.
  const KvDbMTMutexAutoLock lock(impl, record->database());
  if (KvDbDatabase* drawing = impl->isPreLoaded() ? nullptr : impl->fontDrawing()) {
    impl->loadStyleRec(drawing);
    impl->setCodePage(drawing->getDWGCODEPAGE());
  }
  style = *impl;
  style.setStyleName(record->getName());
}

void giFromDbTextStyle(KvDbObjectId id, KvGiTextStyle& style) {
  // If the id does not lead to a text style, `style` is left as the caller passed it.
  if (const KvDbTextStyleTableRecordPtr record = KvDbTextStyleTableRecord::cast(id.openObject()); !record.isNull())
    giFromDbTextStyle(record, style);
}

KvGiTextStyle giTextStyleFromDb(const KvDbTextStyleTableRecord* record) {
  KvGiTextStyle style;
  giFromDbTextStyle(record, style);
  return style;
}

// For an id without a text style, the result is a style with default values.
KvGiTextStyle giTextStyleFromDb(const KvDbObjectId& id) {
  KvGiTextStyle style;
  giFromDbTextStyle(id, style);
  return style;
}

KvUInt32 KvDbTextStyleTableRecord::subSetAttributes(KvGiDrawableTraits* traits) const {
  const KvUInt32 flags = KvDbSymbolTableRecord::subSetAttributes(traits);
  if (const KvSmartPtr<KvGiTextStyleTraits> taker = KvGiTextStyleTraits::cast(traits); !taker.isNull())
    taker->setTextStyle(giTextStyleFromDb(this));
  return flags;
}

namespace {
// Getting the style this way loads its font if necessary. The result is null for text styles and
// for fonts that are not KvShxFont.
KvSmartPtr<KvShxFont> shapesOf(const KvDbObjectId& id) {
  const KvGiTextStyle style = giTextStyleFromDb(id);
  return style.isShapeFile() ? dynamic_cast<KvShxFont*>(style.loadedFont().get()) : nullptr;
}
} // namespace

// The result is 0 if the style gives no shapes. A dash without a shape also reports the number 0.
KvUInt16 KvDbTextStyleTableRecordImpl::shapeIndexByName(const KvDbObjectId& style, const KvString& name) {
  const KvSmartPtr<KvShxFont> shapes = shapesOf(style);
  return shapes.isNull() ? KvUInt16(0) : shapes->shapeNumber(name);
}

// The reverse of shapeIndexByName(), with an empty name if the style gives no shapes.
KvString KvDbTextStyleTableRecordImpl::shapeNameByIndex(const KvDbObjectId& style, KvUInt16 number) {
  const KvSmartPtr<KvShxFont> shapes = shapesOf(style);
  return shapes.isNull() ? KvString() : shapes->shapeName(number);
}
