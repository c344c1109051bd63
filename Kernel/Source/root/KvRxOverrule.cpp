/*
 * Keeps a list of overrules for each class and kind, and finds the next one that applies to an
 * object. Adding and removing store a changed copy of the list in the given class and in the
 * registered classes derived from it, so a lookup needs only the list of the object's own class.
 * One mutex puts changes in sequence; lookups do not take it and finish with the list they
 * fetched. A class that is registered later is not reached by earlier additions and gets them
 * through inheritOverrules().
 */
#include "KvRxOverrule.h"

#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxDictionary.h"
#include "KvThreads.h"
#include <algorithm>

KV_NO_CONS_DEFINE_MEMBERS(KvRxOverrule, KvRxObject);

std::atomic<bool> KvRxOverrule::s_bIsOverruling{false};

namespace {

using Overrules = KvRxClassImpl::Overrules;

KvMutex g_changing; // adding and removing

// The kind is used as an index into m_overrules, so this test has to come before listOf() and
// setList().
bool isKind(int kind) { return kind >= KvRx::kObjectOverrule && kind <= KvRx::kVisibilityOverrule; }

// The shared pointer is copied inside read(), which keeps the list alive for the caller even if
// another thread replaces it.
std::shared_ptr<const Overrules> listOf(const KvRxClassImpl* impl, int kind) {
  return impl->m_overrules[kind].read([](const auto* list) { return list ? *list : nullptr; });
}

void setList(KvRxClassImpl* impl, int kind, std::shared_ptr<const Overrules> list) {
  using Shared = std::shared_ptr<const Overrules>;
  // An empty list is stored as null, so lookups return early once the last overrule is gone.
  impl->m_overrules[kind].replace(list && !list->empty() ? std::make_unique<const Shared>(std::move(list)) : nullptr);
}

// Calls `change` for `cls` and every registered class derived from it.
template<class Change> void forEachDerived(KvRxClass* cls, Change change) {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (classes.isNull()) return;
  for (auto it = classes->newIterator(KvRx::kDictById); !it->done(); it->next()) {
    KvSmartPtr<KvRxClass> derived = KvRxClass::cast(it->object());
    if (!derived.isNull() && derived->isDerivedFrom(cls)) change(derived.get());
  }
}

} // namespace

void KvRxOverrule::addOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind, bool atEnd) {
  if (!cls || !overrule || !isKind(kind)) throw KvError(eInvalidInput);
  KvMutexAutoLock lock(g_changing);
  forEachDerived(cls, [&](KvRxClass* derived) {
    const auto current = listOf(derived->m_pImpl, kind);
    auto changed = current ? std::make_shared<Overrules>(*current) : std::make_shared<Overrules>();
    // Duplicates are allowed, and each addition needs its own removal.
    changed->insert(atEnd ? changed->end() : changed->begin(), KvSmartPtr<KvRxOverrule>(overrule));
    setList(derived->m_pImpl, kind, std::move(changed));
  });
}

void KvRxOverrule::removeOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind) {
  if (!isKind(kind)) throw KvError(eInvalidInput);
  KvMutexAutoLock lock(g_changing);
  forEachDerived(cls, [&](KvRxClass* derived) {
    const auto current = listOf(derived->m_pImpl, kind);
    if (!current) return;
    auto changed = std::make_shared<Overrules>(*current);
    // Only the first entry is erased: removing A from [A, B, A] leaves [B, A].
    const auto place = std::find(changed->begin(), changed->end(), overrule);
    if (place == changed->end()) return;
    changed->erase(place);
    setList(derived->m_pImpl, kind, std::move(changed));
  });
}

// Continues after `previous` in the list of the subject's class. Overrules are shared by classes, calls and threads, so
// they cannot store the next one themselves. An overrule that was added for a class and also for its base is called
// only once, at its first position.
KvSmartPtr<KvRxOverrule> KvRxOverrule::applicableFrom(const KvRxOverrule* previous, const KvRxObject* subject,
                                                      int kind) {
  const KvRxClass* cls = subject && isKind(kind) ? subject->isA() : nullptr;
  const auto list = cls ? listOf(cls->m_pImpl, kind) : nullptr;
  if (!list) return nullptr;
  auto it = list->begin();
  // With [A, B, A] and A as `previous`, the search goes on at B, and the second A is skipped
  // because it already occurs before. If `previous` has been removed meanwhile, the iterator is at
  // the end and the result is null.
  if (previous && (it = std::find(it, list->end(), previous)) != list->end()) ++it;
  for (; it != list->end(); ++it)
    if (std::find(list->begin(), it, it->get()) == it && (*it)->isApplicable(subject)) return *it;
  return nullptr;
}

// Parent and child share the same list objects until one of them changes, since a change replaces
// the pointer and not the contents.
void KvRxOverrule::inheritOverrules(KvRxClass* cls) {
  KvMutexAutoLock lock(g_changing);
  if (const KvRxClass* parent = cls->myParent())
    for (int kind = KvRx::kObjectOverrule; isKind(kind); ++kind)
      setList(cls->m_pImpl, kind, listOf(parent->m_pImpl, kind));
}

void KvRxOverrule::dropOverrules(KvRxClass* cls) {
  KvMutexAutoLock lock(g_changing);
  for (int kind = KvRx::kObjectOverrule; isKind(kind); ++kind) setList(cls->m_pImpl, kind, nullptr);
}
