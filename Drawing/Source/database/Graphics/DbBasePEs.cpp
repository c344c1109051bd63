// Layers, styles, blocks, draw orders and long transactions for code that knows no database classes.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockReference.h"
#include "DbDwgClassMap.h"
#include "DbLayerTableRecord.h"
#include "DbLongTransaction.h"
#include "DbMaterial.h"
#include "DbRoot/KvDbBaseBlockPEs.h"
#include "DbRoot/KvDbBaseLayerPE.h"
#include "DbRoot/KvDbBaseLongTransactionPE.h"
#include "DbRoot/KvDbBaseStylePEs.h"
#include "DbSortentsTable.h"
#include "DbVisualStyle.h"
#include "Module/ClassTable.h"
#include "RxIterators.h"
#include "Styles/DbLinetypeTableRecordImpl.h"
#include "Views/ViewportData.h"

namespace {

using Object = KvRxObject;

// The calls for layers expect a layer. A null one is asserted and then answered with an empty
// name, false or no change.
class KvDbBaseLayerPEImpl : public KvDbBaseLayerPE {
  using Layer = KvDbLayerTableRecord;

  KvString name(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    return obj ? kvdbAs<Layer>(obj)->getName() : KvString();
  }
  bool isOff(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    // A null layer counts as on, and isFrozen likewise reports it as thawed, so neither answer
    // hides anything.
    return obj && kvdbAs<Layer>(obj)->isOff();
  }
  bool isFrozen(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    return obj && kvdbAs<Layer>(obj)->isFrozen();
  }
  void setIsOff(Object* obj, bool off) const override {
    KV_ASSERT_ONCE(obj);
    if (obj) KvUpgraded<Layer>(obj)->setIsOff(off);
  }
  void setIsFrozen(Object* obj, bool frozen) const override {
    KV_ASSERT_ONCE(obj);
    if (obj) KvUpgraded<Layer>(obj)->setIsFrozen(frozen);
  }
  bool getLineType(const Object* obj, KvGiLinetype& linetype) const override {
    KV_ASSERT_ONCE(obj);
    if (!obj) return false;
    // The result of the cast is tested because the layer's linetype may not open. The record is
    // then null and the caller gets false.
    const auto record = KvDbLinetypeTableRecord::cast(kvdbAs<Layer>(obj)->linetypeObjectId().openObject());
    // The output is overwritten on failure too, so no pattern of an earlier call survives in it.
    // This method applies no factor and sets no ByLayer or ByBlock flag, as
    // KvDbDatabasePE::getLineTypeById does.
    linetype = record.isNull() ? KvGiLinetype() : KvDbLinetypeTableRecordImpl::pattern(record);
    return !record.isNull();
  }
};

class KvDbBaseLinetypePEImpl : public KvDbBaseLinetypePE {
  KvString name(const Object* obj) const override {
    const KvDbLinetypeTableRecordPtr pLt = KvDbLinetypeTableRecord::cast(obj);
    // The assertion tests the result of the cast, not the argument, so it covers a null object as
    // well as one of another class. Both give an empty name.
    KV_ASSERT_ONCE(pLt);
    return pLt.isNull() ? KvString() : pLt->getName();
  }
};

class KvDbBaseMaterialPEImpl : public KvDbBaseMaterialPE {
  KvString name(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    return obj ? kvdbAs<KvDbMaterial>(obj)->name() : KvString();
  }
  bool isDefault(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    if (!obj) return false;
    const KvDbMaterialPtr material = kvdbAs<KvDbMaterial>(obj);
    const KvDbObjectId id = material->objectId();
    const KvDbDatabase* drawing = material->database();
    // A material outside a drawing has no database to compare with. A null id is excluded because
    // it would equal any of the three ids that is itself null, and the material would pass for a
    // default one.
    return drawing && !id.isNull() &&
           (id == drawing->byBlockMaterialId() || id == drawing->byLayerMaterialId() ||
            id == drawing->globalMaterialId());
  }
};

class KvDbBaseVisualStylePEImpl : public KvDbBaseVisualStylePE {
  KvString name(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    KvString name;
    // The style writes its name into the argument, which stays empty if there is no style.
    if (obj) kvdbAs<KvDbVisualStyle>(obj)->name(name);
    return name;
  }
  bool isInternal(const Object* obj) const override {
    KV_ASSERT_ONCE(obj);
    return obj && kvdbAs<KvDbVisualStyle>(obj)->isInternalUseOnly();
  }
};

// Unlike the classes for layers and styles above, this one tests nothing for null: callers must
// pass a block table record. The same holds for the classes below, which must get a block
// reference, a draw order or a long transaction.
class KvDbBaseBlockPEImpl : public KvDbBaseBlockPE {
  static KvDbBlockTableRecordPtr as(const Object* block) { return kvdbAs<KvDbBlockTableRecord>(block); }

