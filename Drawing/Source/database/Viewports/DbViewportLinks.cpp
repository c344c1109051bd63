// The links of a viewport are stored in one xrecord:
//
//   290, 291, 292                  whether there is a model view, a sheet view and a label
//   330                            the sheet view
//   331                            the label
//   102 "{AcDbXrefObjectId" ...    the model view, which contains another 330
//
// Other items, which other programs have added, are kept.
#include "DbBlockReference.h"
#include "DbViewTable.h"
#include "DbViewportImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "ResBuf.h"

namespace {

constexpr KvConstString kViewLinksName = L"ASDK_XREC_VIEWS";
enum LinkCode : int { kHasModelView = 290, kHasSheetView = 291, kHasLabel = 292, kSheetView = 330, kLabel = 331 };

// Holds the items of the xrecord as a chain behind an empty head item. Changes are made in this
// chain, and store hands it back to the xrecord without the head.
class ViewLinks {
public:
  explicit ViewLinks(const KvDbViewport* viewport) : m_pDrawing(viewport->database()) {
    m_pHead->setNext(kvdbXrecordItems(viewport, kViewLinksName));
    KvResBufPtr previous = m_pHead;
    for (const LinkCode flag : {kHasModelView, kHasSheetView, kHasLabel}) {
      // A missing flag is added as false behind the one before it, so an empty xrecord becomes
      // 290, 291, 292. The other methods rely on this and use the result of find for a flag
      // without a null check.
      if (find(flag).isNull()) previous->insert(KvResBuf::newRb(flag, false));
      previous = find(flag);
    }
  }
  void store(KvDbViewport* viewport) const { kvdbSetXrecordItems(viewport, kViewLinksName, {m_pHead->next()}); }

  bool has(LinkCode flag) const { return find(flag)->getBool(); }

  KvDbObjectId id(LinkCode flag, LinkCode code) const {
    if (!has(flag)) return KvDbObjectId();
    // The flag promises an item. If that is absent, the link is damaged and is not reported as
    // simply not set.
    if (find(code).isNull()) throw KvError(eViewLinkMissing);
    return find(code)->getObjectId(m_pDrawing);
  }

  void setId(LinkCode flag, LinkCode code, const KvDbObjectId& id) { // null removes the link
    find(flag)->setBool(!id.isNull());
    if (const KvResBufPtr old = find(code); !old.isNull()) unlink(old, old);
    // Searched only after the old item is gone, since that may have been the sheet view itself. A
    // label goes behind the sheet view if there is one, and anything else behind flag 292, which
    // gives the order 292, 330, 331 whichever link was set first.
    const KvResBufPtr sheetView = find(kSheetView);
    if (!id.isNull()) (sheetView.isNull() ? find(kHasLabel) : sheetView)->insert(KvResBuf::newRb(code, id));
  }

  KvDbXrefObjectId modelView() const {
    KvDbXrefObjectId view;
    if (!has(kHasModelView)) return view;
    auto [first, last] = modelViewItems();
    if (last.isNull()) throw KvError(eViewLinkMissing);
    view.serializeFromResbuf(first, last, m_pDrawing);
    return view;
  }

  void setModelView(const KvDbXrefObjectId& view) {
    find(kHasModelView)->setBool(!view.isNull());
    auto [first, last] = modelViewItems();
    // If the end of the group is absent, only its first item is removed, because it is not known
    // how far the group reaches. A null view ends here, with the flag false and the old group
    // gone.
    if (!first.isNull()) unlink(first, last.isNull() ? first : last);
    if (view.isNull()) return;
    view.serializeToResbuf(first, last);
    m_pHead->last()->setNext(first);
  }

private:
  // The first pointer goes in as the place where the search starts and comes back as the start of
  // the group. If last is null, there is no complete group.
  std::pair<KvResBufPtr, KvResBufPtr> modelViewItems() const {
    KvResBufPtr first = m_pHead, last;
    KvDbXrefObjectId::seekToResbuf(first, last);
    return {first, last};
  }

