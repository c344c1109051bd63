/*
 * Keeps the data of attributes and attribute definitions, files it in DWG and DXF, and decides
 * which text is drawn. Both kinds share one implementation class that adds a tag, a field length
 * and flags to a text, and it calls virtual functions where the two differ. A definition's values
 * reach an attribute through setAttributeFromBlock, which copies them, moves them with the block
 * and justifies the result. The order of the fields in fileFields is the order in the file, so a
 * change there must suit both kinds.
 */
#include "DbAttribute.h"

#include "AttributeLines.h"
#include "Blocks/DbBlockReferenceImpl.h"
#include "DbDatabase.h"
#include "Gi/KvGiPathNode.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gi/KvGiWorldDraw.h"

// --- implementation objects

class KvDbTaggedTextImpl : public KvDbTextImpl {
public:
  enum Flags : KvUInt8 { kIsInvisible = 1, kIsConstant = 2, kIsVerifiable = 4, kIsPreset = 8 };
  bool has(Flags flag) const { return (m_tagged.flags & flag) != 0; }
  // The operands are promoted to int, hence the cast back. Switching off kIsInvisible in flags of
  // 5 gives 5 & ~1 = 4, so kIsVerifiable stays set.
  void set(Flags flag, bool on) { m_tagged.flags = KvUInt8(on ? m_tagged.flags | flag : m_tagged.flags & ~flag); }

  struct {
    KvString tag;
    KvInt16 fieldLength = 0;
    KvUInt8 flags = 0;
    bool isPositionLocked = false;
  } m_tagged;
  KvAttributeLines m_lines;

  // Mode 2 shows everything, mode 1 respects the invisible flag, and any other mode hides the
  // attribute. Without a database, mode 1 applies.
  bool isShown() const {
    const int mode = database() ? database()->getATTMODE() : 1;
    return mode == 2 || (mode == 1 && !has(kIsInvisible));
  }

  void fileFields(KvDwgFields& file) override {
    KvDbTextImpl::fileFields(file);
    if (file.isFrom(KvDb::vAC24)) file.value(kVersion);
    fileLines(file);
    file(m_tagged.tag, m_tagged.fieldLength, m_tagged.flags);
    file.optional(file.isFrom(KvDb::vAC21), m_tagged.isPositionLocked, false);
  }

  void dxfOutSubclasses(KvDbDxfFiler* filer) const override {
    dxfOutText(filer);
    wrSubclass(filer, subclassName());
    // Group 280 occurs twice in this subclass: here, before the tag, it is the version, and after
    // the tag it is the locked position. The reader tells them apart by the tag alone, so the tag
    // must stay between them.
    if (filer->dwgVersion() >= KvDb::vAC24) filer->wrUInt8(280, kVersion);
    dxfOutPrompt(filer);
    filer->wrString(2, m_tagged.tag);
    filer->wrInt16(70, m_tagged.flags);
    filer->wrInt16Opt(73, m_tagged.fieldLength, 0);
    filer->wrInt16Opt(74, m_verticalMode, 0);
    if (filer->dwgVersion() >= KvDb::vAC21) filer->wrUInt8Opt(280, m_tagged.isPositionLocked, 0);
    m_lines.dxfOut(filer, *this);
  }

  // After the tag, groups of the text may occur again. These belong to the form with several lines.
  void dxfInSubclasses(KvDbDxfFiler* filer) override {
    rdSubclass(filer, KvDbText::desc()->name(), this);
    if (!filer->atSubclassData(subclassName())) return;
    // In the sequence 280, 3, 2, 70, 280 the first 280 is ignored, because group 2 has not been
    // seen yet, and the last one sets m_tagged.isPositionLocked.
    for (bool isBehindTag = false; !filer->atEOF();) {
      const int code = filer->nextItem();
      isBehindTag |= code == 2;
      if (code == 280 && isBehindTag) m_tagged.isPositionLocked = filer->rdUInt8() != 0;
      if (isBehindTag && KvAttributeLines::isMultilineGroup(code))
        m_lines.dxfInGroup(filer, code);
      else
        (void)dxfReadData(filer, code, nullptr);
    }
    m_lines.dxfInPart(filer);
  }

