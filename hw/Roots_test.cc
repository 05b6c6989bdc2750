// The roots under which agents and the driver put everything else.
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "hw/TorvaneMountState.h"
#include "mmu/DiraduMmu.h"
#include "nyx/Reflection.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"

namespace Hardware::Diradu {
namespace {

using Nyx::AttrLog, Nyx::Name, Nyx::Ptr, Nyx::String;

TEST(Config, StartsWithWhatIsNotZero) {
  Ptr<Config> const config = configFactory("sys");
  EXPECT_EQ(config->counterPollPeriod(), 1.5);
  EXPECT_TRUE(config->useVfpForAcls());
}

TEST(MountState, IsAlwaysANewOne) {
  // Both results live until the end of the statement, so their addresses differ only because there
  // really are two objects, despite the equal names.
  EXPECT_NE(MountState::MountStateIs("mount"), MountState::MountStateIs("mount"));
}

TEST(CutThroughOn40GOnly, IsMadeByNameOnly) {
  Ptr<Nyx::Dir> const dir = new Nyx::Dir;
  EXPECT_TRUE(dir->newEntity("Hardware::Diradu::CutThroughOn40GOnly", "all"));
  // This is a proper argument list with just the name, so the exception is due to the type
  // refusing generic creation and not to wrong arguments.
  Ptr<Nyx::GenericIf> const name = new Nyx::GenericIf::List_({new Nyx::ValueView(Name("all"))});
  EXPECT_THROW(CutThroughOn40GOnly::_fwkType()->genericIf(name.get(), false), Nyx::OpNotSupportedException);
}

TEST(Roots, AreMirroredWithAllBelowThem) {
  Nyx::Testing::TwoEnds ends;
  Ptr<Config> const config = configFactory("sys");
  config->fruNameIs("Linecard3");
  config->cardTypeIs("fixed");
  config->counterPollPeriodIs(0.5);
  config->featuresIs("features");
  config->dedoduvPortGroupDefaultIs("group", "list");
  config->dedoduvPortGroupDefaultIs("no group", "");
  config->dedoduvConfigIs("chip")->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  // The list is kept at hand because one of its elements is deleted in the second round.
  Ptr<DedoduvPortList> const ports = config->dedoduvPortGroupListIs("group")->groupsIs("list");
  ports->portsIs("Ethernet1", true);
  ports->portsIs("Ethernet2", false);
  Ptr<Status> const status = statusFactory("sys");
  status->runningIs(true);
  status->schedulerModeIs(ZezuduZeduded::schedulerModeWeighted);
  status->mmuStatusDirIs("mmu");
  Ptr<DedoduvPortStatus> const port = status->dedoduvStatusIs("chip")->dedoduvPortStatusIs(DedoduvPortId(5));
  Ptr<MountState> const mount = mountStateFactory("mount");
  mount->supportsFecIs(true);
  for (Ptr<Nyx::Entity> const& root : std::initializer_list<Ptr<Nyx::Entity>>{config, status, mount})
    ends.agent->join(root);
  ends.drain();
  // Comparing the texts of whole trees covers what lies below the roots too, without a line for
  // each attribute.
  EXPECT_EQ(mirroredText(ends.copyOf(config)), mirroredText(config));
  EXPECT_EQ(mirroredText(ends.copyOf(status)), mirroredText(status));
  EXPECT_EQ(mirroredText(ends.copyOf(mount)), mirroredText(mount));

  // The trees are at the driver by now, so this round tests single changes: a deleted element, an
  // attribute deep below a root, a replaced child and a deleted child or value. The mount state
  // stays untouched and is not compared again.
  ports->portsDel("Ethernet1");
  port->mode40GConfiguredIs(true);
  status->mmuStatusDirIs("another");
  config->featuresDel();
  ends.drain();
  EXPECT_EQ(mirroredText(ends.copyOf(config)), mirroredText(config));
  EXPECT_EQ(mirroredText(ends.copyOf(status)), mirroredText(status));
}

// Each text takes several messages, and changes again before the last of them has gone out.
TEST(Roots, SendTheLastOfLongTexts) {
  for (bool const isDeferred : {false, true}) {
    SCOPED_TRACE(isDeferred ? "deferred" : "immediate");
    // The capacity of 100,000 is less than a text of 150,000 letters, so no text fits as a whole.
    Nyx::Testing::TwoEnds ends({.capacity = 100'000, .isDeferred = isDeferred});
    Ptr<Config> const config = configFactory("sys");
    ends.agent->join(config);
    ends.drain();
    std::function<void(String)> const changes[] = {
        [&](String text) { config->fruNameIs(text); },
        [&](String text) { config->cardTypeIs(text); },
        [&](String text) { config->dedoduvPortGroupDefaultIs("group", text); },
    };
    for (auto const& change : changes)
      for (char const letter : {'a', 'b', 'c'}) {
        change(std::string(150'000, letter));
        // One run at each end is too little to finish a text, so the next letter replaces it half
        // sent. The driver must not end up with a mixture or an older text.
        ends.agent->run();
        ends.driver->run();
      }
    ends.drain();
    std::string const last(150'000, 'c');
    Ptr<Config> const copy = ends.copyOf(config);
    // Compared with == inside EXPECT_TRUE so that a failure does not print two texts of 150,000
    // letters.
    EXPECT_TRUE(copy->fruName() == last);
    EXPECT_TRUE(copy->cardType() == last);
    EXPECT_TRUE(copy->dedoduvPortGroupDefault("group") == last);
  }
}

// The constant between them is nothing to send.
TEST(Status, GoesOnBehindItsConstant) {
  struct OneRecordAtATime : AttrLog {
    // Refusing to go on makes the log stop after one record, so the call at the end returns the
    // place where sending would resume.
    bool continueFlowOut() override { return false; }
  };
  Ptr<AttrLog> const log = new OneRecordAtATime;
  Ptr<Status> const status = statusFactory("sys");
  log->join(status);
  log->run();
  Nyx::StreamAdapter& adapter = *log->adapter(*status);
  adapter.doThis();
  // Ties the number 265 to the constant. If attributes are added and the ids move, this fails and
  // shows that the numbers here need adapting.
  EXPECT_EQ(status->attributeString(265), "vorpReniceIncrement");
  // Sending starts at 264 and stops after that record. The next id would be 265, but the constant
  // there is passed over, so the result is 266.
  EXPECT_EQ(adapter.handleAttrFlowOut(264), 266u);
}

}  // namespace
}  // namespace Hardware::Diradu
