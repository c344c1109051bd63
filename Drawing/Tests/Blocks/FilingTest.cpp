/*
 * Tests what blocks, their begin and end markers and their entity lists keep when they are written
 * and read again. Most tests send an object through roundTrip, by copy, undo, page, DWG or DXF,
 * and compare what was read with the source. Older DWG versions file the entities of a block as a
 * chain of links, which the tests also break on purpose. Other tests write a DXF tape by hand or
 * read it into a second database, to see what is repaired or made on the way.
 */
#include "DxfTape.h"
#include "RoundTrip.h"
#include "TestBlocks.h"
#include "DbEntityExtensions.h"

namespace {

// The door has values that differ from the defaults and five wires, of which e[2] is erased;
// living holds the other four.
class BlockFiling : public Blocks {
protected:
  BlockFiling() {
    const KvDbBlockTableRecordPtr made = block(door);
    made->setOrigin({1, 2, 3});
    made->setComments(L"oak");
    made->setPreviewIcon(icon());
    made->setLayoutId(database->findLayoutNamed(L"Layout1"));
    made->setBlockInsertUnits(KvDb::kUnitsMillimeters);
    made->setBlockScaling(KvDbBlockTableRecord::kUniform);
    made->setExplodable(false);
    database->startUndoRecord();
    EXPECT_EQ(openAs(e[2])->erase(), eOk);
  }
  static KvBinaryData icon() {
    KvBinaryData bytes;
    bytes.resize(5, 7);
    return bytes;
  }
  // The block as it is read from a file up to AC1015: with two ids, and links between the entities.
  KvDbBlockTableRecordPtr readLinked() { return roundTrip(block(door), {Via::kDwg, KvDb::vAC15}); }
  // A stub holds the entity before and the entity after; an empty stub removes the links.
  static void link(const KvDbObjectId& id, const KvEntityStub& stub) {
    record(openAs<Wire>(id))->attachEntityStub(stub);
  }
  static std::string dxfOf(const KvDbObject* object, KvDb::DwgVersion version) {
    DxfTape file(object->database());
    file.tape.version = version;
    // R12 has a method of its own for writing the fields.
    version > KvDb::vAC12 ? object->dxfOutFields(&file) : object->dxfOutFields_R12(&file);
    return file.tape.text();
  }

  // The order of these members matters: e is filled into door, and living is picked from e. All
  // are ready before the constructor body runs.
  const KvDbObjectId door = addBlock(L"Door");
  const Ids e = fill(door, 5), living{e[0], e[1], e[3], e[4]};
};

} // namespace

TEST_F(BlockFiling, memoryKeepsAllAndAPageAlsoTheErasedEntities) {
  const KvDbObjectId anonymous = addBlock(L"*U");
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage}) {
    const KvDbBlockTableRecordPtr read = roundTrip(block(door), {via});
    EXPECT_EQ(read->origin(), KvGePoint3d(1, 2, 3));
    EXPECT_EQ(read->comments(), L"oak");
    EXPECT_EQ(read->getLayoutId(), block(door)->getLayoutId());
    EXPECT_FALSE(read->explodable());
    // Only a page brings the entity list back, and it includes the erased e[2]. A copy or an undo
    // image of the record alone lists none.
    EXPECT_EQ(all(read->ids(true, false)), via == Via::kPage ? e : Ids()) << Way{via};
    const KvDbBlockTableRecordPtr numbered = roundTrip(block(anonymous), {via});
    // The full name, *U2, followed by the base name without the number, *U.
    EXPECT_EQ(numbered->getName() + implOf<BlockImpl>(numbered)->baseName(), L"*U2*U");
  }
}

TEST_F(BlockFiling, whatAFileListsTwiceIsListedOnce) {
  // Goes round the public interface to list an entity a second time.
  implOf<BlockImpl>(block(door))->appendId(e[1]);
  EXPECT_EQ(all(roundTrip(block(door), {Via::kDwg, KvDb::vAC18})->ids()), living);
  ASSERT_FALSE(services.warnings.empty());
  EXPECT_GE(services.warnings[0].second.find(L"is listed twice"), 0);
}

