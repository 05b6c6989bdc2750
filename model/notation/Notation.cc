/*
 * Bodies of three methods that the header declares; check throws from 201 on, while 200 still
 * passes.
 */
#include "model/notation/Notation.h"

namespace Odd {

bool Texts::isEmpty() const { return a().empty() && b().empty(); }

void Owner::check() {
  if (setChild() > 200) Nyx::throwRangeException("more than 200 not allowed");
}

Owner::Mode Owner::next(Mode mode, Pair const&) const { return mode == on ? off : on; }

}  // namespace Odd
