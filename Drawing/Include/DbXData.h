// Extended data (xdata): values that an application attaches to any object, as a list with group codes 1000 to 1071. An
// application registers its name in the drawing, and can then store one list of values in each object:
//
//   database->newRegApp(L"MY_APPLICATION");
//   KvResBufPtr data = KvResBuf::newRb(1001, L"MY_APPLICATION");
//   data->setNext(KvResBuf::newRb(1000, L"anything"));
//   object->setXData(data);
//   data = object->xData(L"MY_APPLICATION");
//
// A layer (group code 1003) is set and returned as its name, but stored as a handle, so that it remains correct when
// the layer is renamed. The name is empty if the drawing has no such layer. A new object keeps it until it is added.
#pragma once

#include "DbRoot/KvErrorWithId.h"

class KvDbDxfFiler;
class KvDbIdMapping;
class KvDbObject;

// Thrown if the values of one application in one object take up too much space (16 KB for KvDbObject::setXData).
class KvError_XdataSizeExceeded : public KvError_WithId {
public:
  explicit KvError_XdataSizeExceeded(KvDbStub* id);
  ~KvError_XdataSizeExceeded() override;
};

void kvdbDxfOutXData(KvDbDxfFiler* filer, const KvDbObject* object); // writes only the object's extended data

// Updates the handles in the extended data of an object that was copied to another drawing, or by exploding a block
// reference. Handles of objects that were copied too are replaced by the handles of their copies, and handles of
// objects that remained in another drawing by null. In other copies within a drawing, the handles of existing objects
// stay as they are, also if these were copied too. Throws eNullPointer if `object` is null.
void kvdbTranslateXData(KvDbObject* object, KvDbIdMapping& mapping);
