// The way into the library, as a host program walks it.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "RxEvent.h"
#include <cstdio>

// What drawings ask of their host. Override what you want to answer yourself.
class MyServices : public KvDbHostAppServices {
public:
  using KvDbHostAppServices::warning;
  void warning(const char*, const KvString& text) override { std::printf("Warning: %s\n", text.toUtf8().c_str()); }
};

// Hears what happens in the application.
class MyListener : public KvRxEventReactor {
public:
  void databaseConstructed(KvDbDatabase*) override { std::printf("Heard: a drawing has been created.\n"); }
  void databaseToBeDestroyed(KvDbDatabase*) override { std::printf("Heard: a drawing goes.\n"); }
};

void useTheLibrary() {
  KvStaticRxObject<MyServices> services; // outlives its drawings
  std::printf("%s %s started.\n", services.program().toUtf8().c_str(), services.versionString().toUtf8().c_str());

  KvStaticRxObject<MyListener> listener;
  kvrxEvent()->addReactor(&listener);
  KvDbDatabasePtr drawing = services.createDatabase(false);
  drawing.release();
  kvrxEvent()->removeReactor(&listener);
}

int main() {
  KvRxStdServices system; // a host derives its own to change how files are opened or messages worded
  kvInitializeDbCore(&system);
  useTheLibrary();
  kvUninitializeDbCore();
  std::printf("Stopped.\n");
}
