// Reading and writing the common data of entities, in DWG files and with filers in memory.
#include "Annotation/DbObjectContextDataManager.h"
#include "Database/DbDatabaseState.h"
#include "DbDwgFiler.h"
#include "DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "Host/HostReports.h"

using Impl = KvDbEntityImpl;

namespace {

// After AC1015, a colour begins with a word that contains its index, and flags for the values that follow.
enum ColorWord : KvUInt16 {
  // The index takes the low nine bits and the flags lie above it. Index 7 with a transparency
  // gives 0x2007.
  kIndexMask = 0x1FF,
  kHasTransparency = 0x2000,
  kHasColorObject = 0x4000,
  kIsMoreThanIndex = 0x8000
};
constexpr int kByPen = 196; // a colour method without an index

// Values of two bits. The format uses both bit orders.
enum BitOrder { kHighFirst, kLowFirst };

// The low-first order swaps the two bits: 1 becomes 2, 2 becomes 1, and 0 and 3 stay. Swapping
// twice restores the value, so reading and writing share this function.
unsigned inOrder(unsigned bits, BitOrder order) {
  return order == kHighFirst ? bits & 3 : (bits & 1) << 1 | (bits >> 1 & 1);
}
void wrTwoBits(KvDbDwgFiler* filer, int value, BitOrder order) { filer->wrBools(inOrder(unsigned(value), order), 2); }
int rdTwoBits(KvDbDwgFiler* filer, BitOrder order) { return int(inOrder(filer->rdBools(2), order)); }

} // namespace

// Reads or writes the data of one entity with one filer. Each writing function is followed by the corresponding reading
// function.
class KvEntityDwgFields {
public:
  // The cast lets one class serve both directions. The version is read once, so every decision
  // about the layout of the data uses the same one.
  KvEntityDwgFields(const KvDbEntity* entity, KvDbDwgFiler* filer)
      : m_pEntity(const_cast<KvDbEntity*>(entity)), m_impl(*implOf<Impl>(entity)), m_pFiler(filer),
        m_version(filer->dwgVersion()) {}

  // The order of the calls is the file format, and inFromFile has to repeat it step by step. Up to
  // AC1014, layer and linetype precede the colour; later they follow the linetype scale.
  void outToFile() {
    if (!m_pFiler->filesCommonData()) return;
    outOwner();
    if (m_version <= KvDb::vAC14) {
      m_pFiler->wrHardPointerId(m_impl.layerId());
      const bool isByLayer = m_impl.linetypeCode() == Impl::kLinetypeByLayer;
      m_pFiler->wrBool(isByLayer);
      if (!isByLayer) m_pFiler->wrHardPointerId(m_impl.linetypeId());
    }
    if (m_version <= KvDb::vAC15) outNeighbours();
    outColor();
    m_pFiler->wrDouble(m_impl.m_linetypeScale);
    if (m_version > KvDb::vAC14) {
      m_pFiler->wrHardPointerId(m_impl.layerId());
      // An entity outside a database writes the id even for a standard linetype, since the short
      // codes are resolved through a database.
      const int linetype = m_impl.isDBRO() ? m_impl.linetypeCode() : Impl::kLinetypeById;
      wrTwoBits(m_pFiler, linetype, kHighFirst);
      if (linetype == Impl::kLinetypeById) m_pFiler->wrHardPointerId(m_impl.linetypeId());
      outStyles();
    }
    m_pFiler->wrInt16(m_impl.isInvisible());
    if (m_version > KvDb::vAC14) m_pFiler->wrInt8(m_impl.m_lineWeightIndex);
  }

  KvResult inFromFile() {
    if (!m_pFiler->filesCommonData()) return eOk;
    // Everything in a file counts as given, so a later setDatabaseDefaults does not replace values
    // that were read.
    m_impl.m_givenFlags = Impl::kAllGiven;
    if (const KvResult failed = inOwner(); failed != eOk) return failed;
    if (m_version <= KvDb::vAC14) {
      inLayer();
      inLinetype(m_pFiler->rdBool() ? Impl::kLinetypeByLayer : Impl::kLinetypeById);
    }
    if (m_version <= KvDb::vAC15) inNeighbours();
    inColor();
    m_impl.m_linetypeScale = m_pFiler->rdDouble();
    if (m_version > KvDb::vAC14) {
      inLayer();
      inLinetype(rdTwoBits(m_pFiler, kHighFirst));
      inStyles();
    }
    // Only the lowest bit counts: 1 and 3 hide the entity, 0 and 2 do not.
    m_impl.setInvisible(m_pFiler->rdInt16() & 1);
    if (m_version > KvDb::vAC14) m_impl.m_lineWeightIndex = m_pFiler->rdInt8();
    return eOk;
  }

