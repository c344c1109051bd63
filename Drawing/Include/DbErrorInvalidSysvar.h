// Errors about a system variable, thrown where one is set or asked for by name. All have the code eInvalidInput; the
// text says what would have been accepted.
#pragma once

#include "KvError.h"
#include "ResBuf.h"

class KvError_InvalidSysvarValue : public KvError { // a value that the variable does not take
public:
  explicit KvError_InvalidSysvarValue(const KvString& name);
  KvError_InvalidSysvarValue(const KvString& name, int min, int max);
  KvError_InvalidSysvarValue(const KvString& name, double min, double max);
  ~KvError_InvalidSysvarValue() override;
  KvString name() const;
  KvResBufPtr limmin() const; // the accepted range, as kRtInt32 or kRtDouble; null when none was given
  KvResBufPtr limmax() const;
};

class KvError_UnknownSysvar : public KvError { // no variable of that name
public:
  explicit KvError_UnknownSysvar(const KvString& name);
  ~KvError_UnknownSysvar() override;
  KvString name() const;
};

class KvError_ModelSpaceSysvar : public KvError { // not available in model space
public:
  explicit KvError_ModelSpaceSysvar(const KvString& name);
  ~KvError_ModelSpaceSysvar() override;
  KvString name() const;
};
