// What a recovery does about records whose surroundings in the file are lost.
#include "DxfLoader.h"

#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockTable.h"
#include "DbObjectName.h"
#include "Objects/ReferenceCheck.h"
#include "DbHostAppServices.h"

// Hands the groups of one record to `look`, from the one behind its group 0 up to the next group
// 0, until `look` returns true. It reads through m_lines, so the place of m_filer does not move.
// If no group 0 stands at `record`, `look` is not called at all. After a KvError, callers keep
// what they have gathered so far.
template<class Look> void KvDxfFileLoader::lookAt(size_t record, Look look) const {
  KvDxfGroup group;
  try {
    for (bool goesOn = m_lines.read(record, m_lines.end(), group) && group.code == 0; goesOn;)
      goesOn = m_lines.read(group.end, m_lines.end(), group) && group.code != 0 && !look(group);
  } catch (const KvError&) { // damage, which is reported when the record is read
  }
}

KvString KvDxfFileLoader::nameOfRecordAt(size_t place) const {
  KvUInt64 handle = 0;
  lookAt(place, [&](const KvDxfGroup& group) {
    // Dimension styles have their handle in group 105 instead of 5.
    return (group.code == 5 || group.code == 105) && KvDxfLines::isHandle(group.word(), handle);
  });
  return handle ? kvDbGetHandleName(handle) : KvString();
}

// The owner is named before the first subclass marker, but not in the lists of reactors.
KvUInt64 KvDxfFileLoader::ownerNamedAt(size_t record) const {
  KvUInt64 handle = 0;
  bool isInList = false;
  lookAt(record, [&](const KvDxfGroup& group) {
    // Given 102 "{ACAD_REACTORS", 330 1F, 102 "}", 330 2A, the 1F is passed over and 2A is
    // returned. If a group 100 or the end of the record comes first, the result stays 0.
    if (group.code == 102) isInList = group.word().starts_with('{');
    return group.code == 100 || (group.code == 330 && !isInList && KvDxfLines::isHandle(group.word(), handle));
  });
  return handle;
}

// --- blocks

KvDxfFileLoader::BlockEnd KvDxfFileLoader::endOfBlock(KvUInt64 blockRecord) const {
  KvDxfGroup group;
  try {
    // Whichever of ENDBLK, BLOCK and ENDSEC comes first decides. An ENDBLK that names another
    // owner means that this block has lost its own end. ENDSEC is told apart, since then no
    // further block follows in the section.
    for (size_t place = m_filer.tell(); m_lines.read(place, m_lines.end(), group); place = group.end)
      if (group.is(0, "ENDBLK"))
        return ownerNamedAt(group.begin) == blockRecord ? kOwn : kLost;
      else if (group.is(0, "BLOCK") || group.is(0, "ENDSEC"))
        return group.is(0, "ENDSEC") ? kLostWithSection : kLost;
  } catch (const KvError&) { // a part of the block is lost, perhaps with its end
  }
  return kLost;
}

// Creates the table records that are lost, with their handles, since other objects may refer to them.
void KvDxfFileLoader::recoverBlockRecords() {
  const auto forEach = [this](std::string_view name, std::string_view section, const auto& recover) {
    for (const KvDxfOutline::Part& part : m_outline.sections)
      if (part.name == section)
        m_lines.anyRecord(part.stretch.begin, part.stretch.end, [&](const KvDxfGroup& record) {
          if (record.word() == name) recover(record.begin);
          return false;
        });
  };
  // Blocks go before layouts because BLOCK states the real name, while a layout can only suggest
  // the name of a space. A record that gets its name here is left alone by the second pass.
  forEach("BLOCK", "BLOCKS", [this](size_t block) {
    KvString name;
    // The comma expression yields true whatever the text is, so the walk ends at the first group
    // 2.
    lookAt(block, [&](const KvDxfGroup& group) { return group.code == 2 && (name = m_filer.textOf(group), true); });
    recoverBlockRecord(ownerNamedAt(block), name);
  });
  forEach("LAYOUT", "OBJECTS", [this](size_t layout) {
    KvString name;
    KvUInt64 block = 0;
    bool isOwn = false; // the groups before are those of its plot settings
    lookAt(layout, [&](const KvDxfGroup& group) {
      // A 330 ahead of this marker, such as the one for the owner of the layout, must not be taken
      // for the block.
      isOwn |= group.is(100, "AcDbLayout");
      if (isOwn && group.code == 1) name = m_filer.textOf(group);
      return isOwn && group.code == 330 && KvDxfLines::isHandle(group.word(), block);
    });
    recoverBlockRecord(block, name == L"Model" ? KvString(modelSpaceStr) : freePaperSpaceName());
  });
}

KvString KvDxfFileLoader::freePaperSpaceName() {
  const KvDbBlockTablePtr table = database()->getBlockTableId().safeOpenObject();
  // The bare name is tried first, then the name with a number. The counter outlives the call, so
  // with m_nextPaperSpace at 3 the next candidates end in 3, 4 and so on, and numbers tried
  // earlier are not tried again.
  KvString name = paperSpaceStr;
  while (table->has(name)) name = paperSpaceStr + KvString().format(L"%d", m_nextPaperSpace++);
  return name;
}

