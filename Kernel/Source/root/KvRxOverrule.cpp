#include "KvRxOverrule.h"

#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxDictionary.h"
#include "KvRxOverruleLists.h"
#include "KvThreads.h"
#include <algorithm>

KV_NO_CONS_DEFINE_MEMBERS(KvRxOverrule, KvRxObject);

std::atomic<bool> KvRxOverrule::s_bIsOverruling{false};

namespace {

KvMutex g_changing; // adding and removing; operations read snapshots

using List = KvRxOverruleLists::List;

std::shared_ptr<const List> listOf(const KvRxClass* cls, KvRxOverruleLists* lists, int kind) {
  return cls && lists && kind > 0 && kind < KvRxOverruleLists::kKinds ? lists->lists[kind].load() : nullptr;
}

KvRxOverrule* firstApplicable(const List& list, size_t from, const KvRxObject* subject) {
  for (size_t i = from; i < list.size(); ++i)
    if (list[i]->isApplicable(subject)) return list[i].get();
  return nullptr;
}

// Runs `change` on every registered class derived from `cls`, itself included.
template<class Change>
void forEachDerived(KvRxClass* cls, Change change) {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (classes.isNull()) return;
  for (auto it = classes->newIterator(KvRx::kDictById); !it->done(); it->next()) {
    KvSmartPtr<KvRxClass> derived = KvRxClass::cast(it->object());
    if (!derived.isNull() && derived->isDerivedFrom(cls)) change(derived.get());
  }
}

} // namespace

void KvRxOverrule::addOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind, bool atEnd) {
  if (!cls || !overrule || kind <= 0 || kind >= KvRxOverruleLists::kKinds) throw KvError(eInvalidInput);
  KvMutexAutoLock lock(g_changing);
  forEachDerived(cls, [&](KvRxClass* derived) {
    auto& lists = derived->m_pImpl->m_pOverrules;
    const auto current = listOf(derived, lists, kind);
    auto changed = current ? std::make_shared<List>(*current) : std::make_shared<List>();
    changed->insert(atEnd ? changed->end() : changed->begin(), KvSmartPtr<KvRxOverrule>(overrule));
    KvRxOverruleLists::of(derived->m_pImpl).lists[kind].store(std::move(changed));
  });
}

void KvRxOverrule::removeOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind) {
  KvMutexAutoLock lock(g_changing);
  forEachDerived(cls, [&](KvRxClass* derived) {
    const auto current = listOf(derived, derived->m_pImpl->m_pOverrules, kind);
    if (!current) return;
    auto changed = std::make_shared<List>(*current);
    const auto place = std::find(changed->begin(), changed->end(), overrule);
    if (place == changed->end()) return;
    changed->erase(place);
    KvRxOverruleLists::of(derived->m_pImpl).lists[kind].store(changed->empty() ? nullptr : std::move(changed));
  });
}

KvRxOverrule* KvRxOverrule::first(const KvRxObject* subject, int kind) {
  if (!isOverruling() || !subject) return nullptr;
  const KvRxClass* cls = subject->isA();
  const auto list = cls ? listOf(cls, cls->m_pImpl->m_pOverrules, kind) : nullptr;
  return list ? firstApplicable(*list, 0, subject) : nullptr;
}

// Goes on from where `current` stands in the subject's own list: overrules are shared by classes, calls and threads, so
// they hold no link themselves.
KvRxOverrule* KvRxOverrule::next(const KvRxOverrule* current, const KvRxObject* subject, int kind) {
  if (!subject) return nullptr;
  const KvRxClass* cls = subject->isA();
  const auto list = cls ? listOf(cls, cls->m_pImpl->m_pOverrules, kind) : nullptr;
  if (!list) return nullptr;
  for (size_t i = 0; i < list->size(); ++i)
    if ((*list)[i].get() == current) return firstApplicable(*list, i + 1, subject);
  return nullptr;
}

void KvRxOverrule::inheritOverrules(KvRxClass* cls) {
  KvMutexAutoLock lock(g_changing);
  const KvRxClass* parent = cls->myParent();
  if (!parent) return;
  for (int kind = 1; kind < KvRxOverruleLists::kKinds; ++kind)
    if (auto list = listOf(parent, parent->m_pImpl->m_pOverrules, kind))
      KvRxOverruleLists::of(cls->m_pImpl).lists[kind].store(std::move(list));
}

void KvRxOverrule::dropOverrules(KvRxClass* cls) {
  KvMutexAutoLock lock(g_changing);
  if (KvRxOverruleLists* lists = cls->m_pImpl->m_pOverrules)
    for (auto& list : lists->lists) list.store(nullptr);
}
