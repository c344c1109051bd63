// KvDrawingLoader: the base class of the loaders for DWG and DXF files. It controls the load, fires the events,
// completes the objects after they have been read, and adds what every drawing must have. A derived class reads the
// header and the objects.
#pragma once

#include "DbFilerController.h"
#include "DbIOModule.h"
#include "KvMessages.h"
#include "Variables/StoredVariables.h"
#include <deque>
#include <optional>

class KvDrawingLoader : public KvDbFilerController {
public:
  // Reads the file that was passed to openR. If this throws, the database is incomplete and can only be destroyed.
  void load(KvDbDatabase* database, const KvDbReadOptions& options);
  KvDbDatabasePtr loadDbHeader(KvDbHostAppServices* host) override;
  // Calls loadPreviewImg of the derived class with an empty image.
  void getPreviewImg(KvThumbnailImage* image) override;
  KvResult turnToOriginalObject(KvDbObject* proxy) override;

protected:
  explicit KvDrawingLoader(KvDb::SaveType type) : m_type(type) {}

  // --- implemented by the derived classes
  // Calls setFileVersion, raises HANDSEED above all handles in the file, and reads the classes and variables. It must
  // not create objects before that.
  virtual void readHeader() = 0;
  // Reads all objects that have an owner, or none if the drawing is opened partially. Each object that is read must be
  // passed to composeLater, unless composing would not change it.
  virtual void readObjects() = 0;
  virtual KvSupportedHeaderVariables headerCapacity() const = 0;
  // Called after all objects have been read and the default objects have been added, but before any object is composed.
  virtual void resolveNames() {}

  // --- for the derived classes
  void setFileVersion(KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);
  // Throws the error. If the drawing is being recovered, reports and counts it instead, and what was done about it. If
  // the load was cancelled, the error comes from that, and this always throws.
  void damaged(const KvError& error, const KvString& subject = KvString(), KvMessage repair = msgRemoved) const;
  // The recovery has lost an entity, or may have done so.
  void noteLostEntity() { m_hasLostEntities = true; }
  // For damage that never prevents loading: reports it in a recovery, otherwise warns the application.
  void dispensable(const KvError& error) const;
  // Assigns the id to a new object, which must be open for write, and adds its class to the drawing.
  void bind(KvDbObject* object, const KvDbObjectId& id);
  static void markClosed(KvDbObject* object); // sends no notification
  void composeLater(const KvDbObjectId& id) { m_uncomposed.push_back(id); }
  // Composes the objects that were passed to composeLater, including those that are read meanwhile. Must not be called
  // while an object is being read.
  void composeWaiting();
  // Schedules the objects again whose composing has failed. A partially opened drawing can still be used with them.
  void composeAgainLater();
  // Runs `read`, which reads objects of a partially opened drawing after the load, and composes them. This sends no
  // notifications and is not recorded for undo.
  void readLater(const std::function<void()>& read);
  // Checks the chains of owners of these objects. Objects whose owners form a cycle are damage, and are removed in a
  // recovery.
  void checkOwners(const std::vector<KvDbObjectId>& ids) const;

private:
  class Loading;
  void readAll();
  void compose(const KvDbObjectId& id);
  void readWhatLoadingReplaces() const;
  void completeDrawing();
  void keepLostPictures() const;
  std::optional<KvDbSaveMark> saveMark() const;

  // Keeps the module loaded while a partially opened drawing uses this loader.
  const KvSmartPtr<KvDbIOModule> m_pModule = kvdbIOModule();
  const KvDb::SaveType m_type;
  std::deque<KvDbObjectId> m_uncomposed;
  std::vector<KvDbObjectId> m_notComposed;
  bool m_isComposing = false, m_hasLostEntities = false;
};
