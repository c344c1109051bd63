// The class section of DWG files. After AC1015 it begins with the last class number, and each entry has five more
// numbers.
#include "DbDrawingClasses.h"
#include "DbDatabase.h"
#include "RxClassesDictionaryImpl.h"
#include "DbClassList.h"
#include "DbDwgFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "Host/HostReports.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"

static constexpr int kFirstNumber = KvRxClassesDictionaryImpl::kFirstNumber;
static constexpr int kLastNumber = KvRxClassesDictionaryImpl::kLastNumber;

// --- writing

KvString kvdbAppNameFor(const KvRxClass* cls, KvDb::DwgVersion version) {
  const KvAppNameCallback callback = cls->appNameCallbackPtr();
  if (!callback) return cls->appName();
  KvString name;
  callback(cls, name, version);
  return name;
}

// Writes the data of the registered class or, if it is not registered, those in the drawing's list. In a file of the
// version that the drawing came from, each class keeps the version that it had there, since objects that are stored
// without being interpreted have that form.
static void writeRecord(KvDbDwgFiler* filer, int number, const KvRxClass* listed) {
  const KvDb::DwgVersion version = filer->dwgVersion();
  const KvRxClass* registered = kvdbClassByName(listed->name());
  const KvRxClass* cls = registered ? registered : listed;
  filer->wrInt16(static_cast<KvInt16>(number));
  filer->wrInt16(static_cast<KvInt16>(cls->proxyFlags() & (version > KvDb::vAC13 ? 0x7FFF : 0xFFFF)));
  filer->wrString(kvdbAppNameFor(cls, version));
  filer->wrString(cls->name());
  KvTrace(L"%d : %ls\n", number, cls->name().c_str());
  filer->wrString(cls->dxfName());
  filer->wrBool(!registered);
  filer->wrInt16(static_cast<KvInt16>(classItemClassId(cls)));
  if (version <= KvDb::vAC15) return;
  const KvDbDatabase* drawing = filer->database();
  const bool isOwnVersion = drawing->originalFileType() == KvDb::kDwg && drawing->originalFileVersion() == version;
  KvDb::MaintReleaseVer maintRelease;
  const KvDb::DwgVersion classVersion = (isOwnVersion ? listed : cls)->getClassVersion(&maintRelease);
  filer->wrInt32(static_cast<KvInt32>(static_cast<const KvProxyClass*>(listed)->numObjects()));
  filer->wrInt32(classVersion);
  filer->wrInt32(maintRelease);
  filer->wrInt32(0);
  filer->wrInt32(0);
}

void dwgOutClassesData(KvDbDwgFiler* filer) {
  const KvDbDrawingClasses& listed = KvDbDrawingClasses::of(filer->database());
  int last = kFirstNumber - 1 + static_cast<int>(listed.classCount());
  while (last >= kFirstNumber && !listed.classAt(last)) --last; // readers stop after the entry with this number
  if (filer->dwgVersion() > KvDb::vAC15) {
    filer->wrInt32(last);
    filer->wrBool(true);
  }
  for (int number = kFirstNumber; number <= last; ++number)
    if (const KvRxClass* cls = listed.classAt(number)) writeRecord(filer, number, cls);
}

// --- reading

static KvSmartPtr<KvProxyClass> readDescription(KvDbDwgFiler& filer) {
  KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setProxyFlags(filer.rdInt16());
  cls->setAppName(filer.rdString());
  cls->setName(filer.rdString());
  cls->setDxfName(filer.rdString());
  cls->setWasAProxy(filer.rdBool());
  cls->setItemClassId(filer.rdInt16());
  if (filer.dwgVersion() <= KvDb::vAC15) return cls;
  cls->setNumObjects(filer.rdInt32());
  const KvInt32 version = filer.rdInt32(), maintRelease = filer.rdInt32();
  cls->setClassVersion(version, maintRelease);
  filer.rdInt32();
  filer.rdInt32();
  return cls;
}

void KvDbFilerController::loadClasses(KvDbDwgFiler& filer, KvUInt64 endPosition) {
  constexpr KvUInt64 kPadding = 7; // bits that fill up the last byte; every entry is longer
  const bool hasHead = filer.dwgVersion() > KvDb::vAC15;
  const KvInt32 last = hasHead ? filer.rdInt32() : kLastNumber;
  if (hasHead) filer.rdBool();

  std::vector<std::pair<int, KvSmartPtr<KvProxyClass>>> records;
  int number = kFirstNumber - 1;
  while (number != last && filer.tell() + kPadding < endPosition) {
    const int next = filer.rdInt16();
    if (next <= number || next > last) throw KvError_DwgObjectImproperlyRead();
    number = next;
    records.emplace_back(number, readDescription(filer));
  }
  if (filer.tell() > endPosition || (hasHead && number < last)) throw KvError_DwgObjectImproperlyRead();

  KvRxClassesDictionaryImpl& classes = KvDbDrawingClasses::of(database()).classes();
  KvRxClassesDictionaryImpl::State before = classes.state();
  try {
    for (const auto& [number, cls] : records) addClass(cls, number);
  } catch (...) {
    classes.restore(std::move(before));
    throw;
  }
}

// Class entries name their application as "name|description", possibly in double quotes. Newer programs list hundreds
// of classes of a few applications, and each search for one reads the disk.
void KvDbFilerController::loadApplicationOf(const KvProxyClass& cls) {
  KvString name = cls.appName();
  name.trimLeft(L'"');
  if (const int bar = name.find(L'|'); bar >= 0) name = name.left(bar);
  name.trimRight(L'"').trimLeft().trimRight();
  if (!m_requestedApps.insert(name).second) return;
  try {
    kvrxDynamicLinker()->loadApp(name, true, true);
  } catch (const std::exception& error) { // its objects are proxies, as if the module were missing
    KvDbBaseHostAppServices& host = kvdbHostOf(database());
    host.warning(host.formatMessage(msgApplication, name) + L": " + KvString::fromUtf8(error.what()));
  }
}

// Corrects the case of the class name, since the drawing's list ignores case but the class dictionary does not.
// Otherwise the class would be found when the drawing is written, but not when it is read.
void KvDbFilerController::respell(KvProxyClass& cls) {
  if (kvdbClassByName(cls.name())) return;
  const KvSmartPtr<KvRxDictionary> all = kvrxClassDictionary();
  if (const KvUInt32 size = all->numEntries(); size != m_numRegistered) { // an application has added classes
    m_registeredClasses.clear();
    for (const auto it = all->newIterator(); !it->done(); it->next()) m_registeredClasses.insert(it->currentKey());
    m_numRegistered = size;
  }
  if (const auto found = m_registeredClasses.find(cls.name()); found != m_registeredClasses.end()) cls.setName(*found);
}

void KvDbFilerController::addClass(KvProxyClass* cls, KvInt32 number) {
  // A bit of DEMANDLOAD: load the application when a drawing contains its objects.
  constexpr int kWhenADrawingHasItsObjects = 1;
  const KvDbHostAppServices* host = database()->appServices();
  if (host && (host->getDEMANDLOAD() & kWhenADrawingHasItsObjects) && cls->numObjects() &&
      !kvdbClassByName(cls->name()))
    loadApplicationOf(*cls);
  respell(*cls);
  if (number < 0)
    kvDbAppendClass(database(), cls, true);
  else
    kvDbAppendClass(database(), static_cast<KvUInt32>(number), cls);
}
