// Selection filters, compared with a plain search.
#include "FromEnvironment.h"
#include "Changes.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbSelectionSet.h"
#include "TestReferences.h"
#include <functional>
#include <random>

namespace {

using Item = KvResBufPtr;
using Accepts = std::function<bool(const KvDbEntity&)>;

// Links the buffers themselves, not copies, and returns the first one. An empty vector gives a
// null pointer, which the tests use as a filter without conditions. A second call with a longer
// vector also lengthens the chain that the first call built.
Item list(const std::vector<Item>& items) {
  for (size_t i = 1; i < items.size(); ++i) items[i - 1]->setNext(items[i]);
  return items.empty() ? Item() : items[0];
}
Item named(int code, const KvChar* value) { return KvResBuf::newRb(code, value); }
Item number(int code, KvInt16 value) { return KvResBuf::newRb(code, value); }

// The random choices come from the fixed seed 7, so they are the same in each test. The names
// Walls and WALL share their first four letters if case is ignored, so a filter that compares just
// the beginning of a name would be noticed.
class Filters : public References {
protected:
  Filters() {
    for (const KvChar* name : {L"Walls", L"WALL", L"Doors"})
      addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name);
    addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Hidden");
    std::mt19937 random(7);
    const auto any = [&](unsigned count) { return random() % count; };
    constexpr const KvChar *kLayers[] = {L"0", L"Walls", L"WALL", L"Doors"},
                           *kLinetypes[] = {L"ByLayer", L"ByBlock", L"Continuous", L"Hidden"};
    for (int i = 0; i < 300; ++i) {
      KvDbEntityPtr entity;
      switch (any(4)) {
      case 0: entity = KvDbLine::createObject(); break;
      case 1: entity = KvDbCircle::createObject(); break;
      case 2: entity = KvDbPoint::createObject(); break;
      default: entity = References::text<KvDbText>();
      }
      // An entity that is already in the database must not be appended again. Of the others about
      // two thirds go to model space, as any(3) is nonzero for 1 and 2.
      if (!entity->isDBRO())
        block(any(3) ? database->getModelSpaceId() : database->getPaperSpaceId())->appendKvDbEntity(entity);
      if (entity->blockId().isNull()) continue;
      kvThrowIfFailed(entity->setLayer(kLayers[any(4)]));
      kvThrowIfFailed(entity->setLinetype(kLinetypes[any(4)]));
      // About half of the entities get 256, the colour of the layer, and the others 0, 1 or 2.
      // Grammar draws its colours in the same way, so that its conditions find something.
      kvThrowIfFailed(entity->setColorIndex(static_cast<KvUInt16>(any(2) ? any(3) : 256)));
      if (any(4) == 0) kvThrowIfFailed(entity->setVisibility(KvDb::kInvisible));
    }
  }
  // Opens each entity that a selection without a filter returns and asks the function. The ids
  // keep the order of that selection and the tests compare whole arrays, so a filtered selection
  // has to return them in this order too.
  KvDbObjectIdArray search(const Accepts& accepts) {
    KvDbObjectIdArray found;
    const KvDbObjectIdArray all = KvDbSelectionSet::select(database)->objectIdArray();
    for (const KvDbObjectId& id : all)
      if (accepts(*openAs<KvDbEntity>(id, KvDb::kForRead))) found.append(id);
    return found;
  }
  KvDbObjectIdArray select(const Item& filter) { return KvDbSelectionSet::select(database, filter)->objectIdArray(); }
  bool isInModel(const KvDbEntity& entity) const { return entity.blockId() == database->getModelSpaceId(); }
};

// Random conditions, and the same as a function.
class Grammar {
public:
  // All choices follow from the seed, so a failed run can be repeated with the seed that the trace
  // shows.
  Grammar(unsigned seed, const KvDbObjectId& modelSpace) : m_random(seed), m_modelSpace(modelSpace) {}

