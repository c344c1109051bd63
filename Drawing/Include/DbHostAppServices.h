// KvDbHostAppServices: the program that hosts the library, as a drawing sees it. A host derives a class of its own,
// makes one object of it and creates its drawings through it; the object outlives them. Drawings and files are
// eNotInitialized while the library is stopped.
//
//   class MyServices : public KvDbHostAppServices {
//     void warning(const char* group, const KvString& text) override;
//   };
//   KvStaticRxObject<MyServices> services;
//   KvDbDatabasePtr drawing = services.createDatabase();
#pragma once

#include "CmColor.h"
#include "DbObjectId.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "KvArray.h"
#include "KvThreads.h"

class KvBrepBuilder;
class KvDbAuditInfo;
class KvDbLayoutManager;
class KvDbPageController;
class KvDbPlotSettingsValidator;
class KvDbSymbolTableRecord;
class KvDbUndoController;
class KvError;
class KvPwdCache;
enum BrepType : int;

class KvDbHostAppServices : public KvDbBaseHostAppServices {
public:
  KV_DECLARE_MEMBERS(KvDbHostAppServices);
  KvDbHostAppServices();
  ~KvDbHostAppServices() override;

  // --- drawings. With default objects it has what every drawing has: tables, layer "0", model space and so on.
  virtual KvSmartPtr<KvDbDatabase> createDatabase(bool createDefault = true,
                                                  KvDb::MeasurementValue measurement = KvDb::kEnglish) const;
  virtual KvRxClass* databaseClass() const; // of the drawings that are created
  // A new drawing with the content of the file; its errors come out as they are. allowCPConversion: texts may change to
  // the code page of the system. partial: objects stay in the file until they are opened.
  virtual KvSmartPtr<KvDbDatabase> readFile(const KvString& path, bool allowCPConversion = false, bool partial = false,
                                            Kvg::FileShareMode shareMode = Kvg::kShareDenyWrite,
                                            const KvString& password = KvString());
  virtual KvSmartPtr<KvDbDatabase> readFile(KvStreamBuf* stream, bool allowCPConversion = false, bool partial = false,
                                            const KvString& password = KvString());
  // The same for a file that may be damaged: what can be read is kept, the rest reported to the audit, which may be
  // null.
  virtual KvSmartPtr<KvDbDatabase> recoverFile(KvStreamBuf* stream, KvDbAuditInfo* audit = nullptr,
                                               const KvString& password = KvString());
  KvDbHeaderFiler* headerFiler() override; // never null
  virtual KvSmartPtr<KvStreamBuf> getHistoryFile(
      KvDbDatabase* database); // "<its file>.history"; null when there is none

  // --- files. The path of a readable file, with "\" between its parts, or an empty text. The name is tried as it
  // stands and in the current folder; then, by its kind, beside the drawing, in the folders of the environment variable
  // ACAD, among the system's fonts and beside the library.
  KvString findFile(const KvString& file, KvRxObject* db = nullptr, FindFileHint hint = kAnyFile) override;
  // The user's choice: a path, or "*unsupported*" by a host without file windows, as here.
  virtual KvString fileDialog(int flags, const KvString& caption, const KvString& extension, const KvString& fileName,
                              const KvString& filter);
  virtual bool doFullCRCCheck() { return true; } // of files that are read
  virtual KvSmartPtr<KvPwdCache> getPasswordCache();

  // --- problems: all forms end in warning(group, text)
  using KvDbBaseHostAppServices::warning;
  virtual void warning(const KvError& error);
  virtual void warning(const char* group, const KvError& error);
  virtual void warning(KvResult code, KvDbObjectId id); // with the name of the object, when there is one
  virtual void warning(const char* group, KvResult code, KvDbObjectId id);
  virtual KvString fixName(const KvDbSymbolTableRecord* record); // a name for a record whose own breaks the rules

  // --- the program; the answers here are those of the library
  enum ProdIdCode : int { kLibrary = 3 };
  virtual ProdIdCode prodcode() { return kLibrary; }
  const KvString program() override;
  const KvString product() override { return program(); }
  const KvString companyName() override;
  const KvString versionString() override;
  const KvString releaseMajorMinorString() override { return versionString(); }
  int releaseMajorVersion() override;
  int releaseMinorVersion() override;
  virtual KvUInt32 educationalPlotStamp() const { return 0; }

  // --- fonts; an empty text is no answer
  KvString getAlternateFontName() const override { return getFONTALT(); }
  KvString getPreferableFont(const KvString& font, KvTagFontType type) override;
  KvString getSubstituteFont(const KvString& font, KvTagFontType type) override;
  virtual bool getSystemFontFolders(KvArray<KvString>& folders); // false without font services
  virtual void collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory, const KvString& filter);

  // --- layouts and page setups: one of each, made when it is first asked for
  virtual KvSmartPtr<KvDbLayoutManager> layoutManager() const;
  virtual KvDbPlotSettingsValidator* plotSettingsValidator();

  // --- parts that a host may supply; null here
  virtual KvSmartPtr<KvDbUndoController> newUndoController();
  virtual KvSmartPtr<KvDbPageController> newPageController();
  virtual KvDbBaseHostAppServices* getDgnHostAppServices() const { return nullptr; }

  // --- solids: the modeler prepares the builder; eNoModeler without one. See ModelerGeometryCreator.h.
  virtual KvResult brepBuilder(KvBrepBuilder& builder, BrepType type);

  // --- settings of the application: getPICKBOX(), setPICKBOX(5) and 120 further pairs. Every value is taken.
#define KV_APP(Name, Type, ...)                                                                                        \
  virtual Type get##Name() const { return m_##Name; }                                                                  \
  virtual void set##Name(Type value) { m_##Name = value; }
#define KV_APP_FIXED(Name, Type, ...)                                                                                  \
  Type get##Name() const { return m_##Name; }                                                                          \
  void set##Name(Type value) { m_##Name = value; }
#include "Variables/ApplicationVariables.def"
  virtual void getThumbSize(unsigned& width, unsigned& height) const; // of preview images, in pixels; THUMBSIZE chooses

private:
#define KV_APP(Name, Type, ...) Type m_##Name;
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
  mutable KvMutex m_layoutManagerMutex;
  mutable KvSmartPtr<KvDbLayoutManager> m_pLayoutManager;
  KvMutex m_validatorMutex;
  KvSmartPtr<KvDbPlotSettingsValidator> m_pValidator;
  KvMutex m_pwdCacheMutex;
  KvSmartPtr<KvPwdCache> m_pPwdCache; // made when first asked for
};
