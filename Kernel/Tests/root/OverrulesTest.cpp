// Overrules replace operations of objects of other classes, one after the other.
#include "KvRxInit.h"
#include "KvRxOverrule.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

constexpr int kKind = KvRx::kGripOverrule;

class Shape : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Shape);
  std::string draw() const;
  virtual std::string ownDraw() const { return "shape"; }
};
class Circle : public Shape {
public:
  KV_DECLARE_MEMBERS(Circle);
  std::string ownDraw() const override { return "circle"; }
};
class Square : public Shape {
public:
  KV_DECLARE_MEMBERS(Square);
  std::string ownDraw() const override { return "square"; }
};
KV_CONS_DEFINE_MEMBERS(Shape, KvRxObject, KvRxObjectImpl<Shape>);
KV_CONS_DEFINE_MEMBERS(Circle, Shape, KvRxObjectImpl<Circle>);
KV_CONS_DEFINE_MEMBERS(Square, Shape, KvRxObjectImpl<Square>);

class DrawOverrule : public KvRxOverrule {
public:
  // Without a class in "only" it applies to all subjects; otherwise the class must be exactly that
  // one, derived classes not included.
  bool isApplicable(const KvRxObject* subject) const override { return !only || subject->isA() == only; }
  // Writes its own name, then passes the subject on to the next overrule in the chain, or to
  // ownDraw when none follows. The result therefore lists the overrules in the order they were
  // called.
  std::string draw(const Shape* subject) const {
    std::string text = name;
    // The comparison ends the recursion: drawing the companion comes back to this overrule, this
    // time with the companion as subject.
    if (companion && subject != companion) text += "{" + companion->draw() + "}"; // calls this overrule again
    const auto following = next(this, subject, kKind);
    return text + " " + (following ? following->draw(subject) : subject->ownDraw());
  }
  std::string name;
  KvRxClass* only = nullptr;
  // A plain pointer that keeps nothing alive, so the shape must outlive its use here.
  const Shape* companion = nullptr;
};

// The entry to the chain. Both first and next give a pointer that is held during the call, so an
// overrule removed meanwhile is not deleted while it draws.
std::string Shape::draw() const {
  const auto overrule = KvRxOverrule::first<DrawOverrule>(this, kKind);
  return overrule ? overrule->draw(this) : ownDraw();
}

KvSmartPtr<DrawOverrule> newOverrule(const char* name) {
  KvSmartPtr<DrawOverrule> overrule = KvRxObjectImpl<DrawOverrule>::createObject();
  overrule->name = name;
  return overrule;
}

class Overrules : public testing::Test {
protected:
  // Parents are registered before derived classes and removed in the opposite order. Square is
  // left out because one test registers it late. The overruling switch is global, so TearDown
  // turns it off again.
  void SetUp() override {
    EXPECT_EQ(kvrxInitialize(nullptr), eOk);
    Shape::rxInit();
    Circle::rxInit();
    KvRxOverrule::s_bIsOverruling = true;
  }
  void TearDown() override {
    KvRxOverrule::s_bIsOverruling = false;
    Circle::rxUninit();
    Shape::rxUninit();
    kvrxUninitialize();
  }
};

} // namespace

TEST_F(Overrules, chainFromTheNewestToTheObjectItselfAlsoWhenNested) {
  auto bold = newOverrule("bold"), red = newOverrule("red"), last = newOverrule("last");
  KvRxOverrule::addOverrule(Shape::desc(), red, kKind);
  KvRxOverrule::addOverrule(Shape::desc(), bold, kKind);
  // The last argument puts this overrule at the end of the chain; without it, the newest goes to
  // the front, as bold does before red.
  KvRxOverrule::addOverrule(Shape::desc(), last, kKind, true);
  Square::rxInit(); // registered later, but also overruled
  KvSmartPtr<Shape> circle = Circle::createObject(), square = Square::createObject();
  EXPECT_EQ(circle->draw(), "bold red last circle");

  bold->companion = square;
  // The drawing of the square runs through the whole chain in the middle of the circle's.
  // Afterwards the outer chain goes on with red, so the nested walk must not disturb its position.
  EXPECT_EQ(circle->draw(), "bold{bold red last square} red last circle");

  last->only = Square::desc();
  // Circles now have red, bold, red, last in their list. The second red is passed over and last
  // does not apply to them, which leaves "red bold circle".
  KvRxOverrule::addOverrule(Circle::desc(), red, kKind); // twice in the list, called once
  bold->companion = nullptr;
  EXPECT_EQ(circle->draw(), "red bold circle");
  // Removing red from Shape takes one entry from the circles, the one in front, so the red behind
  // bold gets its turn. Squares had a single red and lose it.
  KvRxOverrule::removeOverrule(Shape::desc(), red, kKind);
  EXPECT_EQ(circle->draw(), "bold red circle");
  EXPECT_EQ(square->draw(), "bold last square");

  KvRxOverrule::s_bIsOverruling = false;
  EXPECT_EQ(circle->draw(), "circle");
  Square::rxUninit();
}

TEST_F(Overrules, comeAndGoWhileAnotherThreadDraws) {
  KvSmartPtr<Shape> circle = Circle::createObject();
  std::atomic<bool> over = false;
  std::thread reader([&] {
    while (!over) {
      const std::string drawn = circle->draw();
      // At most one overrule is registered at a time, so a drawing has either none or one "red";
      // other texts would mean a chain seen half changed.
      EXPECT_TRUE(drawn == "circle" || drawn == "red circle") << drawn;
    }
  });
  for (int i = 0; i < 500; ++i) {
    const auto red = newOverrule("red"); // the reader may hold the last reference
    KvRxOverrule::addOverrule(Shape::desc(), red, kKind);
    KvRxOverrule::removeOverrule(Shape::desc(), red, kKind);
  }
  over = true;
  reader.join();
}

TEST_F(Overrules, areHeldByWhoeverCallsThem) {
  KvSmartPtr<Shape> circle = Circle::createObject();
  KvRxOverrule::addOverrule(Shape::desc(), newOverrule("red"), kKind);
  const auto called = KvRxOverrule::first<DrawOverrule>(circle, kKind);
  KvRxOverrule::removeOverrule(Shape::desc(), called, kKind);
  // The list has given up its reference and the temporary pointer is gone, so the one left is that
  // of "called".
  EXPECT_EQ(called->numRefs(), 1);
  // The overrule is no longer in the list, so next finds nothing after it and the circle draws
  // itself.
  EXPECT_EQ(called->draw(circle), "red circle");
}
