// Classes of the file format whose data the library does not interpret, but keeps. Their objects can only be created by
// reading a file. A row has no effect if its class is already registered: to implement one of these classes, add it to
// Classes.def.
#include "Blocks/EntityContainer.h"
#include "Db2dPolyline.h"
#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDwgClassMap.h"
#include "Unread.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbTextStyleTableRecord.h"
#include "DimensionInfo.h"
#include "Files/IdsInFiles.h"
#include "Objects/ObjectAudit.h"
#include <algorithm>
#include <array>
#include <functional>

namespace {

enum OpaqueKind { kObject, kEntity, kDimension, kVertex, kPolyline };
constexpr int kNoType = -1, kMText = 44, kDimensionType = 86;

struct OpaqueRow {
  int type;
  OpaqueKind kind;
  const KvChar *name, *dxfName;
  int version = 19;
  const KvChar* mark = nullptr;    // the subclass marker of its groups in DXF files, if it differs from the name
  int numBytes = 0, numShorts = 0; // of a polyline in DWG files, before its vertices
};

constexpr OpaqueRow kOpaqueRows[] = {
    {11, kVertex, L"AcDb3dPolylineVertex", L"VERTEX"},
    {12, kVertex, L"AcDbPolygonMeshVertex", L"VERTEX"},
    {13, kVertex, L"AcDbPolyFaceMeshVertex", L"VERTEX"},
    {14, kEntity, L"AcDbFaceRecord", L"VERTEX"},
    {16, kPolyline, L"AcDb3dPolyline", L"POLYLINE", 19, nullptr, 2, 0},
    {20, kDimension, L"AcDbOrdinateDimension", L"DIMENSION"},
    {21, kDimension, L"AcDbRotatedDimension", L"DIMENSION", 19, L"AcDbAlignedDimension"},
    {22, kDimension, L"AcDbAlignedDimension", L"DIMENSION"},
    {23, kDimension, L"AcDb3PointAngularDimension", L"DIMENSION"},
    {24, kDimension, L"AcDb2LineAngularDimension", L"DIMENSION"},
    {25, kDimension, L"AcDbRadialDimension", L"DIMENSION"},
    {26, kDimension, L"AcDbDiametricDimension", L"DIMENSION"},
    {28, kEntity, L"AcDbFace", L"3DFACE"},
    {29, kPolyline, L"AcDbPolyFaceMesh", L"POLYLINE", 19, nullptr, 0, 2},
    {30, kPolyline, L"AcDbPolygonMesh", L"POLYLINE", 19, nullptr, 0, 6},
    {31, kEntity, L"AcDbSolid", L"SOLID", 19, L"AcDbTrace"},
    {32, kEntity, L"AcDbTrace", L"TRACE"},
    {33, kEntity, L"AcDbShape", L"SHAPE"},
    {35, kEntity, L"AcDbEllipse", L"ELLIPSE"},
    {36, kEntity, L"AcDbSpline", L"SPLINE"},
    {37, kEntity, L"AcDbRegion", L"REGION"},
    {38, kEntity, L"AcDb3dSolid", L"3DSOLID"},
    {39, kEntity, L"AcDbBody", L"BODY"},
    {40, kEntity, L"AcDbRay", L"RAY"},
    {41, kEntity, L"AcDbXline", L"XLINE"},
    {43, kEntity, L"AcDbOleFrame", L"OLEFRAME"},
    {44, kEntity, L"AcDbMText", L"MTEXT"},
    {45, kEntity, L"AcDbLeader", L"LEADER"},
    {46, kEntity, L"AcDbFcf", L"TOLERANCE"},
    {47, kEntity, L"AcDbMline", L"MLINE"},
    {72, kObject, L"AcDbGroup", L"GROUP"},
    {74, kEntity, L"AcDbOle2Frame", L"OLE2FRAME"},
    {78, kEntity, L"AcDbHatch", L"HATCH"},
    {81, kObject, L"AcDbVbaProject", L"VBA_PROJECT"},
    {kNoType, kDimension, L"AcDbArcDimension", L"ARC_DIMENSION", 25},
    {kNoType, kDimension, L"AcDbRadialDimensionLarge", L"LARGE_RADIAL_DIMENSION", 25},
};
constexpr OpaqueRow kDimensionRow{kDimensionType, kEntity, L"AcDbDimension", L""}; // the base class of dimensions
constexpr size_t kNumOpaqueRows = std::size(kOpaqueRows);

KvRxClass* g_opaqueClasses[kNumOpaqueRows]; // null if the class was already registered
KvRxClass* g_pDimensionClass;

// --- objects: one C++ class for each kind, whose isA() returns the class of the row

template<class Unread> class OfRow : public Unread {
public:
  explicit OfRow(size_t row) : m_row(row) {}
  KvRxClass* isA() const override { return g_opaqueClasses[m_row]; }
  KvRxObject* queryX(const KvRxClass* wanted) const override {
    for (KvRxClass* cls = isA(); wanted && cls != Unread::desc(); cls = cls->myParent()) {
      KvRxObjectPtr answer = cls == wanted ? KvRxObjectPtr(const_cast<OfRow*>(this)) : cls->getX(wanted);
      if (!answer.isNull()) return answer.detach();
    }
    return Unread::queryX(wanted);
  }

protected:
  const OpaqueRow& row() const { return kOpaqueRows[m_row]; }

private:
  size_t m_row;
};

bool isOfOneKindOfDimension(const KvUnreadGroup& group) {
  const bool isDefiningPoint = group.code >= 13 && group.code <= 36 && group.code % 10 >= 3 && group.code % 10 <= 6;
  return isDefiningPoint || group.code == 40 || group.code == 50 || group.code == 52;
}

// Adds the subclass markers that newer files require to groups from AC1009.
void addSubclassMarkers(const OpaqueRow& row, std::vector<KvUnreadGroup>& groups) {
  const auto mark = [](const KvChar* name) { return KvUnreadGroup{100, name, {}}; };
  auto own = groups.begin();
  if (row.kind == kDimension) own = std::stable_partition(own, groups.end(), std::not_fn(isOfOneKindOfDimension));
  groups.insert(own, mark(row.mark ? row.mark : row.name));
  if (row.kind != kDimension) return;
  groups.insert(groups.begin(), mark(kDimensionRow.name));
  if (row.mark) groups.push_back(mark(row.name));
}

// DXF files contain names where DWG files contain ids. The entity refers to these records, so that they are not purged,
// and writes their current names.
constexpr struct {
  int code;
  KvDbObjectId (*find)(const KvString& name, const KvDbDatabase* database);
} kNamingGroups[] = {{2, KvDbSymUtil::getBlockId}, {3, KvDbSymUtil::getDimStyleId}, {7, KvDbSymUtil::getTextStyleId}};

bool namesRecordBy(const OpaqueRow& row, int code) {
  constexpr int kLeader = 45, kTolerance = 46;
  if (row.kind == kDimension) return code == 2 || code == 3;
  return row.type == kMText ? code == 7 : (row.type == kLeader || row.type == kTolerance) && code == 3;
}

class OpaqueEntityImpl : public KvDbUnreadEntityImpl {
public:
  void audit(KvObjectAudit& audit) override { // dimensions and leaders may override values of their style
    KvDbUnreadEntityImpl::audit(audit);
    KvDimensionInfo::auditDimOverrides(audit.info(), objectId());
  }
  void findNamedRecords(const OpaqueRow& row) {
    constexpr int kShape = 33;
    if (!m_stuff || m_stuff->format != KvDb::kDxf) return;
    if (row.type == kShape) findShapeFiles();
    std::vector<KvUnreadGroup> groups; // only loaded if needed, because most classes do not contain names
    for (size_t i = 0; i < m_named.size(); ++i) {
      if (!namesRecordBy(row, kNamingGroups[i].code)) continue;
      if (groups.empty()) groups = kvdbUnreadGroups(*m_stuff);
      if (const KvUnreadGroup* group = namingGroup(groups, i))
        m_named[i] = kNamingGroups[i].find(group->text, database());
    }
  }
  std::vector<KvUnreadGroup> groupsWithPresentNames(const KvDbDxfFiler* filer) const {
    if (m_stuff->format != KvDb::kDxf) throw KvError(eNotApplicable); // not called, as fitsFile returns false
    std::vector<KvUnreadGroup> groups = kvdbUnreadGroups(*m_stuff);
    for (size_t i = 0; i < m_named.size(); ++i)
      if (const KvString name = kvdbNameForFiler(filer, m_named[i]); !name.isEmpty())
        if (KvUnreadGroup* group = namingGroup(groups, i)) group->text = name;
    return groups;
  }

