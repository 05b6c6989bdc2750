// What the classes of the model are made of, and what all of them have in common.
//
// ---- Entities
//
// Make them with `new` or a factory function, and hold them by a Ptr. A member x gives its entity those of
// these functions that make sense for it:
//
//   x()                      reads it. A collection is walked: for (auto [key, element] : entity->x()).
//                            It has a count() too, and ends with its entity, which the loop does not hold.
//   x(key)                   reads an element; null or the type's default value when there is none, which
//                            x().contains(key) tells apart. An array has 0 wherever nothing was set.
//   xIs(value)               changes it
//   xIs(key, value)          adds or changes an element. One that holds its own key is given alone.
//   xIs(key, arguments...)   makes an owned entity, or returns the one that is there
//   xInc(step), xDec(step)   count up and down, and return the new number
//   xDel(key), xDelAll()     remove elements; an owned entity then lives on while a Ptr holds it
//   newX(...)                adds an element, in place of the one that has its key, with all that this holds.
//                            Nobody hears of it, peers neither, until xNotify(key).
//
// Under a key that is there, xIs(key, arguments...) gives the owned entity the new values of those arguments
// that can change, and refuses any other difference with a NameInUseException. A single owned entity has no
// key: another one takes its place when an argument differs.
//
// Some values hold their own keys. The default that x(key) reads for a missing one holds the default key, not
// the one asked for: to add an element, make the value with its key.
//
// ---- Reactors
//
// Derive from T::Notifiee, or from T::NotifieeConst if reading the notifier() is enough, hold the reactor by
// a Ptr, and call its notifierIs(entity) and isRegisteredNotifieeIs(true). Override
//
//   onX()      for a change of x, where a single owned entity comes or goes
//   onX(key)   for an element that has come, changed or gone: x().contains(key) tells whether it is there.
//              The onX() that collections have too is never called.
//
// The function that makes a change calls them before it returns. Setting what is there already is no change.
// A new reactor hears of what changes from then on; what its entity holds already, it has to look at itself.
// What an owned entity holds is told to its own reactors, not to those of its parent. An exception goes to
// onNotificationException() of the reactor that has thrown it, not to the caller who has made the change.
//
// ---- Values and enumerations
//
// What has no xIs changes with the whole value only. valueToStrep(value) is the text of a value, which
// Nyx::strepToValue<T>(text) reads back. For an enumeration E, EInstance(...) is the enumerator
// with that number or name.
#pragma once

#include <limits>

#include "nyx/Entity.h"
#include "nyx/Error.h"
#include "nyx/Hash.h"
#include "nyx/Text.h"

namespace Nyx {

struct StreamBogon {};  // tells the constructor that reads a log from the others

// Refuses a number that is out of bounds before it is narrowed.
template <class Number>
Number within(U64 value, U64 lowest, U64 highest, char const* error) {
  if (value < lowest || value > highest) throwRangeException(error);
  return Number(value);
}

template <class T>
void parse(String8::IteratorConst& it, String8::IteratorConst const& end, T& value) {
  TextReader from(it, end);
  T::nyxType.operations.parse(T::nyxType, &value, from);
}

template <class T>
void read(NboAttrLog::In& from, T& value) {
  T::nyxType.operations.read(T::nyxType, &value, from);
}

}  // namespace Nyx
