/*
 * Exercises how objects change themselves for a save to an older version and restore themselves
 * after a load. The fixture adds an xrecord that gives way to a placeholder before AC1015, and the
 * tests convert and compose it directly, within a conversion pass or through a file. Extension
 * dictionaries take part throughout, since they are converted with their owner and hold the round
 * trip record. The last tests write keyed groups to that record and read them back, where each
 * reader removes what it has taken.
 */
#include "DbDictionary.h"
#include "DbPlaceHolder.h"
#include "Dictionaries/RoundTripRecord.h"
#include "SaveAndLoad.h"
#include "TestDrawing.h"

namespace {

// An xrecord for all that files know of it; before AC1015 it gives way to something else.
struct Modern : KvDbXrecord {
  using KvDbXrecord::decomposeForSave;
  // The call is counted before the version is looked at, so requests that change nothing count
  // too. From AC1015 on, null with untouched arguments means that the object stays. Below that, a
  // set standIn names a resident replacement through replaceId, while otherwise a new placeholder
  // is returned for the caller to put in place.
  KvDbObjectPtr decomposeForSave(KvDb::DwgVersion version, KvDbObjectId& replaceId, bool& exchangeXData) override {
    ++timesAsked;
    if (version >= KvDb::vAC15) return nullptr;
    replaceId = standIn;
    exchangeXData = givesXData;
    return standIn.isNull() ? KvDbObjectPtr(KvDbPlaceHolder::createObject()) : nullptr;
  }
  int timesAsked = 0;
  KvDbObjectId standIn;
  bool givesXData = true;
};

struct Meter : KvDbHostAppProgressMeter {
  void start(const KvString&) override { calls += '<'; }
  void stop() override { calls += '>'; }
  void meterProgress() override { calls += '.'; }
  void setLimit(int) override {}
  std::string calls;
};

struct Conversion : TestDrawing {
  KvSmartPtr<Modern> add() {
    const KvSmartPtr<Modern> object = KvDbNewObject<Modern>::createObject();
    database->addKvDbObject(object);
    // The chain starts with the application name under code 1001, so the text to look for later is
    // the second item.
    const KvResBufPtr data = KvResBuf::newRb(1001, L"ACAD");
    data->setNext(KvResBuf::newRb(1000, L"kept"));
    object->setXData(data);
    return object;
  }
  // Items of code 102 print their text and others their code: a key FLAG followed by a value of
  // code 280 gives "FLAG 280 ". A missing record gives an empty string.
  static std::string recordOf(KvDbObject* object) { // keys, and the codes of values
    std::string text;
    const KvDbXrecordPtr record = KvDbXrecord::open(object, L"ACAD_XREC_ROUNDTRIP", KvDb::kForRead);
    for (KvResBufPtr item = record.isNull() ? nullptr : record->rbChain(); !item.isNull(); item = item->next())
      text += (item->restype() == 102 ? item->getString().toUtf8() : std::to_string(item->restype())) + " ";
    return text;
  }
};

} // namespace

TEST_F(Conversion, anObjectIsDecomposedOnceInEachPassTogetherWithItsDictionary) {
  const KvSmartPtr<Modern> object = add();
  object->createExtensionDictionary();
  // The second convertForSave in a pass must not ask the object again, but a new pass must. Hence
  // timesAsked equals the pass number.
  for (const int pass : {1, 2}) {
    Meter meter;
    {
      // The inner block ends the conversion before the meter is read, because the closing '>'
      // comes when the conversion is destroyed.
      const KvDbConversion conversion(database, KvDb::kDxf, &meter);
      EXPECT_TRUE(KvDbDatabaseState::getImpl(database)->isDatabaseConverting());
      object->convertForSave(KvDb::vAC18);
      object->convertForSave(KvDb::vAC18);
    }
    EXPECT_EQ(object->timesAsked, pass);
    // One dot stands for the object and one for its extension dictionary. The repeated call adds
    // none.
    EXPECT_EQ(meter.calls, "<..>");
  }
  EXPECT_FALSE(KvDbDatabaseState::getImpl(database)->isDatabaseConverting());
}

