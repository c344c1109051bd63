// The numbered rules at the head of ChangeGate.cpp, in their order; ReactorsTest.cpp has those from 7 on. Then the
// setters, for which a refused value must be no change.
#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbColor.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbGeoData.h"
#include "DbIdMapping.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbMlineStyle.h"
#include "DbObjectReactor.h"
#include "DbPlaceHolder.h"
#include "DbPlotSettingsValidator.h"
#include "DbRoot/KvDbHyperlink.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbUCSTable.h"
#include "DbViewTable.h"
#include "DbViewport.h"
#include "DbVisualStyle.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "TestShapes.h"
#include "UndoHost.h"

namespace {

using Points = std::vector<double>;

// Starts with the points {1} in a and {2} in b, which the expected values of the tests build on.
class UndoContract : public UndoHost {
protected:
  UndoContract() {
    createDrawing(10);
    a = add({1});
    b = add({2});
    database->addReactor(&reactor);
  }
  // The reactor is a member and dies before the database of the base class, so it has to be taken
  // off first.
  ~UndoContract() override { database->removeReactor(&reactor); }
  static Points points(const KvDbObjectId& id) { return open(id, KvDb::kForRead)->points(); }
  // Tells whether a change would have to write a partial record now. Asking is itself a change: if
  // a record is due, it has been begun, and the point that follows completes the change.
  static bool isRecordDue(Shape* shape) { // adds a point
    const bool isDue = shape->beginUndoRecord(Shape::desc(), 2) != nullptr;
    // Must come after beginUndoRecord, which would otherwise find the recording off. It keeps
    // addPoint from writing a record of its own.
    const KvDbUndoRecordingOff off(shape);
    shape->addPoint(0);
    return isDue;
  }

  struct Reactor : KvDbDatabaseReactor {
    std::function<void()> onFirstChange; // once
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
      // The function is emptied before it is called. The change that it makes to b comes back to
      // this method, which would otherwise call it again without end.
      if (onFirstChange) std::exchange(onFirstChange, nullptr)();
    }
  };
  KvStaticRxObject<Reactor> reactor;
  KvDbObjectId a, b;
};

// The object a is opened before either step and stays open through both, so its records must go by
// the step that is open at the change and not by the one at the opening. Undoing the second step
// leaves 3 in a, changed inside a transaction, and in b, changed outside.
TEST_F(UndoContract, aRecordBelongsToTheOpenStep) {
  EXPECT_FALSE(database->hasUndo());
  const ShapePtr held = open(a);
  for (const double point : {3, 4}) {
    database->startUndoRecord();
    database->startTransaction();
    held->changePoints() = {point};
    database->endTransaction();
    open(b)->changePoints() = {point};
  }
  database->undo();
  EXPECT_EQ(points(a), Points{3});
  EXPECT_EQ(points(b), Points{3});
}

TEST_F(UndoContract, reactorsHearOfAChangeBeforeItIsRecorded) {
  database->startUndoRecord();
  // The change of b happens while that of a is being announced. Both have to be in the same step,
  // since a single undo must bring both colours back to 0.
  reactor.onFirstChange = [&] { open(b)->setColour(7); };
  open(a)->setColour(5);
  database->undo();
  EXPECT_EQ(open(a)->colour(), 0);
  EXPECT_EQ(open(b)->colour(), 0);
}

TEST_F(UndoContract, anImageServesOneStepAndLevel) {
  database->startUndoRecord();
  ShapePtr shape = open(a);
  // A new step, a transaction and a second one nested in it. After each of them, the image taken
  // before no longer serves.
  const std::function<void()> renewals[] = {[&] { database->startUndoRecord(); }, [&] { database->startTransaction(); },
                                            [&] { database->startTransaction(); }};
  for (const auto& renew : renewals) {
    // Access to the points for changing them takes an image of the whole object.
    shape->changePoints();
    // The object is closed before it is opened again. With the assignment alone, the old pointer
    // would still hold it open during the new opening.
    shape = nullptr;
    shape = open(a);
    // The image outlives the closing of the object: in the same step and level, a reopened object
    // needs no further record.
    EXPECT_FALSE(isRecordDue(shape));
    // The object stays open meanwhile, so a record must become due without another opening.
    renew();
    EXPECT_TRUE(isRecordDue(shape));
  }
}

// A partial record describes one change only, so the next change needs its own. Compare the image
// above, which makes further records needless.
TEST_F(UndoContract, aPartialRecordIsNoImage) {
  database->startUndoRecord();
  const ShapePtr shape = open(a);
  EXPECT_TRUE(isRecordDue(shape));
  EXPECT_TRUE(isRecordDue(shape));
}

