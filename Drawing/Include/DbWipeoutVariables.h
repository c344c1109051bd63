// KvDbWipeoutVariables: stores whether the wipeouts of a drawing show their frames. Each drawing has at most one such
// object, as entry ACAD_WIPEOUT_VARS of the named-object dictionary. The class belongs to the entity module.
#pragma once

#include "DbObject.h"

class KvDbWipeoutVariables : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbWipeoutVariables, KvDbWipeoutVariablesImpl);

  virtual bool showFrame() const;
  virtual void setShowFrame(bool show, bool alsoVariable); // alsoVariable: sets the variable WIPEOUTFRAME accordingly

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbWipeoutVariablesPtr = KvSmartPtr<KvDbWipeoutVariables>;

// Opens the object of the drawing. If there is none, returns null or, for mode kForWrite, a new one; creating it throws
// if the entity module is not loaded. Throws KvError_WithId if the object cannot be opened in this mode.
KvDbWipeoutVariablesPtr openWipeoutVariables(const KvDbDatabase* database, KvDb::OpenMode mode);
