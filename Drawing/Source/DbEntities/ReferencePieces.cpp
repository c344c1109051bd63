#include "ReferencePieces.h"

#include "Blocks/DbBlockReferenceImpl.h"
#include "Blocks/NestedBlocks.h"
#include "DbAttribute.h"
#include "DbDatabase.h"
#include "DbMInsertBlock.h"
#include "DbSpatialFilter.h"
#include "DbTextImpl.h"
#include "DrawnPieces.h"
#include <algorithm>

namespace {

// Functions return false if a piece cannot be created.
class ReferenceExploder {
public:
  explicit ReferenceExploder(KvArray<KvRxObjectPtr>& pieces) : m_pieces(pieces) {}

  bool addSingleReferences(const KvDbMInsertBlock* grid) {
    return addCells(grid, [&](const KvGeVector3d& offset) {
      const KvDbBlockReferencePtr single = KvDbBlockReference::createObject();
      single->copyFrom(grid);
      implOf<KvDbBlockReferenceImpl>(single)->copyFrom(
          implOf<KvDbBlockReferenceImpl>(static_cast<const KvDbBlockReference*>(grid)));
      implOf<KvDbBlockReferenceImpl>(single)->putNestedXDictAfterExplode(grid);
      m_pieces.append(single);
      return single->transformBy(KvGeMatrix3d::translation(offset)) == eOk;
    });
  }

  bool addContents(const KvDbBlockReference* reference, const KvGeMatrix3d& outer) {
    constexpr size_t kDeepest = 100; // they fit on a stack of 256 KB
    const KvDbBlockReferenceImpl* impl = reading<KvDbBlockReferenceImpl>(reference);
    const KvDbBlockTableRecordPtr block = impl->getBlock();
    if (block.isNull() || m_path.size() == kDeepest || (!m_path.empty() && !m_budget.mayEnter(impl))) return false;
    // the contents of an xref belong to another drawing, so that this one could not take them
    if (block->xrefStatus() != KvDb::kXrfNotAnXref) return false;
    // a block that contains itself is not drawn either
    if (std::find(m_path.begin(), m_path.end(), block.get()) != m_path.end()) return true;
    m_path.push_back(block.get());
    const KvGeMatrix3d first = reference->blockTransform();
    const bool sorted = block->database()->getDRAWORDERCTL() > 1;
    const bool isWhole = addCells(reference, [&](const KvGeVector3d& offset) {
      const KvGeMatrix3d matrix = outer * KvGeMatrix3d::translation(offset) * first;
      const KvUInt32 numBefore = m_pieces.size();
      for (const KvDbEntityPtr entity : block->entities(true, true, sorted))
        if (!addEntity(entity, matrix)) return false;
      if (m_path.size() > 1) clipFrom(numBefore, reference, matrix);
      return true;
    });
    m_path.pop_back();
    return isWhole;
  }

private:
  static KvDbTextPtr textLike(const KvDbAttribute* attribute) {
    const KvDbTextPtr text = KvDbText::createObject();
    text->setPropertiesFrom(attribute);
    if (attribute->isInvisible()) kvThrowIfFailed(text->setVisibility(KvDb::kInvisible));
    const KvDbTextImpl* source = implOf<KvDbTextImpl>(static_cast<const KvDbText*>(attribute));
    KvDbTextImpl* impl = implOf<KvDbTextImpl>(text);
    static_cast<KvTextValues&>(*impl) = *source;
    impl->m_normal = source->m_normal;
    return text;
  }

  template<class Add> bool addCells(const KvDbBlockReference* reference, Add add) {
    const KvDbBlockReferenceImpl* impl = reading<KvDbBlockReferenceImpl>(reference);
    if ((m_cellsLeft -= KvInt64{impl->grid().rows} * impl->grid().columns) < 0) return false;
    bool isWhole = true;
    impl->forEachCell(KvDbBlockReferenceImpl::kAllCells,
                      [&](const KvGeVector3d& offset) { return isWhole = add(offset); });
    return isWhole;
  }

