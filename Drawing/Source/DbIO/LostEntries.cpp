/*
 * Puts an object back into a dictionary that has lost the entry for it. The key is the caller's,
 * else the one that the contents suggest, else the object's own name, else a generated one. If the
 * key is taken, the holder either keeps it, or is displaced and goes through the same function to
 * find its own place.
 */
#include "LostEntries.h"

#include "Classes/UnreadData.h"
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
  // Layouts are also plot settings, so they must be tested first. Otherwise a layout would be
  // entered under the name of its plot settings.
  if (const KvDbLayoutPtr it = KvDbLayout::cast(object); !it.isNull()) return it->getLayoutName();
  if (const KvDbPlotSettingsPtr it = KvDbPlotSettings::cast(object); !it.isNull()) return it->getPlotSettingsName();
  if (const KvDbMaterialPtr it = KvDbMaterial::cast(object); !it.isNull()) return it->name();
  if (const KvDbVisualStylePtr it = KvDbVisualStyle::cast(object); !it.isNull()) return it->description();
  if (const KvDbColorPtr it = KvDbColor::cast(object); !it.isNull()) return it->cmColor().getDictionaryKey();
  return KvString();
}

} // namespace

KvString kvdbKeyByContent(const KvDbObject* entry) {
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
                                                     {L"AcDbDetailViewStyle", ACAD_DETAILVIEWSTYLE_DICT},
                                                     {L"AcDbSectionViewStyle", ACAD_SECTIONVIEWSTYLE_DICT},
                                                     {L"AcDbDictionaryVar", L"AcDbVariableDictionary"}};
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(entry);
  const KvDbDictionaryIteratorPtr entries = dictionary.isNull() ? nullptr : dictionary->newIterator();
  // Stays null if the entry is null, is not a dictionary or is an empty one. The result is then an
  // empty text.
  const KvDbObjectPtr first = entries.isNull() || entries->done() ? nullptr : entries->getObject();
  // For a proxy, the class that it represents decides, as its own class says nothing about the
  // dictionary.
  const KvRxClass* represented = first.isNull() ? nullptr : kvdbRepresentedClass(first);
  // Class names must match exactly, so a first entry of a derived class is not recognised. A first
  // entry of the class AcDbMaterial gives ACAD_MATERIAL_DICT.
  for (const auto& [className, key] : keys)
    if (!first.isNull() && (represented ? represented : first->isA())->name() == className) return key;
  return KvString();
}

void kvdbEnterLost(const KvDbObjectId& dictionaryId, KvDbObject* entry, KvString key) {
  KvDbDatabase* drawing = dictionaryId.database();
  const KvDbDictionaryPtr dictionary = dictionaryId.safeOpenObject(KvDb::kForWrite);
  const bool isRoot = dictionaryId == drawing->getNamedObjectsDictionaryId();
  const KvString standardKey = isRoot ? kvdbKeyByContent(entry) : KvString();
  if (key.isEmpty()) key = standardKey.isEmpty() ? ownNameOf(entry) : standardKey;
  // The damage may have put another object under the key, or none.
  const KvDbObjectPtr rival = dictionary->getAt(key, KvDb::kForWrite);
  // For example, a dictionary of groups should be under ACAD_GROUP, but a dictionary of layouts is
  // there. The contents of the rival give ACAD_LAYOUT, so it has to leave. A rival that is not
  // recognised, such as an empty dictionary, leaves too.
  const bool isMisplaced = key == standardKey && kvdbKeyByContent(rival) != key;
  // With no rival, this removes a key that leads to no object, which would otherwise count as
  // taken below.
  if (!key.isEmpty() && (rival.isNull() || isMisplaced)) dictionary->remove(key);
  // Reached with a key that is still taken if the rival is rightly there. It then keeps the key.
  if (key.isEmpty() || dictionary->has(key)) key = kvDbGenerateName(entry->objectId(), drawing->appServices());
  dictionary->setAt(key, entry);
  // A displaced rival is entered again without a key, so its contents or name decide. One that
  // belongs elsewhere, or is still here under another key, is left alone.
  if (!rival.isNull() && rival->ownerId() == dictionaryId && !dictionary->has(rival->objectId()))
    kvdbEnterLost(dictionaryId, rival);
  // The standard keys may now lead to other objects than before.
  if (isRoot) KvDbDrawingDictionaries::of(drawing).forgetStandardDictionaries();
}
