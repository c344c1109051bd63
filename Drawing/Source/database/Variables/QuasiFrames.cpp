// Whether images, underlays, clips and wipeouts show their frames: 0 no, 1 yes, 2 yes but not in plots. FRAME sets all
// of them except OLEFRAME, and becomes 3 when one of them is set separately.
#include "DbClassList.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbNames.h"
#include "DbRasterVariables.h"
#include "DbWipeoutVariables.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "KvAssert.h"
#include "QuasiVariable.h"

// --- the objects with the variables of images and wipeouts, whose classes are in another module

namespace {

constexpr KvChar kRasterClass[] = L"AcDbRasterVariables", kWipeoutClass[] = L"AcDbWipeoutVariables";

KvDbDictionaryPtr namedObjectsOf(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead) {
  return database->getNamedObjectsDictionaryId().safeOpenObject(mode);
}

// The cast by name is what tests the class; static_cast tests nothing. Callers must therefore pass
// the name that belongs to T.
template<class T> KvSmartPtr<T> asVariables(const KvDbObjectPtr& object, const KvChar* className) {
  return static_cast<T*>(kvdbCastByClassName(object, className).get());
}

KvInt16 imageUnitsOf(KvDb::UnitsValue units) {
  // Units 0 to 10 have a different order in the image variables and are translated by position: 1
  // becomes 5, 4 becomes 1 and 10 becomes 7. Units 11 to 20 keep their number, so 12 stays 12.
  constexpr KvInt16 kOtherOrder[] = {0, 5, 6, 8, 1, 2, 3, 4, 9, 10, 7};
  // Must come before the table is used: it keeps negative values from becoming an index. Unknown
  // units such as 25 become 0.
  if (units < 0 || units > 20) return 0;
  return units < std::ssize(kOtherOrder) ? kOtherOrder[units] : static_cast<KvInt16>(units);
}

// No undo record is written, even if the object is created for a change. Otherwise redo could restore it after a getter
// has created another one.
KvDbObjectId addRasterVariables(const KvDbDatabase* database) {
  // This has to be a named object, so that it exists until the dictionary has been changed. A
  // temporary would end on this line.
  const KvDbDerivedWrite derived(database);
  const auto made = asVariables<KvDbRasterVariables>(kvdbCreateByClassName(kRasterClass), kRasterClass);
  made->setImageUnits(imageUnitsOf(database->getINSUNITS()));
  return namedObjectsOf(database, KvDb::kForWrite)->setAt(ACAD_IMAGE_VARS, made);
}

// Returns null if a new object must be created.
KvDbWipeoutVariablesPtr findWipeoutVariables(const KvDbDatabase* database, KvDb::OpenMode mode) {
  // An entry whose object is erased counts as absent, and openWipeoutVariables then replaces it
  // when it is to write.
  const KvDbObjectId id = namedObjectsOf(database)->getAt(ACAD_WIPEOUT_VARS);
  return id.isErased() ? nullptr : asVariables<KvDbWipeoutVariables>(id.safeOpenObject(mode), kWipeoutClass);
}

} // namespace

// Opens the object listed in the named objects dictionary, and adds it first if it is not listed.
// This also happens for kForRead, so the first reading of a raster variable can change the
// database.
KvDbRasterVariablesPtr openRasterVariables(const KvDbDatabase* database, KvDb::OpenMode mode) {
  KV_ASSERT_TEXT_ONCE(database, "pDatabase");
  if (!database) return nullptr;
  KvDbObjectId id = KvDbDictionaryImpl::listedAt(namedObjectsOf(database), ACAD_IMAGE_VARS);
  if (id.isNull()) id = addRasterVariables(database);
  return asVariables<KvDbRasterVariables>(id.openObject(mode), kRasterClass);
}

