// Copies of drawings that other programs wrote.
#include "RealDrawings.h"

#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbField.h"
#include "DbIdMapping.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DwgProxyFiler.h"
#include "Ge/KvGeMatrix3d.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferencedIds.h"
#include "ResBuf.h"
#include "XRefMan.h"
#include <functional>
#include <map>
#include <set>

namespace {

// The number of displayed entities of each class, of each attribute value, and of what they and the objects that they
// own refer to. An anonymous block "*E" contains entities that could not be transformed, so only its contents are
// counted.
using Contents = std::map<std::string, int>;

// Proxies are counted under the names of their own classes.
std::string classOf(const KvDbObject* object) {
  // For a proxy, isA() gives the class of the proxy itself, so proxies for different classes would
  // share one entry and a lost one could be hidden by another. isA() is still the fallback when
  // the proxy data names no class.
  const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(object)->getProxyStuff();
  return (stuff && !stuff->representedClass.isNull() ? stuff->representedClass->name() : object->isA()->name())
      .toUtf8();
}

// Soft pointers may lead to what has not been copied.
void addReferences(Contents& contents, const KvDbObject* user, const std::string& entity) {
  // Hard pointers and both kinds of ownership pass, as long as their target is not erased.
  const auto isCounted = [&](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    return kind != KvDb::kSoftPointerRef && !id.isErased();
  };
  for (const KvDbObjectId& id : kvdbReferencedIds(user, isCounted)) {
    const KvDbObjectPtr object = id.openObject();
    if (object.isNull()) continue;
    // The key holds the class of the displayed entity, that of the direct user and that of the
    // target. If an entity of class A owns a B that points to a C, this gives "A > A > B" and "A >
    // B > C".
    ++contents[entity + " > " + classOf(user) + " > " + classOf(object)];
    // Only objects owned by the user are followed. Targets of pointers, such as layers, are
    // counted but not entered, which keeps the recursion inside the entity.
    if (object->ownerId() == user->objectId()) addReferences(contents, object, entity);
  }
  // Group 1005 of xdata holds a handle instead of an id. It counts if it leads to an unerased
  // object in the user's own database, so handles that a copy left untranslated can show up as a
  // smaller number. Handles of owned objects go into the same entry as those of the entity.
  for (KvResBufPtr item = user->xData(); !item.isNull(); item = item->next())
    if (item->restype() == 1005 && !user->database()->getKvDbObjectId(item->getHandle()).isErased())
      ++contents[entity + " > handles"];
}

void addContents(Contents& contents, const KvDbObjectId& blockId, int depth = 0) {
  // Blocks at depths 0 to 20 are counted and deeper ones are ignored, so blocks that contain each
  // other cannot cause endless recursion.
  constexpr int kDeepest = 20;
  const KvDbBlockTableRecordPtr block = blockId.openObject();
  if (block.isNull() || depth > kDeepest) return;
  for (const KvDbEntityPtr entity : block->entities()) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity);
    const KvDbObjectId shown = reference.isNull() ? KvDbObjectId() : reference->blockTableRecord();
    // A reference to a block such as "*E12" is skipped here, but its attributes and the entities
    // of its block are still counted below.
    if (KvDbSymUtil::getSymbolName(shown).left(2) != L"*E") {
      ++contents[classOf(entity)];
      addReferences(contents, entity, classOf(entity));
    }
    if (reference.isNull()) continue;
    // The text is part of the key, so an attribute whose value changed is missed just like one
    // that was lost.
    for (const KvDbAttributePtr attribute : reference->attributes())
      ++contents["attribute " + attribute->textString().toUtf8()];
    // Contents are counted once per reference: a block with three lines that is shown twice adds
    // six lines.
    addContents(contents, shown, depth + 1);
  }
}

Contents contentsOf(const KvDbObjectId& block) {
  Contents contents;
  addContents(contents, block);
  return contents;
}

// Looks at the first entity of model space alone, so it suits the operations marked makesBlock,
// which append one reference to a new drawing.
KvDbObjectId blockOfOnlyReference(const KvDbDatabase* drawing) {
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
  return KvDbBlockReferencePtr(model->newIterator()->entity())->blockTableRecord();
}

