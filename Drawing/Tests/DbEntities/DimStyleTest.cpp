// The styles in the entity module: those of dimensions, multilines, leaders and tables.
#include "TestReferences.h"
#include "CoreOnlyDrawing.h"
#include "DbDictionary.h"
#include "DbDwgClassMap.h"
#include "DbEntityExtensions.h"
#include "DbLinetypeTableRecord.h"
#include "DbMlineStyle.h"
#include "DbStubFactory.h"
#include "DbSymUtl.h"
#include "DbTableStyle.h"
#include "DbTextStyleTableRecord.h"
#include "DbErrorInvalidSysvar.h"
#include "Files.h"
#include "KvRxModule.h"
#include "KvScopedValue.h"
#include "SaveAndLoad.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "ValueList.h"

class ModuleStyles : public References {
protected:
  ~ModuleStyles() override { asserted("Invalid Execution"); } // for the first invalid value in the process
  KvDbDimStyleTableRecordPtr addStyle(const KvChar* name) {
    return openAs<KvDbDimStyleTableRecord>(addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), name));
  }
  // All variables differ from their defaults, and most of them from their neighbours.
  KvDbDimStyleTableRecordPtr unusualStyle(const KvChar* name) {
    const KvDbDimStyleTableRecordPtr style = addStyle(name);
    // Goes to the implementation, whose setters take values that those of the record refuse;
    // setDimtxt(0) further down is an example.
    KvDimensionInfo& values = *writing<KvDbDimStyleTableRecordImpl>(style);
// Expands to one setter for each variable in the list, so a new variable takes part in the
// comparisons below without a change here.
#define KV_DIM(N, T, Dxf, ...) values.setDim##N(otherThan(values.dim##N(), Dxf));
#include "Variables/DimensionVariables.def"
    return style;
  }
  // Derives a value from the DXF code of the variable: 41 gives 51 and 42 gives 52. Codes a
  // hundred apart coincide, as 141 gives 51 too. Flags are inverted, strings hold the code itself,
  // and ids are chosen to suit: a text style for 340, a linetype above 344, otherwise the block
  // `door`.
  template<class T> T otherThan(const T& value, int code) {
    if constexpr (std::is_same_v<T, bool>)
      return !value;
    else if constexpr (std::is_same_v<T, KvString>)
      return KvString().format(L"%d", code);
    else if constexpr (std::is_same_v<T, KvCmColor>) {
      KvCmColor color;
      // Odd codes give an indexed colour and even ones a true colour, so that both kinds pass
      // through the filers: 177 becomes index 3, and 176 becomes RGB 1, 2, 176.
      code % 2 ? color.setColorIndex(3) : color.setRGB(1, 2, KvUInt8(code));
      return color;
    } else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
      return code == 340 ? database->getTextStyleStandardId() : code > 344 ? database->getLinetypeContinuousId() : door;
    else
      return T(10 + code % 100);
  }
};

TEST_F(ModuleStyles, ofANewDrawingAreThereAndCurrent) {
  for (const auto& [measurement, name, arrow] :
       {std::tuple{KvDb::kEnglish, L"Standard", 0.18}, {KvDb::kMetric, L"ISO-25", 2.5}}) {
    const KvDbDatabasePtr drawing = services.createDatabase(true, measurement);
    const auto style = openAs<KvDbDimStyleTableRecord>(drawing->getDIMSTYLE(), KvDb::kForRead);
    EXPECT_EQ(style->getName(), name);
    EXPECT_EQ(style->dimasz(), arrow);
    EXPECT_EQ(KvDbObjectId(style->dimtxsty()), drawing->getTEXTSTYLE());
    EXPECT_EQ(KvDbSymUtil::dimStyleStandardId(drawing), style->objectId());
    EXPECT_EQ(drawing->getDimStyleStandardId(), style->objectId());
    const auto lines = openAs<KvDbMlineStyle>(drawing->getCMLSTYLE(), KvDb::kForRead);
    EXPECT_EQ(lines->elementAt(1).offset, -0.5);
    EXPECT_EQ(lines->elementAt(1).linetypeId, drawing->getLinetypeByLayerId());
    EXPECT_EQ(openAs<KvDbTableStyle>(drawing->getCTABLESTYLE(), KvDb::kForRead)->name(), L"Standard");
    EXPECT_EQ(drawing->getCMLEADERSTYLE().objectClass()->name(), L"AcDbMLeaderStyle");
    // These handles are the same in both kinds of drawing, whatever the measurement.
    EXPECT_EQ(KvUInt64(drawing->getDimStyleTableId().getHandle()), 10u);
    EXPECT_EQ(KvUInt64(drawing->getLinetypeByBlockId().getHandle()), 20u);
    // What is set up while a drawing is created must not be offered to the user as a step to undo.
    EXPECT_FALSE(drawing->hasUndo());
  }
}

