// An edit of only some entities of another drawing clears their references to the others, which have no copy. Unless
// the user has changed these references, they return.
#include "Cloning/DbIdMappingImpl.h"
#include "DbCopyFiler.h"
#include "DbDatabase.h"
#include "Entities/DbEntityImpl.h"
#include "LongTransactionSteps.h"
#include "XData/XDataBase.h"
#include <array>

namespace {

// The pointers that an object has, without those to its owner and reactors, separately for each kind.
class PointerFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  explicit PointerFiler(const KvDbObject* object) : m_numLeading(object->getPersistentReactors().size() + 1) {
    setDatabase(object->database());
    object->dwgOut(this);
  }
  FilerType filerType() const override { return kXlateFiler; }

  void writeBackTo(KvDbObject* object) {
    rewind();
    m_counts = {};
    object->assertWriteEnabled();
    const KvDbSameGraphics same(KvDbSystemInternals::getImpl(object));
    kvThrowIfFailed(object->dwgIn(this));
  }

  std::array<KvDbObjectIdArray, 2> pointers; // soft and hard ones

private:
  // Returns null for ownership, and for the leading soft pointers. Otherwise, sets the position among those of its
  // kind.
  KvDbObjectIdArray* listFor(KvDb::ReferenceType kind, KvUInt32& position) {
    if (kind != KvDb::kSoftPointerRef && kind != KvDb::kHardPointerRef) return nullptr;
    const bool isHard = kind == KvDb::kHardPointerRef;
    position = m_counts[isHard]++;
    if (isHard) return &pointers[1];
    if (position < m_numLeading) return nullptr;
    position -= m_numLeading;
    return &pointers[0];
  }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    KvUInt32 position = 0;
    if (KvDbObjectIdArray* const list = listFor(kind, position)) list->append(id);
    KvDbMemoryCopyFiler::wrId(kind, id);
  }
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    KvUInt32 position = 0;
    const KvDbObjectIdArray* const list = listFor(kind, position);
    return list ? (*list)[position] : id;
  }

  const KvUInt32 m_numLeading;
  std::array<KvUInt32, 2> m_counts{};
};

KvDbObjectIdArray idsInXData(const KvDbObject* object) {
  KvDbObjectIdArray ids;
  if (KvDbXData* const data = KvDbSystemInternals::getImpl(object)->xDataBytes())
    data->replaceHandles([&](const KvDbHandle& handle) {
      ids.append(handle.isNull() ? KvDbObjectId() : object->database()->getKvDbObjectId(handle));
      return handle;
    });
  return ids;
}

// Replaces each null in `present` by the former reference, if the edited copy still refers to the copy of its target.
bool putBack(const KvDbIdMapping& copies, const KvDbObjectIdArray& former, const KvDbObjectIdArray& edited,
             KvDbObjectIdArray& present) {
  if (former.size() != present.size() || edited.size() != present.size()) return false;
  bool hasChanged = false;
  for (KvUInt32 i = 0; i < present.size(); ++i) {
    if (!std::as_const(present)[i].isNull() || former[i].isErased() ||
        edited[i] != kvdbPairOf(copies, former[i]).value())
      continue;
    present[i] = former[i];
    hasChanged = true;
  }
  return hasChanged;
}

bool hasNull(const KvDbObjectIdArray& ids) { return ids.contains(KvDbObjectId()); }

} // namespace

void kvdbReturnReferences(const KvDbIdMapping& copies, const KvDbObject* original, const KvDbObject* edited,
                          KvDbObject* returned) {
  if (KvDbEntityImpl::isPlain(original) || KvDbEntityImpl::isPlain(returned))
    return; // it has only a layer and the like
  if (PointerFiler present(returned); hasNull(present.pointers[0]) || hasNull(present.pointers[1])) {
    const PointerFiler former(original), changed(edited);
    bool hasChanged = false;
    for (size_t kind = 0; kind < present.pointers.size(); ++kind)
      hasChanged |= putBack(copies, former.pointers[kind], changed.pointers[kind], present.pointers[kind]);
    if (hasChanged) present.writeBackTo(returned);
  }
  KvDbObjectIdArray handles = idsInXData(returned);
  if (!hasNull(handles) || !putBack(copies, idsInXData(original), idsInXData(edited), handles)) return;
  returned->assertWriteEnabled(true, true);
  KvDbObjectImpl* const impl = KvDbSystemInternals::getImpl(returned);
  impl->xDataBytes()->replaceHandles([&, i = KvUInt32{0}](const KvDbHandle& handle) mutable {
    const KvDbObjectId id = std::as_const(handles)[i++];
    return id.isNull() ? handle : id.getHandle();
  });
  impl->setModifiedXData(true);
  impl->setModified(true);
}