  // Writes a layout that does not depend on the file version. Which parts are present depends on
  // the filer type, so inFromMemory must make the same tests at the same places.
  void outToMemory() {
    m_pEntity->KvDbObject::dwgOutFields(m_pFiler);
    const KvDbFiler::FilerType type = m_pFiler->filerType();
    // Unset properties remain unset, but filers that examine ids get the objects that are used by default.
    const bool asStored =
        type == KvDbFiler::kCopyFiler || type == KvDbFiler::kUndoFiler || type == KvDbFiler::kPageFiler;
    m_pFiler->wrHardPointerId(m_impl.colorId());
    // A copy may go from or to an entity without a database, where the key is all that identifies
    // the book colour.
    if (type == KvDbFiler::kCopyFiler) m_pFiler->wrString(m_impl.rare().colorKey);
    m_pFiler->wrInt32(static_cast<KvInt32>(m_impl.m_entityColor.color()));
    m_pFiler->wrInt32(static_cast<KvInt32>(m_impl.m_transparency.serializeOut()));
    m_pFiler->wrDouble(m_impl.m_linetypeScale);
    m_pFiler->wrHardPointerId(asStored ? m_impl.m_layerId : m_impl.layerId());
    m_pFiler->wrHardPointerId(asStored ? m_impl.m_linetypeId : m_impl.linetypeId());
    m_pFiler->wrUInt8(m_impl.m_plotStyleNameType);
    m_pFiler->wrHardPointerId(m_impl.m_plotStyleId);
    for (const auto style : kVisualStyleTypes) m_pFiler->wrHardPointerId(m_impl.visualStyleId(style));
    m_pFiler->wrHardPointerId(m_impl.m_materialId);
    m_pFiler->wrUInt8(m_impl.m_entFlags);
    m_pFiler->wrInt8(m_impl.m_lineWeightIndex);
    m_pFiler->wrUInt8(m_impl.m_givenFlags);
    // A paged entity returns to its place in the list and needs its neighbours again. For other
    // filers they are left out, as they belong to the id.
    if (type == KvDbFiler::kPageFiler) outStub(m_impl.entityStub());
    if (takesGraphics()) kvdbDwgOutBytes(m_pFiler, m_impl.grData());
    if (takesContexts()) outContexts();
  }

  KvResult inFromMemory() {
    if (const KvResult failed = m_pEntity->KvDbObject::dwgInFields(m_pFiler); failed != eOk) return failed;
    m_impl.setColorId(m_pFiler->rdHardPointerId());
    // The key is read here to keep the position in the stream, but it can be linked only after the
    // next line has set the value that linkColorToBook compares.
    const KvString colorKey = m_pFiler->filerType() == KvDbFiler::kCopyFiler ? m_pFiler->rdString() : KvString();
    m_impl.m_entityColor.setColor(static_cast<KvUInt32>(m_pFiler->rdInt32()));
    if (!colorKey.isEmpty()) m_impl.linkColorToBook(colorKey);
    m_impl.m_transparency.serializeIn(static_cast<KvUInt32>(m_pFiler->rdInt32()));
    m_impl.m_linetypeScale = m_pFiler->rdDouble();
    m_impl.m_layerId = m_pFiler->rdHardPointerId();
    m_impl.m_linetypeId = m_pFiler->rdHardPointerId();
    m_impl.setPlotStyleNameType(KvDb::PlotStyleNameType(m_pFiler->rdUInt8()));
    m_impl.m_plotStyleId = m_pFiler->rdHardPointerId();
    for (const auto style : kVisualStyleTypes) m_impl.setVisualStyle(m_pFiler->rdHardPointerId(), style);
    m_impl.m_materialId = m_pFiler->rdHardPointerId();
    m_impl.m_entFlags = m_pFiler->rdUInt8();
    m_impl.m_lineWeightIndex = m_pFiler->rdInt8();
    // Restored after the setters above, so that the stored flags are the ones that remain.
    m_impl.m_givenFlags = m_pFiler->rdUInt8();
    if (m_pFiler->filerType() == KvDbFiler::kPageFiler) m_impl.attachEntityStub(inStub());
    if (takesGraphics()) m_impl.setGrData(kvdbDwgInBytes(m_pFiler));
    if (takesContexts()) return inContexts();
    return eOk;
  }

private:
  bool takesGraphics() const { // false for filers that only examine ids
    const KvDbFiler::FilerType type = m_pFiler->filerType();
    return type != KvDbFiler::kXlateFiler && type != KvDbFiler::kIdFiler && type != KvDbFiler::kPurgeFiler;
  }

