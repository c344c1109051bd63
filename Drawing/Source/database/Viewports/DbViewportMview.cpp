// The group "MVIEW" in the extended data of viewports for "ACAD", in which files up to AC1014 store the view:
//
//   1000 "MVIEW"  1002 "{"  the items of mviewItems  1002 "{"  1003 for each frozen layer  1002 "}"  1002 "}"
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbNames.h"
#include "DbViewportImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include <bit>

namespace {

using MviewSource = KvDbViewportImpl::MviewSource;

// Begins the group as a 1000 item. takeMview searches for this string with that code, so writer
// and reader both depend on it.
constexpr const KvChar* kMviewKey = L"MVIEW";
// The size limit handed to the base class when storeMview and takeStoredMview rewrite the list
// themselves. Applications pass their own limit through setXData.
constexpr KvUInt32 kLargestStoredMview = 0x8000;

// The order of the items, for both writing and reading.
template<class Data, class Items> void mviewItems(Data& data, Items& items) {
  using Impl = KvDbViewportImpl;
  // Opens the group. The call at the end of this function opens the list of layers. Neither is
  // closed here: MviewWriter::write and MviewReader::read each add or expect the two closing
  // braces after the layers.
  items.brace();
  items.version();
  items(data.m_target, data.m_viewDirection, data.m_viewTwist);
  items.height(data.m_viewHeight);
  items(data.m_centerPoint.x, data.m_centerPoint.y, data.m_lensLength, data.m_frontClip, data.m_backClip);
  // Flags that share a mask travel as one number, shifted down to the lowest bit of the mask.
  items.bits(data.m_statusFlags, Impl::kPerspectiveOn | Impl::kFrontClipOn | Impl::kBackClipOn | Impl::kUcsFollowOn |
                                     Impl::kFrontClipNotAtEye);
  items(data.m_circleSides);
  items.bits(data.m_statusFlags, Impl::kFastZoom);
  items.bits(data.m_statusFlags, Impl::kIconVisible | Impl::kIconAtOrigin);
  // One item for each flag, in contrast to the two icon flags above, which share an item. Merging
  // them would shift every later item and make the reader fail on the codes or take wrong values.
  for (const KvUInt32 bit : {Impl::kSnapOn, Impl::kGridOn, Impl::kSnapIsometric}) items.bits(data.m_statusFlags, bit);
  items(data.m_snapIsoPair, data.m_snapAngle, data.m_snapBasePoint.x, data.m_snapBasePoint.y);
  items.spacing(data.m_snapIncrement);
  items(data.m_gridIncrement.x, data.m_gridIncrement.y);
  items.bits(data.m_statusFlags, Impl::kHidesLines);
  items.brace();
}

// Appends items to a chain and remembers only its last link, so whoever creates a writer has to
// hold on to the first item.
class MviewWriter {
public:
  // Returns the whole group, without the name of the application.
  static KvResBufPtr write(const KvDbViewportImpl& data, bool layersByHandle) {
    // Keeps the head of the chain alive and reachable while m_pLast moves on; it is also the
    // result.
    const KvResBufPtr key = KvResBuf::newRb(1000, kMviewKey);
    MviewWriter items(key);
    mviewItems(data, items);
    for (const KvDbObjectId& id : data.m_frozenLayers.ids()) items.layer(id, layersByHandle);
    items.add(1002, L"}");
    items.add(1002, L"}");
    return key;
  }

  // The fold over the comma operator evaluates from left to right, so the items are in the order
  // of the arguments.
  template<class... Values> void operator()(const Values&... values) { (item(values), ...); }
  void brace() { add(1002, L"{"); }
  void version() { item(KvUInt16(16)); }
  void height(double value) { item(value); }
  void spacing(const KvGeVector2d& value) { (*this)(value.x, value.y); }
  // With a mask of 0x30, a word of 0x25 gives 0x20 and, shifted by 4 places, the item 2. A mask of
  // one bit gives 0 or 1.
  void bits(KvUInt32 word, KvUInt32 mask) { item(static_cast<KvUInt16>((word & mask) >> std::countr_zero(mask))); }

private:
  explicit MviewWriter(KvResBuf* key) : m_pLast(key) {}
  template<class T> void add(int code, const T& value) { m_pLast = m_pLast->setNext(KvResBuf::newRb(code, value)); }
  void item(double value) { add(1040, value); }
  void item(KvUInt16 value) { add(1070, value); }
  void item(const KvGePoint3d& value) { add(1010, value); }
  void item(const KvGeVector3d& value) { add(1010, value); }
  // A layer that cannot be opened gets no item, so the list may be shorter than the set of frozen
  // layers. The name is written in both cases; byHandle adds the handle to the same item, and the
  // reader then looks only at the handle.
  void layer(const KvDbObjectId& id, bool byHandle) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(id.openObject());
    if (layer.isNull()) return;
    add(1003, layer->getName());
    if (byHandle) m_pLast->setHandle(layer->getDbHandle());
  }

  KvResBufPtr m_pLast;
};