void KvDxfFileLoader::recoverBlockRecord(KvUInt64 handle, const KvString& name) {
  const KvDbBlockTablePtr table = database()->getBlockTableId().safeOpenObject(KvDb::kForWrite);
  // An intact record ends here too, as its name is already in the table.
  if (handle == 0 || name.isEmpty() || table->has(name)) return;
  // An id is obtained even if no object has this handle yet; isValid tells whether there is one.
  const KvDbObjectId id = database()->getKvDbObjectId(handle, true);
  if (!id.isValid())
    addBlock(id, name);
  else if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
           !block.isNull() && block->getName() == kvDbGenerateName(id, database()->appServices()))
    renameBlock(id, name); // it has lost its name
}

void KvDxfFileLoader::addBlock(const KvDbObjectId& id, const KvString& name) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  implOf<KvDbBlockTableRecordImpl>(block)->setNameFromDXF(name, getDwgVer());
  // The object has to be bound to its id before the id can be opened below, where the record
  // enters the table.
  bind(block, id);
  markClosed(block);
  composeLater(id);
  KvDbBlockTablePtr(database()->getBlockTableId().safeOpenObject(KvDb::kForWrite))
      ->add(KvDbBlockTableRecordPtr(id.safeOpenObject(KvDb::kForWrite)));
  damaged(KvError(L"The table record of the block is lost"), kvDbGetObjectIdName(id), msgReplaced);
}

void KvDxfFileLoader::renameBlock(const KvDbObjectId& id, const KvString& name) {
  const KvDbBlockTableRecordPtr block = id.safeOpenObject(KvDb::kForWrite);
  implOf<KvDbBlockTableRecordImpl>(block)->setNameFromDXF(name, getDwgVer());
  auto* table = implOf<KvDbBlockTableImpl>(KvDbBlockTablePtr(database()->getBlockTableId().safeOpenObject()));
  // The table also knows model and paper space by their ids, so a record that turns out to be one
  // of them has to be entered there as well as renamed.
  if (const auto space = KvDbBlockTableImpl::spaceNamed(name); space != KvDbBlockTableImpl::kNoSpace) {
    table->setSpace(space, id);
    table->idsTranslated(); // spaces are not in the list
  }
  damaged(KvError(L"The table record of the block has lost its name"), kvDbGetObjectIdName(id), msgCorrected);
}

KvDbObjectId KvDxfFileLoader::blockWithHandle(KvUInt64 handle) const {
  const KvDbObjectId id = handle ? database()->getKvDbObjectId(handle) : KvDbObjectId();
  return kvdbRefersTo(id, KvDbBlockTableRecord::desc()) ? id : KvDbObjectId();
}

void KvDxfFileLoader::recoverEntity(const KvDbObjectId& surrounding) {
  const bool hasEntities = m_outline.has("ENTITIES");
  // The owner that the entity names itself wins over its surroundings. The surrounding block is
  // trusted after damage only if the file has an ENTITIES section; without one, the entity may
  // have belonged to that section, so it is read with a null block. What is left goes to a
  // substitute block.
  if (const KvDbObjectId block = blockWithHandle(ownerNamedAt(m_filer.tell())); !block.isNull())
    readEntity(block);
  else if (!surrounding.isNull() && (hasEntities || !m_isAfterDamage))
    readEntity(surrounding);
  else if (!hasEntities)
    readEntity(KvDbObjectId());
  else
    readEntity(blockWithoutBegin());
}

void KvDxfFileLoader::recoverBetweenBlocks() {
  // The exchange limits the report to the first stray record for as long as the flag stays set.
  if (!std::exchange(m_isBetweenBlocks, true)) damaged(m_lines.errorAt(m_filer.tell(), L"BLOCK is missing"));
  if (!m_filer.peek().is(0, "ENDBLK")) return recoverEntity(KvDbObjectId());
  // Emptying the member closes the substitute block, so stray entities behind this ENDBLK get a
  // new one. The id is null if no entity needed a block.
  takeBlockEnd(std::exchange(m_blockWithoutBegin, {}));
}

KvDbObjectId KvDxfFileLoader::blockWithoutBegin() {
  if (m_blockWithoutBegin.isNull()) {
    // The next free handle serves as that of the block, and the name is generated from the id, so
    // the id must be set first. Later calls return the same block until recoverBetweenBlocks takes
    // it away.
    m_blockWithoutBegin = database()->getKvDbObjectId(database()->handseed(), true);
    addBlock(m_blockWithoutBegin, kvDbGenerateName(m_blockWithoutBegin, database()->appServices()));
  }
  return m_blockWithoutBegin;
}

void KvDxfFileLoader::skipOrphan() {
  // The report has to come before the skip, since its position and name are those of the record at
  // tell().
  damaged(m_lines.errorAt(m_filer.tell(), L"the owner of the record is lost"), nameOfRecordAt(m_filer.tell()));
  m_filer.skipNextRecord();
}
