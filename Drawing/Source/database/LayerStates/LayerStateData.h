// KvLayerStateData: the content of a layer state. An xrecord contains it in this order:
//
//   91 mask, 301 description, 290 whether it was saved for a viewport, 302 name of the current layer; then for each
//   layer 330 layer, 90 flags, 62 colour index, 370 lineweight, 331 linetype, 1 plot style, 92 true colour, 300 name of
//   the colour, 440 transparency
//
// Files with a single state contain names: 8 instead of 330, 6 instead of 331, and 2 instead of 1. Other programs may
// do the same in drawings, and leave out values; these are neither restored nor compared.
#pragma once

#include "CmColor.h"
#include "DbObjectId.h"
#include "DbTypes.h"
#include "KvString.h"
#include <set>
#include <vector>

class KvDbDatabase;
class KvDbDxfFiler;
class KvDbLayerTableRecord;
class KvDbViewport;
class KvDbXrecord;

// A layer or a linetype: its id or, in files, its name.
struct KvRecordRef {
  KvDbObjectId id;
  KvString text;
  KvString name() const; // empty if the object is not a table record
  bool isSame(const KvRecordRef& other) const { return id == other.id && !id.isNull() ? true : name() == other.name(); }
  // Returns the record of the table with the id or else with the name; null if there is none.
  KvDbObjectId findIn(const KvDbObjectId& table) const;
};

struct KvLayerStateEntry {
  enum Flags : KvUInt32 {
    kLayerOff = 1,
    kLayerFrozen = 2,
    kLayerLocked = 4,
    kLayerPlottable = 8,
    kLayerNewViewportFrozen = 16,
    kLayerViewportFrozen = 32
  };
  enum Value : KvUInt32 { kFlags = 1, kColor = 2, kLineWeight = 4, kLinetype = 8, kPlotStyle = 16, kTransparency = 32 };

  KvLayerStateEntry() = default;
  // With a viewport, captures the properties that the layer has there.
  KvLayerStateEntry(const KvDbLayerTableRecord* layer, const KvDbViewport* viewport);
  bool read(KvDbDxfFiler* filer); // false if the next layer follows at once: then this is no entry
  void write(KvDbDxfFiler* filer) const;
  bool matches(const KvLayerStateEntry& present) const; // compares the values that this entry has

  KvRecordRef layer;
  KvUInt32 values = 0; // those that the entry has
  KvUInt32 flags = 0;
  KvCmColor color;
  KvDb::LineWeight lineWeight = KvDb::kLineWeightDefault;
  KvRecordRef linetype;
  KvString plotStyle;
  KvCmTransparency transparency;
};

struct KvLayerStateData {
  static bool isLayer(int groupCode) { return groupCode == 8 || groupCode == 330; }
  void capture(const KvDbDatabase* database, int mask, const KvDbViewport* viewport);
  void read(KvDbDxfFiler* filer);
  void write(KvDbDxfFiler* filer) const;
  void readFrom(const KvDbObjectId& xrecord);
  void writeTo(KvDbXrecord* xrecord) const; // replaces its items

  bool matchesDrawing(const KvDbDatabase* database, const KvDbViewport* viewport) const;
  // Changes only what differs. The mask -1 stands for the stored one. Returns the names of the linetypes that the
  // drawing lacks: their layers become continuous.
  std::set<KvString> apply(KvDbDatabase* database, int mask, KvDbViewport* viewport, int restoreFlags) const;
  void addMissingLayers(KvDbDatabase* database) const; // except for those of xrefs, such as "Site|Walls"

  int mask = -1;
  KvString description;
  bool hasViewportData = false;
  KvString currentLayer; // empty if it is not stored
  std::vector<KvLayerStateEntry> layers;
};