TEST_F(Conversion, aReplacementHasTheIdUntilTheSaveIsTakenBack) {
  for (const bool isResident : {false, true})
    for (const bool givesXData : {false, true}) {
      KvSmartPtr<Modern> object = add();
      const KvDbObjectId id = object->objectId();
      if (isResident) object->standIn = database->addKvDbObject(KvDbPlaceHolder::createObject());
      object->givesXData = givesXData;
      // Let go of the object first, so that it is closed when the transaction starts and the id
      // alone leads to it.
      object.release();
      database->startTransaction();
      ways::convert({id}, {Via::kDwg, KvDb::vAC14});
      EXPECT_EQ(id.objectClass(), KvDbPlaceHolder::desc());
      EXPECT_EQ(id.openObject()->hasXData(), givesXData);
      database->abortTransaction();
      // Aborting must bring back the class and also the extended data, even where the replacement
      // was told not to receive it.
      EXPECT_EQ(id.objectClass(), KvDbXrecord::desc());
      EXPECT_EQ(id.openObject()->xData()->next()->getString(), L"kept");
    }
}

TEST_F(Conversion, oldVersionsLoseFieldsUnlessTheHostWantsTheRoundTrip) {
  // Only AC1015 depends on the setting: fields go when the round trip is off and stay when it is
  // on. AC1018 keeps them even with it off.
  const struct {
    KvDb::DwgVersion version;
    bool roundTrip, keepsFields;
  } cases[] = {{KvDb::vAC15, false, false}, {KvDb::vAC15, true, true}, {KvDb::vAC18, false, true}};
  for (const auto& each : cases) {
    const KvSmartPtr<Modern> object = add();
    object->createXrecord(L"ACAD_FIELD");
    services.setSAVEROUNDTRIP(each.roundTrip);
    ways::convert({object->objectId()}, {Via::kDwg, each.version});
    EXPECT_EQ(openAs<KvDbDictionary>(object->extensionDictionary())->has(L"ACAD_FIELD"), each.keepsFields);
  }
}

TEST_F(Conversion, composingDropsAnExtensionDictionaryThatIsNone) {
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC13}) {
    const KvSmartPtr<Modern> object = add();
    object->createExtensionDictionary();
    // The id of the extension dictionary now leads to a placeholder, so the object refers to
    // something that is no dictionary.
    openAs(object->extensionDictionary())->handOverTo(KvDbPlaceHolder::createObject());
    object->composeForLoad(KvDb::kDwg, version, nullptr);
    EXPECT_FALSE(object->extensionDictionary().isNull()) << "what was made in memory is never composed";
    ways::compose({object->objectId()}, {Via::kDwg, version});
    // For vAC12 the wrong reference survives composing, and for vAC13 it is dropped.
    EXPECT_EQ(object->extensionDictionary().isNull(), version > KvDb::vAC12);
  }
}

TEST_F(Conversion, aChainOfExtensionDictionariesIsNoChainOfCalls) {
  const KvDbObjectId first = add()->objectId();
  KvDbObjectId last = first;
  // Each dictionary gets an extension dictionary of its own, 20000 deep. Converting or composing
  // by recursion would need stack for every level.
  for (int i = 0; i < 20000; ++i) {
    const KvDbObjectPtr object = openAs(last);
    object->createExtensionDictionary();
    last = object->extensionDictionary();
  }
  ways::convert({first}, {Via::kDwg});
  ways::compose({first}, {Via::kDwg});
  EXPECT_FALSE(last->flags(kComposedMark));
}

