// Operations, overrules, protocol extensions, and notifications of the graphics system.
#include "DbEntityExtensions.h"
#include "DbEntityOverrule.h"
#include "DbSubentId.h"
#include "DbUtils.h"
#include "Ge/KvGePlane.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "GiContextForDbDatabase.h"
#include "ResBuf.h"
#include "Screen.h"
#include "TestEntities.h"
#include <functional>

namespace {

// A wire fresh from add() has this corner at (4, 3, 0), so a test can read a scaling, shift or
// margin off a single point.
KvGePoint3d farCorner(const KvDbEntity* entity) {
  KvGeExtents3d extents;
  EXPECT_EQ(entity->getGeomExtents(extents), eOk);
  return extents.maxPoint();
}

// Applies to entities of one colour, during its lifetime.
template<class Overrule, int kind> struct ForColor : KvStaticRxObject<Overrule> {
  // Registration is for the base class of entities, so the overrule is considered for each of them
  // and isApplicable() makes the choice. Overruling also has to be switched on globally.
  explicit ForColor(int colorIndex) : index(colorIndex) {
    KvRxOverrule::addOverrule(KvDbEntity::desc(), this, kind);
    KvRxOverrule::s_bIsOverruling = true;
  }
  // The registry holds a plain pointer to this object, which lives on the stack of a test, so it
  // must be taken out before it dies. The global switch goes off as well, so overrules used
  // together should share one scope.
  ~ForColor() override {
    KvRxOverrule::removeOverrule(KvDbEntity::desc(), this, kind);
    KvRxOverrule::s_bIsOverruling = false;
  }
  bool isApplicable(const KvRxObject* entity) const override { return KvDbEntity::cast(entity)->colorIndex() == index; }
  int index;
};

struct Margin : ForColor<KvDbGeometryOverrule, KvRx::kGeometryOverrule> {
  using ForColor::ForColor;
  KvResult getGeomExtents(const KvDbEntity* entity, KvGeExtents3d& extents) override {
    // The call to the base class passes the question on to the next applicable overrule or finally
    // to the entity. Margins therefore add up when several apply.
    const KvResult result = KvDbGeometryOverrule::getGeomExtents(entity, extents);
    extents.expandBy({10, 0, 0});
    return result;
  }
};

struct Contrary : ForColor<KvDbVisibilityOverrule, KvRx::kVisibilityOverrule> {
  using ForColor::ForColor;
  KvDb::Visibility visibility(const KvDbEntity*) override { return KvDb::kInvisible; }
  KvResult setVisibility(KvDbEntity* entity, KvDb::Visibility wanted, bool doSubents) override {
    // Negation swaps the two values of the enumeration, so a request to show an entity stores it
    // as hidden.
    return KvDbVisibilityOverrule::setVisibility(entity, KvDb::Visibility(!wanted), doSubents);
  }
};

// Counts how often it is found, and leaves the operation to the entity.
template<class Overrule, int kind> struct Counting : ForColor<Overrule, kind> {
  // The colour index is of no use here, because isApplicable() below accepts any entity.
  Counting() : ForColor<Overrule, kind>(0) {}
  // The result is true for each call, so the overrule really takes part and its inherited methods
  // forward to the entity.
  bool isApplicable(const KvRxObject*) const override { return ++found > 0; }
  mutable int found = 0;
};

struct Traits : KvStaticRxObject<KvGiSubEntityTraits> {
  // An entity asks this before it sets traits, and leaves out those that the answer does not
  // request.
  KvUInt32 setupForEntity() override { return wanted; }
  KvUInt32 wanted = 0;
};

} // namespace