  // Appends the items of one condition and returns a function that must give the same answer.
  // Simple conditions are the first six cases, with one item each and no operator. Otherwise two
  // of ten cases are groups, which call this again. A group holds 1.5 conditions on average, so it
  // leads to 0.3 further groups and the nesting ends.
  Accepts addCondition(std::vector<Item>& items, bool isSimple) {
    switch (any(isSimple ? 6 : 10)) {
    case 0: {
      const KvChar* type = pick({L"LINE", L"line,circle", L"*E*", L"DIMENSION"});
      items.push_back(named(0, type));
      // The text is captured as a KvString because == on two plain pointers would compare
      // addresses. The answer for *E* relies on POINT being the one type name in the drawing
      // without an E; an ARC in the drawing would break it. DIMENSION accepts nothing.
      return [type = KvString(type)](const KvDbEntity& entity) {
        const KvString name = entity.isA()->dxfName();
        return type == L"LINE"  ? name == L"LINE"
               : type == L"*E*" ? name != L"POINT"
                                : type != L"DIMENSION" && (name == L"LINE" || name == L"CIRCLE");
      };
    }
    case 1: {
      const KvChar* layer = pick({L"walls", L"Doors", L"0"});
      items.push_back(named(8, layer));
      // Case must not matter here: "walls" has to find the entities on Walls, but not those on
      // WALL.
      return [layer](const KvDbEntity& entity) { return entity.layer().iCompare(layer) == 0; };
    }
    case 2: {
      const KvChar* linetype = pick({L"bylayer", L"Hidden"});
      items.push_back(named(6, linetype));
      return [linetype](const KvDbEntity& entity) { return entity.linetype().iCompare(linetype) == 0; };
    }
    case 3: {
      const auto color = static_cast<KvInt16>(any(2) ? any(3) : 256);
      items.push_back(number(62, color));
      return [color](const KvDbEntity& entity) { return entity.colorIndex() == color; };
    }
    case 4: {
      const auto hidden = static_cast<KvInt16>(any(2));
      items.push_back(number(60, hidden));
      // The number is compared with the enumeration itself, so 1 stands for kInvisible and 0 for
      // visible entities.
      return [hidden](const KvDbEntity& entity) { return entity.visibility() == hidden; };
    }
    case 5: {
      const auto paper = static_cast<KvInt16>(any(2));
      items.push_back(number(67, paper));
      // The comparison of the blocks gives 0 or 1, so whatever is not in model space counts as
      // paper. The id is copied into the function, which therefore does not depend on the life of
      // the Grammar.
      return [paper, model = m_modelSpace](const KvDbEntity& entity) { return (entity.blockId() != model) == paper; };
    }
    case 6: {
      const KvChar* notEqual = pick({L"!=", L"<>", L"/="});
      // The operator is an item of its own in front of the value it applies to, so this condition
      // takes two items.
      items.push_back(named(-4, notEqual));
      items.push_back(named(8, L"Walls"));
      return [](const KvDbEntity& entity) { return entity.layer() != L"Walls"; };
    }
    case 7:
      items.push_back(named(-4, L">="));
      items.push_back(number(62, 2));
      // 256 is compared as a plain number: colours 0 and 1 are refused, 2 and 256 are accepted.
      return [](const KvDbEntity& entity) { return entity.colorIndex() >= 2; };
    default: return addGroup(items);
    }
  }

private:
  unsigned any(unsigned count) { return m_random() % count; }
  const KvChar* pick(std::initializer_list<const KvChar*> texts) {
    return texts.begin()[any(static_cast<unsigned>(texts.size()))];
  }
  Accepts addGroup(std::vector<Item>& items) {
    constexpr const KvChar *kBegin[] = {L"<AND", L"<or", L"<XOR", L"<NOT"},
                           *kEnd[] = {L"and>", L"OR>", L"XOR>", L"NOT>"};
    // NOT takes exactly one condition and XOR exactly two; other counts are errors, which
    // throwForErrorsAndRemainUsable covers. AND and OR get 0 to 3. The mixed case of the operators
    // is intended, as it must not matter.
    const unsigned kind = any(4), count = kind == 3 ? 1 : kind == 2 ? 2 : any(4);
    items.push_back(named(-4, kBegin[kind]));
    std::vector<Accepts> parts;
    for (unsigned i = 0; i < count; ++i) parts.push_back(addCondition(items, false));
    items.push_back(named(-4, kEnd[kind]));
    // One count of the true parts answers for all four kinds. With no parts AND is true, since 0
    // == 0, and OR is false, since 0 > 0 does not hold.
    return [parts, kind](const KvDbEntity& entity) {
      const auto numTrue =
          static_cast<size_t>(std::ranges::count_if(parts, [&](const Accepts& part) { return part(entity); }));
      return kind == 0 ? numTrue == parts.size() : kind == 1 ? numTrue > 0 : kind == 2 ? numTrue == 1 : numTrue == 0;
    };
  }
  std::mt19937 m_random;
  const KvDbObjectId m_modelSpace;
};

} // namespace

