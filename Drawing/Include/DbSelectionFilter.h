// KvDbSelectionFilter: decides which entities a selection accepts. KvDbParametrizedSF does so by conditions, a
// list of DXF group codes with the values that an entity must have:
//
//   KvResBufPtr redWalls = KvResBuf::newRb(0, L"LINE,LWPOLYLINE");   // the type; texts may contain wildcards
//   redWalls->setNext(KvResBuf::newRb(8, L"Wall*"))                  // the layer
//       ->setNext(KvResBuf::newRb(62, KvInt16(1)));                  // the colour
//   KvDbSelectionSetPtr walls = KvDbSelectionSet::select(drawing, redWalls);
//
// An item with the code -4 is an operator. "=", "!=", "<", "<=", ">", ">=", "&" (a common bit), "&=" (all bits equal)
// and "*" (any value) apply to the next item. Groups begin with "<AND", "<OR", "<XOR" or "<NOT", and end with "AND>"
// and so on. For a text, only "*" and "!=" differ from "=". After an item with the code -3, each 1001 item is the name
// of an application that must have attached extended data to the entity.
//
// Only the first value of each code in an entity counts. Conditions that only contain the codes 0 (type), 6
// (linetype), 8 (layer), 60 (invisible), 62 (colour) and 67 (1: paper space, 0: model space) are by far the fastest.
// There, the type "DIMENSION" stands for all classes of dimensions, and picking ignores 67 with the value 0: on a
// sheet, it also accepts what is on the sheet.
#pragma once

#include "DbObjectId.h"
#include "ResBuf.h"

class KvDbSelectionFilter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbSelectionFilter);
  virtual bool accept(const KvDbObjectId& entity) const = 0;
};
using KvDbSelectionFilterPtr = KvSmartPtr<KvDbSelectionFilter>;

class KvDbParametrizedSF : public KvDbSelectionFilter {
public:
  KV_DECLARE_MEMBERS(KvDbParametrizedSF);
  // Copies the list; null accepts every entity. Throws eBadTypedData if a code has no known type.
  static KvSmartPtr<KvDbParametrizedSF> createObject(const KvResBuf* conditions, const KvDbDatabase* database);
  // Does the same for an existing filter, which is unchanged if this throws.
  virtual void setConditions(const KvResBuf* conditions, const KvDbDatabase* database) = 0;
  virtual KvResBufPtr conditions() const = 0; // a new copy; null if it is empty
  virtual const KvDbDatabase* database() const = 0;
  // Throws KvError_InvalidResBuf, whatever the entity is, if the conditions have an error: an unknown operator, a group
  // that is not complete, or one of the codes -1, 5, 330 and 1000 to 2000, except 1001 after -3. Throws KvError_WithId
  // if the entity cannot be opened, and KvError_NotThatKindOfClass if it is no entity.
  bool accept(const KvDbObjectId& entity) const override = 0;
};
using KvDbParametrizedSFPtr = KvSmartPtr<KvDbParametrizedSF>;
