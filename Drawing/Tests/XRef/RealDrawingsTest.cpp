// Drawings of other programs as xrefs, with objects of the host drawing on all their layers, linetypes and styles.
#include "RealDrawings.h"

#include "DbBlockReference.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbDatabase.h"
#include "DbDimStyleTable.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "Pictures.h"
#include "Purging.h"
#include "SameDrawings.h"
#include "XRefMan.h"
#include <set>

namespace {

// Passes on the records that came from a reference. The position must be greater than 0, which
// excludes names without a bar (-1) as well as those that begin with one.
template<class Use> void forEachDependentRecord(const KvDbObjectId& tableId, Use use) {
  const KvDbSymbolTablePtr table = tableId.safeOpenObject();
  for (const KvDbSymbolTableRecordPtr record : table->records())
    if (record->isDependent() && record->getName().find(L'|') > 0) use(record->objectId());
}

// Creates one text for each dependent record, so that every one of them has a user in model space
// that can be checked after saving and loading.
void useEverything(const KvDbDatabase* plan) {
  const KvDbBlockTableRecordPtr model = plan->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const auto newText = [&] {
    const KvDbTextPtr text = KvDbText::createObject();
    // The text has to be in the drawing before it gets a layer or style, as these are set by ids
    // of that drawing.
    model->appendKvDbEntity(text);
    return text;
  };
  forEachDependentRecord(plan->getLayerTableId(), [&](const KvDbObjectId& id) { (void)newText()->setLayer(id); });
  forEachDependentRecord(plan->getLinetypeTableId(), [&](const KvDbObjectId& id) { (void)newText()->setLinetype(id); });
  forEachDependentRecord(plan->getTextStyleTableId(), [&](const KvDbObjectId& id) {
    // Records for shape files are in the same table but are no styles for text.
    if (!KvDbTextStyleTableRecordPtr(id.safeOpenObject())->isShapeFile()) newText()->setTextStyle(id);
  });
  forEachDependentRecord(plan->getDimStyleTableId(), [&](const KvDbObjectId& id) {
    // A text has no dimension style, so the id goes into an Xrecord of the text, with the DXF
    // group code 340 for a hard pointer.
    const KvResBufPtr item = KvResBuf::newRb(340);
    item->setObjectId(id);
    EXPECT_EQ(newText()->createXrecord(L"USE")->setFromRbChain(item), eOk);
  });
}

// Gives one line for each text with the names of its layer, linetype, text style and attached
// dimension style. An erased id shows as "-". Two results can be compared only if the texts are in
// the same order.
std::string used(const KvDbDatabase* plan) {
  std::string names;
  const KvDbBlockTableRecordPtr model = plan->getModelSpaceId().safeOpenObject();
  for (const KvDbEntityPtr entity : model->entities()) {
    const KvDbTextPtr text = KvDbText::cast(entity);
    if (text.isNull()) continue;
    const KvDbXrecordPtr data = KvDbXrecord::open(text, L"USE", KvDb::kForRead);
    for (const KvDbObjectId& id : {text->layerId(), text->linetypeId(), text->textStyle(),
                                   data.isNull() ? KvDbObjectId() : data->rbChain()->getObjectId(plan)})
      names += (id.isErased() ? "-" : KvDbSymUtil::getSymbolName(id).toUtf8()) + " ";
    names += "\n";
  }
  return names;
}

// What has changed in the objects of the plan. Loading an xref again creates new objects with other handles, but not
// for the records that the plan can use. DXF files contain no names of shape files.
std::string changes(const DrawingImage& before, const KvDbDatabase* plan) {
  const std::vector<DrawingImage::Difference> all = before.differencesTo(DrawingImage(plan));
  std::set<std::string> replaced;
  // The first pass collects the handles of objects that exist on one side only. Symbol records
  // other than those of blocks are left out, so that their replacement is reported.
  for (const DrawingImage::Difference& each : all)
    if (each.value.empty() &&
        (each.name.starts_with("AcDbBlock") || each.name.find("TableRecord") == std::string::npos))
      replaced.insert(each.name.substr(each.name.find('(')));
  std::string text;
  for (const auto& [name, value, first, second] : all) {
    // An entry without a value concerns a whole object and is skipped if that object was replaced.
    // An entry with a value is skipped if both sides name replaced objects, because then it is
    // just a pointer that followed the replacement. This needs the complete set, hence the second
    // pass.
    const bool isNew = value.empty() ? replaced.contains(name.substr(name.find('(')))
                                     : replaced.contains(first) && replaced.contains(second);
    if (name[0] != '$' && !name.starts_with("AcDbBlockTable(") && !isNew && first != "\"SHAPE|REF\"")
      text += name + " " + value + ": " + first + " | " + second + "\n";
  }
  return text;
}

} // namespace

