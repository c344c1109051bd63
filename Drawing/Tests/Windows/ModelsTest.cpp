// What windows tell the graphics models of their devices, and what they store with the state of a device.
#include "Annotation/DbObjectContextDataManager.h"
#include "DbAnnotationScale.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "Files.h"
#include "Gs/KvGsFilerGSS.h"
#include "OpenWindow.h"
#include "TestLayouts.h"
#include <thread>

namespace {

// Writes down what a model hears about lines. The log is static and so shared by all models, and a
// word that occurs twice in a row can mean that two models heard of the same change.
class LoggingModel : public KvGsModel {
public:
  static inline std::string log;
  static inline bool fails = false;
  // Called inside each logged notification. It outlives the test that sets it, so a test that
  // captures its own variables has to put the empty function back.
  static inline std::function<void()> onNotified = [] {};
  // Kept so that a test can call the function that the window has given to the model.
  void setOpenDrawableFn(KvGiOpenDrawableFn function) override { open = std::move(function); }
// Both overloads log the same word, so it makes no difference whether the parent comes as an id or
// as a drawable.
#define KV_LOGGED(name)                                                                                                \
  void name(const KvGiDrawable* drawable, KvDbStub*) override { note(#name, drawable); }                               \
  void name(const KvGiDrawable* drawable, const KvGiDrawable*) override { note(#name, drawable); }
  KV_LOGGED(onAdded)
  KV_LOGGED(onModified)
  KV_LOGGED(onErased)
  KV_LOGGED(onUnerased)
#undef KV_LOGGED
  void onModifiedGraphics(const KvGiDrawable*, KvDbStub*) override {}
  void invalidate(KvUInt32) override {}
  void highlight(const KvGiPathNode&, bool) override {}
  void setRenderType(KvInt32) override {}
  void enableLightsInBlocks(bool) override {}
  KvGiOpenDrawableFn open;

private:
  static void note(const char* what, const KvGiDrawable* drawable) {
    if (KvDbLine::cast(drawable).isNull()) return; // blocks and tables change with their contents
    // The entry is written before the callback and the exception, so the log shows that a model
    // was reached even if it fails afterwards.
    log += what + std::string(" ");
    onNotified();
    if (fails) throw DeviceFailed();
  }
};

// Gives its windows logging models. Since it accepts every model as compatible, the device is
// never the reason why two windows do not share one.
class CachingDevice : public FragileDevice {
public:
  using FragileDevice::FragileDevice;
  KvSmartPtr<KvGsModel> createModel() override { return KvRxObjectImpl<LoggingModel, KvGsModel>::createObject(); }
  bool isModelCompatible(KvGsModel*) const override { return true; }
};

class Models : public Layouts {
protected:
  Models() {
    kvdbEntitiesModule();
    // All that a test changes afterwards belongs to this one step, which a single undo() takes
    // back as a whole.
    database->startUndoRecord();
  }
  KvGiContextForDbDatabasePtr newContext() {
    const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
    context->setDatabase(database);
    // The windows of this context are to draw through a model, which is what the tests listen to.
    context->enableGsModel(true);
    return context;
  }
  static KvGsLayoutHelperPtr open(const KvGiContextForDbDatabasePtr& context) {
    // Each window has a device of its own, so a model that two windows share is shared across
    // devices.
    const auto device = KvRxObjectImpl<CachingDevice>::createObject(KvGsDCRect(0, 600, 840, 0));
    return KvDbGsManager::setupActiveLayoutViews(device, context);
  }
  // A line is added, changed and erased, and comes back.
  std::string heardOfALine() {
    // Each change below opens the line anew and closes it at the end of its statement, so the
    // changes arrive as separate notifications. The result covers this line only, as the log is
    // emptied first.
    LoggingModel::log.clear();
    KvDbLinePtr line = KvDbLine::createObject();
    const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
    // The line must not still be held open from its creation when it is opened by its id below.
    line.release();

    openAs<KvDbLine>(id)->setEndPoint({1, 2, 3});
    kvThrowIfFailed(openAs<KvDbLine>(id)->erase());
    // The line is erased at this point, so it can be opened only with the flag that admits erased
    // objects.
    kvThrowIfFailed(KvDbObjectPtr(id.safeOpenObject(KvDb::kForWrite, true))->erase(false));
    return LoggingModel::log;
  }
};

TEST_F(Models, hearEachChangeOnce) {
  const KvGiContextForDbDatabasePtr context = newContext();
  // Both windows use the same context and therefore get the same model, which then has to hear of
  // each change once and not once for each window.
  KvGsLayoutHelperPtr a = open(context), b = open(context);
  EXPECT_EQ(a->gsModel(), b->gsModel());
  EXPECT_EQ(database->gsNode()->model(), a->gsModel());
  EXPECT_EQ(heardOfALine(), "onAdded onModified onErased onUnerased ");
  LoggingModel::log.clear();
  database->undo();
  EXPECT_EQ(LoggingModel::log, "onErased ");  // the step has created the line
  KvGsLayoutHelperPtr c = open(newContext()); // what it caches may differ
  EXPECT_NE(a->gsModel(), c->gsModel());
  LoggingModel::fails = true; // this prevents nothing
  // There are two models now, hence each word twice. Each of them throws after logging, yet the
  // second still hears of the change, and the calls that change the line do not fail.
  EXPECT_EQ(heardOfALine(), "onAdded onAdded onModified onModified onErased onErased onUnerased onUnerased ");
  LoggingModel::fails = false;
  // The model can get from an id to its drawable by the function it was given.
  EXPECT_FALSE(static_cast<LoggingModel*>(c->gsModel())->open(database->getModelSpaceId()).isNull());
  // With this window goes the second model. The first one stays in use by the last window even
  // after the next release, so each word comes once again.
  c.release();
  a.release();
  EXPECT_EQ(heardOfALine(), "onAdded onModified onErased onUnerased ");
  b.release();
  // The last window takes the node of the database with it, and from then on nobody is notified.
  EXPECT_EQ(database->gsNode(), nullptr);
  EXPECT_EQ(heardOfALine(), "");
}

TEST_F(Models, hearOfAnOpenTransactionWhenTheApplicationAsks) {
  const KvGsLayoutHelperPtr window = open(newContext());
  const KvDbObjectId id =
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  // The line ends at x = 1 in the first round, which is committed, and at x = 2 in the second,
  // which is aborted.
  for (const bool ends : {true, false}) {
    LoggingModel::log.clear();
    database->startTransaction();
    openAs<KvDbLine>(id)->setEndPoint({ends ? 1.0 : 2.0, 0, 0});
    // While flushing is disabled a flush reports nothing, but the change is not lost: the first
    // flush after enabling reports it, and the second has nothing new to tell.
    database->enableGraphicsFlush(false);
    database->flushGraphics();
    EXPECT_EQ(LoggingModel::log, "");
    database->enableGraphicsFlush(true);
    database->flushGraphics();
    database->flushGraphics();
    EXPECT_EQ(LoggingModel::log, "onModified ");
    // The end of the transaction is reported again although the flush has already told of the
    // change. This also holds for the abort, which puts the old end point back.
    ends ? database->endTransaction() : database->abortTransaction();
    EXPECT_EQ(LoggingModel::log, "onModified onModified ") << "ends: " << ends;
  }
  // The 2 of the aborted round is gone and the 1 of the committed round is left.
  EXPECT_EQ(openAs<KvDbLine>(id)->endPoint().x, 1);

  LoggingModel::log.clear();
  database->startTransaction();
  // A flush does not use up later changes: each of the two values is reported by the flush that
  // follows it.
  for (const double x : {3, 4}) {
    openAs<KvDbLine>(id)->setEndPoint({x, 0, 0});
    database->flushGraphics();
  }
  EXPECT_EQ(LoggingModel::log, "onModified onModified ");
  database->endTransaction();
}

using ModelThreads = Models;

TEST_F(ModelThreads, shareModelsWhileWindowsComeAndGo) {
  // The mode is set before the first thread starts and reset only after the last one has been
  // joined, so it never changes while windows are open in the threads.
  database->setMultiThreadedMode(KvDb::kMTRendering);
  std::vector<std::thread> threads;
  // Eight threads open 20 windows each, one after the other, on the same database. Every window
  // closes at the end of its round, so the node of the database is set up and taken down while
  // other threads use it.
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      const KvGiContextForDbDatabasePtr context = newContext();
      for (int round = 0; round < 20; ++round) {
        const KvGsLayoutHelperPtr window = open(context);
        EXPECT_NE(window->gsModel(), nullptr);
        window->update();
      }
    });
  for (std::thread& thread : threads) thread.join();
  database->setMultiThreadedMode(KvDb::kSTMode);
  // By now all 160 windows are closed, and the last of them must have removed the node.
  EXPECT_EQ(database->gsNode(), nullptr);
}

TEST_F(Models, mayCloseTheirWindows) {
  KvGsLayoutHelperPtr a = open(newContext()), b = open(newContext());
  // The window is closed from within the notification that its own or the other model sends. Later
  // notifications release the empty pointer again, which does nothing.
  LoggingModel::onNotified = [&] { a.release(); };
  // Both models still hear of the addition during which the first window closes. The other changes
  // reach only the model of the second window.
  EXPECT_EQ(heardOfALine(), "onAdded onAdded onModified onErased onUnerased ");
  LoggingModel::onNotified = [&] { b.release(); };
  // The last window closes during the first notification, so the remaining three changes are not
  // heard.
  EXPECT_EQ(heardOfALine(), "onAdded ");
  // The callback refers to the local window pointers and must not outlive them.
  LoggingModel::onNotified = [] {};
  EXPECT_EQ(database->gsNode(), nullptr);
}

TEST_F(Models, hearWhenAnotherObjectTakesAnId) {
  // A node that the test attaches to a line itself, without a window. Each one starts with its own
  // model and counts how often it is told that its drawable is gone.
  struct Node : KvStaticRxObject<KvGsCache> {
    KvGsModel* model() const override { return m_pModel; }
    void drawableGone() override { ++timesGone; }
    bool extents(KvGeExtents3d&) const override { return false; }
    KvSmartPtr<KvGsModel> m_pModel = KvRxObjectImpl<LoggingModel, KvGsModel>::createObject();
    int timesGone = 0;
  } nodes[2];
  const auto addLine = [&](KvGsCache* node) {
    KvDbLinePtr line = KvDbLine::createObject();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
    line->setGsNode(node);
    return line;
  };
  const KvDbLinePtr a = addLine(&nodes[0]), b = addLine(&nodes[1]);
  // Forgets what the setup may have logged.
  LoggingModel::log.clear();
  const KvDbLinePtr heir = KvDbLine::createObject();
  // The new line takes over the id together with the node, so to the model this is the same object
  // with other contents: it hears of one change, and the old line is left without a node.
  a->handOverTo(heir);
  EXPECT_EQ(LoggingModel::log, "onModified ");
  EXPECT_EQ(std::pair(a->gsNode(), heir->gsNode()), std::pair((KvGsCache*)nullptr, (KvGsCache*)&nodes[0]));

  LoggingModel::log.clear();
  // The nodes belong to different models here, so they cannot simply change places. Each model
  // hears that one object goes and another comes, both erasures before the additions, and both
  // nodes are dropped once.
  heir->swapIdWith(b->objectId());
  EXPECT_EQ(LoggingModel::log, "onErased onErased onAdded onAdded ");
  EXPECT_TRUE(!heir->gsNode() && !b->gsNode());
  EXPECT_TRUE(nodes[0].timesGone == 1 && nodes[1].timesGone == 1);

  // With a common model the swap exchanges the nodes instead of dropping them, so each node stays
  // with its id.
  nodes[1].m_pModel = nodes[0].m_pModel;
  heir->setGsNode(&nodes[0]);
  b->setGsNode(&nodes[1]);
  heir->swapIdWith(b->objectId());
  EXPECT_TRUE(heir->gsNode() == &nodes[1] && b->gsNode() == &nodes[0]);
  // The nodes are local to this test while the lines remain in the database, so they have to be
  // detached first.
  heir->setGsNode(nullptr);
  b->setGsNode(nullptr);
}

TEST_F(Models, leaveTheNodeOfTheApplicationAlone) {
  struct Node : KvStaticRxObject<KvGsCache> {
    KvGsModel* model() const override { return nullptr; }
    void drawableGone() override {}
    bool extents(KvGeExtents3d&) const override { return false; }
  } node;
  // The place of the node is taken by one without a model. A window then works without a model,
  // nothing is logged, and the node is still there when the window has closed.
  database->setGsNode(&node);
  {
    const KvGsLayoutHelperPtr window = open(newContext());
    EXPECT_EQ(window->gsModel(), nullptr);
    heardOfALine();
    EXPECT_EQ(LoggingModel::log, "");
  }
  EXPECT_EQ(database->gsNode(), &node);
  // The node is a local variable and must not stay in the database.
  database->setGsNode(nullptr);
}

// --- saved states

class PlainFiler : public KvGsFilerGSS { // each value is a number of 8 bytes
public:
  // Both are kept as plain pointers and have to outlive the filer.
  PlainFiler(KvStreamBuf* stream, KvRxObject* database) : m_pStream(stream), m_pDatabase(database) {}
  bool isSectionToWrite(KvInt32) const override { return true; }
  // A section is framed by its number and the negated number: section 3 is written as 3, its
  // values, and -3. Nothing else marks the values, so they must be read in the order in which they
  // were written.
  void beginSection(KvInt32 section) override { put(section); }
  void endSection(KvInt32 section) override { put(-section); }
  KvInt32 readSectionId() override { return m_open = static_cast<KvInt32>(get()); }
  KvInt32 openSectionId() const override { return m_open; }
  // Reads the closing number and compares it with the section opened last. Afterwards no section
  // is open, whatever the result.
  bool checkSectionEnd() override { return get() == -std::exchange(m_open, -1); }
  void skipSection() override {}
  // Writes the address, so a state matches only the same database object in the same process.
  void wrDatabase(KvRxObject* database) override { put(reinterpret_cast<std::intptr_t>(database)); }
  bool rdDatabaseMatches(KvRxObject* database) override { return get() == reinterpret_cast<std::intptr_t>(database); }
  // Objects are stored by handle and looked up again in the database that the filer was created
  // with.
  void wrHandle(KvDbStub* id) override { put(static_cast<KvInt64>(KvUInt64(KvDbObjectId(id).getHandle()))); }
  KvDbStub* rdHandle() override {
    return KvDbDatabasePtr(m_pDatabase)->getKvDbObjectId(KvDbHandle(static_cast<KvUInt64>(get())));
  }
  void wrIntA(KvInt32 value) override { put(value); }
  KvInt32 rdIntA() override { return static_cast<KvInt32>(get()); }
  void wrIntB(KvInt32 value) override { put(value); }
  KvInt32 rdIntB() override { return static_cast<KvInt32>(get()); }
  void wrBool(bool value) override { put(value); }
  bool rdBool() override { return get() != 0; }
  // Two decimal places are kept and the rest is cut off: 1.257 is stored as 125 and read as 1.25.
  void wrDouble(double value) override { put(static_cast<KvInt64>(value * 100)); }
  double rdDouble() override { return static_cast<double>(get()) / 100; }

private:
  void put(KvInt64 value) { m_pStream->putBytes(&value, sizeof value); }
  KvInt64 get() {
    KvInt64 value;
    m_pStream->getBytes(&value, sizeof value);
    return value;
  }
  KvStreamBuf* m_pStream;
  KvRxObject* m_pDatabase;
  KvInt32 m_open = -1;
};

struct PlainFilers : KvStaticRxObject<KvGsFilerCreatorPE> {
  // The registered object is not counted by references, so a test has to remove it from the device
  // class before it goes out of scope.
  KvGsFilerGSSPtr createFiler(KvStreamBuf* stream, bool, KvRxObject* database) const override {
    return KvRxObjectImpl<PlainFiler, KvGsFilerGSS>::createObject(stream, database);
  }
};

struct StoringDevice : FragileDevice {
  using FragileDevice::FragileDevice;
  // What saving and loading report, so that a test can let the device fail.
  bool works = true;
  // Set while saving, which is const, hence mutable. If it is empty, loading leaves the view as it
  // is.
  mutable std::optional<double> linetypeScale; // of the first view
  // Nothing goes to the filer: the device remembers the scale itself, and with it what the view
  // looked like at the moment of saving.
  bool saveDeviceState(KvGsFilerGSS*) const override {
    linetypeScale = viewAt(0)->linetypeScaleMultiplier();
    return works;
  }
  bool loadDeviceState(KvGsFilerGSS*) override {
    if (linetypeScale) viewAt(0)->setLinetypeScaleMultiplier(*linetypeScale);
    return works;
  }
};

TEST_F(Models, restoreWhatWasSavedWithTheDevice) {
  database->setCurrentLayout(first);
  addViewport(first);
  const auto device = KvRxObjectImpl<StoringDevice>::createObject(KvGsDCRect(0, 600, 840, 0));
  const KvGsLayoutHelperPtr sheet = KvDbGsManager::setupLayoutViews(first, device, newContext());
  const KvGsLayoutHelperPtr tiles = KvDbGsManager::setupLayoutViews(
      model, KvRxObjectImpl<StoringDevice>::createObject(KvGsDCRect(0, 600, 840, 0)), newContext());
  const auto stream = streamOf("");
  EXPECT_TRUE(sheet->isDeviceStateSavable());
  EXPECT_FALSE(sheet->saveDeviceStateToStream(stream.get())); // the application has no filer

  PlainFilers filers;
  KvGsDevice::desc()->addX(KvGsFilerCreatorPE::desc(), &filers);
  // View 1 is active while saving and view 0 afterwards, so that loading has something to bring
  // back.
  sheet->makeViewActive(sheet->viewAt(1));
  EXPECT_TRUE(sheet->saveDeviceStateToStream(stream.get()));
  sheet->makeViewActive(sheet->viewAt(0));
  stream->rewind();
  KvDbObjectId layout;
  // Only looks at the layout in the stream and leaves the position at the start, so the same
  // stream can be loaded next.
  EXPECT_TRUE(KvGsLayoutHelper::extractLayoutIdForGsState(stream.get(), database, layout));
  EXPECT_EQ(layout, first);
  EXPECT_EQ(stream->tell(), 0u);
  EXPECT_FALSE(tiles->loadDeviceStateFromStream(stream.get())); // of the other kind
  stream->rewind();
  device->works = false;
  EXPECT_FALSE(sheet->loadDeviceStateFromStream(stream.get()));
  // A load that the device refuses does not activate the view named in the stream.
  EXPECT_EQ(sheet->activeView(), sheet->viewAt(0));
  device->works = true;
  sheet->update();
  const int numViews = device->numViews();
  const std::string picture = device->picture();
  // Loading a second time shows that views are neither added nor lost and that the picture stays
  // the same.
  for (int i = 0; i < 2; ++i) {
    stream->rewind();
    EXPECT_TRUE(sheet->loadDeviceStateFromStream(stream.get()));
    EXPECT_EQ(sheet->activeView(), sheet->viewAt(1));
    sheet->update();
    EXPECT_EQ(device->numViews(), numViews);
    EXPECT_EQ(device->picture(), picture);
  }
  // A failing device makes saving fail as well.
  device->works = false;
  EXPECT_FALSE(sheet->saveDeviceStateToStream(stream.get()));
  KvGsDevice::desc()->delX(KvGsFilerCreatorPE::desc());
}

TEST_F(Models, storeTheLinetypeScaleOfTheApplication) {
  database->setMSLTSCALE(true);
  const KvDbAnnotationScalePtr scale = KvDbAnnotationScale::createObject();
  EXPECT_EQ(scale->setName(L"1:20"), eOk);
  EXPECT_EQ(scale->setDrawingUnits(20), eOk);
  EXPECT_EQ(database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->addContext(scale),
            eOk);
  database->setCANNOSCALE(scale);
  database->setCurrentLayout(first);
  PlainFilers filers;
  KvGsDevice::desc()->addX(KvGsFilerCreatorPE::desc(), &filers);
  const auto device = KvRxObjectImpl<StoringDevice>::createObject(KvGsDCRect(0, 600, 840, 0));
  const KvGsLayoutHelperPtr window = KvDbGsManager::setupLayoutViews(model, device, newContext());
  const KvGsViewPtr view = window->activeView();
  view->setLinetypeScaleMultiplier(3);
  window->update();
  // At the scale 1:20 the factor of the application is multiplied by 20: 3 * 20 = 60.
  EXPECT_EQ(view->linetypeScaleMultiplier(), 60);
  const auto stream = streamOf("");
  EXPECT_TRUE(window->saveDeviceStateToStream(stream.get()));
  // The device is to store the 3 of the application and not the product, yet the view has its 60
  // back after saving.
  EXPECT_EQ(device->linetypeScale, 3);
  EXPECT_EQ(view->linetypeScaleMultiplier(), 60);
  // In the first round the device sets the view to the stored 3, in the second it leaves the 60 in
  // place. Both must end at 60; if the scale were applied to the product again, the result would
  // be 1200.
  for (const bool keepsViews : {false, true}) {
    if (keepsViews) device->linetypeScale.reset();
    stream->rewind();
    EXPECT_TRUE(window->loadDeviceStateFromStream(stream.get()));
    window->update();
    EXPECT_EQ(view->linetypeScaleMultiplier(), 60) << keepsViews;
  }
  KvGsDevice::desc()->delX(KvGsFilerCreatorPE::desc());
}

} // namespace
