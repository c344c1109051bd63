// KvDrawingSaver: the frame of every save. It converts the drawing for the version, lets the format that derives from
// it compose the file in memory, takes the conversion back, and only then hands the bytes to the stream. So a save
// changes nothing in the drawing but its next handle and, when it has succeeded, the facts about its last save.
#pragma once

#include "DbFilerController.h"
#include "Variables/StoredVariables.h"
#include <set>

class KvDrawingSaver : public KvDbFilerController {
public:
  void save(KvDbDatabase* database, KvStreamBuf* stream);

protected:
  explicit KvDrawingSaver(const KvDbWriteOptions& options) : m_options(options) {} // the format checks the version
  const KvDbWriteOptions& options() const { return m_options; }

  // --- the steps of a format
  virtual KvHeaderCapacity headerCapacity() const = 0;
  virtual KvDb::MaintReleaseVer maintenanceFor(const KvDbDatabase*) const { return KvDb::kMReleaseCurrent; }
  virtual void prepare() {} // makes what only the file needs, before the objects are converted
  // Every object that is written gets kOwnedMark, by addReference or dxfOut. The drawing has the version, the times and
  // the number of saves that the file is to have.
  virtual void composeFile() = 0;
  virtual KvUInt64 fileSize() = 0;               // in bytes
  virtual void deliver(KvStreamBuf* stream) = 0; // by putBytes alone

  // For composeFile, when all objects are written: gives each class of the drawing's list the number of its objects in
  // the file, and warns the host once for each kind of object that is not there.
  void takeStock();
  // Within a handler: an error that is no more than a code goes on with the object that has caused it.
  [[noreturn]] static void rethrowNaming(const KvDbObjectId& id);
  static KvRxClass* filedClassOf(const KvDbObject* object); // of a proxy: the class that it stands for
  virtual bool isImplied(const KvDbObject* object) const;   // a reader makes it again, so it is not missed

private:
  void convertAndCompose();
  void convertAll();
  bool lacksDxfName(const KvDbObject* object) const;
  bool needsConversion(const KvDbObject* object) const;
  void convert(const KvDbObjectId& id);
  void warnOfObject(const KvDbObject* object) const;
  void warnOfKind(const KvDbObject* object);

  const KvDbWriteOptions m_options;
  std::set<KvString> m_kindsLeftOut;
};