TEST_F(Filters, pickWhatAPlainSearchPicks) {
  const auto runs = static_cast<unsigned>(fromEnvironment("KV_SELECTION_RUNS", 60));
  for (unsigned seed = 1; seed <= runs; ++seed) {
    SCOPED_TRACE(seed);
    Grammar grammar(seed, database->getModelSpaceId());
    std::vector<Item> items;
    std::vector<Accepts> conditions;
    // Odd seeds give 1 or 3 simple conditions, even seeds 0 or 2 of all kinds. Seed 4, for
    // example, has none: the filter is null, all_of is true for an empty vector, and the whole
    // drawing is expected.
    const bool isSimple = seed % 2 != 0;
    for (unsigned i = 0; i < seed % 4; ++i) conditions.push_back(grammar.addCondition(items, isSimple));
    const KvDbObjectIdArray expected = search([&](const KvDbEntity& entity) {
      return std::ranges::all_of(conditions, [&](const Accepts& condition) { return condition(entity); });
    });
    EXPECT_EQ(select(list(items)), expected);
    if (!isSimple) continue;
    // An empty AND group accepts everything, so the result must stay the same although the filter
    // is no longer a plain list of values.
    items.push_back(named(-4, L"<AND")); // the same in the general way
    items.push_back(named(-4, L"AND>"));
    EXPECT_EQ(select(list(items)), expected);
  }
}

TEST_F(Filters, compareDxfGroups) {
  const KvDbCirclePtr circle = KvDbCircle::createObject();
  circle->setRadius(2.5);
  const KvDbObjectId id = block(database->getModelSpaceId())->appendKvDbEntity(circle);
  database->newRegApp(L"MyApp");
  // The data is stored under a registered application, so the name is registered first.
  circle->setXData(list({named(1001, L"MyApp"), named(1000, L"x")}));
  const auto real = [](double value) { return KvResBuf::newRb(40, value); };
  // The circle keeps colour 256, which is 0x100. With & one common bit is enough: 0x104 shares
  // 0x100 with it, 4 shares nothing. With &= all bits of the value have to be there. In the case
  // with two reals >= 2 holds for the first, but the second has no operator and is compared for
  // equality, and 2.5 is not 2.
  const struct {
    const char* name;
    Item filter;
    bool isAccepted;
  } cases[] = {
      {"nothing", nullptr, true},
      {"real", list({named(-4, L">="), real(2.5)}), true},
      {"the operator is for one item", list({named(-4, L">="), real(2), real(2)}), false},
      {"no bits in reals", list({named(-4, L"&"), real(2.5)}), false},
      {"any value", list({named(-4, L"*"), real(9)}), true},
      {"any value of a missing group", list({named(-4, L"*"), named(1, L"x")}), false},
      {"bits", list({named(-4, L"&"), number(62, 0x104)}), true},
      {"other bits", list({named(-4, L"&"), number(62, 4)}), false},
      {"all bits", list({named(-4, L"&="), number(62, 256)}), true},
      {"layout", named(410, L"model"), true},
      {"point", KvResBuf::newRb(10, KvGePoint3d()), true},
      {"application", list({KvResBuf::newRb(-3), named(1001, L"my*")}), true},
      {"other application", list({KvResBuf::newRb(-3), named(1001, L"MyApp2")}), false},
  };
  for (const auto& c : cases)
    EXPECT_EQ(KvDbParametrizedSF::createObject(c.filter, database)->accept(id), c.isAccepted) << c.name;
}

