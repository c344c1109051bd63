// KvDbEntityImpl: the data that all entities have. Because there can be millions of entities, rarely used data are
// stored separately (Rare). The functions do not check whether the entity is open, and queries do not store default
// values.
#pragma once

#include "DbEntity.h"
#include "Dictionaries/PlotStyleRef.h"
#include "EntityChecks.h"
#include "Objects/DbObjectImpl.h"
#include <atomic>
#include <functional>
#include <vector>

class KvAcadGroups;
class KvDbContextDataSubManager;
class KvDbObjectContextData;
class KvGiSubEntityTraits;

// The neighbours of an entity in its list, as files up to AC1015 store them. They are only set while such a list is
// read or written.
struct KvEntityStub {
  KvDbObjectId previous, next;
  bool isEmpty() const { return previous.isNull() && next.isNull(); }
};

constexpr KvDbEntity::VisualStyleType kVisualStyleTypes[] = {KvDbEntity::kFullVisualStyle, KvDbEntity::kFaceVisualStyle,
                                                             KvDbEntity::kEdgeVisualStyle};

class KvDbEntityImpl : public KvPlotStyleRef<KvDbObjectImpl> {
public:
  KvDbEntityImpl();
  ~KvDbEntityImpl() override;
  KvUInt32 initialFlags() const override { return KvDbObjectImpl::initialFlags() | kModifiedGraphics; }

  // Opens the entity for write like safeOpenObject, but also on a locked layer.
  static KvDbEntityPtr openDespiteLock(const KvDbObjectId& id, bool openErased = false);

  // --- properties that have been set explicitly. setDatabaseDefaults sets the others to the current settings of the
  // drawing.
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
  // Throws eDifferentDatabase, and changes nothing, if the source belongs to another database.
  virtual void setPropertiesFrom(const KvDbEntityImpl* source);

  // For copying the common properties without a filer. This is sufficient if hasOnlyCommonData() returns true for the
  // source.
  bool hasOnlyCommonData() const { return !m_pRare.load(std::memory_order_relaxed) && !xDataBytes() && !isHasDsData(); }
  void copyCommonValues(const KvDbEntityImpl& source);

  // --- plain entities, which are the majority: they refer only to their owner, layer, linetype, plot style and
  // material. Copies file only these ids.
  static bool isPlain(const KvDbObject* object);
  // Must return false for derived classes, which may have more data.
  virtual bool isExactlyThisClass(const KvDbEntity&) const { return false; }
  // The new entity is not in a database. Returns null if the entity must be copied through a filer.
  virtual KvDbEntityPtr newWithSameValues(const KvRxClass*) const { return nullptr; }
  static void dwgOutCommonIds(const KvDbObject* entity, KvDbDwgFiler* filer);
  static void dwgInCommonIds(KvDbObject* entity, KvDbDwgFiler* filer);

  // --- layer and linetype. If none is set, they are "0" and "ByLayer".
  KvDbObjectId layerId() const;
  KvString layerName() const { return KvDbSymUtil::getSymbolName(layerId()); }
  void setLayerId(const KvDbObjectId& id) { m_layerId = id; }
  void setLayer(const KvDbObjectId& id, bool doSubents); // also sets the database if the entity has none
  KvDbObjectId linetypeId() const override;
  enum LinetypeCode : int { kLinetypeByLayer, kLinetypeByBlock, kLinetypeContinuous, kLinetypeById }; // values in files
  LinetypeCode linetypeCode() const;
  void setLineWeight(KvDb::LineWeight weight); // an invalid value is replaced by "by layer"

  // --- colour
  KvCmColor color() const;
  KvUInt16 colorIndex() const;
  KvDbObjectId colorId() const { return rare().colorId; }
  // Makes the entity refer to the colour object with this key, if that has the same colour. A missing object is created
  // if the entity has a true colour.
  // An entity without a drawing keeps the key until it is added to one.
  void linkColorToBook(const KvString& key);

  // --- plot style, material, visual styles
  KvDb::PlotStyleNameType plotStyleNameType() const { return KvDb::PlotStyleNameType(m_plotStyleNameType); }
  void setPlotStyleNameType(KvDb::PlotStyleNameType type); // an invalid value is replaced by "by layer"
  enum MaterialCode : int { kMaterialByLayer, kMaterialByBlock, kMaterialGlobal, kMaterialById }; // values in files
  MaterialCode materialCode() const;
  KvDbObjectId materialId() const override; // null if the default material is missing
  void setMaterial(const KvDbObjectId& id, bool doSubents);
  const KvGiMapper* materialMapper() const; // may be called by several threads
  void setMaterialMapper(const KvGiMapper* mapper);
  KvDbObjectId visualStyleId(KvDbEntity::VisualStyleType type) const { return rare().visualStyleIds[type]; }
  bool hasFaceOrEdgeStyle() const {
    return !visualStyleId(KvDbEntity::kFaceVisualStyle).isErased() ||
           !visualStyleId(KvDbEntity::kEdgeVisualStyle).isErased();
  }
  void setVisualStyle(const KvDbObjectId& id, KvDbEntity::VisualStyleType type);