TEST_F(Entities, areMeasuredByWhatTheyDrawAndMovedAsCopies) {
  const WirePtr wire = add();
  // Even a hidden entity can be measured; its extents come from what it would draw.
  EXPECT_EQ(wire->setVisibility(KvDb::kInvisible), eOk);
  KvDbEntityPtr copy;
  EXPECT_EQ(wire->getTransformedCopy(KvGeMatrix3d::scaling(2.0), copy), eOk);
  EXPECT_EQ(farCorner(copy), KvGePoint3d(8, 6, 0));
  EXPECT_FALSE(copy->isDBRO());
  // A list without indices is refused, while index 0 in the next call moves a grip, so that the
  // highest z grows from 0 to 1.
  EXPECT_EQ(wire->moveGripPointsAt({}, {0, 0, 1}), eInvalidInput);
  EXPECT_EQ(wire->moveGripPointsAt({0}, {0, 0, 1}), eOk);
  EXPECT_EQ(farCorner(wire), KvGePoint3d(4, 3, 1));

  const KvDbEntityPtr bare = KvDbEntity::createObject();
  KvGeExtents3d extents({0, 0, 0}, {1, 1, 1});
  EXPECT_EQ(bare->getGeomExtents(extents), eNoExtents);
  EXPECT_EQ(bare->getTransformedCopy(KvGeMatrix3d::scaling(2.0), copy), eNotImplemented);
  // The variable still held the scaled wire from above, so a failed call must clear it rather than
  // leave the old result.
  EXPECT_TRUE(copy.isNull());
  // The scale doubles y alone, which the base class rejects.
  EXPECT_EQ(bare->transformBy(KvGeMatrix3d::scaling(KvGeScale3d(1, 2, 1))), eNotUniform);
  asserted("Invalid Execution.");
}

TEST_F(Entities, obeyTheOverrulesThatChooseThem) {
  const WirePtr red = add(), green = add();
  EXPECT_EQ(red->setColorIndex(1), eOk);
  EXPECT_EQ(green->setColorIndex(3), eOk);
  // The overrule for colour 5 stands between two that apply to red, to show that the chain skips
  // it and goes on: 4 + 10 + 10 = 24. The green wire keeps its 4.
  Margin first(1), between(5), last(1);
  Contrary contrary(1);
  EXPECT_EQ(farCorner(red).x, 24);
  EXPECT_EQ(farCorner(green).x, 4);
  EXPECT_EQ(red->setAttributes(nullptr), KvGiDrawable::kDrawableIsAnEntity | KvGiDrawable::kDrawableIsInvisible);
  EXPECT_EQ(green->setAttributes(nullptr), KvGiDrawable::kDrawableIsAnEntity);

  // Write access is given up before the undo record starts, so that the next opening for write,
  // and the change made through it, belong to that record.
  red->downgradeOpen();
  database->startUndoRecord();
  EXPECT_EQ(openAs<Wire>(red->objectId())->setVisibility(KvDb::kVisible), eOk);
  EXPECT_TRUE(record(red)->isInvisible());
  database->undo();
  // With overruling off, the stored values become visible: undo has restored the visibility and
  // the margins no longer count.
  KvRxOverrule::s_bIsOverruling = false;
  EXPECT_EQ(red->visibility(), KvDb::kVisible);
  EXPECT_EQ(farCorner(red).x, 4);
}

