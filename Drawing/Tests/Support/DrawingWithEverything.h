// A drawing that contains objects of every kind, for tests that save or copy whole drawings.
//
//   const KvDbDatabasePtr drawing = drawingWithEverything(services);
#pragma once

#include "Db2dPolyline.h"
#include "DbAnnotationScale.h"
#include "DbArc.h"
#include "DbAttribute.h"
#include "DbBlockTable.h"
#include "DbCircle.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDimStyleTable.h"
#include "DbEntityExtensions.h"
#include "DbHostAppServices.h"
#include "DbGeoData.h"
#include "DbIndexFilterManager.h"
#include "DbLayerFilter.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbMInsertBlock.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "DbPoint.h"
#include "DbPolyline.h"
#include "DbObjectContextInterface.h"
#include "DbSortentsTable.h"
#include "DbSpatialFilter.h"
#include "DbSummaryInfo.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbUCSTable.h"
#include "DbUtils.h"
#include "DbViewTable.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include <gtest/gtest.h>

namespace everything {

// With characters of the drawing's code page, of two other code pages, and of CJK.
inline constexpr KvChar kWalls[] = L"W\u00E4nde", kRoof[] = L"\u041A\u0440\u044B\u0448\u0430 \u5C4B\u6839";
// The caret, superscript two, tab and omega each need care in text formats, and U+1F3E0 lies
// beyond 16 bits, so it takes two units where wchar_t has 16 bits.
inline constexpr KvChar kTitle[] = L"2^3 m\u00B2\t\u03A9 \U0001F3E0";

// Links each item to the one after it and returns the head: for {a, b, c} it calls a->setNext(b),
// then b->setNext(c). The list must hold at least one item, and none but the last may be null.
inline KvResBufPtr list(std::initializer_list<KvResBufPtr> items) {
  for (auto item = items.begin() + 1; item != items.end(); ++item) item[-1]->setNext(*item);
  return *items.begin();
}

inline KvCmColor rgb(KvUInt8 red, KvUInt8 green, KvUInt8 blue) {
  KvCmColor color;
  color.setRGB(red, green, blue);
  return color;
}

// The constructor does all the work. Its steps pass object ids to each other through the members,
// so their order matters: the xrecord needs the layer, shapes need the blocks and the material,
// and filters need the door. A failed EXPECT_EQ marks the test as failed, but building goes on.
class Builder {
public:
  explicit Builder(KvDbDatabase* drawing) : m_pDrawing(drawing) {
    addTables();
    addNamedObjects();
    addBlocks();
    addShapes();
    addAnnotations();
    addFilters();
    addSheets();
    changeSettings();
  }

private:
  // The name is set before add, because a symbol table keeps its records by name. `fill` runs
  // afterwards, on a record that already belongs to the drawing. The returned id reaches a member
  // only after `fill` has ended, so a `fill` can use ids of earlier records but not its own.
  template<class Record, class Fill> KvDbObjectId record(const KvDbObjectId& table, const KvString& name, Fill fill) {
    const KvSmartPtr<Record> made = Record::createObject();
    made->setName(name);
    const KvDbObjectId id = KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(made);
    fill(*made);
    return id;
  }
  // The defaults come first so that `fill` can override them; in the opposite order they would
  // replace a layer or color that `fill` had set. `fill` sees the entity when it is already in the
  // block, which it needs for ids and names of other objects in the drawing.
  template<class Entity, class Fill> KvDbObjectId entity(const KvDbObjectId& block, Fill fill) {
    const KvSmartPtr<Entity> made = Entity::createObject();
    made->setDatabaseDefaults(m_pDrawing);
    const KvDbObjectId id = KvDbBlockTableRecordPtr(block.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(made);
    fill(*made);
    return id;
  }
  KvDbObjectId line(const KvDbObjectId& block, const KvGePoint3d& to) {
    return entity<KvDbLine>(block, [&](KvDbLine& made) { made.setEndPoint(to); });
  }
  // The block and the position are set before the attributes are made, since
  // appendAttributeToBlockRef gets the reference as it stands at that moment.
  KvDbObjectId place(const KvDbObjectId& owner, const KvDbObjectId& block, const KvGePoint3d& at) {
    return entity<KvDbBlockReference>(owner, [&](KvDbBlockReference& made) {
      made.setBlockTableRecord(block);
      made.setPosition(at);
      KvDbUtils::appendAttributeToBlockRef(&made, block);
    });
  }

  // The text style comes before the linetype and the dimension style that refer to it, and the
  // linetype before the layer that uses it. SURVEY is registered here because the extended data in
  // addShapes names it as its application.
  void addTables() {
    m_pDrawing->newRegApp(L"SURVEY");
    m_style = record<KvDbTextStyleTableRecord>(m_pDrawing->getTextStyleTableId(), L"Titles", [](auto& style) {
      style.setFileName(L"romans.shx");
      style.setXScale(0.8);
      style.setObliquingAngle(0.1);
    });
    // A dash of 0.5 and a gap of 0.25 (negative lengths are gaps) give the pattern length of 0.75,
    // which has to be kept equal to their sum. The text "x" belongs to element 1, so it stands in
    // the gap.
    m_fence = record<KvDbLinetypeTableRecord>(m_pDrawing->getLinetypeTableId(), L"Fence", [&](auto& linetype) {
      linetype.setComments(L"--x--x--");
      linetype.setNumDashes(2);
      linetype.setDashLengthAt(0, 0.5);
      linetype.setDashLengthAt(1, -0.25);
      linetype.setPatternLength(0.75);
      linetype.setShapeStyleAt(1, m_style);
      linetype.setTextAt(1, L"x");
    });
    m_walls = record<KvDbLayerTableRecord>(m_pDrawing->getLayerTableId(), kWalls, [&](auto& layer) {
      layer.setColorIndex(1);
      layer.setLinetypeObjectId(m_fence);
      layer.setLineWeight(KvDb::LineWeight(50));
      layer.setDescription(L"bearing");
    });
    m_roof = record<KvDbLayerTableRecord>(m_pDrawing->getLayerTableId(), kRoof, [](auto& layer) {
      layer.setColor(rgb(200, 80, 10));
      layer.setIsOff(true);
    });
    m_ucs = record<KvDbUCSTableRecord>(m_pDrawing->getUCSTableId(), L"Gable", [](auto& ucs) {
      ucs.setOrigin({1, 2, 3});
      ucs.setYAxis(KvGeVector3d::kZAxis);
    });
    record<KvDbViewTableRecord>(m_pDrawing->getViewTableId(), L"From the street", [&](auto& view) {
      view.setVisualStyle(
          KvDbDictionaryPtr(m_pDrawing->getVisualStyleDictionaryId(true).safeOpenObject())->getAt(L"Hidden"));
      view.setViewDirection({0, -1, 0.5});
      view.setHeight(30);
      view.setViewTwist(0.25);
    });
    record<KvDbDimStyleTableRecord>(m_pDrawing->getDimStyleTableId(), L"Site", [&](auto& style) {
      style.setDimasz(3);
      // The brackets stand for the measured value, so a length of 3 is shown as "3 m".
      style.setDimpost(L"<> m");
      style.setDimtxsty(m_style);
    });
  }

  void addNamedObjects() {
    const KvDbMaterialPtr brick = KvDbMaterial::createObject();
    EXPECT_EQ(brick->setName(L"Brick"), eOk);
    m_brick = KvDbDictionaryPtr(m_pDrawing->getMaterialDictionaryId(true).safeOpenObject(KvDb::kForWrite))
                  ->setAt(L"Brick", brick);

    const KvDbDictionaryPtr survey = KvDbDictionary::createObject();
    KvDbDictionaryPtr(m_pDrawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))
        ->setAt(L"SURVEY", survey);
    const KvDbXrecordPtr notes = KvDbXrecord::createObject();
    // The xrecord enters the dictionary, and with it the drawing, before it gets data that
    // contains the id of a layer.
    survey->setAt(kRoof, notes);
    const KvResBufPtr bytes = KvResBuf::newRb(310);
    bytes->setBinaryChunk(KvBinaryData{0, 1, 0xAB, 0xFF});
    // In other DXF objects, groups 100 and 101 mark the start of a subclass or an embedded object.
    // Here they are plain data, and a reader must not stop at them. The point has exponents near
    // both ends of the range of a double, 70 holds a negative number, 340 refers to an object and
    // so has to be translated in a copy, and the binary chunk contains a zero byte.
    EXPECT_EQ(notes->setFromRbChain(
                  list({KvResBuf::newRb(1, kTitle), KvResBuf::newRb(100, L"no mark"), KvResBuf::newRb(101, L"nor this"),
                        KvResBuf::newRb(10, KvGePoint3d(0.1, 1e-300, -1e300)), KvResBuf::newRb(50, 1.0),
                        KvResBuf::newRb(70, KvInt16(-7)), KvResBuf::newRb(340, m_walls), bytes})),
              eOk);

    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    EXPECT_EQ(location->setBlockTableRecordId(m_pDrawing->getModelSpaceId()), eOk);
    EXPECT_EQ(location->setReferencePoint({13.4, 52.5, 34}), eOk);
    // Each drawing point is paired with the geographic point at the same index, so a step of 1
    // along x leads from 13 to 14. The face in the next call refers to these points by index and
    // therefore comes after them.
    EXPECT_EQ(location->setMeshPointMaps({{0, 0}, {1, 0}, {0, 1}}, {{13, 52}, {14, 52}, {13, 53}}), eOk);
    EXPECT_EQ(location->addMeshFace(0, 0, 1, 2), eOk);
    KvDbObjectId id;
    EXPECT_EQ(location->postToDb(id), eOk);

    const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(m_pDrawing);
    summary->setText1(kTitle);
    summary->setText3(L"R. Ames");
    summary->addCustomProperty(L"Checked", L"twice");
    kvdbPutSummaryInfo(summary);
  }