  void repair(const KvDbFiler* filer, const KvDbEntity* entity) override {
    KvDbTextImpl::repair(filer, entity);
    // This follows the repair of the base class, so that the lines remember the text values as
    // they are after it.
    if (filer->isFile()) m_lines.rememberTextValues(*this);
  }

  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    switch (groupCode) {
    case 2: filer->rdString(m_tagged.tag); return eOk;
    // Only the low byte is kept, because the flags are stored in eight bits: 257 becomes 1.
    case 70: m_tagged.flags = static_cast<KvUInt8>(filer->rdInt16()); return eOk;
    case 73: m_tagged.fieldLength = filer->rdInt16(); return eOk;
    case 74: m_verticalMode = filer->rdInt16(); return eOk;
    // The loop in dxfInSubclasses has already read the value if it was the lock. Accepting the
    // code here keeps both uses of 280 away from the text class.
    case 280: return eOk;
    default: return KvDbTextImpl::dxfReadData(filer, groupCode, graphics);
    }
  }

protected:
  static constexpr KvUInt8 kVersion = 0;
  // Serves as the marker in writing and in reading, so a derived class that overrides it changes
  // both together.
  virtual const KvChar* subclassName() const { return L"AcDbAttribute"; }
  virtual void dxfOutPrompt(KvDbDxfFiler*) const {}
  // The fields after the form with several lines have a fixed size, because that form does not contain its own size.
  static constexpr unsigned kLastBits = 11;
  virtual void fileLines(KvDwgFields& file) { m_lines.fileFields(file, *this, kLastBits, 1); }
};

// Adds a prompt to the common data, and shows its tag where an attribute shows its text.
class KvDbAttributeDefinitionImpl : public KvDbTaggedTextImpl {
public:
  KvString m_prompt;

  void fileFields(KvDwgFields& file) override {
    KvDbTaggedTextImpl::fileFields(file);
    if (file.isFrom(KvDb::vAC24)) file.value(kVersion);
    file(m_prompt);
  }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    // Only the prompt is handled here. Other groups go on to the common class, and from there to
    // the text.
    if (groupCode != 3) return KvDbTaggedTextImpl::dxfReadData(filer, groupCode, graphics);
    filer->rdString(m_prompt);
    return eOk;
  }

private:
  const KvString& shownText() const override { return m_tagged.tag; }
  const KvChar* subclassName() const override { return L"AcDbAttributeDefinition"; }
  void dxfOutPrompt(KvDbDxfFiler* filer) const override { filer->wrString(3, m_prompt); }
  // A definition files a version byte after the common fields, so eight more bits follow the lines
  // than in an attribute. A new field behind the lines must be counted here or in kLastBits.
  void fileLines(KvDwgFields& file) override { m_lines.fileFields(file, *this, kLastBits + 8, 2); }
};

// --- common functions

KvDbTaggedText::KvDbTaggedText(Impl* impl) : KvDbText(impl) {}

KvString KvDbTaggedText::tag() const { return reading<Impl>(this)->m_tagged.tag; }
void KvDbTaggedText::setTag(const KvString& tag) {
  writing<Impl>(this)->m_tagged.tag = tag;
  // A definition shows its tag, so a new tag can change the extent of the visible text and the
  // text must be justified again.
  implOf<Impl>(this)->justify();
}
bool KvDbTaggedText::isInvisible() const { return reading<Impl>(this)->has(Impl::kIsInvisible); }
void KvDbTaggedText::setInvisible(bool isInvisible) { writing<Impl>(this)->set(Impl::kIsInvisible, isInvisible); }
bool KvDbTaggedText::isConstant() const { return reading<Impl>(this)->has(Impl::kIsConstant); }
void KvDbTaggedText::setConstant(bool isConstant) { writing<Impl>(this)->set(Impl::kIsConstant, isConstant); }
bool KvDbTaggedText::isVerifiable() const { return reading<Impl>(this)->has(Impl::kIsVerifiable); }
void KvDbTaggedText::setVerifiable(bool isVerifiable) { writing<Impl>(this)->set(Impl::kIsVerifiable, isVerifiable); }
bool KvDbTaggedText::isPreset() const { return reading<Impl>(this)->has(Impl::kIsPreset); }
void KvDbTaggedText::setPreset(bool isPreset) { writing<Impl>(this)->set(Impl::kIsPreset, isPreset); }
// The length is unsigned for callers but signed in the data and in files. A length of 40000 is
// stored as -25536 and converted back to 40000 here.
KvUInt16 KvDbTaggedText::fieldLength() const { return KvUInt16(reading<Impl>(this)->m_tagged.fieldLength); }
void KvDbTaggedText::setFieldLength(KvUInt16 length) { writing<Impl>(this)->m_tagged.fieldLength = KvInt16(length); }

