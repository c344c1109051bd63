#pragma once

#include "Objects/DbObjectImpl.h"

class KvDbIdBufferImpl : public KvDbObjectImpl {
public:
  KvDbObjectIdArray m_ids;
  KvUInt8 m_filedByte = 0; // a byte in DWG files, which has no meaning here
};