// Mixes a partial record with an image: the points go from {1} to {1, 5}, then to {} and {6}. The
// image is taken when {1, 5} is about to be cleared, so undo has to restore it before it can take
// back the 5. Redo must end with {6}, including the point added after the image.
TEST_F(UndoContract, recordsFindTheirObjectAsTheyLeftIt) {
  database->startUndoRecord();
  open(a)->addPoint(5);
  open(a)->changePoints().clear();
  open(a)->addPoint(6);
  database->undo();
  EXPECT_EQ(points(a), Points{1});
  database->redo();
  EXPECT_EQ(points(a), Points{6});
}

TEST_F(UndoContract, anAbortTakesBackItsLevelWhoeverObjects) {
  database->startTransaction();
  open(a)->changePoints() = {3};
  // The second level holds the change from 3 to 4 and the erasure of b. The first abort takes back
  // just these, so a returns to {3} and not to {1}.
  database->startTransaction();
  open(a)->changePoints() = {4};
  EXPECT_EQ(open(b)->erase(), eOk);
  // From now on b objects, but the abort must bring it back all the same.
  open(b)->refusal = eCannotBeErased;
  database->abortTransaction();
  EXPECT_EQ(points(a), Points{3});
  EXPECT_FALSE(b.isErased());
  {
    // Changes b without a record between the two aborts. The block ends before the second abort,
    // so that recording is on again by then.
    const KvDbUndoRecordingOff off(database);
    open(b)->setColour(1);
  }
  // The abort reports an error, yet a must have gone back from {3} to {1}. An error must not cut
  // the rest of the abort short.
  EXPECT_THROW(database->abortTransaction(), KvError);
  EXPECT_EQ(points(a), Points{1});
}

// --- a refused value is no change

template<class Call> bool isRefused(Call call) {
  // Setters refuse in two ways, and both count. One that returns a result refuses with anything
  // but eOk or by throwing, while one that returns nothing can only throw.
  try {
    if constexpr (!std::is_void_v<decltype(call())>)
      return call() != eOk;
    else
      return call(), false;
  } catch (const KvError&) {
    // Other exceptions pass through and fail the test, as they are no orderly refusal.
    return true;
  }
}

// Hides the class of the object, so that setters of different classes fit into one table. `object`
// runs first and its result, opened for writing, goes to `refuses`.
struct RefusedValue {
  const char* name;
  std::function<KvDbObjectId(KvDbDatabase&)> object;
  std::function<bool(KvDbObject*)> refuses;
};

// `set` calls a setter of a T&, which throws or returns an error. `existing` finds the object in the drawing; without
// it, the drawing gets a new one.
template<class T, class Set>
RefusedValue refused(const char* name, Set set, std::function<KvDbObjectId(KvDbDatabase&)> existing = nullptr) {
  // Captures by value, since the row outlives the call that builds it.
  const auto object = [=](KvDbDatabase& drawing) {
    return existing ? existing(drawing) : drawing.addKvDbObject(KvSmartPtr<T>(T::createObject()));
  };
  // The cast is not checked, so T must be the class of what `existing` finds, or a base of it.
  return {name, object, [=](KvDbObject* it) { return isRefused([&] { return set(static_cast<T&>(*it)); }); }};
}

// The validator comes from the services of the drawing, so the page setup has to be in one
// already.
KvDbPlotSettingsValidator* validatorFor(const KvDbPlotSettings& setup) {
  return setup.database()->appServices()->plotSettingsValidator();
}
KvDbObjectId firstSheet(KvDbDatabase& drawing) { return drawing.findLayoutNamed(L"Layout1"); }
// For rows about variables of the drawing. Their object matters only as the way to its database.
void setVariable(KvDbObject& any, const KvChar* name, const KvResBufPtr& value) {
  any.database()->setSysVar(name, value);
}

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
// One bad coordinate is enough, as y and z are valid. A setter that tested only some coordinates
// could miss it.
const KvGePoint3d kNowhere(kNaN, 0, 0);

// The name of the application in group 1001 has to precede the string in group 1000. The rows use
// it either with an unregistered name or with a text that is too long.
KvResBufPtr textOfApp(const KvChar* app, const KvString& text) {
  const KvResBufPtr data = KvResBuf::newRb(1001, app);
  data->setNext(KvResBuf::newRb(1000, text));
  return data;
}
// The caller has to hold the pointer for as long as it uses ids or objects of the new drawing.
KvDbDatabasePtr otherDrawing(const KvDbObject& object) { return object.database()->appServices()->createDatabase(); }
// Allows uniform scaling only, so the row that scales by 1, 2 and 1 is refused because of the
// block and not because of the matrix.
KvDbObjectId referenceToUniformBlock(KvDbDatabase& drawing) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(L"*U");
  block->setBlockScaling(KvDbBlockTableRecord::kUniform);
  const KvDbBlockTablePtr table = drawing.getBlockTableId().safeOpenObject(KvDb::kForWrite);
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  // The block must be in the table first, since the reference needs the id that it gets there.
  reference->setBlockTableRecord(table->add(block));
  return drawing.addKvDbObject(reference);
}