  // --- data for annotation scales. A clone reads them from its extension dictionary instead.
  bool takesContexts() const {
    const KvDbFiler::FilerType type = m_pFiler->filerType();
    return type == KvDbFiler::kCopyFiler || type == KvDbFiler::kUndoFiler || type == KvDbFiler::kPageFiler ||
           type == KvDbFiler::kXlateFiler;
  }
  void outContexts() {
    const KvDbObjectContextDataManager* contexts = m_impl.contextDataManager();
    // The flag tells the reader whether data follow.
    m_pFiler->wrBool(contexts != nullptr);
    if (contexts) kvThrowIfFailed(contexts->dwgOutFields(m_pFiler));
  }
  KvResult inContexts() {
    // The manager is created if necessary, because the entity that is read into may not have had
    // any annotation data so far.
    if (m_pFiler->rdBool()) return m_impl.ensureContextDataManager().dwgInFields(m_pFiler);
    KvDbObjectContextDataManager* contexts = m_impl.contextDataManager();
    if (contexts && m_pFiler->filerType() == KvDbFiler::kCopyFiler)
      contexts->clear(); // it is still needed to erase what the extension dictionary contains
    else if (contexts)
      m_impl.dropContextDataManager();
    return eOk;
  }

  // --- the owner: an id or, for the two spaces, only a number
  enum EntityMode : int { kOwnerFollows, kInModelSpace, kInPaperSpace, kNoMode };

  // Needs a database, so outOwner tests isDBRO() first.
  bool isSavedInPlace() const { return KvDbDatabaseState::getImpl(m_impl.database())->isSavingInPlace(); }
  KvDbObjectId spaceOf(int mode) const {
    return mode == kInModelSpace ? m_impl.database()->getModelSpaceId() : m_impl.database()->getPaperSpaceId();
  }
  // Writes the short number if the owner is one of the two spaces, and otherwise the complete
  // object data with the id of the owner. During a save in place, an entity in paper space thus
  // writes mode 0 and the id.
  void outOwner() {
    for (const int mode : {kInModelSpace, kInPaperSpace}) {
      // Later saves may keep this file record, while another layout has become the paper space.
      if (mode == kInPaperSpace && m_impl.isDBRO() && isSavedInPlace()) continue;
      // Without the null test, an entity that has no owner could match a space id that is null as
      // well.
      if (!m_impl.ownerId().isNull() && m_impl.ownerId() == spaceOf(mode)) {
        wrTwoBits(m_pFiler, mode, kLowFirst);
        // The object data are skipped in this case, so the references that they would contain are
        // written separately. inOwner reads them in the same way.
        return m_impl.dwgOutRefs(m_pFiler);
      }
    }
    wrTwoBits(m_pFiler, kOwnerFollows, kLowFirst);
    m_pEntity->KvDbObject::dwgOutFields(m_pFiler);
  }
  KvResult inOwner() {
    const int mode = rdTwoBits(m_pFiler, kLowFirst);
    if (mode == kOwnerFollows) return m_pEntity->KvDbObject::dwgInFields(m_pFiler);
    if (mode == kNoMode) KV_FAIL_ONCE();
    // An entity outside a database gets no owner, but its references still have to be read to
    // reach the next value.
    if (m_impl.isDBRO()) m_impl.setOwnerId(spaceOf(mode));
    return m_impl.dwgInRefs(m_pFiler);
  }

  // --- neighbours in the list, which only whole files contain. A flag replaces their ids if their handles directly
  // precede and follow that of the entity.
  bool isListed() const { return m_impl.isDBRO() && m_pFiler->controller(); }
  void outStub(const KvEntityStub& stub) {
    m_pFiler->wrSoftPointerId(stub.previous);
    m_pFiler->wrSoftPointerId(stub.next);
  }
  // Braces guarantee the order of evaluation.
  KvEntityStub inStub() { return {m_pFiler->rdSoftPointerId(), m_pFiler->rdSoftPointerId()}; }

