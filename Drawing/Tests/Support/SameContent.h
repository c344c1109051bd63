// Compares an object with its counterpart in another drawing, and all objects to which they refer. The handles may
// differ, but references that lead to one object in the first drawing must lead to one object in the other.
//
//   EXPECT_TRUE(ContentComparison(space, copiedSpace).differences.empty());
#pragma once

#include "DbBlockTableRecord.h"
#include "DbXrecord.h"
#include "SameDrawings.h"

// The constructor does the whole comparison: it pairs the two given objects and then works through
// a list of waiting pairs. For each pair, both objects write their values into a Fields filer,
// which collects texts to be compared and ids to be followed. Ids at the same position are paired
// by arePartners, which queues each new pair, so the comparison spreads along the references. A
// pair is queued only once, so cycles of references come to an end.
class ContentComparison {
public:
  ContentComparison(const KvDbObjectId& first, const KvDbObjectId& second) {
    (void)arePartners(first, second);
    while (!m_waiting.empty()) {
      // Copied before pop_back, because compare adds to m_waiting.
      const auto [a, b] = m_waiting.back();
      m_waiting.pop_back();
      compare(a.openObject(), b.openObject());
    }
  }
  std::vector<DrawingImage::Difference> differences;

private:
  using Ids = std::vector<KvDbObjectId>;
  struct Fields : DrawingImage::Values {
    explicit Fields(const KvDbObject* object)
        : Values(object->database(), object->isKindOf(KvDbEntity::desc()) ? kPageFiler : kFileFiler),
          isBlock(object->isKindOf(KvDbBlockTableRecord::desc())) {
      // The items of an xrecord go through noteItems, so that handles among them are followed as
      // references.
      if (const KvDbXrecordPtr xrecord = KvDbXrecord::cast(object); !xrecord.isNull())
        noteItems(xrecord->rbChain(database()));
      else
        object->dwgOutFields(this);
      noteItems(object->xData());
      if (isBlock)
        for (const KvDbObjectId& id : static_cast<const KvDbBlockTableRecord*>(object)->ids(true, true, true))
          ids.push_back(id); // as drawn
    }
    void noteItems(KvResBufPtr item) {
      for (; !item.isNull(); item = item->next())
        if (item->restype() == 1005)
          wrId(KvDb::kSoftPointerRef, m_pDrawing->getKvDbObjectId(item->getHandle()));
        else
          kvdbDwgOutResBufChain(this, item);
    }
    // "*U12" and "*U7" both become "*U", while a name without an asterisk is compared in full.
    void wrString(const KvString& v) override { // anonymous blocks are numbered anew
      Values::wrString(isBlock && v.left(1) == L"*" ? v.left(2) : v);
    }
    // Handles may differ, so they leave no text.
    void wrDbHandle(const KvDbHandle&) override {}
    void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
      if (isBlock && kind == KvDb::kSoftPointerRef) return; // a block lists its references in any order
      // An erased target counts as no reference. The text only tells whether there is an id; which
      // object it means is checked by arePartners.
      ids.push_back(id.isErased() ? KvDbObjectId() : id);
      note(ids.back().isNull() ? "no id" : "id");
    }
    // Must be set before the constructor body, since wrString and wrId already use it during
    // dwgOutFields.
    const bool isBlock;
    Ids ids;
  };

  bool arePartners(const KvDbObjectId& first, const KvDbObjectId& second) {
    if (first.isNull() || second.isNull()) return first.isNull() && second.isNull();
    const auto [partner, isNew] = m_partners.emplace(first, second);
    if (isNew) m_waiting.emplace_back(first, second);
    // emplace keeps an existing entry, so both maps return the earlier pairing. After A-X, the
    // pair A-Y fails in m_partners and B-X fails in m_origins.
    return partner->second == second && m_origins.emplace(second, first).first->second == first;
  }

  void compare(const KvDbObject* a, const KvDbObject* b) {
    const KvDbObjectId root = a->database()->getNamedObjectsDictionaryId();
    if (a->isKindOf(KvDbSymbolTable::desc()) || a->objectId() == root) return; // they list what nothing needs, too
    const auto expectEqual = [&](const std::string& what, const std::string& ofA, const std::string& ofB) {
      if (ofA != ofB) differences.push_back({kvDbGetObjectName(a).toUtf8(), what, ofA, ofB});
      return ofA == ofB;
    };
    // Values of different classes do not correspond, so only the class names are reported.
    if (!expectEqual("", a->isA()->name().toUtf8(), b->isA()->name().toUtf8())) return;
    const Fields first(a), second(b);
    const auto at = [](const Fields& fields, size_t i) {
      return i < fields.texts.size() ? fields.texts[i] : "nothing";
    };
    // With 5 and 7 texts, "#5" and "#6" are reported against "nothing".
    for (size_t i = 0; i < std::max(first.texts.size(), second.texts.size()); ++i)
      expectEqual("#" + std::to_string(i), at(first, i), at(second, i));
    for (size_t i = 0; i < std::min(first.ids.size(), second.ids.size()); ++i)
      if (!arePartners(first.ids[i], second.ids[i]))
        expectEqual("id " + std::to_string(i), nameOf(first.ids[i]), nameOf(second.ids[i]) + " instead");
  }
  static std::string nameOf(const KvDbObjectId& id) { return kvDbGetObjectName(id.openObject()).toUtf8(); }

  std::map<KvDbStub*, KvDbStub*> m_partners, m_origins;
  std::vector<std::pair<KvDbObjectId, KvDbObjectId>> m_waiting;
};
