// Generic access to one attribute, by its id.
#include "nyx/Reflection.h"

#include <benchmark/benchmark.h>

#include "hw/Torvane.h"

namespace {

using namespace Hardware::Diradu;
using Nyx::GenericIf, Nyx::Ptr;

void ReflectiveGet(benchmark::State& state) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<GenericIf> const view = Nyx::NyxType::genericIf(chip.get(), false);
  // The name is resolved once, outside the loop, so that only the access by id is timed.
  Nyx::AttributeId const unit = view->attributeId("unit");
  for (auto _ : state) benchmark::DoNotOptimize(view->attributeOp({unit}));
}
BENCHMARK(ReflectiveGet);

// Each value comes in a new view.
void ReflectiveSet(benchmark::State& state) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<GenericIf> const view = Nyx::NyxType::genericIf(chip.get(), false);
  Nyx::AttributeId const unit = view->attributeId("unit");
  // After 65535 this wraps to 0, which still differs from the value before it, so no iteration
  // sets the value that is already there.
  U16 value = 0;
  for (auto _ : state)
    view->attributeOp({unit, GenericIf::AttributeOp::set}, {}, new Nyx::ValueView<U16>(++value));
}
BENCHMARK(ReflectiveSet);

}  // namespace
