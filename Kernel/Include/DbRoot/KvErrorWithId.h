// Errors about one object of a drawing: "Object was erased: <AcDbLine> (1F)".
#pragma once

#include "KvDbHandle.h"
#include "KvError.h"
#include "KvErrorContext.h"

class KvDbStub;

class KvErrorContextWithId : public KvErrorContext {
public:
  KV_DECLARE_MEMBERS(KvErrorContextWithId);
  // one reference, for KvError
  static KvErrorContextWithId* create(KvResult code, KvDbStub* id, const KvString& className);
  KvString description() const override;
  KvResult code() const override { return m_code; }
  KvDbStub* id() const { return m_pId; } // good only while the object's database lives

private:
  KvResult m_code = eTextError;
  KvDbStub* m_pId = nullptr;
  KvDbHandle m_handle; // copied: the text is made when the stub may be gone
  KvString m_className;
};

class KvError_WithId : public KvError {
public:
  KvError_WithId(KvResult code, KvDbStub* id, const KvString& className = KvString());
  ~KvError_WithId() override;
  KvDbStub* id() const;
};
