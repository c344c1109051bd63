// The dimension variables that a single object overrides in its dimension style. There are three functions for each row
// of DimensionVariables.def:
//
//   kvdbSetDimasz(dimension, 5.0);                    // adds or changes the override
//   double size = kvdbGetDimasz(styleId, dimension);  // the override, else the value of the style
//   if (kvdbOverrideFlag_Dimasz(dimension)) ...       // there is an override; does not exist for the three arrowheads
//
// With `validate`, the setters throw KvError_InvalidSysvarValue for the same values as those of the drawing. If there
// is no usable value, a getter warns the application and returns the default. Only the index of a colour is stored.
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
