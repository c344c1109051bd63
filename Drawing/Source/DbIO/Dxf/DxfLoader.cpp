/*
 * Turns the text of a DXF file into database objects, one record at a time. The header step loads
 * and outlines the text and fixes version, code page and handle seed, on which all reading of
 * objects depends; the object step then goes through tables, blocks, entities and nongraphical
 * objects, and a last step resolves names once their targets exist. One filer serves all steps and
 * is opened on one stretch of the text after another. Errors are caught per record, so that
 * reading goes on at the next one. The current section, table, block and last entity are shared
 * state that decides how a record is treated.
 */
#include "DxfLoader.h"

#include "../OwnedIds.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseImpl.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "DbDwgClassMap.h"
#include "DbSymUtl.h"
#include "DbHostAppServices.h"
#include "DbNames.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbVersions.h"
#include "DwgProxyFiler.h"
#include "DxfTables.h"
#include "Host/HostReports.h"
#include "KvScopedValue.h"
#include "Objects/ReferenceCheck.h"
#include "ProxyClass.h"
#include "Tables/RecordConversion.h"
#include "DbBlockReference.h"
#include "DbObjectName.h"
#include "DbRoot/KvErrorWithId.h"
#include "../ProxyConversion.h"
#include "Classes/UnreadData.h"
#include <algorithm>
#include <climits>
#include <set>
#include <unordered_set>

namespace {

// Returns the table record that a block in the form of AC1009 already has: a space, or one from the table of newer
// files.
KvDbObjectId blockNamed(const KvDbDatabase* database, const KvString& name) {
  // The spaces have different names in old and new files, so both spellings are tried before the
  // block table.
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::kDHL_CURRENT})
    if (const auto space = KvDbBlockTableImpl::spaceNamed(name, version); space != KvDbBlockTableImpl::kNoSpace)
      return space == KvDbBlockTableImpl::kModelSpace ? database->getModelSpaceId() : database->getPaperSpaceId();
  // Up to vAC12, a name that is not a space gives a null id, so the block begin starts without an
  // owner.
  return database->originalFileVersion() > KvDb::vAC12 ? KvDbSymUtil::getBlockId(name, database) : KvDbObjectId();
}

// Tells whether a record of this class can do without subclass markers. Entities qualify if their
// class is in the DWG class map and they are no proxies, table records unless they are blocks.
// Both the search for the handle and the choice of the version to read by depend on it.
bool hasOldestForm(const KvDbObject* object) {
  if (object->isKindOf(KvDbEntity::desc())) return kvDbDwgClassMap().has(object->isA()) && !object->isAProxy();
  return object->isKindOf(KvDbSymbolTableRecord::desc()) && !object->isKindOf(KvDbBlockTableRecord::desc());
}

bool isReferenceWithoutBlock(const KvDbObject* object) {
  const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(object);
  return !reference.isNull() && reference->blockTableRecord().isNull();
}

// Without an audit this is just a warning. An audit counts the error as found and as fixed, since
// the caller has already created the class.
void reportUndeclared(const KvRxClass* cls, const KvDbDatabase* database, KvDbAuditInfo* audit) {
  KvDbBaseHostAppServices& host = kvdbHostOf(database);
  const KvString text = host.formatMessage(msgClassNotDescribed, cls->dxfName());
  if (!audit) return host.warning(text);
  audit->reportError(cls->dxfName(), text, host.formatMessage(msgIsInvalid), host.formatMessage(msgCreated));
  audit->errorsFound(1);
  audit->errorsFixed(1);
}

} // namespace

// --- records

template<class Read> bool KvDxfFileLoader::attempt(Read read) {
  // Remembered so that a failed record can be named and left. Reading resumes at the group that
  // failed, but at least one byte after the start: if the record starts at 500 and group 620 is
  // bad, the search begins at 620; if the current group is still the one at 480, it begins at 501.
  // Without this, a loop could meet the same error forever.
  const size_t begin = m_filer.tell();
  try {
    read();
    return true;
  } catch (const KvError& error) {
    // Such an error is passed on as it is. Others are wrapped in an error made for the current
    // position and stay attached as its cause.
    const bool knowsItsLine = error.code() == eTextError;
    damaged(knowsItsLine ? error : errorHere(L"the record cannot be taken").attachPreviousError(error),
            nameOfRecordAt(begin));
    m_isAfterDamage = true;
    if (m_section == "BLOCKS" || m_section == "ENTITIES") noteLostEntity();
    m_filer.skipDamage(std::max(m_filer.item().begin, begin + 1));
    return false;
  }
}

// Calls the step until it returns false or the stretch ends. If the step throws, `goesOn` is not
// assigned and stays true, so the loop continues after the damage. Objects are closed after each
// round, except in a table, which closes its own at the end.
template<class Step> void KvDxfFileLoader::repeat(Step step) {
  bool goesOn = true;
  while (goesOn) {
    attempt([&] { goesOn = !m_filer.atEndOfStretch() && step(); });
    if (!m_pTable) closeObjects();
  }
}