  void outNeighbours() {
    if (!isListed()) {
      for (int i = 0; i < 2; ++i) m_pFiler->wrInt32(0);
      return;
    }
    // The stub is attached for this one write. Taking it away here also lets the entity give up
    // its rare data if they hold nothing else.
    const KvEntityStub stub = m_impl.detachEntityStub();
    const KvUInt64 own = m_impl.objectId().getHandle();
    // An entity with the handle 0x2A writes a single flag if its neighbours are 0x29 and 0x2B.
    // Otherwise both ids follow the flag.
    const bool areBeside = KvUInt64(stub.previous.getHandle()) == own - 1 && KvUInt64(stub.next.getHandle()) == own + 1;
    m_pFiler->wrBool(areBeside);
    if (!areBeside) outStub(stub);
  }
  void inNeighbours() {
    if (!isListed()) {
      for (int i = 0; i < 2; ++i)
        if (m_pFiler->rdInt32() != 0) KvAssert("pFiler->rdInt32() == 0", __FILE__, __LINE__);
      return;
    }
    const KvUInt64 own = m_impl.objectId().getHandle();
    const auto idOf = [this](KvUInt64 handle) { return m_impl.database()->getKvDbObjectId(handle); };
    // Rebuilds the ids from the handle of the entity if the flag is set, so own - 1 and own + 1
    // must mirror the test in outNeighbours.
    const KvEntityStub stub = m_pFiler->rdBool() ? KvEntityStub{idOf(own - 1), idOf(own + 1)} : inStub();
    m_impl.attachEntityStub(stub);
    // Only the next entity is passed on as a reference; the previous one is left to its own
    // predecessor in the list.
    if (!stub.next.isNull()) m_pFiler->addReference(stub.next, KvDb::kSoftOwnershipRef);
  }

  // --- colour and transparency
  void outColor() {
    // For a true colour this is the nearest index. Up to AC1015 it is all that is written, so a
    // transparency is lost with a warning.
    KvUInt16 word = m_impl.colorIndex();
    if (m_version <= KvDb::vAC15) {
      if (!m_impl.m_transparency.isByLayer()) kvdbWarnOfLoss(m_pFiler, msgTransparencyLost);
      return m_pFiler->wrInt16(static_cast<KvInt16>(word));
    }
    if (word > kIndexMask) word = KvCmEntityColor::kACIbyLayer; // it is not an index and would be read as flags
    const KvCmEntityColor& color = m_impl.m_entityColor;
    // At most one of the two values follows the word, and the colour object is preferred. An
    // erased object is not referred to; the stored colour is written if it is more than an index.
    if (!m_impl.colorId().isErased())
      word |= kIsMoreThanIndex | kHasColorObject;
    else if (color.isByColor() || int{color.colorMethod()} == kByPen)
      word |= kIsMoreThanIndex;
    // With index 1, a colour object and a transparency, the word becomes 0xE001. The id follows
    // first, then the transparency.
    if (!m_impl.m_transparency.isByLayer()) word |= kHasTransparency;
    m_pFiler->wrInt16(static_cast<KvInt16>(word));
    if (word & kHasColorObject)
      m_pFiler->wrHardPointerId(m_impl.colorId());
    else if (word & kIsMoreThanIndex)
      m_pFiler->wrInt32(static_cast<KvInt32>(color.color()));
    if (word & kHasTransparency) m_pFiler->wrInt32(static_cast<KvInt32>(m_impl.m_transparency.serializeOut()));
  }
  void inColor() {
    KvInt16 index = m_pFiler->rdInt16();
    // In old versions the word is a signed index and must not be split into flags. In newer ones
    // 0x2007 gives index 7 and announces a transparency.
    const KvUInt16 flags = m_version > KvDb::vAC15 ? static_cast<KvUInt16>(index) : 0;
    if (flags) index &= kIndexMask;
    // The index is corrected before it is stored, since damaged files can contain numbers that are
    // not colours.
    fixColorIndex(index, m_pFiler, m_pEntity);
    m_impl.m_entityColor.setColorIndex(static_cast<KvUInt16>(index));
    // The object flag counts only together with kIsMoreThanIndex, which is how outColor sets it.
    const bool hasObject = flags & kIsMoreThanIndex && flags & kHasColorObject;
    // The id directly follows the word, so it has to be read before the transparency. Without an
    // object, the null id removes an earlier link.
    m_impl.setColorId(hasObject ? m_pFiler->rdHardPointerId() : KvDbObjectId());
    if (flags & kIsMoreThanIndex && !hasObject)
      m_impl.m_entityColor.setColor(static_cast<KvUInt32>(m_pFiler->rdInt32()));
    // A missing value is treated as 0, which stands for the transparency of the layer, as outColor
    // omits the value in just that case.
    m_impl.m_transparency.serializeIn(flags & kHasTransparency ? static_cast<KvUInt32>(m_pFiler->rdInt32()) : 0);
  }

