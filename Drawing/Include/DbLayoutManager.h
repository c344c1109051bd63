// KvDbLayoutManager: the layouts of any drawing of a host, and who listens to what becomes of them. The host services
// have one; see KvDbDatabase for what its operations do and throw.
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

// Each "to be" of removing, copying and renaming is followed by its success or its abort.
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
  virtual void plotStyleTableChanged(Name, Layout) {} // the library never sends it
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
  // A copy of a sheet of any drawing, with all that lies on it; tab 0: the last. A name that is taken gives way to a
  // numbered one. Null, and nothing has changed, for no sheet, the model's layout, a bad name and any other failure.
  virtual KvDbObjectId cloneLayout(KvDbDatabase* database, const KvDbLayout* original, const KvString& name,
                                   int tabOrder = 0);
  virtual void deleteLayout(KvDbDatabase* database, const KvString& name);

  virtual KvDbObjectId getNonRectVPIdFromClipId(const KvDbObjectId& clipEntity); // the viewport that it clips, or null
  virtual bool isVpnumClipped(const KvDbDatabase* database, int number);         // always eNotApplicable

  // --- reactors are held until they are removed; null and known ones are ignored
  virtual void addReactor(KvDbLayoutManagerReactor* reactor);
  virtual void removeReactor(KvDbLayoutManagerReactor* reactor);
  void fireLayoutsReordered(); // for a host that has changed the order of tabs

private:
  KvMutex m_mutex; // drawings of several threads share it
  KvArray<KvSmartPtr<KvDbLayoutManagerReactor>> m_reactors;
  friend class KvDbLayoutManagerImpl;
};
