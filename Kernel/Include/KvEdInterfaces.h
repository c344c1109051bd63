// What a host offers to commands: input and output, the context of a command, and followers of interactive selection.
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

// What one command works with.
class KvEdCommandContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvEdCommandContext);
  virtual KvEdBaseUserIO* userIO() = 0;
  virtual KvRxObject* funcIO() = 0;       // input and output of function calls
  virtual KvRxObject* baseDatabase() = 0; // null when the command works on no drawing
  virtual void setParam(const KvString& name, KvRxObject* object) = 0;
  virtual KvRxObjectPtr param(const KvString& name) const = 0;

  // --- objects that commands leave for each other
  virtual KvRxObjectPtr arbitraryDataAt(const KvString& name) const;       // null when absent
  virtual void setArbitraryData(const KvString& name, KvRxObject* object); // null removes
  virtual void clearArbitraryData();

private:
  KvSmartPtr<KvRxDictionary> m_arbitraryData; // made on first use
};

// Draws while the user picks or drags.
class KvEdInputTracker : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvEdInputTracker);
  virtual int addDrawables(KvGsView* view) = 0; // how many
  virtual void removeDrawables(KvGsView* view) = 0;
};

// Hears of everything that enters or leaves a selection; false refuses it.
class KvSSetTracker : public KvEdInputTracker {
public:
  KV_DECLARE_MEMBERS(KvSSetTracker);
  virtual bool append(const KvDbBaseFullSubentPath& path, const KvDbSelectionMethod* method) = 0;
  virtual bool append(KvDbStub* entity, const KvDbSelectionMethod* method) = 0;
  virtual bool remove(const KvDbBaseFullSubentPath& path, const KvDbSelectionMethod* method) = 0;
  virtual bool remove(KvDbStub* entity, const KvDbSelectionMethod* method) = 0;
  virtual bool trackSubentities() const { return false; }
};