KvRxClass* KvDxfFileLoader::classOfRecord() {
  KvRxClass* cls = m_classNames.classOf(m_filer, m_lines);
  // A recovery creates a dictionary with a damaged name anew.
  if (!cls && !m_pTable && !(getAuditInfo() && KvDxfClassNames::isMarkedAsDictionary(m_filer))) {
    cls = m_classNames.addUndeclared(m_filer, m_section != "OBJECTS");
    if (cls) reportUndeclared(cls, database(), getAuditInfo());
  }
  // Outside tables the answer depends on the class alone, so a run of records of one class is
  // checked once. A class that is refused is not remembered, and its next record is refused as
  // well. In a table each record is checked.
  if (cls && (m_pTable || cls != m_pLastClass) && !mayStandHere(cls)) throw KvError(eWrongObjectType);
  if (!m_pTable) m_pLastClass = cls;
  return cls;
}

// Some programs write the handle after a subclass marker. Only classes of the format itself are certain not to use
// group 5 for other data there.
KvDbHandle KvDxfFileLoader::handleOfRecord(const KvDbObject* object) const {
  KvDbHandle handle;
  // The search ends at the handle or, for classes that need markers, at the first group 100. If it
  // ends there, the handle stays null and createObject assigns a new one.
  m_filer.lookAhead([&, code = KvDbSystemInternals::getImpl(object)->dxfHandleCode()](const KvDxfGroup& group) {
    if (group.code == code) handle = m_lines.handleOf(group);
    return group.code == code || (group.code == 100 && !hasOldestForm(object));
  });
  return handle;
}

static std::unordered_set<KvDbStub*> partsOf(const KvDbEntity* owner) {
  KvOwnedIds owned(owner->database());
  owned.addFrom(owner);
  std::unordered_set<KvDbStub*> parts;
  for (KvDbObjectId id; !(id = owned.next()).isNull();) parts.insert(id);
  return parts;
}

// Some programs remove a block, but not its extension dictionary with the draw order, and give the handles of all these
// to new entities.
bool KvDxfFileLoader::isLeftover(const KvDbObjectId& id) {
  // Asked only about a handle that is already taken. Example: an object with handle 2F names 2E as
  // its owner, but both now belong to new entities. As entity 2E does not own 2F, the object is a
  // leftover. An owner that is no entity proves nothing.
  if (m_section != "OBJECTS" || getAuditInfo()) return false;
  const KvUInt64 named = ownerNamedAt(m_filer.item().begin);
  const KvDbEntityPtr owner = KvDbEntity::cast(database()->getKvDbObjectId(named).openObject());
  if (owner.isNull()) return false;
  // The parts of an owner are collected once, when its handle is first met, because many leftovers
  // can name the same one.
  const auto [found, isNew] = m_ownersOfLeftovers.try_emplace(named);
  if (isNew) found->second = partsOf(owner);
  return !found->second.contains(id);
}

// In files up to AC1009, nothing refers to handles, and some programs give the vertices that of their polyline.
void KvDxfFileLoader::reportSharedHandle(const KvDbObjectId& id, bool isOfLeftover) {
  m_sharedIds.insert(id);
  const KvError error = errorHere(L"the handle " + id.getHandle().ascii() + L" is used twice");
  // A file without a version in its header does not count as old here, even if it is read as
  // vAC12.
  const bool isOldest = !m_outline.version.empty() && database()->originalFileVersion() <= KvDb::vAC12;
  if (!isOfLeftover && !isOldest)
    damaged(error);
  else if (getAuditInfo() || !std::exchange(m_hasSharedHandles, true))
    dispensable(error);
}

// Creates the object for the record at the filer, gives it an id and keeps it open until
// closeObjects. Throws if the class is unknown. Returns null for a leftover, whose record the
// caller must skip.
KvDbObjectPtr KvDxfFileLoader::createObject(KvRxClass* cls) {
  const KvDbObjectPtr object = cls ? KvDbObject::cast(cls->create()) : nullptr;
  if (object.isNull()) throw errorHere(L"objects of the kind " + m_filer.rdString() + L" are unknown");
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbHandle handle = handleOfRecord(object);
  KvDbObjectId id = handle.isNull() ? KvDbObjectId() : database()->getKvDbObjectId(handle, true);
  const bool isLeftOut = id.isValid() && isLeftover(id);
  if (id.isValid()) reportSharedHandle(id, isLeftOut);
  if (isLeftOut) return nullptr;
  // A record without a handle, or with one that is taken, gets the next from the seed. If 2F is in
  // use and the seed is 5A0, the second object becomes 5A0. The seed was raised in readHeader, so
  // that such handles do not meet those still to be read.
  if (id.isNull() || id.isValid()) id = database()->getKvDbObjectId(database()->handseed(), true);
  if (impl->isAProxy() && impl->getProxyStuff()->representedClass.isNull()) findWrappedClass(*impl->getProxyStuff());
  bind(object, id);
  m_open.push_back(object);
  composeLater(id);
  return object;
}

