// Product information for "about" dialogs, logs and file headers.
#pragma once

#include "KvString.h"

class KvDbLibraryInfo {
public:
  virtual KvString productText() const = 0;
  virtual KvString versionText() const = 0; // "26.11"
  virtual KvString companyText() const = 0;
  virtual KvString legalNoticeText() const = 0;
  virtual KvString buildText() const = 0; // product name and four-part version

protected:
  ~KvDbLibraryInfo() = default;
};

const KvDbLibraryInfo* kvdbGetLibraryInfo();
