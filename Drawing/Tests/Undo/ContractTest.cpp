// The numbered rules above the gate in DbTransactImpl.cpp, in their order; ReactorsTest.cpp has those from 7 on.
#include "DbDatabaseReactor.h"
#include "DbLayerTableRecord.h"
#include "DbObjectReactor.h"
#include "DbPlotSettingsValidator.h"
#include "TestShapes.h"
#include "UndoHost.h"

namespace {

using Points = std::vector<double>;

class UndoContract : public UndoHost {
protected:
  UndoContract() {
    createDrawing(10);
    a = add({1});
    b = add({2});
    database->addReactor(&reactor);
  }
  ~UndoContract() override { database->removeReactor(&reactor); }
  static Points points(const KvDbObjectId& id) { return open(id, KvDb::kForRead)->points(); }
  static bool isRecordDue(Shape* shape) { // adds a point
    const bool isDue = shape->beginUndoRecord(Shape::desc(), 2) != nullptr;
    const KvDbUndoRecordingOff off(shape);
    shape->addPoint(0);
    return isDue;
  }

  struct Reactor : KvDbDatabaseReactor {
    std::function<void()> onFirstChange; // once
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
      if (onFirstChange) std::exchange(onFirstChange, nullptr)();
    }
  };
  KvStaticRxObject<Reactor> reactor;
  KvDbObjectId a, b;
};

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
  reactor.onFirstChange = [&] { open(b)->setColour(7); };
  open(a)->setColour(5);
  database->undo();
  EXPECT_EQ(open(a)->colour(), 0);
  EXPECT_EQ(open(b)->colour(), 0);
}

TEST_F(UndoContract, anImageServesOneOpeningStepAndLevel) {
  database->startUndoRecord();
  ShapePtr shape = open(a);
  const std::function<void()> renewals[] = {[&] { shape = nullptr, shape = open(a); },
                                            [&] { database->startUndoRecord(); }, [&] { database->startTransaction(); },
                                            [&] { database->startTransaction(); }};
  for (const auto& renew : renewals) {
    shape->changePoints();
    EXPECT_FALSE(isRecordDue(shape));
    renew();
    EXPECT_TRUE(isRecordDue(shape));
  }
}

TEST_F(UndoContract, aPartialRecordIsNoImage) {
  database->startUndoRecord();
  const ShapePtr shape = open(a);
  EXPECT_TRUE(isRecordDue(shape));
  EXPECT_TRUE(isRecordDue(shape));
}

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
  database->startTransaction();
  open(a)->changePoints() = {4};
  EXPECT_EQ(open(b)->erase(), eOk);
  open(b)->refusal = eCannotBeErased;
  database->abortTransaction();
  EXPECT_EQ(points(a), Points{3});
  EXPECT_FALSE(b.isErased());
  {
    const KvDbUndoRecordingOff off(database);
    open(b)->setColour(1);
  }
  EXPECT_THROW(database->abortTransaction(), KvError);
  EXPECT_EQ(points(a), Points{1});
}

// --- a refused value is no change

template<class Call> bool isRefused(Call call) {
  try {
    if constexpr (!std::is_void_v<decltype(call())>)
      return call() != eOk;
    else
      return call(), false;
  } catch (const KvError&) {
    return true;
  }
}

struct RefusedValue {
  const char* name;
  std::function<KvDbObjectId(KvDbDatabase&)> object;
  std::function<bool(KvDbObject*)> refuses;
};

// `set` calls a setter of a T&, which throws or returns an error. `existing` finds the object in the drawing; without
// it, the drawing gets a new one.
template<class T, class Set>
RefusedValue refused(const char* name, Set set, std::function<KvDbObjectId(KvDbDatabase&)> existing = nullptr) {
  const auto object = [=](KvDbDatabase& drawing) {
    return existing ? existing(drawing) : drawing.addKvDbObject(KvSmartPtr<T>(T::createObject()));
  };
  return {name, object, [=](KvDbObject* it) { return isRefused([&] { return set(static_cast<T&>(*it)); }); }};
}

const RefusedValue kRefusedValues[] = {
    refused<KvDbLayerTableRecord>(
        "layer name", [](auto& layer) { layer.setName(L"a<b"); }, &KvDbDatabase::getCLAYER),
    refused<KvDbPlotSettings>("paper of a page setup",
                              [](auto& setup) {
                                auto* validator = setup.database()->appServices()->plotSettingsValidator();
                                return validator->setCanonicalMediaName(&setup, L"none such");
                              }),
};

#pragma GCC diagnostic ignored "-Wunused-parameter"
struct ObjectNotices : KvDbObjectReactor {
  std::string names;
#define KV_OBJECT_EVENT(name, parameters, arguments)                                                                   \
  void name parameters override { names += #name " "; }
#include "DbObjectEvents.def"
};
struct DatabaseNotices : KvDbDatabaseReactor {
  std::string names;
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override { names += #name " "; }
#include "DbDatabaseEvents.def"
};

class RefusedValues : public Shapes {};

TEST_F(RefusedValues, areNoChange) {
  for (const RefusedValue& value : kRefusedValues) {
    SCOPED_TRACE(value.name);
    const KvDbObjectId id = value.object(*database);
    database->startUndoRecord();
    database->setLTSCALE(database->getLTSCALE() + 1);
    database->undo();
    KvStaticRxObject<ObjectNotices> ofObject;
    KvStaticRxObject<DatabaseNotices> ofDatabase;
    KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
    object->addReactor(&ofObject);
    database->addReactor(&ofDatabase);
    EXPECT_TRUE(value.refuses(object));
    database->removeReactor(&ofDatabase);
    object->removeReactor(&ofObject);
    object.release();
    EXPECT_TRUE(database->hasRedo());
    EXPECT_EQ(ofObject.names + ofDatabase.names, "");
  }
}

} // namespace
