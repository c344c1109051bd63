// For tests of undo: a drawing whose undo storage can fail, and an object that writes both full and partial undo
// records.
#pragma once

#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbUndoFiler.h"
#include "HostServices.h"
#include "KvMemoryStreamImpl.h"
#include "PagesInMemory.h"
#include <functional>

class Disk : public KvMemoryStreamImpl<KvStreamBuf> { // the stream in which an application stores the current undo step
public:
  Disk() : KvMemoryStreamImpl<KvStreamBuf>(64) {}
  // Both hooks run before any bytes move, so one that throws leaves the stream as it was. They are
  // static: they act on every Disk and stay in force until a test puts a harmless function back.
  // An empty std::function would not do, since calling it throws.
  static inline std::function<void()> onWrite = [] {}, onRead = [] {};
  void getBytes(void* buffer, KvUInt32 n) override {
    onRead();
    KvMemoryStreamImpl<KvStreamBuf>::getBytes(buffer, n);
  }
  void putBytes(const void* buffer, KvUInt32 n) override {
    onWrite();
    KvMemoryStreamImpl<KvStreamBuf>::putBytes(buffer, n);
  }
};

// A partial record holds the class, the number of the change and, where needed, the old value.
// Undoing calls the ordinary setters, which record the opposite change in turn. For example,
// addPoint(5) records 2; undoing it calls dropPoint, which records 3 and the value 5, enough to
// add the point again.
class Shape : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Shape);
  const std::vector<double>& points() const { return m_points; }
  // Only this call records, so a reference kept into a later undo step would change the points
  // unnoticed.
  std::vector<double>& changePoints() { // undo stores the whole object
    assertWriteEnabled();
    return m_points;
  }
  KvInt32 colour() const { return m_colour; }
  void setColour(KvInt32 colour) { // undo stores only the old colour
    // The old colour must be written before it is overwritten.
    if (KvDbDwgFiler* undo = record(1)) undo->wrInt32(m_colour);
    m_colour = colour;
  }
  void addPoint(double point) { // undo removes the last point
    // No value is needed, because the point to remove is the last one.
    record(2);
    m_points.push_back(point);
  }
  // There must be a point: back() and pop_back() are undefined on an empty vector.
  void dropPoint() {
    if (KvDbDwgFiler* undo = record(3)) undo->wrDouble(m_points.back());
    m_points.pop_back();
  }
  // Reads in the order in which record() and the setters write. Records of other classes go to the
  // base class.
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override {
    if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
    switch (filer->rdInt16()) {
    case 1: return setColour(filer->rdInt32());
    case 2: return m_points.empty() ? throw KvError(L"no point to take away") : dropPoint();
    case 3: return addPoint(filer->rdDouble());
    default: ADD_FAILURE();
    }
  }
  // The order must match dwgOutFields: colour, number of points, points. Resizing also drops
  // points that the object had before.
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
    m_colour = filer->rdInt32();
    m_points.resize(static_cast<size_t>(filer->rdInt32()));
    for (double& point : m_points) point = filer->rdDouble();
    return eOk;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbObject::dwgOutFields(filer);
    filer->wrInt32(m_colour);
    filer->wrInt32(static_cast<KvInt32>(m_points.size()));
    for (const double point : m_points) filer->wrDouble(point);
  }

  KvResult refusal = eOk; // returned by erase

protected:
  KvResult subErase(bool) override { return refusal; }

private:
  // The first argument keeps the whole object out of the undo data, since the caller writes just
  // the change. Returns null if nothing is being recorded; the caller then changes the object
  // without writing an old value.
  KvDbDwgFiler* record(KvInt16 change) {
    assertWriteEnabled(false, true);
    auto* undo = static_cast<KvDbUndoFiler*>(undoFiler());
    if (!undo) return nullptr;
    undo->wrClass(desc());
    undo->wrInt16(change);
    return undo;
  }
  std::vector<double> m_points;
  KvInt32 m_colour = 0;
};
using ShapePtr = KvSmartPtr<Shape>;

class UndoHost : public KvTestHost {
protected:
  UndoHost() { Shape::rxInit(); }
  // The drawing goes first because it may still hold shapes, whose class must stay registered
  // until they are gone. The last call resets a global switch, so that the next test does not
  // inherit it.
  ~UndoHost() override {
    database.release();
    Shape::rxUninit();
    kvdbSetDiffUndoEnabled(false);
  }
  void createDrawing(size_t stepsKept) { // number of steps that the undo controller keeps; 0 means no controller
    services.stepsKept = stepsKept;
    database = services.createDatabase(false);
    database->disableUndoRecording(false);
  }
  KvDbObjectId add(std::vector<double> points = {}) {
    const ShapePtr shape = Shape::createObject();
    // Set before the shape joins the drawing, so the points belong to the added object and are not
    // a change to it.
    shape->changePoints() = std::move(points);
    return database->addKvDbObject(shape);
  }
  // The second argument opens erased shapes too, such as one whose adding was undone.
  static ShapePtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode, true);
  }

  struct Services : WithPages<HostServices> {
    KvSmartPtr<KvStreamBuf> newUndoStream() override {
      if (stepsKept == 0) return nullptr;
      return KvRxObjectImpl<Disk, KvStreamBuf>::createObject();
    }
  };
  // Declared before the drawing and therefore destroyed after it.
  KvStaticRxObject<Services> services;
  KvDbDatabasePtr database;
};