  // --- visibility and shadows. The shadow flags have the values of CSHADOW: 1 receives no shadows, 2 casts none.
  bool isInvisible() const { return (m_entFlags & kInvisible) != 0; }
  void setInvisible(bool on) { setBits(m_entFlags, kInvisible, on ? kInvisible : 0); }
  bool isTempInvisible() const { return (m_givenFlags & kTempInvisible) != 0; }
  void setTempInvisible(bool on) { setBits(m_givenFlags, kTempInvisible, on ? kTempInvisible : 0); }
  int shadowsFlags() const { return m_entFlags & kShadowsMask; }
  void setShadowsFlags(int flags) { setBits(m_entFlags, kShadowsMask, flags); }

  // --- for classes that have a thickness. Their public setter must also call markGiven.
  virtual double thickness() const { return 0; }
  virtual void setThickness(double) {}

  // --- owned entities, each open for write. All changes of properties are passed to them through forEachSubent. Call
  // KvDbAnnouncedParts before the first change.
  virtual void forEachSubent(const std::function<void(KvDbEntity*)>& /*change*/) {}
  // A sub-entity that refuses the change keeps what it has.
  template<class Change> void applyToSubents(bool doSubents, Change change) {
    if (doSubents) forEachSubent(std::ref(change));
  }

  // Returns the extents that the entity would have after applying `transform`. A block reference measures the entities
  // of its block and, if `withAttributes` is true, its attributes and those of the references in the block.
  virtual KvResult bestFitExtents(const KvDbEntity* entity, KvGeExtents3d& extents, const KvGeMatrix3d& transform,
                                  bool withAttributes = true) const;

  // --- annotation scales; see Annotation/DbObjectContextDataManager.h
  KvDbObjectContextDataManager* contextDataManager() const override { return rare().contexts.get(); }
  KvDbObjectContextDataManager& ensureContextDataManager();
  void createContextDataManager(); // replaces the old one by an empty one
  void dropContextDataManager();
  KvDbContextDataSubManager* annotationScales() const; // null if there are none
  bool isAnnotative() const override;
  bool isAnnotativeForRendering() const; // whether it has annotation scales, even if it is not marked as annotative
  // The data for the current annotation scale; if it does not have that scale, the default data or the first ones. Null
  // if it has no scales or is not in a database.
  KvSmartPtr<KvDbObjectContextData> getCurrentContextData() const;
  // The size for the data, relative to that for `base`. A scale of 0 counts as 1.
  static double relativeSize(const KvDbObjectContextData* data, const KvDbObjectContextData* base);
  double currentSize() const; // at the current annotation scale
  // Takes over the data, which replace `previous` as the default. `previous` may be null.
  virtual void copyFromContextData(KvDbObject* /*entity*/, const KvDbObjectContextData* /*data*/,
                                   const KvDbObjectContextData* /*previous*/) {}
  void extensionAttached(KvDbObject* entity) override;
  void writingEnds(KvDbObject* entity) override {
    if (contextDataManager()) updateExtensionDictionary(entity);
  }
  void idsTranslated() override { extensionAttached(getObject()); }
  void forgetIds() override { dropContextDataManager(); }
  void restoreAnnotativeLayer(KvDbObject* entity); // if an older program has put it on a layer for one scale

  // --- neighbours in the list of an old file
  const KvEntityStub& entityStub() const { return rare().stub; }
  void attachEntityStub(const KvEntityStub& stub);
  KvEntityStub detachEntityStub();

  // --- graphics that were read from the file; empty for most entities
  const KvBinaryData& grData() const { return rare().grData; }
  void setGrData(const KvBinaryData& data);
  // Returns the graphics of the entity in the format of that file version; empty if the file module is missing.
  virtual KvBinaryData createGrData(const KvDbEntity* entity, KvDb::DwgVersion version) const;

