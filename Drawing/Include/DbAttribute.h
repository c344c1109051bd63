// Attributes: texts that are identified by a tag. A KvDbAttributeDefinition belongs to a block and defines which
// attribute each block reference gets and how it is displayed. A KvDbAttribute belongs to a block reference and holds
// the value.
//
// Multiline attributes in files are displayed as a single line. They are written back unchanged to a file of the same
// format and version unless the text has been edited or moved. Otherwise they are written as a single line, with a
// warning.
#pragma once

#include "DbText.h"

// Common base of both classes. It has no class description of its own: isA() and files treat both as derived from
// KvDbText.
class KvDbTaggedText : public KvDbText {
public:
  KvString tag() const;
  void setTag(const KvString& tag);
  bool isInvisible() const; // displayed only if ATTMODE is 2; if ATTMODE is 0, no attribute is displayed
  void setInvisible(bool isInvisible);
  // the block displays the definition's text, and block references get no attribute for it
  virtual bool isConstant() const;
  void setConstant(bool isConstant);

  // --- for applications that prompt for the value
  bool isVerifiable() const; // prompt twice, to verify the value
  void setVerifiable(bool isVerifiable);
  bool isPreset() const; // do not prompt; use the default value
  void setPreset(bool isPreset);
  KvUInt16 fieldLength() const;
  void setFieldLength(KvUInt16 length);

protected:
  using Impl = class KvDbTaggedTextImpl;
  explicit KvDbTaggedText(Impl* impl);
};

// Displays its tag. Within a block reference it displays its text if it is constant, otherwise nothing.
class KvDbAttributeDefinition : public KvDbTaggedText {
public:
  KV_DB_DECLARE_OBJECT(KvDbAttributeDefinition, KvDbAttributeDefinitionImpl);

  KvString prompt() const;
  void setPrompt(const KvString& prompt);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  void subViewportDraw(KvGiViewportDraw* draw) const override;
};

// Its coordinates are those of the block that contains the reference, not those of the referenced block. In an
// annotative reference, coordinates, extents and transformBy are those at the default scale of the reference.
class KvDbAttribute : public KvDbTaggedText {
public:
  KV_DB_DECLARE_OBJECT(KvDbAttribute, KvDbTaggedTextImpl);

  // Copies properties, text, tag and flags of the definition, and places the attribute where the definition appears in
  // a reference with this block transform. Throws eNullObject if `definition` is null, eDifferentDatabase if it belongs
  // to another database, and eNotUniform if the transform would collapse the plane of the text. The attribute is
  // unchanged after a failure.
  virtual void setAttributeFromBlock(const KvDbAttributeDefinition* definition, const KvGeMatrix3d& blockTransform);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbAttributePtr = KvSmartPtr<KvDbAttribute>;
using KvDbAttributeDefinitionPtr = KvSmartPtr<KvDbAttributeDefinition>;
