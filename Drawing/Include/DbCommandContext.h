// KvDbCommandContext: what a command works with: a drawing, and the user's input and output. The host derives both
// classes, and may bind a context to a drawing so that code which has only the drawing finds it.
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
  virtual KvDbDatabase* database();                 // eNoDatabase when the command works on none
  virtual KvDbHostAppServices* appServices() const; // null then
  KvDbUserIO* dbUserIO();                           // null, after an assertion, when userIO() is no such

  // The context is held until another, or null, takes its place, or the drawing goes; one that itself holds the drawing
  // must be taken off by the host. eNoDatabase for a null drawing.
  static KvResult registerCommandContext(KvDbDatabase* database, KvDbCommandContext* context);
  static KvDbCommandContext* registredCommandContext(KvDbDatabase* database); // null: none
};
using KvDbCommandContextPtr = KvSmartPtr<KvDbCommandContext>;
