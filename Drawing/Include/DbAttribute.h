// Attributes: texts with a name, their tag. A KvDbAttributeDefinition in a block says which value each reference to the
// block shall have, and how it is shown; a KvDbAttribute of a reference holds that value.
//
// One that a file has with several lines is shown as a single line. It goes back as it came into a file of the same
// format and version, unless its text has been changed or moved; else it is written as one line, with a warning.
#pragma once

#include "DbText.h"

// What the two share. It is no runtime class; files know both as children of KvDbText.
class KvDbTaggedText : public KvDbText {
public:
  KvString tag() const;
  void setTag(const KvString& tag);
  bool isInvisible() const; // shown only while ATTMODE is 2; with 0 none is shown
  void setInvisible(bool isInvisible);
  virtual bool isConstant() const; // the block shows the definition's text, and references get no attribute for it
  void setConstant(bool isConstant);

  // --- for programs that ask the user for the value
  bool isVerifiable() const; // it is asked for twice
  void setVerifiable(bool isVerifiable);
  bool isPreset() const; // it is not asked for
  void setPreset(bool isPreset);
  KvUInt16 fieldLength() const;
  void setFieldLength(KvUInt16 length);

protected:
  using Impl = class KvDbTaggedTextImpl;
  explicit KvDbTaggedText(Impl* impl);
};

// Shows its tag. Inside a block reference it shows its text if it is constant, and else nothing.
class KvDbAttributeDefinition : public KvDbTaggedText {
public:
  KV_DB_DECLARE_OBJECT(KvDbAttributeDefinition, KvDbAttributeDefinitionImpl);

  KvString prompt() const;
  void setPrompt(const KvString& prompt);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

// Lies in the coordinates of its reference's owner, not in those of the block.
class KvDbAttribute : public KvDbTaggedText {
public:
  KV_DB_DECLARE_OBJECT(KvDbAttribute, KvDbTaggedTextImpl);

  // Takes properties, text, tag and flags, and stands where the definition does in a block with that transform. Nothing
  // has changed when it throws: eNullObject, eDifferentDatabase, or eNotUniform as distortBy answers it.
  virtual void setAttributeFromBlock(const KvDbAttributeDefinition* definition, const KvGeMatrix3d& blockTransform);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbAttributePtr = KvSmartPtr<KvDbAttribute>;
using KvDbAttributeDefinitionPtr = KvSmartPtr<KvDbAttributeDefinition>;
