// What an application implements for commands: input and output, the context of a command, and trackers of interactive
// input and selection.
#pragma once

#include "KvRxDefs.h"

class KvDbBaseFullSubentPath;
class KvDbSelectionMethod;
class KvDbStub;
class KvGsView;
class KvRxDictionary;

class KvEdBaseUserIO : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvEdBaseUserIO);
  virtual KvString getString(const KvString& prompt) = 0;
  virtual void putString(const KvString& text) = 0;
};

// What a running command has access to.
class KvEdCommandContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvEdCommandContext);
  virtual KvEdBaseUserIO* userIO() = 0;
  virtual KvRxObject* funcIO() = 0;       // input and output of function calls
  virtual KvRxObject* baseDatabase() = 0; // null if the command has no drawing
  virtual void setParam(const KvString& name, KvRxObject* object) = 0;
  virtual KvRxObjectPtr param(const KvString& name) const = 0;

  // --- objects that commands store for each other
  virtual KvRxObjectPtr arbitraryDataAt(const KvString& name) const;       // null if there is none
  virtual void setArbitraryData(const KvString& name, KvRxObject* object); // null removes the entry
  virtual void clearArbitraryData();

private:
  KvSmartPtr<KvRxDictionary> m_arbitraryData; // made on first use
};

// Draws while the user picks or drags.
class KvEdInputTracker : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvEdInputTracker);
  virtual int addDrawables(KvGsView* view) = 0; // returns how many
  virtual void removeDrawables(KvGsView* view) = 0;
};

// Is notified of everything that is added to a selection or removed from it, and can refuse it by returning false.
class KvSSetTracker : public KvEdInputTracker {
public:
  KV_DECLARE_MEMBERS(KvSSetTracker);
  virtual bool append(const KvDbBaseFullSubentPath& path, const KvDbSelectionMethod* method) = 0;
  virtual bool append(KvDbStub* entity, const KvDbSelectionMethod* method) = 0;
  virtual bool remove(const KvDbBaseFullSubentPath& path, const KvDbSelectionMethod* method) = 0;
  virtual bool remove(KvDbStub* entity, const KvDbSelectionMethod* method) = 0;
  virtual bool trackSubentities() const { return false; }
};
