// The data that an annotative object has at one annotation scale. A text is displayed in its place at every scale, and
// only its size differs, so its data only refer to the scale. A block reference has a position, rotation and size of
// its own for each scale.
//
// An object keeps these data itself, and its extension dictionary contains a copy of them, which is saved to files. Use
// the functions of the object, or its extension (DbObjectContextPE.h), to change them.
#pragma once

#include "DbObject.h"
#include "DbObjectContext.h"
#include "Ge/KvGePoint3d.h"
#include "Ge/KvGeScale3d.h"

class KvDbObjectContextData : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbObjectContextData, KvDbObjectContextDataImpl);

  // The context to which the data belong. Null if there is none, for example because the scale has been erased.
  virtual const KvDbObjectContext* context() const;
  virtual bool matchesContext(const KvDbObjectContext& context) const;
  virtual void setContext(const KvDbObjectContext& context);
  virtual void setContextToNull(); // data of an annotation scale still refer to the scale object, and find it again

  // An object has the data of one scale as its default: they are those of the object itself.
  bool isDefaultContextData() const;
  void setIsDefault(bool isDefault);
  bool fileToExtensionDictionary() const;
  void setFileToExtensionDictionary(bool on); // not saved to files
  bool isModified() const;                    // for use by applications; not saved
  void setModified(bool isModified);

  // The data without those of the object base.
  virtual KvResult dwgInContextData(KvDbDwgFiler* filer);
  virtual void dwgOutContextData(KvDbDwgFiler* filer) const;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbObjectContextDataPtr = KvSmartPtr<KvDbObjectContextData>;

class KvDbAnnotScaleObjectContextData : public KvDbObjectContextData {
public:
  KV_DB_DECLARE_OBJECT(KvDbAnnotScaleObjectContextData, KvDbAnnotScaleObjectContextDataImpl);

  const KvDbObjectContext* context() const override;
  void setContext(const KvDbObjectContext& context) override;
  // Paper units / drawing units. Returns eNullObject, and leaves `scale` unchanged, if the scale has been erased.
  virtual KvResult getScale(double& scale) const;

  KvResult dxfInFields(KvDbDxfFiler* filer) override; // returns eBadDxfSequence if the data refer to no scale
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbAnnotScaleObjectContextDataPtr = KvSmartPtr<KvDbAnnotScaleObjectContextData>;

class KvDbBlkRefObjectContextData : public KvDbAnnotScaleObjectContextData {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlkRefObjectContextData, KvDbBlkRefObjectContextDataImpl);

  virtual KvGePoint3d positionInEcs() const; // relative to the plane of the block reference
  virtual double rotation() const;           // in radians
  virtual KvGeScale3d scaleFactors() const;
  virtual void setPositionInEcs(const KvGePoint3d& position);
  virtual void setRotation(double angle);
  virtual void setScaleFactors(const KvGeScale3d& scale);

  // From a block reference, copies its position, rotation and scale factors. Other objects are ignored.
  void copyFrom(const KvRxObject* source) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbBlkRefObjectContextDataPtr = KvSmartPtr<KvDbBlkRefObjectContextData>;
