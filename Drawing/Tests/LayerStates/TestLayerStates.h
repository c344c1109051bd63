// A plan with two layers, whose layer states are described as text.
#pragma once

#include "DbDictionary.h"
#include "DbLayerState.h"
#include "DbXrecord.h"
#include "Layers/TestLayers.h"

class LayerStates : public LayerTest {
protected:
  using Manager = KvDbLayerStateManager;
  LayerStates() : states(database->getLayerStateManager()) {
    walls = add(L"Walls");
    pipes = add(L"Pipes");
  }

  static std::string describe(const KvDbDatabase* drawing) {
    std::string text = "[" + KvDbSymUtil::getSymbolName(drawing->getCLAYER()).toUtf8() + "]";
    for (const KvDbLayerTableRecordPtr layer :
         KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject())->records())
      text += " " + layer->getName().toUtf8() + ":" + std::to_string(layer->colorIndex()) +
              (layer->isOff() ? "off" : "") + (layer->isFrozen() ? "frozen" : "") +
              (layer->isLocked() ? "locked" : "") + "," +
              KvDbSymUtil::getSymbolName(layer->linetypeObjectId()).toUtf8();
    return text;
  }
  std::string layers() const { return describe(database); }
  std::string names() const {
    KvArray<KvString> found;
    (void)states->getLayerStateNames(found); // there may be no dictionary yet
    std::string text;
    for (const KvString& name : found) text += name.toUtf8() + " ";
    return text;
  }
  KvDbObjectId record(const KvChar* name) const {
    return openAs<KvDbDictionary>(states->layerStatesDictionaryId())->getAt(name);
  }

  Manager* const states;
  KvDbObjectId walls, pipes;
};
