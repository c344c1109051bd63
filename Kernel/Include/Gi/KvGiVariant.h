// KvGiVariant: a value for the graphics system, or a table of named values, such as a trait of a visual style or the
// definition of a texture. It is reference counted; use KvStaticRxObject<KvGiVariant> for a local variable.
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

  enum VariantType : KvInt32 { kUndefined, kBoolean, kInt, kDouble, kColor, kString, kTable };  // as files store them
  using Value = std::variant<std::monostate, bool, KvInt32, double, KvCmEntityColor, KvString>; // in the same order
  static constexpr int kMaxDepth = 64; // of nested tables, in everything that files store

  VariantType type() const { return m_table ? kTable : static_cast<VariantType>(m_value.index()); }
  void assign(const KvGiVariant& other); // the elements of a table are shared, not copied

  // --- a single value. Reading it as another type returns zero, an empty text or black. Setting it removes the table.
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
  void set(const void*) = delete; // a string literal would be converted to bool
  void setValue(Value value);

  // --- a table, with its elements in the order in which their names were first added
  // Adds an element, or replaces the one with this name. Makes the variant a table if it is none. Throws eNullPointer
  // for a null element.
  void setElem(const KvString& name, const KvSmartPtr<KvGiVariant>& element);
  KvInt32 getElemCount() const;                                           // 0 if this is no table
  KvSmartPtr<KvGiVariant> getElemAt(KvInt32 index, KvString& name) const; // throws KvError_InvalidIndex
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
