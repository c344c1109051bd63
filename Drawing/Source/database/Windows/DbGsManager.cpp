/*
 * Opens a window on a layout of a drawing and sets the colors of a device. Both ways of opening
 * end in setupLayoutViews, which checks the arguments, gives the context to the device, and
 * chooses the helper class for model space or for paper. The palette is set separately and follows
 * the background color.
 */
#include "DbGsManager.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "GsModelLayoutHelperImpl.h"
#include "GsPaperLayoutHelperImpl.h"
#include "KvCmEntityColor.h"
#include "Layouts/DbLayoutImpl.h"
#include "OptionalModules.h"
#include <algorithm>

// Keep it: objects of the application may release the drawing.
static KvDbDatabasePtr drawingOf(KvGsDevice* device, KvGiContextForDbDatabase* context) {
  if (!device || !context) throw KvError(eNullPointer);
  if (!context->getDatabase()) throw KvError(eNoDatabase);
  return KvDbDatabasePtr(context->getDatabase());
}

template<class Window> static KvGsLayoutHelperPtr openWindow(KvGsDevice* device, const KvDbLayout* layout) {
  // The sun has to be there before the window opens and reads the layout.
  KvDbLayoutImpl::addSunForWindow(layout);
  const auto window = KvRxObjectImpl<Window>::createObject(device, layout->objectId());
  window->open();
  kvdbNotifyCameraModule(layout->database());
  return KvGsLayoutHelperPtr(window.get());
}

KvGsLayoutHelperPtr KvDbGsManager::setupActiveLayoutViews(KvGsDevice* device, KvGiContextForDbDatabase* context) {
  return setupLayoutViews(drawingOf(device, context)->currentLayoutId(), device, context);
}

KvGsLayoutHelperPtr KvDbGsManager::setupLayoutViews(const KvDbObjectId& id, KvGsDevice* device,
                                                    KvGiContextForDbDatabase* context) {
  const KvDbDatabasePtr drawing = drawingOf(device, context);
  // A null id passes here and is reported by safeOpenObject.
  if (id.database() != drawing.get() && !id.isNull()) throw KvError(eDifferentDatabase);
  const KvDbLayoutPtr layout = id.safeOpenObject();
  device->setUserGiContext(context);
  if (layout->modelType()) return openWindow<KvGsModelLayoutHelperImpl>(device, layout);
  KvDbLayoutImpl::prepareForWindow(layout);
  return openWindow<KvGsPaperLayoutHelperImpl>(device, layout);
}

void KvDbGsManager::setupPalette(KvGsDevice* device, KvGiContextForDbDatabase* context, KvDbStub* layout,
                                 KvUInt32 background) {
  if (!device || !context) throw KvError(eNullPointer);
  // May be null: with a given layout, the context needs no drawing.
  const KvDbDatabasePtr kept(context->getDatabase());
  const KvDbObjectId id = layout ? KvDbObjectId(layout) : drawingOf(device, context)->currentLayoutId();
  const bool isPaper = !KvDbLayoutPtr(id.safeOpenObject())->modelType();
  constexpr KvUInt32 kWhite = 0xFFFFFF, kBlack = 0, kAroundPaper = 0xADAEAD;
  // The highest byte tells whether a background is given: 0xFF102030 yields 0x102030, but
  // 0x00102030 yields the default, white for paper and black for the model.
  const KvUInt32 color = background >> 24 ? background & 0xFFFFFF : isPaper ? kWhite : kBlack;
  // Light if one of the channels is at least 128: 0x800000 is light, 0x7F7F7F is not.
  const bool isLight = color & 0x808080;
  const KvUInt32* const standard =
      context->isPlotGeneration() && isLight ? kvcmAcadPlotPalette() : kvcmAcadPalette(color);
  std::array<KvUInt32, 256> palette;
  std::copy_n(standard, palette.size(), palette.begin());
  palette[0] = color;
  device->setLogicalPalette(palette.data(), static_cast<int>(palette.size()));
  context->setPaletteBackground(color);
  // The context gets the color of the sheet, the device that of the area around it.
  device->setBackgroundColor(isPaper ? kAroundPaper : color);
}
