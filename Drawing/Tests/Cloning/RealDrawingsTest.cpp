// Copies of drawings that other programs wrote.
#include "RealDrawings.h"

#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbField.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "Ge/KvGeMatrix3d.h"
#include "XRefMan.h"
#include <functional>
#include <map>
#include <set>

namespace {

// The number of displayed entities of each class, and of each attribute value. An anonymous block "*E" contains
// entities that could not be transformed, so only its contents are counted.
using Contents = std::map<std::string, int>;

void addContents(Contents& contents, const KvDbObjectId& blockId, int depth = 0) {
  constexpr int kDeepest = 20;
  const KvDbBlockTableRecordPtr block = blockId.openObject();
  if (block.isNull() || depth > kDeepest) return;
  for (const KvDbEntityPtr entity : block->entities()) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity);
    const KvDbObjectId shown = reference.isNull() ? KvDbObjectId() : reference->blockTableRecord();
    if (KvDbSymUtil::getSymbolName(shown).left(2) != L"*E") ++contents[entity->isA()->name().toUtf8()];
    if (reference.isNull()) continue;
    for (const KvDbAttributePtr attribute : reference->attributes())
      ++contents["attribute " + attribute->textString().toUtf8()];
    addContents(contents, shown, depth + 1);
  }
}

Contents contentsOf(const KvDbDatabase* drawing) {
  Contents contents;
  addContents(contents, drawing->getModelSpaceId());
  return contents;
}

// The classes and names of the table and multileader styles.
std::set<std::string> stylesOf(const KvDbDatabase* drawing) {
  std::set<std::string> names;
  for (const KvDbObjectId& id :
       {drawing->getTableStyleDictionaryId(false), drawing->getMLeaderStyleDictionaryId(false)})
    if (const KvDbDictionaryPtr styles = id.openObject(); !styles.isNull())
      for (const KvDbDictionaryIterator& entry : *styles)
        names.insert(entry.objectId().objectClass()->name().toUtf8() + " " +
                     KvString(entry.name()).makeUpper().toUtf8());
  return names;
}

KvDbObjectId addReference(const KvDbDatabasePtr& drawing, const KvDbObjectId& block) {
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(block);
  return KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))
      ->appendKvDbEntity(reference);
}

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
  const RealDrawing* real = nullptr;
  struct Operation {
    const char* name;
    int addedReferences;
    std::function<KvDbDatabasePtr(const KvDbDatabasePtr&)> run;
  };
  const Operation operations[] = {
      {"purge", 0,
       [](const KvDbDatabasePtr& source) {
         purge(source);
         return source;
       }},
      {"wblock", 0, [](const KvDbDatabasePtr& source) { return source->wblock(); }},
      {"insert", 1,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         addReference(host, host->insert(L"Inserted", source));
         return host;
       }},
      {"insert transformed", 0,
       [&](const KvDbDatabasePtr& source) {
         const KvDbDatabasePtr host = services.createDatabase();
         host->insert(KvGeMatrix3d::translation({1, 2, 3}), source);
         return host;
       }},
      {"attach and bind", 1, [&](const KvDbDatabasePtr&) {
         const KvDbDatabasePtr host = services.createDatabase();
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
        const KvDbDatabasePtr source = services.readFile(streamOf(drawing.bytes()).get());
        Contents expected = contentsOf(source);
        const std::set<std::string> styles = stylesOf(source);
        const KvUInt32 numFields = kvdbGetFieldIds(source).size();
        if (operation.addedReferences) ++expected["AcDbBlockReference"];
        const KvDbDatabasePtr copy = operation.run(source);
        EXPECT_EQ(contentsOf(copy), expected);

        services.warnings.clear();
        const KvDb::DwgVersion version = std::max(source->originalFileVersion(), KvDb::vAC15);
        const KvDbDatabasePtr saved = throughFile(copy, {source->originalFileType(), version});
        const auto isNamed = [&](const std::string& what) {
          return std::ranges::any_of(services.warnings, [&](const auto& warning) {
            return warning.second.find(KvString::fromUtf8(what)) >= 0;
          });
        };
        Contents left = contentsOf(saved);
        for (const auto& [what, count] : expected) EXPECT_TRUE(left[what] == count || isNamed(what)) << what;
        if (std::string_view(operation.name).starts_with("insert")) {
          EXPECT_EQ(stylesOf(saved), styles);
        }
        if (numFields > 0 && copy != source && !kvdbGetFieldIds(copy).isEmpty()) {
          EXPECT_FALSE(kvdbGetFieldIds(saved).isEmpty());
        }
      }
}
