/*
 * Defines the run-time type members of many Gi and Gs classes and registers the classes in groups.
 * kvGiInitialize goes through the three class lists in order, then attaches the view extension and
 * registers the module. kvGiUninitialize detaches the extension and takes the lists back in
 * reverse. Code that uses the descriptors of these classes has to run between the two.
 */
#include "Gi/KvGiDrawable.h"

#include "Gi/KvGiAsset.h"
#include "Gi/KvGiContextualColors.h"
#include "Gi/KvGiRasterImageLoader.h"
#include "Gi/KvGiSectionGeometryManager.h"
#include "Gi/KvGiMaterial.h"
#include "Gi/KvGiMaterialTraits.h"
#include "Gi/KvGiVisualStyle.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiLinetypeTraits.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiTextStyleTraits.h"
#include "Gi/KvGiToneOperatorParameters.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gi/KvGiViewportTraits.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiWorldDraw.h"
#include "Gs/KvGsDevice.h"
#include "Gs/KvGsFilerGSS.h"
#include "Gs/KvGsViewImpl.h"
#include "KvGiInit.h"
#include "KvGsViewPE.h"
#include "KvRxModule.h"
#include "root/KvRxClassList.h"

// The arguments are the class and its direct base. In the class lists below, a base defined here
// comes before the classes derived from it, and a new class should keep to that order.
KV_NO_CONS_DEFINE_MEMBERS(KvGiDrawable, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsCache, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsModel, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsFilerGSS, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsFilerCreatorPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiDrawableTraits, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiSubEntityTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiLayerTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiLinetypeTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiTextStyleTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiCommonDraw, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiViewportDraw, KvGiCommonDraw);
KV_NO_CONS_DEFINE_MEMBERS(KvGiWorldDraw, KvGiCommonDraw);
KV_NO_CONS_DEFINE_MEMBERS(KvGiGeometry, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiWorldGeometry, KvGiGeometry);
KV_NO_CONS_DEFINE_MEMBERS(KvGiViewportGeometry, KvGiGeometry);
KV_NO_CONS_DEFINE_MEMBERS(KvGiContext, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiDefaultContext, KvGiContext);
KV_NO_CONS_DEFINE_MEMBERS(KvGiSectionGeometryManager, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiRasterImageLoaderPE, KvRxObject);
KV_CONS_DEFINE_MEMBERS(KvGiContextualColorsImpl, KvRxObject, KvRxObjectImpl<KvGiContextualColorsImpl>);

// A drawable that does not override this leaves the box untouched and reports eNotImplemented, so
// callers must check the result before they use the box.
KvResult KvGiDrawable::getGeomExtents(KvGeExtents3d&) const { return eNotImplemented; }

using GiClasses =
    KvRxClassList<KvGiDrawable, KvGsCache, KvGsModel, KvGiDrawableTraits, KvGiSubEntityTraits, KvGiLayerTraits,
                  KvGiLinetypeTraits, KvGiTextStyleTraits, KvGiCommonDraw, KvGiViewportDraw, KvGiWorldDraw,
                  KvGiGeometry, KvGiWorldGeometry, KvGiViewportGeometry, KvGiContext, KvGiDefaultContext,
                  KvGiContextualColorsImpl, KvGiSectionGeometryManager, KvGiRasterImageLoaderPE, KvAbstractViewPE>;

using VisualClasses =
    KvRxClassList<KvGiRasterImage, KvGiVariant, KvGiFaceStyle, KvGiEdgeStyle, KvGiDisplayStyle, KvGiVisualStyle,
                  KvGiVisualStyleTraits, KvGiMaterialTexture, KvGiProceduralTexture, KvGiTwoColorTexture,
                  KvGiWoodTexture, KvGiMarbleTexture, KvGiGenericTexture, KvGiMaterialTraits, KvGiAsset,
                  KvGiViewportTraits, KvGiToneOperatorParameters, KvGiPhotographicExposureParameters>;

using GsClasses = KvRxClassList<KvGsDevice, KvGsView, KvGsViewImpl, KvGsFilerGSS, KvGsFilerCreatorPE>;

// Programs load the module QX_Gs before they create a view. It has nothing left to do, since its classes are here.
class KvGsModule : public KvRxModule {
  void initModule() override {}
  void uninitModule() override {}
};

void kvGiInitialize() {
  GiClasses::init();
  VisualClasses::init();
  GsClasses::init();
  // Both descriptors must be registered by now: KvGsView, which receives the extension, by
  // GsClasses, and KvAbstractViewPE, under which it is found, by GiClasses.
  KvGsView::desc()->addX(KvAbstractViewPE::desc(), kvgsViewPE());
  // Registered under the name that programs ask for, with a function that creates the module
  // object from this code.
  kvrxRegisterStaticModule("QX_Gs", &KvRxModuleImpl<KvGsModule>::createModuleObject);
}
void kvGiUninitialize() {
  // The extension is detached while both descriptors still exist, so this has to stay ahead of the
  // class lists.
  KvGsView::desc()->delX(KvAbstractViewPE::desc());
  GsClasses::uninit();
  VisualClasses::uninit();
  GiClasses::uninit();
}