  void addBlocks() {
    const KvDbObjectId table = m_pDrawing->getBlockTableId();
    // The origin is the point of the block that lands on the insertion point. With an insertion at
    // x = 4, a block point at x = 1 appears at 1 - 0.5 + 4 = 4.5.
    m_door = record<KvDbBlockTableRecord>(table, L"Door", [](auto& block) {
      block.setOrigin({0.5, 0, 0});
      block.setComments(L"single leaf");
      block.setExplodable(false);
    });
    line(m_door, {1, 0, 0});
    entity<KvDbAttributeDefinition>(m_door, [](auto& definition) {
      definition.setTag(L"NUMBER");
      definition.setPrompt(L"Which?");
      definition.setTextString(L"D1");
    });
    // The name has 43 characters and contains spaces, while old formats take at most 31 characters
    // and no spaces. The room holds a reference to the door, so a reference to the room is nested
    // two levels deep.
    m_room = record<KvDbBlockTableRecord>(table, L"Room with a longer name than old files take", [](auto&) {});
    place(m_room, m_door, {2, 0, 0});
    // The table turns "*U" into a unique name with a number, so the block is known by its id and
    // not by the name given here.
    m_anonymous = record<KvDbBlockTableRecord>(table, L"*U", [](auto&) {});
    line(m_anonymous, {0, 0, 1});
  }

