// One rule for all iterators: for (; !it->done(); it->next()) use(it->object());
#pragma once

#include "KvRxDefs.h"

class KvRxIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxIterator);
  virtual bool done() const = 0;
  virtual bool next() = 0;                  // true while an element is current after the step
  virtual KvRxObjectPtr object() const = 0; // null past the end
};

class KvRxDictionaryIterator : public KvRxIterator {
public:
  KV_DECLARE_MEMBERS(KvRxDictionaryIterator);
  virtual KvString currentKey() const = 0;
  virtual KvUInt32 id() const = 0;
};