TEST_F(Filters, findNamesThatContainWildcards) {
  // In a pattern # stands for a digit and [old] for one of three letters, so these names do not
  // match themselves as patterns. The filter has to find them as plain names too, still without
  // regard to case.
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 0, 0});
  addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Fence #1");
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"[Old]");
  kvThrowIfFailed(openAs<KvDbEntity>(line)->setLinetype(L"Fence #1"));
  kvThrowIfFailed(openAs<KvDbEntity>(line)->setLayer(L"[Old]"));
  database->newRegApp(L"APP#1");
  openAs<KvDbEntity>(line)->setXData(list({named(1001, L"APP#1"), named(1000, L"x")}));
  for (const Item& filter :
       {named(6, L"fence #1"), named(8, L"[old]"), list({KvResBuf::newRb(-3), named(1001, L"app#1")})})
    EXPECT_EQ(select(filter), KvDbObjectIdArray{line}) << filter->restype();
}

TEST_F(Filters, throwForErrorsAndRemainUsable) {
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 0, 0});
  const auto group = [](const KvChar* begin, int count, const KvChar* end) {
    std::vector<Item> items{named(-4, begin)};
    for (int i = 0; i < count; ++i) items.push_back(named(0, L"LINE"));
    items.push_back(named(-4, end));
    return list(items);
  };
  // In order: wrong counts for NOT and XOR, a group closed by another operator, a group without an
  // end, a begin without content, an end without a begin, an unknown operator, an operator before
  // an application name, extended data without -3, and handles or ids. The fifth starts with
  // CIRCLE, which already refuses the line, so the rest of a chain has to be checked even when the
  // answer is known.
  const Item malformed[] = {group(L"<NOT", 2, L"NOT>"),
                            group(L"<XOR", 1, L"XOR>"),
                            group(L"<AND", 1, L"OR>"),
                            list({named(-4, L"<AND"), named(0, L"LINE")}),
                            list({named(0, L"CIRCLE"), named(-4, L"<OR")}),
                            named(-4, L"AND>"),
                            named(-4, L"~"),
                            list({named(-4, L"="), named(1001, L"MyApp")}),
                            named(1000, L"x"),
                            named(5, L"1F"),
                            KvResBuf::newRb(330, line),
                            KvResBuf::newRb(-1, line)};
  for (const Item& conditions : malformed) {
    // Creating the filter with a bad chain must succeed, since this call is outside errorCodeOf.
    // The error comes from accept, the chain can still be read back, and new conditions make the
    // same object work again.
    const KvDbParametrizedSFPtr filter = KvDbParametrizedSF::createObject(conditions, database);
    EXPECT_EQ(errorCodeOf([&] { (void)filter->accept(line); }), eInvalidResBuf) << conditions->restype();
    EXPECT_TRUE(kvdbCompareRbChains(filter->conditions(), conditions));
    filter->setConditions(named(0, L"LINE"), database);
    EXPECT_TRUE(filter->accept(line));
  }
  EXPECT_EQ(errorCodeOf([&] { (void)KvDbSelectionSet::select(database, database); }), eNotThatKindOfClass);
  // The id is that of a block, not of an entity, so even a condition that matches every type name
  // must end in an error.
  EXPECT_EQ(errorCodeOf([&] { (void)KvDbParametrizedSF::createObject(named(0, L"*"), database)->accept(door); }),
            eNotThatKindOfClass);
}

TEST_F(Filters, changeNothingInTheDrawing) {
  // Undoing the new line leaves something to redo. A selection that wrote to the drawing could
  // lose it, and the line would stay erased after redo.
  database->startUndoRecord();
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 0, 0});
  database->undo();
  Changes changes;
  // The reactor is added after undo and removed before redo, so that it counts just what the
  // selections do. It must be removed before it goes out of scope.
  database->addReactor(&changes);
  (void)KvDbSelectionSet::select(database, list({named(-4, L"*"), named(8, L"*")}));
  // This selection goes through the active viewport and its view, which the one above does not
  // need.
  const KvGePoint3d corners[] = {{-9, -9, 0}, {99, 99, 0}};
  (void)KvDbSelectionSet::select(database->activeViewportId(), 2, corners, KvDbVisualSelection::kCrossing);
  database->removeReactor(&changes);
  EXPECT_EQ(changes.count, 0);
  database->redo();
  EXPECT_FALSE(line.isErased());
}