// The classes and names of the table and multileader styles.
std::set<std::string> stylesOf(const KvDbDatabase* drawing) {
  // Names are put in upper case, so a mere change of case is no difference. The class is included
  // to notice a style that comes back as another class. A drawing without one of the dictionaries
  // simply adds no names.
  std::set<std::string> names;
  for (const KvDbObjectId& id :
       {drawing->getTableStyleDictionaryId(false), drawing->getMLeaderStyleDictionaryId(false)})
    if (const KvDbDictionaryPtr styles = id.openObject(); !styles.isNull())
      for (const KvDbDictionaryIterator& entry : *styles)
        names.insert(entry.objectId().objectClass()->name().toUtf8() + " " +
                     KvString(entry.name()).makeUpper().toUtf8());
  return names;
}

KvDbObjectIdArray entitiesOf(const KvDbDatabase* drawing) {
  KvDbObjectIdArray ids;
  for (const KvDbObjectId& id : KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject())->ids())
    ids.append(id);
  return ids;
}

KvUInt32 numGroupsIn(const KvDbDatabase* drawing) {
  const KvDbDictionaryPtr groups = drawing->getGroupDictionaryId(false).openObject();
  return groups.isNull() ? 0 : groups->numEntries();
}

KvDbObjectId addReference(const KvDbDatabasePtr& drawing, const KvDbObjectId& block) {
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(block);
  return KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))
      ->appendKvDbEntity(reference);
}

// The symbol table records are first gathered as candidates. KvDbDatabase::purge() then takes
// those still in use out of the array, and what remains must be erasable.
void purge(KvDbDatabase* drawing) {
  KvDbObjectIdArray unused;
  for (const KvDbObjectId& table : {drawing->getLayerTableId(), drawing->getLinetypeTableId(),
                                    drawing->getTextStyleTableId(), drawing->getBlockTableId()})
    for (const KvDbObjectId& id : KvDbSymbolTablePtr(table.safeOpenObject())->ids()) unused.append(id);
  drawing->purge(unused);
  for (const KvDbObjectId& id : unused) EXPECT_EQ(id.safeOpenObject(KvDb::kForWrite)->erase(), eOk);
}

} // namespace

