// Who the library is: texts for "about" windows, logs and the headers of files.
#pragma once

#include "KvString.h"

class KvDbLibraryInfo {
public:
  virtual KvString productText() const = 0;
  virtual KvString versionText() const = 0; // "26.11"
  virtual KvString companyText() const = 0;
  virtual KvString legalNoticeText() const = 0;
  virtual KvString buildText() const = 0; // product and version in four parts

protected:
  ~KvDbLibraryInfo() = default;
};

const KvDbLibraryInfo* kvdbGetLibraryInfo();
