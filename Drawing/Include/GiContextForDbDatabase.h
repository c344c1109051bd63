// KvGiContextForDbDatabase: a drawing as graphics see it: it opens drawables, and answers settings from the drawing's
// variables and its host's. Without a drawing the answers are those of KvGiContext.
//
//   KvStaticRxObject<KvGiContextForDbDatabase> context;
//   context.setDatabase(drawing, false);
//   vectorizer.setContext(&context);
#pragma once

#include "DbDatabaseReactor.h"
#include "Gi/KvGiContext.h"

class KvGiContextForDbDatabase : public KvGiDefaultContext {
public:
  KV_DECLARE_MEMBERS(KvGiContextForDbDatabase);
  ~KvGiContextForDbDatabase() override;

  // The context does not keep the drawing alive. With addReactor it forgets one that ends; without, it must go first.
  void setDatabase(KvDbDatabase* database, bool addReactor = true);
  KvDbDatabase* getDatabase() const { return m_holder.database; }

  // --- objects, also those of other drawings
  KvRxObject* database() const override;
  KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id) override;
  KvDbStub* getStubByID(const KvDbHandle& handle) const override;

  // --- settings of the drawing and its host
  int defaultLineWeight() const override;
  double commonLinetypeScale() const override;
  KvUInt32 numberOfIsolines() const override;
  KvUInt32 textQuality() const override;
  bool fillMode() const override;
  bool quickTextMode() const override;
  KvUInt32 displaySilhouettes() const override;
  void getDefaultTextStyle(KvGiTextStyle& style) override;

  // --- its own settings
  bool isPlotGeneration() const override { return m_isPlotGeneration; }
  void setPlotGeneration(bool on) override { m_isPlotGeneration = on; }
  KvUInt32 paletteBackground() const override { return m_paletteBackground; }
  void setPaletteBackground(KvUInt32 color) override { m_paletteBackground = color; }

protected:
  KvGiContextForDbDatabase() = default;

private:
  struct DatabaseHolder : KvStaticRxObject<KvDbDatabaseReactor> {
    void goodbye(const KvDbDatabase*) override { database = nullptr; }
    KvDbDatabase* database = nullptr;
    bool isReactor = false;
  };
  DatabaseHolder m_holder;
  KvUInt32 m_paletteBackground = 0;
  bool m_isPlotGeneration = false;
};

using KvGiContextForDbDatabasePtr = KvSmartPtr<KvGiContextForDbDatabase>;
