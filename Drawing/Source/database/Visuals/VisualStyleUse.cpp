#include "VisualStyleUse.h"

#include "DbAbstractViewTable.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbVisualStyle.h"

bool isAnonymousVisualStyle(const KvDbVisualStyle* style) {
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(style->ownerId().openObject());
  return !owner.isNull() && owner->nameAt(style->objectId()).c_str()[0] == L'*';
}

bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style) {
  for (const KvDbObjectId& tableId : {database->getViewportTableId(), database->getViewTableId()}) {
    const KvDbSymbolTablePtr table = tableId.openObject();
    if (table.isNull()) continue;
    for (const KvDbObjectId& id : table->ids()) {
      const KvSmartPtr<KvDbAbstractViewTableRecord> view = KvDbAbstractViewTableRecord::cast(id.openObject());
      if (!view.isNull() && view->visualStyle() == style) return true;
    }
  }
  return false;
}
