// KvDbDefaultMaterials: the three materials that every drawing has.
#pragma once

#include "Database/DrawingPart.h"
#include "Objects/NamedId.h"

class KvGiMaterialColor;

class KvDbDefaultMaterials : public KvDrawingPart<KvDbDefaultMaterials> {
public:
  enum Which : int { kByLayer, kByBlock, kGlobal, kCount };

  KvDbObjectId find(Which which); // null if it is missing; for drawing and writing, which must not create objects
  // creates missing materials, unless the drawing is being loaded or has no dictionaries yet
  KvDbObjectId get(Which which);
  void addMissing(const KvGiMaterialColor& color); // also makes ByLayer current if the current material is erased
  void forget();                                   // searches for them by name again

private:
  KvNamedId m_ids[kCount];
};