  // A tag and a note with two annotation scales.
  void addAnnotations() {
    const auto makeAnnotative = [](KvDbObject* object) {
      EXPECT_EQ(KvDbAnnotativeObjectPE::cast(object)->setAnnotativeState(object, true), eOk);
    };
    // The block becomes annotative while it is being filled, before the reference to it is placed
    // below.
    const KvDbObjectId tag = record<KvDbBlockTableRecord>(m_pDrawing->getBlockTableId(), L"Tag",
                                                          [&](auto& block) { makeAnnotative(&block); });
    line(tag, {1, 1, 0});
    const KvDbObjectId model = m_pDrawing->getModelSpaceId();
    const KvDbObjectId note = entity<KvDbText>(model, [&](KvDbText& text) {
      text.setTextString(L"N");
      makeAnnotative(&text);
    });
    // Takes the scale at which a new iterator stands, so the collection must contain at least one.
    const KvDbObjectContextPtr first = m_pDrawing->objectContextManager()
                                           ->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)
                                           ->newIterator()
                                           ->getContext();
    for (const KvDbObjectId& id : {place(model, tag, {5, 5, 0}), note}) {
      const KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
      EXPECT_EQ(KvDbObjectContextInterface::cast(object)->addContext(object, first), eOk);
    }
  }

