// The common groups of entities in DXF files.
#include "Classes/DbDrawingClasses.h"
#include "DbDatabase.h"
#include "DbDwgClassMap.h"
#include "DbDxfFiler.h"
#include "DbLayout.h"
#include "DbDxfLoader.h"
#include "DbEntityImpl.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbIOModule.h"
#include "DbLayerTableRecord.h"
#include "DbMaterial.h"
#include "DbPlaceHolder.h"
#include "DbSymbolTable.h"
#include "DbUtils.h"
#include "DbVisualStyle.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "KvRxDynamicLinker.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "Objects/ReferenceCheck.h"
#include "DbBlockTableRecord.h"

using Impl = KvDbEntityImpl;

// --- writing

namespace {

// Entities in files cannot have the colour "none".
void replaceNoneByLayer(KvCmColor& color) {
  // Callers pass a local copy, so writing an entity never changes its own colour; when reading, a
  // stored "none" becomes by layer.
  if (color.isNone()) color.setColorIndex(KvCmEntityColor::kACIbyLayer);
}

// True only for the block that the database currently gives as paper space; entities in other
// layouts or ordinary blocks return false. The residency check comes first because database() is
// dereferenced afterwards.
bool isInPaperSpace(const KvDbEntity* entity) {
  return entity->isDBRO() && !entity->ownerId().isNull() && entity->blockId() == entity->database()->getPaperSpaceId();
}

// For a bag filer, every layout except model space counts as paper space.
void wrSpace(KvDbDxfFiler* filer, const KvDbEntity* entity) {
  // Files get group 67 only with the value 1. Its absence means model space, which is also the
  // owner that dxfIn assumes before it reads the groups.
  if (filer->filerType() != KvDbFiler::kBagFiler) {
    if (isInPaperSpace(entity)) filer->wrInt16(67, 1);
    return;
  }
  // If the block cannot be opened or has no layout, the layout pointer stays null. The tests below
  // then short-circuit before they touch the block, so an entity in an ordinary block gets 67 = 0
  // and no group 410.
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(entity->blockId().openObject());
  const KvDbLayoutPtr layout = block.isNull() ? nullptr : KvDbLayout::cast(block->getLayoutId().openObject());
  filer->wrInt16(67, !layout.isNull() && block->objectId() != block->database()->getModelSpaceId());
  if (!layout.isNull()) filer->wrName(410, layout->getLayoutName());
}

void wrLinetype(KvDbDxfFiler* filer, const Impl* impl) {
  // By layer is the default and is expressed by leaving out group 6, even if the filer asks for
  // default values. By block and continuous use fixed names, which are in capitals up to AC14; any
  // other linetype is written with the name of its record.
  const Impl::LinetypeCode code = impl->linetypeCode();
  if (code == Impl::kLinetypeByLayer) return;
  if (code == Impl::kLinetypeById) return filer->wrName(6, kvdbNameForFiler(filer, impl->linetypeId()));
  KvString name = code == Impl::kLinetypeByBlock ? byBlockNameStr : linetypeContinuousNameStr;
  filer->wrName(6, filer->dwgVersion() > KvDb::vAC14 ? name : name.makeUpper());
}

// These graphics let programs that do not know the class display the entity.
void wrGraphics(KvDbDxfFiler* filer, const KvDbEntity* entity) {
  // The class that counts is the one under which the entity is saved, which can differ from its
  // run-time class.
  const KvRxClass* cls = entity->saveAsClass(entity->isA());
  const KvRxClass* proxy = g_kvDbRegistredDwgClasses[kProxyEntityClass];
  // Nothing is written for an entity without a database, for a class with an entry in the DWG
  // class map, or for proxies.
  if (!entity->database() || kvDbDwgClassMap().has(cls) || (proxy && cls->isDerivedFrom(proxy))) return;
  // An id of 0 means that the drawing does not list the class, so no graphics are written for it
  // either.
  if (KvDbDrawingClasses::of(entity->database()).classId(cls->name()) == 0) return;
  const KvBinaryData graphics = implOf<Impl>(entity)->createGrData(entity, filer->dwgVersion());
  if (graphics.isEmpty()) return;
  // The size is a 64-bit group 160 after AC21 and a 32-bit group 92 up to it. dxfReadData expects
  // the same boundary, so change both together.
  if (filer->dwgVersion() > KvDb::vAC21)
    filer->wrInt64(160, graphics.size());
  else
    filer->wrInt32(92, static_cast<KvInt32>(graphics.size()));
  filer->wrBinaryChunk(310, graphics);
}

// Called for versions that get none of the groups 347, 284 and 348. One warning covers all three
// properties, and an entity with default values causes none.
void warnOfMaterial(const KvDbDxfFiler* filer, const KvDbEntity* entity) {
  const Impl* impl = implOf<Impl>(entity);
  if (impl->materialCode() != Impl::kMaterialByLayer || impl->shadowsFlags() != 0 || !entity->visualStyleId().isNull())
    kvdbWarnOfLoss(filer, msgMaterialsLost);
}

} // namespace

