// An object of a host's own class: one number and one reference, filed, changed under undo.
#pragma once

#include "DbDatabase.h"
#include "DbDwgFiler.h"

class Part : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Part);
  KvInt32 number() const {
    assertReadEnabled();
    return m_number;
  }
  void setNumber(KvInt32 number) {
    assertWriteEnabled();
    m_number = number;
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult read = KvDbObject::dwgInFields(filer);
    if (read == eOk) m_number = filer->rdInt32();
    return read;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbObject::dwgOutFields(filer);
    filer->wrInt32(m_number);
  }
  KvResult refusal = eOk; // what opening and erasing answer
  bool throwsOnClose = false;

protected:
  KvResult subOpen(KvDb::OpenMode mode) override { return mode == KvDb::kForRead ? eOk : refusal; }
  KvResult subErase(bool) override { return refusal; }
  void subClose() override {
    if (throwsOnClose) throw KvError(L"closing fails");
  }

private:
  KvInt32 m_number = 0;
};