TEST_F(KvTestHost, aDrawingOfTheCoreOnlyDoesWithoutTheModule) {
  const KvDbDatabasePtr drawing = newCoreOnlyDrawing();
  EXPECT_TRUE(drawing->tablestyle().isNull() && drawing->mleaderstyle().isNull());
  EXPECT_TRUE(drawing->getDimStyleTableId().isNull() && drawing->getDimStyleStandardId().isNull());
  // Without the module the dictionary cannot be made, so asking for its creation throws, while
  // merely looking for it gives null.
  EXPECT_THROW(drawing->getMLStyleDictionaryId(true), KvError);
  EXPECT_TRUE(drawing->getMLStyleDictionaryId(false).isNull());
  // The class of lines comes with the entity module, so a null description shows that the module
  // has not been loaded.
  EXPECT_EQ(KvDbLine::desc(), nullptr);
}

TEST_F(KvTestHost, anyOtherDrawingSaysThatTheModuleIsMissing) {
  // replaces the module in the file
  kvrxRegisterStaticModule("QX_DbEntities", [](void**) -> KvRxModule* { return nullptr; });
  KvStaticRxObject<KvDbHostAppServices> host;
  KvString description;
  try {
    host.createDatabase();
  } catch (const KvError_FileNotFound& error) {
    // If nothing is thrown, `description` stays empty and the search for the module name below
    // fails.
    description = error.description();
  }
  EXPECT_GE(description.find(L"QX_DbEntities"), 0) << description.toUtf8();
  // A drawing of the core alone can still be made while the module is not to be had.
  EXPECT_FALSE(newCoreOnlyDrawing()->getModelSpaceId().isNull());
  // Takes the replacement away again. The next drawing then succeeds, so the failure before is not
  // remembered.
  kvrxRegisterStaticModule("QX_DbEntities", nullptr);
  EXPECT_FALSE(host.createDatabase()->getDimStyleTableId().isNull());
}

TEST_F(ModuleStyles, thatAreErasedComeBackWhenAskedFor) {
  // Both getters have the same signature, so one loop serves for the two kinds of style.
  for (const auto ask : {&KvDbDatabase::tablestyle, &KvDbDatabase::mleaderstyle})
    for (const bool withDictionary : {false, true}) {
      const KvDbObjectId old = (database->*ask)();
      EXPECT_EQ((database->*ask)(), old);
      // Either the style alone is erased or the dictionary that owns it. In both cases the getter
      // has to make a new style, and in the second a place for it as well.
      EXPECT_EQ(openAs(withDictionary ? openAs(old)->ownerId() : old)->erase(), eOk);
      const KvDbObjectId made = (database->*ask)();
      EXPECT_TRUE(made != old && !made.isErased());
    }
  EXPECT_EQ(openAs(database->getMLStyleDictionaryId(false))->erase(), eOk);
  // The multiline style is made again together with its dictionary, and with its two elements
  // rather than empty.
  EXPECT_EQ(openAs<KvDbMlineStyle>(KvDbSymUtil::MLineStyleStandardId(database))->numElements(), 2);
}

TEST_F(ModuleStyles, thatStoodInGiveWayAfterUndoAndAbort) {
  for (const auto ask : {&KvDbDatabase::tablestyle, &KvDbDatabase::mleaderstyle})
    for (const bool withDictionary : {false, true})
      for (const bool aborts : {false, true}) {
        // Both ids are remembered before the erasure, because the later checks compare with them
        // after the change has been taken back.
        const KvDbObjectId old = (database->*ask)(), dictionary = old->ownerId();
        aborts ? database->startTransaction() : database->startUndoRecord();
        EXPECT_EQ(openAs(withDictionary ? dictionary : old)->erase(), eOk);
        // The getter makes a substitute inside the same step, so that taking the step back has to
        // remove the substitute and revive the former style.
        EXPECT_NE((database->*ask)(), old);
        aborts ? database->abortTransaction() : database->undo();
        EXPECT_EQ((database->*ask)(), old) << withDictionary << aborts;
        // It is not enough that the former style is alive: its dictionary must list it under its
        // name, and the root must list that dictionary, or a reader that goes by name would still
        // find the substitute or nothing.
        EXPECT_EQ(openAs<KvDbDictionary>(dictionary)->getAt(L"Standard"), old);
        EXPECT_TRUE(openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->has(dictionary));
      }
}

