#include "DwgSaver.h"

#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbDwgClassMap.h"
#include "DbHostAppServices.h"
#include "DbLayout.h"
#include "DbObjectName.h"
#include "DbVXTable.h"
#include "DwgContainerKinds.h"
#include "Files/DbFileFacts.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "DwgInfoSections.h"
#include "Entities/DbEntityImpl.h"
#include "KvThumbnailImage.h"
#include "Paging/DbPager.h"
#include <numeric>

namespace {

// Clears the bulk data flag of an object while it exists. A file with the flag but without the data would be damaged.
class WithoutBulkData {
public:
  explicit WithoutBulkData(KvDbObjectImpl* impl) : m_pImpl(impl) { m_pImpl->setHasDsData(false); }
  ~WithoutBulkData() { m_pImpl->setHasDsData(true); }

private:
  KvDbObjectImpl* m_pImpl;
};

std::vector<KvUInt64> standardHandles(const KvDbDatabase* drawing) {
  std::vector<KvUInt64> handles{drawing->handseed()};
  for (const KvDbObjectId& id :
       {drawing->getBlockTableId(), drawing->getLayerTableId(), drawing->getTextStyleTableId(),
        drawing->getLinetypeTableId(), drawing->getViewTableId(), drawing->getUCSTableId(),
        drawing->getViewportTableId(), drawing->getRegAppTableId(), drawing->getDimStyleTableId(),
        drawing->getVXTableId(), drawing->getNamedObjectsDictionaryId(), drawing->getMLStyleDictionaryId(false),
        drawing->getGroupDictionaryId(false)})
    handles.push_back(id.getHandle());
  return handles;
}

} // namespace

KvDwgSaver::KvDwgSaver(const KvDbWriteOptions& options) : KvDrawingSaver(options) {
  kvDwgCheckVersion(options.version);
}

// Data that are not interpreted may depend on the maintenance number of their file.
KvDb::MaintReleaseVer KvDwgSaver::maintenanceFor(const KvDbDatabase* drawing) const {
  KvDb::MaintReleaseVer ofFile;
  if (drawing->originalFileType() == KvDb::kDwg && drawing->originalFileVersion(&ofFile) == options().version)
    return ofFile;
  switch (options().version) {
  case KvDb::vAC15: return KvDb::MaintReleaseVer(15);
  case KvDb::vAC18: return KvDb::MaintReleaseVer(104);
  case KvDb::vAC24: return KvDb::MaintReleaseVer(37);
  case KvDb::vAC27: return KvDb::MaintReleaseVer(55);
  default: return KvDb::MaintReleaseVer(4);
  }
}

void KvDwgSaver::prepare() {
  // this table contains the order and state of the viewports of the layout
  if (getDwgVer() <= KvDb::vAC15) KvDbVXTable::updateVxTable(database());
}

void KvDwgSaver::composeFile() {
  if (!KvDbDatabaseState::getImpl(database())->isSavingInPlace()) return composeSections();
  const KvUInt64 stamp = m_pStream->stamp();
  const auto hasOtherWriter = [&] { return m_pStream->stamp() != stamp; };
  try {
    m_pOldFile = std::make_unique<KvDwgOldFile>(m_pStream, database());
    composeSections();
    if (hasOtherWriter()) throw KvError_DwgDamaged(L"changed by another program");
  } catch (const KvError& error) {
    throwIfCancelled();
    const bool isDamaged = dynamic_cast<const KvError_DwgDamaged*>(&error) != nullptr;
    if (isDamaged || error.code() == eOutOfRange || hasOtherWriter())
      KvDbFileFacts::of(database()).savedFile.reset(); // so that the whole file is written
    throw;
  }
}

