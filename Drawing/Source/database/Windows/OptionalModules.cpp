/*
 * Loads optional modules by name and lets them add to a window or react to its display. A missing
 * module is no error and adds nothing, while one with an unexpected interface throws.
 */
#include "OptionalModules.h"

#include "KvError.h"
#include "KvRxArrayIterator.h"
#include "KvRxDynamicLinker.h"
#include "KvRxObjectImpl.h"
#include "Module/ClassTable.h"
#include "SceneModules.h"

KV_DEFINE_ABSTRACT_CLASS(KvAveModule, KvRxModule);

// Returns null if the module is missing. Throws KvError_NotThatKindOfClass if it has another interface.
template<class Interface> static Interface* findModule(const KvChar* name) {
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(name);
  if (module.isNull()) return nullptr;
  auto* const found = dynamic_cast<Interface*>(module.get()); // the linker keeps the module loaded
  if (!found) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
  return found;
}

KvSmartPtr<KvRxIterator> kvdbLoadAveObjects(KvDbDatabase* drawing) {
  KvArray<KvRxObjectPtr> objects;
  if (auto* module = findModule<KvAveModule>(L"QX_Ave")) module->collectObjects(drawing, objects);
  // A missing module and one without objects give the same null, so addViews() needs a single
  // test.
  if (objects.isEmpty()) return nullptr;
  return KvRxObjectImpl<KvRxArrayIterator, KvRxIterator>::createObject(objects);
}

void kvdbNotifyCameraModule(KvDbDatabase* drawing) {
  if (auto* module = findModule<KvCameraModule>(L"ACCAMERA")) module->onDisplayed(drawing);
}
