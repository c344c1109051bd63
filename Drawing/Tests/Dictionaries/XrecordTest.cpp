/*
 * Checks how xrecords keep typed values: their packed bytes, the chains that go in and come out,
 * the way through drawing and DXF filers, and what can be saved from damaged data. Values are
 * built by rb(), handleRb() and bytesRb(), joined by listOf() and stored by newXrecord() in the
 * root dictionary; codesOf() and hexOf() show what was kept. The DXF tests write to a recording
 * filer and read the same tape back, so write() has to come before read(). The last tests reach
 * xrecords by name and through KvDbXrecDxfFiler.
 */
#include "DbXrecDxfFiler.h"
#include "Dictionaries/DbXrecordImpl.h"
#include "TestDictionaries.h"
#include "Support/TestDrawing.h"
#include <random>

namespace {

KvResBufPtr listOf(std::initializer_list<KvResBufPtr> items) {
  KvResBufPtr first, last;
  // The first item sets both pointers; after that, last moves on to the item that setNext() has
  // linked. An empty list gives null.
  for (const KvResBufPtr& item : items) last = last.isNull() ? first = item : last->setNext(item);
  return first;
}

template<class T> KvResBufPtr rb(int code, T value) { return KvResBuf::newRb(code, value); }

// The handle is set as a plain number, so it need not belong to an object in the drawing.
KvResBufPtr handleRb(int code, KvUInt64 handle) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  item->setHandle(handle);
  return item;
}

KvResBufPtr bytesRb(KvUInt32 size) {
  const KvResBufPtr item = KvResBuf::newRb(310);
  KvBinaryData bytes;
  // The bytes count up and start again after 255, so a lost or shifted piece shows in a
  // comparison.
  for (KvUInt32 i = 0; i < size; ++i) bytes.append(static_cast<KvUInt8>(i));
  item->setBinaryChunk(bytes);
  return item;
}

// Returns the group codes of the values, for example "1 70 70".
std::string codesOf(const KvDbXrecord* xrecord) {
  std::string codes;
  for (KvDbXrecordIterator& item : *xrecord) codes += (codes.empty() ? "" : " ") + std::to_string(item.curRestype());
  return codes;
}

std::string hexOf(const KvDbXrecord* xrecord) {
  std::string text;
  // Two digits, the space and the final zero fill the four characters exactly.
  char digits[4];
  for (const KvUInt8 byte : implOf<KvDbXrecordImpl>(xrecord)->items()) {
    std::snprintf(digits, sizeof digits, "%02X ", byte);
    text += digits;
  }
  return text;
}

class Xrecord : public DictionaryTest {
protected:
  KvDbXrecordPtr newXrecord(const KvResBufPtr& values = nullptr) {
    const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
    // The name * gives each xrecord an entry of its own, so a test can make several without one
    // replacing another.
    root->setAt(L"*", xrecord);
    EXPECT_EQ(xrecord->setFromRbChain(values), eOk);
    return xrecord;
  }
  // One value of every type. The handles are those of an object in the drawing.
  KvResBufPtr everyKind() {
    const KvUInt64 object = root->objectId().getHandle();
    return listOf({rb(1, L"Eiche \u0416 \U0001F600"), rb(7, L"Standard"), rb(1005, KvDbHandle(object).ascii()),
                   rb(1003, L"0"), rb(290, true), rb(280, KvInt8(-3)), rb(70, KvInt16(-300)), rb(90, KvInt32(70000)),
                   rb(160, KvInt64(1) << 40), rb(40, -2.5), rb(50, 0.5), rb(10, KvGePoint3d(1, 2, 3)), bytesRb(255),
                   handleRb(320, object), handleRb(330, object), handleRb(340, object), handleRb(350, object),
                   handleRb(360, object), rb(1, L"")});
  }
};

TEST_F(Xrecord, laysValuesOutAsFilesHoldThem) {
  // The group code takes two bytes, low byte first, then come the count of characters and two
  // bytes for each. Numbers and handles have no count: 330 is 0x14A, written 4A 01 and followed by
  // eight bytes.
  EXPECT_EQ(hexOf(newXrecord(rb(1, L"abc"))), "01 00 03 00 61 00 62 00 63 00 ");
  EXPECT_EQ(hexOf(newXrecord(listOf({rb(70, KvInt16(5)), handleRb(330, 0x2A)}))),
            "46 00 05 00 4A 01 2A 00 00 00 00 00 00 00 ");
  EXPECT_EQ(hexOf(newXrecord(rb(1005, L"1F"))), "ED 03 02 00 31 00 46 00 ");
}