TEST_F(Entities, askTheOverrulesOfOneKindForEachOperation) {
  const Counting<KvDbGeometryOverrule, KvRx::kGeometryOverrule> geometry;
  const Counting<KvDbTransformOverrule, KvRx::kTransformOverrule> transform;
  const Counting<KvDbOsnapOverrule, KvRx::kOsnapOverrule> osnap;
  const Counting<KvDbGripOverrule, KvRx::kGripOverrule> grip;
  const Counting<KvDbSubentityOverrule, KvRx::kSubentityOverrule> subentity;
  // Collects the counters so that each operation can be checked against all five kinds, not just
  // against the one that should be asked.
  const int* const counts[] = {&geometry.found, &transform.found, &osnap.found, &grip.found, &subentity.found};
  const WirePtr wire = add();
  KvArray<KvGePoint3d> points;
  KvDbGripDataPtrArray grips;
  KvArray<KvRxObjectPtr> pieces;
  KvGeExtents3d box;
  KvGeMatrix3d matrix;
  const KvDbFullSubentPath path;
  const KvGeVector3d up = KvGeVector3d::kZAxis;
  const KvGePlane plane(KvGePoint3d::kOrigin, up);
  // Each row names the counter that must rise, the expected result and the call. Calls that return
  // a bool or a pointer are turned into eOk for the expected answer and eInvalidInput otherwise;
  // those without a result use the comma operator.
  const std::tuple<const int*, KvResult, std::function<KvResult()>> operations[] = {
      {&geometry.found, eNotApplicable, [&] { return wire->intersectWith(wire, KvDb::kExtendNone, points); }},
      {&geometry.found, eNotApplicable, [&] { return wire->intersectWith(wire, KvDb::kExtendNone, plane, points); }},
      {&transform.found, eNotImplemented, [&] { return wire->explode(pieces); }},
      {&transform.found, eOk, [&] { return wire->cloneMeForDragging() ? eOk : eInvalidInput; }},
      {&transform.found, eOk, [&] { return wire->hideMeForDragging() ? eInvalidInput : eOk; }},
      {&osnap.found, eOk, [&] { return wire->isContentSnappable() ? eOk : eInvalidInput; }},
      {&grip.found, eNotApplicable, [&] { return wire->getGripPoints(points); }},
      {&grip.found, eNotApplicable, [&] { return wire->getGripPoints(grips, 1, 1, up, 0); }},
      {&grip.found, eNotApplicable, [&] { return wire->moveGripPointsAt(KvArray<void*>(), up, 0); }},
      {&grip.found, eNotApplicable, [&] { return wire->getStretchPoints(points); }},
      {&grip.found, eInvalidInput, [&] { return wire->moveStretchPointsAt({}, up); }},
      {&grip.found, eOk, [&] { return wire->gripStatus({}), eOk; }},
      {&subentity.found, eOk, [&] { return wire->subentPtr(path).isNull() ? eOk : eInvalidInput; }},
      {&subentity.found, eNotImplemented, [&] { return wire->getSubentClassId(path, nullptr); }},
      {&subentity.found, eNotImplemented, [&] { return wire->getSubentPathGeomExtents(path, box); }},
      {&subentity.found, eNotImplemented, [&] { return wire->addSubentPaths({path}); }},
      {&subentity.found, eNotImplemented, [&] { return wire->deleteSubentPaths({path}); }},
      {&subentity.found, eNotImplemented, [&] { return wire->transformSubentPathsBy({path}, matrix); }},
      {&subentity.found, eNotApplicable, [&] { return wire->getGripPointsAtSubentPath(path, grips, 1, 1, up, 0); }},
      {&subentity.found, eNotApplicable, [&] { return wire->moveGripPointsAtSubentPaths({path}, {}, up, 0); }},
      {&subentity.found, eOk, [&] { return wire->subentGripStatus({}, path), eOk; }},
      {&subentity.found, eNotImplemented, [&] { return wire->getCompoundObjectTransform(matrix); }},
  };
  for (size_t n = 0; n < std::size(operations); ++n) {
    // Rows have no names, so a failure is reported with the row's number.
    SCOPED_TRACE(n);
    const auto& [asked, expected, operation] = operations[n];
    std::vector<int> before;
    // The target is the present count, plus one for the kind that this row should ask. Comparing
    // all counters afterwards proves that this kind was asked exactly once and the others not at
    // all.
    for (const int* count : counts) before.push_back(*count + (count == asked));
    EXPECT_EQ(operation(), expected);
    for (size_t i = 0; i < before.size(); ++i) EXPECT_EQ(*counts[i], before[i]);
  }
  asserted("!grips.isNull()");
}

TEST_F(Entities, getGripsFromTheExtensionOfTheirClass) {
  // Supplies snap points only; for the other questions it keeps the answers of its base class.
  struct Ends : KvStaticRxObject<KvDbGripPointsPE> {
    KvResult getOsnapPoints(const KvDbEntity* entity, KvDb::OsnapMode, int, const KvGePoint3d&, const KvGePoint3d&,
                            const KvGeMatrix3d&, KvArray<KvGePoint3d>& points) const override {
      points.append(Wire::cast(entity)->ends[1]);
      return eOk;
    }
  } ends;
  const WirePtr wire = add();
  KvArray<KvGePoint3d> points;
  const auto snap = [&] { return wire->getOsnapPoints({}, 0, {}, {}, {}, points, KvGeMatrix3d()); };
  EXPECT_EQ(snap(), eNotApplicable);
  EXPECT_EQ(wire->intersectWith(wire, KvDb::kExtendNone, points), eNotApplicable);
  // The extension is attached to the class, not to this wire, and so would affect later tests. It
  // also lives on the stack, so delX() at the end has to remove it.
  Wire::desc()->addX(KvDbGripPointsPE::desc(), &ends);
  EXPECT_EQ(snap(), eOk);
  // The two refused calls before must have added nothing, so the only point is the one from the
  // extension.
  EXPECT_EQ(points.size(), 1u);
  EXPECT_EQ(wire->moveGripPointsAt({0}, {1, 0, 0}), eNotApplicable) << "the extension has the word now";
  Wire::desc()->delX(KvDbGripPointsPE::desc());
}