template<class T> KvDbObjectId newIn(KvDbDatabase& drawing) {
  return drawing.addKvDbObject(KvSmartPtr<T>(T::createObject()));
}

// All rows run in the same drawing, and several use the same standing object, such as the Standard
// text style. That works because a refused value changes nothing: a row whose setter succeeds by
// mistake may disturb the rows after it.
const RefusedValue kRefusedValues[] = {
    // --- names
    refused<KvDbViewTableRecord>("category of a view", [](auto& view) { view.setCategoryName(KvString(L'x', 70000)); }),
    refused<KvDbLayerTableRecord>(
        "invalid name", [](auto& layer) { layer.setName(L"a<b"); }, &KvDbDatabase::getCLAYER),
    refused<KvDbLayerTableRecord>(
        "layer 0", [](auto& zero) { zero.setName(L"1"); }, &KvDbDatabase::getLayerZeroId),
    refused<KvDbTextStyleTableRecord>(
        "no name", [](auto& style) { style.setName(L""); }, &KvDbDatabase::getTextStyleStandardId),
    refused<KvDbTextStyleTableRecord>(
        "name in use", [](auto& style) { style.setName(L"NOTES"); }, &KvDbDatabase::getTextStyleStandardId),
    refused<KvDbLinetypeTableRecord>(
        "Continuous", [](auto& linetype) { linetype.setName(L"Solid"); }, &KvDbDatabase::getLinetypeContinuousId),
    refused<KvDbBlockTableRecord>(
        "model space", [](auto& block) { block.setName(L"*U7"); }, &KvDbDatabase::getModelSpaceId),
    refused<KvDbSymbolTable>(
        "second record of a name",
        [](auto& table) {
          // The fixture has put a style of this name into the table already. The new record itself
          // is valid, so only its name can be the reason to refuse.
          const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
          style->setName(L"Notes");
          table.add(style);
        },
        &KvDbDatabase::getTextStyleTableId),
    refused<KvDbLayout>(
        "layout name", [](auto& layout) { layout.setLayoutName(L"LAYOUT2"); }, firstSheet),
    refused<KvDbLayout>(
        "renamed layout", [](auto& layout) { layout.database()->renameLayout(L"Layout1", L"Layout2"); }, firstSheet),

    // --- page setups and layouts
    refused<KvDbPlotSettings>(
        "paper", [](auto& setup) { return validatorFor(setup)->setCanonicalMediaName(&setup, L"none such"); }),
    refused<KvDbPlotSettings>("device",
                              [](auto& setup) { return validatorFor(setup)->setPlotCfgName(&setup, L"none such"); }),
    refused<KvDbPlotSettings>("plot style sheet",
                              [](auto& setup) { return validatorFor(setup)->setCurrentStyleSheet(&setup, L"none"); }),
    refused<KvDbPlotSettings>("plot scale", [](auto& setup) { return validatorFor(setup)->setStdScale(&setup, 0.3); }),
    refused<KvDbPlotSettings>("resolution", [](auto& setup) { setup.setShadePlotCustomDPI(300); }),
    refused<KvDbLayout>(
        "layout of no drawing", [](auto& layout) { layout.addToLayoutDict(nullptr, layout.getBlockTableRecordId()); },
        firstSheet),

    // --- layers, views, dictionaries and variables
    refused<KvDbLayerTableRecord>("description", [](auto& layer) { layer.setDescription(KvString(L'x', 20000)); }),
    refused<KvDbTextStyleTableRecord>("font",
                                      [](auto& style) { style.setFont(KvString(L'x', 20000), false, false, 0, 0); }),
    refused<KvDbLayerTableRecord>("plot style", [](auto& layer) { return layer.setPlotStyleName(L"Normal"); }),
    refused<KvDbViewTableRecord>("scale of a view", [](auto& view) { return view.setAnnotationScale(nullptr); }),
    refused<KvDbXrecord>("value of an xrecord",
                         [](auto& xrecord) { return xrecord.appendRbChain(KvResBuf::newRb(0)); }),
    refused<KvDbXrecord>("copies for an erased owner",
                         [](auto& object) {
                           const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
                           // No object has a handle as high as 2^40 in this small drawing. The
                           // second argument asks for an id nevertheless, which then has no object
                           // behind it.
                           const KvDbObjectId erased = object.database()->getKvDbObjectId(1ull << 40, true);
                           object.database()->deepCloneObjects({object.objectId()}, erased, *copies);
                         }),
    refused<KvDbXrecord>("field", [](auto& object) { object.setField(L"TEXT", nullptr); }),
    refused<KvDbXrecord>("variable", [](auto& any) { any.database()->setLTSCALE(0); }),
    refused<KvDbXrecord>("infinite variable", [](auto& any) { any.database()->setSKETCHINC(INFINITY); }),
    refused<KvDbXrecord>("infinite point",
                         [](auto& any) {
                           // Only z is infinite, so checking x and y alone would let this point
                           // through.
                           any.database()->setINSBASE({0, 0, INFINITY});
                         }),
    refused<KvDbSymbolTable>(
        "erasing a table", [](auto& table) { return table.erase(); }, &KvDbDatabase::getLayerTableId),
    refused<KvDbLayerTableRecord>(
        "successor of layer 0",
        [](auto& zero) {
          // The successor has the right class and a valid name. It is refused because layer 0
          // cannot be replaced by a layer of another name, unlike the xrecord further down, whose
          // class is wrong.
          const KvDbLayerTableRecordPtr other = KvDbLayerTableRecord::createObject();
          other->setName(L"1");
          zero.handOverTo(other);
        },
        &KvDbDatabase::getLayerZeroId),
    refused<KvDbDictionary>(
        "erasing the named objects", [](auto& root) { return root.erase(); },
        &KvDbDatabase::getNamedObjectsDictionaryId),
    refused<KvDbLayerTableRecord>(
        "an xrecord as layer 0", [](auto& zero) { zero.handOverTo(KvDbXrecord::createObject()); },
        &KvDbDatabase::getLayerZeroId),
    refused<KvDbSymbolTable>(
        "an xrecord as a table", [](auto& table) { table.handOverTo(KvDbXrecord::createObject()); },
        &KvDbDatabase::getLayerTableId),
    refused<KvDbSymbolTable>(
        "an empty table", [](auto& table) { table.handOverTo(KvDbBlockTable::createObject()); },
        &KvDbDatabase::getBlockTableId),
    refused<KvDbLayout>(
        "an xrecord as a layout", [](auto& sheet) { sheet.handOverTo(KvDbXrecord::createObject()); }, firstSheet),
    refused<KvDbLine>("a line and the beginning of its block exchanged",
                      [](auto& line) {
                        // The line was added to the drawing by the table, so its owner is a block,
                        // and the beginning of that same block is the partner.
                        const KvDbBlockTableRecordPtr block = line.ownerId().safeOpenObject();
                        line.swapIdWith(block->openBlockBegin()->objectId());
                      }),
    refused<KvDbLine>("an xrecord as a line", [](auto& line) { line.handOverTo(KvDbXrecord::createObject()); }),
    refused<KvDbXrecord>("an xrecord and layer 0 exchanged",
                         [](auto& any) { any.swapIdWith(any.database()->getLayerZeroId()); }),
    refused<KvDbDictionary>(
        "entry of another drawing",
        [](auto& root) {
          // Keeps the other drawing alive until setAt has refused its record.
          const KvDbDatabasePtr other = otherDrawing(root);
          root.setAt(L"Theirs", newIn<KvDbXrecord>(*other).safeOpenObject(KvDb::kForWrite));
        },
        &KvDbDatabase::getNamedObjectsDictionaryId),
    refused<KvDbLayout>(
        "block of another layout",
        [](auto& sheet) { createLayout(sheet.database(), L"Rival", sheet.getBlockTableRecordId()); }, firstSheet),
    refused<KvDbXrecord>("variable by name",
                         [](auto& any) { setVariable(any, L"GRIDMAJOR", KvResBuf::newRb(70, KvInt16(0))); }),

    // --- entities
    refused<KvDbCircle>("normal", [](auto& circle) { circle.setNormal(KvGeVector3d()); }),
    refused<KvDbCircle>("thickness", [](auto& circle) { circle.setThickness(kNaN); }),
    refused<KvDbCircle>("centre of a circle", [](auto& circle) { circle.setCenter(kNowhere); }),
    refused<KvDbArc>("centre of an arc", [](auto& arc) { arc.setCenter(kNowhere); }),
    refused<KvDbText>("position of a text", [](auto& text) { text.setPosition(kNowhere); }),
    refused<KvDbText>("alignment point", [](auto& text) { text.setAlignmentPoint(kNowhere); }),
    refused<KvDbText>("text style", [](auto& text) { text.setTextStyle(text.database()->getLayerZeroId()); }),
    refused<KvDbPolyline>("bulge of no vertex", [](auto& polyline) { polyline.setBulgeAt(0, 1); }),
    refused<KvDbPolyline>("removal of no vertex", [](auto& polyline) { polyline.removeVertex(0); }),
    refused<KvDb2dPolyline>("no vertex", [](auto& polyline) { polyline.appendVertex(nullptr); }),
    refused<KvDbMlineStyle>("offset", [](auto& style) { style.addElement(kNaN, KvCmColor(), KvDbObjectId()); }),
    refused<KvDbLine>("defaults of another drawing", [](auto& line) { line.setDatabaseDefaults(otherDrawing(line)); }),
    refused<KvDbLine>("properties from another drawing",
                      [](auto& line) {
                        const KvDbDatabasePtr drawing = otherDrawing(line);
                        const KvDbLinePtr other = KvDbLine::createObject();
                        // This gives the line a drawing without adding it to one, which is enough
                        // to make its properties foreign.
                        other->setDatabaseDefaults(drawing);
                        line.setPropertiesFrom(other);
                      }),
    refused<KvDbLine>("plot style of an entity", [](auto& line) { return line.setPlotStyleName(L"Normal"); }),
    refused<KvDbLine>("kind of visual style",
                      [](auto& line) { return line.setVisualStyle({}, KvDbEntity::VisualStyleType(3)); }),
    refused<KvDbLine>("colour object", [](auto& line) { return line.setColorId(line.database()->getLayerZeroId()); }),
    refused<KvDbLine>("unknown application", [](auto& line) { line.setXData(textOfApp(L"Unknown", L"a")); }),
    refused<KvDbLine>("extended data", [](auto& line) { line.setXData(textOfApp(L"ACAD", KvString(L'x', 20000))); }),
    refused<KvDbLine>("hyperlink",
                      [](auto& line) {
                        const KvDbEntityHyperlinkPEPtr extension(&line);
                        // The collection is a working copy until setHyperlinks hands it back to
                        // the line.
                        const KvDbHyperlinkCollectionPtr links = extension->getHyperlinks(&line);
                        links->addTail(KvString(L'x', 20000), L"");
                        extension->setHyperlinks(&line, links);
                      }),

    // --- block references
    refused<KvDbBlockReference>("scale factors", [](auto& insert) { insert.setScaleFactors(KvGeScale3d(1, 1, 0)); }),
    refused<KvDbBlockReference>(
        "block transform", [](auto& insert) { return insert.setBlockTransform(KvGeMatrix3d::scaling({1, 2, 1})); },
        referenceToUniformBlock),
    refused<KvDbBlockReference>("scaling",
                                [](auto& insert) { return insert.transformBy(KvGeMatrix3d::scaling(1e-20)); }),
    refused<KvDbBlockReference>("no attribute", [](auto& insert) { insert.appendAttribute(nullptr); }),

    // --- locations, visual styles and materials
    refused<KvDbGeoData>("north", [](auto& location) { return location.setNorthDirectionVector(KvGeVector2d()); }),
    refused<KvDbGeoData>("block", [](auto& location) { return location.setBlockTableRecordId(KvDbObjectId()); }),
    refused<KvDbGeoData>("model space of another drawing",
                         [](auto& location) {
                           // The id is valid and of the right class, and only its drawing is
                           // wrong. The pointer must live until the setter returns.
                           const KvDbDatabasePtr other = otherDrawing(location);
                           return location.setBlockTableRecordId(other->getModelSpaceId());
                         }),
    refused<KvDbGeoData>("mesh point", [](auto& location) { return location.addMeshPointMap(1, {}, {}); }),
    refused<KvDbGeoData>("mesh points", [](auto& location) { return location.setMeshPointMaps({}, {}); }),
    refused<KvDbGeoData>("mesh face", [](auto& location) { return location.addMeshFace(-1, 0, 1, 2); }),
    refused<KvDbGeoData>("coordinate system", [](auto& location) { return location.setCoordinateSystem(L"Mars"); }),
    refused<KvDbGeoData>("location without a block",
                         [](auto& location) {
                           // Receives the id of the posted object. The location has not been given
                           // a block, which is the reason to refuse.
                           KvDbObjectId id;
                           return location.postToDb(id);
                         }),
    refused<KvDbGeoData>("erasing no location", [](auto& location) { return location.eraseFromDb(); }),
    refused<KvDbVisualStyle>("trait", [](auto& style) { style.setTrait(KvGiVisualStyleProperties::kEdgeWidth, 0.5); }),
    refused<KvDbVisualStyle>("flag",
                             [](auto& style) { style.setTraitFlag(KvGiVisualStyleProperties::kEdgeWidth, 1, true); }),
    refused<KvDbMaterial>(
        "material name", [](auto& material) { return material.setName(L"ByLayer"); }, &KvDbDatabase::globalMaterialId),
};

