/*
 * Writes and reads the textures of materials as DWG and DXF data. In DWG data the values have no
 * labels, so each reader must take them in exactly the order and width in which the writer put
 * them. In DXF data they are found by group codes, which for wood and marble come from a table by
 * place and type. A generic texture is a tree of variants, which both forms handle by recursion
 * with a limited depth. Both start with the type of the texture or leave it to the caller, because
 * the type decides which values follow.
 */
#include "TextureFiling.h"

#include "CmColor.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include <algorithm>
#include <vector>

namespace KvTextureFiling {
namespace {

using VariantPtr = KvSmartPtr<KvGiVariant>;
constexpr KvInt16 kNoTexture = -1;

// --- definitions

VariantPtr definitionToFile(const KvGiGenericTexture& texture) { // its tables may have been extended since it was set
  const VariantPtr definition = texture.definition();
  // A missing definition becomes an undefined variant, so the writers below need no test for null.
  // genericTexture() turns it back into a texture without a definition.
  if (definition.isNull()) return KvGiVariant::createObject();
  // Checked before the recursion starts, as the writers do not count the depth themselves.
  if (definition->isDeeperThan(KvGiVariant::kMaxDepth)) throw KvError(eInvalidInput);
  return definition;
}

TexturePtr genericTexture(const VariantPtr& definition) {
  const KvSmartPtr<KvGiGenericTexture> texture = KvGiGenericTexture::createObject();
  if (definition->type() != KvGiVariant::kUndefined) texture->setDefinition(definition);
  return texture;
}

// Collects the elements that have a value. The DWG writer needs their number before the first of
// them: a table with three elements, one of them undefined, is written with the count 2.
std::vector<std::pair<KvString, VariantPtr>> definedElements(const KvGiVariant& table) {
  std::vector<std::pair<KvString, VariantPtr>> elements;
  for (KvInt32 i = 0; i < table.getElemCount(); ++i) {
    KvString name;
    const VariantPtr element = table.getElemAt(i, name);
    if (element->type() != KvGiVariant::kUndefined) elements.emplace_back(name, element);
  }
  return elements;
}

// Gives the depth for the next level and stops data that is nested too deeply before it can
// exhaust the stack. If the limit were 3, the depths 0, 1 and 2 would give 1, 2 and 3, and a table
// element at depth 3 would throw.
int deeper(int depth) {
  if (depth >= KvGiVariant::kMaxDepth) throw KvError_DwgObjectImproperlyRead();
  return depth + 1;
}

// The variant holds a colour without names, but the functions that write colours belong to
// KvCmColor.
KvCmColor colorOf(const KvGiVariant& value) {
  KvCmColor color;
  color.setColor(value.asColor().color());
  return color;
}

// This form is not used in files, so numbers are written with all their bits.
void dwgOutVariant(KvDbDwgFiler* filer, const KvGiVariant& value) {
  // The type comes first because the reader chooses by it what to read next. Nothing follows for
  // an undefined value.
  filer->wrInt16(static_cast<KvInt16>(value.type()));
  switch (value.type()) {
  case KvGiVariant::kUndefined: return;
  case KvGiVariant::kBoolean: return filer->wrBool(value.asBoolean());
  case KvGiVariant::kInt: return filer->wrInt32(value.asInt());
  case KvGiVariant::kDouble: return filer->wrDouble(value.asDouble());
  case KvGiVariant::kColor: return colorOf(value).dwgOut(filer);
  case KvGiVariant::kString: return filer->wrString(value.asString());
  case KvGiVariant::kTable:
    const auto elements = definedElements(value);
    // The count must match the elements written after it, as there is no mark at the end of the
    // table.
    filer->wrInt32(static_cast<KvInt32>(elements.size()));
    for (const auto& [name, element] : elements) {
      filer->wrString(name);
      dwgOutVariant(filer, *element);
    }
  }
}

VariantPtr dwgInVariant(KvDbDwgFiler* filer, int depth) {
  VariantPtr value = KvGiVariant::createObject();
  switch (filer->rdInt16()) {
  case KvGiVariant::kUndefined: break;
  case KvGiVariant::kBoolean: value->set(filer->rdBool()); break;
  case KvGiVariant::kInt: value->set(filer->rdInt32()); break;
  case KvGiVariant::kDouble: value->set(filer->rdDouble()); break;
  case KvGiVariant::kString: value->set(filer->rdString()); break;
  case KvGiVariant::kColor: {
    KvCmColor color;
    color.dwgIn(filer);
    value->set(color.entityColor());
    break;
  }
  case KvGiVariant::kTable:
    // With a count of zero or less the loop does not run, and the value stays as it was created.
    for (KvInt32 left = filer->rdInt32(); left > 0; --left) {
      const KvString name = filer->rdString();
      value->setElem(name, dwgInVariant(filer, deeper(depth)));
    }
    break;
  default: KV_FAIL();
  }
  return value;
}

// Each value ends with a group at which dxfInVariant() returns. An element is its name in group
// 300 followed by its value, so tables can be nested without a count.
void dxfOutVariant(KvDbDxfFiler* filer, const KvGiVariant& value) {
  switch (value.type()) {
  case KvGiVariant::kBoolean: return filer->wrBool(291, value.asBoolean());
  // The group has 16 bits, so only the low half of a larger number is written: 70000 becomes 4464.
  case KvGiVariant::kInt: return filer->wrInt16(271, static_cast<KvInt16>(value.asInt()));
  case KvGiVariant::kDouble: return filer->wrDouble(469, value.asDouble(), filer->kAllDigits);
  case KvGiVariant::kString: return filer->wrString(301, value.asString());
  // A colour can take more than one group, so a 291 is written after it as an end mark. Its value
  // has no meaning, and dxfInColor() consumes it.
  case KvGiVariant::kColor: colorOf(value).dxfOut(filer); return filer->wrBool(291, false);
  // written as an empty table, because without any group the next item would be read as the value
  case KvGiVariant::kUndefined:
  case KvGiVariant::kTable:
    for (const auto& [name, element] : definedElements(value)) {
      filer->wrString(300, name);
      dxfOutVariant(filer, *element);
    }
    // Ends the table. Without it the reader would take the next names of the outer table as
    // elements of this one.
    filer->wrBool(292, false);
  }
}

KvCmEntityColor dxfInColor(KvDbDxfFiler* filer) {
  // The caller has already taken the first group of the colour, and dxfIn() needs to see it again.
  filer->pushBackItem();
  KvCmColor color;
  color.dxfIn(filer);
  // Takes the end mark. If it were left, the surrounding table would read it as a boolean value of
  // its own and end there.
  const int n = filer->atEOF() ? 0 : filer->nextItem();
  KV_ASSERT(n == 291);
  return color.entityColor();
}

// Reads one value. A simple value returns at its group, a table goes on until 292. For a table
// with the integer 5 as A, the groups are 300 with A, 271 with 5 and 292: the outer call takes the
// name, the inner one returns 5, and the outer one then returns at 292.
VariantPtr dxfInVariant(KvDbDxfFiler* filer, int depth) {
  VariantPtr value = KvGiVariant::createObject();
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 300: {
      const KvString name = filer->rdString();
      value->setElem(name, dxfInVariant(filer, deeper(depth)));
      break;
    }
    case 292: return value;
    case 291: value->set(filer->rdBool()); return value;
    case 271: value->set(KvInt32{filer->rdInt16()}); return value;
    case 469: value->set(filer->rdDouble()); return value;
    case 301: value->set(filer->rdString()); return value;
    case 62:
    case 420:
    case 430: value->set(dxfInColor(filer)); return value;
    default: KV_FAIL();
    }
  }
  // If the data ends inside a table, the elements read so far are returned.
  return value;
}