// Walks along the chain with m_pNext and stores each value in the viewport at once. A missing or
// unexpected code ends the walk with an exception, and the values read up to then stay in the
// viewport.
class MviewReader {
public:
  // Reads all valid values. Returns the items that follow the group, or null if the group is damaged.
  static KvResBufPtr read(KvResBuf* key, KvDbViewportImpl& data, MviewSource source, bool layersByHandle) {
    MviewReader items(key, source);
    try {
      mviewItems(data, items);
      items.layers(data, layersByHandle);
      items.closingBrace();
      items.closingBrace();
    } catch (const KvError_InvalidResBuf&) {
      // Makes takeMview cut the list at the key, dropping what follows. An intact group at the
      // very end of the list gives null as well, so callers cannot tell the two cases apart.
      return nullptr;
    }
    return items.m_pNext;
  }

  template<class... Values> void operator()(Values&... values) { (item(values), ...); }
  void brace() { take(1002); }
  void version() { take(1070); }
  // The item is consumed even if its value is refused, which keeps the walk in step. From kHost
  // any finite height is taken, including 0 and negative ones; other sources must give more than
  // 1e-10.
  void height(double& value) {
    const double read = take(1040)->getDouble();
    if (std::isfinite(read) && (read > 1e-10 || m_source == MviewSource::kHost)) value = read;
  }
  // Both sides are taken or neither. The pair (-0.5, 0.5) is accepted from kHost, where only the
  // size of each side counts, but refused from other sources. A side of 0 is refused from all of
  // them.
  void spacing(KvGeVector2d& value) {
    KvGeVector2d read;
    (*this)(read.x, read.y);
    const auto isTaken = [this](double side) {
      return std::isfinite(side) && (m_source == MviewSource::kHost ? std::fabs(side) : side) > 1e-10;
    };
    if (isTaken(read.x) && isTaken(read.y)) value = read;
  }
  // The inverse of the writer's bits; flags outside the mask keep their state. With a mask of
  // 0x30, the item 2 becomes 0x20, and 7 becomes 0x70, cut to 0x30. For a mask of one bit, any
  // value but 0 sets it: without that test, 2 would be shifted past the mask and lost.
  void bits(KvUInt32& word, KvUInt32 mask) {
    // The cast to 16 bits without sign keeps a negative item from filling the upper half of the
    // word.
    const KvUInt32 read = static_cast<KvUInt16>(take(1070)->getInt16());
    word = (word & ~mask) | (((std::has_single_bit(mask) ? read != 0 : read) << std::countr_zero(mask)) & mask);
  }

private:
  MviewReader(const KvResBuf* key, MviewSource source) : m_pNext(key->next()), m_source(source) {}
  bool nextIs(int code) const { return !m_pNext.isNull() && m_pNext->restype() == code; }
  // Checks the code before moving on, so m_pNext still points to the offending item when this
  // throws. The end of the chain counts as a wrong code.
  KvResBufPtr take(int code) {
    if (!nextIs(code)) throw KvError_InvalidResBuf();
    return std::exchange(m_pNext, m_pNext->next());
  }
  void item(double& value) { value = take(1040)->getDouble(); }
  void item(KvUInt16& value) { value = static_cast<KvUInt16>(take(1070)->getInt16()); }
  void item(KvGePoint3d& value) { value = take(1010)->getPoint3d(); }
  void item(KvGeVector3d& value) { value = take(1010)->getVector3d(); }

  void layers(KvDbViewportImpl& data, bool byHandle) {
    KvDbDatabase* drawing = data.database();
    // The names stay unread in this case; closingBrace skips them.
    if (!drawing || data.isKvDbObjectIdsInFlux()) return; // its ids and the names may belong to different drawings
    const KvDbLayerTablePtr table = drawing->getLayerTableId().safeOpenObject();
    KvDbObjectIdArray frozen;
    while (nextIs(1003)) {
      const KvResBufPtr name = take(1003);
      const KvDbObjectId id = byHandle ? drawing->getKvDbObjectId(name->getHandle()) : table->getAt(name->getString());
      if (!id.isErased()) frozen.append(id);
    }
    // The list from kHost replaces the frozen layers, while lists from other sources are applied
    // without clearing the present ones.
    if (m_source == MviewSource::kHost) data.m_frozenLayers = {};
    data.freezeLayers(frozen);
  }

  // Passes over items up to the next brace, such as layers that were left unread or values after
  // the known ones. An opening brace found there, or the end of the chain, counts as damage.
  void closingBrace() {
    while (!m_pNext.isNull() && !nextIs(1002)) m_pNext = m_pNext->next();
    if (take(1002)->getString() != L"}") throw KvError_InvalidResBuf();
  }

  KvResBufPtr m_pNext;
  const MviewSource m_source;
};

