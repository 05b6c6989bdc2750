/*
 * Drives directories through their public calls: roots are made by type name, then sought again by
 * name, by walk, through a reactor and through the text form of a reference. Nearly every test has
 * a directory of its own, which ends with the test. The exception is the one in `lastOfAll`, which
 * stays registered until the process ends, so text references in other tests need names other than
 * 'last'.
 */
#include "nyx/Dir.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <thread>

#include "hw/Torvane.h"

namespace Nyx {
namespace {

using Hardware::Diradu::Config, Hardware::Diradu::Status;

struct DirReactor : Dir::Notifiee {
  std::vector<Ptr<Entity>> heard;
  void onEntity(Ptr<Entity> const& entity) override { heard.push_back(entity); }
};

TEST(Dir, HoldsRootsAndTellsWhichComeAndGo) {
  Ptr<Dir> dir = new Dir("dir");
  Ptr<DirReactor> reactor = new DirReactor;
  reactor->notifierIs(dir);
  // Binding alone is not enough, since a reactor starts out unregistered and would hear nothing.
  reactor->isRegisteredNotifieeIs(true);
  Ptr<Entity> const config = dir->newEntity("Hardware::Diradu::Config", "sys");
  EXPECT_EQ(dir->entity<Config>("sys"), config);
  EXPECT_EQ(dir->entity<Status>("sys"), nullptr);
  EXPECT_EQ(dir->entry("sys"), config);
  EXPECT_EQ(dir->entry("other"), nullptr);
  // The directory has it already, so this returns before anything is counted or told; so does the
  // second entityDel(). That leaves one arrival and one removal: two calls of the hook, version 2.
  dir->entityIs(config);
  dir->entityDel(config);
  dir->entityDel(config);
  EXPECT_THAT(reactor->heard, testing::ElementsAre(config, config));
  EXPECT_EQ(dir->version(), 2u);
  EXPECT_EQ(dir->entity<Config>("sys"), nullptr);
}

TEST(Dir, MayBeChangedWhileItIsWalked) {
  Ptr<Dir> dir = new Dir;
  auto const config = [&] { return dir->newEntity("Hardware::Diradu::Config", "sys"); };
  using Walk = std::function<void(std::function<void(Ptr<Entity> const&)> const&)>;
  for (Walk const& walk : {Walk([&](auto const& step) {
                             for (auto& entity : dir->entities()) step(entity);
                           }),
                           Walk([&](auto const& step) { dir->eachNamed("sys", step); })}) {
    // Plain pointers, so that only the directory and the walk keep the entities. Those deleted
    // below are compared by address and not followed.
    std::vector<Entity*> const there{config().get(), config().get(), config().get(), config().get()};
    std::vector<Entity*> met;
    Entity* late = nullptr;
    walk([&](Ptr<Entity> const& entity) {
      met.push_back(entity.get());
      if (entity == there[1]) {
        // In the first round the four have numbers 1 to 4 and the walk stands at 2. With 1, 2 and
        // 3 gone and the late one entered as 5, it goes on to 4 and then 5.
        dir->entityDel(there[0]);
        dir->entityDel(entity);
        dir->entityDel(there[2]);
        late = config().get();
      }
      // For the entity just deleted, this works because the walk still holds a reference.
      EXPECT_EQ(entity->name(), "sys");
    });
    EXPECT_THAT(met, testing::ElementsAre(there[0], there[1], there[3], late));
    walk([&](Ptr<Entity> const& entity) { dir->entityDel(entity); });
    EXPECT_TRUE(dir->entities().empty());
    EXPECT_EQ(dir->entry("sys"), nullptr);
  }
}

TEST(Dir, GivesEntitiesThatOutliveTheStepsOfAWalk) {
  Ptr<Dir> dir = new Dir;
  Ptr<Entity> const a = dir->newEntity("Hardware::Diradu::Config", "a");
  Ptr<Entity> const b = dir->newEntity("Hardware::Diradu::Config", "b");
  auto at = dir->entities().begin();
  // The iterator that `at++` returns ends with this statement. The reference stays good because
  // `*` returns a pointer by value, whose life it extends.
  auto& first = *at++;
  auto& second = *at;
  EXPECT_EQ(++at, dir->entities().end());
  EXPECT_EQ(first, a);
  EXPECT_EQ(second, b);
}

TEST(Dir, IsWalkedByTheStandardAlgorithms) {
  Ptr<Dir> dir = new Dir;
  Ptr<Entity> const a = dir->newEntity("Hardware::Diradu::Config", "a");
  Ptr<Entity> const b = dir->newEntity("Hardware::Diradu::Config", "b");
  Dir::Entities const& all = dir->entities();
  auto const isB = [](auto& entity) { return entity->name() == "b"; };
  EXPECT_EQ(*std::find_if(all.begin(), all.end(), isB), b);
  EXPECT_EQ(*std::ranges::find_if(all, isB), b);
  EXPECT_EQ(std::vector<Ptr<Entity>>(all.begin(), all.end()), (std::vector{a, b}));
}

TEST(Dir, MakesOnlyRoots) {
  Ptr<Dir> dir = new Dir;
  for (char const* type : {"Hardware::Diradu::DedoduvPortConfig", "Hardware::Diradu::Counter", "Config", ""})
    EXPECT_THROW(dir->newEntity(type, "name"), RangeException) << type;
  // The conversion to ValidPtr throws, before entityIs() begins.
  EXPECT_THROW(dir->entityIs(nullptr), RangeException);
  EXPECT_TRUE(dir->entities().empty());
}

// Ends after all objects that were made while the process ran.
struct LastOfAll {
  ~LastOfAll() {
    // Runs before the member lets go of the directory, which is thus still registered. The pointer
    // is null when the test below has not run.
    if (dir && strepToValue<Ptr<Entity>>("'last'") != dir->entities().front()) std::abort();
  }
  Ptr<Dir> dir;
} lastOfAll;

TEST(Dir, WorksToTheEndOfTheProcess) {
  lastOfAll.dir = new Dir;
  EXPECT_TRUE(lastOfAll.dir->newEntity("Hardware::Diradu::Config", "last"));
}

TEST(Dir, IsFoundByItsOwnThread) {
  Ptr<Dir> const dir = new Dir;
  Ptr<Entity> const config = dir->newEntity("Hardware::Diradu::Config", "mine");
  EXPECT_EQ(strepToValue<Ptr<Entity>>("'mine'"), config);
  std::thread([] { EXPECT_EQ(strepToValue<Ptr<Entity>>("'mine'"), nullptr); }).join();
}

}  // namespace
}  // namespace Nyx
