// KvRxIterator: the base of all iterators, used as in: for (; !it->done(); it->next()) use(it->object());
#pragma once

#include "KvRxDefs.h"

class KvRxIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxIterator);
  virtual bool done() const = 0;
  virtual bool next() = 0;                  // false if there are no more elements
  virtual KvRxObjectPtr object() const = 0; // null past the end
};

class KvRxDictionaryIterator : public KvRxIterator {
public:
  KV_DECLARE_MEMBERS(KvRxDictionaryIterator);
  virtual KvString currentKey() const = 0;
  virtual KvUInt32 id() const = 0;
};
