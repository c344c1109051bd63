// Geographic coordinate systems. The library itself knows none of them: a module that does implements the classes here,
// and attaches its implementation of each ...PE class to the class that it belongs to:
//
//   KvDbGeoCoordinateSystem::desc()->addX(KvDbGeoCoordinateSystemPE::desc(), &systems);
//
// The static functions call these implementations. They return eNullPointer, and leave their arguments unchanged, while
// there is none. A system is specified by its identifier or its definition; "LL84" is longitude and latitude in
// degrees.
#pragma once

#include "DbTypes.h"
#include "Ge/KvGeExtents2d.h"
#include "Ge/KvGePoint3d.h"
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvSmartPtr.h"
#include "KvString.h"

class KvDbGeoData;

// A group of coordinate systems, for lists that users choose from.
class KvDbGeoCoordinateSystemCategory : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystemCategory);
  static KvResult createAll(KvArray<KvSmartPtr<KvDbGeoCoordinateSystemCategory>>& categories);
};

class KvDbGeoCoordinateSystem : public KvRxObject { // a horizontal system
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystem);
  static KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCoordinateSystem>& system);
  static KvResult createAll(KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>& systems,
                            const KvDbGeoCoordinateSystemCategory* category);
  static KvResult createAll(const KvGePoint3d& point, KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>& systems);

  enum Type : int { kHasCartesianExtents = 3 };
  enum ProjectionCode : int { kUnknownProjection = 0, kLongitudeLatitude = 1 };
  static bool isProjected(int code) { return code != kUnknownProjection && code != 55 && code != 64; }

  virtual KvResult getId(KvString& id) const = 0;
  virtual KvResult getType(int& type) const = 0; // a Type, or another number
  virtual KvResult getUnit(KvDb::UnitsValue& unit) const = 0;
  virtual KvResult getUnitScale(double& scale) const = 0;  // metres for each unit
  virtual KvResult getProjectionCode(int& code) const = 0; // a ProjectionCode, or another number
  virtual KvResult getCartesianExtents(
      KvGeExtents2d& extents) const = 0;                                 // where the system is used, in its coordinates
  virtual KvResult getGeodeticExtents(KvGeExtents2d& extents) const = 0; // the same in longitude and latitude
  virtual KvResult getDefinition(KvString& definition) const = 0;
  virtual KvResult getLegacyDefinition(KvString& definition) const = 0; // as files up to AC1024 store it
};

class KvDbGeoVerticalCoordinateSystem : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoVerticalCoordinateSystem);
  static KvResult create(const KvString& text, KvSmartPtr<KvDbGeoVerticalCoordinateSystem>& system);
  static KvResult createAll(KvArray<KvSmartPtr<KvDbGeoVerticalCoordinateSystem>>& systems,
                            const KvDbGeoCoordinateSystemCategory* category);
  virtual KvResult getId(KvString& id) const = 0;
};

class KvDbGeoCompoundCoordinateSystem : public KvRxObject { // a horizontal system, and perhaps a vertical one
public:
  KV_DECLARE_MEMBERS(KvDbGeoCompoundCoordinateSystem);
  static KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCompoundCoordinateSystem>& system);
  static KvResult verify(const KvString& first, const KvString& second);
  virtual KvResult getHorizontalCs(KvSmartPtr<KvDbGeoCoordinateSystem>& horizontal) const = 0;
  virtual KvResult getVerticalCs(KvSmartPtr<KvDbGeoVerticalCoordinateSystem>& vertical) const = 0;
  virtual KvResult getDefinition(KvString& definition) const = 0;
};

