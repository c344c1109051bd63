/*
 * Implements named views and the table that holds them. Paper space, UCS, camera and live section
 * are kept in the Impl and reached through reading and writing, while category, layer state,
 * layout and viewport association are items of one xrecord, which store changes and valueIn reads.
 * The thumbnail and the annotation scale have xrecords of their own. On closing, subClose passes a
 * new or changed view to the camera module, or erases the camera of an erased view.
 */
#include "DbViewTable.h"

#include "Module/ClassTable.h"
#include "DbCameraModule.h"
#include "DbDictionary.h"
#include "Database/DbDatabaseState.h"
#include "DbLayout.h"
#include "DbScale.h"
#include "DbViewTableRecordImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "KvRxDynamicLinker.h"
#include "Scales/DbDrawingScales.h"
#include "Objects/ObjectAudit.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbViewTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"VIEW"; }
  bool isValidRecordClass(const KvRxClass* cls) const override {
    return cls && cls->isDerivedFrom(KvDbViewTableRecord::desc());
  }
};
KV_DB_DEFINE_OBJECT(KvDbViewTable, KvDbAbstractViewTable);
KV_DB_DEFINE_OBJECT(KvDbViewTableRecord, KvDbAbstractViewTableRecord);

using View = KvDbViewTableRecord;

bool View::isPaperspaceView() const { return !reading<Impl>(this)->isModelSpaceView(); }
void View::setIsPaperspaceView(bool on) { writing<Impl>(this)->setPaperSpace(on); }
bool View::isUcsAssociatedToView() const { return reading<Impl>(this)->m_ucsFlag; }
void View::disassociateUcsFromView() { writing<Impl>(this)->m_ucsFlag = false; }
KvDbObjectId View::camera() const { return reading<Impl>(this)->m_cameraId; }
void View::setCamera(const KvDbObjectId& camera) {
  const KvDbObjectId own = kvdbCheckedReference(this, camera, kClassOfOtherModule);
  writing<Impl>(this)->m_cameraId = own;
}
bool View::isCameraPlottable() const { return reading<Impl>(this)->m_isCameraPlottable; }
void View::setIsCameraPlottable(bool on) { writing<Impl>(this)->m_isCameraPlottable = on; }
KvDbObjectId View::liveSection() const { return reading<Impl>(this)->m_liveSectionId; }
void View::setLiveSection(const KvDbObjectId& section) {
  const KvDbObjectId own = kvdbCheckedReference(this, section, kClassOfOtherModule);
  writing<Impl>(this)->m_liveSectionId = own;
}

void KvDbViewTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbAbstractViewTableRecordImpl::audit(audit);
  audit.checkFinite({&m_centerPoint.x, &m_centerPoint.y});
  // The lens is reset only if report returns true. Only paper-space views can get here, because
  // hasWrongLens is false in model space.
  if (hasWrongLens() && audit.report(audit.text(msgLensLength, m_lensLength), audit.text(msgMustBeReal, kNormalLens),
                                     audit.text(msgSetToReal, kNormalLens)))
    m_lensLength = kNormalLens;
}

// --- view information: an xrecord with four items. Each contains its value, or a flag if there is none.

namespace {

// Drawings are stored with these names, so changing one would hide the data of existing files.
constexpr KvConstString kInfoRecord = L"ADSK_XREC_VTRVIEWINFO", kThumbnailRecord = L"ADSK_XREC_VTRTHUMBNAIL",
                        kScaleRecord = L"ADSK_XREC_VTR_ANNOSCALE_DATA";

struct Slot {
  int emptyCode, valueCode;
};
// The association is a plain bool and needs no separate flag, so both codes are 294 and valueIn
// also accepts an item made by emptyItem, which reads as false.
constexpr Slot kCategory{290, 300}, kLayerState{292, 302}, kLayout{293, 330}, kAssociation{294, 294};

// Stops at the item under either code, or returns null at the end. With codes 290, 302, 293, 294
// in the list, kLayerState passes 290 and stops at 302.
KvResBufPtr find(KvResBufPtr item, const Slot& slot) {
  while (!item.isNull() && item->restype() != slot.emptyCode && item->restype() != slot.valueCode) item = item->next();
  return item;
}

KvResBufPtr valueIn(const View* view, const Slot& slot) { // null if there is none
  const KvResBufPtr item = find(kvdbXrecordItems(view, kInfoRecord), slot);
  return !item.isNull() && item->restype() == slot.valueCode ? item : nullptr;
}

KvString textIn(const View* view, const Slot& slot) {
  const KvResBufPtr item = valueIn(view, slot);
  return item.isNull() ? KvString() : item->getString();
}

KvResBufPtr emptyItem(const Slot& slot) { return KvResBuf::newRb(slot.emptyCode, false); }

// If another program has written the xrecord without the item, it stays unchanged.
void store(View* view, const Slot& slot, const KvResBufPtr& content) {
  // Tests the access without recording undo or a modification; the full call follows once an item
  // to change is found.
  view->assertWriteEnabled(false, false);
  kvdbCheckXrecordItems(content);
  KvDbObjectImpl::announceChange(view); // reactors may change the items
  KvResBufPtr items = kvdbXrecordItems(view, kInfoRecord);
  // A view without the record gets all four items in their empty form, 290, 292, 293 and 294, so
  // find succeeds for whichever slot is stored.
  if (items.isNull()) {
    items = emptyItem(kCategory);
    for (const Slot& next : {kLayerState, kLayout, kAssociation}) items->last()->setNext(emptyItem(next));
  }
  const KvResBufPtr item = find(items, slot);
  if (item.isNull()) return;
  view->assertWriteEnabled();
  // The item takes over the code together with the value: a first layer state turns 292 into 302,
  // and an empty name turns it back.
  item->copyFrom(content);
  kvdbSetXrecordItems(view, kInfoRecord, {items});
}

} // namespace

