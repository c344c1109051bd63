// A plan with two layers, whose layer states are described as text.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayerState.h"
#include "DbLine.h"
#include "DbXrecord.h"
#include "Layers/TestLayers.h"

// The drawing and its layer 0 come from LayerTest. Layers are added once, in the constructor, so
// their order in the table and in the texts is fixed.
class LayerStates : public LayerTest {
protected:
  using Manager = KvDbLayerStateManager;
  LayerStates() : states(database->getLayerStateManager()) {
    walls = add(L"Walls");
    pipes = add(L"Pipes");
  }

  // Starts with the current layer and goes on in table order, for example "[0] 0:7,Continuous
  // Pipes:4off,Dashed". Static, so that copies of the drawing can be described too.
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
  // Puts a space after each name, so two states give "A B " and none gives an empty text.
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

  void useLayers() const { // as wblock() leaves out unused ones
    for (const KvDbObjectId& layer : {walls, pipes}) {
      const KvDbLinePtr line = KvDbLine::createObject();
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
      EXPECT_EQ(line->setLayer(layer), eOk);
    }
  }

  // Belongs to the drawing and is valid only as long as that lives.
  Manager* const states;
  KvDbObjectId walls, pipes;
};
