/*
 * Maps the record names of DXF objects to classes. collect has to run first: it fills m_classes
 * from the registered classes and then from the class list of the drawing. classOf takes the
 * candidates for a name and, where that is not enough, looks ahead in the object for subclass
 * markers or flags. For a name that remains unknown, addUndeclared enters a proxy class in the
 * drawing and in m_classes, so that the next object with this name finds it.
 */
#include "DxfClassNames.h"

#include "DbClassList.h"
#include "DbDwgClassMap.h"
#include "DbDictionary.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include "ProxyClass.h"
#include <algorithm>

namespace {

// Returns the type number of such an object in DWG files; 0 if only one class has the name.
KvUInt16 typeByFlags(const KvDxfTextFiler& filer, const KvDxfLines& lines) {
  enum : KvUInt16 {
    kInsert = 7,
    kMultipleInsert,
    kVertex2d = 10,
    kVertex3d,
    kMeshVertex,
    kFaceMeshVertex,
    kFace,
    kPolyline2d,
    kPolyline3d,
    kFaceMesh = 29,
    kMesh
  };
  // The index is the low three bits of group 70: 33 & 7 = 1 gives 22, aligned. The higher bits are
  // other flags.
  constexpr KvUInt16 kDimensions[] = {21, 22, 24, 26, 25, 23, 20, 21}; // linear, aligned, angular, ..., ordinate
  const std::string_view name = filer.item().word();
  if (name != "INSERT" && name != "POLYLINE" && name != "VERTEX" && name != "DIMENSION") return 0;
  const auto number = [&](int code) {
    const std::optional<KvDxfGroup> group = filer.findAhead(code);
    return group ? lines.integerOf(*group) : 0;
  };
  // A missing group counts as 0, which leads to the plain variant.
  const KvInt64 flags = number(70);
  if (name == "INSERT") return flags > 1 || number(71) > 1 ? kMultipleInsert : kInsert;
  if (name == "POLYLINE") return flags & 8 ? kPolyline3d : flags & 16 ? kMesh : flags & 64 ? kFaceMesh : kPolyline2d;
  if (name == "DIMENSION") return kDimensions[flags & 7];
  // Bit 128 must be tested first: 192 is 128 + 64 and means a vertex of a face mesh, while 64
  // alone belongs to a mesh.
  if (flags & 128) return flags & 64 ? kFaceMeshVertex : kFace;
  return flags & 64 ? kMeshVertex : flags & 32 ? kVertex3d : kVertex2d;
}

KvRxClass* classByMarks(const KvDxfTextFiler& filer, const std::vector<KvRxClass*>& candidates) {
  KvRxClass* furthest = nullptr;
  filer.lookAhead([&](const KvDxfGroup& group) {
    if (group.code != 100) return false;
    const KvString mark = KvString::fromUtf8(group.word());
    // Markers run from the base class to the derived class, so the last match is the most specific
    // one.
    for (KvRxClass* cls : candidates)
      if (cls->name() == mark) furthest = cls;
    return false;
  });
  return furthest;
}

KvString lastMark(const KvDxfTextFiler& filer) { // of the current object; empty if it has none
  KvString mark;
  filer.lookAhead([&](const KvDxfGroup& group) {
    if (group.code == 100) mark = filer.textOf(group);
    return false;
  });
  return mark;
}

bool couldNameAClass(std::string_view name) {
  // Setting bit 0x20 turns capitals into small letters, so one range covers both.
  const auto isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
  const auto isAllowed = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '-'; };
  return std::ranges::any_of(name, isLetter) && std::ranges::all_of(name, isAllowed) && name != "ENDTAB" &&
         name != "CLASS";
}

} // namespace

