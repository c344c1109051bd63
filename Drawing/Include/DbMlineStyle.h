// KvDbMlineStyle: the parallel lines of a multiline. The styles of a drawing are stored in the dictionary
// getMLStyleDictionaryId(), and CMLSTYLE is the current one. The entity module implements the class; the database
// itself calls only the virtual functions.
#pragma once

#include "CmColor.h"
#include "DbObject.h"

class KvDbMlineStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbMlineStyle, KvDbMlineStyleImpl);

  KvString name() const;
  virtual void setName(const KvString& name); // does not change its key in the dictionary
  KvString description() const;
  void setDescription(const KvString& description);

  // --- elements, sorted by descending offset
  struct Element {
    double offset = 0;
    KvCmColor color;
    KvDbObjectId linetypeId; // null for "by layer"
  };
  int numElements() const;
  Element elementAt(int index) const; // throws KvError_InvalidIndex
  // Returns the index of the new element. Throws eInvalidInput if `offset` is not finite or the style has 255 elements
  // already, eWrongClass if `linetypeId` is not a linetype, and eDifferentDatabase if it is in another drawing.
  // checkIfReferenced has no effect.
  virtual int addElement(double offset, const KvCmColor& color, KvDbObjectId linetypeId, bool checkIfReferenced = true);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbMlineStylePtr = KvSmartPtr<KvDbMlineStyle>;