// Removes the group from the list and stores its values in the viewport. Returns false if there is no group.
bool takeMview(KvResBufPtr& list, KvDbViewportImpl& data, MviewSource source, bool layersByHandle) {
  KvResBufPtr key, previous;
  if (!kvdbFindKeyedResBuf(list, key, previous, kMviewKey, 1000)) return false;
  // Has to come before the reading, which writes straight into the members of the viewport.
  if (data.isDBRO()) data.getObject()->assertWriteEnabled();
  const KvResBufPtr rest = MviewReader::read(key, data, source, layersByHandle);
  // Without a predecessor the key was the head of the list, so the list itself must start at the
  // rest.
  if (previous.isNull())
    list = rest;
  else
    previous->setNext(rest);
  return true;
}

KvResBufPtr acadName() { return KvResBuf::newRb(1001, KvString(regAppAcadName)); }

} // namespace

// --- for applications

KvResBufPtr KvDbViewportImpl::xData(const KvChar* appName, bool treatLayerNameAsHandle) const {
  // The base class holds the extended data without the view; the group is made from the members on
  // each call. A null or empty appName asks for all applications.
  KvResBufPtr list = KvDbEntityImpl::xData(appName, treatLayerNameAsHandle);
  if (appName && *appName && KvString(regAppAcadName).iCompare(appName) != 0) return list;
  KvResBufPtr name, previous;
  if (!kvdbFindKeyedResBuf(list, name, previous, regAppAcadName, 1001)) {
    name = acadName();
    // Puts the new name in front: exchange makes it the head of the list and returns the former
    // head, which becomes its successor.
    name->setNext(std::exchange(list, name));
  }
  name->insert(MviewWriter::write(*this, treatLayerNameAsHandle));
  return list;
}

void KvDbViewportImpl::setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                                bool) {
  // A temporary head, so that the first copy needs no special case. The items are copied because
  // takeMview relinks the list, and the caller's chain must stay as it is.
  const KvResBufPtr head = KvResBuf::newRb();
  for (KvResBufPtr last = head; chain; chain = chain->next()) last = last->setNext(KvResBufPtr(chain->clone()));
  KvResBufPtr list = head->next();
  takeMview(list, *this, MviewSource::kHost, treatLayerNameAsHandle);
  // If nothing is left, as with an empty chain, the base class is not called and its data stay.
  if (!list.isNull()) KvDbEntityImpl::setXData(list, treatLayerNameAsHandle, maxSize, appsAsIds, false);
}

bool KvDbViewportImpl::hasXData(KvDb::DwgVersion version, int filerType) const {
  // For this filer there is always something to write, since xData adds the group even if the base
  // class has no data.
  return filerType == KvDbFiler::kBagFiler || KvDbEntityImpl::hasXData(version, filerType);
}

void KvDbViewportImpl::dxfOutXData(KvDbDxfFiler* filer) const {
  if (filer->filerType() != KvDbFiler::kBagFiler) return KvDbEntityImpl::dxfOutXData(filer);
  for (KvResBufPtr item = xData(nullptr, false); !item.isNull(); item = item->next()) filer->writeRb(item);
}

// Lists of values contain the view twice: in groups and in the extended data. If the groups change it, they count.
void KvDbViewportImpl::dxfInXData(KvDbDxfFiler* filer, bool clearFirst) {
  const bool isList = filer->filerType() == KvDbFiler::kBagFiler;
  // Taken before the groups are read, to find out in the later call, without clearFirst, whether
  // they changed the view.
  if (isList && clearFirst) m_viewBeforeList = MviewWriter::write(*this, true); // the groups follow
  KvDbEntityImpl::dxfInXData(filer, clearFirst);
  if (!isList || clearFirst) return;
  // Must be taken before takeStoredMview, which overwrites the members. If the height was 10, the
  // groups set 20 and the extended data say 15, the chains differ and 20 is restored. Had the
  // groups left it at 10, the chains would be equal and 15 would stay. Handles are included so
  // that layers can be found again by them.
  const KvResBufPtr before = std::exchange(m_viewBeforeList, nullptr), listed = MviewWriter::write(*this, true);
  takeStoredMview(MviewSource::kHost);
  if (kvdbCompareRbChains(before, listed)) return;
  const KvUInt16 snapIsoPair = m_snapIsoPair; // has no group, and comes from the extended data
  MviewReader::read(listed, *this, MviewSource::kHost, true);
  m_snapIsoPair = snapIsoPair;
}

// --- for files

void KvDbViewportImpl::storeMview() {
  KvResBufPtr list = KvDbEntityImpl::xData(regAppAcadName, false);
  if (list.isNull()) list = acadName();
  // Appends to the data that the base class already holds for this application. The call below
  // goes to the base class because this class's own setXData would take the group out again.
  list->last()->setNext(MviewWriter::write(*this, false));
  KvDbEntityImpl::setXData(list, false, kLargestStoredMview, false, false);
}

void KvDbViewportImpl::takeStoredMview(MviewSource source) {
  KvResBufPtr list = KvDbEntityImpl::xData(regAppAcadName, false);
  // Stores the list without the group once the members hold the view. If it stayed, xData would
  // return the view twice.
  if (takeMview(list, *this, source, false)) KvDbEntityImpl::setXData(list, false, kLargestStoredMview, false, false);
}
