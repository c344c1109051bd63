/*
 * Gives the abstract classes for coordinate systems their static functions, which do no geodetic
 * work themselves. Each call is passed on to an extension object that is looked up in the class
 * description under the PE class of the same name. Callers therefore get the result of that
 * extension, or eNullPointer if none is registered.
 */
#include "DbGeoCoordinateSystem.h"

#include "Module/ClassTable.h"

// The first five classes are those that callers use; the PE classes after them are the keys and
// interfaces of the extensions.
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystemCategory, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystem, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoVerticalCoordinateSystem, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCompoundCoordinateSystem, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystemTransformer, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystemCategoryPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystemPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoVerticalCoordinateSystemPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCompoundCoordinateSystemPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoCoordinateSystemTransformerPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoDataPE, KvRxObject);

// Calls the function of the same name of the module's extension.
#define KV_FORWARD(X, function, parameters, arguments)                                                                 \
  KvResult X::function parameters {                                                                                    \
    const KvSmartPtr<X##PE> module = desc()->getX(X##PE::desc());                                                      \
    return module.isNull() ? eNullPointer : module->function arguments;                                                \
  }

using Category = KvDbGeoCoordinateSystemCategory;
using System = KvDbGeoCoordinateSystem;
using Vertical = KvDbGeoVerticalCoordinateSystem;
using Compound = KvDbGeoCompoundCoordinateSystem;
using Transformer = KvDbGeoCoordinateSystemTransformer;
// These short names serve only in parameter lists. The first macro argument must be the full class
// name, because PE is appended to it: System would become SystemPE, which does not exist.
template<class T> using Array = KvArray<KvSmartPtr<T>>;

// Becomes KvDbGeoCoordinateSystemCategory::createAll(a), which looks for
// KvDbGeoCoordinateSystemCategoryPE and calls createAll(a) on it. If there is no extension, the
// array is left untouched. Overloads need one line each, with the arguments in the order of the
// parameters.
KV_FORWARD(KvDbGeoCoordinateSystemCategory, createAll, (Array<Category> & a), (a))
KV_FORWARD(KvDbGeoCoordinateSystem, create, (const KvString& a, KvSmartPtr<System>& b), (a, b))
KV_FORWARD(KvDbGeoCoordinateSystem, createAll, (Array<System> & a, const Category* b), (a, b))
KV_FORWARD(KvDbGeoCoordinateSystem, createAll, (const KvGePoint3d& a, Array<System>& b), (a, b))
KV_FORWARD(KvDbGeoVerticalCoordinateSystem, create, (const KvString& a, KvSmartPtr<Vertical>& b), (a, b))
KV_FORWARD(KvDbGeoVerticalCoordinateSystem, createAll, (Array<Vertical> & a, const Category* b), (a, b))
KV_FORWARD(KvDbGeoCompoundCoordinateSystem, create, (const KvString& a, KvSmartPtr<Compound>& b), (a, b))
KV_FORWARD(KvDbGeoCompoundCoordinateSystem, verify, (const KvString& a, const KvString& b), (a, b))
KV_FORWARD(KvDbGeoCoordinateSystemTransformer, create,
           (const KvString& a, const KvString& b, KvSmartPtr<Transformer>& c), (a, b, c))
KV_FORWARD(KvDbGeoCoordinateSystemTransformer, transformPoint,
           (const KvString& a, const KvString& b, const KvGePoint3d& c, KvGePoint3d& d), (a, b, c, d))
KV_FORWARD(KvDbGeoCoordinateSystemTransformer, transformPoints,
           (const KvString& a, const KvString& b, const KvArray<KvGePoint3d>& c, KvArray<KvGePoint3d>& d), (a, b, c, d))
