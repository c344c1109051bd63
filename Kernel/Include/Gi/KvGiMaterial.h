// The values of a material: colours, and maps that project an image or a computed texture onto a surface.
#pragma once

#include "KvGiMapper.h"
#include "KvGiVariant.h"
#include <array>

class KvGiMaterialColor {
public:
  enum Method : KvInt32 { kInherit, kOverride }; // use the colour of the entity, or this one

  KvGiMaterialColor() = default;
  KvGiMaterialColor(Method method, double factor, const KvCmEntityColor& color)
      : m_method(method), m_factor(factor), m_color(color) {}
  bool operator==(const KvGiMaterialColor&) const = default;

  Method method() const { return m_method; }
  void setMethod(Method method) { m_method = method; }
  double factor() const { return m_factor; }
  void setFactor(double factor) { m_factor = factor; }
  const KvCmEntityColor& color() const { return m_color; }
  KvCmEntityColor& color() { return m_color; }
  void setColor(const KvCmEntityColor& color) { m_color = color; }

private:
  Method m_method = kInherit;
  double m_factor = 1;
  KvCmEntityColor m_color;
};

// --- textures. Several maps can share one. To change the texture of a material, assign a new one.

class KvGiMaterialTexture : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiMaterialTexture);
};

class KvGiProceduralTexture : public KvGiMaterialTexture {
public:
  KV_DECLARE_MEMBERS(KvGiProceduralTexture);
  enum Type : KvInt32 { kWood, kMarble, kGeneric }; // as files store them
  virtual Type type() const = 0;
};

// The base of wood and marble textures: two colours, and numbers that define the pattern, at first 0. Throws
// KvError_InvalidIndex if the texture has no such colour or number.
class KvGiTwoColorTexture : public KvGiProceduralTexture {
public:
  KV_DECLARE_MEMBERS(KvGiTwoColorTexture);

  const KvGiMaterialColor& color(int index) const { return m_colors[checked(index, 2)]; }
  void setColor(int index, const KvGiMaterialColor& color) { m_colors[checked(index, 2)] = color; }
  int numReals() const { return type() == kWood ? 3 : 2; }
  double real(int index) const { return m_reals[checked(index, numReals())]; }
  void setReal(int index, double value) { m_reals[checked(index, numReals())] = value; }

private:
  static size_t checked(int index, int count);

  std::array<KvGiMaterialColor, 2> m_colors;
  std::array<double, 3> m_reals{};
};

class KvGiWoodTexture : public KvGiTwoColorTexture {
public:
  KV_DECLARE_MEMBERS(KvGiWoodTexture);
  Type type() const override { return kWood; }
};

class KvGiMarbleTexture : public KvGiTwoColorTexture {
public:
  KV_DECLARE_MEMBERS(KvGiMarbleTexture);
  Type type() const override { return kMarble; }
};

// A texture that the renderer computes from a tree of values.
class KvGiGenericTexture : public KvGiProceduralTexture {
public:
  KV_DECLARE_MEMBERS(KvGiGenericTexture);
  Type type() const override { return kGeneric; }

  KvSmartPtr<KvGiVariant> definition() const { return m_definition; } // null at first
  void setDefinition(const KvSmartPtr<KvGiVariant>& definition); // throws eInvalidInput beyond KvGiVariant::kMaxDepth

private:
  KvSmartPtr<KvGiVariant> m_definition;
};

class KvGiMaterialMap {
public:
  enum Source : KvInt32 { kNoSource, kFile, kProcedural }; // whether the file name or the texture is used

  Source source() const { return m_source; }
  void setSource(Source source) { m_source = source; }
  const KvString& sourceFileName() const { return m_fileName; }
  void setSourceFileName(const KvString& fileName) { m_fileName = fileName; }
  KvSmartPtr<KvGiMaterialTexture> texture() const { return m_texture; }
  void setTexture(const KvSmartPtr<KvGiMaterialTexture>& texture) { m_texture = texture; }
  double blendFactor() const { return m_blendFactor; }
  void setBlendFactor(double factor) { m_blendFactor = factor; }
  const KvGiMapper& mapper() const { return m_mapper; }
  KvGiMapper& mapper() { return m_mapper; }
  void setMapper(const KvGiMapper& mapper) { m_mapper = mapper; }

private:
  Source m_source = kFile;
  KvString m_fileName;
  KvSmartPtr<KvGiMaterialTexture> m_texture;
  double m_blendFactor = 1;
  KvGiMapper m_mapper;
};
