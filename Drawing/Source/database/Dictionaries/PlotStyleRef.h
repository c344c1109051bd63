// KvPlotStyleRef: the base of implementation objects that have a plot style, a linetype and a material: entities and
// layers.
#pragma once

#include "DbSymUtl.h"
#include "PlotStyleNames.h"

template<class Base> class KvPlotStyleRef : public Base {
public:
  KvDbObjectId plotStyleId() const { // if none is set, the default of the drawing
    return m_plotStyleId.isNull() ? kvdbDefaultPlotStyleNameId(this->database()) : m_plotStyleId;
  }
  void setPlotStyleId(const KvDbObjectId& id) { m_plotStyleId = id; }
  KvString plotStyleName(KvInt16 colorIndex) const {
    return kvdbGetPlotStyleNameById(this->database(), m_plotStyleId, colorIndex);
  }
  KvResult setPlotStyleName(const KvString& name) {
    return kvdbGetPlotStyleNameId(this->database(), name, m_plotStyleId);
  }

  virtual KvDbObjectId linetypeId() const { return m_linetypeId; }
  virtual void setLinetype(const KvDbObjectId& id) { // also sets the database if the object has none
    m_linetypeId = id;
    if (!this->database()) this->setDatabase(id.database());
  }
  KvString linetypeName() const { return KvDbSymUtil::getSymbolName(linetypeId()); }

  virtual KvDbObjectId materialId() const { return m_materialId; }
  void setMaterialId(const KvDbObjectId& id) { m_materialId = id; }

protected:
  KvDbObjectId m_plotStyleId, m_linetypeId, m_materialId;
};
