// Objects whose data from files is kept without interpreting it. KvDbUnread<Base> is the object, and
// KvDbUnreadImpl<Base> its implementation object. Base reads and writes the data that all objects or entities have;
// these classes keep the rest.
#pragma once

#include "Classes/UnreadData.h"
#include "DbDxfFiler.h"
#include "DbEntityExtensions.h"
#include "Entities/DbEntityImpl.h"
#include <algorithm>

// Groups of the common part of entities that few classes use for data of their own.
constexpr bool kvIsCommonGroup(int code) {
  constexpr int kCodes[] = {6, 8, 48, 60, 62, 67, 284, 347, 348, 370, 380, 390, 420, 430, 440};
  return std::ranges::find(kCodes, code) != std::end(kCodes);
}

// A list of values cannot change what is not interpreted. Throws unless the group contains no data of the object, as
// those that begin a list: its id (-1) and the name of its class (0).
inline void kvdbRefuseUnreadValue(const KvDbDxfFiler* filer, int code) {
  constexpr int kNoData[] = {5, 100, 410}; // the handle, a marker, the name of the layout
  if (filer->filerType() == KvDbFiler::kBagFiler && code > 0 && std::ranges::find(kNoData, code) == std::end(kNoData))
    throw KvError(eNotImplemented);
}

template<class Base> class KvDbUnreadImpl : public Base {
public:
  KvProxyStuff* getProxyStuff() override { return m_stuff ? &*m_stuff : nullptr; }
  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override {
    return m_stuff && kvdbUnreadFitsFile(*m_stuff, type, version);
  }
  KvProxyStuff& ownStuff() { return m_stuff ? *m_stuff : m_stuff.emplace(); }
  // Called for groups before the marker of the class, where an application appends new ones to a list.
  KvResult dxfReadData(KvDbDxfFiler* filer, int code, KvBinaryData* graphics) override {
    if (!this->isEntity() || !kvIsCommonGroup(code)) kvdbRefuseUnreadValue(filer, code);
    return Base::dxfReadData(filer, code, graphics);
  }
  // An application may also append new groups behind the extended data.
  void dxfInXData(KvDbDxfFiler* filer, bool clearFirst) override {
    Base::dxfInXData(filer, clearFirst);
    const bool isEndOfList = filer->filerType() == KvDbFiler::kBagFiler && !clearFirst;
    while (isEndOfList && !filer->atEndOfObject()) kvdbRefuseUnreadValue(filer, filer->nextItem());
  }

  std::optional<KvProxyStuff> m_stuff; // empty if the object was not read from a file
};

class KvDbUnreadEntityImpl : public KvDbUnreadImpl<KvDbEntityImpl> {
public:
  KvBinaryData createGrData(const KvDbEntity*, KvDb::DwgVersion) const override { return grData(); }
};

template<class Base, class Record> class KvDbUnread : public Base {
public:
  explicit KvDbUnread(Record* impl = new Record) : Base(impl) {}

  // When a DWG file is read or written, the loader or writer handles the remaining data of the object.
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = Base::dwgInFields(filer); failed != eOk) return failed;
    if (filer->isFile())
      record()->ownStuff().format = KvDb::kDwg;
    else if (filer->rdBool())
      kvdbDwgInUnread(filer, record()->ownStuff());
    else
      record()->m_stuff.reset();
    return eOk;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    Base::dwgOutFields(filer);
    if (filer->isFile()) return;
    filer->wrBool(record()->m_stuff.has_value());
    if (record()->m_stuff) kvdbDwgOutUnread(filer, *record()->m_stuff);
  }

  // Filers in memory need values instead of texts, so they only get the common groups.
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    if (const KvResult failed = Base::dxfInFields(filer); failed != eOk) return failed;
    keepGroups(filer, [](int) { return false; });
    return eOk;
  }
  void dxfOutFields(KvDbDxfFiler* filer) const override {
    Base::dxfOutFields(filer);
    if (filer->isFile() && record()->m_stuff) dxfOutUnread(filer, *record()->m_stuff);
  }

protected:
  using Impl = Record;
  Record* record() const { return implOf<Record>(this); }

  // Keeps all groups up to the extended data, except those for which `takes` returns true after reading them.
  template<class Takes> void keepGroups(KvDbDxfFiler* filer, Takes takes) {
    if (filer->isFile()) kvdbBeginUnreadGroups(filer, record()->ownStuff());
    while (!filer->atEndOfObject() && !filer->atExtendedData()) {
      const int code = filer->nextItem();
      if (takes(code)) continue;
      filer->isFile() ? kvdbKeepUnreadGroup(filer, code, record()->ownStuff()) : kvdbRefuseUnreadValue(filer, code);
    }
  }
  virtual void dxfOutUnread(KvDbDxfFiler* filer, const KvProxyStuff& stuff) const {
    if (stuff.format != KvDb::kDxf) throw KvError(eNotApplicable); // not called, as fitsFile returns false
    for (const KvUnreadGroup& group : kvdbUnreadGroups(stuff)) group.dxfOut(filer);
  }
};

template<class Base, class Record = KvDbUnreadEntityImpl> class KvDbUnreadEntity : public KvDbUnread<Base, Record> {
public:
  using KvDbUnread<Base, Record>::KvDbUnread;

  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override {
    this->assertWriteEnabled();
    this->keepGroups(filer, [&](int code) {
      const bool isCommon = takeCommonGroup(filer, code);
      const bool isOwner = code == 330 && filer->isFile() && this->record()->m_stuff->data.isEmpty();
      // existing markers would conflict with those that are added
      return isCommon || isOwner || code == 5 || code == 100;
    });
    return eOk;
  }

protected:
  virtual bool isOwnGroup(int) const { return false; } // a common group that the class uses for data of its own
  // Returns false, without reading the group, if it belongs to the data of the class.
  bool takeCommonGroup(KvDbDxfFiler* filer, int code) {
    return kvIsCommonGroup(code) && !isOwnGroup(code) && this->record()->dxfReadData(filer, code, nullptr) == eOk;
  }
  bool subWorldDraw(KvGiWorldDraw* draw) const override { // draws nothing unless an extension can draw stored graphics
    return KvDbEntityWithGrDataPE::cast(this).isNull() || Base::subWorldDraw(draw);
  }
  KvResult subGetGeomExtents(KvGeExtents3d&) const override { return eInvalidExtents; }
  KvResult subTransformBy(const KvGeMatrix3d&) override { return eNotImplemented; }
};

// Replaces KV_DB_DEFINE_OBJECT for a class whose implementation object derives from KvDbUnreadImpl.
#define KV_DB_DEFINE_UNREAD_OBJECT(X, Parent)                                                                          \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                                 \
  KV_DEFINE_CLASS_MEMBERS(X, Parent, (new KvDbUnread<X, Impl>), X::pseudoConstructor)