void KvDxfFileLoader::findWrappedClass(KvProxyStuff& stuff) {
  const std::optional<KvDxfGroup> group = m_filer.findAhead(kWrappedClassCode);
  const KvInt64 number = group ? m_lines.integerOf(*group) : 0;
  // The comparison refuses numbers that do not fit into 16 bits. 66036 would be cut to 500 and
  // find a class that has nothing to do with the proxy.
  stuff.representedClass = number == KvUInt16(number) ? getClass(KvUInt16(number)) : nullptr;
  if (stuff.representedClass.isNull()) throw errorHere(L"the class of a proxy is missing");
  stuff.proxyFileVersion = static_cast<KvInt16>(getDwgVer());
}

// Some simple programs specify a newer version because of one kind of entity, but write all other entities without
// subclass markers.
KvDb::DwgVersion KvDxfFileLoader::formOf(const KvDbObject* object) const {
  // The filer must still be in the record, since its position tells whether the record has
  // markers. In a file of a newer version, an unmarked entity of a known class is thus read as
  // vAC12, while an object of any other kind keeps the version of the file.
  const KvDb::DwgVersion ofFile = database()->originalFileVersion();
  if (ofFile <= KvDb::vAC12 || !m_outline.isUnmarked(m_filer.item().begin)) return ofFile;
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const bool isUndeclaredEntity =
      impl->isAProxy() && impl->isEntity() && m_classNames.isUndeclared(impl->getProxyStuff()->representedClass);
  return isUndeclaredEntity || hasOldestForm(object) ? KvDb::vAC12 : ofFile;
}

// Returns false if the object erased itself while it was read, which is not an error. Other
// failures are thrown. Groups that the object leaves unread are skipped, so that the filer stands
// at the next record.
bool KvDxfFileLoader::readFields(KvDbObject* object) {
  // Restores the version even if reading throws; otherwise all later records would be read in the
  // form of this one.
  const struct Form {
    KvDbFilerController* loader;
    KvDb::DwgVersion before = loader->getDwgVer();
    ~Form() { loader->setDwgVer(before); }
  } form{this};
  setDwgVer(formOf(object));
  const KvScopedValue naming(m_beingRead, object->objectId());
  const KvResult result = object->dxfIn(&m_filer);
  if (result != eOk && result != eWasErased) throw KvError(result);
  while (!m_filer.atEndOfObject()) m_filer.nextItem();
  return result == eOk;
}

void KvDxfFileLoader::drop(KvDbObject* object) {
  if (object) forseErasing(object->objectId());
}

// A table accepts the classes of its own records. Everywhere else, tables and table records are
// refused.
bool KvDxfFileLoader::mayStandHere(const KvRxClass* cls) const {
  if (m_pTable) return implOf<KvDbSymbolTableImpl>(m_pTable)->isValidRecordClass(cls);
  return !cls->isDerivedFrom(KvDbSymbolTableRecord::desc()) && !cls->isDerivedFrom(KvDbSymbolTable::desc());
}

// Reads one record with its fields. The result is null if the record was damaged, was a leftover
// or erased its object, so callers must test it. Errors are reported here and do not reach the
// caller.
KvDbObjectPtr KvDxfFileLoader::loadObjectAt(KvUInt64) {
  constexpr int kDeepest = 100;
  // Counts calls within calls. Above 100 levels the record is refused, so that objects nested in a
  // damaged file cannot exhaust the stack.
  const KvScopedValue level(m_depth, m_depth + 1);
  KvDbObjectPtr object;
  bool lives = false;
  const bool isSound = attempt([&] {
    if (m_filer.nextItem() != 0 || m_depth > kDeepest) throw KvError(eBadDxfSequence);
    object = createObject(classOfRecord());
    // The group 0 has been read already. It is put back so that the whole record is skipped and
    // not the one after it.
    if (object.isNull()) return m_filer.pushBackItem(), m_filer.skipNextRecord();
    lives = readFields(object);
    // Immediately, since composing the owner may need it.
    if (KvDbObjectPtr original; lives && object->isAProxy() && kvReadOriginalOf(object, original) == eOk)
      m_open.push_back(object = original);
    if (KvDbSystemInternals::getImpl(object)->getProxyStuff()) m_keepsBlockNumbers = true;
  });
  // A damaged record may have left a half-read object in the database. It can also have failed
  // before there was one, so drop accepts null.
  if (!isSound) drop(object);
  return lives ? object : nullptr;
}

void KvDxfFileLoader::closeObjects() {
  for (const KvDbObjectPtr& object : m_open) markClosed(object);
  m_open.clear();
}

