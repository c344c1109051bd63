// KvGsModelLayoutHelperImpl: a window on model space.
#pragma once

#include "GsLayoutHelperImpl.h"

class KvGsModelLayoutHelperImpl : public KvGsLayoutHelperImpl<KvGsModelLayoutHelper> {
  using Base = KvGsLayoutHelperImpl<KvGsModelLayoutHelper>;

public:
  using Base::Base;
  void update(const KvGsDCRect* part) override;
  bool saveDeviceState(KvGsFilerGSS* filer) const override;
  bool loadDeviceState(KvGsFilerGSS* filer) override;

private:
  struct Lineweights {
    bool isShown = false, isConstant = false; // constant: as wide as on paper
    double scale = 0.55;
    bool operator==(const Lineweights&) const = default;
  };
  void addViews() override; // one for each model-space viewport, but in a plot only for the active one
  void copyCamera(KvGsView* view, const KvDbObject* viewport) const override;
  void followLayout() override;
  void correctLinetypes();
  void withdrawLinetypeCorrection() const; // until the next call of correctLinetypes()
  void setLineweights(KvGsView* view, const Lineweights& lineweights) const;
  Lineweights currentLineweights() const;
  KvLayoutHelperState state() const override;
  void takeState(const KvLayoutHelperState& state) override;

  Lineweights m_lineweights; // as of the last update
};
