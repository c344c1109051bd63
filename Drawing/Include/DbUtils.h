// KvDbUtils: conversion between table records or lineweights and the indexes that older files store for them, and small
// helpers for objects and lists of ids.
#pragma once

#include "DbObject.h"

class KvDbBlockReference;
class KvDbMlineStyle;
class KvDbSymbolTable;

class KvDbUtils {
public:
  // --- records of a symbol table by index, counted from 0. symbolTableRecordIndex throws KvError_InvalidKey if the
  // table has no such record. symbolTableRecordIdByIndex returns `defaultId` if the index is out of range.
  static long symbolTableRecordIndex(const KvDbSymbolTable* table, const KvDbObjectId& id);
  static long symbolTableRecordIndex(const KvDbSymbolTable* table, const KvString& name);
  static KvDbObjectId symbolTableRecordIdByIndex(const KvDbSymbolTable* table, long index,
                                                 const KvDbObjectId& defaultId);

  // --- layers, linetypes and plot styles of a drawing by index. layerIndexById and linetypeIndexById return -1 if the
  // table has no such record. layerIdByIndex and linetypeIdByIndex return `defaultId`, and plotstyleIdByIndex the
  // default plot style, if the index is out of range.
  static long layerIndexById(const KvDbObjectId& id, const KvDbDatabase* database);
  static long linetypeIndexById(const KvDbObjectId& id, const KvDbDatabase* database);
  static KvDbObjectId layerIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId);
  static KvDbObjectId linetypeIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId);
  static KvDbObjectId plotstyleIdByIndex(KvUInt32 index, const KvDbDatabase* database);

  static KvInt8 lineWeightIndex(KvDb::LineWeight weight);  // -1 if it is not a valid lineweight
  static KvDb::LineWeight lineWeightByIndex(KvInt8 index); // kLineWeightByLayer if the index is out of range

  // Appends the values to the object's extended data of "ACAD". If that would grow to 32 KB or more, the object stays
  // unchanged and a warning is sent to the application's services.
  static void appendAcadXData(KvDbObject* object, const KvResBufPtr& items);

  // Returns a new multiline style "Standard" with two lines at a distance of 1. Throws if the entity module is not
  // loaded.
  static KvSmartPtr<KvDbMlineStyle> createDefaultMlineStyle(const KvDbObjectId& linetypeId);

  // Appends an attribute to the block reference for each attribute definition of the block that is not constant.
  // Throws eNullObject if `reference` is null.
  static void appendAttributeToBlockRef(KvDbBlockReference* reference, const KvDbObjectId& blockId);

  static void stubPtrArrayToObjectIdsArray(const KvArray<KvDbStub*>& stubs, KvDbObjectIdArray& ids);
  static void objectIdsArrayToStubPtrArray(const KvDbObjectIdArray& ids, KvArray<KvDbStub*>& stubs);
};