// Reads all sections with this name, as a file can have several. The function passed in must move
// the filer or throw, or the loop would not end. The name is stored first, because error handling
// and the check for leftovers depend on it.
template<class Read> void KvDxfFileLoader::forEachIn(std::string_view section, Read read) {
  m_section = section;
  for (const KvDxfOutline::Part& part : m_outline.sections) {
    if (part.name != section) continue;
    m_filer.openR(m_lines, part.stretch, "ENDSEC");
    repeat([&] { return read(), true; });
  }
}

// --- header and classes

void KvDxfFileLoader::loadText() {
  m_lines.load(getStreamBuf());
  // The damage lies after the last section found so far. It can only be ruled out that entities
  // are lost if that section is OBJECTS.
  m_outline.scan(m_lines, !getAuditInfo(), [this](const KvError& error) {
    damaged(error);
    if (m_outline.sections.empty() || m_outline.sections.back().name != "OBJECTS") noteLostEntity(); // perhaps
  });
}

void KvDxfFileLoader::loadPreviewImg(KvThumbnailImage* image) {
  // A preview can be wanted without a drawing, and then the text is loaded here. With a database,
  // readHeader must have run before.
  if (!database()) loadText();
  KvBinaryData bitmap, chunk;
  for (const KvDxfOutline::Part& part : m_outline.sections) {
    if (part.name != "THUMBNAILIMAGE") continue;
    for (m_filer.openR(m_lines, part.stretch, "ENDSEC"); !m_filer.atEndOfStretch();) {
      // The bitmap is spread over many groups 310, which are joined in their order. Other groups
      // are passed over. Without any, the image gets no bytes.
      if (m_filer.nextItem() != 310) continue;
      m_filer.rdBinaryChunk(chunk);
      bitmap.append(chunk);
    }
  }
  image->setImageData(bitmap.getPtr(), bitmap.size());
}

// The order matters: the version decides on the code page, and the code page must be set before
// any text is read. The seed is raised before the first object can ask for a handle.
void KvDxfFileLoader::readHeader() {
  loadText();
  takeVersion();
  pmSetLimit(static_cast<int>(std::min<size_t>(m_outline.numRecords, INT_MAX)));
  KvDbDatabaseState::getImpl(database())->raiseHandseed(m_outline.handleSeed);
  KvCodePageId page = GetCPageIdByName(KvString::fromUtf8(m_outline.codePage));
  page = kvCodePageForFiles(page == kCpUndefined ? kvSystemCodePage() : page);
  // Text above vAC18 is UTF-8, whatever page the header names. That page is still stored in the
  // drawing, and an unknown one is replaced by that of the system.
  m_filer.setCodePage(getDwgVer() > KvDb::vAC18 ? kCpUtf8 : page);
  forEachIn("HEADER", [this] { readVariable(); });
  m_header.storeValues(database());
  KvDbDrawingSettings::of(database()).setDWGCODEPAGE(page);
  forEachIn("CLASSES", [this] { readClass(); });
}

void KvDxfFileLoader::takeVersion() {
  KvDb::DwgVersion version = m_outline.isNewerThanAC1009 ? KvDb::vAC15 : KvDb::vAC12; // if the header has none
  // Each of these lines overrides the one before. UTF-8 suggests a version above vAC18, and with
  // vAC15 the text would be decoded with a code page. A version in the header outweighs both
  // guesses.
  if (getAuditInfo() && m_outline.isNewerThanAC1009 && m_lines.isUtf8()) version = KvDb::kDHL_CURRENT;
  if (!m_outline.version.empty()) version = KvDb::DwgVersionFromStr(std::string(m_outline.version).c_str());
  if (version == KvDb::kDHL_Unknown)
    throw KvError(L"DXF files of version " + KvString::fromUtf8(m_outline.version) + L" are not supported");
  // All versions before vAC13 are treated as vAC12. The maintenance release must fit into 16 bits:
  // 70000 becomes 32767, and -1 becomes 0.
  setFileVersion(version < KvDb::vAC13 ? KvDb::vAC12 : version,
                 KvDb::MaintReleaseVer(std::clamp<KvInt64>(m_outline.maintRelease, 0, INT16_MAX)));
}

// The header contains no objects at which a recovery could continue, so only the invalid value is lost.
void KvDxfFileLoader::readVariable() {
  // Works like attempt, but resumes at the next group 9, which is the name of a variable. The
  // start plus one byte again ensures that reading advances.
  const size_t begin = m_filer.tell();
  try {
    m_header.readVariable(m_filer);
  } catch (const KvError& error) {
    damaged(error);
    m_filer.skipDamage(std::max(m_filer.item().begin, begin + 1), "9");
  }
}

