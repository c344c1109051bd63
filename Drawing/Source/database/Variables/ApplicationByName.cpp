// Access by name to the settings of the application, and to settings of a drawing that are not in its header.
#include "ByName.h"
#include "DbHostAppServices.h"
#include "DbHostSettings.h"
#include "SysVarValidator.h"
#include "VariableChange.h"

KvDbHostAppServices& KvDbHostSettings::hostServices() const {
  KvDbHostAppServices* services = drawing()->appServices();
  if (!services) throw KvError(eServiceNotFound);
  return *services;
}

#define KV_APP(Name, Type, ...)                                                                                        \
  Type KvDbHostSettings::get##Name() const { return hostServices().get##Name(); }
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"

namespace KvByName {
namespace {

// Stores the value and notifies the application's reactors even if it has not changed. The drawing does not notify its
// reactors and does not record the change for undo.
template<class T>
void changeHostSetting(KvDbDatabase* database, const KvChar* name, void (KvDbHostAppServices::*setter)(T), T value) {
  const KvDbDatabasePtr kept(database);
  KvDbHostAppServices& services = KvDbHostSettings::of(database).hostServices();
  const KvString eventName = KvString(name).makeUpper();
  kvdbTellApplication(database, eventName, &KvRxEventImpl::fire_sysVarWillChange);
  (services.*setter)(std::move(value));
  kvdbTellApplication(database, eventName, &KvRxEventImpl::fire_sysVarChanged);
}

#define KV_APP(Name, Type, Default, Check, ByName)                                                                     \
  struct Host##Name {                                                                                                  \
    static Type get(const KvDbDatabase* database) { return KvDbHostSettings::of(database).get##Name(); }               \
    static void set(KvDbDatabase* database, Type value) {                                                              \
      KvSysVarValidator<Type>(database, L"" #Name, value).Check;                                                       \
      changeHostSetting(database, L"" #Name, &KvDbHostAppServices::set##Name, value);                                  \
    }                                                                                                                  \
  };
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"

template<int number> struct UserText {
  static KvString get(const KvDbDatabase* database) { return KvDbDrawingSettings::of(database).userText(number); }
  static void set(KvDbDatabase* database, const KvString& text) { kvdbSetUserText(database, number, text); }
};

struct BindType {
  static KvInt16 get(const KvDbDatabase* database) { return KvDbDrawingSettings::of(database).bindType(); }
  static void set(KvDbDatabase* database, KvInt16 type) {
    KvSysVarValidator<KvInt16>(database, L"BINDTYPE", type).validateRange(0, 1);
    kvdbSetBindType(database, type);
  }
};

} // namespace
} // namespace KvByName

void kvdbRegisterApplicationVars() {
  using namespace KvByName;
#define KV_APP(Name, Type, Default, Check, ByName) enter<L"" #Name, KvByName::ByName, Host##Name>();
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
  enter<L"TDCREATE", Date, Member<&KvDbDatabase::getTDCREATE>>();
  enter<L"TDUPDATE", Date, Member<&KvDbDatabase::getTDUPDATE>>();
  enter<L"UNDOMARKS", Long, Member<&KvDbDatabase::getUNDOMARKS>>();
  enter<L"USERS1", Text, UserText<1>>();
  enter<L"USERS2", Text, UserText<2>>();
  enter<L"USERS3", Text, UserText<3>>();
  enter<L"USERS4", Text, UserText<4>>();
  enter<L"USERS5", Text, UserText<5>>();
  enter<L"BINDTYPE", Int, BindType>();
}