void KvDxfClassNames::collect(KvDbDatabase* database) {
  for (const auto it = kvrxClassDictionary()->newIterator(); !it->done(); it->next())
    if (auto* cls = static_cast<KvRxClass*>(it->object().get());
        cls && !cls->dxfName().isEmpty() && cls->isDerivedFrom(KvDbObject::desc())) {
      std::vector<KvRxClass*>& named = m_classes[cls->dxfName().toUtf8()];
      // Classes in the DWG class map go to the front, where classOf and anyNamed take their
      // default.
      named.insert(kvDbDwgClassMap().has(cls) ? named.begin() : named.end(), cls);
    }
  for (const auto it = kvDbGetDrawingClasses(*database); !it->done(); it->next()) {
    auto* listed = static_cast<KvRxClass*>(it->object().get());
    if (!listed) continue;
    std::vector<KvRxClass*>& named = m_classes[listed->dxfName().toUtf8()];
    KvRxClass* registered = kvdbClassByName(listed->name());
    if (registered && !registered->isDerivedFrom(KvDbObject::desc())) continue; // a file can contain any class name
    // A class from the drawing takes over the name only if no class in the DWG class map has it.
    // If the program has registered a class of that name, it is preferred to the listed one.
    if (named.empty() || !kvDbDwgClassMap().has(named.front())) named = {registered ? registered : listed};
  }
}

const std::vector<KvRxClass*>* KvDxfClassNames::candidates(std::string_view name) const {
  if (m_pLast && name == m_lastName) return m_pLast;
  // An unknown name leaves m_pLast null, so it is looked up again next time, and is found once
  // addUndeclared has added it.
  const auto found = m_classes.find(m_lastName = name);
  return m_pLast = found == m_classes.end() || found->second.empty() ? nullptr : &found->second;
}

KvRxClass* KvDxfClassNames::addUndeclared(const KvDxfTextFiler& filer, bool isEntity) {
  const std::string_view dxfName = filer.item().word();
  const KvString mark = lastMark(filer);
  if (!couldNameAClass(dxfName) || (mark.isEmpty() && !isEntity)) return nullptr;
  const auto isFree = [&](const KvString& name) {
    return !name.isEmpty() && !kvdbClassByName(name) && kvDbGetClassAt(filer.database(), name).isNull();
  };
  const KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setDxfName(KvString::fromUtf8(dxfName));
  KvString name = isFree(mark) ? mark : cls->dxfName();
  // If the DXF name FOO is taken, this tries FOO_1, FOO_2 and so on, until neither the program nor
  // the drawing has such a class.
  for (int i = 1; !isFree(name); ++i) name = cls->dxfName() + KvString().format(L"_%d", i);
  cls->setName(name);
  cls->setAnEntity(isEntity);
  cls->setEraseAllowed(true);
  cls->setCloningAllowed(true);
  kvDbAppendClass(filer.database(), cls, true);
  KvRxClass* listed = kvDbGetClassAt(filer.database(), cls->name()).get();
  m_classes[std::string(dxfName)] = {listed};
  m_undeclared.insert(listed);
  return listed;
}

bool KvDxfClassNames::isMarkedAsDictionary(const KvDxfTextFiler& filer) {
  const KvRxClass* cls = kvdbClassByName(lastMark(filer));
  return cls && cls->isDerivedFrom(KvDbDictionary::desc());
}

KvRxClass* KvDxfClassNames::anyNamed(std::string_view name) const {
  const std::vector<KvRxClass*>* named = candidates(name);
  return named ? named->front() : nullptr;
}

KvRxClass* KvDxfClassNames::classOf(const KvDxfTextFiler& filer, const KvDxfLines& lines) const {
  const std::vector<KvRxClass*>* named = candidates(filer.item().word());
  if (!named) return nullptr;
  // Markers are searched only if several classes share the name. The flags come next, and the
  // first candidate is the last resort.
  KvRxClass* marked = named->size() > 1 ? classByMarks(filer, *named) : nullptr;
  if (marked) return marked;
  const KvUInt16 type = typeByFlags(filer, lines);
  return type != 0 ? kvDbDwgClassMap().getDesc(type) : named->front();
}