// Setters that change more than one object. Nothing may remain of the change if a reactor refuses it.
const RefusedValue kChangesOfSeveralObjects[] = {
    refused<KvDbMaterial>(
        "material name", [](auto& material) { return material.setName(L"Steel"); }, &KvDbDatabase::globalMaterialId),
    refused<KvDbLine>("hyperlink",
                      [](auto& line) {
                        const KvDbEntityHyperlinkPEPtr extension(&line);
                        const KvDbHyperlinkCollectionPtr links = extension->getHyperlinks(&line);
                        // Unlike the hyperlink in the table above, this one is short enough to be
                        // accepted. Only the veto of a reactor can stop it.
                        links->addTail(L"a", L"");
                        extension->setHyperlinks(&line, links);
                      }),
    refused<KvDbPlotSettings>("plot transparency", [](auto& setup) { setup.setPlotTransparency(true); }),
};

#pragma GCC diagnostic ignored "-Wunused-parameter"
// Throws from inside the setter, at the moment when the object announces that it is about to
// change. What the setter did to other objects before that has to be taken back.
struct Veto : KvDbObjectReactor {
  void openedForModify(const KvDbObject*) override { throw KvError(eVetoed); }
};
// Collects the names of the events, so that a failed comparison shows which ones were sent.
struct ObjectNotices : KvDbObjectReactor {
  std::string names;
// The list of events is included with this macro, which turns each entry into an override. An
// event added to the list is heard here without further work.
#define KV_OBJECT_EVENT(name, parameters, arguments)                                                                   \
  void name parameters override { names += #name " "; }
#include "DbObjectEvents.def"
};
struct DatabaseNotices : KvDbDatabaseReactor {
  std::string names;
// Works like its counterpart for objects, with the events of the database. The parameters remain
// unused in both.
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override { names += #name " "; }
#include "DbDatabaseEvents.def"
};

// Tests in this group share the check below, which looks for traces of a change both in the undo
// history and in the notices.
class RefusedValues : public Shapes {
protected:
  void expectNoChange(const KvDbObjectId& id, const std::function<bool(KvDbObject*)>& refuses);
  // The style Notes is what the rows about a name in use collide with. They ask for "NOTES" too,
  // as names are compared without regard to case.
  RefusedValues() { addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Notes"); }
};

// Expects that `refuses` reports a refusal and leaves no trace. It first creates a step that can
// be redone: a recorded change would discard it, so redo still being available shows that nothing
// was recorded. Reactors on the object and the database catch notices of a change that was
// announced and then refused.
void RefusedValues::expectNoChange(const KvDbObjectId& id, const std::function<bool(KvDbObject*)>& refuses) {
  database->startUndoRecord();
  // Adding 1 makes sure that the value differs from the present one and the step is not empty.
  database->setLTSCALE(database->getLTSCALE() + 1);
  database->undo();
  KvStaticRxObject<ObjectNotices> ofObject;
  KvStaticRxObject<DatabaseNotices> ofDatabase;
  // Opened before the reactors are attached, so that the opening is not among the notices.
  KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
  object->addReactor(&ofObject);
  database->addReactor(&ofDatabase);
  EXPECT_TRUE(refuses(object));
  asserted("Invalid Execution."); // by some setters, too
  // Both reactors go before the object is closed, so that what the closing sends is not counted.
  // They are locals and must not stay attached beyond this method.
  database->removeReactor(&ofDatabase);
  object->removeReactor(&ofObject);
  // Closed before redo is checked, so that a change which is recorded only on closing would be
  // noticed as well.
  object.release();
  EXPECT_TRUE(database->hasRedo());
  EXPECT_EQ(ofObject.names + ofDatabase.names, "");
}

TEST_F(RefusedValues, areNoChange) {
  for (const RefusedValue& value : kRefusedValues) {
    SCOPED_TRACE(value.name);
    // The object is found or added before the step that is undone, so adding it does not count as
    // a change by the setter.
    expectNoChange(value.object(*database), value.refuses);
  }
}

// --- ids that lead elsewhere

struct ReferenceSetter {
  // One setter that takes an id, with the means to make a fresh object and a fresh target for it.
  // The tests combine these with ids that are erased, foreign, null or of a wrong class.
  const char* name;
  std::function<KvDbObjectPtr()> object;             // a new one, which is changed
  std::function<KvDbObjectId(KvDbDatabase&)> target; // a new one of the right class
  std::function<bool(KvDbObject*, const KvDbObjectId&)> refuses;
  // If true, null is a valid value that clears the reference, and the test leaves it out.
  bool takesNull = true;
};

template<class T, class Target, class Set> ReferenceSetter setter(const char* name, Set set, bool takesNull = true) {
  // Works like the table of refused values, except that the id comes from the test. The cast
  // relies on `object` having made a T.
  const auto refuses = [=](KvDbObject* it, const KvDbObjectId& id) {
    return isRefused([&] { return set(static_cast<T&>(*it), id); });
  };
  const auto newObject = [] {
    const KvSmartPtr<T> object = T::createObject();
    // A new linetype has no dash. Without this one, setting the style of dash 0 would be refused
    // for its index, whatever the id.
    if constexpr (std::is_same_v<T, KvDbLinetypeTableRecord>) object->setNumDashes(1);
    return KvDbObjectPtr(object);
  };
  // The target is made by adding a new object of its class to the drawing that the test chooses.
  return {name, newObject, newIn<Target>, refuses, takesNull};
}
// Gives null for an object in no drawing, which is how the test about another drawing calls the
// setters.
KvDbObjectId anyViewport(const KvDbObject& object) {
  KvDbDatabase* const drawing = object.database();
  return drawing ? KvDbLayoutPtr(firstSheet(*drawing).safeOpenObject())->overallVportId() : KvDbObjectId();
}

// Four rows end with false: the colour in a viewport, the frozen layer and the two for a UCS.
// These setters need an object and must refuse null.
const ReferenceSetter kReferenceSetters[] = {
    setter<KvDbLine, KvDbLayerTableRecord>("layer", [](auto& it, auto& id) { return it.setLayer(id); }),
    setter<KvDbLine, KvDbLinetypeTableRecord>("linetype", [](auto& it, auto& id) { return it.setLinetype(id); }),
    setter<KvDbLine, KvDbMaterial>("material", [](auto& it, auto& id) { return it.setMaterial(id); }),
    setter<KvDbLine, KvDbVisualStyle>("visual style", [](auto& it, auto& id) { return it.setVisualStyle(id); }),
    setter<KvDbLine, KvDbColor>("colour", [](auto& it, auto& id) { return it.setColorId(id); }),
    setter<KvDbLine, KvDbPlaceHolder>("plot style",
                                      [](auto& it, auto& id) { return it.setPlotStyleName(KvDb::kPlotStyleById, id); }),
    setter<KvDbText, KvDbTextStyleTableRecord>("text style", [](auto& it, auto& id) { it.setTextStyle(id); }),
    setter<KvDbBlockReference, KvDbBlockTableRecord>("block", [](auto& it, auto& id) { it.setBlockTableRecord(id); }),
    setter<KvDbMlineStyle, KvDbLinetypeTableRecord>("element", [](auto& it, auto& id) { it.addElement(1, {}, id); }),
    setter<KvDbLayerTableRecord, KvDbLinetypeTableRecord>("linetype of a layer",
                                                          [](auto& it, auto& id) { it.setLinetypeObjectId(id); }),
    setter<KvDbLayerTableRecord, KvDbMaterial>("material of a layer", [](auto& it, auto& id) { it.setMaterialId(id); }),
    setter<KvDbLayerTableRecord, KvDbPlaceHolder>("plot style of a layer",
                                                  [](auto& it, auto& id) { it.setPlotStyleName(id); }),
    setter<KvDbLayerTableRecord, KvDbViewport>(
        "colour in a viewport", [](auto& it, auto& id) { it.setColor(KvCmColor(), id); }, false),
    setter<KvDbLayerTableRecord, KvDbLinetypeTableRecord>(
        "linetype in a viewport", [](auto& it, auto& id) { it.setLinetypeObjectId(id, anyViewport(it)); }),
    setter<KvDbViewport, KvDbLayerTableRecord>(
        "frozen layer", [](auto& it, auto& id) { it.freezeLayersInViewport({id}); }, false),
    setter<KvDbViewport, KvDbUCSTableRecord>(
        "UCS", [](auto& it, auto& id) { it.setUcs(id); }, false),
    setter<KvDbViewport, KvDbVisualStyle>("shading", [](auto& it, auto& id) { it.setVisualStyle(id); }),
    setter<KvDbViewTableRecord, KvDbUCSTableRecord>(
        "UCS of a view", [](auto& it, auto& id) { it.setUcs(id); }, false),
    setter<KvDbViewTableRecord, KvDbVisualStyle>("shading of a view",
                                                 [](auto& it, auto& id) { it.setVisualStyle(id); }),
    setter<KvDbViewTableRecord, KvDbLayout>("layout of a view", [](auto& it, auto& id) { it.setLayout(id); }),
    setter<KvDbLayout, KvDbBlockTableRecord>("block of a layout",
                                             [](auto& it, auto& id) { it.setBlockTableRecordId(id); }),
    setter<KvDbBlockTableRecord, KvDbLayout>("layout of a block", [](auto& it, auto& id) { it.setLayoutId(id); }),
    setter<KvDbLinetypeTableRecord, KvDbTextStyleTableRecord>("style of a dash",
                                                              [](auto& it, auto& id) { it.setShapeStyleAt(0, id); }),
    setter<KvDbViewport, KvDbCircle>("clip entity", [](auto& it, auto& id) { it.setNonRectClipEntityId(id); }),
    setter<KvDbViewport, KvDbVisualStyle>("plotted style",
                                          [](auto& it, auto& id) { it.setShadePlot(KvDbViewport::kVisualStyle, id); }),
    setter<KvDbPlotSettings, KvDbVisualStyle>("plotted style of a page",
                                              [](auto& it, auto& id) { return it.setShadePlot(it.kVisualStyle, id); }),
    // the classes of these belong to other modules
    setter<KvDbViewport, KvDbPlaceHolder>("background", [](auto& it, auto& id) { it.setBackground(id); }),
    setter<KvDbViewTableRecord, KvDbPlaceHolder>("background of a view",
                                                 [](auto& it, auto& id) { it.setBackground(id); }),
    setter<KvDbViewTableRecord, KvDbPlaceHolder>("camera", [](auto& it, auto& id) { it.setCamera(id); }),
    setter<KvDbViewTableRecord, KvDbPlaceHolder>("live section", [](auto& it, auto& id) { it.setLiveSection(id); }),
};

TEST_F(RefusedValues, includeIdsThatLeadElsewhere) {
  const KvDbDatabasePtr other = services.createDatabase();
  for (const ReferenceSetter& setter : kReferenceSetters) {
    // Each row gets its own target to erase, so no id that another row uses is affected.
    const KvDbObjectId erased = setter.target(*database);
    EXPECT_EQ(openAs(erased)->erase(), eOk);
    // The first pair is written out because the type of the list cannot be deduced from braces
    // alone. The erased and the foreign id have the right class, so each case has only one thing
    // wrong with it.
    for (const auto& [what, id] : {std::pair("erased", erased),
                                   {"foreign", setter.target(*other)},
                                   {"wrong class", newIn<KvDbXrecord>(*database)},
                                   {"null", KvDbObjectId()}}) {
      SCOPED_TRACE(std::string(setter.name) + ": " + what);
      if (id.isNull() && setter.takesNull) continue;
      // A new object for each id, so that one wrongly accepted id cannot hide behind the next
      // case.
      const KvDbObjectId object = database->addKvDbObject(setter.object());
      expectNoChange(object, [&](KvDbObject* it) { return setter.refuses(it, id); });
    }
  }
}

// A new object belongs to the drawing of the first object to which it refers.
TEST_F(RefusedValues, includeObjectsThatReferToAnotherDrawing) {
  const KvDbDatabasePtr other = services.createDatabase();
  int numTried = 0;
  for (const ReferenceSetter& setter : kReferenceSetters) {
    SCOPED_TRACE(setter.name);
    // Not yet in a drawing, so the first id that it accepts decides where it belongs.
    const KvDbObjectPtr object = setter.object();
    if (setter.refuses(object, setter.target(*other))) continue; // it must be in a drawing
    if (!object->database()) continue;                           // a clip entity is linked later
    ++numTried;
    // After the foreign target was accepted, the same kind of target from `database` is the
    // foreign one and has to be refused.
    EXPECT_TRUE(setter.refuses(object, setter.target(*database)));
    // The object must not enter a drawing other than that of its references, and the error has to
    // say so.
    EXPECT_EQ(errorCodeOf([&] { database->addKvDbObject(object); }), eDifferentDatabase);
  }
  // Guards against a test that skips its way to success. Of the 30 rows, at most 9 may be left out
  // above.
  EXPECT_GT(numTried, 20);
}

// The values are valid here and the refusal comes from the veto. The setters change more than one
// object, so redo still being available at the end shows that no part of the change was kept in
// the undo history.
TEST_F(RefusedValues, areNoChangeOfOtherObjectsIfAReactorRefuses) {
  for (const RefusedValue& value : kChangesOfSeveralObjects) {
    SCOPED_TRACE(value.name);
    const KvDbObjectId id = value.object(*database);
    database->startUndoRecord();
    // Makes a step for redo, which any recorded change would discard.
    database->setLTSCALE(database->getLTSCALE() + 1);
    database->undo();
    KvStaticRxObject<Veto> veto;
    const KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
    object->addReactor(&veto);
    EXPECT_TRUE(value.refuses(object));
    // The veto is a local that dies with this round, while the object remains in the drawing.
    object->removeReactor(&veto);
    EXPECT_TRUE(database->hasRedo());
  }
}

} // namespace
