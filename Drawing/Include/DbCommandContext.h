// KvDbCommandContext: the environment of a command: a drawing, and user input and output. The application derives from
// both classes. It can associate a context with a drawing, so that code which only has the drawing can find it.
#pragma once

#include "KvEdInterfaces.h"

class KvDbDatabase;
class KvDbHostAppServices;

class KvDbUserIO : public KvEdBaseUserIO {
public:
  KV_DECLARE_MEMBERS(KvDbUserIO);
};
using KvDbUserIOPtr = KvSmartPtr<KvDbUserIO>;

class KvDbCommandContext : public KvEdCommandContext {
public:
  KV_DECLARE_MEMBERS(KvDbCommandContext);
  virtual KvDbDatabase* database();                 // throws eNoDatabase if the command has no drawing
  virtual KvDbHostAppServices* appServices() const; // null if the command has no drawing
  KvDbUserIO* dbUserIO();                           // null if userIO() is not a KvDbUserIO

  // Associates the context with the drawing, in place of an earlier one; null removes the association. The context is
  // kept alive until then, or until the drawing is destroyed. If the context itself holds a smart pointer to the
  // drawing, the application must remove the association, or neither will be destroyed. Returns eNoDatabase if
  // `database` is null.
  static KvResult registerCommandContext(KvDbDatabase* database, KvDbCommandContext* context);
  static KvDbCommandContext* registredCommandContext(KvDbDatabase* database); // null if there is none
};
using KvDbCommandContextPtr = KvSmartPtr<KvDbCommandContext>;