KvBinaryData KvDbEntityImpl::createGrData(const KvDbEntity* entity, KvDb::DwgVersion version) const {
  KvBinaryData graphics;
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_DbIO");
  // The cast of a null module gives null, so the data stay empty, and wrGraphics then writes
  // neither a size nor chunks.
  if (auto* files = dynamic_cast<KvDbIOModule*>(module.get())) files->createGrData(entity, graphics, version);
  return graphics;
}

void KvDbEntity::dxfOut(KvDbDxfFiler* filer) const {
  // Up to AC12, a class that R12 does not know is left out completely; not even the start of the
  // object is written, because the check precedes the base class.
  if (filer->dwgVersion() <= KvDb::vAC12 && !kvDbDwgClassMap().isEntityOfR12(saveAsClass(isA()))) {
    KV_FAIL_ONCE();
    return;
  }
  KvDbObject::dxfOut(filer);
}

void KvDbEntity::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = reading<Impl>(this);
  const KvDb::DwgVersion version = filer->dwgVersion();
  const bool withDefaults = filer->includesDefaultValues();
  // dxfInFields looks for this same marker and skips the common groups if it does not find it.
  filer->wrSubclassMarker(desc()->name());
  wrSpace(filer, this);
  // An empty name is left out here, whereas dxfOutFields_R12 writes group 8 in every case.
  if (const KvString layer = kvdbNameForFiler(filer, impl->layerId()); !layer.isEmpty()) filer->wrName(8, layer);
  wrLinetype(filer, impl);
  if (version > KvDb::vAC18 && (withDefaults || impl->materialCode() != Impl::kMaterialByLayer))
    filer->wrObjectId(347, impl->materialId());
  // This is a copy, so the replacement of "none" affects only what is written.
  KvCmColor color = impl->color();
  replaceNoneByLayer(color);
  if (withDefaults || !color.isByLayer()) color.dxfOut(filer);
  // The colour has already been written above; the warning only tells the user that the exact true
  // colour does not survive in AC15 and earlier.
  if (version <= KvDb::vAC15 && color.isByColor()) kvdbWarnOfLoss(filer, msgTrueColorsLost);
  // By layer needs no group. Any other transparency goes to group 440 after AC15, and in older
  // versions is replaced by a warning. The cast to a signed integer is undone in dxfReadData.
  if (!impl->m_transparency.isByLayer())
    version > KvDb::vAC15 ? filer->wrInt32(440, static_cast<KvInt32>(impl->m_transparency.serializeOut()))
                          : kvdbWarnOfLoss(filer, msgTransparencyLost);
  if (impl->isInvisible()) filer->wrInt16(60, 1);
  filer->wrDoubleOpt(48, impl->m_linetypeScale, 1.0, filer->kAllDigits);
  if (version > KvDb::vAC14) {
    filer->wrInt16Opt(370, static_cast<KvInt16>(lineWeight()), KvDb::kLineWeightByLayer);
    // Plot styles have three cases: a style by id writes only group 390, by layer writes nothing,
    // and the other types write only group 380. Reading 390 therefore has to set the type as well
    // as the id.
    if (impl->plotStyleNameType() == KvDb::kPlotStyleById)
      filer->wrObjectId(390, impl->plotStyleId());
    else if (impl->plotStyleNameType() != KvDb::kPlotStyleByLayer)
      filer->wrInt16(380, static_cast<KvInt16>(impl->plotStyleNameType()));
  }
  if (version > KvDb::vAC18) filer->wrUInt8Opt(284, static_cast<KvUInt8>(impl->shadowsFlags()), 0);
  // An erased style is left out, so that the file does not refer to an object that is gone. Filers
  // that are not files never get this group.
  if (const KvDbObjectId style = visualStyleId(); version > KvDb::vAC18 && filer->isFile() && !style.isErased())
    filer->wrObjectId(348, style);
  // This is the counterpart of the version checks for 347, 284 and 348 above; whoever moves one
  // boundary must move the others.
  if (version <= KvDb::vAC18) warnOfMaterial(filer, this);
  if (filer->filerType() != KvDbFiler::kBagFiler) wrGraphics(filer, this);
}

