// A drawing with a block "Door" for block references.
#pragma once

#include "TestShapes.h"
#include "DbBlockBegin.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbMInsertBlock.h"
#include "DbUtils.h"
#include "Ge/KvGePlane.h"

// Builds on the entity helpers of Shapes to test references to a block. The constructor creates
// the block "Door" with one line; a test may add attribute definitions to it, then places
// references, and finally looks at their attributes or at the users of the block. Definitions must
// be added before place() is called, since the attributes are created there.
class References : public Shapes {
protected:
  References() : door(addBlock(L"Door")) { // the line in the block goes from the base point to (2, 1)
    block(door)->setOrigin({10, 0, 0});
    addLine(door, {10, 0, 0}, {12, 1, 0});
  }

  static KvDbBlockTableRecordPtr block(const KvDbObjectId& id) { return openAs<KvDbBlockTableRecord>(id); }
  KvDbObjectId addBlock(const KvChar* name) {
    return addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), name);
  }
  static KvDbObjectId addLine(const KvDbObjectId& to, const KvGePoint3d& start, const KvGePoint3d& end) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint(start);
    line->setEndPoint(end);
    return block(to)->appendKvDbEntity(line);
  }
  // The text is 10 units wide and starts at the base point.
  void addDefinition(const KvChar* tag, bool isConstant = false) {
    const KvDbAttributeDefinitionPtr definition = text<KvDbAttributeDefinition>();
    // Replaces the position set by text() with the base point of the block.
    definition->setPosition({10, 0, 0});
    definition->setTag(tag);
    definition->setConstant(isConstant);
    block(door)->appendKvDbEntity(definition);
  }
  // The base point of the block lands on `at`: with the door at (5, 5), its line goes from (5, 5)
  // to (7, 6). A null `in` means model space; another block gives nested references.
  template<class T = KvDbBlockReference>
  KvSmartPtr<T> place(const KvDbObjectId& shown, const KvGePoint3d& at = {}, const KvDbObjectId& in = {}) {
    const KvSmartPtr<T> reference = T::createObject();
    reference->setBlockTableRecord(shown);
    reference->setPosition(at);
    block(in.isNull() ? database->getModelSpaceId() : in)->appendKvDbEntity(reference);
    // Follows the appending, so that the reference is already in the database when it receives its
    // attributes.
    KvDbUtils::appendAttributeToBlockRef(reference, shown);
    return reference;
  }
  KvDbMInsertBlockPtr placeGrid() {
    const KvDbMInsertBlockPtr grid = place<KvDbMInsertBlock>(door, {1, 2, 0});
    // The cells start at x = 1, 21 and 41 and at y = 2 and -28. The negative spacing puts the
    // second row below the first.
    grid->setColumns(3);
    grid->setRows(2);
    grid->setColumnSpacing(20);
    grid->setRowSpacing(-30);
    return grid;
  }

  using Ids = std::vector<KvDbObjectId>;
  static Ids usersOf(const KvDbObjectId& id) {
    KvDbObjectIdArray ids;
    openAs<KvDbBlockTableRecord>(id, KvDb::kForRead)->getBlockReferenceIds(ids);
    return {ids.begin(), ids.end()};
  }
  // The pointers keep the attributes open for as long as the result exists.
  static std::vector<KvDbAttributePtr> attributesOf(const KvDbBlockReference* reference) {
    std::vector<KvDbAttributePtr> all;
    for (const KvDbAttributePtr attribute : reference->attributes()) all.push_back(attribute);
    return all;
  }

  KvDbObjectId door;
};
