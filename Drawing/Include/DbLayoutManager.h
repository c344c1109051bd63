// KvDbLayoutManager: access to the layouts of any drawing, and notifications about changes of layouts. The host
// application services own one manager. The functions that KvDbDatabase has too return and throw the same as there.
//
//   struct Tabs : KvDbLayoutManagerReactor {
//     void layoutSwitched(const KvString& name, const KvDbObjectId& layout) override;
//   };
//   services.layoutManager()->addReactor(&tabs);
#pragma once

#include "DbObjectId.h"
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvThreads.h"

class KvDbDatabase;
class KvDbLayout;

// Each "ToBe" notification about removing, copying or renaming is followed by the one for success or for the abort.
class KvDbLayoutManagerReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayoutManagerReactor);
  using Name = const KvString&;
  using Layout = const KvDbObjectId&;

  virtual void layoutCreated(Name, Layout) {}
  virtual void layoutToBeRemoved(Name, Layout) {}
  virtual void layoutRemoved(Name, Layout) {}
  virtual void abortLayoutRemoved(Name, Layout) {}
  virtual void layoutToBeCopied(Name, Layout) {}
  virtual void layoutCopied(Name, Layout, Name /*ofCopy*/, Layout /*copy*/) {}
  virtual void abortLayoutCopied(Name, Layout) {}
  virtual void layoutToBeRenamed(Name /*oldName*/, Name /*newName*/, Layout) {}
  virtual void layoutRenamed(Name /*oldName*/, Name /*newName*/, Layout) {}
  virtual void abortLayoutRename(Name /*oldName*/, Name /*newName*/, Layout) {}
  virtual void layoutToBeDeactivated(Name, Layout) {}
  virtual void layoutSwitched(Name, Layout) {}
  virtual void plotStyleTableChanged(Name, Layout) {} // not sent by the library
  virtual void layoutsReordered() {}
};

class KvDbLayoutManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayoutManager);

  virtual void setCurrentLayout(KvDbDatabase* database, const KvDbObjectId& layout);
  virtual KvString findActiveLayout(const KvDbDatabase* database, bool allowModel);
  virtual KvDbObjectId getActiveLayoutBTRId(const KvDbDatabase* database);
  virtual KvDbObjectId findLayoutNamed(const KvDbDatabase* database, const KvString& name);
  virtual int countLayouts(const KvDbDatabase* database);
  virtual KvDbObjectId createLayout(KvDbDatabase* database, const KvString& name, KvDbObjectId* block = nullptr);
  virtual void renameLayout(KvDbDatabase* database, const KvString& oldName, const KvString& newName);
  // Copies a paper-space layout of any drawing with everything on it. With tabOrder 0 the copy becomes the last tab.
  // Returns null and changes nothing if `original` is null or the layout of model space, if the name is invalid or in
  // use, or on any other error.
  //
  // In a copy within the drawing, handles in extended data (1005) lead to the objects of the original sheet: replace
  // them in KvRxEventReactor::endDeepClone by those of the mapping. Links between sheets that are copied one by one
  // into another drawing become null: copy the blocks of all sheets with deferXlation, then their layouts, with one
  // mapping.
  virtual KvDbObjectId cloneLayout(KvDbDatabase* database, const KvDbLayout* original, const KvString& name,
                                   int tabOrder = 0);
  virtual void deleteLayout(KvDbDatabase* database, const KvString& name);

  // The viewport that is clipped by this entity; null if there is none.
  virtual KvDbObjectId getNonRectVPIdFromClipId(const KvDbObjectId& clipEntity);
  virtual bool isVpnumClipped(const KvDbDatabase* database, int number); // always throws eNotApplicable

  // --- reactors are held until they are removed. Adding null or the same reactor again has no effect.
  virtual void addReactor(KvDbLayoutManagerReactor* reactor);
  virtual void removeReactor(KvDbLayoutManagerReactor* reactor);
  void fireLayoutsReordered(); // call this after changing the order of tabs

private:
  KvMutex m_mutex; // protects m_reactors, as drawings in several threads share the manager
  KvArray<KvSmartPtr<KvDbLayoutManagerReactor>> m_reactors;
  friend class KvDbLayoutManagerImpl;
};