void KvDxfFileLoader::readClass() {
  if (!m_filer.peek().is(0, "CLASS")) return m_filer.skipNextRecord();
  m_filer.nextItem();
  const KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setNumObjects(1); // older versions do not store the number
  while (!m_filer.atEndOfObject()) {
    switch (m_filer.nextItem()) {
    case 1: cls->setDxfName(m_filer.rdName()); break;
    case 2: cls->setName(m_filer.rdName()); break;
    case 3: cls->setAppName(m_filer.rdString()); break;
    case 90: cls->setProxyFlags(m_filer.rdUInt32()); break;
    case 91: cls->setNumObjects(m_filer.rdUInt32()); break;
    case 280: cls->setWasAProxy(m_filer.rdBool()); break;
    case 281: cls->setAnEntity(m_filer.rdBool()); break;
    }
  }
  // Added after the whole record is read, as its groups may come in any order. A class without a
  // name is left out.
  if (!cls->name().isEmpty()) addClass(cls, -1);
}

// Variables that are in the file keep their values in every version.
KvSupportedHeaderVariables KvDxfFileLoader::headerCapacity() const {
  // The function returned refers to this loader and must not outlive it.
  return {[this, usual = kvDxfHeaderCapacity(getDwgVer())](const KvStoredVariable& variable) {
            return getDwgVer() <= KvDb::vAC12 || usual.holds(variable) || m_header.has(variable);
          },
          false};
}

// --- objects

void KvDxfFileLoader::readObjects() {
  // Each step relies on those before it: records need the class names, blocks and entities need
  // the tables and both spaces, and the ownership of nongraphical objects can be settled when all
  // of them are known.
  KvDbDatabase* drawing = database();
  m_classNames.collect(drawing);
  // The drawing is given its default objects first. They are composed later together with those
  // from the file, so they are entered in the same list.
  if (getDwgVer() <= KvDb::vAC12) {
    drawing->initialize(drawing->getMEASUREMENT());
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
      composeLater(it.getCurrentObjectId());
  }
  readTables();
  if (getAuditInfo()) recoverBlockRecords();
  addSpaces();
  m_header.storeNames(drawing);
  KvDbDatabaseImpl::getImpl(drawing)->auditDefaultSymbolTables(nullptr, true);
  forEachIn("BLOCKS", [this] { readBlock(); });
  kvdbAdjustXrefDependenceFromDXF(drawing);
  forEachIn("ENTITIES", [this] { readEntity(KvDbObjectId()); });
  // readEntity keeps the last block open for writing. It must be closed before other steps open
  // blocks themselves.
  m_pBlock.release();
  takePartsFromBlocks();
  if (getDwgVer() > KvDb::vAC12) forEachIn("OBJECTS", [this] { readNonGraphical(); });
  if (getAuditInfo()) recoverDictionaries();
  dropForeignEntries();
  adoptOrphans();
  if (getAuditInfo()) placeDictionaries();
  checkOwners(m_nonGraphical);
  if (hasBulkData()) kvdbHostOf(drawing).warning(kvdbHostOf(drawing).formatMessage(msgBulkDataNotRead));
}

// Group 2 names a column of a record. Most files only have the previews of their blocks.
bool KvDxfFileLoader::hasBulkData() {
  // A group 2 counts only after a group 0 with ACDSRECORD; the same code in a schema names
  // something else. A record with the columns AcDbDs::ID and Thumbnail_Data gives false, and one
  // more column with another name gives true for the whole file.
  bool isInRecord = false, isFound = false;
  forEachIn("ACDSDATA", [&] {
    const int code = m_filer.nextItem();
    const std::string_view word = m_filer.item().word();
    if (code == 0) isInRecord = word == "ACDSRECORD";
    isFound |= isInRecord && code == 2 && word != "AcDbDs::ID" && word != "Thumbnail_Data";
  });
  return isFound;
}

void KvDxfFileLoader::resolveNames() {
  // Stored a second time, since names may refer to objects that were read after the first.
  m_header.storeNames(database());
  // The try block is the body of the loop, so a resolver that failed in a recovery is removed like
  // the others. Without an audit, the first failure ends loading.
  for (; !m_resolvers.empty(); m_resolvers.pop_front()) try {
      m_resolvers.front()->filer = &m_filer;
      m_resolvers.front()->resolve();
    } catch (const KvError& error) {
      if (!getAuditInfo()) throw;
      damaged(error);
    }
  // These had no block when they were read. By now it may have been found, so each is tested
  // again, and only those still without one are reported and erased.
  for (const KvDbObjectId& id : m_withoutBlock) {
    if (id.isErased() || !KvDbBlockReferencePtr(id.safeOpenObject())->blockTableRecord().isNull()) continue;
    damaged(KvError_WithId(eBlockNotFound, id, KvString()), kvDbGetObjectIdName(id));
    forseErasing(id);
  }
}

// --- tables

