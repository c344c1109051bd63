// Colour and transparency of entities. The entity stores the value of its colour. If the colour comes from a colour
// book, the entity also refers to a colour object, whose value takes precedence.
#include "DbColor.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbEntityImpl.h"
#include "Objects/ReferenceCheck.h"

// Looks for the colour object first, then for the stored value, to which a saved key adds the
// names. If the object cannot be opened, the stored value still gives a usable colour.
KvCmColor KvDbEntityImpl::color() const {
  if (const KvDbColorPtr named = colorId().openObject(); !named.isNull()) return named->cmColor();
  KvCmColor plain;
  plain.setColor(m_entityColor.color());
  if (const KvString& key = rare().colorKey; !key.isEmpty()) plain.setNamesFromDictionaryKey(key);
  return plain;
}

KvUInt16 KvDbEntityImpl::colorIndex() const {
  const KvCmEntityColor& own = m_entityColor;
  // A true colour has no index of its own, so the closest entry of the index palette is returned.
  return own.isByColor() ? KvCmEntityColor::lookUpACI(own.red(), own.green(), own.blue()) : own.colorIndex();
}

// Finds the colour object for a key or creates it. The result is null if the key yields no colour
// name, if there is no database or dictionary, or if the entry cannot be used or created.
KvDbObjectId KvDbEntityImpl::colorIdForKey(const KvCmEntityColor& value, const KvString& key) const {
  KvCmColor named;
  named.setColor(value.color());
  named.setNamesFromDictionaryKey(key);
  if (!named.hasColorName() || !database()) return KvDbObjectId();
  const KvDbDictionaryPtr colors = KvDbDictionary::cast(database()->getColorDictionaryId(true).openObject());
  if (colors.isNull()) return KvDbObjectId();
  // An existing entry is returned whatever its colour is, so the caller has to compare the value.
  // An entry of another class gives null.
  if (const KvDbObjectId found = colors->getAt(key); !found.isNull())
    return KvDbColor::cast(found.openObject()).isNull() ? KvDbObjectId() : found;
  // New entries are made just for true colours, and only if the dictionary can be opened for
  // writing.
  if (!named.isByColor() || colors->upgradeOpen() != eOk) return KvDbObjectId();
  const KvDbColorPtr object = KvDbColor::createObject();
  object->setColor(named);
  return colors->setAt(key, object);
}

void KvDbEntityImpl::addToColorBook(const KvCmColor& color) const {
  if (color.hasColorName()) (void)colorIdForKey(color.entityColor(), color.getDictionaryKey());
}

void KvDbEntityImpl::linkColorToBook(const KvString& key) {
  if (!database()) {
    // The key waits here until setPropertiesFrom or a copy links it in a database. The id is
    // cleared directly because setColorId would also empty the key.
    ownRare().colorId.setNull();
    ownRare().colorKey = key;
    return;
  }
  const KvDbColorPtr object = colorIdForKey(m_entityColor, key).openObject();
  // The link is kept only if the values match, since the object takes precedence over the stored
  // value. If the entity has 255,0,0 and the entry 250,0,0, the entity keeps its red and loses the
  // link.
  setColorId(!object.isNull() && object->entityColor() == m_entityColor ? object->objectId() : KvDbObjectId());
}

KvCmColor KvDbEntity::color() const { return reading<Impl>(this)->color(); }
KvUInt16 KvDbEntity::colorIndex() const { return reading<Impl>(this)->colorIndex(); }
KvDbObjectId KvDbEntity::colorId() const { return reading<Impl>(this)->colorId(); }

KvCmEntityColor KvDbEntity::entityColor() const {
  const Impl* impl = reading<Impl>(this);
  // Opens the colour object just when there is an id, which spares plain colours the detour.
  return impl->colorId().isNull() ? impl->m_entityColor : impl->color().entityColor();
}

KvResult KvDbEntity::setColor(const KvCmColor& color, bool doSubents) {
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl::announceChange(this);
  implOf<Impl>(this)->addToColorBook(color);
  Impl* impl = writing<Impl>(this);
  impl->markGiven(Impl::kColorGiven);
  // The value must be stored before the link is made, because linkColorToBook compares the
  // dictionary entry with it.
  impl->m_entityColor = color.entityColor();
  if (color.hasColorName())
    impl->linkColorToBook(color.getDictionaryKey());
  else
    impl->setColorId(KvDbObjectId());
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setColor(color, false); });
  return eOk;
}

KvResult KvDbEntity::setColorIndex(KvUInt16 index, bool doSubents) {
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  // kACInone does not count as a choice, so setDatabaseDefaults can still apply the current
  // colour.
  if (index != KvCmEntityColor::kACInone) impl->markGiven(Impl::kColorGiven);
  impl->m_entityColor.setColorIndex(index);
  // A remaining colour object would take precedence over the new index.
  impl->setColorId(KvDbObjectId());
  impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { (void)subent->setColorIndex(index, false); });
  return eOk;
}

KvResult KvDbEntity::setColorId(KvDbObjectId id, bool doSubents) {
  assertWriteEnabled(false, false);
  id = kvdbCheckedReference(this, id, KvDbObject::desc());
  // Opened before the entity is written, so a bad id causes no partial change. A null id opens
  // nothing; it removes the link and keeps the stored value.
  const KvDbColorPtr named = id.isNull() ? nullptr : id.safeOpenObject();
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  // The entity keeps a copy of the value, which color() uses when the object can no longer be
  // opened.
  if (!named.isNull()) impl->m_entityColor = named->entityColor();
  impl->markGiven(Impl::kColorGiven);
  impl->setColorId(id);
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setColorId(id, false); });
  return eOk;
}

KvCmTransparency KvDbEntity::transparency() const { return reading<Impl>(this)->m_transparency; }

KvResult KvDbEntity::setTransparency(const KvCmTransparency& transparency, bool doSubents) {
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  impl->markGiven(Impl::kTransparencyGiven);
  impl->m_transparency = transparency;
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setTransparency(transparency, false); });
  return eOk;
}
