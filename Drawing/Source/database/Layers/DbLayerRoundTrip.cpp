// Layers in files of older versions. Up to AC1018, names cannot begin with an asterisk. Data that a DWG version has no
// fields for is stored in the round-trip record.
#include "DbLayerTableRecordImpl.h"
#include "DbNames.h"
#include "DbSymbolTable.h"
#include "Dictionaries/RoundTripRecord.h"

namespace {

constexpr KvInt8 kDefaultLineWeightIndex = 31;

KvString withoutStar(const KvString& name) { return name.mid(1); }

void setSystemLayerState(KvDbLayerTableRecord* layer, const KvString& description, bool isProtected) {
  if (layer->description() != description) layer->setDescription(description);
  layer->setIsFrozen(isProtected);
  layer->setIsLocked(isProtected);
}

void unhideForOldFile(KvDbLayerTableRecord* layer) {
  const KvString base = withoutStar(layer->getName());
  if (layer->getName() == layerSystemLightsNameStr)
    setSystemLayerState(layer, L"Special layer for Autodesk lights, do not use", true);
  KvString name = base;
  {
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(layer->ownerId().openObject());
    for (int number = 1; !table.isNull() && table->has(name); ++number) name.format(L"%ls%d", base.c_str(), number);
  }
  implOf<KvDbLayerTableRecordImpl>(layer)->setName(name);
}

void hideSystemLayer(KvDbLayerTableRecord* layer) {
  const KvString name = layer->getName();
  const bool wasUnhidden =
      name == withoutStar(layerSystemLightsNameStr) || name == withoutStar(layerConstraintsNameStr);
  if (!wasUnhidden && name != L"*LayerNameForDynamicConstraint") return;
  if (wasUnhidden) setSystemLayerState(layer, KvString(), false);
  try {
    layer->setName(wasUnhidden ? L'*' + name : KvString(layerConstraintsNameStr));
  } catch (const KvError_DuplicateRecordName&) { // the drawing already has a layer of that name
  }
}

// Returns false if there is no such group. Removes a group whose value has another type, and returns false too.
template<class T> bool takeLayerGroup(KvRoundTripReader& in, const KvChar* key, int code, T& value) {
  if (!in.key(key)) return false;
  if (in.value(code, value)) return true;
  in.skipGroup();
  return false;
}

} // namespace

void KvDbLayerTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  auto* layer = static_cast<KvDbLayerTableRecord*>(object);
  if (version <= KvDb::vAC18 && layer->isHidden()) {
    if (getName().getLength() == 1) {
      (void)layer->erase(); // an overrule may refuse this
      return;
    }
    unhideForOldFile(layer);
  }
  if (type == KvDb::kDwg && kvdbSavesRoundTrip(layer)) writeRoundTrip(layer, version);
  KvPlotStyleRef::decomposeForSave(object, type, version);
  dropStandardsExemption(type, version);
}

void KvDbLayerTableRecordImpl::writeRoundTrip(KvDbLayerTableRecord* layer, KvDb::DwgVersion version) const {
  KvRoundTripWriter out(layer);
  if (version <= KvDb::vAC14) {
    if (m_lineWeightIndex != kDefaultLineWeightIndex) out.group(L"LINEWEIGHT", 280, m_lineWeightIndex);
    if (const KvString style = layer->plotStyleName(); style.iCompare(plotStyleNormalNameStr) != 0)
      out.group(L"PLOTSTYLENAMESTR", 1, style);
    if (!isPlottable()) out.group(L"PLOTBIT", 280, 0);
  }
  if (version <= KvDb::vAC15 && m_color.isByColor()) {
    out.group(L"COLORACI", 70, colorIndexOf(m_color));
    out.group(L"COLORTRUE", 90, m_color.color());
    if (!m_color.colorName().isEmpty()) out.group(L"COLORNAME", 1, m_color.colorName());
    // other programs ignore this group
    if (!m_color.bookName().isEmpty()) out.group(L"COLORBOOK", 1, m_color.bookName());
  }
  if (version <= KvDb::vAC18) out.idGroup(L"MATERIAL", 340, m_materialId);
  out.append();
}

void KvDbLayerTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                              KvDbAuditInfo* auditInfo) {
  KvPlotStyleRef::composeForLoad(object, type, version, auditInfo);
  if (objectId().isErased()) return;
  hideSystemLayer(static_cast<KvDbLayerTableRecord*>(object));
  takeRoundTrip(static_cast<KvDbLayerTableRecord*>(object));
}

void KvDbLayerTableRecordImpl::takeRoundTrip(KvDbLayerTableRecord* layer) {
  KvRoundTripReader in(layer);
  if (!in.hasRecord()) return;
  layer->assertWriteEnabled();
  takeLayerGroup(in, L"LINEWEIGHT", 280, m_lineWeightIndex);
  if (KvString style; takeLayerGroup(in, L"PLOTSTYLENAMESTR", 1, style))
    (void)layer->setPlotStyleName(style); // refused in a drawing whose plot styles depend on colours
  takeLayerGroup(in, L"PLOTBIT", 280, m_isPlottable);

  KvCmColor color = m_color;
  KvInt16 indexWhenSaved = colorIndexOf(m_color);
  takeLayerGroup(in, L"COLORACI", 70, indexWhenSaved);
  if (KvUInt32 word; takeLayerGroup(in, L"COLORTRUE", 90, word)) color.setColor(word);
  KvString book;
  takeLayerGroup(in, L"COLORBOOK", 1, book);
  if (KvString name; takeLayerGroup(in, L"COLORNAME", 1, name)) color.setNames(name, book);
  // Otherwise a program without support for true colours has changed the colour.
  if (indexWhenSaved == colorIndexOf(m_color) && color.isByColor()) m_color = color;

  takeLayerGroup(in, L"MATERIAL", 340, m_materialId);
  in.finish();
}
