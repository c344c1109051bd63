#include "ResBuf.h"

#include "Module/ClassTable.h"
#include "CmColor.h"
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "ResBufFactories.h"

#include <atomic>
#include <cmath>

KV_DEFINE_CLASS(KvResBuf, KvRxObject, KvRxObjectImpl<KvResBuf>);

KvError_InvalidResBuf::KvError_InvalidResBuf() : KvError(eInvalidResBuf) {}
KvError_InvalidResBuf::~KvError_InvalidResBuf() = default;

namespace {

constexpr KvMemFactory kRaw;
constexpr KvFactoryFor<KvString> kText;
constexpr KvFactoryFor<KvBinaryData> kBytes;
constexpr KvFactoryFor<KvDbObjectId> kId;
constexpr KvFactoryFor<KvRxObjectPtr> kObject;
constexpr KvPtrFactoryFor<KvGePoint3d> kPoint;
constexpr KvPtrFactoryFor<KvCmColor> kColor;

bool holdsId(int restype) {
  return restype == KvResBuf::kRtEntName || restype == KvResBuf::kDxfEnd || restype == KvResBuf::kDxfFirstEntId;
}
bool holdsObject(int restype) { return restype == KvResBuf::kRtPickSet || restype == KvResBuf::kRtResBuf; }
bool isMarker(int restype) { // has no value
  return restype == KvResBuf::kRtNone || restype == 5014 || (restype >= 5016 && restype <= 5019) || restype == 5021;
}

using Kind = KvDxfCode::Type;
Kind kindOf(int restype) { return KvDxfCode::_getType(restype); }
bool isText(Kind kind) {
  return kind == Kind::Name || kind == Kind::String || kind == Kind::LayerName || kind == Kind::Handle;
}
bool isReference(Kind kind) { return kind >= Kind::ObjectId && kind <= Kind::HardOwnershipId; }
bool isReal(Kind kind) { return kind == Kind::Double || kind == Kind::Angle; }
bool isInteger(Kind kind) { return kind >= Kind::Integer8 && kind <= Kind::Integer32; }

const KvTypeFactory& factoryOf(int restype) {
  if (restype == KvResBuf::kRtColor) return kColor;
  if (holdsObject(restype)) return kObject;
  if (holdsId(restype)) return kId;
  const Kind kind = kindOf(restype);
  if (isText(kind)) return kText;
  if (kind == Kind::Point) return kPoint;
  if (kind == Kind::BinaryChunk) return kBytes;
  return kRaw;
}

// Whether it is a block of a loaded xref. The host drawing lists it, but there its handle is that of another object.
bool isOnlyListed(const KvDbObjectId& id) {
  const KvDbDatabase* drawing = id.originalDatabase();
  const KvDbObjectId owner = drawing ? id->ownerId() : KvDbObjectId();
  return !owner.isNull() && owner.originalDatabase() != drawing &&
         owner.originalDatabase() == drawing->xrefBlockId().originalDatabase();
}

template<class Setter, class T> KvResBufPtr filled(int restype, Setter setter, const T& value) {
  KvResBufPtr buffer = KvResBuf::newRb(restype);
  (buffer.get()->*setter)(value);
  return buffer;
}

// number of buffers until the assertion, including the one that asserts; 0 if off
std::atomic<int> s_idxToAssertByZero{0};

} // namespace

// If the check fails, getters assert only once in the process, and setters every time.
#define GETTER_TAKES(condition, Error)                                                                                 \
  if (!(condition)) {                                                                                                  \
    KV_FAIL_ONCE();                                                                                                    \
    throw Error;                                                                                                       \
  }
#define SETTER_TAKES(condition)                                                                                        \
  if (!(condition)) {                                                                                                  \
    KV_REFUSE();                                                                                                       \
    throw KvError_InvalidResBuf();                                                                                     \
  }

// Releases one buffer after another instead of recursively, so that long lists do not overflow the stack.
KvResBuf::~KvResBuf() {
  factoryOf(m_nRestype).destroy(m_value);
  KvResBufPtr rest = std::move(m_pNext);
  if (!rest.isNull()) --rest->m_nLinks;
  while (!rest.isNull() && rest->numRefs() == 1) rest = rest->m_pNext;
}

void KvResBuf::setRestype(int restype) {
  const KvTypeFactory &from = factoryOf(m_nRestype), &to = factoryOf(restype);
  if (&from != &to) {
    alignas(8) unsigned char fresh[sizeof m_value] = {};
    to.construct(fresh); // may throw if memory runs out; the old value is still there then
    from.destroy(m_value);
    std::memcpy(m_value, fresh, sizeof m_value);
  }
  m_nRestype = restype;
}