TEST_F(Xrecord, givesBackEveryKindOfValue) {
  const KvDbXrecordPtr xrecord = newXrecord();
  EXPECT_TRUE(xrecord->rbChain().isNull() && xrecord->newIterator()->done() && !xrecord->newIterator()->next());
  EXPECT_EQ(xrecord->setFromRbChain(everyKind()), eOk);
  EXPECT_TRUE(kvdbCompareRbChains(xrecord->rbChain(), everyKind()));
  EXPECT_EQ(xrecord->appendRbChain(rb(70, KvInt16(1))), eOk);
  EXPECT_EQ(codesOf(xrecord), "1 7 1005 1003 290 280 70 90 160 40 50 10 310 320 330 340 350 360 1 70");
}

TEST_F(Xrecord, storesWhatItCanAndTellsOfTheRest) {
  const KvDbXrecordPtr xrecord = newXrecord();
  const auto store = [&](std::initializer_list<KvResBufPtr> items) { return xrecord->setFromRbChain(listOf(items)); };
  // A value that cannot be stored is left out and reported, but those after it are still stored.
  // The kRtNone item below is skipped without an error.
  EXPECT_EQ(store({rb(1, L"a"), KvResBuf::newRb(80), rb(2, L"b")}), eBadTypedData);
  EXPECT_EQ(codesOf(xrecord), "1 2");
  EXPECT_EQ(store({rb(1, L"a"), KvResBuf::newRb(KvResBuf::kRtNone), rb(2, L"b")}), eOk);
  EXPECT_EQ(codesOf(xrecord), "1 2");
  EXPECT_EQ(store({rb(KvResBuf::kRtInt16, KvInt16(1)), rb(2, L"b")}), eBadTypedData);
  EXPECT_EQ(codesOf(xrecord), "2");
  // The count has 16 bits, so 65535 characters are the most that one text can have. One more, and
  // the text is left out.
  EXPECT_EQ(store({rb(1, KvString(L'x', 65535)), rb(2, L"b")}), eOk);
  EXPECT_EQ(codesOf(xrecord), "1 2");
  EXPECT_EQ(store({rb(1, KvString(L'x', 65536)), rb(2, L"b")}), eXdataSizeExceeded);
  EXPECT_EQ(codesOf(xrecord), "2");
  // Binary data is split into chunks of at most 255 bytes: 600 = 255 + 255 + 90.
  EXPECT_EQ(store({bytesRb(600), rb(2, L"b")}), eOk);
  EXPECT_EQ(codesOf(xrecord), "310 310 310 2");
  EXPECT_EQ(xrecord->rbChain()->next()->next()->getBinaryChunk().size(), 90u);
}

// --- filers

TEST_F(Xrecord, comesBackEqualFromEveryFilerAndVersion) {
  const KvDbXrecordPtr xrecord = newXrecord(everyKind());
  xrecord->setMergeStyle(KvDb::kDrcReplace);
  for (const int version : {21, 22, 25, 26, 33})
    for (const int type : {0, 1, 2, 3, 4, 5, 6, 7, 9})
      for (const bool translate : {true, false}) {
        xrecord->setXlateReferences(translate);
        // Starts with another value to show that reading replaces the content and does not add to
        // it.
        const KvDbXrecordPtr read = newXrecord(rb(1, L"old"));
        DwgTestFiler(database, static_cast<KvDbFiler::FilerType>(type), static_cast<KvDb::DwgVersion>(version))
            .copy(xrecord, read);
        EXPECT_TRUE(kvdbCompareRbChains(read->rbChain(), everyKind())) << "filer " << type << ", version " << version;
        EXPECT_EQ(read->mergeStyle(), version > 21 ? KvDb::kDrcReplace : KvDb::kDrcIgnore);
        // Filer type 0 does not carry this flag, so the copy has true even when the source has
        // false.
        EXPECT_EQ(read->isXlateReferences(), translate || type == 0);
        // For version 25, types 1, 2, 3 and 5 leave ANSI text in the copy, and the other types
        // except 0 do so only without translation. From version 26 on none does.
        EXPECT_EQ(implOf<KvDbXrecordImpl>(read)->isAnsi(),
                  version < 26 && type != 0 && (type < 4 || type == 5 || !translate));
        asserted("dwgVersion() > KvDb::vAC21"); // once, for the 64-bit integer
      }
}

