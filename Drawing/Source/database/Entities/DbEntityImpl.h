// KvDbEntityImpl: what every entity holds. There are millions of them, so what only a few have lies behind one pointer.
// Nothing here checks how the entity is open, and asking for a value never stores one.
#pragma once

#include "DbEntity.h"
#include "Dictionaries/PlotStyleRef.h"
#include "EntityChecks.h"
#include "Objects/DbObjectImpl.h"
#include <atomic>
#include <functional>

class AcadGroups;
class KvGiSubEntityTraits;

// An entity's neighbours in its list, as files up to AC1015 name them. It has them only while such a list is read or
// written.
struct KvEntityStub {
  KvDbObjectId previous, next;
  bool isEmpty() const { return previous.isNull() && next.isNull(); }
};

inline constexpr KvDbEntity::VisualStyleType kVisualStyleTypes[] = {
    KvDbEntity::kFullVisualStyle, KvDbEntity::kFaceVisualStyle, KvDbEntity::kEdgeVisualStyle};

class KvDbEntityImpl : public PlotStyleRef<KvDbObjectImpl> {
public:
  KvDbEntityImpl();
  ~KvDbEntityImpl() override;
  KvUInt32 initialFlags() const override { return KvDbObjectImpl::initialFlags() | kModifiedGraphics; }

  // As safeOpenObject for write, but a locked layer does not refuse.
  static KvDbEntityPtr openDespiteLock(const KvDbObjectId& id, bool openErased = false);

  // --- properties that somebody has set; the drawing's current settings fill the others
  enum Given : KvUInt8 {
    kLinetypeScaleGiven = 0x02,
    kColorGiven = 0x04,
    kTransparencyGiven = 0x08,
    kLineWeightGiven = 0x10,
    kPlotStyleNameTypeGiven = 0x20,
    kThicknessGiven = 0x40,
    kAllGiven = 0x7E
  };
  bool isGiven(Given property) const { return (m_givenFlags & property) != 0; }
  void markGiven(Given property) { m_givenFlags |= property; }
  // eDifferentDatabase, and nothing has changed, for one of another drawing
  virtual void setPropertiesFrom(const KvDbEntityImpl* source);

  // What a copy filer would bring a new entity of all that entities share, from a source that has nothing rare.
  bool hasNothingRare() const { return !m_pRare.load(std::memory_order_relaxed) && !xDataBytes() && !isHasDsData(); }
  void copyCommonValues(const KvDbEntityImpl& source);

  // --- plain entities, as most of a drawing are: they name nothing but owner, layer, linetype, plot style and
  // material. Copies file only these ids.
  static bool isPlain(const KvDbObject* object);
  virtual bool isOfPlainClass(const KvDbEntity&) const { return false; } // exactly: a derived one may file more
  virtual KvDbEntityPtr newWithSameValues(const KvRxClass*) const { return nullptr; } // in no drawing; null: file them
  static void dwgOutCommonIds(const KvDbObject* entity, KvDbDwgFiler* filer);
  static void dwgInCommonIds(KvDbObject* entity, KvDbDwgFiler* filer);

  // --- layer and linetype: "0" and by layer while none is set
  KvDbObjectId layerId() const;
  KvString layerName() const { return KvDbSymUtil::getSymbolName(layerId()); }
  void setLayerId(const KvDbObjectId& id) { m_layerId = id; }
  void setLayer(const KvDbObjectId& id, bool doSubents); // without a drawing it now has the layer's
  KvDbObjectId linetypeId() const override;
  enum LinetypeCode : int { kLinetypeByLayer, kLinetypeByBlock, kLinetypeContinuous, kLinetypeById }; // as filed
  LinetypeCode linetypeCode() const;
  void setLineWeight(KvDb::LineWeight weight); // by layer for one that is not in the list

  // --- colour
  KvCmColor color() const;
  KvUInt16 colorIndex() const;
  KvDbObjectId colorId() const { return rare().colorId; }
  // Refers to the drawing's colour object of that key, which is made for a true colour, if it has the entity's colour.
  void linkColorToBook(const KvString& key);

  // --- plot style, material, visual styles
  KvDb::PlotStyleNameType plotStyleNameType() const { return KvDb::PlotStyleNameType(m_plotStyleNameType); }
  void setPlotStyleNameType(KvDb::PlotStyleNameType type); // by layer for a number that is none
  enum MaterialCode : int { kMaterialByLayer, kMaterialByBlock, kMaterialGlobal, kMaterialById }; // as filed
  MaterialCode materialCode() const;
  KvDbObjectId materialId() const override; // null where its default material is missing
  void setMaterial(const KvDbObjectId& id, bool doSubents);
  const KvGiMapper* materialMapper() const; // threads may ask at once
  void setMaterialMapper(const KvGiMapper* mapper);
  KvDbObjectId visualStyleId(KvDbEntity::VisualStyleType type) const { return rare().visualStyleIds[type]; }
  bool hasFaceOrEdgeStyle() const {
    return !visualStyleId(KvDbEntity::kFaceVisualStyle).isErased() ||
           !visualStyleId(KvDbEntity::kEdgeVisualStyle).isErased();
  }
  void setVisualStyle(const KvDbObjectId& id, KvDbEntity::VisualStyleType type);