void KvDwgSaver::composeSections() {
  KvDwgContents contents;
  contents.head.version = getDwgVer(&contents.head.maintenance);
  contents.head.codePage = kvCodePageForFiles(database()->getDWGCODEPAGE());
  kvDwgAddUnreadSections(database(), contents);
  if (m_pThumbnail) contents.preview = kvDwgPreviewOf(*m_pThumbnail, getDwgVer());

  KvDwgFileWriter writer(*this);
  writer.beginSection();
  database()->dwgOutFields(&writer); // adds the tables and the named objects to the list of objects to be written
  KvDbFileFacts::dwgOutChecksum(&writer.references());
  contents.sections[KvDwgSection::kHeader] = writer.endSection(kDwgHeaderMark);
  writeObjects(writer, contents);
  takeStock();
  writer.beginSection();
  dwgOutClassesData(&writer);
  KvDwgBytes& classes = contents.sections[KvDwgSection::kClasses] = writer.endSection(kDwgClassesMark);
  if (getDwgVer() > KvDb::vAC15) KvDwgByteWriter(classes).zeros(8);

  m_saved.firstNewHandle = database()->handseed();
  m_saved.standIns = kvdbStandInsInFile(database());
  contents.standardHandles = standardHandles(database());
  kvDwgAddInfoSections(database(), contents);
  if (m_pOldFile)
    m_update = kvDwgComposeUpdate(m_pOldFile->container(), std::move(contents));
  else
    m_file = kvDwgComposeFile(std::move(contents));
}

void KvDwgSaver::writeObjects(KvDwgFileWriter& writer, KvDwgContents& contents) {
  constexpr size_t kUsualRecord = 64, kBatch = 0x20000; // small enough to stay in the cache until it is packed
  const bool isPaged = getDwgVer() > KvDb::vAC15;
  const auto expected = static_cast<size_t>(database()->approxNumObjects());
  KvDwgBytes& records = contents.sections[KvDwgSection::kObjects];
  if (!isPaged) records.reserve(expected * kUsualRecord);
  contents.objectMap.reserve(expected);
  if (m_pOldFile)
    contents.keptObjects = m_pOldFile->takeLastPage(records);
  else
    KvDwgByteWriter(records).bytes(kDwgObjectsLead);
  size_t packed = contents.keptObjects;
  for (KvDbObjectId id; !(id = getIdList().next()).isNull();) {
    try {
      contents.objectMap.add(id->handle(), writeObject(id.safeOpenObject(), writer, contents, packed, records));
      if (isPaged && records.size() >= kBatch) packed += kvDwgPackFullPages(contents);
      pmMeterProgress();
    } catch (...) {
      unlinkEntitiesFrom(id);
      rethrowNaming(id);
    }
  }
  contents.objectMap.sort();
  m_saved.records = packed + records.size();
  m_saved.unused = m_pOldFile ? m_pOldFile->unusedAfter(m_saved.records) : 0;
}

KvUInt32 KvDwgSaver::writeObject(const KvDbObject* object, KvDwgFileWriter& writer, const KvDwgContents& contents,
                                 size_t first, KvDwgBytes& records) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (const auto place = m_pOldFile ? m_pOldFile->placeOfUnchanged(object) : std::nullopt) return *place;
  std::optional<WithoutBulkData> plain;
  if (impl->isHasDsData() && losesBulkData(object, contents)) plain.emplace(impl);
  const size_t start = records.size();
  writer.writeRecord(object, typeOf(object), records);
  if (getDwgVer() == KvDb::kDHL_CURRENT && !impl->objectId()->flags(kObjectSameOnDisk) &&
      impl->isSavedAsItIs(object, KvDb::kDwg, getDwgVer())) {
    KvDbDrawingPages::of(database()).detachUnloadingData(impl->objectId()); // it equals only the new file
    impl->objectId()->setFlags(kObjectSameOnDisk, kObjectSameOnDisk);
  }
  const KvDwgByteSpan record = KvDwgByteSpan(records).subspan(start);
  if (const auto place = m_pOldFile ? m_pOldFile->replace(impl->objectId()->handle(), record) : std::nullopt) {
    records.resize(start);
    return *place;
  }
  return static_cast<KvUInt32>(first + start);
}

