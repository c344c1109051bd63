// Text and fonts as the layers above and the host supply them.
#pragma once

#include "KvArray.h"
#include "KvRxDefs.h"

class KvCharacterProperties;

// Reads a text character by character, with the properties that its control sequences set.
class KvBaseTextIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvBaseTextIterator);
  virtual KvChar nextChar() = 0; // 0 at the end and from then on
  virtual const KvCharacterProperties& currProperties() const = 0;
  virtual int currPos() const = 0;
};

// Optional; a host enters it into the system registry under "KvDbFontServices".
class KvFontServices : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvFontServices);
  virtual bool getSystemFontFolders(KvArray<KvString>& folders) const = 0;
  virtual void collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory,
                                           const KvString& filter) const = 0;
};
