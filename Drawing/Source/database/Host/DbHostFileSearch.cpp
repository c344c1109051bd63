// Searching for files that drawings refer to. Paths use "\" as in drawings, on all systems.
#include "DbHostAppServices.h"

#include "DbDatabase.h"
#include "Gi/KvFont.h"
#include "KvPath.h"
#include "KvRxDynamicLinker.h"
#include "KvToolKit.h"
#include <vector>

namespace {

using Hint = KvDbBaseHostAppServices::FindFileHint;

bool isAccessible(const KvString& path) { return kvSystemServices()->isFileAccessible(path, Kvg::kFileRead); }

// The functions below look only for backslashes, so paths must be converted before they are taken
// apart.
KvString withBackslashes(KvString path) {
  path.replace(L'/', L'\\');
  return path;
}
// Without a backslash reverseFind gives -1, so the result is 0 and the folder is empty. For
// "a\b.dwg" it is 2.
int endOfFolder(const KvString& path) { return path.reverseFind(L'\\') + 1; }
// "txt.shx" has such an extension, "a.ps" has not.
bool hasThreeLetterExtension(const KvString& name) { return name.getLength() >= 4 && name.right(4)[0] == L'.'; }

bool endsWithOneOf(const KvString& name, std::initializer_list<const KvChar*> extensions) {
  // The extensions to compare must therefore be in capitals and have four characters with the dot.
  const KvString extension = name.right(4).makeUpper();
  for (const KvChar* one : extensions)
    if (extension == one) return true;
  return false;
}

bool isBesideDrawing(Hint hint) { // images, drawings, underlays and other files of one drawing
  // The comparison of ranges requires the hints for underlays to be consecutive in the
  // enumeration.
  return hint == Hint::kAnyFile || hint == Hint::kEmbeddedImageFile || hint == Hint::kXRefDrawing ||
         (hint >= Hint::kFirstUnderlayFile && hint <= Hint::kLastUnderlayFile);
}

// Fonts, patterns and linetypes can lie there too, but not outline fonts.
bool canBeBesideDrawing(Hint hint, const KvString& name) {
  const bool isSupportFile = hint == Hint::kFontFile || hint == Hint::kCompiledShapeFile || hint == Hint::kPatternFile;
  return isBesideDrawing(hint) || (isSupportFile && !KvFont::isTrueTypeFile(name));
}

// The current folder comes after that of the drawing: it may be that of another project with files of the same names.
KvString findForDrawing(const KvString& folder, const KvString& name, const KvString& bareName, Hint hint) {
  struct Place {
    KvString path;
    bool isBeside;
  } beside{folder + name, true};
  Kvg::adjustPath(beside.path, false);
  std::vector<Place> places{{name, false}};
  const bool hasDrive = name.find(L':') >= 0, isRelative = !hasDrive && name.find(L'\\') != 0;
  // With the folder "C:\p\", the name "img\a.png" is tried as "C:\p\img\a.png", "img\a.png",
  // "C:\p\a.png" and "a.png", in this order. A name that starts with a backslash is tried
  // unchanged first, and one with a drive is not appended to the folder.
  if (!hasDrive) places.insert(isRelative ? places.begin() : places.end(), beside);
  if (name != bareName) places.insert(places.end(), {{folder + bareName, true}, {bareName, false}});
  for (const Place& place : places) {
    if (isAccessible(place.path)) return place.path;
    // A reference to a drawing may lack the extension, but it is completed only in the folder of
    // the drawing.
    const KvString drawing = place.path + L".dwg";
    if (place.isBeside && hint == Hint::kXRefDrawing && isAccessible(drawing)) return drawing;
  }
  return KvString();
}

// Searches the folders in the environment variable ACAD, which are separated by semicolons.
KvString findInSupportFolders(KvDbBaseHostAppServices& services, const KvString& name) {
  KvString folders;
  if (services.getEnv(L"ACAD", folders) != eOk || folders.isEmpty()) return KvString();
  // For "A;B" the first pass takes "A". The second finds no semicolon, so end is -1, which takes
  // the rest, "B", and ends the loop.
  for (int from = 0, end = 0; end >= 0; from = end + 1) {
    end = folders.find(L';', from);
    KvString path = end < 0 ? folders.mid(from) : folders.mid(from, end - from);
    if (path.right(1) != L"\\") path += L'\\';
    path += name;
    if (isAccessible(path)) return path;
  }
  return KvString();
}

KvString findSystemFont(const KvString& name) {
  const KvString fileName = KvFont::isTrueTypeFile(name) ? name : name + L".ttf";
  for (const KvString& folder : kvSystemFontFolders()) {
    const KvString path = withBackslashes(folder) + fileName;
    if (isAccessible(path)) return path;
  }
  return KvString();
}

} // namespace

KvString KvDbHostAppServices::findFile(const KvString& file, KvRxObject* db, FindFileHint hint) {
  if (!kvSystemServices()) throw KvError(eNotInitialized);
  KvString name = withBackslashes(file);
  // Done before the search, so that a shape file "txt" is looked for as "txt.shx" from the start.
  if (!hasThreeLetterExtension(name)) {
    if (hint == kTrueTypeFontFile) name += L".ttf";
    if (hint == kCompiledShapeFile) name += L".shx";
  }
  KvString bareName = name.mid(endOfFolder(name));
  const KvDbDatabasePtr drawing = KvDbDatabase::cast(db);
  const KvString drawingPath = drawing.isNull() ? KvString() : withBackslashes(drawing->getFilename()),
                 drawingFolder = drawingPath.left(endOfFolder(drawingPath));
  if (!drawing.isNull() && canBeBesideDrawing(hint, name)) {
    const KvString path = findForDrawing(drawingFolder, name, bareName, hint);
    // For files that belong to one drawing the search ends here, even without a result. Fonts,
    // patterns and linetypes go on to the support folders.
    if (!path.isEmpty() || isBesideDrawing(hint)) return path;
  } else {
    for (const KvString& path : {name, bareName})
      if (isAccessible(path)) return path;
  }

  if (hint == kFontFile || hint == kCompiledShapeFile || hint == kTrueTypeFontFile || hint == kPatternFile) {
    // From here on the name counts for more than the hint: "arial.ttf" is treated as an outline
    // font even if it was requested as kFontFile, and a name without a known extension gets
    // ".shx".
    if (KvFont::isTrueTypeFile(bareName))
      hint = kTrueTypeFontFile;
    else if (!endsWithOneOf(bareName, {L".SHX", L".PAT", L".LIN"}))
      bareName += L".shx";
    KvString path = findInSupportFolders(*this, bareName);
    // The drawing's folder is tried again because bareName may have gained an extension since the
    // first search.
    if (path.isEmpty() && hint != kTrueTypeFontFile && !drawing.isNull() && isAccessible(drawingFolder + bareName))
      path = drawingFolder + bareName;
    if (path.isEmpty() && (hint == kFontFile || hint == kTrueTypeFontFile)) path = findSystemFont(bareName);
    if (!path.isEmpty()) return path;
  }

  // The last resort is the folder of the library itself, searched by the bare name.
  const KvString libraryFolder = withBackslashes(kvrxDynamicLinker()->ownFolder());
  const bool isBesideLibrary = !libraryFolder.isEmpty() && isAccessible(libraryFolder + bareName);
  return isBesideLibrary ? libraryFolder + bareName : KvString();
}
