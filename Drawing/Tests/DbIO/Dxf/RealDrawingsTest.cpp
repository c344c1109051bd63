// Drawings of other programs on their way through every format and version, and back.
#include "Classes/UnreadData.h"
#include "Database/DbDatabaseState.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbRoot/KvHandleTree.h"
#include "DbVXTable.h"
#include "DbVersions.h"
#include "RealDrawings.h"
#include "SameDrawings.h"

namespace {

// Moves the warnings out and leaves an empty container behind, so a call returns only what has
// come since the call before. The group is dropped, and a line break ends each text.
std::string warningsOf(HostServices& services) {
  std::string all;
  for (const auto& [group, text] : std::exchange(services.warnings, {})) all += text.toUtf8() + "\n";
  return all;
}

// A proxy would give the name of the proxy class here, while warnings are searched for the class
// it stands for. Without such a record the object's own class counts.
KvString classOf(const KvDbObject* object) { // for a proxy, its original class
  const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(object)->getProxyStuff();
  return stuff && !stuff->representedClass.isNull() ? stuff->representedClass->name() : object->isA()->name();
}

// Warnings contain the class, and the handle if they are for a single object. What an object owns goes with it.
bool isNamedIn(const std::string& warnings, KvDbObjectId id) {
  // Climbs from the object to its owners, since a warning about a lost owner also explains what it
  // owned. The walk ends at the first id that counts as erased.
  for (; !id.isErased(); id = id->ownerId()) {
    const std::string name = classOf(id.safeOpenObject()).toUtf8();
    // The bracket after the handle keeps 1F from matching 1F0, and the blank after a class keeps
    // AcDbText from matching AcDbTextStyle.
    if (warnings.find(name + "(" + id.getHandle().ascii().toUtf8() + ")") != warnings.npos ||
        warnings.find("class " + name + " ") != warnings.npos)
      return true;
  }
  return false;
}

// Tells what may be missing without a warning. A dictionary is excused but not its entries, as the
// caller visits these by their own handles. A cast gives null for other classes, hence the null
// checks.
bool holdsNothing(const KvDbObjectId& id) {
  if (id->isObjectEffectivelyErased()) return true;
  const KvDbObjectPtr object = id.safeOpenObject();
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object);
  return object->isKindOf(KvDbDictionary::desc()) || object->isKindOf(KvDbVXTable::desc()) ||
         (!record.isNull() && record->isDependent()) || // it comes back with its xref
         (!block.isNull() && block->isAnonymous());     // and has no reference
}

// Looks up the handles of the first drawing in the second, so it needs a format that keeps
// handles. The result lists name and class of what is missing, and is empty if nothing is.
std::string lostWithoutAWarning(KvDbDatabase* drawing, KvDbDatabase* back, const std::string& warnings) {
  std::string lost;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); !id.isErased() &&
                                                         back->getKvDbObjectId(id.getHandle()).isErased() &&
                                                         !holdsNothing(id) && !isNamedIn(warnings, id))
      lost += kvDbGetObjectIdName(id).toUtf8() + classOf(id.safeOpenObject()).toUtf8() + " ";
  return lost;
}

} // namespace

// Small drawings are saved in every version, each of the others only in one of each format.
TEST_F(RealDrawings, loseNothingWithoutAWarning) {
  constexpr KvDb::DwgVersion kDwg[] = {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};
  constexpr size_t kSmall = 100000;
  size_t number = 0;
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& each : all(extension)) {
      const std::string bytes = each.bytes();
      const KvDbDatabasePtr drawing = services.readFile(streamOf(bytes).get());
      // Drops what reading the source file has told, so that the first save below is judged by its
      // own warnings.
      warningsOf(services);
      ++number;
      const auto tryIn = [&](KvDb::SaveType type, std::span<const KvDb::DwgVersion> versions) {
        for (size_t i = 0; i < versions.size(); ++i) {
          // The number runs on through both formats and picks the version of a large drawing:
          // number 7 with five versions gives 7 % 5 = 2, so only vAC24 is tried.
          if (bytes.size() > kSmall && number % versions.size() != i) continue;
          SCOPED_TRACE(each.name + (type == KvDb::kDwg ? " as DWG " : " as DXF ") + KvDb::DwgVersionToStr(versions[i]));
          try {
            const std::string saved = fileOf(drawing, {type, versions[i]});
            // Has to be taken between save and load: warnings of the save excuse losses, but the
            // load may not have any.
            const std::string told = warningsOf(services);
            const KvDbDatabasePtr back = services.readFile(streamOf(saved).get());
            EXPECT_EQ(warningsOf(services), "");
            if (versions[i] > KvDb::vAC12) { // which lacks most objects
              EXPECT_EQ(lostWithoutAWarning(drawing, back, told), "");
            }
          } catch (const KvError& error) {
            ADD_FAILURE() << error.description().toUtf8();
          }
        }
      };
      tryIn(KvDb::kDwg, kDwg);
      tryIn(KvDb::kDxf, kDxfVersions);
    }
}

TEST_F(RealDrawings, inDxfFilesComeBackFromTheirOwnVersion) {
  for (const RealDrawing& each : all(".dxf")) {
    SCOPED_TRACE(each.name);
    const KvDbDatabasePtr drawing = services.readFile(streamOf(each.bytes()).get());
    warningsOf(services);
    const bool isR12 = drawing->originalFileVersion() == KvDb::vAC12;
    // A file older than vAC15 but not vAC12 is written as vAC15, the lowest version used here
    // besides vAC12.
    const KvDbWriteOptions own{KvDb::kDxf, isR12 ? KvDb::vAC12 : std::max(drawing->originalFileVersion(), KvDb::vAC15)};
    const std::string saved = fileOf(drawing, own);
    EXPECT_EQ(warningsOf(services), "");
    const KvDbDatabasePtr back = services.readFile(streamOf(saved).get());
    if (isR12) { // all else gets new handles
      // Compares the text from the entities to the end of the file, so that new handles in the
      // sections before them do not matter.
      const auto entitiesOf = [](const std::string& file) { return file.substr(file.find("\r\nENTITIES\r\n")); };
      EXPECT_EQ(entitiesOf(fileOf(back, own)), entitiesOf(saved));
      continue;
    }
    EXPECT_TRUE(sameDrawings(drawing, back, [&](const DrawingImage::Difference& difference) {
      const bool isColorOfDefaultStyle = difference.name.starts_with("AcDbVisualStyle") && difference.value == "#22";
      // Accepts names that differ in case only, such as *MODEL_SPACE and *Model_Space.
      const bool isCaseOfASpace =
          difference.name.starts_with("AcDbBlock") &&
          KvString::fromUtf8(difference.first).iCompare(KvString::fromUtf8(difference.second)) == 0;
      return isTimeOfSave(difference) || isColorOfDefaultStyle || isCaseOfASpace;
    }));
  }
}
