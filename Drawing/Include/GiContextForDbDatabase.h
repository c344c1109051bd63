// KvGiContextForDbDatabase: gives the graphics system access to a drawing. It opens the drawables, and returns display
// settings from the system variables of the drawing and of the application. Without a database, it returns the defaults
// of KvGiDefaultContext.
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

  // The context does not keep the database alive. With addReactor, the context is notified when the database is
  // destroyed and then has none; otherwise, it must be destroyed before the database.
  void setDatabase(KvDbDatabase* database, bool addReactor = true);
  KvDbDatabase* getDatabase() const { return m_holder.database; }

  // --- objects. openDrawable also opens objects of other drawings, and returns null if an object cannot be opened.
  KvRxObject* database() const override;
  KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id) override;
  KvDbStub* getStubByID(const KvDbHandle& handle) const override;

  // --- settings of the drawing and the application
  int defaultLineWeight() const override;
  double commonLinetypeScale() const override;
  KvUInt32 numberOfIsolines() const override;
  KvUInt32 textQuality() const override;
  bool fillMode() const override;
  bool quickTextMode() const override;
  KvUInt32 displaySilhouettes() const override;
  void getDefaultTextStyle(KvGiTextStyle& style) override;

  // --- settings of the context itself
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