  void setTraits(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const;

  // Properties that a DWG version does not support are stored in extended data.
  // Returns true if none of them is needed. Only for AC1015 and later.
  bool fitsDwgAsItIs(KvDb::DwgVersion version) const;
  // For a file version that cannot contain the entity: breaks it up into simpler entities. A single one takes its
  // place; several go to a new anonymous block, and a reference to that takes its place. With `replace` false, returns
  // what stands for the entity, which stays in its place, unless it is in a database and consists of a single piece;
  // otherwise returns null. An entity that cannot be broken up stays as it is.
  static KvDbObjectPtr BreakToBlock(KvDbEntityPtr entity, KvDb::DwgVersion version, bool replace);

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  void audit(KvObjectAudit& audit) override;
  void setModified(bool modified) override;
  // Returns false while the entity is linked to neighbours, whose list would break.
  bool subErasePermanently() override { return entityStub().isEmpty(); }
  bool isEntity() const override { return true; }
  // Reads one of the common groups; unknown ones are ignored. Chunks of stored graphics are appended to `graphics`.
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;

private:
  enum EntityFlags : KvUInt8 {
    kNoReceiveShadows = 0x01,
    kNoCastShadows = 0x02,
    kShadowsMask = 0x03,
    kInvisible = 0x04,
    kMaterialFlagsMask = 0x18 // the MaterialCode that applies while m_materialId is null
  };
  static constexpr int kMaterialFlagsShift = 3;
  static constexpr KvUInt8 kTempInvisible = 0x01; // stored in m_givenFlags
  static constexpr KvInt8 kLineWeightIndexByLayer = 29;
  enum Caches : KvUInt8 { kMapperCached = 1, kHasNoDgnLSModifiers = 2 }; // what is known about the extended data

  struct Rare {
    ~Rare();
    bool isEmpty() const;
    KvDbObjectId colorId, visualStyleIds[3];
    KvString colorKey; // of a colour of a book, until the entity is in a drawing
    KvEntityStub stub;
    KvBinaryData grData;
    std::unique_ptr<KvGiMapper> mapper;
    std::unique_ptr<KvDbObjectContextDataManager> contexts;
  };
  static const Rare kNoRareData;
  const Rare& rare() const {
    const Rare* own = m_pRare.load(std::memory_order_acquire);
    return own ? *own : kNoRareData;
  }
  Rare& ownRare() const;
  void trimRare();

  void updateExtensionDictionary(KvDbObject* entity);
  static void setBits(KvUInt8& flags, int mask, int value) { flags = KvUInt8((flags & ~mask) | (value & mask)); }
  void setMaterialFlags(int code) { setBits(m_entFlags, kMaterialFlagsMask, code << kMaterialFlagsShift); }
  void setColorId(const KvDbObjectId& id);
  void applyCurrentSettings(const KvDbDatabase& database); // does not set the colour
  // Creates a missing object if `value` is a true colour.
  KvDbObjectId colorIdForKey(const KvCmEntityColor& value, const KvString& key) const;
  void addToColorBook(const KvCmColor& color) const; // reactors may refuse this, so call it before the entity changes
  void auditPlotStyle(KvObjectAudit& audit);
  void auditMaterial(KvObjectAudit& audit);
  void addRoundTripGroups(KvAcadGroups& groups, KvDb::DwgVersion version) const;
  void takeRoundTripGroups(KvAcadGroups& groups);
  void takeTrueColor(KvAcadGroups& groups);
  void dxfInColor(KvDbDxfFiler* filer);
  void dropCaches() { m_caches.store(0, std::memory_order_relaxed); }
  void setDgnLSModifiers(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const;

  KvDbObjectId m_layerId;
  double m_linetypeScale = 1;
  KvCmEntityColor m_entityColor{KvCmEntityColor::kByLayer};
  KvCmTransparency m_transparency;
  mutable std::atomic<Rare*> m_pRare{nullptr}; // owned; may be created while the entity is only open for read
  KvInt8 m_lineWeightIndex = kLineWeightIndexByLayer;
  KvUInt8 m_plotStyleNameType = KvDb::kPlotStyleByLayer;
  KvUInt8 m_entFlags = 0;
  KvUInt8 m_givenFlags = 0;
  mutable std::atomic<KvUInt8> m_caches{0};

  friend class KvDbEntity;
  friend class KvEntityDwgFields;
};

// For a change of an entity and its parts: notifies reactors of all of them before anything is changed, so that
// nothing has changed if one of them throws. The parts stay open until the end.
class KvDbAnnouncedParts {
public:
  KvDbAnnouncedParts() = default;
  KvDbAnnouncedParts(KvDbEntity* owner, bool doSubents); // those that get the properties of the owner
  void add(KvDbEntity* part) {
    m_parts.emplace_back(part);
    KvDbObjectImpl::announceChange(part);
  }

private:
  std::vector<KvDbEntityPtr> m_parts;
};