TEST_F(RealDrawings, giveTheHostRecordsThatStay) {
  std::vector<RealDrawing> drawings = all(".dwg");
  for (const RealDrawing& drawing : all(".dxf")) drawings.push_back(drawing);
  for (const RealDrawing& drawing : drawings) {
    SCOPED_TRACE(drawing.name);
    const KvDbDatabasePtr plan = services.createDatabase();
    const KvDbBlockTableRecordPtr site =
        KvDbXRefManExt::addNewXRefDefBlock(plan, drawing.path.wstring().c_str(), L"Site");
    const KvDbBlockReferencePtr insert = KvDbBlockReference::createObject();
    insert->setBlockTableRecord(site->objectId());
    KvDbBlockTableRecordPtr(plan->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(insert);
    ASSERT_EQ(KvDbXRefMan::load(site), eOk);
    useEverything(plan);
    // Taken while the reference is loaded and everything is in use; all later states are compared
    // with this text and with the image below.
    const std::string before = used(plan);
    const DrawingImage whole(plan);
    // Covers four files for each drawing: with and without retained layer settings, as DWG and as
    // DXF.
    for (const bool retains : {true, false})
      for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
        plan->setVISRETAIN(retains);
        const KvDbDatabasePtr read = throughFile(plan, {type});
        // The names must be right before the reference is loaded, so they have to come from the
        // file of the plan alone.
        EXPECT_EQ(used(read), before) << type << retains;
        EXPECT_EQ(KvDbXRefMan::load(read, L"Site"), eOk);
        EXPECT_EQ(used(read), before) << type << retains << " and loaded";
        EXPECT_EQ(changes(whole, read), "") << type << retains;
        // The records must outlast unloading, and the second load must find them again instead of
        // creating others beside them.
        KvDbXRefMan::unload({KvDbSymUtil::getBlockId(L"Site", read)});
        EXPECT_EQ(used(read), before) << type << retains << " and unloaded";
        EXPECT_EQ(KvDbXRefMan::load(read, L"Site"), eOk);
        EXPECT_EQ(used(read), before) << type << retains << " and loaded again";
        EXPECT_EQ(changes(whole, read), "") << type << retains;
        KvDbAuditInfo audit;
        read->auditDatabase(&audit);
        for (const KvAuditInfo::Report& each : audit.reports())
          if (each.isError)
            ADD_FAILURE() << each.name.toUtf8() << " | " << each.value.toUtf8() << " | " << each.validation.toUtf8();
      }
  }
}

TEST_F(RealDrawings, lookTheSameInASheetThatIsPurgedAndBound) {
  for (const std::string extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension)) {
      SCOPED_TRACE(drawing.name);
      KvDbDatabasePtr sheet = services.createDatabase();
      // Looks up the block each time, because sheet is replaced by the drawing read from the file
      // and a pointer kept from before would belong to the old one.
      const auto plan = [&]() -> KvDbBlockTableRecordPtr {
        return KvDbSymUtil::getBlockId(L"Plan", sheet).safeOpenObject(KvDb::kForWrite);
      };
      (void)KvDbXRefManExt::addNewXRefDefBlock(sheet, drawing.path.wstring().c_str(), L"Plan");
      const KvDbBlockReferencePtr insert = KvDbBlockReference::createObject();
      insert->setBlockTableRecord(plan()->objectId());
      KvDbBlockTableRecordPtr(sheet->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(insert);
      ASSERT_EQ(KvDbXRefMan::load(plan()), eOk);
      KvUInt16 color = 0; // that the user gives to the layers
      forEachDependentRecord(sheet->getLayerTableId(), [&](const KvDbObjectId& id) {
        // Gives the colours 1 to 250 in turn: the first layer gets 1, the 250th gets 250 and the
        // 251st gets 1 again. The picture thus shows whether these settings get lost.
        KvDbLayerTableRecordPtr(id.safeOpenObject(KvDb::kForWrite))->setColorIndex(1 + color++ % 250);
      });
      // other versions lose what the library cannot convert
      const KvDbWriteOptions file{KvDb::kDwg, std::max(plan()->xrefDatabase()->originalFileVersion(), KvDb::vAC15)};
      // Must be taken before the first saving, as both later pictures are compared with it.
      const Picture before = pictureOf(sheet);
      sheet = throughFile(sheet, file);
      // Purging happens between reading and loading. Layers with colours of the user must survive
      // it, even though the content that uses them is not there yet.
      purgeAll(sheet);
      ASSERT_EQ(KvDbXRefMan::load(plan()), eOk);
      EXPECT_TRUE(samePictures(before, pictureOf(sheet))) << "purged";
      purgeAll(sheet);
      EXPECT_EQ(KvDbXRefMan::bind(plan()), eOk);
      // Saving once more after binding shows that the sheet has all it needs in its own file.
      sheet = throughFile(sheet, file);
      EXPECT_TRUE(samePictures(before, pictureOf(sheet))) << "bound";
    }
}