TEST_F(Xrecord, showsPurgeItsReferencesOnly) {
  const KvDbObjectId target = add(L"target");
  const KvUInt64 handle = target.getHandle();
  const KvDbXrecordPtr xrecord = newXrecord(listOf(
      {handleRb(330, handle), rb(1, L"a"), handleRb(340, handle), handleRb(350, handle), handleRb(360, handle)}));
  KvStaticRxObject<RecordingDwgFiler> filer;
  filer.tape.type = KvDbFiler::kPurgeFiler;
  filer.tape.database = database;
  xrecord->dwgOutFields(&filer);
  int references = 0;
  while (!filer.tape.isAtEnd()) {
    // any_cast on a pointer gives null for a value of another type, so whatever is no such
    // reference adds nothing to the count.
    const std::any& value = filer.tape.take();
    const auto* hard = std::any_cast<KvDbHardPointerId>(&value);
    const auto* owned = std::any_cast<KvDbSoftOwnershipId>(&value);
    const auto* ownedHard = std::any_cast<KvDbHardOwnershipId>(&value);
    references += (hard && *hard == target) + (owned && *owned == target) + (ownedHard && *ownedHard == target);
  }
  // One each for 340, 350 and 360. The soft pointer in 330 does not count.
  EXPECT_EQ(references, 3);
}

class XrecordDxf : public Xrecord {
protected:
  std::string write(const KvDbXrecordPtr& xrecord, KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
    // A fresh tape drops what an earlier write() left, so version and database have to be set
    // again each time.
    filer.tape = {};
    filer.tape.version = version;
    filer.tape.database = database;
    xrecord->dxfOutFields(&filer);
    const std::string text = filer.tape.text();
    // Cuts off what precedes the first subclass marker. Without a marker substr() throws.
    return text.substr(text.find("100:"));
  }
  KvDbXrecordPtr read() {
    const KvDbXrecordPtr xrecord = newXrecord(rb(1, L"old"));
    EXPECT_EQ(xrecord->dxfInFields(&filer), eOk);
    // A value left on the tape would mean that reading stopped too early.
    EXPECT_TRUE(filer.tape.isAtEnd());
    return xrecord;
  }
  KvStaticRxObject<RecordingDxfFiler> filer;
};

TEST_F(XrecordDxf, comesBackEqual) {
  const KvDbXrecordPtr xrecord = newXrecord(everyKind());
  xrecord->setMergeStyle(KvDb::kDrcReplace);
  write(xrecord);
  const KvDbXrecordPtr copy = read();
  EXPECT_TRUE(kvdbCompareRbChains(copy->rbChain(), everyKind()));
  EXPECT_EQ(copy->mergeStyle(), KvDb::kDrcReplace);
}

TEST_F(XrecordDxf, tellsTheMergeStyleFromAFirstValueOfTheSameCode) {
  const KvDbXrecordPtr xrecord = newXrecord(rb(1, L"a"));
  EXPECT_EQ(write(xrecord), "100:AcDbXrecord 280:1 1:a");
  EXPECT_EQ(write(xrecord, KvDb::vAC14), "100:AcDbXrecord 1:a");
  xrecord->setMergeStyle(KvDb::kDrcNotApplicable);
  EXPECT_EQ(write(xrecord), "100:AcDbXrecord 1:a");
  EXPECT_EQ(read()->mergeStyle(), KvDb::kDrcIgnore);
  // A style of 0 is normally not written. If the first value has code 280 itself, the style must
  // come before it, or reading would take the 7 for the style.
  EXPECT_EQ(xrecord->setFromRbChain(rb(280, KvInt8(7))), eOk);
  EXPECT_EQ(write(xrecord), "100:AcDbXrecord 280:0 280:7");
  EXPECT_EQ(codesOf(read()), "280");
}