// The bulk data refer to objects by handle, so copies of an object have none. If the whole section is left out, the
// application has already been warned.
bool KvDwgSaver::losesBulkData(const KvDbObject* object, const KvDwgContents& contents) const {
  const KvDbFileFacts& facts = KvDbFileFacts::of(database());
  const KvString section = kvDwgSectionText(KvDwgSection::kBulkData);
  if (facts.unreadSections.contains(section) && KvUInt64(object->handle()) <= facts.lastHandleOfFile)
    return !contents.sections.contains(KvDwgSection::kBulkData);
  if (object->isKindOf(KvDbLayout::desc())) return true; // layouts only store a thumbnail there
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  const KvString name = kvDbGetObjectName(object);
  const bool isCopy = KvUInt64(object->handle()) > facts.lastHandleOfFile;
  host.warning(isCopy ? host.formatMessage(msgCopyHasNoShape, name)
                      : host.formatMessage(msgLeftOutOfFile, section + L": " + name));
  return true;
}

KvUInt16 KvDwgSaver::typeOf(const KvDbObject* object) {
  KvRxClass* cls = filedClassOf(object);
  if (const KvUInt16 type = kvDbDwgClassMap().dwgType(cls)) return type;
  kvDbAppendClass(database(), cls, false);
  return static_cast<KvUInt16>(getClassId(cls));
}

// Up to AC1015, writing a block links its entities to each other, and writing an entity removes its links. This removes
// the remaining ones after an error.
void KvDwgSaver::unlinkEntitiesFrom(KvDbObjectId id) {
  if (getDwgVer() > KvDb::vAC15) return;
  for (; !id.isNull(); id = getIdList().next())
    if (const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject()); !entity.isNull())
      implOf<KvDbEntityImpl>(entity)->detachEntityStub();
}

// --- the stream

KvUInt64 KvDwgSaver::fileSize() {
  return std::accumulate(m_file.begin(), m_file.end(), KvUInt64(0),
                         [](KvUInt64 sum, const KvDwgBytes& piece) { return sum + piece.size(); });
}

void KvDwgSaver::deliver(KvStreamBuf* stream) {
  for (const KvDwgBytes& piece : m_file)
    if (!piece.empty()) stream->putBytes(piece.data(), static_cast<KvUInt32>(piece.size()));
}

void KvDwgSaver::writeTo(KvStreamBuf* stream) { m_pOldFile ? updateFile(stream) : KvDrawingSaver::writeTo(stream); }

namespace {

void putAt(KvStreamBuf* stream, KvUInt64 place, KvDwgByteSpan bytes) {
  if (const KvUInt64 end = stream->length(); end < place) { // the pages of other programs may end behind the file
    const KvDwgBytes zeros(place - end);
    stream->seek(0, KvDb::kSeekFromEnd);
    stream->putBytes(zeros.data(), static_cast<KvUInt32>(zeros.size()));
  }
  stream->seek(static_cast<KvInt64>(place), KvDb::kSeekFromStart);
  if (!bytes.empty()) stream->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
}

} // namespace

// The new pages must be on the disk before the head of the file leads to them.
void KvDwgSaver::updateFile(KvStreamBuf* stream) const {
  const KvUInt64 oldLength = stream->length();
  try {
    for (const KvDwgUpdate::Piece& piece : m_update.pieces) putAt(stream, piece.place, piece.bytes);
    stream->waitForDisk();
  } catch (...) {
    try { // the old drawing is complete; without the new pages, the next save can be in place again
      stream->seek(static_cast<KvInt64>(oldLength), KvDb::kSeekFromStart);
      stream->truncate();
    } catch (const KvError&) {
    }
    throw;
  }
  putAt(stream, 0, m_update.head);
  stream->waitForDisk();
  try { // The drawing is saved. A recovery must not take the old pages for new ones.
    constexpr KvUInt8 kNoPage[4] = {};
    for (const KvUInt64 place : m_update.givenUp) putAt(stream, place, kNoPage);
    stream->flush();
  } catch (const KvError&) {
  }
}

std::optional<KvDbSavedFile> KvDwgSaver::savedFile() {
  if (options().version != KvDb::kDHL_CURRENT || !m_update.canBeUpdated) return {};
  KvDbSavedFile file = m_saved;
  file.head = m_pOldFile ? m_update.head : m_file.front();
  file.length = m_pOldFile ? m_update.length : fileSize();
  file.gaps = m_update.gaps;
  return file;
}
