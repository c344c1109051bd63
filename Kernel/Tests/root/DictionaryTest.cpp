// The runtime dictionary compared with std::map, and iterations during which it changes.
#include "Assertions.h"
#include "KvRxDictionaryImpl.h"
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace {

class Part : public KvRxObject {};
// The temporary pointer gives up its reference when the function returns, so the result must have
// taken its own from get() by then.
KvRxObjectPtr part() { return KvRxObjectImpl<Part>::createObject().get(); }

template<class Less> KvSmartPtr<KvRxDictionary> newDictionary() {
  return KvRxObjectImpl<KvRxDictionaryImpl<Less, KvSharedMutex>, KvRxDictionary>::createObject();
}

// Joins the keys in the order of the walk, so an order can be compared as one word.
std::wstring walk(KvRxDictionary& dictionary, KvRx::DictIterType type) {
  std::wstring keys;
  for (auto it = dictionary.newIterator(type); !it->done(); it->next()) keys += it->currentKey();
  return keys;
}

// Applies random insertions, removals and renamings to the dictionary and to a std::map with the
// same ordering. The map also remembers each id, so lookups by key and by id are both checked.
template<class Less> void compareWithMap(unsigned seed) {
  struct Entry {
    KvRxObjectPtr object;
    KvUInt32 id;
  };
  std::mt19937 random(seed);
  const KvSmartPtr<KvRxDictionary> dictionary = newDictionary<Less>();
  std::map<KvString, Entry, Less> map;
  for (int step = 0; step < 30000; ++step) {
    KvString key;
    // The two spellings are different keys for std::less and the same key for lessnocase, so one
    // sequence tests both orders.
    key.format(random() % 2 ? L"key%d" : L"KEY%d", int(random() % 1500));
    const auto known = map.find(key);
    KvUInt32 id = 0;
    switch (random() % 5) {
    case 0:
    case 1:
    case 2: {
      const KvRxObjectPtr object = part();
      const KvRxObjectPtr old = dictionary->putAt(key, object, &id);
      ASSERT_EQ(old.get(), known == map.end() ? nullptr : known->second.object.get());
      // Replacing the object of a known key must keep the key's id; a new key may get any.
      ASSERT_TRUE(known == map.end() || id == known->second.id);
      map[key] = {object, id};
      break;
    }
    case 3:
      if (known == map.end()) {
        ASSERT_TRUE(dictionary->remove(key).isNull());
        break;
      }
      // Known keys are removed by name in odd steps and by id in even ones.
      ASSERT_EQ((step % 2 ? dictionary->remove(key) : dictionary->remove(known->second.id)).get(),
                known->second.object.get());
      ASSERT_FALSE(dictionary->has(known->second.id));
      map.erase(known);
      break;
    case 4:
      // resetKey() allows duplicate names but the map doesn't, so a second entry of this name is
      // avoided. The random keys never match it, so the renaming happens once per run.
      if (known == map.end() || map.count(L"renamed")) break;
      ASSERT_TRUE(dictionary->resetKey(known->second.id, L"renamed"));
      map[L"renamed"] = known->second;
      map.erase(known);
      break;
    }
    // Searched again because known may have been erased or the key newly added.
    const auto now = map.find(key);
    ASSERT_EQ(dictionary->numEntries(), map.size());
    ASSERT_EQ(dictionary->idOfKey(key), now == map.end() ? KvRxDictionary::kNoId : now->second.id);
    ASSERT_EQ(dictionary->getAt(key).get(), now == map.end() ? nullptr : now->second.object.get());
  }
  auto expected = map.begin();
  for (auto it = dictionary->newIterator(); !it->done(); it->next(), ++expected) {
    ASSERT_EQ(it->currentKey(), expected->first);
    ASSERT_EQ(it->object().get(), expected->second.object.get());
  }
  // The walk must not end early; entries missing at its end would otherwise go unnoticed.
  EXPECT_TRUE(expected == map.end());
}

} // namespace

TEST(Dictionary, behavesAsAMapInBothKeyOrders) {
  compareWithMap<std::less<KvString>>(1);
  compareWithMap<KvString::lessnocase>(2);
}

