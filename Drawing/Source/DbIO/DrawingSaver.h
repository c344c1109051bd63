// KvDrawingSaver: the base class of the savers for DWG and DXF files. It converts the drawing to the version of the
// file, lets the derived class compose the file in memory, undoes the conversion, and only then writes to the stream.
// Saving therefore changes only the next handle of the drawing and, if it succeeds, the information about the last
// save.
#pragma once

#include "DbFilerController.h"
#include "Files/DbFileFacts.h"
#include "Variables/StoredVariables.h"
#include <optional>
#include <set>

class KvDbEntity;

class KvDrawingSaver : public KvDbFilerController {
public:
  void save(KvDbDatabase* database, KvStreamBuf* stream);

protected:
  // The derived class checks the version.
  explicit KvDrawingSaver(const KvDbWriteOptions& options) : m_options(options) {}
  const KvDbWriteOptions& options() const { return m_options; }

  // --- implemented by the derived classes
  virtual KvSupportedHeaderVariables headerCapacity() const = 0;
  virtual KvDb::MaintReleaseVer maintenanceFor(const KvDbDatabase*) const { return KvDb::kMReleaseCurrent; }
  // Creates objects that exist only in the file, before the objects are converted.
  virtual void prepare() {}
  // Must set kOwnedMark on every object that it writes, as addReference and dxfOut do. The version, the times and the
  // number of saves of the drawing are those of the new file.
  virtual void composeFile() = 0;
  virtual KvUInt64 fileSize() = 0;               // in bytes
  virtual void deliver(KvStreamBuf* stream) = 0; // may only call putBytes
  virtual void writeTo(KvStreamBuf* stream);     // calls the previous two functions
  // What the next save needs to add its changes to this file; none if it must write a new one.
  virtual std::optional<KvDbSavedFile> savedFile() { return {}; }

  // composeFile calls this after all objects have been written. Stores the number of objects of each class in the class
  // list of the drawing, and warns the application once for each class whose objects are missing in the file.
  void takeStock();
  // Must be called in a catch block. Rethrows the error; an error that consists of a code only gets the object's name,
  // unless it has cancelled the save.
  [[noreturn]] void rethrowNaming(const KvDbObjectId& id) const;
  // For a proxy, returns the class that it represents.
  static KvRxClass* filedClassOf(const KvDbObject* object);
  // Returns true for objects that a reader recreates, and for records whose place another one takes. No warning is
  // needed if they are missing in the file.
  virtual bool isImplied(const KvDbObject* object) const;

private:
  void convertAndCompose();
  void convertAll();
  bool lacksDxfName(const KvDbObject* object) const;
  bool needsConversion(const KvDbObject* object) const;
  void convert(const KvDbObjectId& id);
  bool breakUp(const KvSmartPtr<KvDbEntity>& entity);
  std::vector<KvDbObjectId> unlistedObjects(); // warns of them
  void warnOfObject(const KvDbObject* object) const;
  void warnOfKind(const KvDbObject* object);

  const KvDbWriteOptions m_options;
  std::set<KvString> m_kindsLeftOut;
};
