// The collections by themselves: their order, and walks while they change.
#include "nyx/Collection.h"

#include <gmock/gmock.h>

#include <map>
#include <numeric>
#include <random>

#include "nyx/Tables.h"
#include "types/TorvaneTypes.h"

namespace Nyx {
namespace {

using Hardware::Diradu::DedoduvSerdesId;
using testing::ElementsAre;

// A copy would end the entities that it holds too.
template <class C>
constexpr bool isCopied =
    std::is_copy_constructible_v<C> || std::is_assignable_v<C&, C const&> || std::is_move_constructible_v<C>;
// Collection deletes its copy constructor and copy assignment, and declaring them leaves no
// implicit move either, so moving falls back on the deleted copy and fails too.
static_assert(!isCopied<HashMap<int, int>> && !isCopied<RbTreeMap<int, int>> && !isCopied<DynArray<U8>>);

// Taken for the address of a key, a key would be read beyond its end.
template <class C>
constexpr bool takesAddresses = requires(C const& collection, char const* key) {
  collection.find(key);
}
|| requires(C const& collection, char const* key) { collection.from(key); }
|| requires(C const& collection, char const* key) { collection.behind(key); };
// A char const* converts silently to void const*. The base has these functions public, while the
// typed collections override them as private, so there the expressions are ill-formed and the test
// yields false.
static_assert(takesAddresses<Collection> && !takesAddresses<HashMap<Name, int>> &&
              !takesAddresses<RbTreeMap<Name, int>> && !takesAddresses<DynArray<U8>>);

template <class C>
auto keys(C const& collection) {
  std::vector<typename C::Key> keys;
  for (auto const& element : collection) keys.push_back(element.key);
  return keys;
}

TEST(HashMap, IsWalkedByTheReversedBitsOfTheHash) {
  HashMap<U8, int> map;
  for (int key : {7, 3, 15, 0, 9, 12, 1, 14, 2, 8, 5, 4, 10, 13, 6, 11}) map.insert(key, 0);
  // The lowest bit of the hash weighs most once reversed: 8 becomes 0x10000000, 4 becomes
  // 0x20000000 and 1 becomes 0x80000000. So 8 comes before 4, and all even keys come before the
  // odd ones.
  EXPECT_THAT(keys(map), ElementsAre(0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15));
}

TEST(HashMap, OrdersKeysWithTheSameHashByThemselves) {
  HashMap<DedoduvSerdesId, int> map;
  DedoduvSerdesId const first(0, 4), second(1, 0), last(0, 5);
  // Without equal hashes the order below would say nothing about the comparison of the keys
  // themselves.
  ASSERT_EQ(first.hash(), second.hash());
  for (auto key : {last, second, first}) map.insert(key, 0);
  EXPECT_THAT(keys(map), ElementsAre(first, second, last));
}

TEST(RbTreeMap, IsWalkedInTheOrderOfItsKeys) {
  RbTreeMap<U8, int> map;
  for (int key : {200, 3, 17}) map.insert(key, 0);
  EXPECT_THAT(keys(map), ElementsAre(3, 17, 200));
  // An iterator at the end holds no key, so the step returns before it uses its collection
  // pointer, which is null here.
  EXPECT_EQ(++map.end(), map.end());
}

// Each step of the walk takes out the element that it stands on and puts in hundreds of others.
template <class C>
std::vector<int> keysMetWhileChanging(C& map) {
  for (int key = 0; key < 100; ++key) map.insert(key, 0);
  std::vector<int> met;
  int next = 1000;
  for (auto at = map.begin(); at; ++at) {
    if (at.key() < 100) met.push_back(at.key());
    // The iterator keeps a copy of its key, so the next step can search behind it even when the
    // element is gone. Even keys stay, so both cases occur.
    if (at.key() % 2) map.take(at.key());
    // The limit lets the walk end: in the ordered map each new key lies ahead of the walk, which
    // would otherwise gain up to 100 elements per step for ever.
    for (int i = 0; i < 100 && next < 20'000; ++i) map.insert(next++, 0);
  }
  return met;
}

TEST(Collection, AWalkMeetsEachElementOnceWhateverChanges) {
  std::vector<int> all(100);
  std::iota(all.begin(), all.end(), 0);
  HashMap<int, int> hashed;
  EXPECT_THAT(keysMetWhileChanging(hashed), testing::UnorderedElementsAreArray(all));
  RbTreeMap<int, int> ordered;
  EXPECT_THAT(keysMetWhileChanging(ordered), testing::ElementsAreArray(all));
}

TEST(RbTreeMap, FindsWhatAStandardMapFindsAfterAnyChanges) {
  std::map<int, std::string> expected;
  RbTreeMap<int, String8> map;
  std::mt19937 random;
  for (int i = 0; i < 20'000; ++i) {
    // With 500 keys in 20,000 rounds, many insertions replace a value and many removals find
    // nothing.
    int const key = random() % 500;
    if (random() % 2) {
      expected[key] = std::to_string(i);
      map.insert(key, expected[key]);
    } else {
      expected.erase(key);
      map.take(key);
    }
    int const other = random() % 500;
    auto const next = expected.lower_bound(other);
    ASSERT_EQ(map.count(), expected.size());
    ASSERT_EQ(map.contains(other), next != expected.end() && next->first == other);
    // The typed map has from() as private, so the call goes through the base, which takes the
    // key's address.
    Collection::Element const found = static_cast<Collection const&>(map).from(&other);
    // Keys run from 0 to 499, so -1 can stand for no element on both sides.
    ASSERT_EQ(found ? *static_cast<int const*>(found.key) : -1, next == expected.end() ? -1 : next->first);
  }
  auto at = map.begin();
  for (auto const& [key, value] : expected) {
    EXPECT_EQ(at.key(), key);
    EXPECT_EQ(at.value(), value);
    ++at;
  }
  EXPECT_FALSE(at);
}

TEST(Collection, TheStampMovesWithInsertionsAndRemovalsOnly) {
  RbTreeMap<int, int> map;
  // An ordered map starts its stamp at 1, a hash map at 0.
  EXPECT_EQ(map.stamp(), 1u);
  map.insert(5, 0);
  U32 const inserted = map.stamp();
  EXPECT_NE(inserted, 1u);
  // Replacing a present value returns before the stamp is raised, and taking a missing key never
  // reaches the removal.
  map.insert(5, 7);
  map.take(6);
  EXPECT_EQ(map.stamp(), inserted);
  map.take(5);
  EXPECT_NE(map.stamp(), inserted);
}

TEST(Collection, AnIteratorIsEqualToOneOnTheSameElement) {
  HashMap<int, int> map;
  map.insert(1, 10);
  map.insert(2, 20);
  auto at = map.begin();
  EXPECT_EQ(at, map.begin());
  EXPECT_NE(++at, map.begin());
  EXPECT_EQ(++at, map.end());
  EXPECT_EQ(++at, map.end()) << "it stays there";
}

TEST(Collection, AKeyOutlivesTheStepsOfAWalk) {
  RbTreeMap<Name, int> map;
  for (char const* key : {"a", "b"}) map.insert(key, 0);
  auto at = map.begin();
  // key() returns a copy, whose life the reference extends. A reference into the iterator would
  // read "b" after the step.
  auto const& first = at.key();
  ++at;
  EXPECT_EQ(first, "a");
}

TEST(Collection, TheStandardAlgorithmsWalkIt) {
  HashMap<int, int> map;
  for (int key : {1, 2, 3}) map.insert(key, 10 * key);
  auto const isLarge = [](auto const& element) { return element.value > 10; };
  EXPECT_EQ(std::ranges::count_if(map, isLarge), 2);
  EXPECT_EQ(std::count_if(map.begin(), map.end(), isLarge), 2);
}

TEST(Collection, NaNIsNoKey) {
  double const nan = std::numeric_limits<double>::quiet_NaN();
  RbTreeMap<double, int> map;
  map.insert(1.5, 7);
  // A search may stop at a node, but the equality check that follows fails for NaN. Only insertion
  // throws, before it touches the tree.
  EXPECT_FALSE(map.contains(nan));
  EXPECT_EQ(map.value(nan), 0);
  map.take(nan);
  EXPECT_THROW(map.insert(nan, 8), RangeException);
  EXPECT_THAT(keys(map), ElementsAre(1.5));
}

// A key that counts how often it is compared.
struct Counting {
  int number = 0;
  bool operator==(Counting const&) const = default;
  bool operator<(Counting const& other) const { return ++comparisons, number < other.number; }
  // Shared by all keys, because the tree compares its own copies. Only the less-than operator
  // counts.
  static inline int comparisons = 0;
  static NyxType const nyxType;
};
constinit Operations const countingOperations = operationsOf<Counting, kFields>();
NyxType const Counting::nyxType{
    .kind = TypeKind::value, .nameSpace = "", .longName = "Counting", .operations = countingOperations};

TEST(Collection, FindsAKeyInAFewStepsHoweverItWasFilled) {
  constexpr int kCount = 10'000;
  for (int round = 0; round < 3; ++round) {  // the later ones get the memory of the one before
    RbTreeMap<Counting, int> map;
    for (int i = 0; i < kCount; ++i) map.insert({i}, i);
    int most = 0;
    for (int i = 0; i < kCount; ++i) {
      Counting::comparisons = 0;
      ASSERT_EQ(map.value({i}), i);
      most = std::max(most, Counting::comparisons);
    }
    // A lookup makes one counted comparison per node on its path. A perfectly balanced tree of
    // 10,000 has 14 levels, while ascending insertion without balancing would give a path of
    // 10,000.
    EXPECT_LT(most, 60);
  }
}

}  // namespace
}  // namespace Nyx
