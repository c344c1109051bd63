// The dimension, multiline, leader and table styles of a drawing, as far as the database module uses them. Their
// classes are in the entity module.
#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDimStyleTableRecordImpl.h"
#include "DbDwgClassMap.h"
#include "DbEntitiesModule.h"
#include "DbMlineStyle.h"
#include "DbSymUtl.h"
#include "DbUtils.h"
#include "Objects/JoiningDrawings.h"
#include "Undo/AllOrNothing.h"
#include "Variables/DbDrawingSettings.h"
#include "Variables/SysVarValidator.h"
#include <cfloat>

using DimStyleImpl = KvDbDimStyleTableRecordImpl;

// --- the standard styles

KvDbObjectId kvdbAddStandardDimStyle(KvDbDatabase* database, KvDb::MeasurementValue measurement) {
  const KvDbDimStyleTableRecordPtr style = KV_CREATE_OF_MODULE(KvDbDimStyleTableRecord);
  style->setName(KvDbSymUtil::dimStyleStandardName(measurement));
  implOf<DimStyleImpl>(style)->setDefaultVar(measurement);
  // The defaults are chosen by the measurement system alone, so the text style, which is an id in
  // this drawing, has to be set separately.
  implOf<DimStyleImpl>(style)->setDimtxsty(database->getTextStyleStandardId());
  return KvDbSymbolTablePtr(database->getDimStyleTableId().safeOpenObject(KvDb::kForWrite))->add(style);
}

KvDbObjectId KvDbDatabase::getDimStyleStandardId() const {
  const KvDbSymbolTablePtr table = getDimStyleTableId().openObject();
  // Takes the first record of the table whatever its name, unlike KvDbSymUtil::dimStyleStandardId,
  // which looks for the name that belongs to MEASUREMENT. Without a table or a record the id is
  // null.
  const KvDbSymbolTableIteratorPtr first = table.isNull() ? nullptr : table->newIterator();
  return first.isNull() || first->done() ? KvDbObjectId() : first->getRecordId();
}

KvDbObjectId KvDbSymUtil::dimStyleStandardId(const KvDbDatabase* database) {
  return database ? getDimStyleId(dimStyleStandardName(database->getMEASUREMENT()), database) : KvDbObjectId();
}

KvDbMlineStylePtr KvDbUtils::createDefaultMlineStyle(const KvDbObjectId& linetypeId) {
  const KvDbMlineStylePtr style = KV_CREATE_OF_MODULE(KvDbMlineStyle);
  style->setName(standardStr);
  // The two lines lie 0.5 to either side of the axis, so they are 1 apart. The style is only
  // returned, and adding it to a dictionary is left to the caller.
  for (const double offset : {0.5, -0.5}) style->addElement(offset, KvCmColor(KvCmEntityColor::kByLayer), linetypeId);
  return style;
}

KvDbObjectId KvDbSymUtil::MLineStyleStandardId(const KvDbDatabase* database) {
  if (!database) return KvDbObjectId();
  const KvDbDictionaryPtr styles = database->getMLStyleDictionaryId(true).safeOpenObject();
  // An empty dictionary is an error, whereas a null database just gives a null id.
  if (styles->numEntries() == 0) throw KvError(eNotAvailable);
  return styles->getAt(standardStr);
}

KvDbObjectId KvDbDatabase::tablestyle() const {
  const KvDbDatabasePtr kept(const_cast<KvDbDatabase*>(this));
  // The module gets a database it can change, so even this const getter may alter the drawing. The
  // id is read afterwards in order to return what the module may have set. With the core only, the
  // stored id is returned as it is.
  if (!usingCoreOnly()) kvdbEntitiesModule().ensureDefaultTableStyle(kept);
  return getCTABLESTYLE();
}

KvDbObjectId KvDbDatabase::mleaderstyle() const {
  const KvDbDatabasePtr kept(const_cast<KvDbDatabase*>(this));
  if (!usingCoreOnly()) kvdbEntitiesModule().ensureDefaultMLeaderStyle(kept, 0);
  return getCMLEADERSTYLE();
}

// --- copying values between dimension styles and header variables

