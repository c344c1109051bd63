// KvDbBaseHostAppServices: what a database needs from the application: files, messages, fonts, progress meters. The
// functions of this base class offer nothing. Applications derive from KvDbHostAppServices in the database module. A
// database stores a plain pointer, so the services must outlive it.
#pragma once

#include "KvRxSystemServices.h"
#include "KvRxDefs.h"

class KvAuditInfo;
class KvDbHeaderFiler;
class KvGsDevice;
class KvStreamBuf;
struct KvFontDescriptor;
enum KvTagFontType : int { kShxFont = 1, kShapeFile = 3, kBigFont = 4 };

class KvDbHostAppProgressMeter {
public:
  virtual ~KvDbHostAppProgressMeter();
  virtual void start(const KvString& text) = 0;
  virtual void stop() = 0;
  virtual void meterProgress() = 0; // one step
  virtual void setLimit(int steps) = 0;
};

class KvDbBaseHostAppServices : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseHostAppServices);

  // --- files
  enum FindFileHint : int { // the numbers are stored with the file dependencies
    kAnyFile = 0,
    kFontFile = 1,
    kCompiledShapeFile = 2,
    kTrueTypeFontFile = 3,
    kEmbeddedImageFile = 4,
    kXRefDrawing = 5,
    kPatternFile = 6, // and linetype files
    kApplicationFile = 7,
    kFontMapFile = 8,
    kFirstUnderlayFile = 9,
    kLastUnderlayFile = 11
  };
  // Returns an empty text if the file is not found.
  virtual KvString findFile(const KvString& name, KvRxObject* db = nullptr, FindFileHint hint = kAnyFile);
  // Returns false and leaves `password` unchanged if none is given.
  virtual bool getPassword(const KvString& fileName, bool isXref, KvString& password);
  // Returns eInvalidInput and leaves `value` unchanged if there is no such variable.
  virtual KvResult getEnv(const KvString& name, KvString& value);

  // --- long operations. newProgressMeter may return null. Every other meter is passed to releaseProgressMeter at the
  // end, even after an exception.
  virtual KvDbHostAppProgressMeter* newProgressMeter();
  virtual void releaseProgressMeter(KvDbHostAppProgressMeter* meter);
  virtual KvSmartPtr<KvStreamBuf> newUndoStream(); // null: undo keeps its data in memory

  // --- messages
  virtual void warning(const char* group, const KvString& text); // group: a label or null
  virtual void warning(const KvString& text) { warning(nullptr, text); }
  virtual void auditPrintReport(KvAuditInfo* info, const KvString& line, int destination) const;
  virtual KvString getErrorDescription(KvUInt32 code);
  virtual KvString formatMessageArgs(KvUInt32 code, const KvMsgArgs& args);
  template<class... A> KvString formatMessage(KvUInt32 code, const A&... args) {
    return formatMessageArgs(code, KvMsgArgs::of(args...));
  }

  // --- identification of the application
  virtual const KvString program();
  virtual const KvString product();
  virtual const KvString companyName();
  virtual const KvString versionString();
  virtual const KvString releaseMajorMinorString();
  virtual int releaseMajorVersion();
  virtual int releaseMinorVersion();

  // --- fonts; an empty text means that there is none
  virtual KvString getAlternateFontName() const;
  virtual KvString getFontMapFileName() const;
  virtual KvString getPreferableFont(const KvString& font, KvTagFontType type);
  virtual KvString getSubstituteFont(const KvString& font, KvTagFontType type);
  // Finds the file of a typeface, by default among the fonts of the system. Returns false and leaves `fileName`
  // unchanged if there is none.
  virtual bool trueTypeFileForFont(const KvFontDescriptor& font, KvString& fileName);

  // --- objects of other modules; null by default
  virtual KvSmartPtr<KvGsDevice> gsBitmapDevice(KvRxObject* view = nullptr, KvRxObject* db = nullptr,
                                                KvUInt32 flags = 0);
  virtual KvDbHeaderFiler* headerFiler();
};
