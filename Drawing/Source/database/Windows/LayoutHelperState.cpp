/*
 * Writes and reads the section that a window adds to the saved state of its device, and creates
 * the filers for it. write() and read() must keep the same order and types of fields, and isPaper
 * decides which group follows. kvdbOpenState() reads only up to the layout, so that a caller can
 * learn it first and then let read() continue with the same filer.
 */
#include "LayoutHelperState.h"

#include "DbDatabase.h"
#include "Gs/KvGsDevice.h"

void KvLayoutHelperState::write(KvGsFilerGSS& filer, KvDbDatabase* drawing) const {
  filer.beginSection(kSection);
  filer.wrDatabase(drawing);
  filer.wrHandle(layout);
  filer.wrIntB(activeView);
  filer.wrBool(isPaper);
  if (isPaper) {
    filer.wrHandle(activeViewport);
    filer.wrIntA(maxActiveViewports);
    filer.wrIntB(overallView);
  } else {
    filer.wrBool(showsLineweights);
    filer.wrDouble(lineweightScale);
    filer.wrHandle(viewportTable);
  }
  filer.endSection(kSection);
}

bool KvLayoutHelperState::read(KvGsFilerGSS& filer, KvDbDatabase* drawing) {
  // If kvdbOpenState() has opened the section, drawing and layout are already consumed, and
  // reading goes on with the active view.
  if (filer.openSectionId() != kSection) {
    if (filer.readSectionId() != kSection) { // a state without this section
      filer.skipSection();
      return true;
    }
    if (!filer.rdDatabaseMatches(drawing)) return false;
    layout = filer.rdHandle();
  }
  activeView = filer.rdIntB();
  // The caller sets isPaper beforehand to the kind of window it expects.
  if (filer.rdBool() != isPaper) return false;
  if (isPaper) {
    activeViewport = filer.rdHandle();
    maxActiveViewports = filer.rdIntA();
    overallView = filer.rdIntB();
  } else {
    showsLineweights = filer.rdBool();
    lineweightScale = filer.rdDouble();
    viewportTable = filer.rdHandle();
  }
  return filer.checkSectionEnd();
}

KvGsFilerGSSPtr kvdbCreateStateFiler(KvStreamBuf* stream, bool write, KvDbDatabase* drawing) {
  const KvSmartPtr<KvGsFilerCreatorPE> creator(KvGsDevice::desc()->getX(KvGsFilerCreatorPE::desc()));
  return creator.isNull() || !stream || !drawing ? nullptr : creator->createFiler(stream, write, drawing);
}

KvGsFilerGSSPtr kvdbOpenState(KvStreamBuf* stream, KvDbDatabase* drawing, KvDbObjectId& layout) {
  const KvGsFilerGSSPtr filer = kvdbCreateStateFiler(stream, false, drawing);
  if (filer.isNull() || filer->readSectionId() != KvLayoutHelperState::kSection || !filer->rdDatabaseMatches(drawing))
    return nullptr;
  layout = filer->rdHandle();
  return filer;
}
