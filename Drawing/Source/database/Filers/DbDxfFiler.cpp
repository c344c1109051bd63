/*
 * Gives DXF filers their common ground: positioning and item calls that a derived filer must
 * override, and helpers built on them. The helpers walk the input as group codes followed by
 * values, looking one code ahead and pushing it back if it is not theirs, so the next caller sees
 * it again. A code must be fetched with nextItem() before its value is read.
 */
#include "DbDxfFiler.h"

#include "Module/ClassTable.h"
#include <mutex>
#include <set>
#include <string>

KV_DEFINE_ABSTRACT_CLASS(KvDbDxfFiler, KvDbFiler);

namespace {
// Being [[noreturn]], it lets the functions below with a result type end without a return
// statement.
[[noreturn]] void refuse() {
  KV_FAIL();
  throw KvError(eNotImplemented);
}
} // namespace

void KvDbDxfFiler::seek(KvInt64, KvDb::FilerSeekType) { refuse(); }
KvUInt64 KvDbDxfFiler::tell() const { refuse(); }
int KvDbDxfFiler::precision() const { refuse(); }
void KvDbDxfFiler::setPrecision(int) { refuse(); }
bool KvDbDxfFiler::atEOF() { refuse(); }
bool KvDbDxfFiler::atEndOfObject() { refuse(); }
bool KvDbDxfFiler::atExtendedData() { refuse(); }
bool KvDbDxfFiler::atSubclassData(const KvString&) { refuse(); }
bool KvDbDxfFiler::atEmbeddedObjectStart() { refuse(); }
int KvDbDxfFiler::nextItem() { refuse(); }
void KvDbDxfFiler::pushBackItem() { refuse(); }

// Consumes the code only on a match, after which the caller reads the value. On a mismatch the
// code is pushed back, and at the end of the input nothing is fetched.
bool KvDbDxfFiler::nextIs(int code) {
  if (atEOF()) return false;
  if (nextItem() == code) return true;
  pushBackItem();
  return false;
}

// `file` and `line` are the caller's own position, which identifies the place in the report if the
// subclass marker is not next.
bool KvDbDxfFiler::enterSubclass(const KvString& name, const char* file, int line) {
  if (atSubclassData(name)) return true;
  reportUnknownGroup(file, line);
  return false;
}

void KvDbDxfFiler::reportUnknownGroup(const char* file, int line) const {
  if (dwgVersion() <= KvDb::vAC21) return;
  static std::mutex s_mutex;
  static std::set<std::pair<int, std::string>> s_reported;
  // The set keeps one entry per source position, so a place that fails for thousands of objects is
  // reported once. The lock ends with this statement, before KvAssert runs.
  if (const std::lock_guard lock(s_mutex); !s_reported.emplace(line, file).second) return;
  KvAssert("pFiler->dwgVersion() <= KvDb::vAC21", file, line);
}

// The type of the group code selects both the reader and the writer, so the value is read in the
// form in which the source holds it.
void KvDbDxfFiler::copyItem(KvDbDxfFiler* source) {
  const int code = source->nextItem();
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: return wrString(code, source->rdString());
  case KvDxfCode::Bool: return wrBool(code, source->rdBool());
  case KvDxfCode::Integer8: return wrInt8(code, source->rdInt8());
  case KvDxfCode::Integer16: return wrInt16(code, source->rdInt16());
  case KvDxfCode::Integer32: return wrInt32(code, source->rdInt32());
  case KvDxfCode::Integer64: KV_ASSERT_ONCE(dwgVersion() > KvDb::vAC21); return wrInt64(code, source->rdInt64());
  case KvDxfCode::Double: return wrDouble(code, source->rdDouble(), kAllDigits);
  case KvDxfCode::Angle: return wrAngle(code, source->rdAngle());
  case KvDxfCode::Point: {
    KvGePoint3d point;
    source->rdPoint3d(point);
    return wrPoint3d(code, point);
  }
  case KvDxfCode::BinaryChunk: {
    KvBinaryData bytes;
    source->rdBinaryChunk(bytes);
    return wrBinaryChunk(code, bytes);
  }
  // Ids pass through rdObjectId() and wrObjectId(), whereas groups of type Handle above are copied
  // as plain text.
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: return wrObjectId(code, source->rdObjectId());
  case KvDxfCode::Unknown: KV_FAIL();
  }
}

// Depth starts at 1 because the caller has already consumed the opening brace. The 102 values
// "{A", "}", "}" take it to 2, 1 and 0, which ends the loop. Wanted ids inside nested braces are
// collected too, and other codes are skipped.
KvDbObjectIdArray kvdbDxfInBracedIds(KvDbDxfFiler* filer, int wantedCode) {
  KvDbObjectIdArray ids;
  for (int depth = 1; depth > 0 && !filer->atEOF();) {
    const int code = filer->nextItem();
    if (code == wantedCode) {
      ids.append(filer->rdObjectId());
    } else if (code == 102) {
      const KvString brace = filer->rdString();
      if (!brace.isEmpty()) depth += brace[0] == L'{' ? 1 : brace[0] == L'}' ? -1 : 0;
    } else if (code == 0) {
      filer->pushBackItem(); // the next object begins, so the closing brace is missing
      break;
    }
  }
  return ids;
}
