// Result buffers: the values that each code accepts and returns, and lists of buffers.
#include "CmColor.h"
#include "DbDatabase.h"
#include "Growth.h"
#include "ResBuf.h"
#include "KvTestHost.h"
#include <functional>

namespace {

using ResBuf = KvTestHost;

// The class has to be registered with rxInit() before an object is made, and its objects must be
// gone before rxUninit().
class Thing : public KvRxObject { // used as a selection set
public:
  KV_DECLARE_MEMBERS(Thing);
};
KV_CONS_DEFINE_MEMBERS(Thing, KvRxObject, KvRxObjectImpl<Thing>);

KvBinaryData bytes(std::initializer_list<KvUInt8> values) {
  KvBinaryData data;
  for (KvUInt8 value : values) data.append(value);
  return data;
}

// Returns a list of `count` buffers with all kinds of values in turn.
KvResBufPtr mixedList(int count) {
  // The buffers of code 5023 hold this one object. Such buffers compare by identity, so a copied
  // list equals its source only because the copy shares it too.
  const KvResBufPtr shared = KvResBuf::newRb(1, L"inner");
  KvResBufPtr first = KvResBuf::newRb(), last = first;
  for (int i = 1; i < count; ++i) {
    const auto next = [&]() -> KvResBufPtr {
      switch (i % 12) {
      case 0: return KvResBuf::newRb(1, KvString().format(L"text %d", i));
      case 1: return KvResBuf::newRb(290, i % 2 == 0);
      case 2: return KvResBuf::newRb(280, static_cast<KvInt8>(i));
      case 3: return KvResBuf::newRb(70, static_cast<KvInt16>(i));
      case 4: return KvResBuf::newRb(90, i * 1000);
      case 5: return KvResBuf::newRb(160, KvInt64{i} << 32);
      // The shift moves the number above the lower 32 bits, so a value cut to 32 bits anywhere on
      // the way would be noticed.
      case 6: return KvResBuf::newRb(40, i / 3.0);
      case 7: return KvResBuf::newRb(10, KvGePoint3d(i, 2, 3));
      case 8: return KvResBuf::newRb(5011, KvCmColor(KvCmEntityColor::kByBlock));
      case 9: return KvResBuf::newRb(5023, shared);
      case 10: return KvResBuf::newRb(5006);
      default: {
        KvResBufPtr chunk = KvResBuf::newRb(310);
        chunk->setBinaryChunk(bytes({1, 2, static_cast<KvUInt8>(i)}));
        return chunk;
      }
      }
    };
    // setNext() returns the buffer that was just linked, so the end moves along without a search.
    last = last->setNext(next());
  }
  return first;
}

// copyFrom() takes over one buffer without its successors, so the chain is built here. The list
// must not be null, because its next() is asked for at once.
KvResBufPtr copyOf(const KvResBuf* list) {
  KvResBufPtr first = KvResBuf::newRb(), last = first;
  for (first->copyFrom(list); (list = list->next());) {
    last = last->setNext(KvResBuf::newRb());
    last->copyFrom(list);
  }
  return first;
}

// Null has length 0. The loop would not end on a ring, so the tests that use it also rely on
// setNext() and insert() refusing to make one.
int lengthOf(const KvResBuf* list) {
  int n = 0;
  for (; list; list = list->next()) ++n;
  return n;
}

} // namespace

