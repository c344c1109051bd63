// Random work with xrefs that contain and share xrefs, and whose files change. Objects of the host drawing use their
// records. Whatever happens, each of these objects keeps the record with the name that it must have now. An audit finds
// nothing, files contain the same, and undo restores everything. KV_NESTING_ROUNDS sets the number of rounds, and
// KV_NESTING_FIRST the first seed.
#include "DbDimStyleTable.h"
#include "DbIdMapping.h"
#include "DbText.h"
#include "DbUndoFiler.h"
#include "FromEnvironment.h"
#include "Purging.h"
#include "TestXrefs.h"
#include <map>

namespace {

const std::string kFiles[] = {"Deep", "Site", "A", "B"}; // each may contain those before it

const std::string kHostColor = "250";

using State = std::map<std::string, std::string>; // the name of the record in each place

class RandomNesting : public TestXrefs {
protected:
  size_t below(size_t n) { return random() % n; }
  bool chance() { return below(2) == 0; }

  // --- the files

  KvDbTextPtr newText(const KvDbObjectId& blockId) {
    const KvDbTextPtr text = KvDbText::createObject();
    openAs<KvDbBlockTableRecord>(blockId)->appendKvDbEntity(text);
    text->setTextString(KvString().format(L"%d", ++numTexts)); // tells them apart
    return text;
  }

  KvDbTextPtr addText(const KvDbObjectId& blockId, const KvDbObjectId& layerId) {
    const KvDbTextPtr text = newText(blockId);
    EXPECT_EQ(text->setLayer(layerId), eOk);
    return text;
  }

  static KvString versionOf(const KvDbDatabase* drawing) { return KvString().format(L"%d", drawing->getUSERI1()); }

