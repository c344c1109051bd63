// A drawing with an annotative block, and shorthands for the scales of its references.
#pragma once

#include "Annotation/DbObjectContextDataManager.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbIdMapping.h"
#include "DbObjectContextPE.h"
#include "Files.h"
#include "TestReferences.h"

// Builds on the shared test drawing: adds the scales 1:20 and 1:50 to its list and makes the block
// `door` annotative, so that placeTag gives references that can take several scales. Tests change
// these through addScale and removeScale and read the outcome with filed, which walks the
// dictionaries instead of asking the object. The helpers that take a drawing also serve drawings
// read back from a file.
class AnnotationScales : public References {
protected:
  AnnotationScales() {
    for (const auto& [name, units] : {std::pair(L"1:20", 20), {L"1:50", 50}}) {
      const KvDbAnnotationScalePtr added = KvDbAnnotationScale::createObject();
      EXPECT_EQ(added->setName(name), eOk);
      EXPECT_EQ(added->setDrawingUnits(units), eOk);
      EXPECT_EQ(scales(database)->addContext(added), eOk);
    }
    makeAnnotative(block(door));
  }
  static KvDbObjectContextCollection* scales(const KvDbDatabase* drawing) {
    return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  }

  static void makeAnnotative(KvDbObject* object, bool on = true) {
    EXPECT_EQ(KvDbAnnotativeObjectPE::cast(object)->setAnnotativeState(object, on), eOk);
  }
  static KvDbAnnotationScalePtr scale(const KvChar* name, const KvDbDatabase* drawing) {
    return scales(drawing)->getContext(name);
  }
  KvDbAnnotationScalePtr scale(const KvChar* name) { return scale(name, database); }
  KvDbBlockReferencePtr placeTag(const KvGePoint3d& at) { return place(door, at); }

  // Looks the scale up in `database`, so the object must belong to that drawing. For an object of
  // another drawing, pass the interface a scale from scale(name, drawing).
  KvResult addScale(KvDbObject* object, const KvChar* name) {
    return KvDbObjectContextInterface::cast(object)->addContext(object, scale(name));
  }
  KvResult removeScale(KvDbObject* object, const KvChar* name) {
    return KvDbObjectContextInterface::cast(object)->removeContext(object, scale(name));
  }
  bool has(const KvDbObject* object, const KvChar* name) {
    return KvDbObjectContextInterface::cast(object)->hasContext(object, scale(name));
  }

  // Returns null if the model space has no reference. A second one fails the expectation.
  static KvDbBlockReferencePtr onlyReferenceIn(const KvDbDatabase* drawing) {
    KvDbBlockReferencePtr found;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->entities())
      if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity); !reference.isNull()) {
        EXPECT_TRUE(found.isNull());
        found = openAs<KvDbBlockReference>(reference->objectId());
      }
    return found;
  }

  // What the extension dictionary of the object contains, as files will.
  static std::string filed(const KvDbObjectId& id) {
    const KvDbObjectPtr object = id.safeOpenObject();
    const KvDbDictionaryPtr extension = KvDbDictionary::cast(object->extensionDictionary().openObject());
    const KvDbDictionaryPtr all =
        extension.isNull() ? nullptr
                           : KvDbDictionary::cast(extension->getAt(L"AcDbContextDataManager", KvDb::kForRead));
    // Differs from an empty result, which means that the dictionary is there but holds no entries.
    if (all.isNull()) return "nothing";
    std::string found;
    for (KvDbDictionaryIterator& collection : *all) {
      const KvDbDictionaryPtr entries = collection.getObject();
      for (KvDbDictionaryIterator& entry : *entries) {
        const KvDbObjectPtr data = entry.getObject();
        const KvDbBlkRefObjectContextDataPtr known = KvDbBlkRefObjectContextData::cast(data);
        const KvDbObjectContext* context = known.isNull() ? nullptr : known->context();
        // Stays "?" for data of another class and for data without a scale. A tag at 4,2 with 1:1
        // as default and 1:50 added gives "*1:1 4,2 x1, 1:50 4,2 x50".
        char text[100] = "?";
        if (context)
          std::snprintf(text, sizeof text, "%s%s %g,%g x%g", known->isDefaultContextData() ? "*" : "",
                        context->getName().toUtf8().c_str(), known->positionInEcs().x, known->positionInEcs().y,
                        known->scaleFactors().sx);
        found += found.empty() ? text : std::string(", ") + text;
      }
    }
    return found;
  }
};
