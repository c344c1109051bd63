// KvDbColor: a colour out of a colour book, with its names. A drawing keeps one for each such colour in its colour
// dictionary, and entities refer to it; KvDbEntity::setColor makes it when it is missing.
#pragma once

#include "CmColor.h"
#include "DbObject.h"

class KvDbColor : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbColor, KvDbColorImpl);

  const KvCmColor& cmColor() const;
  KvCmEntityColor entityColor() const { return cmColor().entityColor(); }
  void setColor(const KvCmColor& color);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override; // up to AC1015 without the colour
};

using KvDbColorPtr = KvSmartPtr<KvDbColor>;