// The R12 form has no subclass markers. Properties for which it writes no group are reported as
// lost at the end instead of being dropped silently.
void KvDbEntity::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  constexpr int kFirstWithHandles = 12, kFirstWithHandlesOfBlockEnds = 14; // AC1005 and AC1007
  const Impl* impl = reading<Impl>(this);
  const bool isBlockEnd = kvDbDwgClassMap().dwgType(isA()) == kBlockEndClass;
  // The limits are numeric version values. With 13, for example, a line gets its handle because 13
  // >= 12, but the end of a block does not because 13 < 14.
  if (filer->dwgVersion() >= (isBlockEnd ? kFirstWithHandlesOfBlockEnds : kFirstWithHandles))
    filer->wrHandle(5, impl->objectId().getHandle());
  if (isInPaperSpace(this)) filer->wrInt16(67, 1);
  filer->wrName(8, kvdbNameForFiler(filer, impl->layerId()));
  wrLinetype(filer, impl);
  // A true colour also passes this test and is written as the index that colorIndex() returns; the
  // warning below reports the difference.
  if (impl->m_entityColor.colorMethod() != KvCmEntityColor::kByLayer)
    filer->wrInt16(62, static_cast<KvInt16>(impl->colorIndex()));
  if (impl->color().isByColor()) kvdbWarnOfLoss(filer, msgTrueColorsLost);
  if (!impl->m_transparency.isByLayer()) kvdbWarnOfLoss(filer, msgTransparencyLost);
  warnOfMaterial(filer, this);
  if (impl->isInvisible()) kvdbWarnOfLoss(filer, msgInvisibilityLost);
  if (impl->m_linetypeScale != 1) kvdbWarnOfLoss(filer, msgLinetypeScaleLost);
  if (lineWeight() != KvDb::kLineWeightByLayer) kvdbWarnOfLoss(filer, msgLineweightLost);
}

// --- layers and colours that are not defined yet

