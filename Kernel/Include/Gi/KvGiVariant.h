// KvGiVariant: one value of the graphics side, or a table of named ones: a trait of a visual style, the definition of a
// texture. Reference counted; KvStaticRxObject<KvGiVariant> makes one a variable.
#pragma once

#include "KvCmEntityColor.h"
#include "KvRxDefs.h"
#include "KvString.h"
#include <map>
#include <memory>
#include <variant>
#include <vector>

class KvGiVariant : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiVariant);

  enum VariantType : KvInt32 { kUndefined, kBoolean, kInt, kDouble, kColor, kString, kTable };  // as files hold them
  using Value = std::variant<std::monostate, bool, KvInt32, double, KvCmEntityColor, KvString>; // in the same order
  static constexpr int kMaxDepth = 64; // of tables within tables, in whatever is filed

  VariantType type() const { return m_table ? kTable : static_cast<VariantType>(m_value.index()); }
  void assign(const KvGiVariant& other); // the elements of a table are shared, not copied

  // --- one value. Asked for as another type, it is zero, empty or black. Setting one drops a table.
  bool asBoolean() const { return as<bool>(); }
  KvInt32 asInt() const { return as<KvInt32>(); }
  double asDouble() const { return as<double>(); }
  KvCmEntityColor asColor() const { return as<KvCmEntityColor>(); }
  KvString asString() const { return as<KvString>(); }
  const Value& value() const { return m_value; }
  void set(bool value) { setValue(value); }
  void set(KvInt32 value) { setValue(value); }
  void set(double value) { setValue(value); }
  void set(const KvCmEntityColor& value) { setValue(value); }
  void set(const KvString& value) { setValue(value); }
  void set(const void*) = delete; // a text literal would become a bool
  void setValue(Value value);

  // --- a table: elements in the order in which their names first came
  // Makes this a table. An equal name has its element replaced; eNullPointer without an element.
  void setElem(const KvString& name, const KvSmartPtr<KvGiVariant>& element);
  KvInt32 getElemCount() const;                                           // 0 for what is no table
  KvSmartPtr<KvGiVariant> getElemAt(KvInt32 index, KvString& name) const; // KvError_InvalidIndex
  bool isDeeperThan(int depth) const; // a value has depth 0, a table of values 1; true for a table that holds itself

private:
  template<class T> T as() const {
    const T* value = std::get_if<T>(&m_value);
    return value ? *value : T();
  }

  struct Table {
    std::vector<std::pair<KvString, KvSmartPtr<KvGiVariant>>> elements;
    std::map<KvString, size_t> places;
  };
  Value m_value;
  std::unique_ptr<Table> m_table;
};