TEST_F(Entities, areDrawnFromStoredGraphicsByWhoKnowsThem) {
  struct Dot : KvDbEntityWithGrDataPE {
    bool worldDraw(const KvDbEntity*, KvGiWorldDraw* draw) const override {
      draw->geometry().circle({1, 1, 0}, 1, KvGeVector3d::kZAxis);
      return true;
    }
  };
  // The constructor has to be set before addX_to(), which creates the extension through it.
  KvDbEntityWithGrDataPE::desc()->setConstructor([] { return KvRxObjectPtr(KvRxObjectImpl<Dot>::createObject()); });
  KvDbEntityWithGrDataPE::addX_to(KvDbEntity::desc());
  const KvDbEntityPtr bare = KvDbEntity::createObject();
  // A bare entity normally has no extents. Now it is measured by the circle drawn for it, whose
  // centre (1, 1) and radius 1 put the far corner at (2, 2).
  EXPECT_EQ(farCorner(bare), KvGePoint3d(2, 2, 0));
  KvDbEntityWithGrDataPE::delX_from(KvDbEntity::desc());
  EXPECT_TRUE(KvDbEntityWithGrDataPE::cast(bare).isNull());
}

TEST_F(Entities, giveTheTraitsThatAreWanted) {
  const WirePtr wire = add();
  setNonDefaultProperties(wire);
  const KvGiMapper given = mapper();
  wire->setMaterialMapper(&given);
  Traits traits;
  wire->setAttributes(&traits);
  EXPECT_EQ(walls, traits.layer());
  EXPECT_EQ(dashed, traits.lineType());
  EXPECT_EQ(wire->visualStyleId(), traits.visualStyle());
  EXPECT_EQ(traits.trueColor(), KvCmEntityColor(250, 10, 10));
  EXPECT_EQ(traits.lineTypeScale(), 2.5);
  EXPECT_EQ(traits.lineWeight(), 35);
  EXPECT_EQ(traits.transparency(), alpha(100));
  // Nothing was requested in the first call, so these traits must remain unset although the wire
  // has values for them.
  EXPECT_TRUE(!traits.material() && !traits.mapper() && !traits.plotStyleNameId() && !traits.shadowFlags());

  // The same traits object is used again, now with both groups requested, and only then do they
  // arrive.
  traits.wanted = Traits::kWantsPlotStyle | Traits::kWantsMaterialAndShadows;
  wire->setAttributes(&traits);
  EXPECT_EQ(wire->materialId(), traits.material());
  EXPECT_EQ(*traits.mapper(), given);
  EXPECT_EQ(traits.shadowFlags(), Traits::kDoesNotCast);
  EXPECT_NE(traits.plotStyleNameId(), nullptr);
}

TEST_F(Entities, withoutLineStyleModifiersAreAskedOnceAChange) {
  struct Modifiers : KvStaticRxObject<KvDbDgnLSModifiersPE> {
    // Answers true twice and false from the third time on; false means that there are no modifiers
    // to apply.
    bool setModifiers(const KvDbEntity*, KvGiSubEntityTraits*) const override { return ++asked < 3; }
    mutable int asked = 0;
  } modifiers;
  Wire::desc()->addX(KvDbDgnLSModifiersPE::desc(), &modifiers);
  const WirePtr wire = add();
  // A wire without extended data is never asked. After the first addition it is asked until the
  // third answer is false, and the last two of the five calls rely on that. The next addition
  // makes the answer stale, so one more question follows, which gives 4.
  for (const int asked : {0, 3, 4}) {
    Traits traits;
    for (int i = 0; i < 5; ++i) wire->setAttributes(&traits);
    EXPECT_EQ(modifiers.asked, asked);
    KvDbUtils::appendAcadXData(wire, KvResBuf::newRb(1000, L"more"));
  }
  Wire::desc()->delX(KvDbDgnLSModifiersPE::desc());
}

