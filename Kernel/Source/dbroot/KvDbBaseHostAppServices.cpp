#include "DbRoot/KvDbBaseHostAppServices.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvRxInit.h"
#include "gi/KvTrueTypeFont.h"
#include <cstdlib>

KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseHostAppServices, KvRxObject);

KvDbHostAppProgressMeter::~KvDbHostAppProgressMeter() = default;

KvString KvDbBaseHostAppServices::findFile(const KvString&, KvRxObject*, FindFileHint) { return KvString(); }
bool KvDbBaseHostAppServices::getPassword(const KvString&, bool, KvString&) { return false; }

KvResult KvDbBaseHostAppServices::getEnv(const KvString& name, KvString& value) {
  const char* found = std::getenv(name.toUtf8().c_str());
  if (!found) return eInvalidInput;
  value = KvString::fromUtf8(found);
  return eOk;
}

KvDbHostAppProgressMeter* KvDbBaseHostAppServices::newProgressMeter() { return nullptr; }
void KvDbBaseHostAppServices::releaseProgressMeter(KvDbHostAppProgressMeter*) {}
KvSmartPtr<KvStreamBuf> KvDbBaseHostAppServices::newUndoStream() { return nullptr; }

void KvDbBaseHostAppServices::warning(const char* group, const KvString& text) {
  KvTrace(L"%ls%ls%ls", KvString(group ? group : "", kCpInternal).c_str(), group ? L": " : L"", text.c_str());
}
void KvDbBaseHostAppServices::auditPrintReport(KvAuditInfo*, const KvString&, int) const {}
KvString KvDbBaseHostAppServices::getErrorDescription(KvUInt32 code) { return formatMessageArgs(code, {}); }

KvString KvDbBaseHostAppServices::formatMessageArgs(KvUInt32 code, const KvMsgArgs& args) {
  KvRxSystemServices* system = kvrxSystemServices();
  if (!system) throw KvError(eNotInitialized);
  return system->formatMessageArgs(code, args);
}

const KvString KvDbBaseHostAppServices::program() { return KvString(); }
const KvString KvDbBaseHostAppServices::product() { return KvString(); }
const KvString KvDbBaseHostAppServices::companyName() { return KvString(); }
const KvString KvDbBaseHostAppServices::versionString() { return KvString(); }
const KvString KvDbBaseHostAppServices::releaseMajorMinorString() { return KvString(); }
int KvDbBaseHostAppServices::releaseMajorVersion() { return 0; }
int KvDbBaseHostAppServices::releaseMinorVersion() { return 0; }

KvString KvDbBaseHostAppServices::getAlternateFontName() const { return KvString(); }
KvString KvDbBaseHostAppServices::getFontMapFileName() const { return KvString(); }
KvString KvDbBaseHostAppServices::getPreferableFont(const KvString&, KvTagFontType) { return KvString(); }
KvString KvDbBaseHostAppServices::getSubstituteFont(const KvString&, KvTagFontType) { return KvString(); }
bool KvDbBaseHostAppServices::trueTypeFileForFont(const KvFontDescriptor& font, KvString& fileName) {
  const KvString found = kvInstalledFontFile(font);
  if (!found.isEmpty()) fileName = found;
  return !found.isEmpty();
}

KvSmartPtr<KvGsDevice> KvDbBaseHostAppServices::gsBitmapDevice(KvRxObject*, KvRxObject*, KvUInt32) { return nullptr; }
KvDbHeaderFiler* KvDbBaseHostAppServices::headerFiler() { return nullptr; }