// --- creating

KvResBufPtr KvResBuf::newRb(int restype) {
  if (s_idxToAssertByZero.load(std::memory_order_relaxed) > 0 && s_idxToAssertByZero-- == 1) KV_FAIL();
  KvResBufPtr buffer = createObject();
  buffer->setRestype(restype);
  return buffer;
}

void KvResBuf::setAssertIndexByNewRb(int index) {
  KV_ASSERT_ONCE(!s_idxToAssertByZero && index >= 0);
  s_idxToAssertByZero = index < 0 ? 0 : index + 1;
}

KvResBufPtr KvResBuf::newRb(int restype, const KvString& v) { return filled(restype, &KvResBuf::setString, v); }
KvResBufPtr KvResBuf::newRb(int restype, bool v) { return filled(restype, &KvResBuf::setBool, v); }
KvResBufPtr KvResBuf::newRb(int restype, KvInt8 v) { return filled(restype, &KvResBuf::setInt8, v); }
KvResBufPtr KvResBuf::newRb(int restype, KvInt16 v) { return filled(restype, &KvResBuf::setInt16, v); }
KvResBufPtr KvResBuf::newRb(int restype, KvInt32 v) { return filled(restype, &KvResBuf::setInt32, v); }
KvResBufPtr KvResBuf::newRb(int restype, KvInt64 v) { return filled(restype, &KvResBuf::setInt64, v); }
KvResBufPtr KvResBuf::newRb(int restype, double v) { return filled(restype, &KvResBuf::setDouble, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvGePoint2d& v) { return filled(restype, &KvResBuf::setPoint2d, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvGePoint3d& v) { return filled(restype, &KvResBuf::setPoint3d, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvGeVector2d& v) { return filled(restype, &KvResBuf::setVector2d, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvGeVector3d& v) { return filled(restype, &KvResBuf::setVector3d, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvDbObjectId& v) { return filled(restype, &KvResBuf::setObjectId, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvCmColor& v) { return filled(restype, &KvResBuf::setColor, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvResBuf* v) { return filled(restype, &KvResBuf::setResBuf, v); }
KvResBufPtr KvResBuf::newRb(int restype, const KvRxObject* v) { return filled(restype, &KvResBuf::setPickSet, v); }

KvResBufPtr KvResBuf::newRb(int restype, const KvUInt16* text) {
  size_t units = 0;
  while (text && text[units]) ++units;
  return newRb(restype, KvString::fromUtf16(text, units));
}

// --- text and numbers

KvString KvResBuf::getString() const {
  GETTER_TAKES(isText(kindOf(m_nRestype)), KvError_InvalidResBuf());
  return value<KvString>();
}

KvInt64 KvResBuf::integer() const {
  switch (kindOf(m_nRestype)) {
  case Kind::Bool: return raw<KvUInt8>() != 0;
  case Kind::Integer32: return raw<KvInt32>();
  case Kind::Integer64: return raw<KvInt64>();
  default: return raw<KvInt16>(); // 8-bit values are stored as 16 bits
  }
}

bool KvResBuf::getBool() const {
  const Kind kind = kindOf(m_nRestype);
  GETTER_TAKES(kind == Kind::Bool || kind == Kind::Integer16 || kind == Kind::Integer32, KvError_InvalidResBuf());
  return integer() != 0;
}
KvInt8 KvResBuf::getInt8() const {
  GETTER_TAKES(isInteger(kindOf(m_nRestype)), KvError_InvalidResBuf());
  return static_cast<KvInt8>(integer());
}
KvInt16 KvResBuf::getInt16() const {
  const Kind kind = kindOf(m_nRestype);
  GETTER_TAKES(kind == Kind::Bool || isInteger(kind), KvError_InvalidResBuf());
  return static_cast<KvInt16>(integer());
}
KvInt32 KvResBuf::getInt32() const {
  GETTER_TAKES(isInteger(kindOf(m_nRestype)), KvError_InvalidResBuf());
  return static_cast<KvInt32>(integer());
}
KvInt64 KvResBuf::getInt64() const {
  const Kind kind = kindOf(m_nRestype);
  GETTER_TAKES(kind == Kind::Integer64 || isInteger(kind), KvError_InvalidResBuf());
  return integer();
}
double KvResBuf::getDouble() const {
  GETTER_TAKES(isReal(kindOf(m_nRestype)), KvError_InvalidResBuf());
  return raw<double>();
}

void KvResBuf::setString(const KvString& v) {
  SETTER_TAKES(isText(kindOf(m_nRestype)));
  value<KvString>() = v;
}
void KvResBuf::setBool(bool v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Bool);
  setRaw<KvUInt8>(v);
}
void KvResBuf::setInt8(KvInt8 v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Integer8);
  setRaw<KvInt16>(v);
}
void KvResBuf::setInt16(KvInt16 v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Integer16);
  setRaw(v);
}
void KvResBuf::setInt32(KvInt32 v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Integer32);
  setRaw(v);
}
void KvResBuf::setInt64(KvInt64 v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Integer64);
  setRaw(v);
}
void KvResBuf::setDouble(double v) {
  SETTER_TAKES(isReal(kindOf(m_nRestype)));
  setRaw(v);
}

// --- points, vectors, bytes, colours

const KvGePoint3d& KvResBuf::getPoint3d() const {
  GETTER_TAKES(kindOf(m_nRestype) == Kind::Point, KvError(eBadTypedData));
  return *value<KvGePoint3d*>();
}
KvGePoint2d KvResBuf::getPoint2d() const { return getPoint3d().convert2d(); }
KvGeVector2d KvResBuf::getVector2d() const { return getPoint2d().asVector(); }
KvGeVector3d KvResBuf::getVector3d() const { return getPoint3d().asVector(); }
const KvBinaryData& KvResBuf::getBinaryChunk() const {
  GETTER_TAKES(kindOf(m_nRestype) == Kind::BinaryChunk, KvError(eBadTypedData));
  return value<KvBinaryData>();
}
const KvCmColor& KvResBuf::getColor() const {
  GETTER_TAKES(m_nRestype == kRtColor, KvError_InvalidResBuf());
  return *value<KvCmColor*>();
}

void KvResBuf::setPoint2d(const KvGePoint2d& v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Point);
  KvGePoint3d& point = *value<KvGePoint3d*>();
  point.set(v.x, v.y, point.z);
}
void KvResBuf::setPoint3d(const KvGePoint3d& v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::Point);
  *value<KvGePoint3d*>() = v;
}
void KvResBuf::setBinaryChunk(const KvBinaryData& v) {
  SETTER_TAKES(kindOf(m_nRestype) == Kind::BinaryChunk);
  value<KvBinaryData>() = v;
}

