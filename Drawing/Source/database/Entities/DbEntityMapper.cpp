// The material mapper of an entity is stored in its extended data:
//
//   ACAD_MATERIAL_MAPPER     1070 projection, 1070 tiling, 1070 automatic transform,
//                            1011 origin of the transform, 1011 three times: the origin plus each axis
//   ACAD_MATERIAL_MAPPER_2   1070 tiling along u, 1070 along v; only if they differ
#include "DbDatabase.h"
#include "DbEntityImpl.h"
#include "Gi/KvGiMapper.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"
#include <mutex>
#include <optional>

namespace {

// kTilingApp is optional: without it both directions tile alike, because the main list has room
// for one tiling value only.
constexpr const KvChar *kMapperApp = L"ACAD_MATERIAL_MAPPER", *kTilingApp = L"ACAD_MATERIAL_MAPPER_2";

// Advances to the next item. Throws KvError_InvalidResBuf if it does not have that code.
const KvResBuf& next(const KvResBuf*& item, int code) {
  // The pointer is passed by reference, so the caller's position moves on with each call. The
  // first call steps over the item with the application name.
  item = item->next();
  if (!item || item->restype() != code) throw KvError_InvalidResBuf();
  return *item;
}

// An absent list and a list with a missing or wrong item both give null, so damaged data counts as
// having no mapper.
std::unique_ptr<KvGiMapper> mapperFromXData(const KvResBuf* item) try {
  if (!item) return nullptr;
  auto mapper = std::make_unique<KvGiMapper>();
  mapper->setProjection(KvGiMapper::Projection(next(item, 1070).getInt16()));
  mapper->setUTiling(KvGiMapper::Tiling(next(item, 1070).getInt16()));
  // v starts out equal to u; mapperTilingFromXData() replaces both if there is a second list.
  mapper->setVTiling(mapper->uTiling());
  mapper->setAutoTransform(KvGiMapper::AutoTransform(next(item, 1070).getInt16()));
  while (!item->next().isNull() && item->next()->restype() == 1070) item = item->next();
  // Further 1070 items have been skipped by now, so the next item must be the origin.
  const KvGePoint3d origin = next(item, 1011).getPoint3d();
  KvGeVector3d axes[3];
  // The stored points are the tips of the axes. With the origin (1, 2, 0), a point (3, 2, 0) gives
  // the axis (2, 0, 0).
  for (KvGeVector3d& axis : axes) axis = next(item, 1011).getPoint3d() - origin;
  mapper->transform().setCoordSystem(origin, axes[0], axes[1], axes[2]);
  return mapper;
} catch (const KvError_InvalidResBuf&) {
  return nullptr;
}

void mapperTilingFromXData(const KvResBuf* item, KvGiMapper& mapper) {
  if (!item) return;
  mapper.setUTiling(KvGiMapper::Tiling(next(item, 1070).getInt16()));
  mapper.setVTiling(KvGiMapper::Tiling(next(item, 1070).getInt16()));
}

void appendNumbers(KvResBuf& list, std::initializer_list<KvInt32> numbers) {
  for (KvInt32 number : numbers) list.last()->setNext(KvResBuf::newRb(1070, static_cast<KvInt16>(number)));
}

void mapperToXData(const KvGiMapper& mapper, KvResBuf& list) {
  // The order must match the reads in mapperFromXData(), which checks codes but cannot tell one
  // 1070 value from another.
  appendNumbers(list, {mapper.projection(), mapper.uTiling(), mapper.autoTransform()});
  KvGePoint3d origin;
  KvGeVector3d x, y, z;
  mapper.transform().getCoordSystem(origin, x, y, z);
  for (const KvGePoint3d& point : {origin, origin + x, origin + y, origin + z})
    list.last()->setNext(KvResBuf::newRb(1011, point));
}

} // namespace

const KvGiMapper* KvDbEntityImpl::materialMapper() const {
  if (!hasXData(nullptr)) return nullptr;
  // The acquire pairs with the release below: a thread that sees the flag also sees the stored
  // mapper, without taking the lock.
  if (!(m_caches.load(std::memory_order_acquire) & kMapperCached)) {
    // Parsing is done outside the lock, so several threads may do it at once. Those that come
    // second drop their result.
    std::unique_ptr<KvGiMapper> mapper = mapperFromXData(xData(kMapperApp, false));
    if (mapper) mapperTilingFromXData(xData(kTilingApp, false), *mapper);
    static std::mutex s_publishing; // the first thread stores its result, before the flag is set
    const std::lock_guard lock(s_publishing);
    if (!(m_caches.load(std::memory_order_relaxed) & kMapperCached)) {
      // ownRare() is called only if there is a mapper to store or an old one to replace.
      if (mapper || rare().mapper) ownRare().mapper = std::move(mapper);
      // The flag is set for a null result too, so that an entity without a mapper is not parsed
      // again.
      m_caches.fetch_or(kMapperCached, std::memory_order_release);
    }
  }
  return rare().mapper.get();
}

void KvDbEntityImpl::setMaterialMapper(const KvGiMapper* mapper) {
  const KvResBufPtr main = KvResBuf::newRb(1001, kMapperApp), tiling = KvResBuf::newRb(1001, kTilingApp);
  if (mapper) mapperToXData(*mapper, *main);
  // If the tilings are equal, this list keeps only its name, and the loop then removes an older
  // second list. Left in place, that would override the new tiling on the next read.
  if (mapper && mapper->uTiling() != mapper->vTiling()) appendNumbers(*tiling, {mapper->uTiling(), mapper->vTiling()});
  for (const KvResBufPtr& list : {main, tiling}) {
    const KvString app = list->getString();
    // A list with nothing but its name removes the data of that application. If there is none, the
    // application need not be registered either.
    if (list->next().isNull() && !hasXData(app.c_str())) continue;
    if (database()) database()->newRegApp(app);
    setXData(list, false, 0x4000, false, true);
  }
}

const KvGiMapper* KvDbEntity::materialMapper() const { return reading<Impl>(this)->materialMapper(); }

void KvDbEntity::setMaterialMapper(const KvGiMapper* given, bool doSubents) {
  // `given` may belong to this entity.
  const std::optional<KvGiMapper> copy = given ? std::optional(*given) : std::nullopt;
  const KvGiMapper* mapper = copy ? &*copy : nullptr;
  kvdbUnlessRefused(isDBRO() ? database() : nullptr, [&] {
    const KvDbAnnouncedParts parts(this, doSubents);
    Impl* impl = writing<Impl>(this);
    impl->setMaterialMapper(mapper);
    // Sub-entities get false for doSubents, so they do not pass the mapper on themselves.
    impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { subent->setMaterialMapper(mapper, false); });
  });
}
