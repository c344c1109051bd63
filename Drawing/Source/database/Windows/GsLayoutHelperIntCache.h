// KvGsLayoutHelperIntCache: the graphics models that the windows of a drawing share. It is the graphics node of the
// drawing while there is a model, and notifies each model once of every change.
#pragma once

#include "DbDatabaseReactor.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsDevice.h"
#include "KvFirstException.h"

// Passes every call on to all models, whatever some of them throw: a device must not prevent changes of the drawing.
class KvGsModelRedirectionWrapper : public KvStaticRxObject<KvGsModel> {
public:
  struct SharedModel {
    KvSmartPtr<KvGsModel> model;
    const KvGiContext* context; // what is cached depends on it
    bool isForPlot;
    KvUInt32 thread;
    int numUsers;
  };
  std::vector<SharedModel> models;

  void setOpenDrawableFn(KvGiOpenDrawableFn open) override {
    tellAll([&](KvGsModel& model) { model.setOpenDrawableFn(open); });
  }
#define KV_MODEL_NOTIFICATION(name)                                                                                    \
  void name(const KvGiDrawable* drawable, KvDbStub* parent) override {                                                 \
    tellAll([&](KvGsModel& model) { model.name(drawable, parent); });                                                  \
  }                                                                                                                    \
  void name(const KvGiDrawable* drawable, const KvGiDrawable* parent) override {                                       \
    tellAll([&](KvGsModel& model) { model.name(drawable, parent); });                                                  \
  }
  KV_MODEL_NOTIFICATION(onAdded)
  KV_MODEL_NOTIFICATION(onModified)
  KV_MODEL_NOTIFICATION(onErased)
  KV_MODEL_NOTIFICATION(onUnerased)
#undef KV_MODEL_NOTIFICATION
  void onModifiedGraphics(const KvGiDrawable* drawable, KvDbStub* parent) override {
    tellAll([&](KvGsModel& model) { model.onModifiedGraphics(drawable, parent); });
  }
  void invalidate(KvUInt32 hint) override {
    tellAll([&](KvGsModel& model) { model.invalidate(hint); });
  }
  void highlight(const KvGiPathNode& leaf, bool on) override {
    tellAll([&](KvGsModel& model) { model.highlight(leaf, on); });
  }
  void setRenderType(KvInt32 type) override {
    tellAll([&](KvGsModel& model) { model.setRenderType(type); });
  }
  void enableLightsInBlocks(bool enable) override {
    tellAll([&](KvGsModel& model) { model.enableLightsInBlocks(enable); });
  }

private:
  template<class Call> void tellAll(Call call) {
    KvFirstException ignored;
    // A model may close its window. With the last window, this object is destroyed.
    for (const SharedModel& it : std::vector(models)) ignored.attempt([&] { call(*it.model); });
  }
};

class KvGsLayoutHelperIntCache : public KvStaticRxObject<KvGsCache> {
public:
  explicit KvGsLayoutHelperIntCache(KvDbDatabase* drawing);
  ~KvGsLayoutHelperIntCache() override;

  KvSmartPtr<KvGsModel> shareModel(KvGsDevice* device, KvGiContextForDbDatabase* context);
  void releaseModel(const KvGsModel* model);
  bool isEmpty() const { return m_all.models.empty(); }

  KvGsModel* model() const override;
  void drawableGone() override {}
  bool extents(KvGeExtents3d&) const override { return false; }

private:
  class Reactor : public KvStaticRxObject<KvDbDatabaseReactor> {
  public:
    explicit Reactor(KvGsModel& models) : m_models(models) {}
    void objectAppended(const KvDbDatabase*, const KvDbObject* object) override;
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override;
    void objectErased(const KvDbDatabase*, const KvDbObject* object, bool erased) override;

  private:
    KvGsModel& m_models;
  };

  KvDbDatabase* const m_pDrawing;
  mutable KvGsModelRedirectionWrapper m_all;
  Reactor m_reactor{m_all};
};
