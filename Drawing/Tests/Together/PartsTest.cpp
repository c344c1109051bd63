// Entities of an application that own others, as a pipe owns its fittings.
#include "DbCircle.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIdMapping.h"
#include "DbObjectOverrule.h"
#include "Files.h"
#include "LongTransactions/TestEdits.h"
#include "RxEvent.h"

namespace {

class Pipe : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Pipe);
  std::vector<KvDbObjectId> fittings;
  static inline bool s_writesFittingsItself = false; // in DXF files

  void take(const KvDbObjectId& fitting) {
    assertWriteEnabled();
    fittings.push_back(fitting);
    fitting.safeOpenObject(KvDb::kForWrite)->setOwnerId(objectId());
  }
  void moveFittingsTo(Pipe* other, size_t from) {
    assertWriteEnabled();
    while (fittings.size() > from) {
      other->take(fittings[from]);
      fittings.erase(fittings.begin() + static_cast<long>(from));
    }
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbEntity::dwgOutFields(filer);
    filer->wrInt32(static_cast<KvInt32>(fittings.size()));
    for (const KvDbObjectId& id : fittings) filer->wrHardOwnershipId(id);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
    fittings.resize(static_cast<size_t>(filer->rdInt32()));
    for (KvDbObjectId& id : fittings) id = filer->rdHardOwnershipId();
    return eOk;
  }
  void dxfOutFields(KvDbDxfFiler* filer) const override {
    KvDbEntity::dxfOutFields(filer);
    filer->wrSubclassMarker(L"Pipe");
    for (const KvDbObjectId& id : fittings) filer->wrObjectId(360, id);
    if (s_writesFittingsItself && filer->isFile())
      for (const KvDbObjectId& id : fittings) id.safeOpenObject()->dxfOut(filer);
  }
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
    if (!filer->atSubclassData(L"Pipe")) return eBadDxfSequence;
    for (fittings.clear(); filer->nextIs(360);) fittings.push_back(filer->rdObjectId());
    return eOk;
  }

protected:
  KvResult subErase(bool erasing) override {
    for (const KvDbObjectId& id : fittings)
      if (const KvDbObjectPtr fitting = id.openObject(KvDb::kForWrite, true); !fitting.isNull())
        if (const KvResult refused = fitting->erase(erasing); refused != eOk) return refused;
    return KvDbEntity::subErase(erasing);
  }
};
KvRxObjectPtr Pipe::pseudoConstructor() { return KvRxObjectPtr(new Pipe, kKvRxAttach); }
KV_DEFINE_MEMBERS(Pipe, KvDbEntity, Pipe::pseudoConstructor, KvDb::vAC15, 0, 1, L"Pipe", L"PIPE", L"Plumbing", 0);
using PipePtr = KvSmartPtr<Pipe>;

class Parts : public TestEdits {
protected:
  Parts() {
    Pipe::rxInit();
    database->startUndoRecord();
    first = addPipe(space(), 2);
    second = addPipe(space(), 1);
    database->startUndoRecord();
  }
  ~Parts() override {
    database.release();
    if (Pipe::desc()) Pipe::rxUninit();
  }
  KvDbObjectId addPipe(const KvDbObjectId& blockId, int numFittings) {
    const PipePtr pipe = Pipe::createObject();
    block(blockId)->appendKvDbEntity(pipe);
    for (; numFittings > 0; --numFittings) pipe->take(database->addKvDbObject(KvDbCircle::createObject()));
    return pipe->objectId();
  }
  KvDbDatabasePtr read(const std::string& file) { return services.readFile(streamOf(file).get()); }
  static PipePtr pipe(const KvDbObjectId& id) { return openAs<Pipe>(id); }

  // Each entity of the block; behind a pipe, its fittings. "lost" is a fitting that is erased or belongs to another.
  static std::string shown(const KvDbObjectId& blockId) {
    std::string text;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(blockId, KvDb::kForRead)->entities()) {
      text += entity->isA()->dxfName().toUtf8() + " ";
      if (const PipePtr pipe = Pipe::cast(entity); !pipe.isNull())
        for (const KvDbObjectId& id : pipe->fittings)
          text += !id.isErased() && id->ownerId() == pipe->objectId() ? "+ " : "lost ";
    }
    return text;
  }

  KvDbObjectId first, second;
};

TEST_F(Parts, stayWithTheirOwnerThroughUndoRedoAndAborts) {
  const std::string before = "PIPE + + PIPE + ";
  const std::tuple<const char*, std::function<void()>, std::string> edits[] = {
      {"split", [&] { pipe(first)->moveFittingsTo(pipe(addPipe(space(), 0)), 1); }, "PIPE + PIPE + PIPE + "},
      {"join",
       [&] {
         const PipePtr joined = pipe(second);
         joined->moveFittingsTo(pipe(first), 0);
         EXPECT_EQ(joined->erase(), eOk);
       },
       "PIPE + + + "},
      {"erase", [&] { EXPECT_EQ(pipe(first)->erase(), eOk); }, "PIPE + "}};
  for (const auto& [name, edit, after] : edits) {
    SCOPED_TRACE(name);
    EXPECT_EQ(shown(space()), before);
    database->startTransaction();
    edit();
    database->abortTransaction();
    EXPECT_EQ(shown(space()), before);
    database->startUndoRecord();
    edit();
    for (int times = 0; times < 2; ++times) {
      EXPECT_EQ(shown(space()), after);
      database->undo();
      EXPECT_EQ(shown(space()), before);
      database->redo();
    }
    database->undo();
  }
}