TEST_F(ModuleStyles, ofDimensionsComeBackFromEveryFilerAndVersion) {
  const KvDbDimStyleTableRecordPtr original = unusualStyle(L"Odd");
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage})
    EXPECT_TRUE(sameObjects(original, roundTrip(original, {via})));
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : kFileVersions) {
      // This version does not hold all variables and is checked separately after the loop.
      if (version == KvDb::vAC12) continue;
      // A new style is made for each round and erased at the end of it, so that the name "Saved"
      // is free again. Because its name differs from that of `original`, the two are compared
      // variable by variable.
      const KvDbDimStyleTableRecordPtr loaded = saveAndLoad(unusualStyle(L"Saved"), {via, version});
#define KV_DIM(N, ...) EXPECT_TRUE(loaded->dim##N() == original->dim##N()) << #N << ", " << (Way{via, version});
#include "Variables/DimensionVariables.def"
      // No extension dictionary may be left on the style after loading, whichever version it came
      // through.
      EXPECT_TRUE(loaded->extensionDictionary().isNull());
      EXPECT_EQ(loaded->erase(), eOk);
    }
  const KvDbDimStyleTableRecordPtr oldest = roundTrip(original, {Via::kDxf, KvDb::vAC12});
  EXPECT_EQ(KvDbObjectId(oldest->dimblk2()), door);
  EXPECT_EQ(oldest->dimgap(), original->dimgap());
  // The original has at least 10 here, as otherThan gives no smaller number, so 4 shows that the
  // oldest format did not carry the value.
  EXPECT_EQ(oldest->dimdec(), 4);
  for (const Via via : {Via::kDwg, Via::kPage}) {
    const auto table = openAs<KvDbDimStyleTable>(database->getDimStyleTableId());
    // The table has to find the style under its name with the same id after the trip.
    EXPECT_EQ(roundTrip(table, {via})->getAt(L"Odd"), original->objectId());
  }
}

