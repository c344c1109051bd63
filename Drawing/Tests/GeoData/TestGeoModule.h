// A module that knows two coordinate systems: "LL84", and "Grid", whose unit is 0.001 degrees and whose origin lies at
// longitude 10 and latitude 50. Any of its functions can be made to fail.
#pragma once

#include "DbGeoData.h"
#include "KvRxDynamicLinker.h"
#include "KvRxModule.h"
#include "KvRxObjectImpl.h"
#include <map>
#include <string>
#include <vector>

// Supplies the geographic services of KvGeoData for tests. Constructing a GeoModule registers a
// static module and attaches four extensions to the classes they serve; destroying it takes them
// off again. Two of them create coordinate systems, one creates transformers, and one answers for
// geographic data. Conversions between systems run through convert(), whether they are asked of an
// extension or of a transformer. Tests steer and observe all this through two static members, one
// that selects a function to fail and one that collects notifications, so two objects at a time
// would disturb each other.
struct GeoModule {
  static inline std::vector<std::wstring> notifications;
  // Compared with the text that a function passes to result(), which is not always its own name:
  // System::getDefinition passes "definition", Compounds::create passes "createCompound".
  static inline std::string failing; // the name of a function
  static KvResult result(const char* function) { return failing == function ? eBadTypedData : eOk; }

  // Accepts the id as well as the text that getDefinition() returns, so that a definition can be
  // given back to create() and leads to the grid again.
  static bool isGrid(const KvString& text) { return text == L"Grid" || text == L"Definition of Grid"; }
  static bool isKnown(const KvString& text) { return isGrid(text) || text == L"LL84"; }

