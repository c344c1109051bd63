/*
 * Feeds damaged layer states and layer filters to the code that reads them, which may refuse them
 * with an error code or a KvError but must not fail in another way. One test damages the bytes of
 * an exported state and imports them; the other replaces the records stored in the drawing by
 * random chains of values and then calls the operations that read them. Both start from an intact
 * state named Good and use a fixed seed, so the generator yields the same numbers in each run.
 */
#include "Damage.h"
#include "DbXrecDxfFiler.h"
#include "Files.h"
#include "LayerStates/LyLayerFilterManagerImpl.h"
#include "TestLayerStates.h"

namespace {

struct DamagedLayerData : LayerStates {
  // Catches KvError alone, so another kind of exception still fails the test.
  template<class Act> static void survive(Act act) { // errors are expected
    try {
      act();
    } catch (const KvError&) {
    }
  }
  // An xrecord with random values, most of which a state or a filter contains.
  static KvResBufPtr randomItems(std::mt19937& random, const KvDbObjectId& layer) {
    static constexpr int kCodes[] = {91, 301, 290, 302, 8, 330, 90, 62, 370, 331, 1, 92, 300, 440, 70, 390, 6, 2, 40};
    // Besides usable names and a complete expression there are an empty text, a lone quote and an
    // expression with an unclosed bracket.
    static const KvChar* const kTexts[] = {L"AcLyLayerFilter",
                                           L"AcLyLayerGroup",
                                           L"Walls",
                                           L"",
                                           L"*,A",
                                           L"((A==\"\")",
                                           L"a$b",
                                           L"\"",
                                           L"A==\"1\" AND (B==\"\" OR OFF==\"*\")"};
    // The first item has code 1, with which the records of filters begin, or 91. It gets no value
    // here.
    const KvResBufPtr items = KvResBuf::newRb(random() % 2 ? 1 : 91);
    for (auto n = random() % 30; n > 0; --n) {
      const int code = kCodes[random() % std::size(kCodes)];
      const KvResBufPtr item = KvResBuf::newRb(code);
      // The setter has to suit the type that belongs to the code. Items of other types stay as
      // they were created.
      switch (KvDxfCode::_getType(code)) {
      case KvDxfCode::String:
      case KvDxfCode::Name:
      case KvDxfCode::LayerName: item->setString(kTexts[random() % std::size(kTexts)]); break;
      case KvDxfCode::Integer16: item->setInt16(static_cast<KvInt16>(random())); break;
      case KvDxfCode::Integer32: item->setInt32(static_cast<KvInt32>(random())); break;
      case KvDxfCode::SoftPointerId:
        // Half of the handles lead to a real layer; the rest are between 0 and 299 and may name
        // any object or none.
        item->setHandle(random() % 2 ? layer.getHandle() : KvDbHandle(random() % 300));
        break;
      default: break;
      }
      items->last()->setNext(item);
    }
    return items;
  }
};

TEST_F(DamagedLayerData, filesAreReadOrRefused) {
  EXPECT_EQ(states->saveLayerState(L"Good", Manager::kMaskAll), eOk);
  const KvSmartPtr<KvMemoryStream> file = KvMemoryStream::createNew();
  EXPECT_EQ(states->exportLayerState(L"Good", file.get()), eOk);
  std::string bytes(file->length(), 0);
  // The export leaves the stream at its end, so reading has to go back to the start.
  file->rewind();
  file->getBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  std::mt19937 random(41);
  for (int round = 0, last = damageRounds(300); round < last; ++round) {
    // A new drawing replaces the old one every 50 rounds, so what the imports leave behind adds up
    // in between. The manager is therefore asked of the current drawing in each round.
    const KvDbDatabasePtr other = round % 50 == 0 ? services.createDatabase() : nullptr;
    if (!other.isNull()) database = other;
    survive([&] {
      KvString name;
      KvDbLayerStateManager* const theirs = database->getLayerStateManager();
      if (theirs->importLayerState(streamOf(damaged(bytes, random, "0\n139")).get(), name) == eOk)
        (void)theirs->restoreLayerState(name);
    });
  }
  asserted("");
}

TEST_F(DamagedLayerData, statesAndFiltersInTheDrawingAreReadOrRefused) {
  EXPECT_EQ(states->saveLayerState(L"Good", Manager::kMaskAll), eOk);
  std::mt19937 random(42);
  const KvDbObjectId id = record(L"Good");
  // A new layer table has no extension dictionary. Saving the state above creates it, so that has
  // to come first.
  const KvDbDictionaryPtr extension =
      openAs<KvDbDictionary>(database->getLayerTableId().safeOpenObject()->extensionDictionary());
  const KvDbDictionaryPtr filters = KvDbDictionary::createObject(), old = KvDbDictionary::createObject();
  extension->setAt(L"ACLYDICTIONARY", filters);
  extension->setAt(L"ACAD_LAYERFILTERS", old);
  const KvDbXrecordPtr filter = KvDbXrecord::createObject(), oldFilter = KvDbXrecord::createObject();
  filters->setAt(L"*A", filter);
  old->setAt(L"*A", oldFilter);
  for (int round = 0, last = damageRounds(300); round < last; ++round) {
    // The state and both kinds of filters are damaged in each round, before any of them is read.
    for (const KvDbXrecordPtr& each : {openAs<KvDbXrecord>(id), filter, oldFilter})
      EXPECT_EQ(each->setFromRbChain(randomItems(random, walls)), eOk);
    // Each call is guarded separately, so an error in one does not keep the next ones from
    // running.
    survive([&] { (void)states->restoreLayerState(L"Good"); });
    survive([&] { states->compareLayerStateToDb(L"Good"); });
    survive([&] { (void)states->removeLayerStateLayers(L"Good", {L"Walls"}); });
    survive([&] { (void)states->setLayerStateDescription(L"Good", L"new"); });
    survive([&] {
      const KvSmartPtr<KvLyLayerFilterManagerImpl> manager = KvLyLayerFilterManagerImpl::createObject();
      manager->setDatabase(database);
      KvLyLayerFilterPtr root, current;
      // If load returns at all it must report success, since damaged filters are to be passed
      // over. Applying the filters then also tests the evaluation of what was read.
      EXPECT_EQ(manager->load(root, current), eOk);
      for (const KvLyLayerFilterPtr& nested : root->getNestedFilters()) nested->filter(open(walls));
    });
  }
  asserted("");
}

} // namespace
