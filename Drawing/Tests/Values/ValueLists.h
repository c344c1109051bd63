// The fixture for tests that read objects as lists of values, change these, and give them to objects.
#pragma once

#include "DbDictionary.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"
#include "DrawingWithEverything.h"
#include "SameDrawings.h"
#include "TestDrawing.h"
#include "ValueList.h"

class ValueLists : public TestDrawing {
protected:
  using Items = std::vector<KvResBufPtr>;

  ValueLists() { drawing = drawingWithEverything(services); }

  // The first item with this code after the marker of a class; it must exist.
  static KvResBuf* itemOf(const Items& items, const KvChar* marker, int code) {
    const auto begin = std::ranges::find_if(
        items, [&](const auto& each) { return each->restype() == 100 && each->getString() == marker; });
    const auto item = std::find_if(begin, items.end(), [&](const auto& each) { return each->restype() == code; });
    return items.at(static_cast<size_t>(item - items.begin()));
  }

  KvDbObjectId firstOf(const KvChar* cls) const {
    for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle)
      if (const KvDbObjectPtr object = drawing->getKvDbObjectId(handle).openObject();
          !object.isNull() && object->isA()->name() == cls)
        return object->objectId();
    return KvDbObjectId();
  }
  KvDbObjectId layerOf(const KvChar* name) const { return KvDbSymUtil::getLayerId(name, drawing); }
  KvDbObjectId layoutOf(const KvChar* name) const {
    return openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false))->getAt(name);
  }
  void expectSound() const {
    KvDbAuditInfo audit;
    drawing->auditDatabase(&audit);
    for (const KvAuditInfo::Report& each : audit.reports())
      if (each.isError) ADD_FAILURE() << each.name.toUtf8() << " | " << each.value.toUtf8();
  }

  KvDbDatabasePtr drawing;
};