  std::array<KvDbObjectId, std::size(kNamingGroups)> m_named;
  // Of a shape from a DXF file, which contains the name of the shape but not its file: all that it may be from.
  std::vector<KvDbObjectId> m_shapeFiles;

private:
  void findShapeFiles() {
    const KvDbSymbolTablePtr styles = database()->getTextStyleTableId().safeOpenObject();
    for (const KvDbTextStyleTableRecordPtr style : styles->records())
      if (!style.isNull() && style->isShapeFile()) m_shapeFiles.push_back(style->objectId());
  }
  static KvUnreadGroup* namingGroup(std::vector<KvUnreadGroup>& groups, size_t which) {
    for (KvUnreadGroup& group : groups)
      if (group.code == kNamingGroups[which].code) return &group;
    return nullptr;
  }
};

template<class Base, class Record = OpaqueEntityImpl>
class OpaqueEntity : public OfRow<KvDbUnreadEntity<Base, Record>> {
  using Parent = OfRow<KvDbUnreadEntity<Base, Record>>;

public:
  using Parent::Parent;

  void composeForLoad(KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo* auditInfo) override {
    Parent::composeForLoad(type, version, auditInfo);
    this->record()->findNamedRecords(this->row());
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = Parent::dwgInFields(filer);
    if (result != eOk || filer->isFile()) return result;
    for (KvDbObjectId& id : this->record()->m_named) id = filer->rdHardPointerId();
    this->record()->m_shapeFiles.resize(static_cast<size_t>(std::max(filer->rdInt32(), 0)));
    for (KvDbObjectId& id : this->record()->m_shapeFiles) id = filer->rdHardPointerId();
    return eOk;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    Parent::dwgOutFields(filer);
    if (filer->isFile()) return;
    for (const KvDbObjectId& id : this->record()->m_named) filer->wrHardPointerId(id);
    filer->wrInt32(static_cast<KvInt32>(this->record()->m_shapeFiles.size()));
    for (const KvDbObjectId& id : this->record()->m_shapeFiles) filer->wrHardPointerId(id);
  }

