// The classes of views: which one the library makes, and what they refuse to compile.
#include <gtest/gtest.h>

#include <cstdint>
#include <typeinfo>

#include "mmu/DiraduMmu.h"
#include "nyx/Nyx.h"
#include "nyx/Reflection.h"
#include "phy/HwPhyDiradu.h"
#include "types/HwDbgCounterDiradu.h"
#include "types/TorvaneTypes.h"

namespace {

using namespace Hardware::Diradu;
using namespace Hardware::Phy;
using namespace ZezuduZeduded;
using Nyx::GenericIf, Nyx::NyxType, Nyx::Ptr, Nyx::ValueView;

// ---- Counted objects on the stack would be freed by the first Ptr to them

template <class... Counted>
constexpr bool liveInPointersOnly = (!std::is_destructible_v<Counted> && ...);

// std::is_destructible is false when the destructor cannot be reached from outside, and then a
// local variable of the type does not compile. The fold asks this of every type in the list, so a
// single public destructor among them breaks the build.
static_assert(liveInPointersOnly<ValueView<U16>, ValueView<std::uint64_t>, GenericIf::List_,
                                 DedoduvSerdesId::GenericIf_, MmuEgressQueueConfig::GenericIf_,
                                 DedoduvPortMode_GenericIf_, DbgCounter::GenericIf_, TscfStatus::GenericIf_,
                                 Nyx::PtrInterface::GenericIf_, Nyx::Entity::GenericIf_>);
static_assert(liveInPointersOnly<TscfStatus, TscfStatus::NotifieeConst, TscfStatus::Notifiee,
                                 DedoduvPortSerdes::NotifieeConst, DedoduvPortSerdes::Notifiee, DbgCounter,
                                 Nyx::Dir, Nyx::Dir::NotifieeConst, Nyx::Entity::NotifieeConst>);

// ---- A view takes objects of its own type

template <class View, class Object>
concept Takes = requires(Object object) {
  // Nothing is allocated, as the expression is only checked for validity. It has to be a
  // new-expression: std::is_constructible also demands a reachable destructor, which views do not
  // have, and would be false for all of them.
  new View(object);
};
static_assert(Takes<TscfStatus::GenericIf_, Ptr<TscfStatus>>);
static_assert(Takes<TscfStatus::GenericIf_, TscfStatus*>);
static_assert(Takes<TscfStatus::GenericIf_, std::nullptr_t>);
// Here the mismatch is refused by the compiler. Through genericIf_ of a type it is possible at run
// time, and gives a view without an object, as is tested further down.
static_assert(!Takes<TscfStatus::GenericIf_, Ptr<PhyDiraduStatus>>);
static_assert(!Takes<TscfStatus::GenericIf_, Ptr<Wc40Status>>);

// ---- What the library makes is of the class that the type names

template <class View>
void expectView(Ptr<GenericIf> const& view) {
  // Leaves this helper, not the test that called it, but keeps the null from being dereferenced in
  // the next line.
  ASSERT_TRUE(view);
  GenericIf const& made = *view;
  // For a reference to a polymorphic class, typeid gives the class of the object itself. The match
  // is exact: a view of a derived class would not pass for one of its base.
  EXPECT_EQ(typeid(made), typeid(View)) << view->type()->fullName();
}

TEST(ClassOfAView, IsThatOfTheValue) {
  expectView<ValueView<U16>>(Nyx::typeOf<U16>().genericIf("7", false));
  expectView<GenericIf::List_>(NyxType::type("Nyx::GenericIf::List")->genericIf("[1, 'a', None]", false));
  expectView<DedoduvPortMode_GenericIf_>(DedoduvPortMode_GenericIf_Is(portModeEt10G, true));
  DedoduvSerdesId const id(3, 1);
  expectView<DedoduvSerdesId::GenericIf_>(DedoduvSerdesId::_fwkType()->genericIf(&id, false));
  // An empty list is enough to build the value, and the view is of the same class as one made from
  // an existing id.
  expectView<DedoduvSerdesId::GenericIf_>(
      DedoduvSerdesId::GenericIf_::genericIfListConstructor(new GenericIf::List_({})));

  Ptr<DedoduvQueueConfig> const queues = new DedoduvQueueConfig("q");
  queues->priorityGroupPerQConfigIs(MmuIngressPriorityGroupConfig(5));
  Ptr<GenericIf> const view = NyxType::genericIf(queues.get(), false);
  // The iterator stands on the one group that was added, and its value is itself a view.
  auto const group = view->attributeIteratorConst(view->attributeId("priorityGroupPerQConfig")).value();
  expectView<MmuIngressPriorityGroupConfig::GenericIf_>(group);
  expectView<MmuIngressPriorityGroupConfig::GenericIf_>(group->clone());

  // The view of a derived value is one of its base, too.
  auto& typed = static_cast<MmuIngressPriorityGroupConfig::GenericIf_&>(*group);
  // The whole value is written first, with 6 as its id. Writing through the base's view then
  // replaces the base's part alone: the counter becomes 9 and the id stays 6. The other order
  // would overwrite the counter again.
  typed.valIs(MmuIngressPriorityGroupConfig(6));
  MmuQueueConfig base;
  base.queueCounterIs(9);
  static_cast<MmuQueueConfig::GenericIf_&>(typed).valIs(base);
  auto const& held = *group->as<MmuIngressPriorityGroupConfig>();
  EXPECT_EQ(held.pgId(), 6);
  EXPECT_EQ(held.queueCounter(), 9);
}

TEST(ClassOfAView, IsThatOfTheObject) {
  Ptr<TscfStatus> const lane = new TscfStatus("lane", mdioClause45, nullptr, nullptr, 0);
  expectView<TscfStatus::GenericIf_>(NyxType::genericIf(lane.get(), false));
  // The type that is asked decides the class, not the object: the same lane yields a view of
  // PhyDiraduStatus here and of Entity in the next line.
  expectView<PhyDiraduStatus::GenericIf_>(PhyDiraduStatus::_fwkType()->genericIf_(lane.get(), false));
  expectView<Nyx::Entity::GenericIf_>(Nyx::Entity::_fwkType()->genericIf_(lane.get(), false));
  // A lane that is no Wc40Status still gets a view of the class asked for, but obj() is null, so
  // clients have to check it.
  Ptr<GenericIf> const wrong = Wc40Status::_fwkType()->genericIf_(lane.get(), false);
  expectView<Wc40Status::GenericIf_>(wrong);
  EXPECT_EQ(static_cast<Wc40Status::GenericIf_&>(*wrong).obj(), nullptr);

  Ptr<Nyx::Dir> const dir = new Nyx::Dir;
  expectView<Nyx::Dir::GenericIf_>(NyxType::genericIf(dir.get(), false));
  Ptr<DbgCounterBase> const counter = new DbgCounterBase(1, Quo::Counters::CounterIndex(2));
  // The clone, too, must be of the full class of the view.
  expectView<DbgCounterBase::GenericIf_>(NyxType::genericIf(counter.get(), false)->clone());
}

TEST(ClassOfAView, KnowsTheIntegersOfTheStandardLibrary) {
  // std::uint64_t and U64 may be different C++ types of the same width, and the view must report
  // U64 for either. 1 << 40 does not fit into 32 bits, so a value cut short on the way would read
  // as 0.
  Ptr<GenericIf> const view = new ValueView(std::uint64_t(1) << 40);
  EXPECT_EQ(view->type(), &Nyx::typeOf<U64>());
  EXPECT_EQ(*view->as<U64>(), U64(1) << 40);
}

}  // namespace