// Tries every setter on every code. The names of the accepted ones are joined in the order of the
// table, so code 5 must give "text handle id ". Codes in the last row take no value at all.
TEST_F(ResBuf, eachCodeTakesTheValuesOfItsKindOnly) {
  const std::pair<const char*, std::function<void(KvResBuf&)>> setters[] = {
      {"text", [](KvResBuf& b) { b.setString(L"A"); }},      {"bool", [](KvResBuf& b) { b.setBool(true); }},
      {"int8", [](KvResBuf& b) { b.setInt8(1); }},           {"int16", [](KvResBuf& b) { b.setInt16(1); }},
      {"int32", [](KvResBuf& b) { b.setInt32(1); }},         {"int64", [](KvResBuf& b) { b.setInt64(1); }},
      {"real", [](KvResBuf& b) { b.setDouble(1); }},         {"point", [](KvResBuf& b) { b.setVector2d({1, 2}); }},
      {"bytes", [](KvResBuf& b) { b.setBinaryChunk({}); }},  {"colour", [](KvResBuf& b) { b.setColor({}); }},
      {"handle", [](KvResBuf& b) { b.setHandle(1); }},       {"id", [](KvResBuf& b) { b.setObjectId({}); }},
      {"buffer", [](KvResBuf& b) { b.setResBuf(nullptr); }}, {"set", [](KvResBuf& b) { b.setPickSet(nullptr); }},
  };
  const std::pair<std::vector<int>, const char*> cases[] = {
      {{0, 1, 7, 102, 309, 999, 1000, 5005, 5020, -4}, "text "},
      {{5, 105, 1003, 1005}, "text handle id "},
      {{290}, "bool "},
      {{280}, "int8 "},
      {{62, 70, 379, 1070, 5003}, "int16 "},
      {{90, 420, 1071, 5010}, "int32 "},
      {{160}, "int64 "},
      {{40, 50, 220, 1040, 5001, 5004, 5008}, "real "},
      {{10, 210, 1010, 5002, 5009}, "point "},
      {{310, 1004}, "bytes "},
      {{5011}, "colour "},
      {{320, 330, 340, 350, 360, 390}, "handle id "},
      {{5006, -1, -2}, "id "},
      {{5023}, "buffer "},
      {{5007}, "set "},
      {{5000, 5014, 5021, -3, 80, 480, 998, 1072, 100000, -1000000}, ""},
  };
  for (const auto& [codes, expected] : cases)
    for (int code : codes) {
      std::string taken;
      for (const auto& [name, set] : setters) {
        // A new buffer for each attempt, so that no setter sees what an earlier one has left.
        const KvResBufPtr buffer = KvResBuf::newRb(code);
        // A lambda cannot capture a structured binding directly in C++17; the named reference gets
        // round that.
        const int error = errorCodeOf([&, &call = set] { call(*buffer); });
        if (error == eOk)
          taken += name + std::string(" ");
        else
          EXPECT_EQ(error, eInvalidResBuf) << name << " for " << code;
      }
      EXPECT_EQ(taken, expected) << code;
    }
  // asserted() returns the number of such asserts and resets it. The refused setters have raised
  // many, and their number is of no interest here.
  asserted("Invalid Execution.");
}

TEST_F(ResBuf, integersAreWidenedAndCutByTheGetters) {
  // Marks a getter that must throw. No buffer in the table holds this number, so it cannot be
  // mistaken for a result.
  const KvInt64 no = 123456789; // the getter throws
  const struct {
    KvResBufPtr buffer;
    // Bytes that do not fit are cut off: 40000 is 0x9C40, so 8 bits give 0x40 = 64 and 16 bits
    // give 40000 - 65536 = -25536. getBool() looks at the uncut value, so 0x12340000 is true
    // although its lower half is 0. A 64-bit value is not cut for the smaller getters; they throw.
    KvInt64 asBool, asInt8, asInt16, asInt32, asInt64;
  } cases[] = {
      {KvResBuf::newRb(290, true), 1, no, 1, no, no},
      {KvResBuf::newRb(280, KvUInt8(200)), no, -56, -56, -56, -56},
      {KvResBuf::newRb(70, KvUInt16(40000)), 1, 64, -25536, -25536, -25536},
      {KvResBuf::newRb(90, 0x12340000), 1, 0, 0, 0x12340000, 0x12340000},
      {KvResBuf::newRb(160, KvInt64(-1) << 40), no, no, no, no, KvInt64(-1) << 40},
      {KvResBuf::newRb(40, 1.0), no, no, no, no, no},
      {KvResBuf::newRb(), no, no, no, no, no},
  };
  for (const auto& c : cases) {
    const auto expect = [&](KvInt64 expected, std::function<KvInt64()> get) {
      // A getter that throws leaves this start value in place, so the comparison below serves both
      // outcomes.
      KvInt64 got = no;
      EXPECT_EQ(errorCodeOf([&] { got = get(); }), expected == no ? eInvalidResBuf : eOk) << c.buffer->restype();
      EXPECT_EQ(got, expected) << c.buffer->restype();
    };
    expect(c.asBool, [&] { return c.buffer->getBool(); });
    expect(c.asInt8, [&] { return c.buffer->getInt8(); });
    expect(c.asInt16, [&] { return c.buffer->getInt16(); });
    expect(c.asInt32, [&] { return c.buffer->getInt32(); });
    expect(c.asInt64, [&] { return c.buffer->getInt64(); });
  }
  asserted("Invalid Execution.");
}