namespace {

// Keeps the id of an entity and a name from the file until the name can be looked up. It holds an
// id instead of a pointer because the entity may be closed or erased by then. Derived classes
// define in give() what happens with the name.
class EntityResolver : public DxfLoadResolver {
public:
  EntityResolver(const KvDbObjectId& entity, const KvString& name) : m_entityId(entity), m_name(name) {}
  void resolve() override {
    // An entity that was erased in the meantime is skipped. Others are opened for write even on a
    // locked layer, since loading must not depend on the state of layers.
    if (!m_entityId.isErased()) give(Impl::openDespiteLock(m_entityId), m_name);
  }

private:
  virtual void give(KvDbEntity* entity, const KvString& name) = 0;
  KvDbObjectId m_entityId;
  KvString m_name;
};

// If the file is being audited, the name is kept, and the audit repairs it.
KvString validLayerName(const KvDbDxfFiler* filer, const KvDbEntity* entity, const KvString& wanted) {
  const KvString decoded = KvCharMapper::convertCIFcoding(wanted);
  KvString valid;
  // A name that cannot be repaired at all is an error, even for files.
  if (KvDbSymUtil::repairSymbolName(valid, decoded, nullptr, true, L'_', false) != eOk) throw KvError(eInvalidName);
  // The comparison uses the decoded name, so an encoded character alone does not count as a repair
  // and causes no report.
  if (valid == decoded) return valid;
  if (!filer->isFile()) throw KvError(eInvalidName); // the caller can choose another name
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  // The report shows the name as it is in the file, before decoding. The entity is null when
  // rdLayer calls this for an object outside a database.
  kvdbReportUndefined(filer, entity, host.formatMessage(msgLayer, wanted), host.formatMessage(msgSetToText, valid));
  return valid;
}

KvDbObjectId layerNamed(const KvString& name, const KvDbDatabase* database) { // created if it is missing
  // The search comes first so that repeated names share one layer, and the layer table is opened
  // for write only if a record must be added.
  if (const KvDbObjectId id = KvDbSymUtil::getLayerId(name, database); !id.isNull()) return id;
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  implOf<KvDbSymbolTableRecordImpl>(layer)->setName(name);
  return KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
}

// Gives an entity the layer whose name was not in the table when its group 8 was read.
class MissingLayerReferenceResolver : public EntityResolver {
public:
  using EntityResolver::EntityResolver;

private:
  void give(KvDbEntity* entity, const KvString& wanted) override {
    const KvDbDatabase* database = entity->database();
    // The search is repeated because the layer may exist by now. If 100 entities name the same
    // missing layer, the first resolver creates it and the other 99 find it.
    KvDbObjectId id = KvDbSymUtil::getLayerId(wanted, database);
    // A repaired name may already be in use, so layerNamed searches again: if "A*B" becomes "A_B",
    // the second such entity does not find "A*B" but gets the existing "A_B".
    if (id.isNull()) id = layerNamed(database->auditInfo() ? wanted : validLayerName(filer, entity, wanted), database);
    kvThrowIfFailed(entity->setLayer(id, true, true));
  }
};

// Links an entity to its colour object by dictionary key. In a DXF file, the objects section
// follows the entities, so the link cannot be made while the entity is being read.
class ColorNameDxfLoadResolver : public EntityResolver {
public:
  using EntityResolver::EntityResolver;

private:
  void give(KvDbEntity* entity, const KvString& key) override { writing<Impl>(entity)->linkColorToBook(key); }
};

// Resolves the name when the whole file has been read or, without a loader, immediately.
template<class Resolver> void resolveLater(KvDbDxfFiler* filer, const Impl* impl, const KvString& name) {
  // Only the object id is stored, so the entity must already be in a database; both callers check
  // isDBRO() first.
  const KvSmartPtr<DxfLoadResolver> resolver = KvRxObjectImpl<Resolver>::createObject(impl->objectId(), name);
  KvDbFilerController* controller = filer->controller();
  if (KvDbDxfLoader* loader = controller ? controller->castToDxfLoader() : nullptr)
    return loader->addResolver(resolver);
  // The filer must be set before resolve(), because MissingLayerReferenceResolver uses it to check
  // and report the name.
  resolver->filer = filer;
  resolver->resolve();
}

// --- reading

const KvDbDatabase* databaseFor(const Impl* impl, const KvDbDxfFiler* filer) {
  // The entity's own database has priority; that of the filer serves entities that are not in one
  // yet.
  const KvDbDatabase* database = impl->database() ? impl->database() : filer->database();
  if (!database) throw KvError(eNoDatabase);
  return database;
}

void rdLayer(KvDbDxfFiler* filer, Impl* impl) {
  const KvDbDatabase* database = databaseFor(impl, filer);
  KvDbObjectId id = filer->rdRecordOf(database->getLayerTableId());
  // A null id means that the table has no such record; the same item is then read again as a
  // string to get the name.
  if (id.isNull()) {
    KvString name = filer->rdString();
    const bool isNamed = !name.trimLeft().trimRight().isEmpty();
    // The entity keeps its present layer until the resolver runs, so code that reads later groups
    // must not rely on the layer.
    if (isNamed && impl->isDBRO()) return resolveLater<MissingLayerReferenceResolver>(filer, impl, name);
    // Without a database-resident entity there is no id to resolve later, so the layer is found or
    // created now. A blank name gives layer "0".
    id = isNamed ? layerNamed(validLayerName(filer, nullptr, name), database) : database->getLayerZeroId();
  }
  impl->setLayer(id, true);
}

void rdLinetype(KvDbDxfFiler* filer, Impl* impl) {
  const KvDbDatabase* database = databaseFor(impl, filer);
  const KvDbObjectId id = filer->rdRecordOf(database->getLinetypeTableId());
  // Unlike a missing layer, a missing linetype is neither created nor looked up later: the entity
  // gets ByLayer at once, and the replacement is reported.
  impl->setLinetype(id.isNull() ? database->getLinetypeByLayerId() : id);
  if (!id.isNull()) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database);
  kvdbReportUndefined(filer, impl->getObject(), host.formatMessage(msgLinetypeName, filer->rdString()),
                      host.formatMessage(msgSetToLinetype, byLayerNameStr));
}

} // namespace

