/*
 * Damages the layer table or the fields of layer 0 on purpose, runs the audit, and compares the
 * number of faults found or fixed with the damage done. The damage goes through the Impl classes,
 * since the public setters refuse such values. The first test covers the place and existence of
 * layer 0 in its table, the second the colour, linetype and plot style of a record.
 */
#include "Audits.h"
#include "DxfTape.h"
#include "Layers/DbLayerTableImpl.h"
#include "TestLayers.h"

using LayerAudit = LayerTest;

TEST_F(LayerAudit, layerZeroIsMadeByItsTableAndStandsFirst) {
  KvDbLayerTablePtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  KvDbLayerTableImpl* impl = implOf<KvDbLayerTableImpl>(table);
  const KvDbObjectId a = add(L"A"), b = add(L"B");
  // B now stands ahead of layer 0, which is the one fault the audit has to repair.
  KvDbSymbolTableImpl::moveToFront(table, b);
  table.release();
  const auto audit = [&](KvDbAuditInfo* info) { impl->auditLayerZero(info); };
  expectOnlyFixed(1, audit);
  EXPECT_EQ(impl->getIndexById(zero), 0);

  table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  // With A and B still in the table, a new layer 0 has to be made and then moved to index 0, hence
  // two fixes.
  KvDbSymbolTableImpl::removeId(table, zero);
  table.release();
  KvDbAuditInfo fix;
  fix.setFixErrors(true);
  audit(&fix);
  EXPECT_EQ(fix.numFixes(), 2) << "made, and brought to the front";
  table = database->getLayerTableId().safeOpenObject();
  EXPECT_EQ(open(table->getAt(L"0"))->plotStyleName(), L"Normal");
  EXPECT_TRUE(table->getAt(L"a") == a && table->getAt(L"b") == b);
}

TEST_F(LayerAudit, aLayerThatIsOnlyLookedAtStaysAsItIs) {
  struct Case {
    KvUInt32 color;
    KvDbObjectId linetype, plotStyle;
    int errors;
  };
  const KvDbObjectId dashed = linetype(L"Dashed"), normal = open(zero)->plotStyleNameId();
  // Null ids count as sound. 0xC3000100 differs from the accepted 0xC3000005 only in its index,
  // 256, which setColorIndex() refuses too. The last row has a bad colour, linetype and plot style
  // at once, and each counts separately.
  const Case cases[] = {{0xC3000005, dashed, normal, 0},
                        {0xC5000000, KvDbObjectId(), KvDbObjectId(), 0},
                        {0xC2102030, dashed, normal, 0},
                        {0xC3000100, dashed, normal, 1},
                        {0xC0000000, dashed, normal, 1},
                        {0x11000000, dashed, normal, 1},
                        {0xC3000005, linetype(L"ByLayer"), normal, 1},
                        {0xC3000005, zero, normal, 1},
                        {0xC3000005, dashed, dashed, 1},
                        {0x11000000, linetype(L"ByBlock"), zero, 3}};
  for (const Case& each : cases) {
    KvDbLayerTableRecordImpl* impl = implOf<KvDbLayerTableRecordImpl>(open(zero));
    // All three values are set in every round, so nothing that an earlier row left behind can
    // change the count.
    impl->m_color.setColor(each.color);
    impl->setLinetype(each.linetype);
    impl->setPlotStyleId(each.plotStyle);
    expectAuditRepairs(zero, each.errors);
  }
}
