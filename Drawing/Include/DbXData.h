// Extended data: what applications hang on objects that are not theirs, as a list of values with group codes 1000 to
// 1071. An application registers its name in the drawing and then owns one run of values on each object:
//
//   database->newRegApp(L"MY_APPLICATION");
//   KvResBufPtr data = KvResBuf::newRb(1001, L"MY_APPLICATION");
//   data->setNext(KvResBuf::newRb(1000, L"anything"));
//   object->setXData(data);
//   data = object->xData(L"MY_APPLICATION");
//
// A layer (1003) is given by its name and follows when the layer is renamed. One that the drawing does not have, and
// any layer of an object outside a drawing, reads as an empty name.
#pragma once

#include "DbRoot/KvErrorWithId.h"

class KvDbDxfFiler;
class KvDbIdMapping;
class KvDbObject;

// An application's values on one object took too much place.
class KvError_XdataSizeExceeded : public KvError_WithId {
public:
  explicit KvError_XdataSizeExceeded(KvDbStub* id);
  ~KvError_XdataSizeExceeded() override;
};

void kvdbDxfOutXData(KvDbDxfFiler* filer, const KvDbObject* object); // the object's extended data alone

// Makes a copy's extended data name copies where it names objects that were copied with it. What was left behind in
// another drawing becomes a null handle. eNullPointer for a null object.
void kvdbTranslateXData(KvDbObject* object, KvDbIdMapping& mapping);
