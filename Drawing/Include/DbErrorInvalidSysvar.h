// Exceptions thrown when a system variable is read or set by name. All have the code eInvalidInput; the description
// names the accepted values where they are known.
#pragma once

#include "KvError.h"
#include "ResBuf.h"

class KvError_InvalidSysvarValue : public KvError { // the value is not allowed for the variable
public:
  explicit KvError_InvalidSysvarValue(const KvString& name);
  KvError_InvalidSysvarValue(const KvString& name, int min, int max);
  KvError_InvalidSysvarValue(const KvString& name, double min, double max);
  ~KvError_InvalidSysvarValue() override;
  KvString name() const;
  KvResBufPtr limmin() const; // accepted range as kRtInt32 or kRtDouble; null if none was given
  KvResBufPtr limmax() const;
};

class KvError_UnknownSysvar : public KvError { // there is no variable of that name
public:
  explicit KvError_UnknownSysvar(const KvString& name);
  ~KvError_UnknownSysvar() override;
  KvString name() const;
};

class KvError_ModelSpaceSysvar : public KvError { // the variable is not available in model space
public:
  explicit KvError_ModelSpaceSysvar(const KvString& name);
  ~KvError_ModelSpaceSysvar() override;
  KvString name() const;
};