TEST_F(ModuleStyles, ofMultilinesComeBackFromEveryFilerAndVersion) {
  const KvDbMlineStylePtr style = openAs<KvDbMlineStyle>(database->getCMLSTYLE());
  KvCmColor red;
  red.setColorIndex(1);
  style->setDescription(L"A wall");
  // Elements are kept by descending offset and addElement returns the position. Offset 0 goes to
  // position 1, ahead of -0.5, and offset 2 goes to the front, position 0.
  EXPECT_EQ(style->addElement(0, red, addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Axis")), 1);
  EXPECT_EQ(style->addElement(2, red, database->getLinetypeByBlockId()), 0);
  // An id that is not a linetype is refused, so the style still has the elements added above when
  // it is compared.
  EXPECT_EQ(errorCodeOf([&] { style->addElement(1, red, door); }), eWrongClass);
  for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(style, roundTrip(style, way))) << way;
  for (const Via via : {Via::kDwg, Via::kDxf}) EXPECT_TRUE(sameObjects(style, roundTrip(style, {via, KvDb::vAC15})));
}

TEST_F(ModuleStyles, andReferencesPassThroughWholeFiles) {
  addDefinition(L"NUMBER");
  placeGrid();
  // Gives the block `door` a user that is not a block reference, so that the id in a style is
  // translated on reading as well.
  addStyle(L"LARGE")->setDimblk(door);
  for (const KvDb::DwgVersion version : kDxfVersions) {
    SCOPED_TRACE(version);
    const KvDbDatabasePtr read = throughFile(database, {KvDb::kDxf, version});
    EXPECT_TRUE(version == KvDb::vAC12 || services.warnings.empty()); // AC1009 does not support objects
    // Emptied after each version, so that the warnings of one do not count against the next.
    services.warnings.clear();
    const KvDbObjectId shown = KvDbSymUtil::getBlockId(L"Door", read);
    EXPECT_EQ(KvDbObjectId(openAs<KvDbDimStyleTableRecord>(KvDbSymUtil::getDimStyleId(L"LARGE", read))->dimblk()),
              shown);
    // The grid is the one reference to the block; a second would mean that reading had doubled it.
    EXPECT_EQ(usersOf(shown).size(), 1u);
    const auto grid = openAs<KvDbMInsertBlock>(usersOf(shown).at(0));
    EXPECT_TRUE(grid->columns() == 3 && attributesOf(grid).size() == 1);
    for (const KvDbObjectId& current :
         {read->getDIMSTYLE(), read->getCMLSTYLE(), read->tablestyle(), database->getCTABLESTYLE()})
      EXPECT_FALSE(current.isErased());
  }
  // The loop gave no such warning for an unchanged table style. Once the style holds something of
  // its own, its loss in DXF is reported, and reported once.
  openAs<KvDbTableStyle>(database->tablestyle())->setDescription(L"Mine");
  fileOf(database, {KvDb::kDxf});
  EXPECT_EQ(services.warnings.size(), 1u) << "that it is left out";
}

TEST_F(ModuleStyles, giveTheirValuesToTheHeaderAllOrNone) {
  const KvDbDimStyleTableRecordPtr style = addStyle(L"Large");
  // Fills the style with the present values of the header, so that the two changed below are the
  // ones that matter.
  database->getDimstyleData(style);
  style->setDimasz(5);
  EXPECT_THROW(style->setDimtxt(0), KvError_InvalidSysvarValue);
  writing<KvDbDimStyleTableRecordImpl>(style)->setDimtxt(0); // as in a damaged file
  database->startUndoRecord();
  EXPECT_THROW(database->setDimstyleData(style->objectId()), KvError_InvalidSysvarValue);
  // The size 5 was valid, yet the header still has 0.18: the values are checked before the first
  // of them is taken over, so a bad one leaves the header untouched.
  EXPECT_EQ(database->dimasz(), 0.18);
  style->setDimtxt(7);
  database->setDimstyleData(style->objectId());
  database->setDIMSTYLE(style->objectId());
  EXPECT_TRUE(database->dimasz() == 5 && database->dimtxt() == 7);
  // The same wrong id is refused in two ways: as an invalid value of a variable here, and as an
  // object of the wrong class by setDimstyleData.
  EXPECT_THROW(database->setDIMSTYLE(door), KvError_InvalidSysvarValue);
  EXPECT_THROW(database->setDimstyleData(door), KvError_NotThatKindOfClass);
  // Goes back to the record started before the failed attempt, so the values and the current style
  // are taken back in one step.
  database->undo();
  EXPECT_EQ(database->dimasz(), 0.18);
}

namespace {

// Counts the drawings whose ids are in memory.
struct CountedIds : KvDbStubExtFactory {
  CountedIds() { ++s_count; }
  ~CountedIds() override { --s_count; }
  static inline int s_count = 0;
};

// Makes a drawing whose dimension settings name a text style and a linetype of its own. Whoever
// takes these settings over holds ids of another drawing, and the size 7 shows whether the plain
// values have arrived.
KvDbDatabasePtr newTemplate(KvDbHostAppServices& services) {
  const KvDbDatabasePtr office = services.createDatabase();
  const KvDbTextStyleTableRecordPtr text = KvDbTextStyleTableRecord::createObject();
  text->setName(L"Office");
  // add() returns the id of the new text style, which goes straight into the header; the table has
  // to be open for writing.
  office->setDimtxsty(KvDbSymbolTablePtr(office->getTextStyleTableId().safeOpenObject(KvDb::kForWrite))->add(text));
  office->setDimltype(office->getLinetypeContinuousId());
  office->setDimasz(7);
  return office;
}

} // namespace

TEST_F(ModuleStyles, takeOverSettingsOfATemplateThatIsClosed) {
  using Style = KvDbDimStyleTableRecordPtr;
  // Captured by reference, so the functions below work with the template of the current round.
  KvDbDatabasePtr office;
  const auto setAll = [&](const Style& style) {
    style->setDimtxsty(office->dimtxsty());
    style->setDimltype(office->dimltype());
  };
  // Gives the ids as a list of DXF values, with the markers of the two classes ahead of them.
  const auto giveList = [&](const Style& style) {
    std::vector<KvResBufPtr> list;
    for (const KvChar* part : {L"AcDbSymbolTableRecord", L"AcDbDimStyleTableRecord"})
      list.push_back(KvResBuf::newRb(100, KvString(part)));
    list.push_back(KvResBuf::newRb(340, KvDbObjectId(office->dimtxsty())));
    list.push_back(KvResBuf::newRb(345, KvDbObjectId(office->dimltype())));
    EXPECT_EQ(ValueList::give(style, list, office), eOk);
  };
  // Three routes by which foreign ids get into a style: all settings at once, setter by setter,
  // and as a list.
  const std::function<void(const Style&)> ways[] = {[&](const Style& style) { office->getDimstyleData(style); }, setAll,
                                                    giveList};
  const auto table = openAs<KvDbDimStyleTable>(database->getDimStyleTableId());
  for (const auto& take : ways) {
    office = newTemplate(services);
    Style style = KvDbDimStyleTableRecord::createObject();
    style->setName(L"New");
    take(style);
    // While the template is open its ids are valid but belong elsewhere, so adding the style is
    // refused rather than the ids dropped.
    EXPECT_EQ(errorCodeOf([&] { table->add(style); }), eDifferentDatabase);
    // The refusal is not final: a clone with the two ids replaced, one by an id of this drawing
    // and one by null, can be added.
    const Style mended = KvDbDimStyleTableRecord::cast(style->clone());
    mended->setDimtxsty(database->getTextStyleStandardId());
    mended->setDimltype({});
    table->add(mended);
    EXPECT_EQ(KvDbObjectId(mended->dimtxsty()), database->getTextStyleStandardId());
    EXPECT_EQ(mended->erase(), eOk);

    // From here on the ids belong to a drawing that has ended. The copy is made after that, and
    // the style it came from goes too, so the copy alone must keep the memory behind the ids
    // valid.
    office = nullptr;
    const Style copy = KvDbDimStyleTableRecord::createObject();
    copy->copyFrom(style);
    style = nullptr;
    for (int i = 0; i < 200; ++i) addLine(database->getModelSpaceId(), {}, {1, 0, 0}); // into memory that is free now
    // Were that memory not kept, the lines just added could have overwritten it and the answer
    // would be arbitrary.
    EXPECT_TRUE(copy->dimtxsty().isErased() && copy->dimltype().isErased());
    table->add(copy);
    // Ids of an ended drawing do not prevent the adding, unlike those of an open one; they become
    // null.
    EXPECT_TRUE(copy->dimtxsty().isNull() && copy->dimltype().isNull());
    EXPECT_EQ(copy->erase(), eOk);
  }
}

TEST_F(ModuleStyles, ofADrawingNeverReferToAnOpenTemplate) {
  const KvDbDatabasePtr office = newTemplate(services);
  const KvDbDimStyleTableRecordPtr taken = KvDbDimStyleTableRecord::createObject();
  office->getDimstyleData(taken);
  // The route with handOverTo has to be the last, since it puts `taken` itself into the drawing,
  // after which it can no longer serve as a loose source.
  const std::function<void(KvDbDimStyleTableRecord*)> ways[] = {
      [&](KvDbDimStyleTableRecord* style) { office->getDimstyleData(style); },
      [&](KvDbDimStyleTableRecord* style) { style->copyFrom(taken); },
      [&](KvDbDimStyleTableRecord* style) {
        taken->setName(L"New");
        style->handOverTo(taken);
      }};
  for (const auto& takeOver : ways) {
    // The position in the array, from 0 to 2, gives each style a name of its own.
    const KvDbObjectId id = addStyle(KvString().format(L"%d", int(&takeOver - ways)))->objectId();
    const auto former = openAs<KvDbDimStyleTableRecord>(id);
    former->setDimtxsty(database->getTextStyleStandardId());
    former->setDimblk(door);
    takeOver(former);
    // Opened again by id, because after handOverTo the object behind the id is `taken` and no
    // longer `former`.
    const auto style = openAs<KvDbDimStyleTableRecord>(id);
    EXPECT_EQ(style->dimasz(), 7);
    // A copy or successor has nothing of the former style.
    const bool keepsOwn = &takeOver == ways;
    // getDimstyleData leaves the style's own text style where the one offered is foreign. After
    // copying or handing over there is none to fall back on, so the id is null.
    EXPECT_EQ(KvDbObjectId(style->dimtxsty()), keepsOwn ? database->getTextStyleStandardId() : KvDbObjectId());
    EXPECT_TRUE(style->dimltype().isNull() && style->dimblk().isNull());
  }
}

TEST_F(ModuleStyles, keepNoIdsOfDrawingsToWhichTheyDoNotReferAnyMore) {
  // The drawing of the test exists already and is not counted, so the count is that of the
  // templates.
  kvdbSetStubFactoryFunc([]() -> KvDbStubFactory* { return new CountedIds; });
  const KvDbDimStyleTableRecordPtr style = KvDbDimStyleTableRecord::createObject();
  // Each template ends at once, and the next call replaces the ids taken from it. A style that
  // held on to all of them would leave ten counted drawings; at most two are allowed.
  for (int i = 0; i < 10; ++i) newTemplate(services)->getDimstyleData(style);
  EXPECT_LE(CountedIds::s_count, 2);
  EXPECT_TRUE(style->dimtxsty().isErased());
  kvdbSetStubFactoryFunc(nullptr);
}

TEST_F(ModuleStyles, haveAChildForEachKindOfDimension) {
  KvRxClass* const kind = KvDbPoint::desc(); // used in place of the dimension class for each type
  const KvDbObjectId parent = database->getDIMSTYLE();
  // The index is the type under which a dimension class is registered, and the digit after the
  // dollar sign is the ending of the style for that family: type 21 looks for "Standard$0".
  const std::pair<int, const KvChar*> families[] = {{20, L"Standard$6"}, {21, L"Standard$0"}, {23, L"Standard$2"},
                                                    {25, L"Standard$4"}, {26, L"Standard$3"}, {46, L"Standard$7"}};
  for (const auto& [type, name] : families) {
    // The former entry comes back at the end of each round, so `kind` is registered for one type
    // at a time, and for none of these after the loop.
    const KvScopedValue<KvRxClass*> registered(g_kvDbRegistredDwgClasses[type], kind);
    const KvDbDimStyleTableRecordPtr values = KvDbDimStyleTableRecord::createObject();
    KvDbObjectId style;
    database->setDimscale(type);
    // With no child of that name the call still succeeds and gives the parent.
    EXPECT_EQ(database->getDimstyleChildData(kind, values, style), eOk);
    EXPECT_EQ(style, parent);

    const KvDbDimStyleTableRecordPtr child = addStyle(name);
    child->setDimscale(3);
    child->setDimasz(4);
    EXPECT_EQ(database->getDimstyleChildData(kind, values, style), eOk);
    EXPECT_EQ(style, child->objectId());
    // The child supplies the values except for the scale, which is that of the drawing: for type
    // 20 the result is scale 20, not the child's 3, and size 4.
    EXPECT_TRUE(values->dimscale() == type && values->dimasz() == 4);
    EXPECT_EQ(database->getDimstyleParentId(style), parent);
  }
  EXPECT_TRUE(database->getDimstyleParentId(parent).isNull());
  const KvDbObjectId bound = addStyle(L"Site$0$Plan")->objectId();
  addStyle(L"Site");
  // Just the last ending is taken off, so "Site$0$Plan$4" belongs to "Site$0$Plan" and not to
  // "Site".
  EXPECT_EQ(database->getDimstyleParentId(addStyle(L"Site$0$Plan$4")->objectId()), bound);
  // "Site" exists, yet none of these is its child: a child has one digit after the last dollar
  // sign, not a word, a letter or two digits.
  for (const KvDbObjectId& other : {bound, addStyle(L"Site$A")->objectId(), addStyle(L"Site$42")->objectId()})
    EXPECT_TRUE(database->getDimstyleParentId(other).isNull());
  // `kind` is no longer registered here, so there is no family to look for. The answer is null,
  // and an assertion is raised, which the next line counts.
  EXPECT_TRUE(database->getDimstyleChildId(kind, parent).isNull());
  EXPECT_EQ(asserted("Unknown Dimension class"), 1);
}

TEST_F(ModuleStyles, aDrawingWithAnnotativeEntitiesIsNotAnnotativeItself) {
  struct Always : KvDbAnnotativeObjectPE {
    bool annotativeState(const KvDbObject*) const override { return true; }
    KvResult setAnnotativeState(KvDbObject*, bool) override { return eOk; }
  };
  KvStaticRxObject<Always> always;
  // Makes every line answer that it is annotative, and other classes are left as they are.
  KvDbLine::desc()->addX(KvDbAnnotativeObjectPE::desc(), &always);
  place(door);
  database->setANNOTATIVEDWG(1);
  addLine(database->getModelSpaceId(), {}, {1, 0, 0});
  EXPECT_THROW(database->setANNOTATIVEDWG(1), KvError_InvalidSysvarValue);
  // The 1 was accepted while model space held the block reference alone. With an annotative line
  // there it is refused, and the variable reads 0.
  EXPECT_EQ(database->getANNOTATIVEDWG(), 0);
  // `always` is a local object, so the class must not keep it beyond this test.
  KvDbLine::desc()->delX(KvDbAnnotativeObjectPE::desc());
}