// Handles groups 62, 420 and 430, which may arrive together or one at a time.
void KvDbEntityImpl::dxfInColor(KvDbDxfFiler* filer) {
  KvCmColor read;
  // Starting from the present colour keeps what earlier groups set. If 420 was read before and a
  // separate 430 follows, the name is added to that true colour instead of to a default one.
  read.setColor(m_entityColor.color()); // the name may be in a separate group
  // The caller has already taken the group code, but KvCmColor::dxfIn reads codes itself and needs
  // this one again.
  filer->pushBackItem();
  read.dxfIn(filer);
  replaceNoneByLayer(read);
  m_entityColor = read.entityColor();
  // Any earlier link to a colour object belongs to the old colour, so it is cleared before a name
  // can set a new one.
  setColorId(KvDbObjectId());
  if (!read.hasColorName()) return;
  if (isDBRO())
    resolveLater<ColorNameDxfLoadResolver>(filer, this, read.getDictionaryKey());
  else
    linkColorToBook(read.getDictionaryKey());
}

// Reads the value of one group whose code has already been taken. References to objects of the
// wrong kind are skipped without an error, so the entity keeps its previous value.
KvResult KvDbEntityImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  switch (groupCode) {
  case 8: rdLayer(filer, this); break;
  case 6: rdLinetype(filer, this); break;
  case 62:
  case 420:
  case 430: dxfInColor(filer); break;
  case 39: setThickness(filer->rdDouble()); break;
  case 48: m_linetypeScale = filer->rdDouble(); break;
  case 60: setInvisible(filer->rdInt16() != 0); break;
  case 284: setShadowsFlags(filer->rdUInt8()); break;
  case 347:
    if (const KvDbObjectId id = filer->rdObjectId(); kvdbFitsReference(filer, id, KvDbMaterial::desc()))
      setMaterial(id, true);
    break;
  case 348:
    if (const KvDbObjectId id = filer->rdObjectId(); kvdbFitsReference(filer, id, KvDbVisualStyle::desc()))
      setVisualStyle(id, KvDbEntity::kFullVisualStyle);
    break;
  case 370: setLineWeight(KvDb::LineWeight(filer->rdInt16())); break;
  case 380: setPlotStyleNameType(KvDb::PlotStyleNameType(filer->rdInt16())); break;
  case 390:
    if (const KvDbObjectId id = filer->rdObjectId(); kvdbFitsReference(filer, id, KvDbPlaceHolder::desc())) {
      setPlotStyleNameType(KvDb::kPlotStyleById);
      m_plotStyleId = id;
    }
    break;
  case 440: m_transparency.serializeIn(static_cast<KvUInt32>(filer->rdInt32())); break;
  case 310:
    // `graphics` is null for R12 entities, whose chunks are therefore not collected.
    if (KvBinaryData piece; graphics) {
      filer->rdBinaryChunk(piece);
      graphics->append(piece);
    }
    break;
  case 92:
  case 160: // the size of the graphics, which also follows from the 310 groups
    if ((groupCode == 160) != (filer->dwgVersion() > KvDb::vAC21)) KV_FAIL_ONCE();
    break;
  case 349:
  case 350: KV_FAIL_ONCE(); break;
  case 480:
  case 481: KV_ASSERT_ONCE(filer->rdString() == L"Unknown"); break;
  case 67:
    // The value 0 needs no action because model space is already the default owner. Outside files,
    // or without a database, there is no owner to change.
    if (filer->rdInt16() == 0 || !filer->isFile() || !isDBRO()) break;
    // Only an owner that is still the default or is invalid gets replaced. An entity whose owner
    // is the block of another layout keeps it, although its group 67 is also 1.
    if (ownerId() == database()->getModelSpaceId() || !ownerId().isValid()) // the owner in the file may be missing
      setOwnerId(database()->getPaperSpaceId());
    break;
  case 5: // a handle in the wrong place; the loader has already read it
  case 410:
  case -1: // the same for the id in a list of values
  case -3: break;
  default: filer->reportUnknownGroup();
  }
  return eOk;
}