  void addShapes() {
    const KvDbObjectId model = m_pDrawing->getModelSpaceId();
    const KvDbObjectId wall = entity<KvDbLine>(model, [&](KvDbLine& made) {
      // One third has no finite decimal or binary form, and 2e-7 tends to be written with an
      // exponent. The last number is exact as a double, but a float would turn it into 123456792.
      made.setEndPoint({1.0 / 3, 2e-7, 123456789.125});
      EXPECT_EQ(made.setLayer(m_walls), eOk);
      EXPECT_EQ(made.setLinetype(m_fence), eOk);
      EXPECT_EQ(made.setLineWeight(KvDb::LineWeight(35)), eOk);
      // Group 1001 names the registered application and must come first; the 1002 braces must be
      // balanced. The value of 1071, 1073741824, does not fit in 16 bits.
      made.setXData(list({KvResBuf::newRb(1001, L"SURVEY"), KvResBuf::newRb(1000, kRoof), KvResBuf::newRb(1002, L"{"),
                          KvResBuf::newRb(1040, 0.1), KvResBuf::newRb(1011, KvGePoint3d(1, 2, 3)),
                          KvResBuf::newRb(1002, L"}"), KvResBuf::newRb(1071, KvInt32(1 << 30))}));
      EXPECT_EQ(made.createXrecord(L"Measured")->setFromRbChain(KvResBuf::newRb(40, 2.5)), eOk);
    });
    entity<KvDbCircle>(model, [&](KvDbCircle& made) {
      made.setRadius(2.5);
      made.setThickness(3);
      EXPECT_EQ(made.setColor(rgb(10, 20, 30)), eOk);
      EXPECT_EQ(made.setMaterial(m_brick), eOk);
    });
    entity<KvDbArc>(model, [&](KvDbArc& made) {
      // With the normal pointing down, the arbitrary axis rule turns the arc's own x axis to -x of
      // the drawing, so its angles run clockwise when seen from above.
      made.setNormal(-KvGeVector3d::kZAxis);
      made.setStartAngle(0.1);
      made.setEndAngle(2);
      EXPECT_EQ(made.setLayer(m_roof), eOk);
    });
    entity<KvDbPoint>(model, [](KvDbPoint& made) { made.setPosition({7, 8, 9}); });
    entity<KvDbText>(model, [&](KvDbText& made) {
      made.setTextString(kTitle);
      made.setTextStyle(m_style);
      made.setRotation(0.7);
    });
    entity<KvDbPolyline>(model, [](KvDbPolyline& made) {
      made.addVertex({0, 0});
      // A bulge is the tangent of a quarter of the arc's angle, so 1 makes a semicircle from (10,
      // 0) to (10, 4), which reaches x = 12. Its width shrinks from 0.5 to 0.25.
      made.addVertex({10, 0}, 1, 0.5, 0.25);
      made.addVertex({10, 4});
      made.setClosed(true);
    });
    entity<KvDb2dPolyline>(model, [](KvDb2dPolyline& made) {
      for (const double x : {1.0, 2.0}) {
        const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
        vertex->setPosition({x, x * x});
        made.appendVertex(vertex);
      }
    });
    place(model, m_door, {4, 0, 0});
    place(model, m_room, {0, 5, 0});
    place(model, m_anonymous, {0, 0, 0});
    entity<KvDbMInsertBlock>(model, [&](KvDbMInsertBlock& made) {
      made.setBlockTableRecord(m_room);
      // The columns stand at offsets of 0, 6 and 12.
      made.setColumns(3);
      made.setColumnSpacing(6);
    });
    // Leaves an erased entity among the others, which code that saves or copies has to cope with.
    EXPECT_EQ(line(model, {9, 9, 9}).safeOpenObject(KvDb::kForWrite)->erase(), eOk);
    // The wall was added first and would be drawn at the bottom. Moving it to the top makes the
    // draw order differ from the order of creation.
    KvDbBlockTableRecordPtr(model.safeOpenObject(KvDb::kForWrite))->getSortentsTable()->moveToTop({wall});
  }