  // --- visibility and shadows; these count as CSHADOW does: 1 receives none, 2 casts none
  bool isInvisible() const { return (m_entFlags & kInvisible) != 0; }
  void setInvisible(bool on) { setBits(m_entFlags, kInvisible, on ? kInvisible : 0); }
  bool isTempInvisible() const { return (m_givenFlags & kTempInvisible) != 0; }
  void setTempInvisible(bool on) { setBits(m_givenFlags, kTempInvisible, on ? kTempInvisible : 0); }
  int shadowsFlags() const { return m_entFlags & kShadowsMask; }
  void setShadowsFlags(int flags) { setBits(m_entFlags, kShadowsMask, flags); }

  // --- of classes that have a thickness. Their public setter also marks it as given.
  virtual double thickness() const { return 0; }
  virtual void setThickness(double) {}

  // --- entities that this one owns, each open for write; the one way by which properties reach them
  virtual void forEachSubent(const std::function<void(KvDbEntity*)>& /*change*/) {}
  template<class Change> void toSubents(bool doSubents, Change change) {
    if (doSubents) forEachSubent(std::ref(change));
  }

  // Of the entity as the matrix would leave it; a block reference asks its block.
  virtual KvResult bestFitExtents(const KvDbEntity* entity, KvGeExtents3d& extents,
                                  const KvGeMatrix3d& transform) const;

  // --- neighbours
  const KvEntityStub& entityStub() const { return rare().stub; }
  void attachEntityStub(const KvEntityStub& stub);
  KvEntityStub detachEntityStub();

  // --- graphics that a file held for the entity; empty for most
  const KvBinaryData& grData() const { return rare().grData; }
  void setGrData(const KvBinaryData& data);
  // What the entity draws, in the form of that file version; empty without the file module.
  virtual KvBinaryData createGrData(const KvDbEntity* entity, KvDb::DwgVersion version) const;

  void setTraits(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const;

  // Properties that a DWG version lacks travel in extended data.
  bool fitsDwgAsItIs(KvDb::DwgVersion version) const; // from AC1015 on: none of them has to
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  void setModified(bool modified) override;
  bool subErasePermanently() override { return entityStub().isEmpty(); } // its list would break
  bool isEntity() const override { return true; }
  // One group that all entities have; others are passed over. The pieces of stored graphics are appended to `graphics`.
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;

private:
  enum EntityFlags : KvUInt8 {
    kNoReceiveShadows = 0x01,
    kNoCastShadows = 0x02,
    kShadowsMask = 0x03,
    kInvisible = 0x04,
    kMaterialFlagsMask = 0x18 // the MaterialCode that a null material id stands for
  };
  static constexpr int kMaterialFlagsShift = 3;
  static constexpr KvUInt8 kTempInvisible = 0x01; // among the given flags
  static constexpr KvInt8 kLineWeightIndexByLayer = 29;
  enum Caches : KvUInt8 { kMapperCached = 1, kHasNoDgnLSModifiers = 2 }; // of the extended data

  struct Rare {
    ~Rare();
    bool isEmpty() const;
    KvDbObjectId colorId, visualStyleIds[3];
    KvEntityStub stub;
    KvBinaryData grData;
    std::unique_ptr<KvGiMapper> mapper;
  };
  static const Rare kNothingRare;
  const Rare& rare() const {
    const Rare* own = m_pRare.load(std::memory_order_acquire);
    return own ? *own : kNothingRare;
  }
  Rare& ownRare() const;
  void trimRare();

  static void setBits(KvUInt8& flags, int mask, int value) { flags = KvUInt8((flags & ~mask) | (value & mask)); }
  void setMaterialFlags(int code) { setBits(m_entFlags, kMaterialFlagsMask, code << kMaterialFlagsShift); }
  void setColorId(const KvDbObjectId& id);
  void takeCurrentSettings(const KvDbDatabase& database); // all but the colour
  KvDbObjectId colorIdForKey(const KvString& key) const;  // made of its true colour when the drawing has none
  void addRoundTripGroups(AcadGroups& groups, KvDb::DwgVersion version) const;
  void takeRoundTripGroups(AcadGroups& groups);
  void takeTrueColor(AcadGroups& groups);
  void dxfInColor(KvDbDxfFiler* filer);
  void dropCaches() { m_caches.store(0, std::memory_order_relaxed); }
  void setDgnLSModifiers(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const;

  KvDbObjectId m_layerId;
  double m_linetypeScale = 1;
  KvCmEntityColor m_entityColor{KvCmEntityColor::kByLayer};
  KvCmTransparency m_transparency;
  mutable std::atomic<Rare*> m_pRare{nullptr}; // owned; a reader may add it for the mapper
  KvInt8 m_lineWeightIndex = kLineWeightIndexByLayer;
  KvUInt8 m_plotStyleNameType = KvDb::kPlotStyleByLayer;
  KvUInt8 m_entFlags = 0;
  KvUInt8 m_givenFlags = 0;
  mutable std::atomic<KvUInt8> m_caches{0};

  friend class KvDbEntity;
  friend class EntityDwgFields;
};
