// Procedural textures in filers: among a material's fields, and in its records.
#pragma once

#include "Gi/KvGiMaterial.h"

class KvDbDwgFiler;
class KvDbDxfFiler;

namespace KvTextureFiling {

using TexturePtr = KvSmartPtr<KvGiProceduralTexture>;
using TwoColorPtr = KvSmartPtr<KvGiTwoColorTexture>;

// --- binary. A texture that is missing or not procedural, or of an unknown kind, is read as none.
void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialTexture* texture);
TexturePtr dwgIn(KvDbDwgFiler* filer);
void dwgOut(KvDbDwgFiler* filer, const KvGiMaterialColor& color);
void dwgIn(KvDbDwgFiler* filer, KvGiMaterialColor& color);

// --- wood and marble by group codes: the kind, then all values. Fields and records differ in the codes of the reals.
constexpr int kKindGroup = 277;
enum Place { kInFields, kInRecord };
void dxfOut(KvDbDxfFiler* filer, const KvGiTwoColorTexture& texture, Place place);
TwoColorPtr create(int kind); // null, and asserted, for any other kind
bool isGroupOf(KvGiProceduralTexture::Type kind, int group, Place place);
void dxfInValue(KvDbDxfFiler* filer, int group, KvGiTwoColorTexture& texture, Place place); // the current item
void dxfInValues(KvDbDxfFiler* filer, KvGiTwoColorTexture& texture, Place place);           // all that follow

// --- the definition of a generic texture by group codes
// Tables within tables beyond KvGiVariant::kMaxDepth are refused, here and in binary: eInvalidInput before anything is
// written, KvError_DwgObjectImproperlyRead in reading.
void dxfOutDefinition(KvDbDxfFiler* filer, const KvGiGenericTexture& texture);
TexturePtr dxfInDefinition(KvDbDxfFiler* filer);

} // namespace KvTextureFiling
