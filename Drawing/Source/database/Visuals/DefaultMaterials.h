// KvDbDefaultMaterials: the three materials that every drawing has.
#pragma once

#include "Database/DrawingPart.h"
#include "Objects/NamedId.h"

class KvGiMaterialColor;

class KvDbDefaultMaterials : public KvDrawingPart<KvDbDefaultMaterials> {
public:
  enum Which : int { kByLayer, kByBlock, kGlobal, kCount };

  KvDbObjectId find(Which which); // null when it is missing: for drawing and filing, which create nothing
  KvDbObjectId get(Which which);  // makes what is missing, unless the drawing is being loaded or is still empty
  void addMissing(const KvGiMaterialColor& color); // and makes ByLayer current when the current one is gone
  void forget();                                   // they are looked up by their names again

private:
  KvNamedId m_ids[kCount];
};
