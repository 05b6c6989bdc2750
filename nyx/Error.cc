/*
 * Turns a message into one of the framework's exceptions and throws it; throwNullPtr brings the
 * message for an empty ValidPtr.
 */
#include "nyx/Error.h"

#include "nyx/Counted.h"

namespace Nyx {

void throwRangeException(std::string const& text) { throw RangeException(text); }
void throwNameInUseException(std::string const& text) { throw NameInUseException(text); }
void throwInternalException(std::string const& text) { throw InternalException(text); }

void throwNullPtr() { throwRangeException("null ValidPtr"); }

}  // namespace Nyx