// The preview icon, the layout and the nested external references are kept from AC1015 on, units,
// scaling and explodability only in versions after vAC18. The ids of references to the block are
// not filed in any of them.
TEST_F(BlockFiling, filesKeepWhatTheirVersionHas) {
  BlockImpl::addReferenceId(block(door), append(model));
  BlockImpl::addNestedXrefId(block(door), paper);
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC32}) {
      SCOPED_TRACE(testing::Message() << (Way{via, version}));
      const KvDbBlockTableRecordPtr read = roundTrip(block(door), {via, version});
      implOf<BlockImpl>(read)->verifyContent();
      KvBinaryData bytes;
      read->getPreviewIcon(bytes);
      KvDbObjectIdArray nested;
      BlockImpl::getNestedXrefIds(read, nested);
      EXPECT_EQ(read->getName(), L"Door");
      EXPECT_EQ(all(read->ids(true, false)), via == Via::kDwg ? living : Ids());
      // In DXF the base point is written with the begin marker, not with the block record, so the
      // record alone comes back without it.
      EXPECT_EQ(read->origin() == KvGePoint3d(1, 2, 3), via == Via::kDwg);
      EXPECT_EQ(bytes == icon(), version > KvDb::vAC14);
      EXPECT_EQ(read->isLayout(), version > KvDb::vAC14);
      EXPECT_EQ(nested.contains(paper), version > KvDb::vAC14);
      EXPECT_EQ(read->blockInsertUnits() == KvDb::kUnitsMillimeters, version > KvDb::vAC18);
      EXPECT_EQ(read->blockScaling() == KvDbBlockTableRecord::kUniform && !read->explodable(), version > KvDb::vAC18);
      EXPECT_FALSE(BlockImpl::hasReferenceIds(read));
      block(door)->openBlockBegin()->objectId()->setOwnerId(door); // reading has made `read` the owner of the marker
    }
}

TEST_F(BlockFiling, anExternalReferenceHasAPathAndNoEntities) {
  implOf<BlockImpl>(block(door))->setFlag(+BlockImpl::kFromXref | BlockImpl::kResolved, true);
  block(door)->setPathName(L"site.dwg");
  block(door)->setIsUnloaded(true);
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage, Via::kDwg}) {
    const KvDbBlockTableRecordPtr read = roundTrip(block(door), {via});
    EXPECT_EQ(read->pathName(), L"site.dwg");
    EXPECT_EQ(read->xrefStatus(), KvDb::kXrfUnloaded);
    // Being resolved is a state of the running session: copies and pages keep it, undo images and
    // files don't.
    EXPECT_EQ(read->isResolved(), via == Via::kCopy || via == Via::kPage);
    EXPECT_EQ(read->newIterator()->done(), via != Via::kPage); // a text may say that the drawing is missing
  }
}

TEST_F(BlockFiling, aChainOfLinksIsWalkedBeforeItIsComplete) {
  const KvDbBlockTableRecordPtr read = readLinked();
  // Walked backwards, the chain yields its entities from the last to the first without the list
  // being complete.
  EXPECT_EQ(all(read->ids(false)), Ids(living.rbegin(), living.rend()));
  EXPECT_FALSE(implOf<BlockImpl>(read)->isFullyLoaded());
  // Appending to a chain that isn't fully loaded must still put the new entity behind all the
  // others.
  const KvDbObjectId later = read->appendKvDbEntity(Wire::createObject());
  EXPECT_EQ(all(read->ids()), (Ids{e[0], e[1], e[3], e[4], later}));
  // Once the list is complete, the links in the entities are no longer needed and are gone.
  for (const KvDbObjectId& id : living) EXPECT_TRUE(record(openAs<Wire>(id))->entityStub().isEmpty());
}

TEST_F(BlockFiling, aBrokenChainEndsAtTheBreakUnlessItIsRecovered) {
  for (size_t broken = 0; broken < 3; ++broken)
    for (const bool isRing : {false, true})
      for (const bool recovers : {false, true}) {
        SCOPED_TRACE(testing::Message() << broken << isRing << recovers);
        const KvDbBlockTableRecordPtr read = readLinked();
        // The entity keeps its true predecessor, but its successor is either missing or the first
        // entity, which closes a ring. Three breaks are tried, as the last of the four entities
        // has no successor to lose.
        link(living[broken], {broken ? living[broken - 1] : KvDbObjectId(), isRing ? living[0] : KvDbObjectId()});
        services.warnings.clear();
        KvDbAuditInfo audit;
        implOf<BlockImpl>(read)->verifyContent(recovers ? &audit : nullptr);
        // With the break at index 1, a plain check stops after e[0] and e[1] and warns once. With
        // an audit all four are found again, which counts as one fix and gives no warning.
        EXPECT_EQ(all(read->ids()), recovers ? living : Ids(living.begin(), living.begin() + long(broken) + 1));
        EXPECT_EQ(services.warnings.size(), recovers ? 0u : 1u);
        EXPECT_EQ(audit.numFixes(), recovers ? 1 : 0);
        // Removes the links, so that the next pass doesn't begin with broken ones.
        for (const KvDbObjectId& id : living) link(id, {});
      }
}

