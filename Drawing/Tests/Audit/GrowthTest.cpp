// A crafted file can contain any number of errors. The audit must not take hours for them.
#include "Blocks/DbBlockReferenceImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockTable.h"
#include "DbDictionary.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "Files.h"
#include "Growth.h"
#include "Layouts/DbLayoutImpl.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "TestDrawing.h"
#include <functional>

namespace {

// Makes drawings with many errors of one kind and checks that the time for them does not grow with
// the square of their number, as it would if a whole list were searched for each: a thousand
// errors in a list of a thousand mean a million steps. The rows of a table pair a name with a
// function that harms the fixture's drawing. The loop at the end makes a new drawing, harms it,
// audits it with fixing on, and compares errors with fixes. Two rows also save and load the
// drawing, which replaces database.
struct ManyErrors : TestDrawing {
  KvDbObjectId newDictionary(const KvChar* key) {
    return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(key, KvDbDictionary::createObject());
  }
  static KvDbObjectId enter(const KvDbObjectId& dictionary, int number, KvDbObject* entry) {
    return openAs<KvDbDictionary>(dictionary)->setAt(KvString().format(L"E%d", number), entry);
  }
  template<class Entity> KvSmartPtr<Entity> draw() {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
    return entity;
  }
};

TEST_F(ManyErrors, takeTimeInStepWithTheirNumber) {
  const struct {
    const char* name;
    std::function<void(int)> harm;
  } kCases[] = {
      {"layouts without a block, also when they are loaded",
       [&](int n) {
         while (n-- > 0)
           implOf<KvDbLayoutImpl>(openAs<KvDbLayout>(database->createLayout(KvString().format(L"%d", n))))
               ->m_PaperSpaceId = {};
         database = throughFile(database, {});
       }},
      {"blocks of one name when they are loaded, some of them listed twice",
       [&](int n) {
         const KvDbObjectId table = database->getBlockTableId();
         while (n-- > 0) {
           // The records are entered under different names and get the common one afterwards.
           // Those with an odd number are listed again, so 10 blocks make 15 entries.
           const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(table, KvString().format(L"B%d", n));
           implOf<KvDbSymbolTableRecordImpl>(openAs<KvDbSymbolTableRecord>(block))->setKeyName(L"Same");
           if (n % 2)
             implOf<KvDbSymbolTableImpl>(openAs<KvDbSymbolTable>(table))->append(openAs<KvDbSymbolTable>(table), block);
         }
         database = throughFile(database, {});
       }},
      {"entries of two dictionaries",
       [&](int n) {
         // The same xrecord is entered in both dictionaries, although an object can name just one
         // owner.
         for (const KvDbObjectId one = newDictionary(L"A"), other = newDictionary(L"B"); n-- > 0;)
           enter(other, n, openAs(enter(one, n, KvDbXrecord::createObject())));
       }},
      {"entries whose owner is an xrecord with many references",
       [&](int n) {
         // The owner takes the key with the full n, and the entries count down from n - 1, so none
         // of them replaces it.
         const KvDbObjectId dictionary = newDictionary(L"A"), owner = enter(dictionary, n, KvDbXrecord::createObject());
         KvResBufPtr references = KvResBuf::newRb(1, L"End");
         while (n-- > 0) {
           const KvResBufPtr next = KvResBuf::newRb(360, dictionary);
           next->setNext(references);
           references = next;
           // The entry stays in the dictionary but names the xrecord as its owner. The xrecord
           // gets n references to that dictionary, so going through them for each of the n entries
           // would take n * n steps.
           KvDbObjectImpl::changeOwner(enter(dictionary, n, KvDbXrecord::createObject()), owner);
         }
         EXPECT_EQ(openAs<KvDbXrecord>(owner)->setFromRbChain(references), eOk);
       }},
      {"layers that are not in their table",
       [&](int n) {
         const KvDbObjectId table = database->getLayerTableId();
         while (n-- > 0) addRecord<KvDbLayerTableRecord>(table, KvString().format(L"L%d", n));
         auto* impl = implOf<KvDbSymbolTableImpl>(openAs<KvDbSymbolTable>(table));
         // Starts at 1, so the first record stays listed. The others still exist, but the table
         // has null ids in their places.
         for (size_t i = 1; i < impl->items().size(); ++i) impl->replaceItem(i, {});
       }},
      {"data of applications that are missing",
       [&](int n) {
         while (n-- > 0) {
           const KvString name = KvString().format(L"A%d", n);
           database->newRegApp(name);
           const KvResBufPtr data = KvResBuf::newRb(1001, name);
           data->setNext(KvResBuf::newRb(1000, L"x"));
           draw<KvDbLine>()->setXData(data);
           // Comes last in the round, as the name must be registered while the data are attached
           // and missing afterwards.
           KvDbSymUtil::getRegAppId(name, database)->erasePermanently();
         }
         implOf<KvDbSymbolTableImpl>(openAs<KvDbSymbolTable>(database->getRegAppTableId()))->needSorting();
       }},
      {"entities that are listed twice",
       [&](int n) {
         // draw() has already listed the line in this block, and appendId() adds the same id
         // again.
         const KvDbBlockTableRecordPtr space = openAs(database->getModelSpaceId());
         while (n-- > 0) implOf<KvDbBlockTableRecordImpl>(space)->appendId(draw<KvDbLine>()->objectId());
       }},
      {"references that their block does not list, and others that it lists",
       [&](int n) {
         const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
         std::vector<KvDbObjectId> references;
         while (n-- > 0) {
           const KvDbBlockReferencePtr reference = draw<KvDbBlockReference>();
           reference->setBlockTableRecord(block);
           references.push_back(reference->objectId());
         }
         // Makes two errors per reference: the block loses the id of a real reference and gets the
         // id of a line instead.
         for (const KvDbObjectId& id : references) {
           KvDbBlockTableRecordImpl::removeReferenceIdFrom(block, id);
           KvDbBlockTableRecordImpl::addReferenceId(openAs<KvDbBlockTableRecord>(block), draw<KvDbLine>()->objectId());
         }
       }},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.name);
    EXPECT_TRUE(isNotQuadratic(6000, [&](int n) {
      database = services.createDatabase();
      // Without this, recording the harm and the repairs for undo would add to the time.
      database->disableUndoRecording(true);
      each.harm(n);
      KvDbAuditInfo audit;
      audit.setFixErrors(true);
      database->auditDatabase(&audit);
      // An audit that is quick because it leaves errors unrepaired fails here.
      EXPECT_EQ(audit.numFixes(), audit.numErrors());
    }));
  }
}

} // namespace