  bool hasChanged(const Object* block) const override {
    // The state is kept by the implementation object, not by the public class. It is only read
    // here: asking does not reset it, so a second call can still report the change.
    return reading<KvDbBlockTableRecordImpl>(as(block).get())->hasState(KvDbBlockTableRecordImpl::kReferencesChanged);
  }
  bool isFromExternalReference(const Object* block) const override { return as(block)->isFromExternalReference(); }
  Object* xrefDatabase(const Object* block) const override { return as(block)->xrefDatabase(); }
  KvDbStub* getLayoutId(const Object* block) const override {
    // A block that is no layout gives a null id, so callers can use the id itself as the test.
    return as(block)->isLayout() ? as(block)->getLayoutId() : KvDbObjectId();
  }
  bool isAnonymous(const Object* block) const override { return as(block)->isAnonymous(); }
  KvString getName(const Object* block) const override { return as(block)->getName(); }
};

class KvDbBaseBlockRefPEImpl : public KvDbBaseBlockRefPE {
  static KvDbBlockReferencePtr as(const Object* reference) { return kvdbAs<KvDbBlockReference>(reference); }

  KvDbStub* blockId(const Object* reference) const override { return as(reference)->blockTableRecord(); }
  KvGeMatrix3d blockTransform(const Object* reference) const override { return as(reference)->blockTransform(); }
  KvSmartPtr<KvRxIterator> newAttribIterator(const Object* reference, bool skipErased) const override {
    // The attribute iterator of the database is wrapped in the general iterator interface, and the
    // wrapper is told whether to pass over erased attributes.
    return kvdbRxIterator(as(reference)->attributeIterator(), skipErased);
  }
  // isKindOf accepts derived classes too, whereas the two tests below compare the exact class. An
  // object whose class is that of kMInsert is therefore no block reference for isBlockReference,
  // and a caller that wants both must ask both.
  bool isAttribute(const Object* object) const override { return object->isKindOf(kvdbDwgClassMapDesc(kAttribute)); }
  bool isMInsert(const Object* object) const override { return object->isA() == kvdbDwgClassMapDesc(kMInsert); }
  bool isBlockReference(const Object* object) const override { return object->isA() == KvDbBlockReference::desc(); }

  // Keys into the class map. They must match its entries, or the tests above would compare with
  // the descriptor of another class.
  static constexpr KvUInt16 kAttribute = 2, kMInsert = 8;
};

class KvDbBaseSortEntsPEImpl : public KvDbBaseSortEntsPE {
  KvDbStub* blockId(const Object* drawOrder) const override { return kvdbAs<KvDbSortentsTable>(drawOrder)->blockId(); }
};

class KvDbBaseLongTransactionPEImpl : public KvDbBaseLongTransactionPE {
  static KvDbLongTransactionPtr as(const Object* transaction) { return kvdbAs<KvDbLongTransaction>(transaction); }

  KvDbStub* destinationBlock(const Object* transaction) const override { return as(transaction)->destinationBlock(); }
  Object* database(const Object* transaction) const override { return as(transaction)->database(); }
  bool workSetHas(const Object* transaction, KvDbStub* id) const override { return as(transaction)->workSetHas(id); }
  bool needsFading(const Object* transaction, KvDbStub* id) const override { return as(transaction)->needsFading(id); }
  KvSmartPtr<KvRxIterator> newWorkSetIterator(const Object* transaction, bool includeRemoved,
                                              bool includeSecondary) const override {
    // Both filters are applied by the transaction when it makes its iterator. The wrapper only
    // makes the result usable through KvRxIterator.
    return KvRxObjectImpl<KvDbWorkSetRxIterator, KvRxIterator>::createObject(
        as(transaction)->newWorkSetIterator(includeRemoved, includeSecondary));
  }
};

} // namespace

// The classes above lie in an unnamed namespace, so other files reach them only through these
// definitions, each of which ties a database class to an interface and its implementation. An
// implementation added above needs a line here too.
KV_DEFINE_EXTENSION(LayersForLowerLayers, KvDbLayerTableRecord, KvDbBaseLayerPE, KvDbBaseLayerPEImpl);
KV_DEFINE_EXTENSION(LinetypesForLowerLayers, KvDbLinetypeTableRecord, KvDbBaseLinetypePE, KvDbBaseLinetypePEImpl);
KV_DEFINE_EXTENSION(MaterialsForLowerLayers, KvDbMaterial, KvDbBaseMaterialPE, KvDbBaseMaterialPEImpl);
KV_DEFINE_EXTENSION(VisualStylesForLowerLayers, KvDbVisualStyle, KvDbBaseVisualStylePE, KvDbBaseVisualStylePEImpl);
KV_DEFINE_EXTENSION(BlocksForLowerLayers, KvDbBlockTableRecord, KvDbBaseBlockPE, KvDbBaseBlockPEImpl);
KV_DEFINE_EXTENSION(BlockReferencesForLowerLayers, KvDbBlockReference, KvDbBaseBlockRefPE, KvDbBaseBlockRefPEImpl);
KV_DEFINE_EXTENSION(DrawOrdersForLowerLayers, KvDbSortentsTable, KvDbBaseSortEntsPE, KvDbBaseSortEntsPEImpl);
KV_DEFINE_EXTENSION(LongTransactionsForLowerLayers, KvDbLongTransaction, KvDbBaseLongTransactionPE,
                    KvDbBaseLongTransactionPEImpl);