void KvDbDatabase::setDimstyleData(const KvDbDimStyleTableRecord* style) {
  if (!style) throw KvError(eNullObject);
  const KvDbDatabasePtr kept(this);
  KvDimensionInfo values;
// The list expands KV_DIM once for each variable and has to undefine it at its end, as it is
// defined anew for the next pass. All values are checked in this first pass, so a check that
// throws leaves the header variables as they were.
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  values.setDim##N(style->dim##N());                                                                                   \
  KvSysVarValidator<T>(this, L"dim" #N, values.dim##N()).Check;
#include "Variables/DimensionVariables.def"
  kvdbUnlessRefused(this, [&] {
#define KV_DIM(N, ...) setDim##N(values.dim##N());
#include "Variables/DimensionVariables.def"
  });
}

void KvDbDatabase::setDimstyleData(KvDbObjectId style) {
  // The temporary smart pointer lives until the call has returned, so the style stays open while
  // its values are read.
  setDimstyleData(KvDbDimStyleTableRecordPtr(style.safeOpenObject()).get());
}

static void setDimStyleRecordData(KvDbDimStyleTableRecord* style, KvDimensionInfo values) {
  if (!style) throw KvError(eNullObject);
  DimStyleImpl* impl = writing<DimStyleImpl>(style);
// This needs the old values of the style beside the new ones, so it must come before the
// assignment below.
#define KV_DIM(N, ...) values.setDim##N(kvdbValueTakenOver(style, values.dim##N(), impl->dim##N()));
#include "Variables/DimensionVariables.def"
  // Assigns the dimension variables only; the name and the other data of the table record are not
  // part of this base class. The unused ids are dropped afterwards, when the new values are in
  // place.
  static_cast<KvDimensionInfo&>(*impl) = values;
  impl->forgetUnusedIds();
}

void KvDbDatabase::getDimstyleData(KvDbDimStyleTableRecord* style) const {
  setDimStyleRecordData(style, KvDbDrawingSettings::of(this));
}

// --- children of a dimension style

static const KvChar* childSuffixOf(const KvRxClass* cls) {
  constexpr struct {
    const KvChar* suffix;
    int dwgTypes[2];
    const KvChar* className = nullptr;
  } kFamilies[] = {{L"$0", {22, 21}, L"AcDbArcDimension"},         {L"$2", {24, 23}}, {L"$3", {26, 26}},
                   {L"$4", {25, 25}, L"AcDbRadialDimensionLarge"}, {L"$6", {20, 20}}, {L"$7", {45, 46}}};
  // A place in the class table can be null, and a null class would be taken for a match with it.
  if (!cls) return nullptr;
  // Classes are compared for identity, so a class merely derived from one of these gets no suffix.
  // A family with a single number has it twice.
  for (const auto& [suffix, types, name] : kFamilies)
    if (cls == g_kvDbRegistredDwgClasses[types[0]] || cls == g_kvDbRegistredDwgClasses[types[1]] ||
        (name && cls == kvdbClassByName(name)))
      return suffix;
  return nullptr;
}

static KvDbObjectId siblingOf(const KvDbDimStyleTableRecord* style, const KvString& name) {
  const KvDbDimStyleTablePtr table = KvDbDimStyleTable::cast(style->ownerId().openObject());
  // A style that is not owned by a dimension style table has no siblings, so the result is null.
  return table.isNull() ? KvDbObjectId() : table->getAt(name);
}

KvDbObjectId KvDbDatabase::getDimstyleChildId(const KvRxClass* dimensionClass, const KvDbObjectId& parentStyle) const {
  const KvDbDimStyleTableRecordPtr parent = parentStyle.openObject();
  if (parent.isNull()) return KvDbObjectId();
  const KvChar* suffix = childSuffixOf(dimensionClass);
  KV_ASSERT_ONCE(suffix && "Unknown Dimension class");
  // For a parent named ISO-25 and the class AcDbRadialDimensionLarge this looks for ISO-25$4.
  return suffix ? siblingOf(parent, parent->getName() + suffix) : KvDbObjectId();
}

KvDbObjectId KvDbDatabase::getDimstyleParentId(const KvDbObjectId& childStyle) const {
  const KvDbDimStyleTableRecordPtr child = childStyle.openObject();
  if (child.isNull()) return KvDbObjectId();
  const KvString name = child->getName(); // that of a parent may contain the mark too, as in "Site$0$Plan"
  const int mark = name.reverseFind(L'$');
  // The last mark must have a name before it and exactly one digit after it. ISO-25$4 has its mark
  // at 6 and a length of 8, so the parent is ISO-25. In Site$0$Plan the last mark is also at 6,
  // but the length is 11, so this is no child; Site$0$Plan$2 is one, with the parent Site$0$Plan.
  // The length is tested before the digit is read.
  const bool isChild = mark > 0 && name.getLength() == mark + 2 && name[mark + 1] >= L'0' && name[mark + 1] <= L'9';
  return isChild ? siblingOf(child, name.left(mark)) : KvDbObjectId();
}

KvResult KvDbDatabase::getDimstyleChildData(const KvRxClass* dimensionClass, KvDbDimStyleTableRecord* values,
                                            KvDbObjectId& style) const {
  const KvDbObjectId childId = getDimstyleChildId(dimensionClass, getDIMSTYLE());
  // Without a child for this class, the current style itself is reported and the values in use are
  // passed on unchanged.
  style = childId.isNull() ? getDIMSTYLE() : childId;
  // This is a copy, so mixing in the values of the child does not touch the header variables.
  KvDimensionInfo inUse = KvDbDrawingSettings::of(this);
  if (!childId.isNull()) {
    const KvDbDimStyleTableRecordPtr parent = getDIMSTYLE().safeOpenObject(), child = childId.safeOpenObject();
// A value that differs from the parent is an override and wins over the child. If the parent has
// 2.5 and the child 3.5, then 2.5 in use becomes 3.5, while 5 in use stays 5.
#define KV_DIM(N, ...)                                                                                                 \
  if (inUse.dim##N() == parent->dim##N()) inUse.setDim##N(child->dim##N());
#include "Variables/DimensionVariables.def"
  }
  setDimStyleRecordData(values, inUse);
  return eOk;
}