TEST_F(Entities, tellTheGraphicsSystemThatHasDrawnThem) {
  struct TwoMarkers : ForColor<KvDbSubentityOverrule, KvRx::kSubentityOverrule> {
    using ForColor::ForColor;
    KvResult getGsMarkersAtSubentPath(const KvDbEntity*, const KvDbFullSubentPath&, KvArray<int>& markers) override {
      markers = {7, 8};
      return eOk;
    }
  };
  Screen screen;
  const WirePtr outer = Wire::createObject(), wire = Wire::createObject(), loose = Wire::createObject();
  // The owner 0xA00 is only a handle without an object, yet it must still show up in the paths
  // reported below.
  const KvDbObjectId outerId = database->addKvDbObject(outer, database->getKvDbObjectId(0xA00, true), 0xB00);
  const KvDbObjectId id = database->addKvDbObject(wire, outerId, 0xC00);
  EXPECT_EQ(wire->setLayer(walls), eOk);
  openAs<KvDbLayerTableRecord>(walls)->setIsLocked(true);
  services.setHonourLockedLayer(true);
  // Nothing is listening yet, so this call must leave no trace in what is heard later. The locked
  // layer does not prevent highlighting.
  wire->highlight();
  EXPECT_TRUE(wire->isWriteEnabled() && !wire->isNewObject());

  for (const WirePtr& drawn : {wire, loose}) drawn->setGsNode(&screen.node);
  wire->highlight();
  loose->highlight(false);
  // The path runs from the entity outwards and ends with the owner of its outermost object. Alone,
  // C00 is followed by its owner B00; with the path of outer and wire, the owner A00 of outer is
  // added. An entity outside a drawing has only itself.
  EXPECT_EQ(screen.heard(), "on0 C00 B00;off0 itself 0;");
  KvDbFullSubentPath part(KvDbObjectIdArray{outerId, id}, KvDbSubentId());
  wire->highlight(true, &part);
  EXPECT_EQ(screen.heard(), "on0 C00 B00 A00;");
  // Index 256 is ByLayer, the colour that the wire still has. The overrule returns two markers,
  // and each leads to a message of its own.
  const TwoMarkers markers(256);
  wire->highlight(true, &part);
  EXPECT_EQ(screen.heard(), "on7 C00 B00 A00;on8 C00 B00 A00;");
  // A path without any objects cannot say what to highlight and is refused.
  part.objectIds().clear();
  EXPECT_EQ(errorCodeOf([&] { wire->highlight(true, &part); }), eInvalidInput);

  wire->recordGraphicsModified();
  EXPECT_TRUE(wire->isModifiedGraphics());
  // The recorded change reaches the screen once; asking for the update of a layer fails and adds
  // no message.
  EXPECT_EQ(kvdbEntUpd(id), eOk);
  EXPECT_EQ(kvdbEntUpd(walls), eNotAnEntity);
  EXPECT_EQ(screen.heard(), "graphics;modified;");
  // The wire stays in the drawing, which outlives the local screen, so its pointer to the node
  // must be cleared first.
  for (const WirePtr& drawn : {wire, loose}) drawn->setGsNode(nullptr);
}

TEST_F(Entities, areDrawnInAContextThatOutlivesItsDrawing) {
  const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
  context->setDatabase(database);
  database->setLTSCALE(4);
  EXPECT_EQ(context->commonLinetypeScale(), 4);
  EXPECT_EQ(walls, context->openDrawable(context->getStubByID(walls.getHandle()))->id());
  // The context must not keep the drawing alive. After the release it reports no database, and the
  // linetype scale falls back from 4 to 1.
  database.release();
  EXPECT_EQ(context->database(), nullptr);
  EXPECT_EQ(context->commonLinetypeScale(), 1);
}
