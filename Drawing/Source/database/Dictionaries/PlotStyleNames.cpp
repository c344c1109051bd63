/*
 * Translates between the ids and the names of plot styles. If PSTYLEMODE is set, a name is
 * computed from the colour index and looking up an id is refused. Otherwise both directions use
 * the dictionary, whose default entry stands in for a null id.
 */
#include "PlotStyleNames.h"

#include "DbDatabase.h"
#include "DbDictionaryWithDefault.h"
#include "DbNames.h"
#include "DbPlaceHolder.h"
#include "KvCmEntityColor.h"

namespace {
KvDbDictionaryWithDefaultPtr openNames(const KvDbDatabase* database, bool createIfNotFound) {
  return KvDbDictionaryWithDefault::cast(database->getPlotStyleNameDictionaryId(createIfNotFound).openObject());
}
} // namespace

KvString kvdbGetPlotStyleNameById(const KvDbDatabase* database, const KvDbObjectId& plotStyle, KvInt16 colorIndex) {
  if (!database) return KvString();
  if (database->getPSTYLEMODE()) {
    if (colorIndex == KvCmEntityColor::kACIbyBlock) return byBlockNameStr;
    // ByBlock, which is 0, must be tested before this, or it would become Color_0. Indices 1 to
    // 255 get a name of their own, such as Color_7 for 7, and 256 is ByLayer.
    if (colorIndex < 0 || colorIndex >= KvCmEntityColor::kACIbyLayer) return byLayerNameStr;
    return KvString().format(L"Color_%d", colorIndex);
  }
  const KvDbDictionaryWithDefaultPtr names = openNames(database, false);
  if (names.isNull()) return plotStyleNormalNameStr;
  return names->nameAt(plotStyle.isNull() ? names->defaultId() : plotStyle);
}

KvResult kvdbGetPlotStyleNameId(const KvDbDatabase* database, const KvString& name, KvDbObjectId& plotStyle) {
  if (!database) return eNoDatabase;
  if (database->getPSTYLEMODE()) return eColorDependentMode;
  const KvDbDictionaryWithDefaultPtr names = openNames(database, true);
  if (names.isNull()) return eNotAvailable;
  KvResult found = eOk;
  KvDbObjectId id = names->getAt(name, &found);
  if (found == eKeyNotFound) {
    // The dictionary is open for read until a name is really missing, so finding an existing one
    // needs no write access.
    if (const KvResult refused = names->upgradeOpen(); refused != eOk) return refused;
    id = names->setAt(name, KvDbPlaceHolder::createObject());
  }
  plotStyle = id;
  return found;
}

KvDbObjectId kvdbDefaultPlotStyleNameId(const KvDbDatabase* database) {
  const KvDbDictionaryWithDefaultPtr names = database ? openNames(database, false) : nullptr;
  return names.isNull() ? KvDbObjectId() : names->defaultId();
}