// --- wood and marble

struct Groups {
  struct {
    int method, factor, word;
  } color[2];
  // The unused third place holds -1.
  int real[3]; // marble has only two
};
// The first index is the place, the second is 0 for wood and 1 for marble. In the first place,
// marble has 466 twice: as the factor of its second colour and as its first real.
constexpr Groups kGroups[2][2] = {
    // by place and type
    {{{{278, 460, 95}, {279, 461, 96}}, {462, 463, 464}}, {{{280, 465, 97}, {281, 466, 98}}, {466, 467, -1}}},
    {{{{278, 140, 95}, {279, 141, 96}}, {142, 143, 144}}, {{{280, 145, 97}, {281, 146, 98}}, {147, 148, -1}}},
};

const Groups& groupsOf(KvGiProceduralTexture::Type kind, Place place) {
  return kGroups[place][kind == KvGiProceduralTexture::kWood ? 0 : 1];
}

// The group code decides whether a method takes 8 or 16 bits. Writer and reader both ask here, so
// they agree on the width.
bool isByte(int group) { return KvDxfCode::_getType(group) == KvDxfCode::Integer8; }

} // namespace

// --- DWG

// If the colour of the entity is used, files contain no colour. Undo and copies store it.
void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialColor& color) {
  const auto method = static_cast<KvUInt8>(color.method());
  // The method must precede the colour, because dwgIn() decides by it whether a colour follows.
  // The condition has to be the same in both functions.
  filer->wrUInt8(method);
  filer->wrDouble(color.factor());
  if (method == KvGiMaterialColor::kOverride || !filer->isFile())
    filer->wrInt32(static_cast<KvInt32>(color.color().color()));
}

