// Compares two drawings: their headers, and all objects that are owned directly or indirectly. Objects are matched by
// handle. Their owners, extended data and the values in the newest DWG format are compared.
//
//   EXPECT_TRUE(sameDrawings(drawing, throughFile(drawing, {KvDb::kDxf})));
//   EXPECT_TRUE(sameDrawings(DrawingImage(drawing), DrawingImage(other), isExpectedDifference));
#pragma once

#include "DbEntity.h"
#include "DbObjectName.h"
#include "DbVXTable.h"
#include "Filers/IdFiler.h"
#include "Objects/DbObjectImpl.h"
#include "ResBuf.h"
#include "Variables/StoredVariables.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include <gtest/gtest.h>
#include <iomanip>
#include <map>
#include <sstream>

// The content of a drawing as text, which does not change with the drawing.
class DrawingImage {
public:
  struct Difference {
    std::string name; // for example "AcDbLine(2F)" or "$LTSCALE"
    // "#12" for the value with that index, a quoted dictionary key, "xdata" or "owner"; empty if one drawing lacks the
    // object
    std::string value;
    std::string first, second;
  };
  using Excuse = std::function<bool(const Difference&)>;

  // With kPageFiler, the data of entities that was read without understanding it is included.
  explicit DrawingImage(const KvDbDatabase* drawing, KvDbFiler::FilerType ofEntities = KvDbFiler::kFileFiler)
      : m_typeOfEntities(ofEntities) {
    Values header(drawing);
    drawing->dwgOutFields(&header);
    for (std::vector<KvDbObjectId> owned = header.owned; !owned.empty();) {
      const KvDbObjectPtr object = owned.back().openObject();
      owned.pop_back();
      if (object.isNull() || object->isA() == KvDbVXTable::desc()) continue; // exists only in files
      const std::string name = kvDbGetObjectName(object).toUtf8();
      if (!m_objects.contains(name)) add(name, object, owned);
    }
    for (const KvStoredVariable& variable : kvdbStoredVariables()) {
      Values value(drawing);
      std::visit([&](const auto& each) { value.any(each); }, variable.get(KvDbDrawingSettings::of(drawing)));
      for (const std::string& text : value.texts) m_objects["$" + variable.name.toUtf8()]["value"] += text + " ";
    }
  }

  std::vector<Difference> differencesTo(const DrawingImage& other) const {
    std::vector<Difference> all;
    for (const auto& [name, values] : other.m_objects)
      if (!m_objects.contains(name)) all.push_back({name, "", "missing", "there"});
    for (const auto& [name, values] : m_objects) {
      const auto partner = other.m_objects.find(name);
      if (partner == other.m_objects.end()) all.push_back({name, "", "there", "missing"});
      if (partner == other.m_objects.end() || values == partner->second) continue;
      Object both = values;
      both.insert(partner->second.begin(), partner->second.end());
      const auto at = [](const Object& object, const std::string& key) {
        return object.contains(key) ? object.at(key) : "nothing";
      };
      for (const auto& [key, ignored] : both)
        if (at(values, key) != at(partner->second, key))
          all.push_back({name, key, at(values, key), at(partner->second, key)});
    }
    return all;
  }

private:
  using Object = std::map<std::string, std::string>;

