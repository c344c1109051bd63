/*
 * Converts dimension settings between one combined number and the pair of values it covers, and
 * turns arrow names into blocks. Numbers outside their range give a fixed default instead of an
 * error. Arrow names are compared with one table, ignoring case and with or without the leading
 * underscore. A block is created only if the search finds none and the name is in that table.
 */
#include "DbDimUtil.h"

#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "Database/DbMutexPool.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "KvError.h"
#include <algorithm>
#include <iterator>

namespace {

// The table starts at the number "first", so dimlunit(6) reads entry 6 - 1 = 5 and gives 4.
int lookUp(std::initializer_list<int> table, int first, int number, int otherwise) {
  const bool isKnown = number >= first && number < first + static_cast<int>(table.size());
  return isKnown ? table.begin()[number - first] : otherwise;
}

struct Arrow {
  const KvChar* blockName;
  bool isZeroLength = false;
};
// Each name must begin with an underscore, because findArrow() skips one character to compare the
// short form.
constexpr Arrow kArrows[] = {{L"_None", true},     {L"_Closed"},         {L"_Dot"},        {L"_ClosedBlank"},
                             {L"_Oblique", true},  {L"_ArchTick", true}, {L"_Open"},       {L"_Origin"},
                             {L"_Origin2"},        {L"_Open90"},         {L"_Open30"},     {L"_DotBlank"},
                             {L"_DotSmall", true}, {L"_BoxFilled"},      {L"_BoxBlank"},   {L"_DatumFilled"},
                             {L"_DatumBlank"},     {L"_Integral", true}, {L"_Small", true}};

const Arrow* findArrow(const KvString& name) {
  const auto found = std::find_if(std::begin(kArrows), std::end(kArrows), [&](const Arrow& arrow) {
    return name.iCompare(arrow.blockName) == 0 || name.iCompare(arrow.blockName + 1) == 0;
  });
  return found == std::end(kArrows) ? nullptr : found;
}

} // namespace

// With dimtmove 0 the result is dimatfit itself; dimtmove 1 and 2 give 4 and 5, and dimatfit is
// lost. So (1, 2) gives 5, which reads back as 3 and 2.
int KvDmUtil::dimfit(int dimatfit, int dimtmove) {
  if (dimatfit < 0 || dimatfit > 3 || dimtmove < 0 || dimtmove > 2) return 3;
  return dimtmove == 0 ? dimatfit : 3 + dimtmove;
}

int KvDmUtil::dimatfit(int dimfit) { return lookUp({0, 1, 2, 3, 3, 3}, 0, dimfit, 3); }
int KvDmUtil::dimtmove(int dimfit) { return lookUp({0, 0, 0, 0, 1, 2}, 0, dimfit, 0); }

// For dimlunit 4 or 5, dimfrac 2 gives 6 or 7. Dimfrac 1 is not kept: (4, 1) gives 4, which reads
// back as 4 and 0.
int KvDmUtil::dimunit(int dimlunit, int dimfrac) {
  if (dimlunit < 1 || dimlunit > 6 || dimfrac < 0 || dimfrac > 2) return 2;
  if (dimlunit == 6) return 8;
  return dimfrac == 2 && dimlunit >= 4 ? dimlunit + 2 : dimlunit; // stacked fractions have their own numbers in DIMUNIT
}

int KvDmUtil::dimlunit(int dimunit) { return lookUp({1, 2, 3, 4, 5, 4, 5, 6}, 1, dimunit, 2); }
int KvDmUtil::dimfrac(int dimunit) { return lookUp({0, 0, 0, 0, 0, 2, 2, 0}, 1, dimunit, 2); }

bool KvDmUtil::isBuiltInArrow(const KvString& name) { return findArrow(name) != nullptr; }

bool KvDmUtil::isZeroLengthArrow(const KvString& name) {
  KvString own = name.mid(name.reverseFind(L'|') + 1); // "drawing|_Dot", or "drawing$0$_Dot" after binding the xref
  own = own.mid(own.reverseFind(L'$') + 1);
  const Arrow* arrow = findArrow(own);
  return arrow && arrow->isZeroLength;
}

KvString KvDmUtil::arrowName(KvDbObjectId block) {
  const KvString name = KvDbSymUtil::getSymbolName(block);
  return name.left(1) == L"_" ? name.mid(1) : name;
}

// In a loaded xref, the names of blocks begin with that of the xref.
static KvDbObjectId findBlock(const KvString& name, const KvDbDatabase* database) {
  const KvDbObjectId id = KvDbSymUtil::getBlockId(name, database), xref = database->xrefBlockId();
  return id.isNull() && !xref.isNull()
             ? KvDbSymUtil::getBlockId(KvDbSymUtil::getSymbolName(xref) + L"|" + name, database)
             : id;
}

// A block with exactly the given name wins over one with an added underscore. The id is null for
// an empty name, for "." and if there is no such block.
KvDbObjectId KvDmUtil::findArrowId(const KvString& name, const KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  if (name.isEmpty() || name == L".") return KvDbObjectId();
  const KvDbObjectId id = findBlock(name, database);
  return id.isNull() && name[0] != L'_' ? findBlock(L"_" + name, database) : id;
}

KvDbObjectId KvDmUtil::getArrowId(const KvString& name, KvDbDatabase* database) {
  KV_ASSERT_TEXT_ONCE(database, "pDb");
  if (!database) throw KvError(eNoDatabase);
  const KvDbSymbolTablePtr blocks = database->getBlockTableId().safeOpenObject();
  // only one of several threads that load files must create the block
  const KvDbMTMutexAutoLock lock(blocks.get(), database);
  // The search must follow the lock: a thread that had to wait then finds the block that another
  // has just created.
  const KvDbObjectId id = findArrowId(name, database);
  if (!id.isNull() || !isBuiltInArrow(name) || database->usingCoreOnly()) return id;
  return kvdbEntitiesModule().createArrowBlock(database, name);
}