// Unlike openRasterVariables, this creates the object only for kForWrite. When reading, the caller
// gets null if there is none and must be ready for that.
KvDbWipeoutVariablesPtr openWipeoutVariables(const KvDbDatabase* database, KvDb::OpenMode mode) {
  KV_ASSERT_TEXT_ONCE(database, "pDatabase");
  if (!database) return nullptr;
  const KvDbWipeoutVariablesPtr found = findWipeoutVariables(database, mode);
  if (!found.isNull() || mode != KvDb::kForWrite) return found;
  const KvDbObjectPtr made = kvdbCreateByClassName(kWipeoutClass);
  namedObjectsOf(database, mode)->setAt(ACAD_WIPEOUT_VARS, made);
  return asVariables<KvDbWipeoutVariables>(made, kWipeoutClass);
}

namespace KvByName {
namespace {

// --- single frames

struct ImageFrame {
  using Raster = KvDbRasterVariables;
  // Reduces the stored states to the three values of the variable. Frames above and below the
  // image both read as 1, an invalid state as 0. If the object cannot be had, the value is the
  // same as for kFrameAbove, which is 1.
  static KvInt16 get(const KvDbDatabase* database) {
    const KvDbRasterVariablesPtr variables = openRasterVariables(database, KvDb::kForRead);
    switch (variables.isNull() ? Raster::kFrameAbove : variables->imageFrame()) {
    case Raster::kFrameInvalid:
    case Raster::kFrameOff: return 0;
    case Raster::kFrameAbove:
    case Raster::kFrameBelow: return 1;
    case Raster::kFrameNotPlotted: return 2;
    }
    // Only a stored number outside the cases above leads here. It is reported once and read as 1.
    KV_FAIL_ONCE();
    return 1;
  }
  // The value does not matter here. Opening the object for writing, and creating it if needed,
  // brings up a possible error before the first notification.
  static void check(KvDbDatabase* database, const KvChar*, int) { writable(database); }
  static void set(KvDbDatabase* database, KvInt16 frame) {
    // `frame` is used as an index, so it must be from 0 to 2. SingleFrame and AllFrames both
    // ensure this through InRange.
    constexpr Raster::Frame kStored[] = {Raster::kFrameOff, Raster::kFrameAbove, Raster::kFrameNotPlotted};
    const KvDbRasterVariablesPtr variables = writable(database);
    // The value 1 stands for two stored states, so a frame below the image is left as it is. For
    // IMAGEFRAME, Quasi already skips equal values, but AllFrames calls this function directly:
    // setting FRAME to 1 would otherwise turn kFrameBelow into kFrameAbove.
    if (frame != 1 || variables->imageFrame() != Raster::kFrameBelow) variables->setImageFrame(kStored[frame]);
  }

private:
  // Turns a missing object into an exception, so that set can use the result without a test.
  static KvDbRasterVariablesPtr writable(const KvDbDatabase* database) {
    const KvDbRasterVariablesPtr variables = openRasterVariables(database, KvDb::kForWrite);
    if (variables.isNull()) throw KvError(eNullObject);
    return variables;
  }
};

struct WipeoutFrame : Member<&KvDbDatabase::getWIPEOUTFRAME> {
  static void check(KvDbDatabase* database, const KvChar*, int) { // throws the same errors as the change
    // The object made here is dropped at once and is not entered in the dictionary; set makes the
    // one that is kept.
    if (findWipeoutVariables(database, KvDb::kForWrite).isNull()) kvdbCreateByClassName(kWipeoutClass);
  }
  static void set(KvDbDatabase* database, KvInt16 frame) {
    // The value is kept in two places. The database has the full number, which the getter reads,
    // while the object only learns whether the frame is shown: 1 and 2 are the same to it.
    database->setWIPEOUTFRAME(frame);
    openWipeoutVariables(database, KvDb::kForWrite)->setShowFrame(frame != 0, false);
  }
};

using DwfFrame = Member<&KvDbDatabase::getDWFFRAME, &KvDbDatabase::setDWFFRAME>;
using DgnFrame = Member<&KvDbDatabase::getDGNFRAME, &KvDbDatabase::setDGNFRAME>;
using PdfFrame = Member<&KvDbDatabase::getPDFFRAME, &KvDbDatabase::setPDFFRAME>;
using ClipFrame = Member<&KvDbDatabase::getXCLIPFRAME, &KvDbDatabase::setXCLIPFRAME>;
using CloudFrame = Member<&KvDbDatabase::getPOINTCLOUDCLIPFRAME, &KvDbDatabase::setPOINTCLOUDCLIPFRAME>;

// Adds to a source the range 0 to 2 and the step that marks FRAME as mixed. AllFrames uses the
// bare sources, so setting all of them does not pass through here.
template<class Source> struct SingleFrame : InRange<0, 2, Source> {
  static void set(KvDbDatabase* database, ValueOf<Source> frame) {
    constexpr KvInt16 kEachItsOwn = 3;
    Source::set(database, frame);
    database->setFRAME(kEachItsOwn);
  }
};

struct OleFrame { // an entry of the variable dictionary, which is removed for the default value
  static constexpr KvChar kName[] = L"OLEFRAME";
  static constexpr KvInt8 kDefault = 2;

