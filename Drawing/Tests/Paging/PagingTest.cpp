// Objects that leave memory and come back.
#include "ByThreads.h"
#include "DbDatabaseAccess.h"
#include "DbObjectName.h"
#include "DbRoot/KvHandleTree.h"
#include "DrawingWithEverything.h"
#include "PagesInMemory.h"
#include "RealDrawings.h"
#include "TestObject.h"

namespace {

bool isOut(const KvDbObjectId& id) { return id->flags(kResolverMask) != 0; }
std::string objectsIn(KvDbDatabase* drawing) { // those that are still in memory
  std::string names;
  for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); id.isValid() && !isOut(id))
      names += kvDbGetObjectIdName(id).toUtf8() + " " + id.objectClass()->name().toUtf8() + "; ";
  return names;
}
// Opens everything, which makes it a candidate. Some files have remains of objects that cannot be read.
void openAll(KvDbDatabase* drawing) {
  for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next()) try {
      KvDbObjectId(it.getCurrentObjectId()).openObject(KvDb::kForRead, true);
    } catch (const KvError&) {
    }
}

class Paging : public KvTestHost {
protected:
  explicit Paging(int type = KvDb::kPage | KvDb::kUnload) { services.pages = PagesInMemory::create(type); }

  static std::string lineFile(KvDbHostAppServices& host, int lines) {
    const KvDbDatabasePtr drawing = host.createDatabase();
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (int i = 0; i < lines; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setDatabaseDefaults(drawing);
      line->setEndPoint({double(i), 1, 0});
      model->appendKvDbEntity(line);
    }
    return fileOf(drawing, {KvDb::kDwg});
  }
  static std::vector<KvDbObjectId> linesOf(KvDbDatabase* drawing) {
    std::vector<KvDbObjectId> ids;
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
    for (const KvDbObjectId& id : model->ids()) ids.push_back(id);
    return ids;
  }

  KvStaticRxObject<WithPages<HostServices>> services;
};

// --- nothing is lost

TEST_F(Paging, aDrawingWithEverythingIsEqualAfterAllWasOutAndBack) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const DrawingImage before(drawing);
  for (int turn = 0; turn < 2; ++turn) {
    openAll(drawing);
    EXPECT_TRUE(drawing->pageObjects() && drawing->pageObjects()); // writing a page may open another object
    EXPECT_EQ(objectsIn(drawing), "");
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
  }
  services.pages = nullptr;
  EXPECT_TRUE(haveSameRecords(fileOf(drawingWithEverything(services), {KvDb::kDwg}), fileOf(drawing, {KvDb::kDwg})));
}

TEST_F(RealDrawings, areEqualAfterAllObjectsWereOutAndBack) {
  KvStaticRxObject<WithPages<HostServices>> paged;
  paged.pages = PagesInMemory::create(KvDb::kPage | KvDb::kUnload);
  for (const RealDrawing& file : all(".dwg"))
    for (const bool partial : {false, true}) {
      SCOPED_TRACE(file.name + (partial ? ", partially opened" : ""));
      const KvDbDatabasePtr untouched = services.readFile(streamOf(file.bytes()).get(), false, partial);
      const KvDbDatabasePtr drawing = paged.readFile(streamOf(file.bytes()).get(), false, partial);
      openAll(untouched);
      openAll(drawing);
      drawing->pageObjects();
      drawing->pageObjects();
      EXPECT_EQ(objectsIn(drawing), "");
      EXPECT_TRUE(haveSameRecords(untouched, drawing));
    }
}

} // namespace
