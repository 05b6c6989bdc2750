/*
 * Holds the arguments of a mutator against those of a present child, to change, refuse or just
 * compare them. Arguments are bare addresses, matched by position to the attributes that
 * eachArgument() gives, so their order and number must agree with the type.
 */
#include "nyx/Mutators.h"

namespace Nyx {

namespace {

// The arguments of a child's constructor behind its name and the key that its parent holds it by.
template <class F>
void eachArgumentBehindKey(Entity const& child, F&& f) {
  NyxAttr const* held = child.parentAttr();
  bool isKey = held && held->isCollection() && std::string_view(held->keyAttribute) != "name";
  child.fwkType()->eachArgument([&](NyxAttr const& a) {
    // Passes over the first argument only, and only for a child in a collection whose key is not
    // its name.
    if (!std::exchange(isKey, false)) f(a);
  });
}

}  // namespace

void createAgain(Entity& child, void const* const* arguments) {
  eachArgumentBehindKey(child, [&](NyxAttr const& a) {
    void const* const argument = *arguments++;
    // Ends this argument's turn, not the loop. What is set here stays set if a later argument is
    // refused.
    if (a.is(AttrTraits::changeable)) return a.set(&child, &argument, nullptr);
    void const* const current = a.field(&child);
    child.nyxAccessed();
    if (a.type.operations.equal(current, argument)) return;
    child.nyxAccessed();
    throwNameInUseException("Reinstantiating the entity with name " + valueToStrep(child.name()).str() +
                            " where constructor parameter attribute _" + a.name +
                            " has a different value of " + printed(a.type, argument) +
                            " than the current value of " + printed(a.type, current) + " not allowed");
  });
}

bool hasArguments(Entity const& child, void const* const* arguments) {
  NyxType const& type = *child.fwkType();
  // The name takes up an address only if the type is named; otherwise the first address is already
  // that of an argument.
  bool same = !type.isNamed || child.name() == *static_cast<Name const*>(*arguments++);
  type.eachArgument([&](NyxAttr const& a) {
    child.nyxAccessed();
    // Goes on after a difference, so that each attribute still moves to its own address.
    same &= a.type.operations.equal(a.field(const_cast<Entity*>(&child)), *arguments++);
  });
  return same;
}

void throwNullReference(NyxType const& owner, char const* attribute) {
  throwRangeException("null _" + std::string(attribute) + " parameter to mutator for " + owner.fullName() +
                      "::" + attribute + " not allowed\"");
}

}  // namespace Nyx