TEST_F(Conversion, eachReaderTakesItsOwnGroupsAndTheLastOneTheRecord) {
  KvDbXrecordPtr object = KvDbXrecord::createObject();
  const KvDbObjectId id = database->addKvDbObject(object);
  const KvDbObjectId owned = database->addKvDbObject(KvDbPlaceHolder::createObject(), id);
  // All three writers work on one object, and their groups reach its record only with append or
  // prepend. A null id makes no group, so the third writer does not even create the extension
  // dictionary.
  KvRoundTripWriter first(object), second(object), nothing(object);
  nothing.idGroup(L"NULL", 330, KvDbObjectId());
  nothing.append();
  EXPECT_TRUE(object->extensionDictionary().isNull());
  first.group(L"FLAG", 280, true);
  first.key(L"AXES").value(10, KvGeVector3d(1, 2, 3)).value(70, KvUInt16(0xFFF0));
  first.append();
  second.ownedGroup(L"PART", L"AcDbPlaceHolder", owned);
  // Prepending puts PART before the groups that are already there, although it was written last.
  second.prepend();
  EXPECT_EQ(recordOf(object), "PART 360 FLAG 280 AXES 10 70 ");
  // Writing an owned group takes the object away from its former owner. Reading the group back
  // returns it, as the end of the test checks.
  EXPECT_NE(owned->ownerId(), id);

  object = saveAndLoad(object, {Via::kDwg, KvDb::vAC14});
  KvRoundTripReader in(object);
  bool flag = false;
  KvGeVector3d axis;
  KvUInt16 bits = 0;
  EXPECT_FALSE(in.key(L"Flag"));
  EXPECT_TRUE(in.group(L"FLAG", 280, flag) && flag);
  EXPECT_FALSE(in.value(10, axis)) << "that is of the next group";
  // Values are read in their stored order. Asking for code 70 while code 10 is next fails without
  // using anything up, so both can be read afterwards.
  EXPECT_TRUE(in.key(L"AXES") && !in.value(70, bits) && in.value(10, axis) && in.value(70, bits));
  EXPECT_EQ(axis, KvGeVector3d(1, 2, 3));
  // 0xFFF0 is 65520, more than a signed 16-bit value can hold, so a sign error on the way would
  // show here.
  EXPECT_EQ(bits, 0xFFF0);
  // Finishing removes the groups that this reader took, FLAG and AXES, and leaves PART for another
  // reader.
  in.finish();
  EXPECT_EQ(recordOf(object), "PART 360 ");

  // In this mode the first letter must match exactly and the others in any case: "pART" misses the
  // key PART, while "Part" finds it.
  KvRoundTripReader other(object, KvRoundTripReader::kAfterFirstLetter);
  KvDbObjectId back;
  EXPECT_FALSE(other.key(L"pART"));
  EXPECT_TRUE(other.ownedGroup(L"Part", L"AcDbPlaceHolder", back));
  other.finish();
  EXPECT_TRUE(back == owned && owned->ownerId() == id);
  // Once the last group is taken, the empty record goes, and the extension dictionary with it.
  EXPECT_TRUE(object->extensionDictionary().isNull());
}

TEST_F(Conversion, aKeyIsFoundByCodeAndExactText) {
  const KvResBufPtr chain = KvResBuf::newRb(1000, L"UCS"), key = chain->setNext(KvResBuf::newRb(102, L"UCS"));
  KvResBufPtr found, previous;
  // Both items have the text UCS, so the code decides. The item before the match is returned too,
  // and is null when the match heads the chain.
  EXPECT_TRUE(kvdbFindKeyedResBuf(chain, found, previous, L"UCS", 102) && found == key && previous == chain);
  EXPECT_TRUE(kvdbFindKeyedResBuf(chain, found, previous, L"UCS", 1000) && found == chain && previous.isNull());
  // Case matters. After a miss, found holds the head of the chain and previous its last item.
  EXPECT_TRUE(!kvdbFindKeyedResBuf(chain, found, previous, L"ucs", 102) && found == chain && previous == key);
}