  // The default styles of tables and leaders, which are not saved.
  static bool isUnsavedDefaultStyle(const KvDbObjectId& id) {
    const KvDbObjectPtr object = id.openObject();
    if (object.isNull() ||
        !(object->isA()->name() == L"AcDbTableStyle" || object->isA()->name() == L"AcDbMLeaderStyle"))
      return false;
    return !implOf<KvDbObjectImpl>(object)->fitsFile(KvDb::kDwg, KvDb::kDHL_CURRENT) &&
           kvdbNameOfNamedObject(id) == L"Standard";
  }
  // Entries of the variable dictionary that repeat variables, which are compared themselves; a dictionary with no
  // others.
  static bool isRepeatedVariable(const KvDbObjectId& id) {
    const KvDbObjectPtr object = id.openObject();
    if (object.isNull()) return false;
    const KvString name = kvdbNameOfNamedObject(id);
    if (object->isKindOf(KvDbDictionaryVar::desc())) return name == L"CANNOSCALE" || kvdbFindStoredVariable(name);
    if (!object->isKindOf(KvDbDictionary::desc()) || name != L"AcDbVariableDictionary") return false;
    for (KvDbDictionaryIterator& entry : *KvDbDictionaryPtr(object))
      if (!isRepeatedVariable(entry.objectId())) return false;
    return true;
  }

public:
  struct Values : KvStaticRxObject<KvIdFiler> { // the values that an object writes
    explicit Values(const KvDbDatabase* drawing, FilerType type = kFileFiler)
        : m_pDrawing(const_cast<KvDbDatabase*>(drawing)), m_type(type) {}
    FilerType filerType() const override { return m_type; }
    KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* release) const override {
      return KvDbFiler::dwgVersion(release);
    }
    KvDbDatabase* database() const override { return m_pDrawing; }
    template<class... T> void note(const T&... parts) {
      std::ostringstream text;
      text << std::setprecision(17);
      ((text << (text.tellp() > 0 ? " " : "") << parts), ...);
      texts.push_back(text.str());
    }
    void wrBool(bool v) override { note(v); }
    void wrString(const KvString& v) override { note(std::quoted(v.toUtf8())); }
    void wrBytes(const void* bytes, KvUInt32 n) override {
      note(testing::PrintToString(std::string(static_cast<const char*>(bytes), n)));
    }
    void wrInt8(KvInt8 v) override { note(+v); }
    void wrUInt8(KvUInt8 v) override { note(+v); }
    void wrInt16(KvInt16 v) override { note(v); }
    // The foreground colour is equivalent to colour 7.
    void wrInt32(KvInt32 v) override { note(KvUInt32(v) == 0xC5000000 ? KvInt32(0xC3000007) : v); }
    void wrInt64(KvInt64 v) override { note(v); }
    void wrAddress(const void* v) override { note(v != nullptr); }
    void wrDouble(double v) override { note(v + 0.0); }
    void wrDbHandle(const KvDbHandle& v) override { note("(" + v.ascii().toUtf8() + ")"); }
    void wrPoint2d(const KvGePoint2d& v) override { note(v.x + 0.0, v.y + 0.0); }
    void wrPoint3d(const KvGePoint3d& v) override { note(v.x + 0.0, v.y + 0.0, v.z + 0.0); }
    void wrVector2d(const KvGeVector2d& v) override { wrPoint2d({v.x, v.y}); }
    void wrVector3d(const KvGeVector3d& v) override { wrPoint3d({v.x, v.y, v.z}); }
    void wrScale3d(const KvGeScale3d& v) override { note(v.sx, v.sy, v.sz); }
    void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
      if (isUnsavedDefaultStyle(id) || isRepeatedVariable(id)) { // treated like a removed entry
        const std::string key = "\"" + kvdbNameOfNamedObject(id).toUtf8() + "\"";
        if (!texts.empty() && texts.back() == key) texts.back() = "\"\"";
        return wrDbHandle(KvDbHandle());
      }
      wrDbHandle(id.isErased() ? KvDbHandle() : id.getHandle());
      addReference(id, kind);
    }
    void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override {
      if (kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef) owned.push_back(id);
    }
    // Removed entries have empty keys; the number of entries is stored three values before the first key.
    void dropRemovedEntries() {
      const auto first =
          std::ranges::find_if(texts, [](const std::string& text) { return text.starts_with('"'); }) - texts.begin();
      for (auto at = texts.begin(); (at = std::find(at, texts.end(), "\"\"")) != texts.end();
           at = texts.erase(at, at + 2))
        texts[first - 3] = std::to_string(std::stoi(texts[first - 3]) - 1);
    }
    void any(KvInt64 v) { wrInt64(v); }
    void any(double v) { wrDouble(v); }
    void any(const KvString& v) { wrString(v); }
    void any(const KvGePoint2d& v) { wrPoint2d(v); }
    void any(const KvGePoint3d& v) { wrPoint3d(v); }
    void any(const KvDbObjectId& v) { wrSoftPointerId(v); }
    void any(const KvCmColor& v) { v.dwgOut(this); }
    void any(const KvDbDate& v) { v.dwgOut(this); }

    std::vector<std::string> texts;
    std::vector<KvDbObjectId> owned;
    KvDbDatabase* m_pDrawing;
    FilerType m_type;
  };

private:
  void add(const std::string& name, const KvDbObject* object, std::vector<KvDbObjectId>& owned) {
    Values fields(object->database(), object->isKindOf(KvDbEntity::desc()) ? m_typeOfEntities : KvDbFiler::kFileFiler);
    Values xData(object->database());
    object->dwgOutFields(&fields);
    owned.insert(owned.end(), fields.owned.begin(), fields.owned.end());
    Object& image = m_objects[name];
    const bool isDictionary = object->isKindOf(KvDbDictionary::desc()); // DXF files contain the entries in sorted order
    if (isDictionary) fields.dropRemovedEntries();
    for (size_t i = 0, n = 0; i < fields.texts.size(); ++i)
      if (const std::string& text = fields.texts[i]; isDictionary && text.starts_with('"'))
        image[text] = fields.texts[++i];
      else
        image["#" + std::to_string(n++)] = text;
    image["owner"] = object->ownerId().getHandle().ascii().toUtf8();
    for (KvResBufPtr item = object->xData(); !item.isNull(); item = item->next()) kvdbDwgOutResBufChain(&xData, item);
    for (const std::string& text : xData.texts) image["xdata"] += text + " ";
  }

  std::map<std::string, Object> m_objects;
  KvDbFiler::FilerType m_typeOfEntities;
};

// Each save changes these.
inline bool isTimeOfSave(const DrawingImage::Difference& each) {
  return each.name == "$TDUUPDATE" || each.name == "$VERSIONGUID";
}

// `excuse` returns true for differences that are expected, for example because a version does not support a value.
inline testing::AssertionResult sameDrawings(const DrawingImage& first, const DrawingImage& second,
                                             const DrawingImage::Excuse& excuse = {}) {
  std::ostringstream report;
  int count = 0;
  for (const DrawingImage::Difference& each : first.differencesTo(second))
    if (!(excuse && excuse(each)) && ++count <= 40)
      report << "\n  " << each.name << " " << each.value << ": " << each.first << " | " << each.second;
  return count == 0 ? testing::AssertionSuccess()
                    : testing::AssertionFailure() << count << " differences" << report.str();
}

inline testing::AssertionResult sameDrawings(const KvDbDatabase* first, const KvDbDatabase* second,
                                             const DrawingImage::Excuse& excuse = {}) {
  return sameDrawings(DrawingImage(first), DrawingImage(second), excuse);
}
