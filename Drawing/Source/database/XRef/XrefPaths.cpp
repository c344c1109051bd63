// Which file an xref shows, and the paths of xrefs that come from another drawing.
#include "DbBlockTableRecord.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Host/HostReports.h"
#include "KvPath.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "XrefSteps.h"
#include <algorithm>
#include <vector>

namespace {

// The drawing whose host application does the search may differ from the one handed over as the
// starting point, as in kvdbXrefPathIn, where the block can still sit in another drawing.
KvString findXrefFile(const KvString& path, KvDbDatabase* beside, const KvDbDatabase* host) {
  return kvdbHostOf(host).findFile(path, beside, KvDbBaseHostAppServices::kXRefDrawing);
}

// Gives a path backslashes throughout, because folderOf looks for the last backslash and would
// miss a slash.
KvString plainPath(KvString path) {
  path.replace(L'/', L'\\');
  Kvg::adjustPath(path, false);
  return path;
}

// Keeps the final backslash, so that a relative path can be appended directly: "C:\p\a.dwg" gives
// "C:\p\". A bare file name gives an empty folder.
KvString folderOf(const KvString& path) { return path.left(path.reverseFind(L'\\') + 1); }
KvString folderOf(const KvDbDatabase* drawing) { return folderOf(plainPath(drawing->getFilename())); }

// "a.dwg" and "..\a.dwg" are relative; "C:\a.dwg" and "\\server\a.dwg" are not.
bool isRelativeXrefPath(const KvString& path) { return path.find(L':') < 0 && path.findOneOf(L"\\/") != 0; }

KvString wantedPathOf(const KvDbBlockTableRecord* block) {
  return block->pathName().isEmpty() ? block->getName() : block->pathName();
}

// Where the file should be, whether it is there or not.
KvString placeOf(const KvString& path, const KvDbDatabase* drawing) {
  // With the drawing C:\p\host.dwg, "sub\a.dwg" gives C:\p\sub\a.dwg.
  return plainPath(isRelativeXrefPath(path) ? folderOf(drawing) + path : path);
}

bool haveSameContent(const KvString& path, const KvString& other) {
  const auto open = [](const KvString& each) {
    return kvSystemServices()->openFile(each, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  };
  const KvSmartPtr<KvStreamBuf> first = open(path), second = open(other);
  // Equal lengths let one counter serve both streams in the loop below.
  if (first->length() != second->length()) return false;
  constexpr KvUInt64 kMost = 1 << 16;
  std::vector<KvUInt8> ofFirst(kMost), ofSecond(kMost);
  for (KvUInt64 left = first->length(); left > 0;) {
    // A file of 150000 bytes is read as 65536, 65536 and 18928 bytes. The last round compares
    // count bytes, as the buffers still hold older data behind them.
    const auto count = static_cast<KvUInt32>(std::min(left, kMost));
    first->getBytes(ofFirst.data(), count);
    second->getBytes(ofSecond.data(), count);
    if (!std::equal(ofFirst.begin(), ofFirst.begin() + count, ofSecond.begin())) return false;
    left -= count;
  }
  return true;
}

} // namespace

KvString kvdbFileKeyOf(const KvString& path) { return plainPath(path).makeUpper(); }

KvString kvdbFindXrefFile(const KvDbBlockTableRecord* block) {
  return findXrefFile(wantedPathOf(block), block->database(), block->database());
}

// Compares where the files should be without looking for them, so it also answers for missing
// files.
bool kvdbHasSamePlace(const KvDbBlockTableRecord* block, const KvDbBlockTableRecord* other) {
  return placeOf(wantedPathOf(block), block->database()).iCompare(placeOf(wantedPathOf(other), other->database())) == 0;
}

bool kvdbIsSameXref(const KvDbBlockTableRecord* block, const KvDbBlockTableRecord* other) {
  if (!block->isFromExternalReference() || !other->isFromExternalReference()) return false;
  const KvString found = kvdbFindXrefFile(block), otherFound = kvdbFindXrefFile(other);
  const bool areFound = !found.isEmpty() && !otherFound.isEmpty();
  // Two found files decide the matter alone. If one is missing, the same place or the same written
  // path is enough.
  if (areFound) return kvdbFileKeyOf(found) == kvdbFileKeyOf(otherFound);
  return kvdbHasSamePlace(block, other) || kvdbFileKeyOf(wantedPathOf(block)) == kvdbFileKeyOf(wantedPathOf(other));
}

KvXrefPath kvdbXrefPathIn(KvDbDatabase* drawing, const KvDbBlockTableRecord* block) {
  const KvString path = wantedPathOf(block), folder = folderOf(drawing);
  const KvString found = findXrefFile(path, block->database(), drawing);
  if (!isRelativeXrefPath(path)) return {path, found};
  // In the same folder a relative path stays valid. A stored path whose file was found is still
  // worked out anew, since the search may have found it elsewhere.
  const bool areTogether = folderOf(block->database()).iCompare(folder) == 0;
  if (areTogether && (found.isEmpty() || block->pathName().isEmpty())) return {block->pathName(), found};

  const KvString place = found.isEmpty() ? placeOf(path, block->database()) : plainPath(found);
  const KvString itsFolder = folderOf(place);
  KvString way;
  const bool hasWay = Kvg::makeRelativePath(folder, itsFolder, way, false);
  // For C:\p\sub\x.dwg, itsFolder has 9 characters, so mid() leaves "x.dwg" to follow the way.
  // Without a relative way the full path is kept.
  const KvString moved = hasWay ? way + place.mid(itsFolder.getLength()) : found.isEmpty() ? place : found;
  if (!found.isEmpty()) return {moved, found};
  // The file was not found from the block's drawing, so the receiving drawing tries the moved path
  // and then the written one, which is kept if it finds a file.
  const KvString instead = findXrefFile(moved, drawing, drawing);
  const KvString beside = instead.isEmpty() ? findXrefFile(path, drawing, drawing) : KvString();
  return beside.isEmpty() ? KvXrefPath{moved, instead} : KvXrefPath{path, beside};
}

void kvdbWarnIfXrefShowsOther(const KvDbBlockTableRecord* used, const KvDbBlockTableRecord* wanted) {
  if (!used->isFromExternalReference() || !wanted->isFromExternalReference()) return;
  // A loaded xref shows the file it was loaded from, whatever a new search would find.
  const KvString shown = used->xrefDatabase() ? used->xrefDatabase()->getFilename() : kvdbFindXrefFile(used),
                 other = kvdbFindXrefFile(wanted);
  if (shown.isEmpty() || other.isEmpty() || kvdbFileKeyOf(shown) == kvdbFileKeyOf(other)) return;
  try {
    // Copies of one file in two folders need no warning. If reading fails, the files count as
    // different and the warning follows.
    if (haveSameContent(shown, other)) return;
  } catch (const KvError&) { // it cannot be read now
  }
  KvDbBaseHostAppServices& host = kvdbHostOf(used->database());
  host.warning(host.formatMessage(msgXrefShowsOther, used->getName(), shown, wanted->database()->getFilename(), other));
}