  // Some programs write the handle and the common groups after the last subclass marker.
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    if (const KvResult failed = Base::dxfInFields(filer); failed != eOk) return failed;
    this->keepGroups(filer, [&](int code) { return code == 5 || this->takeCommonGroup(filer, code); });
    return eOk;
  }
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override {
    KvDbEntity::dxfOutFields_R12(filer);
    if (filer->isFile() && this->record()->m_stuff) dxfOutUnread(filer, *this->record()->m_stuff);
  }

private:
  bool isOwnGroup(int code) const override { // the width of the columns, and the colour of the background
    return this->row().type == kMText && (code == 48 || code == 420 || code == 430);
  }
  void dxfOutUnread(KvDbDxfFiler* filer, const KvProxyStuff& stuff) const override {
    std::vector<KvUnreadGroup> groups = this->record()->groupsWithPresentNames(filer);
    if (stuff.dwgVersion <= KvDb::vAC12 && filer->dwgVersion() > KvDb::vAC12) addSubclassMarkers(this->row(), groups);
    for (const KvUnreadGroup& group : groups) group.dxfOut(filer);
  }
};

// --- polylines and meshes. Their vertices are separate entities, so the list of vertices has to be interpreted.

class OpaquePolylineImpl : public KvDbWithSubentities<OpaqueEntityImpl> {
public:
  bool isValidSubentityClass(const KvRxClass* cls) const override {
    return kvdbIsOfDwgClass(cls, kVertexClass) || kvdbIsOfDwgClass(cls, kFaceRecordClass);
  }
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override {
    OpaqueEntityImpl::decomposeForSave(object, type, version);
    addSeqEndIfNotPresent(); // a file may not have contained one
  }