void dwgIn(KvDbDwgFiler* filer, KvGiMaterialColor& color) {
  const auto meth = KvGiMaterialColor::Method(filer->rdUInt8());
  KV_ASSERT_ONCE(meth == KvGiMaterialColor::kInherit || meth == KvGiMaterialColor::kOverride);
  color.setMethod(meth);
  color.setFactor(filer->rdDouble());
  if (meth == KvGiMaterialColor::kOverride || !filer->isFile())
    color.color().setColor(static_cast<KvUInt32>(filer->rdInt32()));
}

void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialTexture* texture) {
  if (const TwoColorPtr twoColor = KvGiTwoColorTexture::cast(texture); !twoColor.isNull()) {
    filer->wrInt16(static_cast<KvInt16>(twoColor->type()));
    for (int i = 0; i < 2; ++i) dwgOut(filer, twoColor->color(i));
    for (int i = 0; i < twoColor->numReals(); ++i) filer->wrDouble(twoColor->real(i));
  } else if (const KvSmartPtr<KvGiGenericTexture> generic = KvGiGenericTexture::cast(texture); !generic.isNull()) {
    // Fetched before the type is written, so that a definition that is too deep throws before any
    // part of the texture is in the data.
    const VariantPtr definition = definitionToFile(*generic);
    filer->wrInt16(KvGiProceduralTexture::kGeneric);
    dwgOutVariant(filer, *definition);
  } else {
    filer->wrInt16(kNoTexture);
  }
}

TexturePtr dwgIn(KvDbDwgFiler* filer) {
  const KvInt16 kind = filer->rdInt16();
  if (kind == kNoTexture) return nullptr;
  // Variants are read only if the filer is not a file, for example for undo.
  if (kind == KvGiProceduralTexture::kGeneric && !filer->isFile()) return genericTexture(dwgInVariant(filer, 0));
  const TwoColorPtr texture = create(kind);
  if (texture.isNull()) return nullptr;
  for (int i = 0; i < 2; ++i) {
    KvGiMaterialColor color;
    dwgIn(filer, color);
    texture->setColor(i, color);
  }
  // The number of reals depends on the type, so the texture has to exist before they are read.
  for (int i = 0; i < texture->numReals(); ++i) texture->setReal(i, filer->rdDouble());
  return texture;
}

// --- DXF

