// KvLayoutHelperState: what a window stores with the state of its device.
#pragma once

#include "DbObjectId.h"
#include "Gs/KvGsFilerGSS.h"

struct KvLayoutHelperState {
  static constexpr KvInt32 kSection = 1;

  void write(KvGsFilerGSS& filer, KvDbDatabase* drawing) const;
  // Reads the whole section. The layout remains if the section has already been opened by kvdbOpenState. Returns false
  // if the section belongs to another drawing or to the other kind of window, or is damaged.
  bool read(KvGsFilerGSS& filer, KvDbDatabase* drawing);

  KvDbObjectId layout;
  KvInt32 activeView = 0; // an index in the device
  bool isPaper = false;

  // --- of a window on a layout with paper
  KvDbObjectId activeViewport;
  KvInt32 maxActiveViewports = 0, overallView = 0;

  // --- of a window on model space
  bool showsLineweights = false;
  double lineweightScale = 0;
  KvDbObjectId viewportTable;
};

// Both return null if the application has no KvGsFilerCreatorPE or it does not accept the stream.
KvGsFilerGSSPtr kvdbCreateStateFiler(KvStreamBuf* stream, bool write, KvDbDatabase* drawing);
// Opens a stored state and reads for which layout it was saved. Also returns null if it belongs to another drawing.
KvGsFilerGSSPtr kvdbOpenState(KvStreamBuf* stream, KvDbDatabase* drawing, KvDbObjectId& layout);