void KvDxfFileLoader::readTables() {
  // Sorted by `turn`, because records of one table can refer to those of another that must exist
  // by then.
  std::vector<KvDxfTable> inTurn(std::begin(kDxfTables), std::end(kDxfTables));
  std::sort(inTurn.begin(), inTurn.end(), [](const KvDxfTable& a, const KvDxfTable& b) { return a.turn < b.turn; });
  for (const KvDxfTable& table : inTurn)
    for (const KvDbDrawingTables::Slot& slot : KvDbDrawingTables::of(database()).slots()) {
      if (KvString(slot.className) != table.className || !slot.cls) continue;
      // If a table comes in several parts, the first sets the id and the others add their records
      // to the same table.
      for (const KvDxfOutline::Part& part : m_outline.tables) {
        if (part.name != table.name) continue;
        m_filer.openR(m_lines, part.stretch, "ENDTAB");
        readTable(*slot.id, slot.cls, part.hasHead);
      }
      // the next table record may need it
      if (slot.id->isNull()) *slot.id = database()->addKvDbObject(KvDbObjectPtr(slot.cls->create()));
    }
}

// Reads the head, if there is one, and then the records. The id may be null or belong to a table
// that an earlier part created.
void KvDxfFileLoader::readTable(KvDbHardOwnershipId& id, KvRxClass* cls, bool hasHead) {
  KvDbSymbolTablePtr table = id.openObject(KvDb::kForWrite);
  const KvScopedValue reading(m_pTable, table.get());
  attempt([&] {
    if (!hasHead) return;
    m_filer.nextItem();
    if (table.isNull()) id = (table = createObject(cls))->objectId();
    m_pTable = table;
    readFields(table);
  });
  // Needed if the part has no head, or if its head was damaged before a table was created. The
  // records then still have a table to go to.
  if (table.isNull()) id = database()->addKvDbObject(table = cls->create());
  m_pTable = table;
  repeat([&] { // after an error in the table, its other records may be sound
    if (const KvDbSymbolTableRecordPtr record = loadObjectAt(0); !record.isNull()) table->add(record);
    return true;
  });
  // Clears any owner that the head named. The table is then released before closeObjects marks it
  // as closed, which repeat leaves undone as long as `m_pTable` is set.
  id->setOwnerId(KvDbObjectId());
  table.release();
  closeObjects();
}

void KvDxfFileLoader::addSpaces() {
  // Must come before the entities, which go to model space if their own block cannot be opened.
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(database());
  if (database()->getPaperSpaceId().isNull()) spaces.addSpace(paperSpaceStr);
  if (database()->getModelSpaceId().isNull()) spaces.addSpace(modelSpaceStr);
}

// --- blocks and entities

void KvDxfFileLoader::readBlock() {
  if (getAuditInfo() && !m_filer.peek().is(0, "BLOCK")) return recoverBetweenBlocks();
  // Looked up before the next call moves the filer into the record.
  const KvUInt64 record = getAuditInfo() ? ownerNamedAt(m_filer.tell()) : 0;
  if (m_filer.nextItem() != 0 || m_filer.item().word() != "BLOCK") throw errorHere(L"BLOCK is missing");
  const KvDbObjectPtr begin = createObject(KvDbBlockBegin::desc());
  KvDbBlockTableRecordPtr block;
  // An error here costs the block its begin, but not the place in the file: the loop below still
  // goes through its entities up to ENDBLK.
  attempt([&] {
    // The old form has no owner handle in BLOCK, so the record is found by its name, without the
    // blanks around it.
    if (const std::optional<KvDxfGroup> name = m_filer.findAhead(2); name && formOf(begin) <= KvDb::vAC12)
      begin->setOwnerId(blockNamed(database(), m_filer.textOf(*name).trimLeft(L' ').trimRight(L' ')));
    if (!readFields(begin)) return;
    const KvDbBlockTableRecordPtr named = begin->ownerId().safeOpenObject(KvDb::kForWrite);
    // A record that already has a begin is not filled a second time; the entities of the second
    // block are skipped.
    if (!implOf<KvDbBlockTableRecordImpl>(named)->m_BlockBeginId.isErased())
      throw errorHere(L"the block " + named->getName() + L" comes twice");
    block = named;
  });
  block.isNull() ? drop(begin) : void(implOf<KvDbBlockTableRecordImpl>(block)->m_BlockBeginId = begin->objectId());
  const BlockEnd end = getAuditInfo() ? endOfBlock(record) : kOwn;
  m_isAfterDamage = end == kLostWithSection;
  m_isBetweenBlocks = false;
  m_blockWithoutBegin.setNull();

  const auto isAt = [&](std::string_view name) { return m_filer.peek().is(0, name); };
  const KvDbObjectId id = block.isNull() ? KvDbObjectId() : block->objectId();
  const bool isDoubtful = getAuditInfo() && (block.isNull() || end != kOwn);
  repeat([&] {
    // The next BLOCK ends this one too, so a missing ENDBLK does not pull the following block into
    // it.
    if (isAt("ENDBLK") || isAt("BLOCK")) return false;
    // Without a block, the entities are skipped or left to the recovery. Passed to readEntity with
    // a null id, they could end up in model space.
    if (isDoubtful)
      recoverEntity(id);
    else
      block.isNull() ? m_filer.skipNextRecord() : readEntity(id);
    return true;
  });
  if (!isAt("ENDBLK")) return damaged(m_lines.errorAt(m_filer.tell(), L"ENDBLK is missing"), KvString(), msgCorrected);
  takeBlockEnd(id);
}