void dxfOut(KvDbDxfFiler* filer, const KvGiTwoColorTexture& texture, Place place) {
  const Groups& groups = groupsOf(texture.type(), place);
  // The type comes first, so that the reader can create the texture before its values arrive.
  filer->wrInt16(kKindGroup, static_cast<KvInt16>(texture.type()));
  for (int i = 0; i < 2; ++i) {
    const auto& [method, factor, word] = groups.color[i];
    const KvGiMaterialColor& color = texture.color(i);
    if (isByte(method))
      filer->wrUInt8(method, static_cast<KvUInt8>(color.method()));
    else
      filer->wrUInt16(method, static_cast<KvUInt16>(color.method()));
    filer->wrDouble(factor, color.factor(), filer->kAllDigits);
    // The colour is written whatever the method is, unlike in DWG files.
    filer->wrInt32(word, static_cast<KvInt32>(color.color().color()));
  }
  for (int i = 0; i < texture.numReals(); ++i) filer->wrDouble(groups.real[i], texture.real(i), filer->kAllDigits);
}

TwoColorPtr create(int kind) {
  if (kind == KvGiProceduralTexture::kWood) return KvGiWoodTexture::createObject();
  if (kind == KvGiProceduralTexture::kMarble) return KvGiMarbleTexture::createObject();
  KV_FAIL();
  return nullptr;
}

// Tells whether a group belongs to this texture, so that dxfInValues() knows where its data ends.
bool isGroupOf(KvGiProceduralTexture::Type kind, int group, Place place) {
  const Groups& groups = groupsOf(kind, place);
  const auto hasGroup = [group](const auto& of) {
    return group == of.method || group == of.factor || group == of.word;
  };
  // The test for a positive group keeps the -1 in the table for marble from matching.
  return (group > 0 && std::ranges::count(groups.real, group) > 0) || std::ranges::any_of(groups.color, hasGroup);
}

// Handles one group whose code has been read already. The reals are tested first and return at
// once, so a 466 that arrives by itself is the first real of marble. After the method in 281, a
// following 466 is taken together with it as the factor. The sequence 281, 466, 98, 466 therefore
// gives method, factor, colour and real.
void dxfInValue(KvDbDxfFiler* filer, int group, KvGiTwoColorTexture& texture, Place place) {
  const Groups& groups = groupsOf(texture.type(), place);
  for (int i = 0; i < texture.numReals(); ++i)
    if (group == groups.real[i]) return texture.setReal(i, filer->rdDouble());
  for (int i = 0; i < 2; ++i) {
    const auto& [method, factor, word] = groups.color[i];
    // The other parts of the colour must survive, so one part is changed in a copy and the whole
    // is set again.
    KvGiMaterialColor color = texture.color(i);
    if (group == method)
      color.setMethod(KvGiMaterialColor::Method(isByte(group) ? filer->rdUInt8() : filer->rdUInt16()));
    // For marble, one code is used both for a factor and for a real. Directly after the method it is the factor.
    if (group == factor || (group == method && filer->nextIs(factor))) color.setFactor(filer->rdDouble());
    if (group == word) color.color().setColor(static_cast<KvUInt32>(filer->rdInt32()));
    texture.setColor(i, color);
  }
}

// Reads groups until one does not belong to the texture and puts that one back, so the caller can
// read it as its own. The type of the texture must be known before.
void dxfInValues(KvDbDxfFiler* filer, KvGiTwoColorTexture& texture, Place place) {
  while (!filer->atEOF()) {
    const int group = filer->nextItem();
    if (!isGroupOf(texture.type(), group, place)) return filer->pushBackItem();
    dxfInValue(filer, group, texture, place);
  }
}

void dxfOutDefinition(KvDbDxfFiler* filer, const KvGiGenericTexture& texture) {
  dxfOutVariant(filer, *definitionToFile(texture));
}
TexturePtr dxfInDefinition(KvDbDxfFiler* filer) { return genericTexture(dxfInVariant(filer, 0)); }

} // namespace KvTextureFiling
