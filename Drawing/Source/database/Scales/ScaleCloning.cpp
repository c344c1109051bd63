// A copied scale is added to the scale list of the drawing, unless the list already has an equal one.
#include "Cloning/CloneSteps.h"
#include "DbDictionary.h"
#include "DbDrawingScales.h"
#include "DbScaleImpl.h"
#include <cmath>
#include <cwchar>

namespace {

// Returns "1:50" for "1:50_XREF(3)".
KvString baseNameOfScale(KvString name) {
  // In "1:50_XREF(3)" the parenthesis is at 9 and the length is 12, so mid(10, 1) gives "3". The
  // number goes first, then the suffix. Names such as "1:50 (metric)" stay whole, as does "(3)",
  // of which nothing would remain.
  if (name.right(1) == L")") {
    const int open = name.reverseFind(L'(');
    const KvString digits = open < 1 ? KvString() : name.mid(open + 1, name.getLength() - open - 2);
    if (digits.isEmpty() || std::wcsspn(digits.c_str(), L"0123456789") != static_cast<size_t>(digits.getLength()))
      return name;
    name = name.left(open);
  }
  return name.right(5).iCompare(L"_XREF") == 0 ? name.left(name.getLength() - 5) : name;
}

// For the base "1:50" a merge tries "1:50_XREF", "1:50_XREF(2)", "1:50_XREF(3)"; other copies try
// "1:50", "1:50_1", "1:50_2".
KvString scaleNameToTry(const KvString& base, int attempt, bool isMerge) {
  if (isMerge) return base + L"_XREF" + (attempt == 0 ? KvString() : KvString().format(L"(%d)", attempt + 1));
  return attempt == 0 ? base : base + KvString().format(L"_%d", attempt);
}

bool haveSameUnits(const KvScaleValues& a, const KvScaleValues& b) {
  return std::abs(a.paperUnits - b.paperUnits) <= 1e-10 && std::abs(a.drawingUnits - b.drawingUnits) <= 1e-10;
}

} // namespace

void KvDbScale::appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) {
  const KvDbDictionaryPtr list = KvDbDictionary::cast(owner);
  // a list that is being copied itself is read when it is complete
  if (list.isNull() || list->isKvDbObjectIdsInFlux() || list->objectId() != database()->getScaleListDictionaryId(false))
    return KvDbObject::appendToOwner(pair, owner, idMap);
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database());
  // A reference to the object's own values: each name tried below is already stored in the copy.
  KvScaleValues& values = writing<Impl>(this)->m_values;
  const bool isMerge = !idMap.insertingXrefBlockId().isNull() && idMap.deepCloneContext() == KvDb::kDcSymTableMerge;
  const KvString base = baseNameOfScale(values.name);
  // Ends at a free name or at a scale with the same units, which then replaces the copy. If "1:50"
  // is taken by 1 and 50 but the copy has 1 and 100, the copy becomes "1:50_1".
  for (int attempt = 0;; ++attempt) {
    values.name = scaleNameToTry(base, attempt, isMerge);
    const KvDbAnnotationScalePtr rival = scales.findScale(KvDbDrawingScales::kPlainScale, values.name);
    if (rival.isNull()) break;
    const KvDbAnnotationScaleImpl& theirs = KvDbAnnotationScaleImpl::of(rival);
    if (haveSameUnits(values, theirs.values)) return kvdbUseExistingInstead(theirs.scaleId(), pair, idMap);
  }
  // The copy remains the unit scale only if the drawing has none yet.
  if (values.isUnitScale && list->numEntries() > 0) values.isUnitScale = kvdbFindUnitScale(database()).isNull();
  const KvDbDictionaryPtr source = KvDbDictionary::cast(pair.key()->ownerId().openObject());
  const KvString key = isMerge || source.isNull() ? KvString() : source->nameAt(pair.key());
  removePersistentReactor(pair.key()->ownerId());
  list->setAt(list->has(key) ? KvString() : key, this);
  // The scale has to be entered explicitly, as updateScale() ignores scales that are not in the
  // index yet.
  scales.enterScale(objectId(), values);
}
