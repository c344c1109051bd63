// Screen: a graphics model that logs its notifications, with ids as handles. An entity notifies it after
// setGsNode(&screen.node), and must forget it before it is destroyed.
#pragma once

#include "DbObjectId.h"
#include "Gi/KvGiPathNode.h"
#include "Gs/KvGsCache.h"
#include <string>

// Records as text what entities report to a graphics model, so that a test can compare it with an
// expected string. An entity holds `node`, whose model() leads back to the Screen. The overrides
// that log append one entry each, ended by a semicolon, and heard() returns the text and empties
// it, so each call covers what came since the previous one.
struct Screen : KvStaticRxObject<KvGsModel> {
  struct Node : KvStaticRxObject<KvGsCache> {
    KvGsModel* model() const override { return screen; }
    void drawableGone() override {}
    bool extents(KvGeExtents3d&) const override { return false; }
    KvGsModel* screen;
  } node;
  Screen() { node.screen = this; }
  std::string heard() { return std::exchange(text, {}); }

  // Walks from the leaf up through its parents, so the innermost handle comes first: switching on
  // marker 3 of entity 2A inside reference 1F logs "on3 2A 1F;". A transient drawable has no
  // handle to log and becomes "itself".
  void highlight(const KvGiPathNode& leaf, bool on) override {
    text += (on ? "on" : "off") + std::to_string(leaf.selectionMarker());
    for (const KvGiPathNode* at = &leaf; at; at = at->parent())
      text += " " + (at->transientDrawable() ? "itself"
                                             : KvDbObjectId(at->persistentDrawableId()).getHandle().ascii().toUtf8());
    text += ";";
  }
  void onModified(const KvGiDrawable*, KvDbStub*) override { text += "modified;"; }
  void onModifiedGraphics(const KvGiDrawable*, KvDbStub*) override { text += "graphics;"; }
#define IGNORES(name, ...)                                                                                             \
  void name(__VA_ARGS__) override {}
  IGNORES(onModified, const KvGiDrawable*, const KvGiDrawable*)
  IGNORES(onAdded, const KvGiDrawable*, KvDbStub*)
  IGNORES(onAdded, const KvGiDrawable*, const KvGiDrawable*)
  IGNORES(onErased, const KvGiDrawable*, KvDbStub*)
  IGNORES(onErased, const KvGiDrawable*, const KvGiDrawable*)
  IGNORES(onUnerased, const KvGiDrawable*, KvDbStub*)
  IGNORES(onUnerased, const KvGiDrawable*, const KvGiDrawable*)
  IGNORES(setOpenDrawableFn, KvGiOpenDrawableFn)
  IGNORES(invalidate, KvUInt32)
  IGNORES(setRenderType, KvInt32)
  IGNORES(enableLightsInBlocks, bool)
  std::string text;
};