TEST_F(ResBuf, pointsKeepTheirThirdCoordinateUnderThe2dSetters) {
  const KvResBufPtr point = KvResBuf::newRb(10, KvGePoint3d(5, 6, 7));
  // The buffer holds three coordinates even when two are set: x and y change, and the old 7 stays
  // as z.
  point->setPoint2d({1, 2});
  EXPECT_EQ(point->getPoint3d(), KvGePoint3d(1, 2, 7));
  const KvGeVector2d before = point->getVector2d();
  point->setVector3d({3, 4, 5});
  EXPECT_EQ(before, KvGeVector2d(1, 2)) << "a vector answered earlier is not the buffer's own";
  EXPECT_EQ(point->getVector3d(), KvGeVector3d(3, 4, 5));
  // Points and bytes answer a wrong code with eBadTypedData, where the getters for numbers give
  // eInvalidResBuf.
  EXPECT_EQ(errorCodeOf([&] { KvResBuf::newRb(40)->getPoint2d(); }), eBadTypedData);
  EXPECT_EQ(errorCodeOf([&] { KvResBuf::newRb(40)->getBinaryChunk(); }), eBadTypedData);
  asserted("Invalid Execution.");
}

TEST_F(ResBuf, aNewCodeKeepsTheValueOnlyWhenItIsKeptInTheSameWay) {
  const KvResBufPtr buffer = KvResBuf::newRb(1, L"text");
  // Codes 1 and 1000 both keep text, so the value survives. From text to a real it is dropped and
  // 0 remains.
  buffer->setRestype(1000);
  EXPECT_EQ(buffer->getString(), L"text");
  buffer->setRestype(40);
  EXPECT_EQ(buffer->getDouble(), 0);
  // 1.5 is 0x3FF8000000000000 in memory, and on a little-endian machine its first two bytes are 0.
  // The number read as code 70 thus comes from the bits of the real and not from rounding it.
  buffer->setDouble(1.5);
  buffer->setRestype(70);
  EXPECT_EQ(buffer->getInt16(), 0) << "the first bytes of the real";
  // Passes through kinds of value that are stored differently: colour, point, bytes, buffer, id
  // and text. Each step has to give up the previous value and start an empty one, and the text at
  // the end must hold no trace of them.
  for (int code : {5011, 10, 310, 5023, 5006, 1}) buffer->setRestype(code);
  EXPECT_TRUE(buffer->getString().isEmpty());
}

TEST_F(ResBuf, referencesAreKeptAsHandlesAndEntityNamesAsIds) {
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  const KvDbObjectId id = database->getKvDbObjectId(0x1F, true);
  // These codes keep the handle only. A database is therefore needed to turn it into an id, and
  // the call throws without one.
  for (int code : {330, 5, 1003, 390}) {
    const KvResBufPtr reference = KvResBuf::newRb(code, id);
    EXPECT_EQ(reference->getHandle(), 0x1Fu) << code;
    EXPECT_EQ(reference->getObjectId(database), id) << code;
    EXPECT_EQ(errorCodeOf([&] { reference->getObjectId(nullptr); }), eNoDatabase) << code;
    EXPECT_EQ(errorCodeOf([&] { reference->getEntName(); }), eInvalidResBuf) << code;
  }
  // Handle and text convert into each other as hexadecimal digits, in either case of letters. Code
  // 8 is text as well but is not read as a handle.
  EXPECT_EQ(KvResBuf::newRb(5, id)->getString(), L"1F");
  EXPECT_EQ(KvResBuf::newRb(5005, L"1f")->getHandle(), 0x1Fu);
  EXPECT_EQ(errorCodeOf([] { KvResBuf::newRb(8, L"1F")->getHandle(); }), eInvalidResBuf);
  // Here the id itself is kept, so getObjectId() needs no database. The handle can be read from it
  // but not set, and the refused call leaves the id as it was.
  for (int code : {5006, -1, -2}) {
    const KvResBufPtr name = KvResBuf::newRb(code, id);
    EXPECT_EQ(name->getEntName(), id) << code;
    EXPECT_EQ(name->getObjectId(nullptr), id) << code;
    EXPECT_EQ(errorCodeOf([&] { name->setHandle(2); }), eInvalidResBuf) << code;
    EXPECT_EQ(name->getHandle(), 0x1Fu) << code;
  }
  // The handle 2F is unknown to the database, and the lookup must not add it.
  EXPECT_TRUE(KvResBuf::newRb(5, L"2F")->getObjectId(database).isNull()) << "asking makes no id";
  EXPECT_EQ(asserted("restype() != kRtEntName"), 3);
  asserted("Invalid Execution.");
}

