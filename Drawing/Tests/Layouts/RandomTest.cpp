// Random changes of layouts, which are undone, redone and aborted, compared with a simple model.
#include "DbCircle.h"
#include "DbSymUtl.h"
#include "DbUndoFiler.h"
#include "TestLayouts.h"
#include <algorithm>
#include <random>

namespace {

// Random changes are made both to the layouts of a drawing and to a plain model of them, and the
// two are compared after each change. observe() reads the drawing into a Book, the operations
// alter the drawing and the member book side by side, and work() picks them at random, now and
// then within nested transactions. The test adds undo and redo, with a history of Books as the
// expectation. The choices come from one generator seeded with the test parameter, so a failing
// seed can be repeated.
struct Sheet {
  KvDbObjectId id;
  std::string name;
  KvGePoint2d limits;
  KvGePoint3d extents, base;
  bool hasPaper = false;
  Ids viewports, stack; // without erased ones
  bool operator==(const Sheet&) const = default;
};

struct Book {
  std::vector<Sheet> sheets; // in the order of their tabs: that of model space first
  size_t holder = 1;         // the index of the layout with the active paper space
  bool isInModel = true;
  bool operator==(const Book&) const = default;
};

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of Book;
// otherwise a failed comparison would print raw bytes.
void PrintTo(const Book& book, std::ostream* out) {
  *out << "holder " << book.holder << ", in model " << book.isInModel;
  for (const Sheet& it : book.sheets)
    *out << "\n  " << it.name << " " << it.limits.x << " " << it.extents.x << " " << it.base.x << " " << it.hasPaper
         << testing::PrintToString(it.viewports) << testing::PrintToString(it.stack);
}

class RandomSheets : public Layouts, public testing::WithParamInterface<unsigned> {
protected:
  // Odd seeds (1, 3, 17, 277) run with the setting on, even ones (0, 4, 172, 182) with it off.
  RandomSheets() { kvdbSetDiffUndoEnabled(GetParam() % 2 == 1); }
  ~RandomSheets() override { kvdbSetDiffUndoEnabled(false); }

  Book observe() {
    Book seen{std::vector<Sheet>(database->countLayouts()), 0, database->getTILEMODE()};
    const auto layouts = openAs<KvDbDictionary>(database->getLayoutDictionaryId(false), KvDb::kForRead);
    for (KvDbDictionaryIterator& entry : *layouts) {
      const KvDbLayoutPtr it = look(entry.objectId());
      const KvDbObjectId block = it->getBlockTableRecordId();
      EXPECT_EQ(it->getLayoutName().toUtf8(), entry.name().toUtf8());
      EXPECT_EQ(kvdbGetBlockLayoutId(block), it->objectId());
      EXPECT_EQ(KvDbSymUtil::getBlockId(KvDbSymUtil::getSymbolName(block), database), block);
      if (block == database->getPaperSpaceId()) seen.holder = it->getTabOrder();
      // The tab order serves as the index. at() throws if it is out of range, and if two layouts
      // shared a tab, another entry would keep its default values and differ from the model.
      seen.sheets.at(it->getTabOrder()) = {it->objectId(),
                                           entry.name().toUtf8(),
                                           it->getLIMMAX(),
                                           it->getEXTMIN(),
                                           it->getINSBASE(),
                                           !it->getCanonicalMediaName().isEmpty(),
                                           all(it->getViewportArray()),
                                           stackOf(it->objectId())};
    }
    const Sheet &ofModel = seen.sheets[0], &ofPaper = seen.sheets[seen.holder];
    // The variables of the database have to mirror a layout: these three that of model space, the
    // P variants below the holder of the active paper space.
    EXPECT_EQ(std::tuple(database->getLIMMAX(), database->getEXTMIN(), database->getINSBASE()),
              std::tie(ofModel.limits, ofModel.extents, ofModel.base));
    EXPECT_EQ(std::tuple(database->getPLIMMAX(), database->getPEXTMIN(), database->getPINSBASE()),
              std::tie(ofPaper.limits, ofPaper.extents, ofPaper.base));
    return seen;
  }

  // n must not be 0. The plain remainder gives the same choices with any standard library, which
  // the standard distributions do not promise.
  size_t below(size_t n) { return random() % n; }
  size_t anySheet() { return 1 + below(book.sheets.size() - 1); }
  // setValues() uses the same counter, and neither undo nor an abort sets it back, so no name or
  // value comes up twice.
  std::string newName() { return "S" + std::to_string(++count); }
  static KvString wide(const std::string& name) { return KvString::fromUtf8(name); }
  static void toFront(Ids& stack, KvDbObjectId id) {
    std::erase(stack, id);
    stack.insert(stack.begin(), id);
  }

