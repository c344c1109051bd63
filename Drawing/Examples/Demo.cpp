// The first steps with the library: start it, run one chapter after the other, and stop it.
#include "Chapters.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"

// The services that drawings need from the application. Override the functions that you want to change.
class MyServices : public KvDbHostAppServices {
public:
  using KvDbHostAppServices::warning;
  void warning(const char*, const KvString& text) override { std::printf("Warning: %s\n", text.toUtf8().c_str()); }
};

constexpr struct {
  const char* title;
  void (*show)(KvDbHostAppServices&);
} kChapters[] = {
    {"Layers and named objects", showTables},
    {"Visual styles and materials", showVisuals},
    {"Undo and redo", showUndo},
    {"Views and coordinate systems", showViews},
    {"Blocks, where entities live", showBlocks},
    {"Scales", showScales},
    {"A tag with the right size at every scale", showAnnotations},
    {"Viewports on a sheet", showViewports},
    {"A new drawing, its sheets and a page setup", showLayouts},
    {"An entity of the host's own", showOwnEntity},
    {"Polylines, arcs and texts", showShapes},
    {"Blocks: a plan with doors", showDoors},
    {"Clips: one room of a house", showClips},
    {"Copies: a door goes into another plan", showCopies},
    {"Units, linetype files and a title", showUnits},
    {"Settings by name", showSettings},
    {"DXF files", showDxfFiles},
    {"DWG files", showDwgFiles},
    {"Saving only what has changed", showSavingInPlace},
    {"External references: a site in a plan", showXrefs},
    {"Editing in place: a door changes where it stands", showEditInPlace},
    {"Drawing: every line, with its colour, width and dashes", showLines},
    {"Pictures: a plan in a web browser", showPictures},
    {"Selection: windows, filters and a click on the paper", showSelection},
    {"Windows and plots: a sheet on the screen and on paper", showWindows},
    {"Layer states: a plan is switched between two of them, and a filter picks layers", showLayerStates},
    {"Audits: a plan is examined and repaired", showAudits},
    {"Pages: a plan that is larger than memory", showPages},
    {"Places: where a door lies on the earth", showPlaces},
};

void useTheLibrary() {
  KvStaticRxObject<MyServices> services; // must outlive its drawings
  std::printf("%s %s started.\n", services.program().toUtf8().c_str(), services.versionString().toUtf8().c_str());
  for (const auto& chapter : kChapters) {
    std::printf("\n== %s\n", chapter.title);
    chapter.show(services);
  }
}

int main() {
  KvRxStdServices system; // derive your own class to change how files are opened, or the texts of messages
  kvInitializeDbCore(&system);
  useTheLibrary();
  kvUninitializeDbCore();
  std::printf("Stopped.\n");
}