  // The layer "Extra" is not in each version.
  void writeFile(size_t index) {
    const auto color = static_cast<KvInt16>(1 + below(200));
    const KvDbDatabasePtr drawing = newSite(color);
    drawing->setUSERI2(color);
    drawing->setFilename(pathOf(kFiles[index]));
    if (chance())
      addText(drawing->getModelSpaceId(), addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), L"Extra"));
    const KvDbObjectId arrow = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Arrow");
    KvDbObjectId layerId = drawing->getLayerZeroId();
    const auto dims = add<KvDbDimStyleTableRecord>(drawing->getDimStyleTableId(), L"Dims");
    for (size_t inner = 0; inner < index; ++inner) {
      if (below(3) == 0) continue;
      const KvString name = wide(kFiles[inner]);
      attach(drawing, kFiles[inner], below(4) == 0);
      EXPECT_EQ(KvDbXRefMan::load(drawing, name), eOk);
      layerId = KvDbSymUtil::getLayerId(name + L"|Walls", drawing.get());
      const KvDbTextPtr text = addText(drawing->getModelSpaceId(), layerId);
      EXPECT_EQ(text->setLinetype(name + L"|Dashed"), eOk);
      text->setTextStyle(KvDbSymUtil::getTextStyleId(name + L"|Standard", drawing));
      dims->setDimltype(text->linetypeId());
      dims->setDimtxsty(text->textStyle());
    }
    drawing->setUSERI1(++numWritten);
    openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"Dashed", drawing))->setComments(versionOf(drawing));
    addText(arrow, layerId);
    dims->setDimblk(arrow);
    write(kFiles[index], drawing);
  }

  // --- what there is

  std::string nameOf(const KvDbObjectId& id) const {
    const KvDbSymbolTableRecordPtr record = id.openObject();
    EXPECT_TRUE(id.isNull() || !record.isNull());
    if (record.isNull()) return {};
    const std::string name = record->getName().toUtf8();
    if (record->database() == database.get()) return name;
    // Drawings that contain the same xref share its records while it is loaded, unless it is an overlay.
    const KvDbObjectId nested = KvDbXRefManExt::getSymbolTableRecordXrefBlockId(record);
    EXPECT_TRUE(nested.isNull() || !openAs<KvDbBlockTableRecord>(nested)->xrefDatabase()) << name;
    return "own " + name;
  }

  void addUses(State& uses, const std::string& prefix, const KvDbBlockTableRecord* block) const {
    for (const KvDbEntityPtr entity : block->entities()) {
      const KvDbTextPtr text = KvDbText::cast(entity);
      if (text.isNull()) continue;
      const std::string place = prefix + text->textString().toUtf8();
      uses[place + " layer"] = nameOf(text->layerId());
      uses[place + " linetype"] = nameOf(text->linetypeId());
      uses[place + " style"] = nameOf(text->textStyle());
    }
  }

  State state() const {
    State now;
    addUses(now, "", KvDbBlockTableRecordPtr(database->getModelSpaceId().safeOpenObject()));
    const KvDbDimStyleTableRecordPtr own = KvDbSymUtil::getDimStyleId(L"Own", database).safeOpenObject();
    now["dimension linetype"] = nameOf(own->dimltype());
    now["dimension style"] = nameOf(own->dimtxsty());
    now["arrow block"] = nameOf(own->dimblk());
    now["current layer"] = nameOf(database->getCLAYER());
    now["current linetype"] = nameOf(database->getCELTYPE());
    for (const std::string& name : layers()) {
      now["linetype of " + name] = nameOf(layer(wide(name).c_str())->linetypeObjectId());
      now["color of " + name] = std::to_string(layer(wide(name).c_str())->colorIndex());
    }
    for (const std::string& name : kFiles)
      if (const KvDbBlockTableRecordPtr opened = block(name); !opened.isNull() && opened->xrefDatabase())
        addUses(now, "in " + name + std::to_string(opened->xrefDatabase()->getUSERI1()) + " ", opened);
    now["picture"] = picture();
    return now;
  }

  // --- what must be

  bool isXref(const std::string& name) const {
    const KvDbBlockTableRecordPtr opened = block(name);
    return !opened.isNull() && opened->isFromExternalReference();
  }

  static bool isStandIn(const std::string& name) {
    return name.empty() || name == "0" || name == "Continuous" || name == "Standard";
  }

  // After a change, a record keeps its name while its xref exists. If the xref has been bound, the name tells from
  // where it came.
  void expectNamesKept(const State& before, const State& after) const {
    for (const auto& [place, name] : before) {
      if (!after.contains(place)) continue; // in an xref that has been reloaded or unloaded
      const std::string& present = after.at(place);
      // Loaded drawings use their own records of an xref if that is an overlay or not loaded, and new ones instead of
      // those that have been bound alone.
      const bool isInXref = place.starts_with("in ");
      if (isInXref && (name.starts_with("own ") || present.starts_with("own ") || name.find('$') < name.size()))
        continue;
      const bool isOfLayer = place.starts_with("linetype of ") || place.starts_with("color of ");
      const bool isOfHost = name == kHostColor || name.ends_with("|Spare"); // no file has these for a layer
      if (place == "picture" || (isOfLayer && !(isOfHost && database->getVISRETAIN()))) continue;
      const size_t bar = name.find('|');
      if (bar == std::string::npos) {
        EXPECT_TRUE(present == name || (isStandIn(name) && isStandIn(present)))
            << place << ": " << name << " > " << present;
        continue;
      }
      const std::string xref = name.substr(0, bar), own = name.substr(bar + 1);
      const bool isNumbered = present.starts_with(xref + "$") && present.ends_with("$" + own);
      const bool isInEachVersion = own != "Extra" && own.find('$') == std::string::npos; // not those of overlays
      const bool isRight = isXref(xref) ? present == name || (isNumbered && boundAlone.contains(xref)) ||
                                              (!isInEachVersion && isStandIn(present))
                           : block(xref).isNull() ? isStandIn(present)
                                                  : isNumbered || present == own;
      EXPECT_TRUE(isRight || (hasLoadedAll && isStandIn(present))) << place << ": " << name << " > " << present;
    }
  }

  // --- what happens

  KvDbObjectId anyIn(const KvDbObjectId& table) { // a record of any xref
    KvDbObjectIdArray ids;
    for (const std::string& each : namesIn(table))
      if (const KvDbObjectId id = openAs<KvDbSymbolTable>(table)->getAt(wide(each));
          each.find('|') != std::string::npos && id.originalDatabase() == database.get())
        ids.append(id);
    return ids.isEmpty() ? KvDbObjectId() : ids[static_cast<KvUInt32>(below(ids.size()))];
  }

  // Lets objects of the host drawing use the layers of the entities in an xref, and any other records.
  void use(const std::string& name) {
    const KvDbObjectId linetype = anyIn(database->getLinetypeTableId()), style = anyIn(database->getTextStyleTableId()),
                       arrow = anyIn(database->getBlockTableId()), layerId = anyIn(database->getLayerTableId());
    const KvDbBlockTableRecordPtr opened = block(name);
    for (const KvDbEntityPtr entity : opened->entities()) {
      if (chance()) continue;
      const KvDbTextPtr text = newText(database->getModelSpaceId());
      const bool isCopied = entity->layerId().database() == database.get();
      EXPECT_EQ(text->setLayer(entity->layerId()), isCopied ? eOk : eDifferentDatabase);
      if (!linetype.isNull()) kvThrowIfFailed(text->setLinetype(linetype));
      if (!style.isNull()) text->setTextStyle(style);
    }
    const auto own = openAs<KvDbDimStyleTableRecord>(KvDbSymUtil::getDimStyleId(L"Own", database));
    if (!linetype.isNull()) own->setDimltype(linetype);
    if (!style.isNull()) own->setDimtxsty(style);
    if (!arrow.isNull()) own->setDimblk(arrow);
    if (!linetype.isNull()) database->setCELTYPE(linetype);
    if (layerId.isNull()) return;
    database->setCLAYER(layerId);
    openAs<KvDbLayerTableRecord>(layerId)->setColorIndex(250);
    const bool isSpare = !linetype.isNull() && KvDbSymUtil::getSymbolName(linetype).right(6) == L"|Spare";
    if (isSpare) openAs<KvDbLayerTableRecord>(layerId)->setLinetypeObjectId(linetype);
  }

  // A drawing with an xref is refused if the host drawing has an ordinary block of that name, unless it has been loaded
  // before this xref was bound.
  void load(const KvDbBlockTableRecordPtr& opened) const {
    const KvResult result = KvDbXRefMan::load(opened);
    const bool isAnyBound = std::any_of(std::begin(kFiles), std::end(kFiles), [this](const std::string& name) {
      return !block(name).isNull() && !isXref(name);
    });
    EXPECT_TRUE(result == eOk || (result == eDuplicateRecordName && isAnyBound)) << result;
    if (result == eOk) expectDefinitionsOfFile(opened);
  }

  void expectDefinitionsOfFile(const KvDbBlockTableRecord* opened) const {
    const KvDbLinetypeTableRecordPtr dashed =
        KvDbSymUtil::getLinetypeId(opened->getName() + L"|Dashed", database).openObject();
    const KvDbLayerTableRecordPtr walls = layer(opened->getName() + L"|Walls");
    EXPECT_TRUE(dashed.isNull() || dashed->comments() == versionOf(opened->xrefDatabase())); // or bound alone
    EXPECT_TRUE(walls.isNull() || database->getVISRETAIN() ||
                walls->colorIndex() == opened->xrefDatabase()->getUSERI2());
  }

  void eraseBlock(const KvDbBlockTableRecordPtr& opened) {
    KvDbObjectIdArray inserts;
    opened->getBlockReferenceIds(inserts);
    for (const KvDbObjectId& id : inserts)
      if (id.originalDatabase() == database.get()) kvThrowIfFailed(openAs<KvDbBlockReference>(id)->erase());
    opened->getBlockReferenceIds(inserts); // those in loaded drawings
    if (inserts.isEmpty()) kvThrowIfFailed(opened->erase());
  }

  void bindSomeRecords(const std::string& name) {
    boundAlone.insert(name);
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& table : {database->getLayerTableId(), database->getLinetypeTableId()})
      for (const std::string& each : namesIn(table))
        if (each.starts_with(name + "|") && chance()) ids.append(openAs<KvDbSymbolTable>(table)->getAt(wide(each)));
    EXPECT_EQ(KvDbXRefManExt::bindRecords(ids, database), eOk);
  }

  void copyEntities(const KvDbBlockTableRecordPtr& opened) {
    KvDbObjectIdArray ids;
    for (const KvDbEntityPtr entity : opened->entities())
      if (chance()) ids.append(entity->objectId());
    const KvDbIdMappingPtr pairs = KvDbIdMapping::createObject();
    if (!ids.isEmpty()) database->wblockCloneObjects(ids, database->getModelSpaceId(), *pairs, KvDb::kDrcIgnore);
  }

  // Binding an xref also binds the linetypes that the host drawing has given to its layers.
  void noteLinetypesOfOthers() {
    for (const std::string& name : layers()) {
      const std::string linetype = nameOf(layer(wide(name).c_str())->linetypeObjectId());
      const size_t bar = linetype.find('|');
      if (bar != std::string::npos && !name.starts_with(linetype.substr(0, bar + 1)))
        boundAlone.insert(linetype.substr(0, bar));
    }
  }

  void mergeAllAgain() const {
    for (const std::string& name : kFiles)
      if (const KvDbBlockTableRecordPtr opened = block(name); !opened.isNull() && opened->xrefDatabase()) {
        opened->xrefDatabase()->restoreOriginalXrefSymbols();
        opened->xrefDatabase()->restoreForwardingXrefSymbols();
      }
  }

  void change(const std::string& name) {
    const size_t what = below(20);
    log += " " + name + std::to_string(what);
    hasUsed = hasLoadedAll = false;
    const KvDbBlockTableRecordPtr opened = block(name);
    if (opened.isNull()) return load(attach(database, name).safeOpenObject(KvDb::kForWrite));
    if (!opened->isFromExternalReference()) return;
    if (!opened->xrefDatabase()) return load(opened);
    hasUsed = what < 4;
    hasLoadedAll = what == 11;
    switch (what) {
    case 0:
    case 1:
    case 2:
    case 3: use(name); break;
    case 4:
      noteLinetypesOfOthers();
      bindSomeRecords(name);
      break;
    case 5: KvDbXRefMan::unload(opened); break;
    case 6: (void)KvDbXRefMan::detach(opened); break;
    case 7:
      noteLinetypesOfOthers();
      EXPECT_EQ(KvDbXRefMan::bind(opened, below(3) == 0), eOk);
      break;
    case 8: database->setVISRETAIN(!database->getVISRETAIN()); break;
    case 9: eraseBlock(opened); break;
    case 10: KvDbXRefManExt::purgeUnreferencedXrefs(database); break;
    case 11: (void)KvDbXRefMan::loadAll(database, false); break;
    case 12:
      opened->setName(L"Renamed");
      (void)state();
      mergeAllAgain();
      opened->setName(wide(name));
      break;
    case 13: copyEntities(opened); break;
    case 14: database->insert(L"Part", services.readFile(pathOf(name))); break;
    case 15: purgeAll(database, chance()); break;
    default: KvDbXRefMan::unload(opened); load(opened);
    }
  }

  void copyWhole() {
    const KvDbWriteOptions formats[] = {{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}};
    const size_t format = below(std::size(formats) + 1);
    log += " copy" + std::to_string(format);
    database = format == std::size(formats) ? database->wblock() : throughFile(database, formats[format]);
    database->setFilename(pathOf("plan"));
  }

  void run(unsigned seed) {
    random.seed(seed);
    kvdbSetDiffUndoEnabled(seed % 3 == 0);
    log.clear();
    boundAlone.clear();
    database = services.createDatabase();
    database->setFilename(pathOf("plan"));
    for (size_t i = 0; i < std::size(kFiles); ++i) writeFile(i);
    database->setDIMSTYLE(addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), L"Own"));
    database->setVISRETAIN(chance());
    std::vector<State> states{state()};
    for (int i = 0; i < 30 && !HasFailure(); ++i) {
      const size_t what = below(8);
      if (what == 0) {
        copyWhole();
        const State read = state();
        expectNamesKept(states.back(), read);
        states = {read};
      } else if (what == 1 && states.size() > 1) {
        log += " undo";
        database->undo();
        states.pop_back();
        EXPECT_EQ(state(), states.back());
      } else {
        if (below(3) == 0) writeFile(below(std::size(kFiles)));
        startChangedStep(database);
        change(kFiles[below(std::size(kFiles))]);
        states.push_back(state());
        if (!hasUsed) expectNamesKept(states.end()[-2], states.back());
      }
      expectSound(database);
    }
    if (!HasFailure()) expectUndoneAndRedone(states, [this] { return state(); });
  }

  std::mt19937 random;
  std::string log;
  KvInt16 numWritten = 0;
  int numTexts = 0;
  Names boundAlone;          // the xrefs of which single records have been bound
  bool hasLoadedAll = false; // one drawing may have lost a nested xref, which another one has brought again
  bool hasUsed = false;      // whether the last change has given objects of the host drawing other records
};

TEST_F(RandomNesting, keepsWhatTheHostDrawingUses) {
  const auto first = static_cast<unsigned>(fromEnvironment("KV_NESTING_FIRST", 0)),
             rounds = static_cast<unsigned>(fromEnvironment("KV_NESTING_ROUNDS", 12));
  for (unsigned seed = first; seed < first + rounds && !HasFailure(); ++seed) {
    EXPECT_NO_THROW(run(seed));
    EXPECT_FALSE(HasFailure()) << "seed " << seed << log;
  }
  kvdbSetDiffUndoEnabled(false);
}

} // namespace