TEST_F(XrecordDxf, breaksLongTextsInFiles) {
  const KvDbXrecordPtr xrecord = newXrecord(rb(1, KvString(L'x', 3000)));
  write(xrecord);
  const KvResBufPtr pieces = read()->rbChain();
  // 3000 = 11 * 255 + 195, so the text comes back in twelve pieces. A text of 2047 characters
  // stays whole.
  EXPECT_EQ(pieces->getString().getLength(), 255);
  EXPECT_EQ(pieces->last()->getString().getLength(), 195);
  EXPECT_EQ(xrecord->setFromRbChain(rb(1, KvString(L'x', 2047))), eOk);
  write(xrecord);
  EXPECT_EQ(codesOf(read()), "1");
}

TEST_F(TestDrawing, isWarnedOfAValueThatAnXrecordCannotTakeFromAFile) {
  const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
  database->addKvDbObject(xrecord);
  EXPECT_EQ(xrecord->setFromRbChain(rb(1, L"a")), eOk);
  KvStaticRxObject<RecordingDxfFiler> filer;
  filer.tape.database = database;
  xrecord->dxfOutFields(&filer);
  // Adds a text that is one character too long behind the fields on the tape. Reading still
  // succeeds, leaves it out and warns once.
  filer.wrString(2, KvString(L'x', 65536));
  EXPECT_EQ(xrecord->dxfInFields(&filer), eOk);
  EXPECT_EQ(codesOf(xrecord), "1");
  EXPECT_EQ(services.warnings.size(), 1u);
}

TEST_F(XrecordDxf, leavesOutOwnedObjectsThatAreNotThere) {
  EXPECT_EQ(write(newXrecord(listOf({handleRb(350, 0xFFFF), handleRb(360, 0xFFFF), rb(1, L"a")}))),
            "100:AcDbXrecord 280:1 1:a");
}

TEST_F(XrecordDxf, leavesOutWhatWouldBeginAnotherObject) {
  const KvDbXrecordPtr xrecord = newXrecord(listOf({rb(1, L"a"), rb(2, L"LINE"), rb(3, L"b")}));
  // The first value takes six bytes: two each for code, count and letter. Byte 6 is therefore the
  // low byte of the second code. Code 0 starts a new object in DXF, so writing must skip this
  // value.
  const_cast<KvBinaryData&>(implOf<KvDbXrecordImpl>(xrecord)->items())[6] = 0; // the group code 2
  EXPECT_EQ(codesOf(xrecord), "1 0 3");
  EXPECT_EQ(write(xrecord), "100:AcDbXrecord 280:1 1:a 3:b");
}

// --- damaged data

KvBinaryData bytesOf(std::initializer_list<int> values) {
  KvBinaryData bytes;
  for (const int value : values) bytes.append(static_cast<KvUInt8>(value));
  return bytes;
}

class DamagedXrecord : public Xrecord {
protected:
  // Builds the stream by hand: the fields of a placeholder stand where the common object data
  // belongs, then come the size, the bytes as given and one 16-bit value. The filer is closed and
  // opened again before it can read.
  KvDbXrecordPtr readFrom(const KvBinaryData& items, KvDb::DwgVersion version) {
    const KvDbXrecordPtr xrecord = newXrecord();
    DwgTestFiler filer(database, KvDbFiler::kFileFiler, version);
    filer.openW(&filer.bytes);
    KvDbPlaceHolderPtr(KvDbPlaceHolder::createObject())->dwgOutFields(&filer);
    filer.wrInt32(static_cast<KvInt32>(items.size()));
    filer.wrBytes(items.getPtr(), items.size());
    filer.wrInt16(1);
    filer.close();
    filer.openR(&filer.bytes);
    EXPECT_EQ(xrecord->dwgInFields(&filer), eOk);
    return xrecord;
  }
};