TEST_F(ResBuf, sharedObjectsAreNotCopied) {
  // The copy points to the same inner buffer, so the 2 that is set afterwards appears in both.
  // Equality means the same object: another buffer with the same 2.0 is not equal.
  const KvResBufPtr inner = KvResBuf::newRb(40, 1.0), outer = KvResBuf::newRb(5023, inner), copy = copyOf(outer);
  inner->setDouble(2);
  EXPECT_EQ(copy->getResBuf()->getDouble(), 2);
  EXPECT_TRUE(*copy == *outer);
  EXPECT_FALSE(*outer == *KvResBuf::newRb(5023, KvResBuf::newRb(40, 2.0))) << "equal, but another one";

  Thing::rxInit();
  KvSmartPtr<Thing> set = Thing::createObject();
  KvResBufPtr holder = KvResBuf::newRb(5007, set);
  EXPECT_EQ(holder->getPickSet<Thing>(), set);
  // The class asked for is checked when the set is taken out, and a wrong one throws.
  EXPECT_THROW(holder->getPickSet<KvResBuf>(), KvError_NotThatKindOfClass);
  holder.release();
  // The holder owned one reference and has to give it back when it goes; only the one in this test
  // remains.
  EXPECT_EQ(set->numRefs(), 1);
  // The last reference goes before the class is unregistered in the next line.
  set.release();
  Thing::rxUninit();
}

// Codes must match exactly, so 40 and 41 differ although both hold 1.0. Reals may differ by 5e-11
// but not by 2e-10. A point set from two coordinates has z = 0, and a z of 1e-9 already makes a
// difference.
TEST_F(ResBuf, comparesByCodeAndValueWithATolerance) {
  const auto rb = [](int code, auto value) { return KvResBuf::newRb(code, value); };
  const struct {
    KvResBufPtr a, b;
    bool equal;
  } cases[] = {
      {rb(40, 1.0), rb(40, 1.0 + 5e-11), true},
      {rb(40, 1.0), rb(40, 1.0 + 2e-10), false},
      {rb(40, 1.0), rb(41, 1.0), false},
      {rb(1, L"ABC"), rb(1, L"abc"), false},
      {rb(1000, L"abc"), rb(1000, reinterpret_cast<const KvUInt16*>(u"abc")), true},
      {rb(10, KvGePoint2d(1, 2)), rb(10, KvGePoint3d(1, 2, 0)), true},
      {rb(10, KvGePoint2d(1, 2)), rb(10, KvGePoint3d(1, 2, 1e-9)), false},
      {rb(330, KvDbObjectId()), KvResBuf::newRb(330), true},
      {rb(5011, KvCmColor()), rb(5011, KvCmColor(KvCmEntityColor::kByBlock)), false},
      {KvResBuf::newRb(-3), KvResBuf::newRb(-3), true},
      {KvResBuf::newRb(), KvResBuf::newRb(), true},
  };
  for (const auto& c : cases) EXPECT_EQ(*c.a == *c.b, c.equal) << c.a->restype() << ", case " << &c - cases;

  const KvResBufPtr unknown = KvResBuf::newRb(5012), target = rb(1, L"old");
  EXPECT_EQ(errorCodeOf([&] { (void)(*unknown == *KvResBuf::newRb(5012)); }), eBadTypedData);
  // The code is taken over before the value turns out to be unknown: after the exception the
  // target has the code 5012 and no longer its old 1. Callers must not count on the old content
  // after a failed copy. A null source, in contrast, changes nothing.
  EXPECT_EQ(errorCodeOf([&] { target->copyFrom(unknown); }), eBadTypedData);
  EXPECT_EQ(target->restype(), 5012);
  target->copyFrom(nullptr);
  EXPECT_EQ(target->restype(), 5012);
  asserted("Invalid Execution.");
}

