// KvDxfClassNames: finds the class of an object in a DXF file by its name. Several classes may share a name; then the
// subclass markers or the flags of the object decide.
#pragma once

#include "DxfTextFiler.h"
#include <unordered_map>
#include <unordered_set>

class KvDxfClassNames {
public:
  void collect(KvDbDatabase* database); // adds the registered classes, and those in the class list of the drawing
  // Returns the class of the object whose name the filer has just read; null if the name is unknown.
  KvRxClass* classOf(const KvDxfTextFiler& filer, const KvDxfLines& lines) const;
  KvRxClass* anyNamed(std::string_view name) const;
  static bool isMarkedAsDictionary(const KvDxfTextFiler& filer); // whatever the name of the object
  // For an object with an unknown name that the CLASSES section does not contain: adds a class to the drawing, so that
  // the object can be kept without being interpreted. Returns null if the name looks like damage.
  KvRxClass* addUndeclared(const KvDxfTextFiler& filer, bool isEntity);
  bool isUndeclared(const KvRxClass* cls) const { return m_undeclared.contains(cls); }

private:
  const std::vector<KvRxClass*>* candidates(std::string_view name) const;
  std::unordered_map<std::string, std::vector<KvRxClass*>> m_classes;
  std::unordered_set<const KvRxClass*> m_undeclared;
  mutable std::string m_lastName; // most objects have the same name as the previous one
  mutable const std::vector<KvRxClass*>* m_pLast = nullptr;
};
