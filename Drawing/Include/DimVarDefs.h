// Where one object departs from its dimension style. For each row of DimensionVariables.def:
//
//   kvdbSetDimasz(dimension, 5.0);       // KvError_InvalidSysvarValue as the drawing's setter, unless told not to
//   check kvdbGetDimasz(styleId, dimension);   // the override, else the style's value, else the standard style's
//   kvdbOverrideFlag_Dimasz(dimension);  // whether there is an override; not for the three arrowheads
//
// Without a usable value a getter warns the host and answers the default. Of a colour only the index is kept.
#pragma once

#include "CmColor.h"
#include "DbObject.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "ResBuf.h"

// Arrowheads may also be overridden by name, under their code less this.
constexpr int kDimArrowNameOffset = 337;
constexpr bool kvdbIsDimArrowCode(int code) { return code >= 342 && code <= 344; }

// --- by the variable's group code, as the object's extended data hold it
KvResBufPtr getDimVar(const KvDbObject* pObj, int code); // null: not overridden
void setDimVar(KvDbObject* pObj, int code, KvResBuf* pRb);
void removeDimVar(KvDbObject* pObj, int code); // eBadDxfSequence when the overrides before it are damaged

#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  T kvdbGetDim##N(const KvDbObjectId& styleId, const KvDbObject* pObj);                                                \
  void kvdbSetDim##N(KvDbObject* pObj, T value, bool validate = true);                                                 \
  template<int code = Dxf>                                                                                             \
  requires(!kvdbIsDimArrowCode(code)) bool kvdbOverrideFlag_Dim##N(const KvDbObject* pObj) {                           \
    return !getDimVar(pObj, code).isNull();                                                                            \
  }
#include "Variables/DimensionVariables.def"