TEST_F(ResBuf, listsOfAnyLengthAreCopiedComparedAndReleased) {
  // Long enough that copying, comparing or releasing with one nested call per buffer could exhaust
  // the stack.
  constexpr int kLength = 100'000;
  KvResBufPtr list = mixedList(kLength), copy = copyOf(list);
  EXPECT_EQ(lengthOf(copy), kLength);
  EXPECT_TRUE(kvdbCompareRbChains(list, copy));
  EXPECT_TRUE(kvdbCompareRbChains(list, list));
  // The list is compared with its own remainder, which is shorter by one and shifted. The buffer
  // added below then tests chains that differ in nothing but their length.
  EXPECT_FALSE(kvdbCompareRbChains(list, list->next()));
  copy->last()->setNext(KvResBuf::newRb());
  EXPECT_FALSE(kvdbCompareRbChains(list, copy));
  EXPECT_TRUE(kvdbCompareRbChains(nullptr, nullptr));
  EXPECT_FALSE(kvdbCompareRbChains(nullptr, copy));

  // Holds the buffer at position 50,000. Releasing the list frees what lies before it and must
  // stop here, because this reference keeps the buffer and the 49,999 behind it alive.
  KvResBufPtr middle = list;
  for (int i = 0; i < kLength / 2; ++i) middle = middle->next();
  list.release();
  EXPECT_EQ(middle->numRefs(), 1);
  EXPECT_EQ(lengthOf(middle), kLength / 2) << "what somebody holds stays, with all that follows";
  // Drops the whole rest of the copy in one step, again without nesting.
  copy->setNext(nullptr);
  EXPECT_EQ(lengthOf(copy), 1);
}