TEST_F(Parts, stayWithTheirOwnerWhenItsBlockIsEdited) {
  const KvDbObjectId valve = addBlock(L"Valve"), inside = addPipe(valve, 2);
  const KvDbObjectId reference = place(valve)->objectId();
  const std::string before = shown(valve), drawing = shown(space());
  database->startUndoRecord();
  expectCheckedOut({inside}, reference);
  database->startUndoRecord();
  EXPECT_EQ(checkIn(), eOk);
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(shown(valve), before);
    EXPECT_EQ(shown(space()), drawing);
    database->undo();
    database->redo();
  }
}

TEST_F(Parts, areInFilesAndPassThroughAProgramWithoutTheirClass) {
  const std::string before = shown(space());
  const KvDbWriteOptions kinds[] = {{KvDb::kDxf, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC32}, {KvDb::kDwg, KvDb::vAC32}};
  std::vector<std::pair<KvDbWriteOptions, std::string>> files;
  for (const bool writesItself : {false, true})
    for (const KvDbWriteOptions& options : kinds) {
      Pipe::s_writesFittingsItself = writesItself;
      files.emplace_back(options, fileOf(database, options));
      EXPECT_EQ(shown(read(files.back().second)->getModelSpaceId()), before) << files.size();
    }
  Pipe::s_writesFittingsItself = false;
  database.release();
  Pipe::rxUninit();
  for (auto& [options, file] : files) {
    const KvDbDatabasePtr elsewhere = read(file);
    openAs<KvDbBlockTableRecord>(elsewhere->getModelSpaceId())->appendKvDbEntity(KvDbCircle::createObject());
    file = fileOf(elsewhere, options);
  }
  Pipe::rxInit();
  for (const auto& [options, file] : files)
    EXPECT_EQ(shown(read(file)->getModelSpaceId()), before + "CIRCLE ") << "type " << options.type;
}

TEST_F(Parts, canComeBeforeTheirOwnerInDxfFiles) {
  std::string file = fileOf(database, {KvDb::kDxf, KvDb::vAC32});
  const auto at = [&](const char* record) {
    return file.begin() + static_cast<long>(file.find(std::string("  0\r\n") + record, file.find("ENTITIES")));
  };
  std::rotate(at("PIPE"), at("CIRCLE"), at("ENDSEC"));
  EXPECT_EQ(shown(read(file)->getModelSpaceId()), shown(space()));
}

TEST_F(Parts, goWithTheirOwnerIfAnotherObjectTakesItsId) {
  const std::string before = shown(space());
  const KvDbObjectId fitting = pipe(first)->fittings[0];
  database->startUndoRecord();
  pipe(first)->handOverTo(KvDbCircle::createObject());
  EXPECT_TRUE(fitting.isErased());
  database->undo();
  EXPECT_EQ(shown(space()), before);
}

// Until its ids are translated, a copy lists the parts of its original.
TEST_F(Parts, stayWithTheOriginalOfARefusedOrErasedCopy) {
  struct Intervening : KvStaticRxObject<KvRxEventReactor> {
    void beginDeepCloneXlation(KvDbIdMapping& idMap) override {
      KvDbIdPair pair(original);
      if (refuses || !idMap.lookup(pair)) throw KvError(eVetoed);
      EXPECT_EQ(pair.value().safeOpenObject(KvDb::kForWrite)->erase(), eOk);
    }
    KvDbObjectId original;
    bool refuses = false;
  } reactor;
  struct AsUsual : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
  } overrule;
  reactor.original = first;
  kvrxEvent()->addReactor(&reactor);
  KvRxOverrule::addOverrule(Pipe::desc(), &overrule, KvRx::kObjectOverrule);
  const KvDbDatabasePtr other = services.createDatabase();
  const std::string before = shown(space());
  for (const bool refuses : {true, false})
    for (const bool isOverruled : {false, true}) {
      reactor.refuses = refuses;
      KvRxOverrule::s_bIsOverruling = isOverruled;
      const KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
      EXPECT_THROW(database->wblockCloneObjects({first}, other->getModelSpaceId(), *idMap, KvDb::kDrcIgnore), KvError);
      EXPECT_EQ(shown(space()), before) << refuses << isOverruled;
      EXPECT_EQ(shown(other->getModelSpaceId()), "") << refuses << isOverruled;
    }
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(Pipe::desc(), &overrule, KvRx::kObjectOverrule);
  kvrxEvent()->removeReactor(&reactor);
}

} // namespace
