/*
 * Keeps hyperlinks in the extended data of objects and reads them back through one protocol
 * extension, which serves other objects than the one it was taken from. The tests edit a
 * collection, store it with setHyperlinks() and compare the text that shown() makes of it, also
 * after undo and with damaged data.
 */
#include "DbRoot/KvDbHyperlink.h"

#include "DbBlockBegin.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include <random>

namespace {

class Hyperlinks : public TestDrawing {
protected:
  static std::string shown(const KvDbHyperlinkCollection* all) {
    KvString text;
    for (int i = 0; i < all->count(); ++i) {
      const KvDbHyperlink* link = all->item(i);
      text += link->name() + L"|" + link->getDisplayString() + L"|" + link->subLocation();
      text += KvString().format(L"|%d ", link->flags());
    }
    return text.toUtf8();
  }
  const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  const KvDbObjectId marker = openAs<KvDbBlockTableRecord>(block)->openBlockBegin()->objectId();
  const KvDbEntityHyperlinkPEPtr links = openAs(block);
};

TEST_F(Hyperlinks, keepAllTheirPartsAndAreUndone) {
  const KvDbHyperlinkCollectionPtr all = links->getHyperlinks(openAs(marker));
  // The collection is still empty here, so removing from it must do nothing.
  all->removeTail();
  all->addTail(L"b", L"", L"place");
  all->addHead(L"a", L"A");
  all->addTail(L"d", L"");
  all->addAt(2, L"c", L"C", L"here");
  all->item(0)->setFlags(1);
  all->item(2)->setFlags(-2);
  const std::string four = "a|A||1 b|b|place|0 c|C|here|-2 d|d||0 ";
  database->startUndoRecord();
  KvDbEntityHyperlinkPEPtr(openAs(marker))->setHyperlinks(openAs(marker), all);

  EXPECT_FALSE(links->hasHyperlink(openAs(block)));
  EXPECT_TRUE(links->anyHyperlink({block, marker}));
  // The marker has four links and counts twice, the block has none: 4 + 0 + 4 = 8.
  EXPECT_EQ(links->countHyperlinks({marker, block, marker}), 8);
  EXPECT_EQ(shown(links->getHyperlinks({block, marker, marker}, true)), "a|A||1 ");

  database->startUndoRecord();
  while (all->count()) all->removeHead();
  // Storing an empty collection removes the extended data altogether, as a separate undo step.
  links->setHyperlinks(openAs(marker), all);
  EXPECT_FALSE(openAs(marker)->hasXData());
  expectUndoneAndRedone<std::string>({"", four, ""},
                                     [&] { return shown(links->getHyperlinks(openAs(marker, KvDb::kForRead))); });
}

TEST_F(Hyperlinks, beforeDamagedDataAreRead) {
  database->newRegApp(L"PE_URL");
  // The fixed seed makes each run try the same lists. Between 0 and 11 random items follow the two
  // strings, and whatever they are, the first link must stay readable.
  std::mt19937 random(1);
  for (int i = 0; i < 500; ++i) {
    const KvResBufPtr list = KvResBuf::newRb(1001, L"PE_URL");
    list->setNext(KvResBuf::newRb(1000, L"first"));
    list->last()->setNext(KvResBuf::newRb(1000, L"second"));
    for (int n = i % 12; n; --n) {
      const KvResBufPtr items[] = {KvResBuf::newRb(1000, L"x"), KvResBuf::newRb(1002, L"{"),
                                   KvResBuf::newRb(1002, L"}"), KvResBuf::newRb(1071, KvInt32(1)),
                                   KvResBuf::newRb(1040, 2.)};
      list->last()->setNext(items[random() % 5]);
    }
    openAs(block)->setXData(list);
    ASSERT_TRUE(shown(links->getHyperlinks(openAs(block))).starts_with("first|first||0 "));
  }
}

} // namespace