  // --- layer and linetype, which may be missing in damaged files
  void inLayer() {
    const KvDbObjectId layer = m_pFiler->rdHardPointerId();
    // An id that is not valid is replaced by null rather than kept, so the entity does not hold on
    // to a layer that does not exist.
    m_impl.setLayer(layer.isValid() ? layer : KvDbObjectId(), false);
    if (!layer.isValid()) reportMissing(eNoLayer, msgLayer, layer, msgSetToLayer, layerZeroNameStr);
  }
  void inLinetype(int code) {
    // Only kLinetypeById has an id in the file. Reading one for the other codes would shift
    // everything after it.
    const KvDbObjectId linetype = code == Impl::kLinetypeById ? m_pFiler->rdHardPointerId() : standardLinetype(code);
    if (!linetype.isErased()) return m_impl.setLinetype(linetype);
    // Reported before the repair, so the message names the id that was found.
    reportMissing(eNoLinetype, msgLinetype, linetype, msgSetToLinetype, byLayerNameStr);
    m_impl.setLinetype(m_impl.isDBRO() ? standardLinetype(Impl::kLinetypeByLayer) : KvDbObjectId());
  }
  KvDbObjectId standardLinetype(int code) const {
    // An entity that is not yet in a database uses that of the filer. Without either, the linetype
    // stays null.
    const KvDbDatabase* database = m_impl.database() ? m_impl.database() : m_pFiler->database();
    if (!database) return KvDbObjectId();
    if (code == Impl::kLinetypeByLayer) return database->getLinetypeByLayerId();
    return code == Impl::kLinetypeByBlock ? database->getLinetypeByBlockId() : database->getLinetypeContinuousId();
  }
  // Chooses one of three ways to report: as a repair during an audit, as a plain text with the
  // name of the id when several threads are loading, and otherwise as a warning for the entity.
  // Entities outside a database are repaired silently.
  void reportMissing(KvResult code, KvUInt32 found, const KvDbObjectId& id, KvUInt32 repair, const KvString& instead) {
    if (!m_impl.isDBRO()) return;
    kvdbNoteRepaired(m_impl.objectId());
    KvDbBaseHostAppServices& host = kvdbHostOf(m_impl.database());
    if (m_pFiler->getAuditInfo())
      kvdbReportRepair(m_pFiler, m_pEntity, host.formatMessage(found, kvDbGetObjectIdName(id)),
                       host.formatMessage(msgIsInvalid), host.formatMessage(repair, instead));
    // While several threads load the file, the application must not open the entity to get its name.
    else if (m_pFiler->controller() && m_pFiler->controller()->isMTMode())
      host.warning(host.getErrorDescription(code) + L"\n" + kvDbGetObjectIdName(m_impl.objectId()));
    else
      kvdbWarn(code, m_impl.objectId());
  }