void KvDxfFileLoader::takeBlockEnd(const KvDbObjectId& block) {
  // In a recovery, the owner that ENDBLK itself names takes precedence over the block just read,
  // as blocks may have been mixed up.
  const KvDbObjectId named = getAuditInfo() ? blockWithHandle(ownerNamedAt(m_filer.tell())) : KvDbObjectId();
  const KvDbBlockTableRecordPtr owner = KvDbBlockTableRecord::cast((named.isNull() ? block : named).openObject());
  // A block keeps the first end it gets. A second one, or one without a block, is skipped.
  if (owner.isNull() || !implOf<KvDbBlockTableRecordImpl>(owner)->m_BlockEndId.isErased())
    return getAuditInfo() ? skipOrphan() : m_filer.skipNextRecord();
  const KvDbObjectPtr end = loadObjectAt(0);
  if (end.isNull()) return;
  end->setOwnerId(owner->objectId());
  implOf<KvDbBlockTableRecordImpl>(owner)->m_BlockEndId = end->objectId();
}

// An application's entity can own others, such as a pipe its fittings. They are in no block. Returns false if the owner
// is something else, does not list the entity, or has not been read yet.
bool KvDxfFileLoader::isPart(const KvDbObjectId& entity, const KvDbObjectId& owner) {
  // The parts of the owner asked about last are kept, so a run of its parts does not collect them
  // again. An entity that lists itself is not its own part.
  if (owner != m_partsOwner) {
    m_partsOwner = owner;
    m_parts.clear();
    const KvDbEntityPtr whole = KvDbEntity::cast(owner.openObject());
    if (whole.isNull() || KvDbSystemInternals::getImpl(whole)->entContainer()) return false;
    m_parts = partsOf(whole);
  }
  return m_parts.contains(entity) && owner != entity;
}

// Parts that came before their owner are in a block until now.
void KvDxfFileLoader::takePartsFromBlocks() {
  for (const auto& [part, owner] : m_beforeOwner) {
    if (part.isErased() || !isPart(part, owner)) continue;
    // Goes up from the owner to see whether the part is above it. Example: A came first and is in
    // a block, B names A as its owner, and each lists the other. From B the way leads to A, so A
    // stays in its block. Otherwise both would leave the blocks and form a ring.
    KvDbObjectId outer = owner; // in a damaged file, two entities can own each other
    while (!outer.isNull() && outer != part) outer = outer->ownerId();
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(part->ownerId().openObject(KvDb::kForWrite));
    if (!outer.isNull() || block.isNull()) continue;
    auto* list = implOf<KvDbBlockTableRecordImpl>(block);
    // The place in the list must be given up while the block is still the owner; afterwards the
    // entity belongs to `owner` alone.
    list->vacate(static_cast<size_t>(list->indexOf(part)));
    part->setOwnerId(owner);
  }
}

// Attributes, vertices and sequence ends follow the entity to which they belong. If its class is not registered, its
// proxy keeps them. Old files do not name the owner, and the entity then belongs to a space.
bool KvDxfFileLoader::giveToProxy(const KvDbObjectId& part, const KvDbObjectId& owner) {
  // If the owner is just a block, the entity read last is taken as the whole. readEntity does not
  // record the parts given away here, so all vertices in a row reach the same proxy.
  const KvDbObjectId whole = kvdbRefersTo(owner, KvDbBlockTableRecord::desc()) ? m_lastEntity : owner;
  const KvDbObjectPtr proxy = whole.openObject();
  if (proxy.isNull() || !proxy->isAProxy()) return false;
  kvdbKeepUnreadPart(part, *KvDbSystemInternals::getImpl(proxy)->getProxyStuff());
  part->setOwnerId(whole);
  return true;
}