  static KvInt8 get(const KvDbDatabase* database) {
    const KvDbDictionaryVarPtr variable = kvDbGetDictionaryVar(database, kName, KvDb::kForRead);
    // Stays at the default if the dictionary has no entry, which is how the value 2 is normally
    // stored.
    int frame = kDefault;
    if (!variable.isNull()) variable->valueAs(frame);
    return static_cast<KvInt8>(frame);
  }
  static void set(KvDbDatabase* database, KvInt8 frame) {
    const KvDbDictionaryVarPtr variable = kvDbGetDictionaryVar(database, kName, KvDb::kForWrite);
    if (frame != kDefault) return variable->setValue(int{frame});
    // Only reached for the value 2 when get has returned something else, as Quasi skips equal
    // values. So there is an entry to remove.
    KvDbDictionaryPtr(variable->ownerId().safeOpenObject(KvDb::kForWrite))->remove(kName);
    (void)variable->erase(); // it is no longer referenced
  }
};

// --- all frames together

template<class... Sources> struct AllFrames : Member<&KvDbDatabase::getFRAME> {
  // Runs the checks of all sources before the first one is changed, so a value refused by one of
  // them leaves the others as they were. 3 can be read but not set: it is outside the range,
  // unless FRAME is 3 already and Quasi returns early.
  static void check(KvDbDatabase* database, const KvChar* name, int frame) {
    (InRange<0, 2, Sources>::check(database, name, frame), ...);
  }
  // The sources are set directly and not through their own Quasi types, so changeQuasi runs once,
  // for FRAME.
  static void set(KvDbDatabase* database, KvInt16 frame) {
    (Sources::set(database, static_cast<ValueOf<Sources>>(frame)), ...);
    // Stores the common value, which is from 0 to 2 and so replaces a 3 left by SingleFrame.
    database->setFRAME(frame);
  }
};

} // namespace

void registerFrameVars() {
  using PlainByte = Form<KvInt8, KvInt8_to_resbuf>;
  // The order of the sources is also the order in which they are checked and set.
  enterQuasi<L"FRAME", Int, AllFrames<ImageFrame, DwfFrame, DgnFrame, PdfFrame, ClipFrame, WipeoutFrame, CloudFrame>>();
  enterQuasi<L"IMAGEFRAME", Int, SingleFrame<ImageFrame>>();
  enterQuasi<L"DWFFRAME", PlainByte, SingleFrame<DwfFrame>>();
  enterQuasi<L"DGNFRAME", PlainByte, SingleFrame<DgnFrame>>();
  enterQuasi<L"PDFFRAME", Int, SingleFrame<PdfFrame>>();
  enterQuasi<L"XCLIPFRAME", Int, SingleFrame<ClipFrame>>();
  enterQuasi<L"WIPEOUTFRAME", Int, SingleFrame<WipeoutFrame>>();
  enterQuasi<L"POINTCLOUDCLIPFRAME", Int, SingleFrame<CloudFrame>>();
  // Without SingleFrame, because OLEFRAME does not belong to the group: setting it leaves FRAME
  // unchanged.
  enterQuasi<L"OLEFRAME", PlainByte, InRange<0, 2, OleFrame>>();
}

} // namespace KvByName
