#include "DbUndoFiler.h"

#include <atomic>

namespace {
std::atomic<bool> g_diffUndo{false};
}

bool kvdbIsDiffUndoEnabled() { return g_diffUndo.load(std::memory_order_relaxed); }
void kvdbSetDiffUndoEnabled(bool enable) { g_diffUndo = enable; }