// Pages and DWG files bring back the ids of the wires and of the sequence end. A copy starts with
// an empty container, since the wires still belong to the source.
TEST_F(BlockFiling, theListOfAnEntityEndsWithItsSequenceEnd) {
  const CablePtr cable = openAs<Cable>(addCable(model, 2));
  for (const Way& way : {Way{Via::kPage}, Way{Via::kDwg, KvDb::vAC15}, Way{Via::kDwg}, Way{Via::kCopy}}) {
    const CablePtr read = roundTrip(cable, way);
    const bool isCopy = way.via == Via::kCopy;
    EXPECT_EQ(read->wires()->entries(), isCopy ? KvObjectContainer::Entries() : cable->wires()->entries()) << way;
    EXPECT_EQ(read->wires()->getSeqEndId(), isCopy ? KvDbObjectId() : cable->wires()->getSeqEndId()) << way;
  }
}

TEST_F(BlockFiling, entitiesKnowTheirSpaceInEveryFile) {
  for (const KvDbObjectId& owner : {model, paper, door})
    for (const Way& way : {Way{Via::kDwg}, Way{Via::kDxf}, Way{Via::kDxf, KvDb::vAC12}}) {
      // In R12 files, this depends on the entity's position in the file.
      const bool isTold = owner != door || way.version > KvDb::vAC12;
      EXPECT_EQ(roundTrip(openAs<Wire>(append(owner)), way)->ownerId(), isTold ? owner : model) << way;
    }
  const KvDbObjectId wire = openAs<Cable>(addCable(paper, 1))->wires()->firstSubEntId();
  EXPECT_NE(dxfOf(openAs(wire), KvDb::vAC32).find("67"), std::string::npos);
  // A wire inside a cable belongs to the cable and must come back with that owner, not with the
  // space the cable is in.
  EXPECT_EQ(roundTrip(openAs<Wire>(wire), {Via::kDxf})->ownerId(), wire->ownerId());
}

TEST_F(BlockFiling, theBeginMarkerTellsOfItsBlockInDxf) {
  implOf<BlockImpl>(block(door))->setFlag(BlockImpl::kFromXref | BlockImpl::kFromOverlay, true);
  block(door)->setPathName(L"site.dwg");
  block(door)->setIsUnloaded(true);
  for (const KvDb::DwgVersion version : {KvDb::vAC32, KvDb::vAC14, KvDb::vAC12}) {
    const KvDbDatabasePtr other = services.createDatabase();
    // The other database has no block named Door, so reading the marker has to make one and fill
    // it with what the marker tells.
    DxfTape file(other);
    file.tape.version = version;
    const KvDbBlockBeginPtr written = block(door)->openBlockBegin(), read = KvDbBlockBegin::createObject();
    version > KvDb::vAC12 ? written->dxfOutFields(&file) : written->dxfOutFields_R12(&file);
    other->addKvDbObject(read);
    ASSERT_EQ(read->dxfIn(&file), eOk);
    const KvDbBlockTableRecordPtr made = block(read->ownerId());
    EXPECT_EQ(made->objectId(), KvDbSymUtil::getBlockId(L"Door", other));
    EXPECT_EQ(made->origin(), KvGePoint3d(1, 2, 3));
    EXPECT_EQ(made->pathName(), L"site.dwg");
    EXPECT_TRUE(made->isFromExternalReference());
    // R12 keeps the path and the fact that the block is a reference, but not the overlay, the
    // unloaded state or the comments.
    EXPECT_EQ(made->isFromOverlayReference() && made->isUnloaded() && made->comments() == L"oak",
              version > KvDb::vAC12);
    EXPECT_EQ(file.audit.numFixes(), version > KvDb::vAC12 ? 1 : 0); // the block record is missing in this file
  }
  const KvDbBlockBeginPtr twice = add<KvDbBlockBegin>();
  DxfTape file(database);
  file.tape.version = KvDb::vAC12;
  block(door)->openBlockBegin()->dxfOutFields_R12(&file);
  // The door already has a begin marker in this database, so a second one for the same name is
  // refused.
  EXPECT_EQ(twice->dxfIn(&file), eWasErased);
}

