// KvDbHostAppServices: the services that the library needs from the application. The application derives a class,
// creates one object of it and creates its drawings through it. The object must outlive them. Functions that create
// drawings or search for files throw eNotInitialized while the library is stopped.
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

class KvFont;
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

  // --- drawings. With createDefault the drawing gets the objects that every drawing needs: tables, layer "0", model
  // space and so on.
  virtual KvSmartPtr<KvDbDatabase> createDatabase(bool createDefault = true,
                                                  KvDb::MeasurementValue measurement = KvDb::kEnglish) const;
  virtual KvRxClass* databaseClass() const; // class of the drawings that createDatabase creates
  // Creates a drawing and reads the file into it. Throws if the file cannot be read. With `partial`,
  // objects are read only when they are opened. allowCPConversion does not change texts, which are Unicode in memory.
  // Whatever shareMode is, others may write to the file meanwhile: readers take no lock.
  virtual KvSmartPtr<KvDbDatabase> readFile(const KvString& path, bool allowCPConversion = false, bool partial = false,
                                            Kvg::FileShareMode shareMode = Kvg::kShareDenyWrite,
                                            const KvString& password = KvString());
  virtual KvSmartPtr<KvDbDatabase> readFile(KvStreamBuf* stream, bool allowCPConversion = false, bool partial = false,
                                            const KvString& password = KvString());
  // The same for a file that may be damaged. Keeps what can be read and reports errors to `audit`, which may be null.
  // Throws if somebody changes a DWG file meanwhile: that could not be told from damage.
  virtual KvSmartPtr<KvDbDatabase> recoverFile(KvStreamBuf* stream, KvDbAuditInfo* audit = nullptr,
                                               const KvString& password = KvString());
  KvDbHeaderFiler* headerFiler() override; // never null
  // Opens "<file name>.history". Returns null if there is none.
  virtual KvSmartPtr<KvStreamBuf> getHistoryFile(KvDbDatabase* database);

  // --- files. findFile returns the path of a readable file, with "\" as separator, or an empty string. Files that
  // belong to a drawing, such as xrefs and images, are searched for by their path relative to the drawing's folder,
  // then by the given path, and then by their name in the drawing's folder and in the current one. Depending on the
  // type of file, it also tries the folders in the environment variable ACAD, the system's fonts and the folder of the
  // library.
  KvString findFile(const KvString& file, KvRxObject* db = nullptr, FindFileHint hint = kAnyFile) override;
  // Lets the user choose a file. Returns its path, or "*unsupported*" if the application has no file dialog (the
  // default).
  virtual KvString fileDialog(int flags, const KvString& caption, const KvString& extension, const KvString& fileName,
                              const KvString& filter);
  virtual bool doFullCRCCheck() { return true; } // not called by the library
  virtual KvSmartPtr<KvPwdCache> getPasswordCache();

  // --- warnings. All overloads call warning(group, text).
  using KvDbBaseHostAppServices::warning;
  virtual void warning(const KvError& error);
  virtual void warning(const char* group, const KvError& error);
  virtual void warning(KvResult code, KvDbObjectId id); // adds the name of the object to the text
  virtual void warning(const char* group, KvResult code, KvDbObjectId id);
  // Returns a new name for a table record whose name is invalid.
  virtual KvString fixName(const KvDbSymbolTableRecord* record);

  // --- product information; by default that of the library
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

  // --- fonts; an empty string means that there is none
  KvString getAlternateFontName() const override { return getFONTALT(); }
  KvString getPreferableFont(const KvString& font, KvTagFontType type) override;
  KvString getSubstituteFont(const KvString& font, KvTagFontType type) override;
  // Returns the typeface of a TrueType font that has a character which `font` lacks. For texts in a missing TrueType
  // font, `font` is the built-in one, and the character is "A". The application may save the drawing meanwhile, but not
  // change or close it.
  virtual KvString getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* database);
  virtual bool getSystemFontFolders(KvArray<KvString>& folders); // returns false without font services
  virtual void collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory, const KvString& filter);

  // --- layout manager and page setup validator; one of each, created on first use
  virtual KvSmartPtr<KvDbLayoutManager> layoutManager() const;
  virtual KvDbPlotSettingsValidator* plotSettingsValidator();

  // --- optional objects that an application can supply; null by default
  virtual KvSmartPtr<KvDbUndoController> newUndoController();
  virtual KvSmartPtr<KvDbPageController> newPageController();
  virtual KvDbBaseHostAppServices* getDgnHostAppServices() const { return nullptr; }

  // --- solids. The modeler initialises the builder; returns eNoModeler if there is none. See ModelerGeometryCreator.h.
  virtual KvResult brepBuilder(KvBrepBuilder& builder, BrepType type);

  // --- application settings: getPICKBOX(), setPICKBOX(5) and 120 more pairs. The setters do not check the value.
#define KV_APP(Name, Type, ...)                                                                                        \
  virtual Type get##Name() const { return m_##Name; }                                                                  \
  virtual void set##Name(Type value) { m_##Name = value; }
#define KV_APP_FIXED(Name, Type, ...)                                                                                  \
  Type get##Name() const { return m_##Name; }                                                                          \
  void set##Name(Type value) { m_##Name = value; }
#include "Variables/ApplicationVariables.def"
  // --- preview images. With kThumbnail, returns a device that contains what the active viewport of the drawing shows,
  // cut to a square. It converts this image to its size when it is updated, and stores it in its property
  // "RasterImage". The property "BitPerPixel", a KvGiVariant, can specify the colour depth. Returns null if the
  // viewport has no graphics view with a device, or if this device cannot provide an image.
  enum BitmapDeviceFlags : KvUInt32 { kThumbnail = 8 };
  KvSmartPtr<KvGsDevice> gsBitmapDevice(KvRxObject* view = nullptr, KvRxObject* db = nullptr,
                                        KvUInt32 flags = 0) override;
  virtual void getThumbSize(unsigned& width, unsigned& height) const; // in pixels, from THUMBSIZE

private:
#define KV_APP(Name, Type, ...) Type m_##Name;
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
  mutable KvMutex m_layoutManagerMutex;
  mutable KvSmartPtr<KvDbLayoutManager> m_pLayoutManager;
  KvMutex m_validatorMutex;
  KvSmartPtr<KvDbPlotSettingsValidator> m_pValidator;
  KvMutex m_pwdCacheMutex;
  KvSmartPtr<KvPwdCache> m_pPwdCache; // created on first use
};