  bool addCopy(const KvDbEntityPtr& copy, const KvDbBlockReference* original) { // null if it is another entity
    if (const auto reference = KvDbBlockReference::cast(copy); original && !reference.isNull())
      implOf<KvDbBlockReferenceImpl>(reference)->putNestedXDictAfterExplode(original);
    m_pieces.append(copy);
    return true;
  }

  bool addEntity(const KvDbEntity* entity, const KvGeMatrix3d& matrix) {
    if (!entity) return false;
    if (const auto definition = KvDbAttributeDefinition::cast(entity);
        !definition.isNull() && !definition->isConstant())
      return true;
    const KvDbBlockReferencePtr nested = KvDbBlockReference::cast(entity);
    if (KvDbEntityPtr copy; entity->getTransformedCopy(matrix, copy) == eOk) return addCopy(copy, nested);
    return !nested.isNull() && addNested(nested, matrix);
  }

  // Cuts the pieces from the given index on like what the reference displays.
  void clipFrom(KvUInt32 index, const KvDbBlockReference* reference, const KvGeMatrix3d& placed) {
    if (KvDbSpatialFilter::getFilter(reference).isNull()) return;
    KvArray<KvRxObjectPtr> shown;
    for (KvUInt32 i = index; i < m_pieces.size(); ++i)
      kvdbAppendClipped(KvDbEntityPtr(m_pieces[i]), reference, placed, shown);
    m_pieces.resize(index);
    m_pieces.append(shown);
  }

  // A reference that would be sheared is replaced by its contents, and its attributes by texts.
  bool addNested(const KvDbBlockReference* nested, const KvGeMatrix3d& matrix) {
    const KvDbBlockReferenceImpl* impl = implOf<KvDbBlockReferenceImpl>(nested);
    if (KvDbEntityPtr copy; impl->getTransformedCopy(nested, matrix, copy) == eOk) return addCopy(copy, nested);
    const KvDbBlockTableRecordPtr block = impl->getBlock();
    const KvUInt32 first = m_pieces.size();
    if (block.isNull() || !block->explodable() || !addContents(nested, matrix)) return false;
    impl->forEachCell(KvDbBlockReferenceImpl::kAllCells, [&](const KvGeVector3d& offset) {
      const KvGeMatrix3d inCell = matrix * KvGeMatrix3d::translation(offset);
      const KvUInt32 numBefore = m_pieces.size();
      for (const KvDbAttributePtr attribute : nested->attributes())
        if (const KvDbTextPtr text = attribute.isNull() ? nullptr : textLike(attribute);
            !text.isNull() && text->distortBy(inCell) == eOk)
          m_pieces.append(text);
      clipFrom(numBefore, nested, inCell * nested->blockTransform());
      return true;
    });
    for (KvUInt32 i = first; i < m_pieces.size() && nested->visibility() == KvDb::kInvisible; ++i)
      kvThrowIfFailed(KvDbEntityPtr(m_pieces[i])->setVisibility(KvDb::kInvisible));
    return true;
  }

  KvArray<KvRxObjectPtr>& m_pieces;
  std::vector<const KvDbBlockTableRecord*> m_path;
  KvNestingBudget m_budget;
  KvInt64 m_cellsLeft = KvDbBlockReferenceImpl::kMostExplodedCells;
};

} // namespace

KvResult kvdbAppendPiecesOf(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) {
  KvArray<KvRxObjectPtr> own;
  ReferenceExploder exploder(own);
  const KvDbMInsertBlockPtr grid = KvDbMInsertBlock::cast(reference);
  if (!(grid.isNull() ? exploder.addContents(reference, KvGeMatrix3d()) : exploder.addSingleReferences(grid)))
    return eCannotExplode;
  pieces.append(own);
  return eOk;
}