TEST_F(BlockFiling, theBeginMarkerHasTheNumberOfAnAnonymousBlockInDwg) {
  const KvDbObjectId id = addBlock(L"*U");
  EXPECT_EQ(roundTrip(block(id), {Via::kDwg})->getName(), L"*U");
  const KvDbBlockBeginPtr begin = block(id)->openBlockBegin(KvDb::kForWrite);
  // The round trip above made the block it read the owner of the marker, so the true owner is put
  // back before the marker is written.
  begin->setOwnerId(id);
  // The callback takes the number off the block's name. That the table finds *U2 afterwards shows
  // that the number came back with the marker, as the record alone yields only *U.
  ways::throughDwg(begin, add<KvDbBlockBegin>(), KvDb::vAC32,
                   [&] { implOf<BlockImpl>(block(id))->restoreName(L"*U"); });
  EXPECT_EQ(table()->getAt(L"*U2"), id);
  const KvDbBlockEndPtr end = block(id)->openBlockEnd(KvDb::kForWrite);
  EXPECT_EQ(end->setLayer(walls), eOk);
  for (const Way& way : kAllWays) EXPECT_EQ(differences(end, roundTrip(end, way)), "") << way;
}

TEST_F(BlockFiling, aTableInDxfKeepsTheFirstOfOneNameAndNamesTheNameless) {
  const KvDbDatabasePtr other = services.createDatabase(false);
  DxfTape file(other);
  file.tableClass = L"AcDbBlockTable";
  file.wrString(0, L"TABLE");
  file.wrSubclassMarker(L"AcDbSymbolTable");
  // Six records give five blocks: DOOR equals Door when case is ignored and is dropped, and the
  // empty name is replaced by a made-up one. These are the two fixes. The model and paper spaces
  // come first in the table, wherever they stand in the file.
  for (const KvChar* name : {L"*U7", L"*Model_Space", L"Door", L"DOOR", L"", L"*PAPER_SPACE"}) {
    file.wrString(0, L"BLOCK_RECORD");
    file.wrSubclassMarker(L"AcDbSymbolTableRecord");
    file.wrSubclassMarker(L"AcDbBlockTableRecord");
    file.wrName(2, name);
  }
  file.wrString(0, L"ENDTAB");
  const KvDbBlockTablePtr read = file.readObject();
  const Ids ids = all(read->ids());
  ASSERT_EQ(ids.size(), 5u);
  EXPECT_EQ(nameOf(ids[0]) + nameOf(ids[1]) + nameOf(ids[2]) + nameOf(ids[3]), L"*Model_Space*PAPER_SPACE*U7Door");
  EXPECT_FALSE(nameOf(ids[4]).isEmpty());
  EXPECT_EQ(file.audit.numFixes(), 2);
  EXPECT_EQ(all(roundTrip(table(), {Via::kDwg})->ids()), all(table()->ids()));
}

// The transform that the entity missed waits in its extension dictionary. Loading applies it and
// then removes the data, and with it the dictionary that has become empty.
TEST_F(BlockFiling, anEntityTakesTheMoveThatItMissedAsAProxy) {
  struct Shift : KvDbPlaceHolder, KvDbProxyEntityTransform {
    KvGeMatrix3d transform() const override { return KvGeMatrix3d::translation({10, 0, 0}); }
  };
  const WirePtr wire = openAs<Wire>(e[0]);
  wire->createExtensionDictionary();
  openAs<KvDbDictionary>(wire->extensionDictionary())->setAt(L"ACAD_PROXY_DATA", KvDbNewObject<Shift>::createObject());
  // Clears the mark, so that the wire counts as not yet composed.
  e[0]->setFlags(0, kComposedMark);
  wire->composeForLoad(KvDb::kDwg, KvDb::vAC15, nullptr);
  EXPECT_EQ(wire->ends[0], KvGePoint3d(10, 0, 0));
  EXPECT_TRUE(wire->extensionDictionary().isNull());

  // An entity that refuses to be transformed. Its data must stay, or the move would be lost.
  struct Stiff : Wire {
    KvResult subTransformBy(const KvGeMatrix3d&) override { return eNotUniform; }
  };
  const WirePtr stiff = KvDbNewObject<Stiff>::createObject();
  const KvDbObjectId id = block(door)->appendKvDbEntity(stiff);
  stiff->createExtensionDictionary();
  openAs<KvDbDictionary>(stiff->extensionDictionary())->setAt(L"ACAD_PROXY_DATA", KvDbNewObject<Shift>::createObject());
  id->setFlags(0, kComposedMark);
  stiff->composeForLoad(KvDb::kDwg, KvDb::vAC15, nullptr);
  EXPECT_FALSE(stiff->extensionDictionary().isNull()) << "the move is kept where it cannot be made";
}
