// The module object. Detects the format of a file and calls its loader or saver.
#include "DbIOModule.h"
#include "Dwg/DwgLoader.h"
#include "Dwg/DwgSaver.h"
#include "Dxf/DxfEntityData.h"
#include "Dxf/DxfLoader.h"
#include "Dxf/DxfSaver.h"
#include "Dxf/LayerStateFiler.h"
#include "Host/HiddenDrawings.h"
#include "KvStreamBuf.h"
#include "ProxyConversion.h"
#include <algorithm>

namespace {

// Returns at most 256 bytes: a file of 100 bytes gives 100, an empty one an empty string. The
// stream is at its start again afterwards, where the loader expects it.
std::string firstBytesOf(KvStreamBuf* stream) {
  std::string bytes(std::min<KvUInt64>(stream->length(), 256), 0);
  stream->rewind();
  stream->getBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  stream->rewind();
  return bytes;
}

template<class Loader> KvSmartPtr<KvDrawingLoader> opened(KvStreamBuf* stream) {
  const KvSmartPtr<KvDrawingLoader> loader = KvRxObjectImpl<Loader, KvDrawingLoader>::createObject();
  loader->openR(stream);
  return loader;
}

// If `isRecovering`, the start of the file may be damaged.
KvSmartPtr<KvDrawingLoader> loaderFor(KvStreamBuf* stream, bool isRecovering = false) {
  if (!stream) throw KvError(eNullPointer);
  const std::string start = firstBytesOf(stream);
  if (start.empty()) throw KvError(L"The file is empty");
  // The tests of the first bytes precede those that search the stream for a damaged start, so an
  // intact file is recognised without them.
  if (kvDwgIsFileStart(start)) return opened<KvDwgLoader>(stream);
  if (KvDxfLines::isBinaryFile(start)) throw KvError(L"Binary DXF files are not supported");
  if (KvDxfLines::isTextFile(start) || (isRecovering && KvDxfOutline::hasRecords(stream)))
    return opened<KvDxfFileLoader>(stream);
  // The result only shows whether the file can be read as a DWG. The loader gets the stream
  // itself.
  if (isRecovering && !kvDwgWithNewHead(stream).isNull()) return opened<KvDwgLoader>(stream);
  throw KvError(L"The file is neither a DWG nor a DXF file");
}

class IOModule : public KvDbIOModule {
public:
  void initModule() override {}
  void uninitModule() override {}

  void readFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbReadOptions& options) override {
    // An audit object in the options means recovery, which also admits files whose start is not
    // recognised.
    loaderFor(stream, options.audit != nullptr)->load(database, options);
  }

  void writeFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbWriteOptions& options) override {
    if (!stream) throw KvError(eNullPointer);
    if (options.type == KvDb::kDwg) return KvRxObjectImpl<KvDwgSaver>::createObject(options)->save(database, stream);
    // Thrown before a saver exists, so nothing has been written to the stream.
    if (options.type != KvDb::kDxf) throw KvError(L"Files of this type are not supported");
    KvRxObjectImpl<KvDxfFileSaver>::createObject(options)->save(database, stream);
  }

  KvDbProxyObjectPtr objectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                   KvDb::MaintReleaseVer maintRelease) override {
    return kvNewProxyOf(object, version, maintRelease);
  }
  KvResBufPtr entityDxfData(const KvDbEntity& entity) override { return kvdxfEntityData(entity); }
  KvSmartPtr<KvDbDxfFiler> layerStateReader(KvDbDatabase* database, KvStreamBuf* stream) override {
    return kvdxfLayerStateReader(database, stream);
  }
  KvSmartPtr<KvDbDxfFiler> layerStateWriter(KvDbDatabase* database, KvStreamBuf* stream) override {
    return kvdxfLayerStateWriter(database, stream);
  }
  // The proxy hands over to the new object only after its data have been read. If the class cannot
  // be created or the data are not understood, the result is an error code and the proxy stays in
  // place.
  KvResult resurrect(KvDbObject* proxy) override { return kvResurrect(proxy); }

  KvSmartPtr<KvDbFilerController> createFilerController(KvStreamBuf* stream, bool partial) override {
    // The loader itself is the controller. It is chosen without recovery, so a file with a damaged
    // start throws here.
    const KvSmartPtr<KvDrawingLoader> loader = loaderFor(stream);
    // A request for partial opening is dropped without an error if the loader does not support it,
    // so the caller must not rely on it.
    loader->setPartiallyOpened(partial && loader->supportsPartialLoading());
    return loader.get();
  }

  KvDbSaveMark saveMarkOf(KvStreamBuf* dwgFile) override {
    // Declared before the return statement, so that it outlives the loader and the loaded header,
    // which are temporaries there.
    KvDbHiddenDrawings drawings(nullptr); // receives the warnings
    return kvdbSaveMarkOf(loaderFor(dwgFile)->loadDbHeader(&drawings).get());
  }
};

} // namespace

KV_DEFINE_MODULE(IOModule);
