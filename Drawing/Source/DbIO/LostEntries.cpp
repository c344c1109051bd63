#include "LostEntries.h"

#include "DbColor.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbLayout.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbVisualStyle.h"
#include "Dictionaries/DbDrawingDictionaries.h"

namespace {

KvString ownNameOf(const KvDbObject* object) {
  if (const KvDbLayoutPtr it = KvDbLayout::cast(object); !it.isNull()) return it->getLayoutName();
  if (const KvDbPlotSettingsPtr it = KvDbPlotSettings::cast(object); !it.isNull()) return it->getPlotSettingsName();
  if (const KvDbMaterialPtr it = KvDbMaterial::cast(object); !it.isNull()) return it->name();
  if (const KvDbVisualStylePtr it = KvDbVisualStyle::cast(object); !it.isNull()) return it->description();
  if (const KvDbColorPtr it = KvDbColor::cast(object); !it.isNull()) return it->cmColor().getDictionaryKey();
  return KvString();
}

// Dictionaries of named objects are recognised by the class of their first entry.
KvString keyByContent(const KvDbDictionary* dictionary) {
  const std::pair<const KvChar*, KvString> keys[] = {{L"AcDbLayout", ACAD_LAYOUT},
                                                     {L"AcDbPlotSettings", ACAD_PLOTSETTINGS},
                                                     {L"AcDbPlaceHolder", ACAD_PLOTSTYLENAME},
                                                     {L"AcDbGroup", ACAD_GROUP},
                                                     {L"AcDbMlineStyle", ACAD_MLINESTYLE},
                                                     {L"AcDbMaterial", ACAD_MATERIAL_DICT},
                                                     {L"AcDbVisualStyle", ACAD_VISUALSTYLE},
                                                     {L"AcDbColor", ACAD_COLOR_DICT},
                                                     {L"AcDbScale", ACAD_SCALELIST},
                                                     {L"AcDbTableStyle", ACAD_TABLESTYLE_DICT},
                                                     {L"AcDbMLeaderStyle", ACAD_MLEADERSTYLE},
                                                     {L"AcDbDictionaryVar", L"AcDbVariableDictionary"}};
  const KvDbDictionaryIteratorPtr entries = dictionary->newIterator();
  const KvDbObjectPtr first = entries->done() ? nullptr : entries->getObject();
  for (const auto& [className, key] : keys)
    if (!first.isNull() && first->isA()->name() == className) return key;
  return KvString();
}

} // namespace

void kvdbEnterLost(const KvDbObjectId& dictionaryId, KvDbObject* entry) {
  KvDbDatabase* drawing = dictionaryId.database();
  const KvDbDictionaryPtr dictionary = dictionaryId.safeOpenObject(KvDb::kForWrite),
                          inner = KvDbDictionary::cast(entry);
  const bool isRoot = dictionaryId == drawing->getNamedObjectsDictionaryId();
  KvString key = isRoot && !inner.isNull() ? keyByContent(inner) : ownNameOf(entry);
  if (key.isEmpty() || dictionary->has(key)) key = kvDbGenerateName(entry->objectId(), drawing->appServices());
  dictionary->setAt(key, entry);
  if (isRoot) KvDbDrawingDictionaries::of(drawing).forgetStandardDictionaries();
}