TEST_F(RealDrawings, loseNothingWithoutAWarningWhenTheyAreCopied) {
  // Set before each run, because "attach and bind" needs the path of the file while run() is given
  // just the database.
  const RealDrawing* real = nullptr;
  struct Operation {
    const char* name;
    bool makesBlock; // to which the copy has a single reference
    std::function<KvDbDatabasePtr(const KvDbDatabasePtr&)> run;
  };
  const Operation operations[] = {
      {"purge", false,
       [](const KvDbDatabasePtr& source) {
         // Purges in place and returns the source itself, so the expected contents have to be
         // taken before the operation runs.
         purge(source);
         return source;
       }},
      {"wblock", false, [](const KvDbDatabasePtr& source) { return source->wblock(); }},
      {"wblock of model space", false,
       [](const KvDbDatabasePtr& source) { return source->wblock(source->getModelSpaceId()); }},
      {"wblock of a block", false,
       [](const KvDbDatabasePtr& source) { return source->wblock(source->insert(L"Whole", source)); }},
      {"wblock of entities", false,
       [](const KvDbDatabasePtr& source) { return source->wblock(entitiesOf(source), KvGePoint3d()); }},
      {"wblock into a drawing", false,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         // With kDrcIgnore, a record whose name the host already has stays as it is in the host,
         // and the copies use that one. The counts go by class and not by identity, so this does
         // not disturb them.
         source->wblock(host, entitiesOf(source), KvGePoint3d(), KvDb::kDrcIgnore);
         return host;
       }},
      {"paste", false,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         source->wblockCloneObjects(entitiesOf(source), host->getModelSpaceId(), *KvDbIdMapping::createObject(),
                                    KvDb::kDrcIgnore);
         return host;
       }},
      {"insert", true,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         // insert() yields just a block definition. The reference puts it into model space, where
         // blockOfOnlyReference() finds it.
         addReference(host, host->insert(L"Inserted", source));
         return host;
       }},
      {"insert a block", true,
       [&](const KvDbDatabasePtr& source) {
         // Makes a block of the source's own model space inside the source, which the other
         // overload of insert() can then fetch by name.
         source->insert(L"Whole", source);
         const KvDbDatabasePtr host = services.createDatabase();
         addReference(host, host->insert(L"Whole", L"Whole", source));
         return host;
       }},
      {"insert transformed", false,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         // Puts the entities straight into model space. The counts contain no coordinates, so the
         // shift needs no correction in the expectations.
         host->insert(KvGeMatrix3d::translation({1, 2, 3}), source);
         return host;
       }},
      {"attach and bind", true, [&](const KvDbDatabasePtr&) {
         const KvDbDatabasePtr host = services.createDatabase();
         // The drawing is attached from its file, not from the database that was read for the
         // comparison.
         const KvString path = KvString::fromUtf8(real->path.string());
         const KvDbObjectId block = KvDbXRefManExt::addNewXRefDefBlock(host, path, L"Attached", false)->objectId();
         addReference(host, block);
         EXPECT_EQ(KvDbXRefMan::load(host, L"Attached"), eOk);
         EXPECT_EQ(KvDbXRefMan::bind(KvDbBlockTableRecordPtr(block.safeOpenObject(KvDb::kForWrite)), true), eOk);
         return host;
       }}};
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension))
      for (const Operation& operation : operations) {
        SCOPED_TRACE(drawing.name + ", " + operation.name);
        real = &drawing;
        // Read anew for each operation, because some of them, such as "purge" and "insert a
        // block", change the source.
        const KvDbDatabasePtr source = services.readFile(streamOf(drawing.bytes()).get());
        const Contents expected = contentsOf(source->getModelSpaceId());
        const std::set<std::string> styles = stylesOf(source);
        const KvUInt32 numFields = kvdbGetFieldIds(source).size(), numGroups = numGroupsIn(source);
        // Called for the copy and again for the saved copy. Its parameter hides the loop variable
        // of the same name.
        const auto expectAllIn = [&](const KvDbDatabase* drawing) {
          Contents left = contentsOf(operation.makesBlock ? blockOfOnlyReference(drawing) : drawing->getModelSpaceId());
          for (const auto& [what, count] : expected) {
            // A warning excuses a loss if its text before the first '(' occurs anywhere in the
            // key. "Foo(2A)" would excuse "Foo" as well as "Line > Line > Foo".
            const auto names = [&](const auto& warning) { // it begins with the class
              const std::string text = warning.second.toUtf8();
              return what.find(text.substr(0, text.find('('))) != what.npos;
            };
            // left[what] also adds a missing key with the count 0. After the loop, left holds all
            // expected keys, and the comparison of sizes below fails exactly when the copy has a
            // key that was not expected.
            EXPECT_TRUE(left[what] == count || std::ranges::any_of(services.warnings, names))
                << what << ": " << left[what] << " of " << count;
          }
          EXPECT_EQ(left.size(), expected.size()) << "there is more than before";
          const std::string_view name = operation.name; // the other ways take single objects
          if (name == "wblock" || name == "insert" || name == "insert transformed" || name == "attach and bind") {
            EXPECT_EQ(numGroupsIn(drawing), numGroups);
          }
        };
        // Warnings from reading the file must not excuse losses in the copy. They are not cleared
        // again before saving, since what the operation lost is missing from the saved file too.
        services.warnings.clear();
        const KvDbDatabasePtr copy = operation.run(source);
        expectAllIn(copy);

        // Drawings from before vAC15 are saved as vAC15, later ones in their own version.
        const KvDb::DwgVersion version = std::max(source->originalFileVersion(), KvDb::vAC15);
        const KvDbDatabasePtr saved = throughFile(copy, {source->originalFileType(), version});
        expectAllIn(saved);
        // The sets must be equal, so a style that was added fails as well as one that was lost.
        if (std::string_view(operation.name).starts_with("insert")) {
          EXPECT_EQ(stylesOf(saved), styles);
        }
        // Fields may get lost in the operation itself, but if the copy has some, saving must not
        // drop them all. Their number is not compared.
        if (numFields > 0 && copy != source && !kvdbGetFieldIds(copy).isEmpty()) {
          EXPECT_FALSE(kvdbGetFieldIds(saved).isEmpty());
        }
      }
}