  // What the model expects when a paper layout becomes current.
  void noteVisit(size_t tab) {
    Sheet& sheet = book.sheets[book.holder = tab];
    // The first visit replaces even limits that setValues() has set before; later visits leave
    // them alone.
    if (!std::exchange(sheet.hasPaper, true)) sheet.limits = KvGePoint2d(277, 202.5);
    // The model cannot foretell the id of the new overall viewport, so it is taken from the
    // drawing.
    if (sheet.viewports.empty()) sheet.viewports = sheet.stack = {look(sheet.id)->overallVportId()};
  }
  void switchLayout() {
    const size_t tab = below(book.sheets.size());
    database->setCurrentLayout(book.sheets[tab].id);
    if (tab > 0) noteVisit(tab);
    book.isInModel = tab == 0;
  }
  void create() {
    if (book.sheets.size() > 5) return;
    Sheet& sheet = book.sheets.emplace_back();
    sheet.id = database->createLayout(wide(sheet.name = newName()));
  }
  void remove() {
    // Model space and one paper layout have to remain, as anySheet() would otherwise call
    // below(0).
    if (book.sheets.size() < 3) return;
    const size_t tab = anySheet(), last = book.sheets.size() - 1;
    database->deleteLayout(wide(book.sheets[tab].name));
    // If the holder goes, the last tab takes over, or the one before it if the last itself goes.
    // With tabs 0 to 3, removing holder 1 visits 3, which becomes 2 after the erasure below.
    if (tab == book.holder) noteVisit(tab == last ? last - 1 : last);
    book.sheets.erase(book.sheets.begin() + tab);
    book.holder -= book.holder > tab;
  }
  void rename() {
    Sheet& sheet = book.sheets[anySheet()];
    const std::string old = std::exchange(sheet.name, newName());
    below(2) ? database->renameLayout(wide(old), wide(sheet.name)) : edit(sheet.id)->setLayoutName(wide(sheet.name));
  }
  void setValues() {
    Sheet& sheet = book.sheets[below(book.sheets.size())];
    const double value = ++count;
    switch (below(4)) {
    case 0: return edit(sheet.id)->setLIMMAX(sheet.limits = {value, value});
    case 1: return edit(sheet.id)->setINSBASE(sheet.base = {value, 0, 0});
    // PEXTMIN belongs to the holder, which need not be the sheet that was picked above.
    case 2: return database->setPEXTMIN(book.sheets[book.holder].extents = {value, 0, 0});
    default: return database->setEXTMIN(book.sheets[0].extents = {value, 0, 0});
    }
  }
  void changeViewports() {
    Sheet& sheet = book.sheets[anySheet()];
    if (sheet.viewports.empty()) return;
    const KvDbObjectId id = sheet.viewports[below(sheet.viewports.size())];
    const size_t what = below(4);
    if (what == 0) {
      edit(sheet.id)->setActiveViewportId(id);
      toFront(sheet.stack, id);
    } else if (what == 1 || id == sheet.viewports[0]) {
      // The first viewport is neither erased nor clipped; a viewport is added instead.
      sheet.viewports.push_back(addViewport(sheet.id));
      const KvDbObjectId active = sheet.stack[0];
      // An addition rebuilds the stack in the order of the viewports, with the active one in
      // front: viewports A B C with stack C B A become C A B D. The active id is saved first
      // because the assignment overwrites the stack.
      toFront(sheet.stack = sheet.viewports, active);
    } else if (what == 2) {
      EXPECT_EQ(openAs(id)->erase(), eOk);
      std::erase(sheet.viewports, id);
      std::erase(sheet.stack, id);
    } else {
      const KvDbObjectId clip =
          openAs<KvDbBlockTableRecord>(openAs(id)->ownerId())->appendKvDbEntity(KvDbCircle::createObject());
      openAs<KvDbViewport>(id)->setNonRectClipEntityId(clip);
      EXPECT_EQ(services.layoutManager()->getNonRectVPIdFromClipId(clip), id);
    }
  }

  void work(int depth) {
    constexpr void (RandomSheets::*kWork[])() = {
        &RandomSheets::switchLayout, &RandomSheets::switchLayout,    &RandomSheets::create,
        &RandomSheets::remove,       &RandomSheets::rename,          &RandomSheets::setValues,
        &RandomSheets::setValues,    &RandomSheets::changeViewports, &RandomSheets::changeViewports};
    // one undo image for several changes
    const KvDbLayoutPtr held = below(3) == 0 ? edit(book.sheets[anySheet()].id) : nullptr;
    for (size_t n = 1 + below(6); n-- > 0 && !HasFailure();) {
      // The depth stops at two nested transactions. What an abort leaves behind is checked by the
      // comparison in the next line.
      depth < 2 && below(6) == 0 ? inTransaction(depth + 1) : (this->*kWork[below(std::size(kWork))])();
      EXPECT_EQ(observe(), book);
    }
  }
  // The model has no undo of its own: an abort puts back the copy made before the start.
  void inTransaction(int depth) {
    const Book before = book;
    database->startTransaction();
    work(depth);
    if (below(2)) return database->endTransaction();
    database->abortTransaction();
    book = before;
  }

  std::mt19937 random{GetParam()};
  int count = 0;
  Book book = observe();
};

TEST_P(RandomSheets, agreeWithTheVariablesAndTheirLists) {
  std::vector<Book> history{book};
  size_t done = 0;
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const size_t what = below(10);
    // history[done] is the present state. An undo that is impossible falls through to a redo, and
    // that to a new step.
    if (what < 3 && done > 0) {
      database->undo();
      book = history[--done];
    } else if (what < 6 && done + 1 < history.size()) {
      database->redo();
      book = history[++done];
    } else {
      database->startUndoRecord();
      database->setUSERI1(static_cast<KvInt16>(step + 1)); // so that no step is empty
      work(0);
      // A new step drops the states that could be redone: with five states and done at 2, entries
      // 0 to 2 stay and the new one gets index 3.
      history.resize(++done);
      history.push_back(book);
    }
    EXPECT_EQ(observe(), book) << what;
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomSheets, testing::Values(0u, 1u, 3u, 4u, 17u, 172u, 182u, 277u));

} // namespace