KvString View::getCategoryName() const { return textIn(this, kCategory); }
void View::setCategoryName(const KvString& name) { store(this, kCategory, KvResBuf::newRb(kCategory.valueCode, name)); }

KvString View::getLayerState() const { return textIn(this, kLayerState); }
void View::setLayerState(const KvString& name) {
  store(this, kLayerState, name.isEmpty() ? emptyItem(kLayerState) : KvResBuf::newRb(kLayerState.valueCode, name));
}

KvDbObjectId View::getLayout() const {
  const KvResBufPtr item = valueIn(this, kLayout);
  return item.isNull() ? KvDbObjectId() : item->getObjectId(database());
}
void View::setLayout(const KvDbObjectId& layout) {
  const KvDbObjectId own = kvdbCheckedReference(this, layout, KvDbLayout::desc());
  // A null layout is stored as the flag 293, from which getLayout returns a null id again.
  store(this, kLayout, own.isNull() ? emptyItem(kLayout) : KvResBuf::newRb(kLayout.valueCode, own));
}

bool View::isViewAssociatedToViewport() const {
  const KvResBufPtr item = valueIn(this, kAssociation);
  return !item.isNull() && item->getBool();
}
void View::setViewAssociatedToViewport(bool on) {
  store(this, kAssociation, KvResBuf::newRb(kAssociation.valueCode, on));
}

void View::getThumbnail(KvBinaryData* image) const {
  // Cleared first, so a view without a thumbnail yields empty data. The chunks under code 310 are
  // joined in list order, e.g. 127 and 40 bytes become 167.
  image->clear();
  for (KvResBufPtr item = kvdbXrecordItems(this, kThumbnailRecord); !item.isNull(); item = item->next())
    if (item->restype() == 310) image->append(item->getBinaryChunk());
}

void View::setThumbnail(const KvBinaryData* image) {
  if (!image) throw KvError(eNullPointer);
  assertWriteEnabled(false, false);
  // Clearing a thumbnail that does not exist ends here and leaves the view unmodified.
  if (image->isEmpty() && kvdbXrecordItems(this, kThumbnailRecord).isNull()) return;
  assertWriteEnabled();
  kvThrowIfFailed(setBinaryData(kThumbnailRecord, *image));
}

KvDbAnnotationScalePtr View::annotationScale() const {
  assertReadEnabled();
  if (!database()) return nullptr;
  const KvDbAnnotationScalePtr own = kvdbAnnotationScaleFromXrecord(this, kScaleRecord);
  // A temporary scale is treated like a missing one: the database's current scale takes its place.
  if (!own.isNull() && !own->getIsTemporaryScale()) return own;
  return KvDbDrawingScales::of(database()).currentScale(KvDbDrawingScales::kPlainScale);
}

KvResult View::setAnnotationScale(const KvDbAnnotationScale* scale) {
  assertWriteEnabled(false, false);
  if (!scale || scale->uniqueIdentifier() == 0) return eInvalidInput;
  if (!database()) return eNoDatabase;
  // Looked up by name in the view's own database, so the scale passed in may belong to another
  // one; what gets stored is the local id.
  const KvDbObjectId id = kvdbFindScale(database(), scale->getName());
  if (id.isNull()) return eInvalidInput;
  assertWriteEnabled();
  kvdbSetXrecordItems(this, kScaleRecord, {KvResBuf::newRb(340, id)});
  return eOk;
}

// --- camera

// The camera follows a new view, and one that undo has changed, as well. So this is more than an ordinary change.
void View::subClose() {
  KvDbAbstractViewTableRecord::subClose();
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database());
  if ((!isNewObject() && !isModified()) || isKvDbObjectIdsInFlux()) return;
  if (state->isDatabaseLoading() || state->isDatabaseConverting() || state->isDatabaseDestroying()) return;
  // An erased view takes its camera with it, except during undo, where control goes on to the
  // checks below.
  if (isErased() && !isUndoing()) {
    if (kvdbRefersTo(camera(), kClassOfOtherModule))
      if (const KvDbObjectPtr own = camera().openObject(KvDb::kForWrite);
          !own.isNull() && KvDbDictionary::cast(own->ownerId().openObject()).isNull()) // not a plot style
        (void)own->erase();                                                            // closing cannot be refused
    return;
  }
  // An existing view whose camera has been erased is left alone. A new view passes in spite of an
  // erased id.
  if (!isNewObject() && camera().isErased()) return;
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"ACCAMERA", true);
  if (module.isNull()) return;
  KvDbCameraModule* cameras = dynamic_cast<KvDbCameraModule*>(module.get());
  if (!cameras) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
  cameras->updateCamera(this);
}

void View::subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) {
  KvDbAbstractViewTableRecord::subSwapIdWith(otherId, swapXData, swapExtDict);
  // Opened even if erased. If the other object is not a named view, the cameras stay where they
  // are.
  if (const KvDbViewTableRecordPtr other = cast(otherId.openObject(KvDb::kForRead, true)); !other.isNull())
    std::swap(implOf<Impl>(this)->m_cameraId, implOf<Impl>(other)->m_cameraId); // cameras belong to the ids
}