TEST_F(DamagedXrecord, givesWhatComesBeforeTheDamage) {
  // Two sound values come before the unknown code 80. With a status pointer they are returned
  // along with the error; without one the same call throws.
  const KvDbXrecordPtr unknown = readFrom(bytesOf({70, 0, 5, 0, 70, 0, 6, 0, 80, 0, 7}), KvDb::vAC32);
  KvResult status = eOk;
  KvResBufPtr values = unknown->rbChain(nullptr, &status);
  EXPECT_EQ(status, eBadTypedData);
  EXPECT_EQ(values->last()->getInt16(), 6);
  EXPECT_EQ(errorCodeOf([&] { unknown->rbChain(); }), eBadTypedData);

  // The count promises 9 characters, but only two and a half follow. The half one is dropped.
  const KvDbXrecordPtr cutText = readFrom(bytesOf({1, 0, 9, 0, 'a', 0, 'b', 0, 'c'}), KvDb::vAC32);
  EXPECT_EQ(cutText->rbChain()->getString(), L"ab");
  const KvDbXrecordPtr cutAnsi = readFrom(bytesOf({1, 0, 9, 0, kCpAscii, 'a', 'b'}), KvDb::vAC18);
  EXPECT_EQ(cutAnsi->rbChain()->getString(), L"ab");
  EXPECT_FALSE(implOf<KvDbXrecordImpl>(cutAnsi)->isAnsi());

  // The unknown code leaves no way to tell where its value ends, so the bytes stay as they were
  // read and still count as ANSI.
  const KvDbXrecordPtr kept = readFrom(bytesOf({70, 0, 5, 0, 80, 0, 7}), KvDb::vAC18);
  EXPECT_TRUE(implOf<KvDbXrecordImpl>(kept)->isAnsi());
  EXPECT_EQ(hexOf(kept), "46 00 05 00 50 00 07 ");
}

TEST_F(DamagedXrecord, convertsPlainAndOtherTextsAlike) {
  // The low byte of the first character of the last one is an ASCII character.
  for (const KvChar* text : {L"", L"plain", L"a\\Pb", L"gr\u00FCn", L"\u0141A"}) {
    const KvDbXrecordPtr xrecord = newXrecord(rb(1, KvString(text)));
    KvBinaryData narrow, wide;
    // Narrowing and widening again must give the same bytes, also for characters outside ASCII.
    ASSERT_EQ(KvDbXrecordImpl::convert(implOf<KvDbXrecordImpl>(xrecord)->items(), true, narrow), eOk);
    ASSERT_EQ(KvDbXrecordImpl::convert(narrow, false, wide), eOk);
    EXPECT_TRUE(wide == implOf<KvDbXrecordImpl>(xrecord)->items()) << KvString(text).toUtf8();
  }
}

// Old programs store the length in 16 bits even if a text has more than 65535 bytes.
TEST_F(DamagedXrecord, findsTheEndOfATextWhoseCountWrapped) {
  // The text has 65538 bytes, and 65538 - 65536 = 2 is the count that was stored. Trusting it
  // would make the remaining bytes look like group codes; the 70 behind them must still be found.
  KvBinaryData items = bytesOf({1, 0, 2, 0, kCpAscii});
  items.insert(std::as_const(items).end(), 65538, KvUInt8('~'));
  items.append(bytesOf({70, 0, 5, 0}));
  EXPECT_EQ(codesOf(readFrom(items, KvDb::vAC18)), "1 70");
}

TEST_F(DamagedXrecord, survivesArbitraryBytes) {
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(11);
  const int codes[] = {1, 5, 10, 40, 70, 90, 160, 280, 290, 310, 330, 360, 1000, 1071, 80, 65535};
  for (int round = 0; round < 3000; ++round) {
    KvBinaryData items;
    for (int n = static_cast<int>(random() % 8); n > 0; --n) {
      const int code = codes[random() % std::size(codes)];
      // A braced list is evaluated from left to right, so the order of the random() calls is
      // fixed. The high byte of the count is 0 in about seven of eight cases, which keeps most
      // counts near the real amount of data.
      items.append(bytesOf({code & 0xFF, code >> 8, static_cast<int>(random() % 30),
                            random() % 8 ? 0 : static_cast<int>(random() % 256)}));
      for (unsigned more = random() % 30; more > 0; --more) items.append(static_cast<KvUInt8>(random()));
    }
    const KvDb::DwgVersion version = round % 2 ? KvDb::vAC32 : KvDb::vAC18;
    const KvDbXrecordPtr xrecord = readFrom(items, version);
    KvResult status = eOk;
    const KvResBufPtr values = xrecord->rbChain(database, &status);
    const KvDbXrecordPtr again = newXrecord();
    DwgTestFiler(database, round % 3 ? KvDbFiler::kCopyFiler : KvDbFiler::kDeepCloneFiler).copy(xrecord, again);
    (void)errorCodeOf([&] {
      // An error is acceptable here; the walk just has to end without a crash.
      for (const KvDbXrecordIteratorPtr it = xrecord->newIterator(); !it->done(); it->next()) it->getCurResbuf();
    });
    EXPECT_EQ(implOf<KvDbXrecordImpl>(xrecord)->objectId().openObject(KvDb::kForWrite)->erase(), eOk);
  }
  asserted("Invalid Execution.");
}