// --- attribute definition

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbAttributeDefinition, KvDbTaggedText);

KvString KvDbAttributeDefinition::prompt() const { return reading<Impl>(this)->m_prompt; }
void KvDbAttributeDefinition::setPrompt(const KvString& prompt) { writing<Impl>(this)->m_prompt = prompt; }

// Returns true if the block is drawn by an entity, not by a view or a layout.
static bool isInsideReference(const KvGiPathNode* node) {
  // The first step leads from the definition to the block, the second to whatever draws the block.
  // A path that ends earlier means that no entity draws it.
  for (int step = 0; node && step < 2; ++step) node = node->parent();
  if (!node) return false;
  // A transient drawable is asked directly. Otherwise the object is opened by its id, and an id
  // that opens no entity counts as not inside a reference.
  if (const KvGiDrawable* drawable = node->transientDrawable()) return drawable->isKindOf(KvDbEntity::desc());
  return !KvDbEntity::cast(KvDbObjectId(node->persistentDrawableId()).openObject()).isNull();
}

// Null if nothing is displayed.
static const KvString* textShownIn(const KvGiCommonDraw* draw, const KvDbAttributeDefinitionImpl* definition) {
  // Outside a reference the tag is shown, even for an invisible definition. Inside one, only a
  // constant definition shows anything, namely its text. The pointer leads into the definition's
  // own data, so it must not outlive the access to it.
  if (!isInsideReference(draw->currentGiPath())) return &definition->m_tagged.tag;
  return definition->has(KvDbTaggedTextImpl::kIsConstant) && definition->isShown() ? &definition->m_text : nullptr;
}

bool KvDbAttributeDefinition::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  const KvString* text = textShownIn(draw, impl);
  // With nothing to display the result is true, as after complete drawing, so no drawing for each
  // viewport is requested.
  return !text || impl->drawInWorld(draw, *text);
}

void KvDbAttributeDefinition::subViewportDraw(KvGiViewportDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  if (const KvString* text = textShownIn(draw, impl)) impl->drawInView(this, draw, *text);
}

// --- attribute

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbAttribute, KvDbTaggedText);

void KvDbAttribute::setAttributeFromBlock(const KvDbAttributeDefinition* definition,
                                          const KvGeMatrix3d& blockTransform) {
  // Both checks come before the first change, so a failed call leaves the attribute as it was.
  if (!definition) throw KvError(eNullObject);
  const Impl* source = reading<Impl>(definition);
  if (!KvPlaneMove(source->m_normal, blockTransform).keepsAPlane()) throw KvError(eNotUniform);
  setPropertiesFrom(definition);
  Impl* impl = writing<Impl>(this);
  // Assigns only the KvTextValues part of the implementation. The tagged data and the normal lie
  // outside it and are copied separately, and all of them must be in place before transformBy,
  // which works on them.
  static_cast<KvTextValues&>(*impl) = *source;
  impl->m_tagged = source->m_tagged;
  impl->m_normal = source->m_normal;
  const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(ownerId().openObject());
  // If a block reference owns the attribute, its displayedToStored matrix is combined with the
  // block transformation, so that the attribute ends up in the coordinates in which the reference
  // stores its data.
  impl->transformBy(reference.isNull()
                        ? blockTransform
                        : implOf<KvDbBlockReferenceImpl>(reference)->displayedToStored() * blockTransform);
  // Comes last, because justification depends on the copied text and on its transformed position.
  impl->justify();
}

bool KvDbAttribute::subWorldDraw(KvGiWorldDraw* draw) const {
  // A hidden attribute also returns true, so that it is not asked to draw for each viewport
  // instead.
  return !reading<Impl>(this)->isShown() || KvDbText::subWorldDraw(draw);
}
