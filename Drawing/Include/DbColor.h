// KvDbColor: a colour from a colour book, with its names. The colour dictionary of a drawing contains one such object
// for each colour that is in use, and entities refer to it. KvDbEntity::setColor creates it if necessary.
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
  void dxfOutFields(KvDbDxfFiler* filer) const override; // does not write the colour to files up to AC1015
};

using KvDbColorPtr = KvSmartPtr<KvDbColor>;