void KvResBuf::setColor(const KvCmColor& v) {
  SETTER_TAKES(m_nRestype == kRtColor);
  *value<KvCmColor*>() = v;
}

// --- objects of the drawing

const KvDbObjectId& KvResBuf::getEntName() const {
  SETTER_TAKES(holdsId(m_nRestype)); // asserts every time, like a setter
  return value<KvDbObjectId>();
}

KvDbHandle KvResBuf::getHandle() const {
  KV_ASSERT(restype() != kRtEntName && restype() != kDxfEnd && restype() != kDxfFirstEntId);
  if (holdsId(m_nRestype)) return value<KvDbObjectId>().getHandle();
  const Kind kind = kindOf(m_nRestype);
  GETTER_TAKES(isReference(kind) || (isText(kind) && kind != Kind::Name), KvError_InvalidResBuf());
  return isText(kind) ? KvDbHandle(value<KvString>()) : KvDbHandle(raw<KvUInt64>());
}

void KvResBuf::setHandle(const KvDbHandle& v) {
  const Kind kind = kindOf(m_nRestype);
  const bool asText = kind == Kind::Handle || kind == Kind::LayerName;
  SETTER_TAKES(asText || (isReference(kind) && !holdsId(m_nRestype)));
  if (asText)
    value<KvString>() = v.ascii();
  else
    setRaw<KvUInt64>(v);
}

KvDbObjectId KvResBuf::getObjectId(const KvDbDatabase* database) const {
  if (holdsId(m_nRestype)) return value<KvDbObjectId>();
  if (!database) throw KvError(eNoDatabase);
  return const_cast<KvDbDatabase*>(database)->getKvDbObjectId(getHandle());
}

void KvResBuf::setObjectId(const KvDbObjectId& v) {
  if (holdsId(m_nRestype)) {
    value<KvDbObjectId>() = v;
    return;
  }
  if (isOnlyListed(v)) throw KvError(eDifferentDatabase);
  setHandle(v.getHandle());
}

// --- shared objects

const KvRxObjectPtr& KvResBuf::heldObject(int restype) const {
  if (m_nRestype != restype) throw KvError_InvalidResBuf();
  return value<KvRxObjectPtr>();
}
KvResBufPtr KvResBuf::getResBuf() const { return heldObject(kRtResBuf); }
void KvResBuf::setResBuf(const KvResBuf* v) { const_cast<KvRxObjectPtr&>(heldObject(kRtResBuf)) = v; }
void KvResBuf::setPickSet(const KvRxObject* v) { const_cast<KvRxObjectPtr&>(heldObject(kRtPickSet)) = v; }