TEST_F(ResBuf, insertPutsAWholeListBetween) {
  const KvResBufPtr head = KvResBuf::newRb(90, -1);
  for (int i = 0; i < 50'000; ++i) {
    const KvResBufPtr pair = KvResBuf::newRb(90, 2 * i);
    pair->setNext(KvResBuf::newRb(90, 2 * i + 1));
    // The pair goes directly behind the head, and its end is linked to what followed there. The
    // newest pair is thus in front: 2 * 49,999 = 99,998 comes first, and the 1 of the first pair
    // stays last.
    EXPECT_EQ(head->insert(pair), pair);
  }
  EXPECT_EQ(lengthOf(head), 100'001);
  EXPECT_EQ(head->next()->getInt32(), 99'998);
  EXPECT_EQ(head->last()->getInt32(), 1);
  EXPECT_EQ(errorCodeOf([&] { head->insert(nullptr); }), eNullObject);
  EXPECT_EQ(lengthOf(head), 100'001);
}

TEST_F(ResBuf, noListBecomesARing) {
  KvResBufPtr rb[6]; // two lists, 0 1 2 3 and 4 5; the second one is then linked to 2
  for (int i = 0; i < 6; ++i) rb[i] = KvResBuf::newRb(90, i);
  for (int i : {0, 1, 2, 4}) rb[i]->setNext(rb[i + 1]);
  // The lists now share their end: 0 1 2 3 and 4 5 2 3, both of length 4.
  rb[5]->setNext(rb[2]);
  // Every link here would lead back to its start. From 3 to 4, for example, the way would be 3, 4,
  // 5, 2 and 3 again.
  for (const auto& [from, to] : {std::pair{0, 0}, {1, 0}, {3, 0}, {3, 3}, {3, 4}, {2, 5}}) {
    EXPECT_EQ(errorCodeOf([&, &a = from, &b = to] { rb[a]->setNext(rb[b]); }), eInvalidInput) << from << " to " << to;
  }
  // insert() links the end of the given list to what follows at the place. The list from 4 ends in
  // 3, so inserting it at 0 would join 3 to 1 and close the ring 1, 2, 3.
  for (const auto& [at, list] : {std::pair{0, 0}, {0, 1}, {0, 2}, {0, 4}, {2, 1}, {3, 0}, {3, 3}, {3, 4}})
    EXPECT_EQ(errorCodeOf([&, &a = at, &b = list] { rb[a]->insert(rb[b]); }), eInvalidInput) << list << " at " << at;
  // The refused calls must not have changed a link, so both lengths are as before.
  EXPECT_EQ(lengthOf(rb[0]), 4);
  EXPECT_EQ(lengthOf(rb[4]), 4);
  rb[1]->setNext(rb[3]); // removes 2
  // Without this, 2 would still lead to 3, and inserting it before 3 would be refused as a ring.
  rb[2]->setNext(nullptr);
  rb[1]->insert(rb[2]); // inserts it again
  EXPECT_EQ(lengthOf(rb[0]), 4);
}

TEST_F(ResBuf, listsGrowAndShrinkAtEveryPlaceInNoTime) {
  KvResBufPtr first = KvResBuf::newRb(90, 0);
  for (int i = 0; i < 50'000; ++i) { // at the front
    const KvResBufPtr before = KvResBuf::newRb(90, i);
    // A check for rings that walked along the list at this point would need more than a billion
    // steps for the 50,000 calls.
    before->setNext(first);
    first = before;
  }
  for (KvResBufPtr item = first; !item.isNull(); item = item->next()->next()) { // between the others
    const KvResBufPtr more = KvResBuf::newRb(90, -1);
    // The new buffer takes hold of the rest first. In the other order item would let go of the
    // rest before anything else held it.
    more->setNext(item->next());
    item->setNext(more);
  }
  EXPECT_EQ(lengthOf(first), 100'002);
  // Takes out every second buffer, the ones added above. The length is even here, so each item
  // visited has a successor to remove.
  for (KvResBufPtr item = first; !item.isNull(); item = item->next()) item->setNext(item->next()->next());
  EXPECT_EQ(lengthOf(first), 50'001);
}

// The count starts at 0 with this call, so the number 2 means the third buffer made. The buffer is
// still returned, and the fourth is silent again.
TEST_F(ResBuf, theBufferWithAGivenNumberIsReported) {
  KvResBuf::setAssertIndexByNewRb(2);
  std::vector<int> reported;
  for (int i = 0; i < 4; ++i) {
    EXPECT_FALSE(KvResBuf::newRb(70, KvInt16(1)).isNull());
    reported.push_back(asserted("Invalid Execution."));
  }
  EXPECT_EQ(reported, (std::vector<int>{0, 0, 1, 0}));
}

TEST_F(KvTestHost, longListsAreMadeAtTheirEndAndTurnedRound) {
  EXPECT_TRUE(isNotQuadratic(16000, [](int n) {
    KvResBufPtr list = KvResBuf::newRb(90, KvInt32(0)), turned;
    const KvResBufPtr first = list;
    // Each round asks for the end anew, so last() must not walk the whole list if the time is to
    // stay below quadratic.
    for (KvInt32 i = 1; i < n; ++i) list->last()->setNext(KvResBuf::newRb(90, i));
    while (!list.isNull()) {
      // The successor is saved before setNext() cuts it off. From 0 1 2 the turned list grows as
      // 0, then 1 0, then 2 1 0, and exchange() moves both pointers in one step.
      const KvResBufPtr next = list->next();
      list->setNext(turned);
      turned = std::exchange(list, next);
    }
    EXPECT_EQ(turned->getInt32(), n - 1);
    // The end has to be right after every link was reversed: the former first buffer is now the
    // last one, also when asked itself. Linking it to the front would close a ring and is refused.
    EXPECT_TRUE(turned->last() == first && first->last() == first);
    EXPECT_EQ(errorCodeOf([&] { first->setNext(turned); }), eInvalidInput);
  }));
}
