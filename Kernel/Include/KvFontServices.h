// Interfaces for text and fonts, implemented by the layers above and by the application.
#pragma once

#include "KvArray.h"
#include "KvRxDefs.h"

class KvCharacterProperties;

// Reads a text character by character, with the properties that its control sequences set.
class KvBaseTextIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvBaseTextIterator);
  virtual KvChar nextChar() = 0; // 0 at the end, also if called again
  virtual const KvCharacterProperties& currProperties() const = 0;
  virtual int currPos() const = 0;
};

// Optional: an application can put it into the system registry (kvrxSysRegistry) under the name "KvDbFontServices".
class KvFontServices : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvFontServices);
  virtual bool getSystemFontFolders(KvArray<KvString>& folders) const = 0;
  virtual void collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory,
                                           const KvString& filter) const = 0;
};
