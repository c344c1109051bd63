// Procedural textures in filers, for the fields of materials and for xrecords.
#pragma once

#include "Gi/KvGiMaterial.h"

class KvDbDwgFiler;
class KvDbDxfFiler;

namespace KvTextureFiling {

using TexturePtr = KvSmartPtr<KvGiProceduralTexture>;
using TwoColorPtr = KvSmartPtr<KvGiTwoColorTexture>;

// --- DWG. If a texture is missing, not procedural or of an unknown type, null is read.
void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialTexture* texture);
TexturePtr dwgIn(KvDbDwgFiler* filer);
void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialColor& color);
void dwgIn(KvDbDwgFiler* filer, KvGiMaterialColor& color);

// --- wood and marble in DXF: the type, then all values. Fields and xrecords have different codes for reals.
constexpr int kKindGroup = 277;
enum Place { kInFields, kInRecord };
void dxfOut(KvDbDxfFiler* filer, const KvGiTwoColorTexture& texture, Place place);
TwoColorPtr create(int kind); // returns null and asserts for other types
bool isGroupOf(KvGiProceduralTexture::Type kind, int group, Place place);
void dxfInValue(KvDbDxfFiler* filer, int group, KvGiTwoColorTexture& texture, Place place); // reads the current item
void dxfInValues(KvDbDxfFiler* filer, KvGiTwoColorTexture& texture, Place place);           // reads all following items

// --- the definition of a generic texture in DXF
// Nested tables deeper than KvGiVariant::kMaxDepth are not supported, also in DWG. Writing throws eInvalidInput before
// anything is written, and reading throws KvError_DwgObjectImproperlyRead.
void dxfOutDefinition(KvDbDxfFiler* filer, const KvGiGenericTexture& texture);
TexturePtr dxfInDefinition(KvDbDxfFiler* filer);

} // namespace KvTextureFiling
