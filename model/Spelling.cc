/*
 * Refuses names in a model that C++ or the framework would take for something else. Both public
 * functions look at the first letter, and the one for capitalised names also at the likeness to a
 * macro, before wrongIn goes through the word lists. The result is a whole message for the user,
 * or an empty string for a good name. No state is kept between calls.
 */
#include "Spelling.h"

#include <algorithm>
#include <cctype>
#include <string_view>

#include "Cpp.h"

namespace ModelCompiler {
namespace {

// Each name stands between blanks.
constexpr std::string_view cppWords =
    " alignas alignof and and_eq asm auto bitand bitor bool break case catch char char16_t char32_t char8_t"
    " class co_await co_return co_yield compl concept const const_cast consteval constexpr constinit continue"
    " decltype default delete do double dynamic_cast else enum explicit export extern false float for friend"
    " goto if inline int long mutable namespace new noexcept not not_eq nullptr operator or or_eq private"
    " protected public register reinterpret_cast requires return short signed sizeof static static_assert"
    " static_cast struct switch template this thread_local throw true try typedef typeid typename union"
    " unsigned using virtual void volatile wchar_t while xor xor_eq ";

// Macros that are written in small letters. The headers of the standard library bring one another along, so a
// model's header meets them all.
constexpr std::string_view cppMacros =
    " alloca assert assert_perror be16toh be32toh be64toh errno htobe16 htobe32 htobe64 htole16 htole32"
    " htole64 i386 issubnormal le16toh le32toh le64toh linux math_errhandling mips offsetof powerpc"
    " pthread_cleanup_pop pthread_cleanup_pop_restore_np pthread_cleanup_push"
    " pthread_cleanup_push_defer_np sa_handler sa_sigaction sched_priority setjmp si_addr si_addr_lsb"
    " si_arch si_band si_call_addr si_fd si_int si_lower si_overrun si_pid si_pkey si_ptr si_status"
    " si_stime si_syscall si_timerid si_uid si_upper si_utime si_value sigev_notify_attributes"
    " sigev_notify_function sigmask sigsetjmp sparc stderr stdin stdout strdupa strndupa timeradd"
    " timerclear timercmp timerisset timersub unix va_arg va_copy va_end va_start ";

// Each namespace of the model takes these in.
constexpr std::string_view frameworkFunctions = " sequenceToValue stringValue valueToStrep ";

// The blanks around the name let only whole words match: "class" is found as " class ", but "clas"
// is not. Therefore each list must begin and end with a blank.
bool isAmong(std::string_view words, std::string const& name) {
  return words.find(' ' + name + ' ') != words.npos;
}

// EOF and SYS_read may be macros, U4 is none.
bool isLikeMacro(std::string const& name) {
  // The pointer type of the parameter picks the one-argument functions from the overloads that
  // std::isupper and std::islower may have.
  auto const count = [&](int (*isSuch)(int)) { return std::count_if(name.begin(), name.end(), isSuch); };
  // One underscore is enough. Without it, two capitals and no small letter are needed, so ID2
  // counts as a macro and LaneId does not.
  return name.find('_') != name.npos || (count(std::isupper) > 1 && count(std::islower) == 0);
}

bool isLikeFramework(std::string const& name) {
  std::string const start = uncapitalized(name.substr(0, 3));
  return start == "nyx" || start == "fwk";
}

// What is wrong with any name.
std::string wrongIn(std::string const& name) {
  // The first list that matches decides, so a name gets one message at most.
  char const* const problem = isAmong(cppWords, name)             ? "is a word of C++"
                              : isAmong(cppMacros, name)          ? "is a macro of the C++ library"
                              : isAmong(frameworkFunctions, name) ? "is a function of the framework"
                              : isLikeFramework(name)             ? "begins like the framework's own names"
                                                                  : nullptr;
  return problem ? "'" + name + "' " + problem + ", expected another name" : "";
}

}  // namespace

std::string wrongInCapitalized(std::string const& name, std::string const& what) {
  // An empty name is refused here too, since name[0] is then the closing null character, which is
  // no capital.
  if (!std::isupper(name[0]) || isLikeMacro(name))
    return "'" + name + "' is no name of " + what + ", expected one like LaneId";
  return wrongIn(name);
}

std::string wrongInSmall(std::string const& name, std::string const& what) {
  // Underscores are let through, unlike above: lane_id passes here, while va_end is caught by the
  // list of macros in wrongIn.
  if (!std::islower(name[0]))
    return "'" + name + "' is no name of " + what + ", expected a small letter first";
  return wrongIn(name);
}

}  // namespace ModelCompiler