// Reads one entity and puts it into a block: the given one in BLOCKS, or the one it names as its
// owner in ENTITIES, where the id is null. Failing both, it goes to model space.
void KvDxfFileLoader::readEntity(const KvDbObjectId& blockId) {
  const KvDbObjectPtr object = loadObjectAt(0);
  if (object.isNull()) { // the objects that belong to it are skipped as well
    while (m_filer.peek().is(0, "VERTEX") || m_filer.peek().is(0, "ATTRIB") || m_filer.peek().is(0, "SEQEND"))
      nameOfRecordAt(m_filer.tell()).isEmpty() || !getAuditInfo() ? m_filer.skipNextRecord() : skipOrphan();
    return;
  }
  if (KvDbSystemInternals::getImpl(object)->entContainer() && isReferenceWithoutBlock(object))
    m_withoutBlock.push_back(object->objectId());
  const KvDbObjectId owner = object->ownerId(), wanted = blockId.isNull() ? owner : blockId;
  if (KvDbSystemInternals::getImpl(object)->isEntity() && isPart(object->objectId(), owner)) return;
  // The block stays open between calls, so a run of entities in the same block opens it once.
  if (m_pBlock.isNull() || m_pBlock->objectId() != wanted)
    m_pBlock = KvDbBlockTableRecord::cast(wanted.openObject(KvDb::kForWrite));
  if (m_pBlock.isNull()) m_pBlock = database()->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const bool fitsBlock = implOf<KvDbBlockTableRecordImpl>(m_pBlock)->isValidSubentityClass(object->isA());
  if (!fitsBlock && object->isKindOf(KvDbEntity::desc()) && giveToProxy(object->objectId(), owner)) return;
  m_lastEntity = object->objectId();
  // The owner from the file is kept in `owner`; the entity itself must be free to get the block as
  // its new one.
  object->objectId()->setOwnerId(KvDbObjectId());
  try {
    if (!KvDbSystemInternals::getImpl(object)->isEntity()) throw KvError(eWrongObjectType);
    m_pBlock->appendKvDbEntity(static_cast<KvDbEntity*>(object.get()));
  } catch (const KvError&) {
    // Without a block the entity would stay in the database with no owner. The error is thrown
    // again so that the surrounding loop reports it.
    drop(object);
    throw;
  }
  // The owner is named but has not been read yet. The entity waits in the block until
  // takePartsFromBlocks can ask whether the owner lists it.
  if (!owner.isNull() && !owner.isValid()) m_beforeOwner.push_back({object->objectId(), owner});
}

// --- all others

void KvDxfFileLoader::readNonGraphical() {
  const KvDbObjectPtr object = loadObjectAt(0);
  if (object.isNull()) return;
  KvDbHardOwnershipId& root = KvDbDrawingDictionaries::of(database()).namedObjectsDictionaryId();
  // The first dictionary without an owner becomes the root. It is not entered in the list, so
  // steps that go through the list must treat it separately.
  if (root.isNull() && object->ownerId().isNull() && object->isKindOf(KvDbDictionary::desc()))
    root = object->objectId();
  else
    m_nonGraphical.push_back(object->objectId());
}

// Objects in other sections have their owner there. A dictionary would erase them together with its entry. Entries for
// objects that the file lacks are removed without a report, as from DWG files.
void KvDxfFileLoader::dropForeignEntries() {
  const std::unordered_set<KvDbStub*> own(m_nonGraphical.begin(), m_nonGraphical.end());
  const auto clean = [&](const KvDbObjectId& id) {
    const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
    if (dictionary.isNull()) return;
    std::vector<std::pair<KvString, bool>> foreign; // and whether there is such an object
    // Entries are collected first and removed afterwards, so the iterator does not run over a
    // dictionary that changes. Handles from the seed upwards belong to objects created during
    // loading: with a seed of 500, an entry for 4A0 that is not in the list is removed, but one
    // for 512 stays.
    for (const auto it = KvDbDictionaryImpl::newIterator(dictionary, KvRx::kDictSorted, false); !it->done(); it->next())
      if (!own.contains(it->objectId()) && it->objectId().getHandle() < m_outline.handleSeed)
        foreign.emplace_back(it->name(), it->objectId().isValid());
    KvDbBaseHostAppServices& host = kvdbHostOf(database());
    for (const auto& [key, exists] : foreign) {
      if (exists)
        kvdbReportRepair(&m_filer, dictionary, host.formatMessage(msgEntry, key), host.formatMessage(msgIsInvalid),
                         host.formatMessage(msgRemoved));
      // Opened for writing here, so dictionaries without foreign entries are not touched.
      KvDbDictionaryPtr(id.safeOpenObject(KvDb::kForWrite))->remove(key);
    }
  };
  clean(database()->getNamedObjectsDictionaryId());
  std::for_each(m_nonGraphical.begin(), m_nonGraphical.end(), clean);
}

// Older files do not store the owner of an object. The first object that lists it becomes the owner.
void KvDxfFileLoader::adoptOrphans() {
  // Covers objects whose owner is missing or erased. The search through all objects ends as soon
  // as each has found one.
  std::set<KvDbStub*> orphans;
  for (const KvDbObjectId& id : m_nonGraphical)
    if (!id.isErased() && id->ownerId().isErased()) orphans.insert(id);
  KvOwnedIds owned(database());
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done() && !orphans.empty();
       it.next()) {
    const KvDbObjectId owner = it.getCurrentObjectId();
    if (const KvDbObjectPtr object = owner.openObject(); !object.isNull()) owned.addFrom(object);
    // The list is emptied before the next object is added, so every id in it belongs to this
    // owner. Erasing succeeds once for each orphan, and later objects that list it change nothing.
    for (KvDbObjectId id; !(id = owned.next()).isNull();)
      if (orphans.erase(id)) id->setOwnerId(owner);
  }
}