// --- the list

namespace {
std::atomic<KvUInt64> g_cuts{1}; // the number of links that have been removed, in all lists
}

KvResBufPtr KvResBuf::exchangeNext(KvResBuf* buffer) {
  if (buffer) ++buffer->m_nLinks;
  KvResBufPtr old = std::exchange(m_pNext, KvResBufPtr(buffer));
  if (!old.isNull()) --old->m_nLinks;
  return old;
}

// A cycle would make loops endless and leak memory. It can only be created if another buffer already links to this one,
// so building a list from either end, or reversing one, does not need the search.
KvResBufPtr KvResBuf::setNext(KvResBuf* buffer) {
  if (buffer == this || (m_nLinks && isReachedFrom(buffer))) throw KvError(eInvalidInput);
  const KvResBufPtr next(buffer), old = exchangeNext(buffer);
  if (!old.isNull()) ++g_cuts;
  return next;
}

bool KvResBuf::isReachedFrom(const KvResBuf* buffer) const {
  const KvResBuf* own = m_pNext; // the buffers after this one do not lead back to it
  for (const KvResBuf* p = buffer; p && p != m_pNext && own != buffer; p = p->m_pNext) {
    if (p == this) return true;
    if (own) own = own->m_pNext;
  }
  return false;
}

KvResBufPtr KvResBuf::last() const {
  const KvUInt64 cuts = g_cuts;
  const KvResBuf* buffer = m_cutsThen.load(std::memory_order_acquire) == cuts ? m_pReached.load() : this;
  while (const KvResBuf* next = buffer->m_pNext) buffer = next;
  m_pReached.store(buffer, std::memory_order_relaxed);
  m_cutsThen.store(cuts, std::memory_order_release);
  return buffer;
}

KvResBufPtr KvResBuf::insert(KvResBuf* list) {
  if (!list) throw KvError(eNullObject);
  KvResBuf* end = list;
  bool isShared = list == this || list->m_nLinks > 0; // perhaps with this list
  while (end->m_pNext) {
    end = end->m_pNext;
    isShared |= end == this || end->m_nLinks > 1;
  }
  if (isShared && last() == end) throw KvError(eInvalidInput);
  end->exchangeNext(exchangeNext(list));
  return list;
}

bool kvdbCompareRbChains(const KvResBuf* a, const KvResBuf* b) {
  for (; a != b; a = a->next(), b = b->next())
    if (!a || !b || *a != *b) return false;
  return true;
}

// --- copying and comparing

void KvResBuf::swapWith(KvResBuf& other) noexcept {
  std::swap(m_nRestype, other.m_nRestype);
  std::swap(m_value, other.m_value); // each is a number or a single pointer
  std::swap(m_pNext, other.m_pNext);
  if (!m_pNext.isNull() || !other.m_pNext.isNull()) ++g_cuts;
}

void KvResBuf::copyFrom(const KvRxObject* source) {
  const KvResBufPtr other = KvRxObjectPtr(source);
  if (other.isNull()) return;
  const int code = other->m_nRestype;
  setRestype(code);
  if (kindOf(code) == Kind::Unknown && !holdsObject(code) && code != kRtColor && !isMarker(code)) {
    KV_REFUSE();
    throw KvError(eBadTypedData);
  }
  factoryOf(code).copy(m_value, other->m_value);
}

bool KvResBuf::operator==(const KvResBuf& other) const {
  if (this == &other) return true;
  if (m_nRestype != other.m_nRestype) return false;
  if (isMarker(m_nRestype) || m_nRestype == -3) return true;
  if (m_nRestype == kRtColor) return getColor() == other.getColor();
  if (holdsObject(m_nRestype)) return value<KvRxObjectPtr>().get() == other.value<KvRxObjectPtr>().get();
  if (holdsId(m_nRestype)) return value<KvDbObjectId>() == other.value<KvDbObjectId>();
  const Kind kind = kindOf(m_nRestype);
  if (isText(kind)) return value<KvString>() == other.value<KvString>();
  if (isReal(kind)) return std::fabs(raw<double>() - other.raw<double>()) <= 1e-10;
  if (isReference(kind)) return raw<KvUInt64>() == other.raw<KvUInt64>();
  if (kind == Kind::Point) return getPoint3d() == other.getPoint3d();
  if (kind == Kind::BinaryChunk) return getBinaryChunk() == other.getBinaryChunk();
  if (kind != Kind::Unknown) return integer() == other.integer();
  KV_REFUSE();
  throw KvError(eBadTypedData);
}
