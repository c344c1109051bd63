// The symbol tables of a drawing.
#include "DbDrawingTables.h"
#include "DbDatabase.h"
#include "DbSymUtl.h"
#include "DbBlockTable.h"
#include "Database/DbDatabaseState.h"
#include "DbDimStyleTable.h"
#include "DbEntitiesModule.h"
#include "DbLayerTable.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "DbDictionary.h"
#include "DbRegAppTable.h"
#include "DbSymbolTableRecordImpl.h"
#include "DbTextStyleTable.h"
#include "DbUCSTable.h"
#include "DbVXTable.h"
#include "DbViewTable.h"
#include "DbViewportTable.h"
#include "OwnerListing.h"
#include <algorithm>

// The list of tables is included several times, each time with another definition of this macro.
// Here an entry with the id blockTableId yields a getter that returns m_blockTableId, so a new
// entry in the list also needs a getter declared in KvDbDatabase.
#define KV_SYMBOL_TABLE(Class, getter, id)                                                                             \
  KvDbObjectId KvDbDatabase::getter() const { return KvDbDrawingTables::of(this).m_##id; }
#include "SymbolTables.def"

// Returns the id of the new table, or a null id for the table of dimension styles if the drawing
// uses the core only.
template<class Table> static KvDbObjectId addNewTable(KvDbDatabase* database) {
  KvDbDatabaseState::getImpl(database)->skipHandle(4);
  // The class of dimension styles comes from a module, so its table cannot be made by
  // createObject() like the others. The branch is chosen at compile time.
  if constexpr (std::is_same_v<Table, KvDbDimStyleTable>)
    return database->usingCoreOnly() ? KvDbObjectId() : database->addKvDbObject(KV_CREATE_OF_MODULE(KvDbDimStyleTable));
  else
    return database->addKvDbObject(Table::createObject());
}

// The tables are added in the order of the list, and handles are skipped before each one. Changing
// the order of the list therefore changes the handles of the tables in new drawings.
void KvDbDrawingTables::createTables() {
  if (!drawing()->usingCoreOnly()) kvdbEntitiesModule(); // loaded first: if this fails, no table is created
#define KV_SYMBOL_TABLE(Class, getter, id) m_##id = addNewTable<Class>(drawing());
#include "SymbolTables.def"
}

// The slots are built anew for each call, but their id pointers lead to the members of this
// object. Writing through them changes the drawing, and they must not outlive it.
std::vector<KvDbDrawingTables::Slot> KvDbDrawingTables::slots() {
  return {
#define KV_SYMBOL_TABLE(Class, getter, id) {L"" #Class, Class::desc(), &m_##id},
#include "SymbolTables.def"
  };
}

KvDbHardOwnershipId* KvDbDrawingTables::tableId(const KvString& className) {
  // The slots in this loop are temporary. The returned pointer stays valid because it points to a
  // member, not into the vector.
  for (const Slot& slot : slots())
    if (className == slot.className) return slot.id;
  return nullptr;
}

bool kvdbIsNeeded(const KvDbObject* object) {
  // An object outside a drawing has neither an id nor a database, so isDBRO() has to be tested
  // before the last line uses them.
  const bool mayBe =
      object->isDBRO() && (object->isKindOf(KvDbSymbolTable::desc()) || object->isKindOf(KvDbDictionary::desc()));
  return mayBe && kvdbBelongsToDrawing(object->objectId()) && object->objectId() != object->database()->getVXTableId();
}

// --- records that every drawing has

void KvDbDrawingTables::forgetStandardRecords() {
  // Afterwards the getters below have to search the tables again. Without this they could return
  // ids of records in tables that were replaced.
  for (KvNamedId* id :
       {&m_layerZeroId, &m_linetypeContinuousId, &m_linetypeByLayerId, &m_linetypeByBlockId, &m_regAppAcadId})
    id->forget();
}

namespace {
KvDbLinetypeTablePtr linetypes(const KvDbDatabase* database) {
  const KvDbObjectId table = database->getLinetypeTableId();
  // A drawing without this table gives a null pointer, which callers have to test before they use
  // it.
  return table.isNull() ? KvDbLinetypeTablePtr() : KvDbLinetypeTablePtr(table.safeOpenObject());
}

// While a file is read, this can be called for every entity. Therefore it does not open the table if nothing can depend
// on that.
KvDbObjectId specialLinetype(const KvDbDatabase* database, KvDbLinetypeTableImpl::Special which) {
  const KvDbObjectId id = database->getLinetypeTableId();
  if (id.isNull()) return id;
  // A redirected, erased or not yet resolved id needs the normal opening below, since its object
  // pointer may not be the table that is wanted.
  const bool isPlain = (KvDbObjectImpl::canOpenDirectly() || KvDbDatabaseState::getImpl(database)->isMTLoading()) &&
                       !id->flags(kRedirected | kErasedMask | kResolverMask);
  // The class must be exactly this one, which makes the static_cast valid. A table that is not in
  // memory has no object pointer and is opened below.
  if (const KvRxObject* table = id->getObjectPtr(); isPlain && table && table->isA() == KvDbLinetypeTable::desc())
    return implOf<KvDbLinetypeTableImpl>(static_cast<const KvDbLinetypeTable*>(table))->special(which);
  // The temporary smart pointer keeps the table open until special() has returned its id.
  return implOf<KvDbLinetypeTableImpl>(linetypes(database))->special(which);
}
} // namespace

KvDbObjectId KvDbDatabase::getLayerZeroId() const {
  return KvDbDrawingTables::of(this).m_layerZeroId.get(
      [this] { return KvDbSymUtil::getLayerId(layerZeroNameStr, this); });
}

KvDbObjectId KvDbDatabase::getLinetypeByBlockId() const {
  return KvDbDrawingTables::of(this).m_linetypeByBlockId.get(
      [this] { return specialLinetype(this, KvDbLinetypeTableImpl::kByBlock); });
}
KvDbObjectId KvDbDatabase::getLinetypeByLayerId() const {
  return KvDbDrawingTables::of(this).m_linetypeByLayerId.get(
      [this] { return specialLinetype(this, KvDbLinetypeTableImpl::kByLayer); });
}
KvDbObjectId KvDbDatabase::getLinetypeContinuousId() const {
  // Unlike ByBlock and ByLayer, which the table provides through special(), this linetype is
  // searched by its name.
  return KvDbDrawingTables::of(this).m_linetypeContinuousId.get([this] {
    const KvDbLinetypeTablePtr table = linetypes(this);
    return table.isNull() ? KvDbObjectId() : table->getAt(linetypeContinuousNameStr);
  });
}

// Returns the first record that the iterator yields, whatever its name, or null if there is no
// table or no record. KvDbSymUtil::textStyleStandardId searches by name instead, so the two can
// differ.
KvDbObjectId KvDbDatabase::getTextStyleStandardId() const {
  if (getTextStyleTableId().isNull()) return KvDbObjectId();
  const KvDbSymbolTableIteratorPtr first = KvDbSymbolTablePtr(getTextStyleTableId().safeOpenObject())->newIterator();
  return first->done() ? KvDbObjectId() : first->getRecordId();
}

KvDbObjectId KvDbDatabase::getRegAppAcadId() const {
  return KvDbDrawingTables::of(this).m_regAppAcadId.get(
      [this] { return KvDbSymbolTablePtr(getRegAppTableId().safeOpenObject())->getAt(regAppAcadName); });
}

// Returns false, and changes nothing, if the name is already registered.
bool KvDbDatabase::newRegApp(const KvString& name) {
  if (!KvDbSymUtil::getRegAppId(name, this).isNull()) return false;
  // This record never joins the drawing. It exists so that setName() checks the name, which
  // addRegApp() does not do.
  const KvDbRegAppTableRecordPtr checked = KvDbRegAppTableRecord::createObject();
  checked->setName(name);
  return KvDbDrawingTables::of(this).addRegApp(checked->getName());
}

bool KvDbDrawingTables::addRegApp(const KvString& name) {
  if (!KvDbSymUtil::getRegAppId(name, drawing()).isNull()) return false;
  // Holds a reference to the drawing, so that it lasts until the record is added, whatever
  // notifications do meanwhile.
  const KvDbDatabasePtr kept(drawing());
  const KvDbSymbolTableRecordPtr record = KvDbRegAppTableRecord::createObject();
  // setKeyName() stores the name without the check of setName(), so names read from files are kept
  // as they are.
  implOf<KvDbSymbolTableRecordImpl>(record)->setKeyName(name);
  KvDbSymbolTablePtr(KvDbObjectId(m_regAppTableId).safeOpenObject(KvDb::kForWrite))->add(record);
  return true;
}
