// KvDrawingLoader: the frame of every load. A format derives from it and brings two steps, header and objects; the
// frame has the flags and events around them, composes, and gives the drawing what its file lacks.
#pragma once

#include "DbFilerController.h"
#include "DbIOModule.h"
#include "Variables/StoredVariables.h"
#include <deque>

class KvDrawingLoader : public KvDbFilerController {
public:
  // After openR. A complete drawing, or an error: the database is then good for nothing but its destruction.
  void load(KvDbDatabase* database, const KvDbReadOptions& options);
  KvDbDatabasePtr loadDbHeader(KvDbHostAppServices* host) override;
  void getPreviewImg(KvThumbnailImage* image) override; // by the format's loadPreviewImg, which gets an empty one
  KvResult turnToOriginalObject(KvDbObject* proxy) override;

protected:
  explicit KvDrawingLoader(KvDb::SaveType type) : m_type(type) {}

  // --- the steps of a format
  // Calls setFileVersion, raises HANDSEED above all handles of the file, and reads classes and variables. No object is
  // made before that.
  virtual void readHeader() = 0;
  // all that is owned, unless the drawing is opened partially; each goes to composeLater
  virtual void readObjects() = 0;
  virtual KvHeaderCapacity headerCapacity() const = 0;
  virtual void resolveNames() {} // all is read and the default objects are there; nothing is composed yet

  // --- what the steps use
  void setFileVersion(KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);
  // Throws the error, unless the drawing is being recovered: then it is reported and counted, once.
  void damaged(const KvError& error, const KvString& subject = KvString()) const;
  void dispensable(const KvError& error) const; // the same for what no file is refused for: else the host is warned
  void bind(KvDbObject* object, const KvDbObjectId& id); // a new object, open for write, and its class join the drawing
  static void markClosed(KvDbObject* object);            // without a notice
  void composeLater(const KvDbObjectId& id) { m_uncomposed.push_back(id); }
  // Works the list off, which grows while objects are read on the way. Never while an object is being read.
  void composeWaiting();
  void composeAgainLater(); // those where it has failed: a partly opened drawing lives on with them
  // For what is read after the load, from a partly opened drawing: nobody hears of it, nothing is recorded, and what
  // `read` has brought is composed.
  void readLater(const std::function<void()>& read);
  // An object whose owners form a ring is damage, and dropped. It looks at these and their owners.
  void checkOwners(const std::vector<KvDbObjectId>& ids) const;

private:
  class Loading;
  void readAll();
  void compose(const KvDbObjectId& id);
  void completeDrawing();

  const KvSmartPtr<KvDbIOModule> m_pModule = kvdbIOModule(); // its code stays loaded for a partly opened drawing
  const KvDb::SaveType m_type;
  std::deque<KvDbObjectId> m_uncomposed;
  std::vector<KvDbObjectId> m_notComposed;
  bool m_isComposing = false;
};
