// KvDbWipeoutVariables: whether the wipeouts of a drawing show their frames. The class belongs to the entity module;
// the one object is the entry ACAD_WIPEOUT_VARS of the named-object dictionary.
#pragma once

#include "DbObject.h"

class KvDbWipeoutVariables : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbWipeoutVariables, KvDbWipeoutVariablesImpl);

  virtual bool showFrame() const;
  virtual void setShowFrame(bool show, bool alsoVariable); // alsoVariable: WIPEOUTFRAME follows where it disagrees

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbWipeoutVariablesPtr = KvSmartPtr<KvDbWipeoutVariables>;

// Where there is none, or an object of another class, one is made for write (that throws without the entity module);
// else the answer is null. KvError_WithId for one that cannot be opened in that mode.
KvDbWipeoutVariablesPtr openWipeoutVariables(const KvDbDatabase* database, KvDb::OpenMode mode);
