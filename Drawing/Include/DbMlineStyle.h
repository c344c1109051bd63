// KvDbMlineStyle: the parallel lines of which a multiline is made. The styles of a drawing stand in its dictionary
// getMLStyleDictionaryId, and CMLSTYLE names the current one. The class belongs to the entity module; virtual
// operations are those that the database itself calls.
#pragma once

#include "CmColor.h"
#include "DbObject.h"

class KvDbMlineStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbMlineStyle, KvDbMlineStyleImpl);

  KvString name() const;
  virtual void setName(const KvString& name); // its key in the dictionary stays
  KvString description() const;
  void setDescription(const KvString& description);

  // --- its lines, from the greatest offset to the least
  struct Element {
    double offset = 0;
    KvCmColor color;
    KvDbObjectId linetypeId; // null: by layer
  };
  int numElements() const;
  Element elementAt(int index) const; // KvError_InvalidIndex
  // Answers its index. Throws eInvalidInput for an offset that is not finite and for the 256th, eWrongClass for what is
  // no linetype, eDifferentDatabase. Multilines are not looked into, so checkIfReferenced finds none.
  virtual int addElement(double offset, const KvCmColor& color, KvDbObjectId linetypeId, bool checkIfReferenced = true);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbMlineStylePtr = KvSmartPtr<KvDbMlineStyle>;
