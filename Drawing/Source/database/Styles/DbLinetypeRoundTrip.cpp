// Linetypes in DXF files. Before AC1027, these files cannot store that a shape or text is upright. Therefore the flags
// of all dashes are in the round-trip record, as the bytes of 32-bit numbers: first how many numbers there are,
// including this one, and then one number for each dash.
#include "DbLinetypeTableRecordImpl.h"
#include "DbTextStyleTableRecord.h"
#include "Dictionaries/RoundTripRecord.h"
#include <algorithm>

namespace {

constexpr KvChar kUprightKey[] = L"ACAD_ROUNDTRIP_2011_LINETYPE";

void writeDashNumbers(KvDbObject* linetype, const std::vector<KvUInt32>& numbers) {
  KvBinaryData bytes;
  for (const KvUInt32 number : numbers)
    for (int shift = 0; shift < 32; shift += 8) bytes.append(static_cast<KvUInt8>(number >> shift));
  KvRoundTripWriter(linetype).key(kUprightKey).value(310, bytes).append();
}

std::vector<KvUInt32> takeDashNumbers(KvDbObject* linetype) {
  KvRoundTripReader in(linetype);
  KvBinaryData bytes;
  if (!in.group(kUprightKey, 310, bytes)) return {};
  in.finish();
  std::vector<KvUInt32> numbers(bytes.size() / 4);
  for (KvUInt32 i = 0; i < 4 * numbers.size(); ++i) numbers[i / 4] |= KvUInt32(bytes[i]) << i % 4 * 8;
  return numbers;
}

} // namespace

void KvDbLinetypeTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbSymbolTableRecordImpl::decomposeForSave(object, type, version);
  dropStandardsExemption(type, version);
  const auto isUpright = [](const KvGiLinetypeDash& dash) { return dash.has(KvGiLinetypeDash::kIsUpright); };
  if (type == KvDb::kDwg || version >= KvDb::vAC27 || std::none_of(dashes().begin(), dashes().end(), isUpright)) return;
  const KvUInt32 count = std::min(dashes().size(), kMostInDxf);
  std::vector<KvUInt32> numbers{count + 1};
  for (int i = 0; i < static_cast<int>(count); ++i) {
    numbers.push_back(dash(i).flags);
    dash(i).set(KvGiLinetypeDash::kIsUpright, false);
  }
  if (version > KvDb::vAC12) writeDashNumbers(object, numbers); // files of AC1009 have neither shapes nor xrecords
}

void KvDbLinetypeTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                                 KvDbAuditInfo* auditInfo) {
  KvDbSymbolTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  if (objectId().isErased()) return;
  const std::vector<KvUInt32> numbers = takeDashNumbers(object);
  if (numbers.empty()) return;
  object->assertWriteEnabled();
  KV_ASSERT_TEXT_ONCE(numbers[0] == dashes().size() + 1, "nDataCount == (KvInt32)(m_dashes.size() + 1)");
  for (KvUInt32 i = 1; i < numbers[0] && i < numbers.size() && i <= dashes().size(); ++i) {
    const KvUInt32 nFlags = numbers[i];
    KV_ASSERT_ONCE(nFlags <= 12);
    dash(static_cast<int>(i - 1)).flags = static_cast<KvUInt16>(nFlags);
  }
}

// A shape file has no name from which its xref could be found, so it gets the xref of the linetype.
void KvDbLinetypeTableRecordImpl::adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) {
  KvDbSymbolTableRecordImpl::adjustXrefDependenceFromDXF(blockTable);
  const KvDbObjectId block = xRefBlockId(static_cast<KvDbSymbolTableRecord*>(getObject()));
  if (block.isNull()) return;
  for (const KvGiLinetypeDash& dash : dashes()) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(KvDbObjectId(dash.styleId).openObject());
    if (style.isNull() || !style->isDependent() || !style->isShapeFile() || !xRefBlockId(style).isNull()) continue;
    if (style->upgradeOpen() == eOk) setXrefBlockId(style, block);
  }
}