KvResult KvDbEntity::dxfIn(KvDbDxfFiler* filer) {
  const bool records = filer->filerType() != KvDbFiler::kBagFiler; // KvDbObject::dxfIn does it for lists of values
  assertWriteEnabled(records, records);
  Impl* impl = implOf<Impl>(this);
  // The cache may say that the extended data hold no linetype modifiers, which can be false for
  // the new data.
  impl->dropCaches(); // the extended data are replaced
  // Model space is the owner unless the groups specify another one.
  if (filer->isFile() && isDBRO()) impl->setOwnerId(database()->getModelSpaceId());
  return KvDbObject::dxfIn(filer);
}

KvResult KvDbEntity::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Missing common data are not an error; the entity keeps its values.
  if (!filer->atSubclassData(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  // Marks all properties as set explicitly, so that setDatabaseDefaults does not overwrite values
  // from the file. The assignment replaces the whole byte: 0x7E leaves bit 0x01 clear, which also
  // ends temporary invisibility.
  if (filer->isFile()) impl->m_givenFlags = Impl::kAllGiven;
  // An owner that is the current paper space is reset before the loop. If 67 = 1 follows, it
  // becomes paper space again; if the group is 0 or missing, the entity stays in model space.
  if (filer->isFile() && isDBRO() && ownerId() == database()->getPaperSpaceId())
    impl->setOwnerId(database()->getModelSpaceId()); // group 67 sets the owner
  KvBinaryData graphics;
  while (!filer->atEOF()) (void)impl->dxfReadData(filer, filer->nextItem(), &graphics);
  // A long picture is spread over several 310 groups, so it is stored once, after all pieces have
  // been joined.
  if (!graphics.isEmpty()) impl->setGrData(graphics);
  return eOk;
}

KvResult KvDbEntity::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  // Without subclass markers, the end of the object or the start of the extended data ends the
  // common groups.
  while (!filer->atEndOfObject() && !filer->atExtendedData())
    (void)impl->dxfReadData(filer, filer->nextItem(), nullptr);
  return eOk;
}
