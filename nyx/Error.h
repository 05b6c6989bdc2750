// The errors of the object framework.
#pragma once

#include <stdexcept>
#include <string>

namespace Nyx {

class Exception : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// A value outside its bounds, a text that does not parse, a null where none is allowed.
class RangeException : public Exception {
  using Exception::Exception;
};

// An owned child exists already, with other constructor arguments.
class NameInUseException : public Exception {
  using Exception::Exception;
};

class InternalException : public Exception {
  using Exception::Exception;
};

[[noreturn]] void throwRangeException(std::string const& text);
[[noreturn]] void throwNameInUseException(std::string const& text);
[[noreturn]] void throwInternalException(std::string const& text);

}  // namespace Nyx