  std::array<KvInt16, 6> m_numbers{}; // flags and sizes
};

class OpaquePolyline : public OpaqueEntity<KvDbEntity, OpaquePolylineImpl> {
public:
  using OpaqueEntity::OpaqueEntity;

  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = OpaqueEntity::dwgInFields(filer); failed != eOk) return failed;
    for (int i = 0; i < row().numBytes; ++i) record()->m_numbers[i] = filer->rdUInt8();
    for (int i = 0; i < row().numShorts; ++i) record()->m_numbers[i] = filer->rdInt16();
    record()->dwgInFields(filer);
    return eOk;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    OpaqueEntity::dwgOutFields(filer);
    for (int i = 0; i < row().numBytes; ++i) filer->wrUInt8(static_cast<KvUInt8>(record()->m_numbers[i]));
    for (int i = 0; i < row().numShorts; ++i) filer->wrInt16(record()->m_numbers[i]);
    record()->dwgOutFields(filer);
  }
  KvResult dxfIn(KvDbDxfFiler* filer) override {
    const KvResult result = OpaqueEntity::dxfIn(filer);
    if (result == eOk && filer->isFile()) record()->dxfIn(filer, L"VERTEX");
    return result;
  }
  void dxfOut(KvDbDxfFiler* filer) const override {
    OpaqueEntity::dxfOut(filer);
    record()->dxfOut(filer);
  }
};

// --- registration

KvDbObject* newOpaqueObject(size_t row) {
  switch (kOpaqueRows[row].kind) {
  case kObject: return new OfRow<KvDbUnread<KvDbObject, KvDbUnreadImpl<KvDbObjectImpl>>>(row);
  case kVertex: return new OpaqueEntity<KvDbVertex>(row);
  case kPolyline: return new OpaquePolyline(row);
  default: return new OpaqueEntity<KvDbEntity>(row);
  }
}

constexpr auto kOpaqueConstructors = []<size_t... Row>(std::index_sequence<Row...>) {
  return std::array<KvPseudoConstructor, sizeof...(Row)>{
      +[] { return KvRxObjectPtr(newOpaqueObject(Row), kKvRxAttach); }...};
}
(std::make_index_sequence<kNumOpaqueRows>());

KvClassRow classRowOf(const OpaqueRow& row) {
  constexpr KvUInt32 kNotOnWorkerThreads = 0x103;
  return {row.name, row.type, row.name, row.dxfName, kFormatApp, row.version, 0, 0, kNotOnWorkerThreads};
}

KvRxClass* parentOf(const OpaqueRow& row) {
  if (row.kind == kDimension) return kvdbDwgClassMapDesc(kDimensionType);
  return row.kind == kObject ? KvDbObject::desc() : row.kind == kVertex ? KvDbVertex::desc() : KvDbEntity::desc();
}

void registerUnlessKnown(KvRxClass*& cls, const OpaqueRow& row, KvPseudoConstructor constructor) {
  const bool isKnown =
      kvdbClassByName(row.name) || (row.type != kNoType && kvdbDwgClassMapDesc(static_cast<KvUInt16>(row.type)));
  if (!isKnown && parentOf(row)) kvdbInitClass(cls, parentOf(row), constructor, classRowOf(row), nullptr);
}

void startOpaqueClasses() {
  registerUnlessKnown(g_pDimensionClass, kDimensionRow, nullptr);
  for (size_t i = 0; i < kNumOpaqueRows; ++i)
    registerUnlessKnown(g_opaqueClasses[i], kOpaqueRows[i], kOpaqueConstructors[i]);
}

void stopOpaqueClasses() {
  for (size_t i = 0; i < kNumOpaqueRows; ++i)
    if (g_opaqueClasses[i]) kvdbUninitClass(g_opaqueClasses[i], classRowOf(kOpaqueRows[i]));
  if (g_pDimensionClass) kvdbUninitClass(g_pDimensionClass, classRowOf(kDimensionRow));
}

} // namespace

KV_DEFINE_STEP(OpaqueClasses, startOpaqueClasses, stopOpaqueClasses);