  KvResBufPtr find(LinkCode code) const { // skips the items of the model view
    const auto [first, last] = modelViewItems();
    for (KvResBufPtr item = m_pHead; !item.isNull(); item = item->next()) {
      // The model view contains a 330 of its own. Without this jump, a viewport with a model view
      // but no sheet view would return that inner id as its sheet view.
      if (item == first && !last.isNull() && code == kSheetView) item = last;
      if (item->restype() == code) return item;
    }
    return nullptr;
  }

  // Both items must be in this chain, in this order, as the search has no other end. The head
  // gives even the first real item a predecessor.
  void unlink(const KvResBuf* first, const KvResBuf* last) {
    KvResBufPtr previous = m_pHead;
    while (previous->next() != first) previous = previous->next();
    previous->setNext(last->next());
  }

  const KvDbDatabase* m_pDrawing;
  const KvResBufPtr m_pHead = KvResBuf::newRb();
};

// If the change throws, store is not reached and the xrecord is not written.
template<class Change> void changeViewLinks(KvDbViewport* viewport, Change change) {
  viewport->assertWriteEnabled();
  ViewLinks links(viewport);
  change(links);
  links.store(viewport);
}

void setViewLink(KvDbViewport* viewport, LinkCode flag, LinkCode code, const KvDbObjectId& id) {
  viewport->assertWriteEnabled(false, false);
  // Removing a link that is not set writes nothing, so no xrecord comes into being just for three
  // false flags.
  if (!id.isNull() || ViewLinks(viewport).has(flag))
    changeViewLinks(viewport, [&](ViewLinks& links) { links.setId(flag, code, id); });
}

// The xrecord contains handles, which are only valid in the same drawing.
void checkSameDrawing(const KvDbViewport* viewport, const KvDbObjectId& id) {
  // A viewport outside a drawing has no database to compare with, so this is tested first.
  if (!viewport->isDBRO()) throw KvError(eNoDatabase);
  if (id.originalDatabase() != viewport->database()) throw KvError(eDifferentDatabase);
}

bool isNamedView(const KvDbObjectId& id) { return !KvDbViewTableRecord::cast(id.openObject()).isNull(); }

} // namespace

KvDbXrefObjectId KvDbViewport::getModelView() const { return ViewLinks(this).modelView(); }

void KvDbViewport::setModelView(const KvDbXrefObjectId& view) {
  if (!view.isValid()) throw KvError(eInvalidXrefId);
  if (!isNamedView(view.resolveObjectId())) throw KvError(view.isXref() ? eViewInXref : eLinkedViewNotFound);
  KvDbHandle handle;
  // For a view in an xref, the id of the xref is compared and not that of the view, which lies in
  // another drawing and would always be refused.
  checkSameDrawing(this, view.isXref() ? view.getXrefId(handle) : view.getLocalId());
  changeViewLinks(this, [&](ViewLinks& links) { links.setModelView(view); });
}

void KvDbViewport::removeModelView() {
  assertWriteEnabled(false, false);
  if (ViewLinks(this).has(kHasModelView)) changeViewLinks(this, [](ViewLinks& links) { links.setModelView({}); });
}

KvDbObjectId KvDbViewport::getSheetView() const { return ViewLinks(this).id(kHasSheetView, kSheetView); }
void KvDbViewport::removeSheetView() { setViewLink(this, kHasSheetView, kSheetView, KvDbObjectId()); }

void KvDbViewport::setSheetView(const KvDbObjectId& view) {
  // A null id does not lead to a view and is refused as well; only removeSheetView takes the link
  // away.
  if (!isNamedView(view)) throw KvError(eInvalidXrefId);
  checkSameDrawing(this, view);
  setViewLink(this, kHasSheetView, kSheetView, view);
}

KvDbObjectId KvDbViewport::getLabelBlock() const { return ViewLinks(this).id(kHasLabel, kLabel); }
void KvDbViewport::removeLabelBlock() { setViewLink(this, kHasLabel, kLabel, KvDbObjectId()); }

void KvDbViewport::setLabelBlock(const KvDbObjectId& reference) {
  // Any block reference is accepted as a label. Whether it belongs to this drawing is tested
  // afterwards.
  if (KvDbBlockReference::cast(reference.openObject()).isNull()) throw KvError(eInvalidXrefId);
  checkSameDrawing(this, reference);
  setViewLink(this, kHasLabel, kLabel, reference);
}