// --- xrecords by name

TEST_F(Xrecord, isFoundAndMadeUnderAPathOfKeys) {
  const KvDbObjectPtr owner = open(add(L"owner"));
  KvArray<KvString> keys;
  for (const KvChar* key : {L"A", L"B", L"C"}) keys.append(KvString(key));
  EXPECT_TRUE(KvDbXrecord::open(owner, keys, KvDb::kForRead).isNull());
  // Looking for a path in read mode must not create anything on the owner.
  EXPECT_TRUE(owner->extensionDictionary().isNull());
  const KvDbXrecordPtr made = KvDbXrecord::open(owner, keys, KvDb::kForWrite, KvDb::kDrcReplace);
  EXPECT_EQ(made->mergeStyle(), KvDb::kDrcReplace);
  EXPECT_EQ(KvDbXrecord::open(owner, keys, KvDb::kForRead), made);
  EXPECT_TRUE(KvDbXrecord::open(owner, KvArray<KvString>(), KvDb::kForWrite).isNull());
}

TEST_F(Xrecord, isMadeInTheExtensionOfAnObject) {
  const KvDbObjectPtr owner = open(add(L"owner"));
  const KvDbXrecordPtr made = owner->createXrecord(L"data", KvDb::kDrcReplace);
  // The style given is not applied to an xrecord that the call has just made, only to one that it
  // finds, as the second call shows. DATA finds data, since case does not matter.
  EXPECT_EQ(made->mergeStyle(), KvDb::kDrcIgnore);
  EXPECT_EQ(owner->createXrecord(L"DATA", KvDb::kDrcReplace), made);
  EXPECT_EQ(made->mergeStyle(), KvDb::kDrcReplace);
  const KvDbObjectId replaced = made->objectId();
  KvDbDictionaryPtr(open(owner->extensionDictionary()))->setAt(L"data", KvDbPlaceHolder::createObject());
  // The name now leads to a placeholder, so a new xrecord has to take its place.
  EXPECT_NE(owner->createXrecord(L"data"), made);
  EXPECT_TRUE(replaced.isErased());
}

// --- KvDbXrecDxfFiler

TEST_F(Xrecord, takesWhatObjectsFileByGroupCodes) {
  const KvDbXrecordPtr xrecord = newXrecord(rb(90, 1));
  {
    KvDbXrecDxfFiler filer(xrecord, database);
    filer.wrInt16(70, 5);
    filer.wrPoint2d(10, KvGePoint2d(1, 2));
    filer.wrAngle(50, 1.5);
    // The value equals its default and is not written, hence no 71 among the codes below.
    filer.wrInt16Opt(71, 0, 0);
    EXPECT_EQ(filer.push(), eOk);
    EXPECT_EQ(codesOf(xrecord), "90 70 10 50");
    // This comes after push(), so it reaches the xrecord when the filer goes out of scope. The
    // second filer finds it as the last item.
    filer.wrObjectId(340, root->objectId());
  }
  KvDbXrecDxfFiler filer(xrecord, database);
  EXPECT_EQ(filer.nextItem(), 90);
  EXPECT_EQ(filer.nextItem(), 70);
  filer.pushBackItem();
  // Only one item can be pushed back; it has to be read again before the next.
  EXPECT_EQ(errorCodeOf([&] { filer.pushBackItem(); }), eNotImplemented);
  EXPECT_EQ(filer.nextItem(), 70);
  EXPECT_EQ(filer.rdInt16(), 5);
  KvGePoint2d point;
  filer.nextItem();
  filer.rdPoint2d(point);
  EXPECT_TRUE(point == KvGePoint2d(1, 2));
  filer.nextItem();
  EXPECT_EQ(filer.rdAngle(), 1.5);
  EXPECT_EQ(filer.nextItem(), 340);
  filer.pushBackItem();
  EXPECT_FALSE(filer.atEOF());
  filer.nextItem();
  EXPECT_EQ(filer.rdObjectId(), root->objectId());
  EXPECT_TRUE(filer.atEOF());
  EXPECT_EQ(errorCodeOf([&] { filer.nextItem(); }), eEndOfData);
}

} // namespace