  struct System : KvDbGeoCoordinateSystem {
    explicit System(bool grid) : m_isGrid(grid) {}
    // The comma operator assigns first and asks result() last, so a failing call still leaves a
    // value in its argument.
    KvResult getId(KvString& id) const override { return id = m_isGrid ? L"Grid" : L"LL84", result("getId"); }
    KvResult getType(int& type) const override { return type = kHasCartesianExtents, result("getType"); }
    KvResult getUnit(KvDb::UnitsValue& unit) const override { return unit = KvDb::kUnitsFeet, result("getUnit"); }
    KvResult getUnitScale(double& scale) const override { return scale = 0.3048, result("getUnitScale"); }
    KvResult getProjectionCode(int& code) const override {
      return code = m_isGrid ? 7 : kLongitudeLatitude, result("getProjectionCode");
    }
    KvResult getCartesianExtents(KvGeExtents2d& extents) const override {
      // Unlike the getters above, a failure here leaves the extents as they were.
      if (result("getCartesianExtents") != eOk) return eBadTypedData;
      return extents.set({0, 0}, {2000, 1000}), eOk;
    }
    KvResult getGeodeticExtents(KvGeExtents2d& extents) const override {
      if (result("getGeodeticExtents") != eOk) return eBadTypedData;
      // Matches the cartesian extents: 2000 / 1000 = 2 degrees east of longitude 10 and 1000 /
      // 1000 = 1 degree north of latitude 50.
      return extents.set({10, 50}, {12, 51}), eOk;
    }
    KvResult getDefinition(KvString& text) const override { return text = L"Definition of Grid", result("definition"); }
    KvResult getLegacyDefinition(KvString& text) const override { return text = L"Grid", eOk; }
    bool m_isGrid;
  };
  struct Systems : KvStaticRxObject<KvDbGeoCoordinateSystemPE> {
    KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCoordinateSystem>& system) override {
      if (!isKnown(text)) return eInvalidInput;
      system = KvRxObjectImpl<System, KvDbGeoCoordinateSystem>::createObject(isGrid(text));
      return eOk;
    }
    KvResult createAll(KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>&, const KvDbGeoCoordinateSystemCategory*) override {
      return eOk;
    }
    KvResult createAll(const KvGePoint3d&, KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>&) override { return eOk; }
  };

  struct Compound : KvDbGeoCompoundCoordinateSystem {
    KvResult getHorizontalCs(KvSmartPtr<KvDbGeoCoordinateSystem>& system) const override {
      system = KvRxObjectImpl<System, KvDbGeoCoordinateSystem>::createObject(true);
      return result("getHorizontalCs");
    }
    KvResult getVerticalCs(KvSmartPtr<KvDbGeoVerticalCoordinateSystem>&) const override { return eNotApplicable; }
    KvResult getDefinition(KvString& text) const override {
      return text = L"Definition of Grid", result("getDefinition");
    }
  };
  struct Compounds : KvStaticRxObject<KvDbGeoCompoundCoordinateSystemPE> {
    KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCompoundCoordinateSystem>& system) override {
      // A failure chosen by the test ends as eInvalidInput, just like an unknown text, and not as
      // the error from result(). "LL84" is refused too.
      if (!isGrid(text) || result("createCompound") != eOk) return eInvalidInput;
      system = KvRxObjectImpl<Compound, KvDbGeoCompoundCoordinateSystem>::createObject();
      return eOk;
    }
    KvResult verify(const KvString&, const KvString&) override { return eOk; }
  };

  // A little curved, so that a mesh needs more than its four corners.
  static KvGePoint3d toEarth(const KvGePoint3d& p) {
    // For x = 1000 and y = 500 this gives longitude 11 and latitude 50 + 0.5 + 0.0001 = 50.5001.
    // The height is passed on.
    return {10 + p.x / 1000, 50 + p.y / 1000 + p.x * p.x * 1e-10, p.z};
  }
  static KvGePoint3d fromEarth(const KvGePoint3d& p) {
    // The curved part of the latitude depends on x, so x has to be found first. Longitude 11 gives
    // 1000, and latitude 50.5001 then gives (0.5001 - 0.0001) * 1000 = 500.
    const double x = (p.x - 10) * 1000;
    return {x, (p.y - 50 - x * x * 1e-10) * 1000, p.z};
  }
  static KvResult convert(const KvString& source, const KvString& target, const KvGePoint3d& in, KvGePoint3d& out) {
    // Only asks whether each text means the grid: equal answers copy the point, and whatever is
    // not the grid counts as longitude and latitude. Unknown texts have to be refused before, as
    // Transformers::create does.
    out = isGrid(source) == isGrid(target) ? in : isGrid(source) ? toEarth(in) : fromEarth(in);
    // Both ways to convert a point end here, so "transformPoint" makes them fail together, after
    // the point has been set.
    return result("transformPoint");
  }
  struct Transformer : KvDbGeoCoordinateSystemTransformer {
    Transformer(const KvString& from, const KvString& to) : source(from), target(to) {}
    KvResult transformPoint(const KvGePoint3d& in, KvGePoint3d& out) const override {
      return convert(source, target, in, out);
    }
    KvString source, target;
  };
  struct Transformers : KvStaticRxObject<KvDbGeoCoordinateSystemTransformerPE> {
    KvResult transformPoint(const KvString& source, const KvString& target, const KvGePoint3d& in,
                            KvGePoint3d& out) override {
      return convert(source, target, in, out);
    }
    KvResult transformPoints(const KvString&, const KvString&, const KvArray<KvGePoint3d>&,
                             KvArray<KvGePoint3d>&) override {
      return eNotApplicable;
    }
    KvResult create(const KvString& source, const KvString& target,
                    KvSmartPtr<KvDbGeoCoordinateSystemTransformer>& transformer) override {
      if (!isKnown(source) || !isKnown(target) || result("createTransformer") != eOk) return eInvalidInput;
      transformer = KvRxObjectImpl<Transformer, KvDbGeoCoordinateSystemTransformer>::createObject(source, target);
      return eOk;
    }
  };

  struct Locations : KvStaticRxObject<KvDbGeoDataPE> {
    KvResult transformToLonLatAlt(const KvDbGeoData* location, const double& x, const double& y, const double& z,
                                  double& longitude, double& latitude, double& altitude) override {
      // The matrix expects an offset from the design point. The offset is turned into a point
      // because a matrix does not apply its translation to vectors.
      const KvGePoint3d place = location->getMatrixToLLA() * (KvGePoint3d(x, y, z) - location->designPoint()).asPoint();
      longitude = place.x, latitude = place.y, altitude = place.z;
      return result("transformToLonLatAlt");
    }
    KvResult transformFromLonLatAlt(const KvDbGeoData* location, const double& longitude, const double& latitude,
                                    const double& altitude, double& x, double& y, double& z) override {
      // The reverse of the above: the matrix yields an offset, to which the design point is added.
      const KvGePoint3d point = location->designPoint() +
                                (location->getMatrixFromLLA() * KvGePoint3d(longitude, latitude, altitude)).asVector();
      x = point.x, y = point.y, z = point.z;
      return eOk;
    }
    bool isValidCoordinateSystem(const KvString& text) override { return isKnown(text); }
    KvResult geoCoordinateSystemWillChange(KvDbGeoData*, const KvString& id) override {
      // The prefix is what tells this notification from the one below, since both go into the same
      // list in the order of their arrival.
      return notifications.push_back(L"to " + std::wstring(id.c_str())), eOk;
    }
    KvResult geoCoordinateSystemChanged(KvDbGeoData*, const KvString& id) override {
      return notifications.push_back(L"from " + std::wstring(id.c_str())), eOk;
    }
  };

  // Has nothing to do when it is loaded, because the constructor of GeoModule attaches the
  // extensions itself.
  struct Module : KvRxModule {
    void initModule() override {}
    void uninitModule() override {}
  };

  GeoModule() {
    kvrxRegisterStaticModule("KvGeoData", &KvRxModuleImpl<Module>::createModuleObject);
    // Static members outlive the object, so the traces of an earlier test have to be removed here.
    notifications.clear();
    failing.clear();
    // The class descriptions get the addresses of members, which are complete by now because
    // members are constructed before this body runs.
    KvDbGeoCoordinateSystem::desc()->addX(KvDbGeoCoordinateSystemPE::desc(), &systems);
    KvDbGeoCompoundCoordinateSystem::desc()->addX(KvDbGeoCompoundCoordinateSystemPE::desc(), &compounds);
    KvDbGeoCoordinateSystemTransformer::desc()->addX(KvDbGeoCoordinateSystemTransformerPE::desc(), &transformers);
    KvDbGeoData::desc()->addX(KvDbGeoDataPE::desc(), &locations);
  }
  ~GeoModule() {
    kvrxRegisterStaticModule("KvGeoData", nullptr);
    kvrxDynamicLinker()->unloadModule(L"KvGeoData");
    // The body of a destructor runs before the members are destroyed, so no class description is
    // left with the address of an extension that has gone.
    KvDbGeoCoordinateSystem::desc()->delX(KvDbGeoCoordinateSystemPE::desc());
    KvDbGeoCompoundCoordinateSystem::desc()->delX(KvDbGeoCompoundCoordinateSystemPE::desc());
    KvDbGeoCoordinateSystemTransformer::desc()->delX(KvDbGeoCoordinateSystemTransformerPE::desc());
    KvDbGeoData::desc()->delX(KvDbGeoDataPE::desc());
  }
  Systems systems;
  Compounds compounds;
  Transformers transformers;
  Locations locations;
};