  void addFilters() {
    const KvDbBlockReferencePtr door =
        place(m_pDrawing->getModelSpaceId(), m_door, {6, 0, 0}).safeOpenObject(KvDb::kForWrite);
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(door, clip);
    clip->setDefinition({{0.6, -1}, {0.9, 1}, {0.7, 2}}, KvGeVector3d::kZAxis, 0, 1e3);
    clip->setFilterInverted(true);
    const KvDbLayerFilterPtr walls = KvDbLayerFilter::createObject();
    KvDbIndexFilterManager::addFilter(door, walls);
    walls->add(kWalls);
    // The value 1 asks for layer indexes only, so it has to be set before updateIndexes makes
    // them. The index fetched below at position 0 depends on both calls.
    m_pDrawing->setINDEXCTL(1);
    KvDbIndexFilterManager::updateIndexes(m_pDrawing);
    const KvDbBlockTableRecordPtr model = m_pDrawing->getModelSpaceId().safeOpenObject();
    KvDbDate date; // so that two such drawings are equal
    date.setJulianDate(2451545, 0);
    KvDbIndexFilterManager::getIndex(model, 0, KvDb::kForWrite)->setLastUpdatedAt(date);
  }

  void addSheets() {
    // Layout1 comes last and so remains the active layout. The paper space id must be fetched anew
    // in each round, since it follows the current layout.
    for (const KvChar* name : {L"Layout2", L"Layout1"}) {
      m_pDrawing->setCurrentLayout(name);
      const KvDbObjectId sheet = m_pDrawing->getPaperSpaceId();
      line(sheet, {210, 0, 0});
      entity<KvDbViewport>(sheet, [&](KvDbViewport& made) {
        made.setCenterPoint({100, 80, 0});
        made.setWidth(120);
        made.setHeight(90);
        // A view height of 45 in a viewport 90 high shows the model at twice its size, and the
        // width of 120 covers 60 units.
        made.setViewHeight(45);
        made.freezeLayersInViewport({m_walls});
        made.setOn();
      });
    }
    // Goes back to model space, which the calls of setCurrentLayout have left.
    m_pDrawing->setTILEMODE(true);
  }

  // Runs last because new entities take their layer, color and other defaults from these settings:
  // set earlier, they would change every entity made by the steps above. Locking the roof layer
  // also waits until then, because entities on a locked layer can't normally be opened for
  // writing.
  void changeSettings() {
    KvDbLayerTableRecordPtr(m_roof.safeOpenObject(KvDb::kForWrite))->setIsLocked(true);
    m_pDrawing->setCLAYER(m_walls);
    m_pDrawing->setTEXTSTYLE(m_style);
    m_pDrawing->setCECOLOR(rgb(1, 2, 250));
    m_pDrawing->setLTSCALE(1.0 / 7);
    m_pDrawing->setANGBASE(0.3);
    m_pDrawing->setUCSBASE(m_ucs);
    m_pDrawing->setCMATERIAL(m_brick);
    m_pDrawing->setPROJECTNAME(kRoof);
    m_pDrawing->setFACETRES(1.0 / 3);
    m_pDrawing->setHPORIGIN({0.1, -2});
    m_pDrawing->setDimblk(m_door);
    m_pDrawing->setDimltype(m_fence);
    m_pDrawing->setDimmzs(L"mm");
    m_pDrawing->setCANNOSCALE(
        m_pDrawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(L"1:2"));
  }

  // Not owned. The drawing must outlive the builder.
  KvDbDatabase* m_pDrawing;
  KvDbObjectId m_style, m_fence, m_walls, m_roof, m_ucs, m_brick, m_door, m_room, m_anonymous;
};

} // namespace everything

inline KvDbDatabasePtr drawingWithEverything(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  everything::Builder builder(drawing);
  return drawing;
}