  // --- material, shadows, plot style and visual styles
  void outStyles() {
    // Each version adds to the data: material and shadows are written after AC1018, and visual
    // styles after AC1021. inStyles has to use the same limits.
    if (m_version > KvDb::vAC18) {
      const Impl::MaterialCode material = m_impl.materialCode();
      wrTwoBits(m_pFiler, material, kHighFirst);
      if (material == Impl::kMaterialById) m_pFiler->wrHardPointerId(m_impl.materialId());
      m_pFiler->wrUInt8(static_cast<KvUInt8>(m_impl.shadowsFlags()));
    }
    wrTwoBits(m_pFiler, m_impl.plotStyleNameType(), kLowFirst);
    if (m_impl.plotStyleNameType() == KvDb::kPlotStyleById) m_pFiler->wrHardPointerId(m_impl.plotStyleId());
    if (m_version <= KvDb::vAC21) return;
    for (const auto style : kVisualStyleTypes) {
      const KvDbObjectId id = m_impl.visualStyleId(style);
      // Every style writes a flag, even if it is null, because the reader expects one for each
      // type.
      m_pFiler->wrBool(!id.isNull());
      if (!id.isNull()) m_pFiler->wrHardPointerId(id);
    }
  }
  void inStyles() {
    // Reads an id only if one was written. The argument comes from a code or flag that was read
    // just before.
    const auto idIf = [this](bool follows) { return follows ? m_pFiler->rdHardPointerId() : KvDbObjectId(); };
    if (m_version > KvDb::vAC18) {
      const int material = rdTwoBits(m_pFiler, kHighFirst);
      m_impl.setMaterialId(idIf(material == Impl::kMaterialById));
      // Set after the id, so that the code from the file decides where the material comes from.
      m_impl.setMaterialFlags(material);
      m_impl.setShadowsFlags(m_pFiler->rdUInt8());
    }
    m_impl.setPlotStyleNameType(KvDb::PlotStyleNameType(rdTwoBits(m_pFiler, kLowFirst)));
    // The type must already be set, since it tells whether an id follows.
    m_impl.setPlotStyleId(idIf(m_impl.plotStyleNameType() == KvDb::kPlotStyleById));
    if (m_version <= KvDb::vAC21) return;
    for (const auto style : kVisualStyleTypes) m_impl.setVisualStyle(idIf(m_pFiler->rdBool()), style);
  }

  KvDbEntity* m_pEntity;
  Impl& m_impl;
  KvDbDwgFiler* m_pFiler;
  const KvDb::DwgVersion m_version;
};

void KvDbEntity::dwgOutFields(KvDbDwgFiler* filer) const {
  assertReadEnabled();
  KvEntityDwgFields fields(this, filer);
  // Files use the layout of their version; all other filers use the one for memory. dwgInFields
  // makes the same choice, so both sides agree.
  filer->isFile() ? fields.outToFile() : fields.outToMemory();
}

KvResult KvDbEntity::dwgInFields(KvDbDwgFiler* filer) {
  writing<Impl>(this)->dropCaches(); // the extended data are replaced
  KvEntityDwgFields fields(this, filer);
  return filer->isFile() ? fields.inFromFile() : fields.inFromMemory();
}

// --- plain entities: only the ids, in the same order and with the same reference types as in the complete data

bool KvDbEntityImpl::isPlain(const KvDbObject* object) {
  const Impl* impl = kvdbEntityImplOf(object);
  return impl && impl->isExactlyThisClass(*static_cast<const KvDbEntity*>(object)) && impl->isDBRO() &&
         impl->hasOnlyCommonData() && !impl->hasRefs();
}

void KvDbEntityImpl::dwgOutCommonIds(const KvDbObject* entity, KvDbDwgFiler* filer) {
  entity->assertReadEnabled();
  const Impl* impl = kvdbEntityImplOf(entity);
  // The type of the owner reference depends on the filer, and dwgInCommonIds has to make the same
  // distinction.
  filer->filerType() == KvDbFiler::kWblockCloneFiler ? filer->wrHardPointerId(impl->ownerId())
                                                     : filer->wrSoftPointerId(impl->ownerId());
  // Layer and linetype are written as the objects that are used by default if they are unset, just
  // as outToMemory does for filers that examine ids.
  for (const KvDbObjectId& id : {impl->layerId(), impl->linetypeId(), impl->m_plotStyleId, impl->m_materialId})
    filer->wrHardPointerId(id);
}

// Reads back the ids that dwgOutCommonIds wrote, possibly changed by the filer. The order must be
// the same, as nothing in the stream tells the ids apart.
void KvDbEntityImpl::dwgInCommonIds(KvDbObject* entity, KvDbDwgFiler* filer) {
  entity->assertWriteEnabled();
  Impl* impl = kvdbEntityImplOf(entity);
  impl->dropCaches();
  impl->setOwnerId(filer->filerType() == KvDbFiler::kWblockCloneFiler ? filer->rdHardPointerId()
                                                                      : filer->rdSoftPointerId());
  // The members are set directly, so the flags for given properties stay as they are.
  for (KvDbObjectId* id : {&impl->m_layerId, &impl->m_linetypeId, &impl->m_plotStyleId, &impl->m_materialId})
    *id = filer->rdHardPointerId();
}
