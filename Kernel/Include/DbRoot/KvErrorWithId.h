// Errors that concern one object of a drawing, such as "Object was erased: <AcDbLine> (1F)".
#pragma once

#include "KvDbHandle.h"
#include "KvError.h"
#include "KvErrorContext.h"

class KvDbStub;

class KvErrorContextWithId : public KvErrorContext {
public:
  KV_DECLARE_MEMBERS(KvErrorContextWithId);
  // Returns a context with one reference, which is passed to the constructor of KvError.
  static KvErrorContextWithId* create(KvResult code, KvDbStub* id, const KvString& className);
  KvString description() const override;
  KvResult code() const override { return m_code; }
  KvDbStub* id() const { return m_pId; } // valid only while the object's database exists

private:
  KvResult m_code = eTextError;
  KvDbStub* m_pId = nullptr;
  KvDbHandle m_handle; // copied, since the stub may be freed before the text is made
  KvString m_className;
};

class KvError_WithId : public KvError {
public:
  KvError_WithId(KvResult code, KvDbStub* id, const KvString& className = KvString());
  ~KvError_WithId() override;
  KvDbStub* id() const;
};