// Converts points from one system to another. Longitude is x and latitude is y.
class KvDbGeoCoordinateSystemTransformer : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystemTransformer);
  static KvResult create(const KvString& source, const KvString& target,
                         KvSmartPtr<KvDbGeoCoordinateSystemTransformer>& transformer);
  static KvResult transformPoint(const KvString& source, const KvString& target, const KvGePoint3d& in,
                                 KvGePoint3d& out);
  static KvResult transformPoints(const KvString& source, const KvString& target, const KvArray<KvGePoint3d>& in,
                                  KvArray<KvGePoint3d>& out);
  virtual KvResult transformPoint(const KvGePoint3d& in, KvGePoint3d& out) const = 0;
};

// --- what the module implements; each function has the arguments of the static function of the same name

class KvDbGeoCoordinateSystemCategoryPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystemCategoryPE);
  virtual KvResult createAll(KvArray<KvSmartPtr<KvDbGeoCoordinateSystemCategory>>& categories) = 0;
};

class KvDbGeoCoordinateSystemPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystemPE);
  virtual KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCoordinateSystem>& system) = 0;
  virtual KvResult createAll(KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>& systems,
                             const KvDbGeoCoordinateSystemCategory* category) = 0;
  virtual KvResult createAll(const KvGePoint3d& point, KvArray<KvSmartPtr<KvDbGeoCoordinateSystem>>& systems) = 0;
};

class KvDbGeoVerticalCoordinateSystemPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoVerticalCoordinateSystemPE);
  virtual KvResult create(const KvString& text, KvSmartPtr<KvDbGeoVerticalCoordinateSystem>& system) = 0;
  virtual KvResult createAll(KvArray<KvSmartPtr<KvDbGeoVerticalCoordinateSystem>>& systems,
                             const KvDbGeoCoordinateSystemCategory* category) = 0;
};

class KvDbGeoCompoundCoordinateSystemPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCompoundCoordinateSystemPE);
  virtual KvResult create(const KvString& text, KvSmartPtr<KvDbGeoCompoundCoordinateSystem>& system) = 0;
  virtual KvResult verify(const KvString& first, const KvString& second) = 0;
};

class KvDbGeoCoordinateSystemTransformerPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoCoordinateSystemTransformerPE);
  virtual KvResult transformPoint(const KvString& source, const KvString& target, const KvGePoint3d& in,
                                  KvGePoint3d& out) = 0;
  virtual KvResult transformPoints(const KvString& source, const KvString& target, const KvArray<KvGePoint3d>& in,
                                   KvArray<KvGePoint3d>& out) = 0;
  virtual KvResult create(const KvString& source, const KvString& target,
                          KvSmartPtr<KvDbGeoCoordinateSystemTransformer>& transformer) = 0;
};

// Attached to KvDbGeoData: exact conversions, and notifications before and after the coordinate system of a location
// changes. The results of the notifications are ignored. Override the form with two identifiers to get that of the
// vertical system, too.
class KvDbGeoDataPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoDataPE);
  virtual KvResult transformFromLonLatAlt(const KvDbGeoData* location, const double& longitude, const double& latitude,
                                          const double& altitude, double& x, double& y, double& z) = 0;
  virtual KvResult transformToLonLatAlt(const KvDbGeoData* location, const double& x, const double& y, const double& z,
                                        double& longitude, double& latitude, double& altitude) = 0;
  virtual bool isValidCoordinateSystem(const KvString& coordinateSystem) = 0;
  virtual KvResult geoCoordinateSystemWillChange(KvDbGeoData* location, const KvString& horizontalId,
                                                 const KvString& /*verticalId*/) {
    return geoCoordinateSystemWillChange(location, horizontalId);
  }
  virtual KvResult geoCoordinateSystemWillChange(KvDbGeoData* location, const KvString& newId) = 0;
  virtual KvResult geoCoordinateSystemChanged(KvDbGeoData* location, const KvString& horizontalId,
                                              const KvString& /*verticalId*/) {
    return geoCoordinateSystemChanged(location, horizontalId);
  }
  virtual KvResult geoCoordinateSystemChanged(KvDbGeoData* location, const KvString& oldId) = 0;
};