TEST(Dictionary, reusesIdsAndWalksInThreeOrders) {
  const KvSmartPtr<KvRxDictionary> dictionary = newDictionary<KvString::lessnocase>();
  for (const KvChar* key : {L"b", L"a", L"c"}) dictionary->putAt(key, part());
  // b, a and c got the ids 0, 1 and 2 in the order of insertion, so the walk by id gives bac and
  // the reversed one cab.
  EXPECT_EQ(walk(*dictionary, KvRx::kDictSorted), L"abc");
  EXPECT_EQ(walk(*dictionary, KvRx::kDictById), L"bac");
  EXPECT_EQ(walk(*dictionary, KvRx::kDictByIdReversed), L"cab");
  dictionary->remove(L"A");
  // An id that was never given to a key is refused; 3 is the next one that a new key would get.
  EXPECT_THROW(dictionary->putAt(3, part()), KvError);
  // It is stored under the id of a removed key: found only by id, and replaced by the next new key.
  KvRxObjectPtr stray = part();
  dictionary->putAt(1, stray);
  EXPECT_EQ(dictionary->remove(1).get(), stray.get());
  dictionary->putAt(1, stray);
  KvUInt32 id = 0;
  // Returns null because d is a new key, even though its id held the stray object, which is
  // released here.
  EXPECT_TRUE(dictionary->putAt(L"d", nullptr, &id).isNull());
  EXPECT_EQ(id, 1u);
  EXPECT_EQ(stray->numRefs(), 1);
  EXPECT_TRUE(dictionary->has(L"D"));
  // By key an entry counts even if its object is null; by id it needs an object.
  EXPECT_FALSE(dictionary->has(id));
  dictionary->putAt(L"e", part(), &id);
  EXPECT_EQ(id, 3u);
}

TEST(Dictionary, mayChangeWhileItIsWalked) {
  const KvSmartPtr<KvRxDictionary> dictionary = newDictionary<std::less<KvString>>();
  for (const KvChar* key : {L"a", L"b", L"c", L"d"}) dictionary->putAt(key, part());
  const auto it = dictionary->newIterator();
  it->next();
  dictionary->remove(L"b");
  dictionary->putAt(L"z", part()); // reuses the id of b
  // The iterator stands on the removed b, and its id now belongs to z. It must show neither the
  // old object nor that of z, yet keep its key in order to find the next one.
  EXPECT_TRUE(it->object().isNull());
  EXPECT_EQ(it->currentKey(), L"b");
  EXPECT_TRUE(it->next());
  EXPECT_EQ(it->currentKey(), L"c");
  // Renaming c under the iterator puts it before the current place, but the walk must still go on
  // to d and not repeat entries.
  dictionary->resetKey(it->id(), L"a"); // there are now two entries with this name
  EXPECT_FALSE(it->object().isNull());
  EXPECT_TRUE(it->next());
  EXPECT_EQ(it->currentKey(), L"d");
  EXPECT_EQ(walk(*dictionary, KvRx::kDictSorted), L"aadz");
  for (auto each = dictionary->newIterator(KvRx::kDictByIdReversed); !each->done(); each->next())
    dictionary->remove(each->id());
  EXPECT_EQ(dictionary->numEntries(), 0u);
  EXPECT_TRUE(dictionary->newIterator()->done());
}

// Compares the index with a sorted list of 3000 names whose common beginnings are 0, 7 or 14
// letters long. The letters include case pairs, characters beyond Latin and an extreme value, so a
// shortcut comparing only beginnings must agree with the full comparison.
TEST(NameIndex, hasTheOrderOfItsNamesWhateverTheirBeginnings) {
  const KvChar letters[] = {L'a', L'A', L'_', 0xE4, 0xC4, 0xFD, 0xFE, 0xFF, 0x178, 0x3B1, 0x4E00, 1, KvChar(-5)};
  std::mt19937 random(5);
  std::vector<KvString> names;
  KvNameIndex<KvString::lessnocase> index;
  for (KvUInt32 id = 0; id < 3000; ++id) {
    // they differ in one of the two words of the beginning, or after it
    KvString name(L'n', static_cast<int>(random() % 3 * 7));
    for (auto n = random() % 5; n > 0; --n) name += letters[random() % std::size(letters)];
    names.push_back(name);
    index.insert(name, id);
  }
  // The sort is stable and ids follow the order of creation, so names that differ only in case
  // must come out of the index ordered by id.
  std::stable_sort(names.begin(), names.end(), KvString::lessnocase());
  const auto* entry = index.first();
  for (const KvString& name : names) {
    ASSERT_TRUE(entry && entry->key == name && index.find(name));
    // The id is passed along with the key so that equal names are visited one after another
    // instead of being skipped or repeated.
    entry = index.next(entry->key, entry->id);
  }
}
