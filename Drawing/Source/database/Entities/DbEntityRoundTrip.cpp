// Properties that older DWG versions do not support. They are saved as groups in the entity's extended data for "ACAD":
//
//   RTLwPs          up to AC1014   1070 index of the lineweight + 128
//   RTTcAl          up to AC1015   1070 flags and nearest index, 1071 true colour, 1000 its key in the drawing
//   RTMaterial      up to AC1018   1005
//   RTShadowFlags   up to AC1018   1070
//   RT...Style      up to AC1021   1005
#include "Annotation/OldAnnotations.h"
#include "DbColor.h"
#include "DbDatabase.h"
#include "DbEntityExtensions.h"
#include "DbEntityImpl.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "Host/HostReports.h"
#include "Objects/Conversion.h"
#include "XData/AcadGroups.h"
#include "Blocks/EntityContainer.h"
#include <algorithm>

namespace {

constexpr const KvChar *kLineWeightKey = L"RTLwPs", *kColorKey = L"RTTcAl", *kMaterialKey = L"RTMaterial",
                       *kShadowsKey = L"RTShadowFlags";
constexpr const KvChar* kVisualStyleKeys[] = {L"RTVisualStyle", L"RTFaceStyle", L"RTEdgeStyle"};
constexpr int kLineWeightOffset = 128;
enum ColorFlags : int { kNearestIndexMask = 0xFF, kHasKey = 0x4000, kAlwaysSet = 0x9200 };

KvResBufPtr number(int value) { return KvResBuf::newRb(1070, static_cast<KvInt16>(value)); }

// In old files, the associative hatches of a boundary entity are stored here instead of among its reactors.
void takeHatches(KvAcadGroups& groups, KvDbObject* entity) {
  for (KvAcadGroups::Values values; groups.takeBraced(L"ASC_BOUNDS", L"HATCH", values);)
    for (const KvResBufPtr& value : values)
      if (value->restype() == 1005)
        if (const KvDbObjectId hatch = value->getObjectId(entity->database()); !hatch.isNull())
          entity->addPersistentReactor(hatch);
}

void warnOfStylesBeyondDxf(const KvDbObject* entity) {
  KvDbBaseHostAppServices& host = kvdbHostOf(entity->database());
  host.warning(host.formatMessage(msgFaceAndEdgeStylesLeftOut, kvDbGetObjectName(entity)));
}

} // namespace

void KvDbEntityImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(object, type, version);
  const KvSmartPtr<KvDbAnnotativeObjectPE> annotative = KvDbAnnotativeObjectPE::cast(object);
  if (!annotative.isNull() && annotative->decompose(object, type, version)) return;
  if (type != KvDb::kDwg && hasFaceOrEdgeStyle()) warnOfStylesBeyondDxf(object);
  if (type != KvDb::kDwg || version <= KvDb::vAC12 || !kvdbSavesRoundTrip(object)) return;
  if (version <= KvDb::vAC14 && m_lineWeightIndex != kLineWeightIndexByLayer) {
    KvAcadGroups groups(object);
    groups.add(kLineWeightKey, {number(m_lineWeightIndex + kLineWeightOffset)});
    groups.store();
  }
  if (version <= KvDb::vAC21) {
    KvAcadGroups groups(object);
    addRoundTripGroups(groups, version);
    groups.storeOrThrow();
  }
  setModifiedGraphics(false);
}

bool KvDbEntityImpl::fitsDwgAsItIs(KvDb::DwgVersion version) const {
  if (version > KvDb::vAC21) return true;
  const auto hasStyle = [this](KvDbEntity::VisualStyleType style) { return !visualStyleId(style).isNull(); };
  return (version > KvDb::vAC15 || (!m_entityColor.isByColor() && colorId().isNull())) &&
         materialCode() == kMaterialByLayer && shadowsFlags() == 0 && std::ranges::none_of(kVisualStyleTypes, hasStyle);
}

void KvDbEntityImpl::addRoundTripGroups(KvAcadGroups& groups, KvDb::DwgVersion version) const {
  if (const KvCmColor own = color(); version <= KvDb::vAC15 && own.isByColor()) {
    const bool hasKey = own.hasColorName();
    // If the index in the file has changed when it is read again, the true colour is ignored.
    groups.add(kColorKey, {number(kAlwaysSet | (hasKey ? kHasKey : 0) | (colorIndex() & kNearestIndexMask)),
                           KvResBuf::newRb(1071, own.color()),
                           KvResBuf::newRb(1000, hasKey ? own.getDictionaryKey() : KvString(L"$$NoName$$"))});
  }
  if (version <= KvDb::vAC18) {
    if (materialCode() != kMaterialByLayer) groups.add(kMaterialKey, {KvResBuf::newRb(1005, materialId())});
    if (shadowsFlags() != 0) groups.add(kShadowsKey, {number(shadowsFlags())});
  }
  for (const auto style : kVisualStyleTypes)
    if (!visualStyleId(style).isNull())
      groups.add(kVisualStyleKeys[style], {KvResBuf::newRb(1005, visualStyleId(style))});
}

void KvDbEntityImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                    KvDbAuditInfo* auditInfo) {
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  const KvDbObjectPtr colorObject = colorId().openObject();
  if (const KvDbColorPtr named = KvDbColor::cast(colorObject); !named.isNull())
    m_entityColor = named->entityColor();
  else if (!colorObject.isNull())
    setColorId(KvDbObjectId()); // in a damaged file this can be another object, and reading the colour would throw
  if (hasXData(nullptr)) {
    KvAcadGroups groups(object);
    takeRoundTripGroups(groups);
    takeHatches(groups, object);
    groups.store();
  }
  if (hasRefs() && !kvdbIsAnnotationCompositionDisabled()) extensionAttached(object);
  restoreSubentFromProxyData(static_cast<KvDbEntity*>(object));
  setModifiedGraphics(false);
}

void KvDbEntityImpl::takeRoundTripGroups(KvAcadGroups& groups) {
  for (const KvResBufPtr& weight : groups.take(kLineWeightKey, {1070}))
    m_lineWeightIndex = static_cast<KvInt8>(weight->getInt16() - kLineWeightOffset);
  takeTrueColor(groups);
  for (const KvResBufPtr& material : groups.take(kMaterialKey, {1005}))
    setMaterial(material->getObjectId(database()), false);
  for (const KvResBufPtr& shadows : groups.take(kShadowsKey, {1070})) setShadowsFlags(shadows->getInt16());
  for (const auto style : kVisualStyleTypes)
    for (const KvResBufPtr& id : groups.take(kVisualStyleKeys[style], {1005}))
      setVisualStyle(id->getObjectId(database()), style);
}

void KvDbEntityImpl::takeTrueColor(KvAcadGroups& groups) {
  const KvAcadGroups::Values values = groups.take(kColorKey, {1070, 1071, 1000}, 1);
  if (values.empty()) return;
  const int flags = values[0]->getInt16();
  if ((flags & kNearestIndexMask) != colorIndex()) return; // the colour was changed by an older program
  m_entityColor.setColor(static_cast<KvUInt32>(values[1]->getInt32()));
  // The colour object may not have its true colour yet, so the two are not compared.
  if (flags & kHasKey && values.size() == 3) setColorId(colorIdForKey(m_entityColor, values[2]->getString()));
}
