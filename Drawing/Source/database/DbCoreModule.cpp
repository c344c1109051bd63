// The module object of the database and the one table of all that it registers.
#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include "DbDictionaryVar.h"
#include "DbDictionaryWithDefault.h"
#include "DbDwgClassMap.h"
#include "DbDxfFiler.h"
#include "DbDynamicBlockPE.h"
#include "DbEvalVariant.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbIdMapping.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbMatchProperties.h"
#include "DbObjectContextInterface.h"
#include "DbObjectName.h"
#include "DbObjectOverrule.h"
#include "DbObjectReactor.h"
#include "DbPlaceHolder.h"
#include "DbRegAppTable.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbRootInit.h"
#include "DbSecurity.h"
#include "DbTextStyleTable.h"
#include "DbTraceStorage.h"
#include "DbTransactionReactor.h"
#include "DbXrecord.h"
#include "DwgStream.h"
#include "KvError.h"
#include "KvGiInit.h"
#include "KvRxDictionary.h"
#include "KvRxModule.h"
#include "XData/XDataIterator.h"
#include "ProxyClass.h"
#include "ResBuf.h"
#include "Host/RxEventImpl.h"

#include <algorithm>
#include <iterator>

namespace {

struct Step {
  int position;
  void (*start)();
  void (*stop)();
};

template<class X> constexpr Step registered(int position) { return {position, &X::rxInit, &X::rxUninit}; }

// Extension objects hold nothing: one serves all objects of the classes that it is attached to.
template<class Extension> KvStaticRxObject<Extension> s_extension;

template<class Extended, class Protocol, class Extension> constexpr Step attached(int position) {
  return {position, [] { Extended::desc()->addX(Protocol::desc(), &s_extension<Extension>); },
          [] { Extended::desc()->delX(Protocol::desc()); }};
}

class KvDbDatabasePE : public KvDbBaseDatabasePE {
  KvDbBaseHostAppServices* appServices(KvRxObject* database) const override {
    return KvDbDatabasePtr(KvRxObjectPtr(database))->appServices();
  }
};

KvString nameInAudit(const KvRxObject* object) { // empty for what is no object of a drawing
  const bool isDbObject = !object || object->isKindOf(KvDbObject::desc());
  return isDbObject ? kvDbGetObjectName(static_cast<const KvDbObject*>(object)) : KvString();
}

void publishEvents() { // the same object under both names
  const KvSmartPtr<KvEditorImpl> events = KvEditorImpl::createObject();
  for (const KvChar* name : {L"KvEditor", L"KvRxEvent"}) kvrxSysRegistry()->putAt(KvString(name), events);
}
void withdrawEvents() {
  for (const KvChar* name : {L"KvEditor", L"KvRxEvent"}) kvrxSysRegistry()->remove(KvString(name));
}

// Runs from top to bottom at the start and back at the stop. The position gives each step its fixed place, with gaps
// for what is not built yet: thousands for the group, the rest for the place in it. A class never stands before its
// parent, an extension never before the two classes that it joins.
//    1  layers below the database                   9  system variables
//    2  classes of the application events          10  annotation scales and object contexts
//    3  the application event object               11  default extension for object contexts
//    4  bases of persistent objects                12  classes of long transactions
//    5  classes with a fixed type in DWG files     13  the long transaction manager
//    6  filers, values and all other classes       14  extensions for the layers below
//    7  extensions for views, plots, hyperlinks    15  layer states, geographic data, dynamic blocks
//    8  overrules, grips, selection filters        16  the annotation scale reactor manager
constexpr Step kSteps[] = {
    {1001, kvDbRootInitialize, kvDbRootUninitialize},
    {1002, kvGiInitialize, kvGiUninitialize},
    registered<KvRxEvent>(2001),
    registered<KvEditor>(2002),
    registered<KvRxEventImpl>(2003),
    registered<KvEditorImpl>(2004),
    {3001, publishEvents, withdrawEvents},
    registered<KvDbObject>(4001),
    registered<KvDbSymbolTable>(4003),
    registered<KvDbSymbolTableRecord>(4004),
    registered<KvDbDictionary>(5005),
    registered<KvDbLayerTable>(5008),
    registered<KvDbLayerTableRecord>(5009),
    registered<KvDbTextStyleTable>(5010),
    registered<KvDbTextStyleTableRecord>(5011),
    registered<KvDbLinetypeTable>(5012),
    registered<KvDbLinetypeTableRecord>(5013),
    registered<KvDbRegAppTable>(5020),
    registered<KvDbRegAppTableRecord>(5021),
    registered<KvDbXrecord>(5025),
    registered<KvDbPlaceHolder>(5026),
    registered<KvDbFiler>(6001),
    registered<KvDbDwgFiler>(6002),
    registered<KvDbSymbolTableIterator>(6003),
    registered<KvDbLinetypeTableIterator>(6005),
    registered<KvDbDictionaryIterator>(6006),
    registered<KvDbDictionaryWithDefault>(6007),
    registered<KvDbObjectReactor>(6008),
    registered<KvDbXrecordIterator>(6009),
    registered<KvDbFilerController>(6010),
    registered<KvDbDatabase>(6021),
    registered<KvDbDatabaseReactor>(6022),
    registered<KvDbIdMapping>(6025),
    registered<KvDbTransactionReactor>(6032),
    registered<KvProxyClass>(6050),
    registered<KvXDataIterator>(6052),
    registered<KvRxEventReactor>(6053),
    registered<KvEditorReactor>(6054),
    registered<KvDbHostAppServices>(6055),
    registered<KvResBuf>(6056),
    registered<KvDbCrypt>(6058),
    registered<KvDbDictionaryVar>(6061),
    registered<KvDwgStream>(6101),
    registered<KvDbDxfFiler>(6102),
    registered<KvDbObjectOverrule>(8001),
    registered<KvDbPropertiesOverrule>(8003),
    registered<KvDbEvalWatcherPE>(8012),
    registered<KvDbDgnLSPE>(8013),
    registered<KvDbObjectContextInterface>(10016),
    registered<KvDbObjectContextDefaultPE>(10017),
    attached<KvDbObject, KvDbObjectContextInterface, KvDbObjectContextDefaultPE>(11001),
    attached<KvDbDatabase, KvDbBaseDatabasePE, KvDbDatabasePE>(14001),
    {14002, [] { KvAuditInfo::setObjectNameFunc(nameInAudit); }, [] { KvAuditInfo::setObjectNameFunc(nullptr); }},
    registered<KvDbMatchProperties>(15001),
    registered<KvTraceStorage>(15014),
    registered<KvDbEvalVariant>(15015),
    registered<KvDbDynamicBlockReferencePE>(15016),
    registered<KvDbDynamicBlockPE>(15017),
};
static_assert(std::adjacent_find(std::begin(kSteps), std::end(kSteps),
                                 [](const Step& a, const Step& b) { return a.position >= b.position; }) ==
                  std::end(kSteps),
              "the steps stand in the order of their positions, each position once");

KvDbDwgClassMap* s_pDwgClassMap = nullptr;

void stopFrom(const Step* end) {
  while (end != kSteps) (--end)->stop();
}

class KvDbCoreModule : public KvRxModule {
public:
  KvDbCoreModule() {
    KV_ASSERT(s_pDwgClassMap == 0);
    s_pDwgClassMap = &m_dwgClassMap;
  }
  ~KvDbCoreModule() override { s_pDwgClassMap = nullptr; }

  void initModule() override {
    const Step* step = kSteps;
    try {
      for (; step != std::end(kSteps); ++step) step->start();
    } catch (...) {
      stopFrom(step); // a later start finds nothing left behind
      throw;
    }
  }
  void uninitModule() override { stopFrom(std::end(kSteps)); }

private:
  KvDbDwgClassMap m_dwgClassMap;
};

} // namespace

KV_DEFINE_MODULE(KvDbCoreModule);

KvDbDwgClassMap& kvDbDwgClassMap() {
  if (!s_pDwgClassMap) throw KvError(eNotInitialized);
  return *s_pDwgClassMap;
}

KvRxClass* kvdbDwgClassMapDesc(KvUInt16 type) { return kvDbDwgClassMap().getDesc(type); }
