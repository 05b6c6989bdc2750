/*
 * Draws types, values and changes from the type tables, in ways that seeds decide. A Cast picks
 * one root type, adds owners for what its types refer to, and later says which attributes of a
 * type may change. A Change builds arguments through value(), fill() and text(), takes references
 * from the list of known entities, and passes the result to the functions in the tables. Errors of
 * the mutators reach the caller, except that set() answers a name in use by removing and trying
 * once more.
 */
#include "nyx/log/mirror/RandomTree.h"

#include <deque>

#include "nyx/Error.h"
#include "nyx/Text.h"

namespace Nyx::Mirror {

namespace {

// Types without a make function are left out, since root() could not construct them. The list is
// built once, in the order of the tables, so an index means the same type throughout.
std::vector<NyxType const*> const& entityTypes() {
  static auto const all = [] {
    std::vector<NyxType const*> types;
    for (Module const* module : kModules)
      for (NyxType const* type : module->types)
        if (type->kind == TypeKind::entity && type->make) types.push_back(type);
    return types;
  }();
  return all;
}

bool owns(NyxType const& owner, NyxType const& type) {
  bool result = false;
  owner.eachAttribute([&](NyxAttr const& a) { result |= a.ownsEntities() && a.type.isA(type); });
  return result;
}

// Those that hold single values only take part where others own them or refer to them.
bool holdsMoreThanValues(NyxType const& type) {
  bool result = false;
  type.eachAttribute([&](NyxAttr const& a) { result |= a.notifies() && a.kind != AttrKind::value; });
  return result;
}

// Neither held by another entity nor holding one: what refers to it closes no circle, which would live for
// ever.
bool isAlone(Entity const& entity) {
  bool holdsOthers = false;
  entity.fwkType()->eachAttribute([&](NyxAttr const& a) { holdsOthers |= a.type.kind == TypeKind::entity; });
  return !holdsOthers && !entity.parent();
}

std::string shortText(Value const& value) {
  std::string const text = printed(value);
  // A text of 59 characters is told whole; one of 300 becomes its first 20 characters and "...
  // (300)".
  return text.size() < 60 ? text : text.substr(0, 20) + "... (" + std::to_string(text.size()) + ")";
}

}  // namespace

void collect(Ptr<Entity> const& entity, Entities& all) {
  // The entity goes in before its children, so the first one added is the root of the call;
  // WholeTrees relies on that.
  all.push_back(entity);
  entity->eachChild([&](Ptr<Entity> const& child) {
    if (child) collect(child, all);
  });
}

// ---- Cast

Cast::Cast(Random& random) : seed_(random.seed()), most_(random.of(std::vector{1, 2, 4, 1000})) {
  do roots_ = {random.of(entityTypes())};
  while (!holdsMoreThanValues(*roots_[0]));
  // addOwners() appends to roots_ meanwhile, so the loop goes by index and asks for the size each
  // time. Added types get owners for their own references in turn.
  for (std::size_t i = 0; i < roots_.size(); ++i) addOwners(*roots_[i], random);
}

// visited_ holds only the types on the current path, since each is erased at the end. That stops
// endless recursion, while a type reached along two paths is walked twice and draws its owners
// anew.
void Cast::addOwners(NyxType const& type, Random& random) {
  if (!visited_.insert(&type).second) return;  // it owns others like itself
  type.eachAttribute([&](NyxAttr const& a) {
    if (a.ownsEntities()) return addOwners(a.type, random);
    if (!a.isStored() || !a.refersToEntities() || random.oneIn(2)) return;
    std::vector<NyxType const*> owners;
    for (NyxType const* t : entityTypes())
      if (t->isA(a.type) || owns(*t, a.type)) owners.push_back(t);
    NyxType const* const owner = random.of(owners);
    if (std::find(roots_.begin(), roots_.end(), owner) == roots_.end()) roots_.push_back(owner);
  });
  visited_.erase(&type);
}

std::vector<NyxAttr const*> const& Cast::attributes(NyxType const& type) {
  auto const [found, isNew] = attributes_.try_emplace(&type);
  std::vector<NyxAttr const*>& chosen = found->second;
  if (!isNew) return chosen;
  // The seed depends on the type's name and not on when it is first asked for, so other steps of a
  // history do not influence the choice.
  Random random(seed_ + String8(type.fullName()).hash());
  std::vector<NyxAttr const*> alike;  // single values: many types have dozens
  type.eachAttribute([&](NyxAttr const& a) {
    bool const isSpecial = a.kind != AttrKind::value || a.is(AttrTraits::argument);
    if (a.notifies()) (isSpecial ? chosen : alike).push_back(&a);
  });
  // Up to three draws, which may hit the same attribute twice; it then stands in the list twice
  // and is changed more often. With most_ at 1 a single entry survives.
  for (int i = 0; i < 3 && !alike.empty(); ++i) chosen.push_back(random.of(alike));
  while (chosen.size() > most_) chosen.erase(chosen.begin() + random.below(chosen.size()));
  return chosen;
}

// ---- Values

Value Change::value(NyxType const& type) {
  Value value(type);
  fill(type, value.get());
  return value;
}

// Mostly the same, so that entities are made once more rather than replaced.
Value Change::argument(NyxType const& type) { return random_.oneIn(3) ? value(type) : Value(type); }

// Several stored fields are filled one by one through this same function. With one field or none a
// single text is drawn, for the field's type if there is one, and parsed as the outer type.
void Change::fill(NyxType const& type, void* value) {
  if (type.kind == TypeKind::entity) {
    entityAt(value) = reference(type);
    return;
  }
  std::vector<NyxAttr const*> fields;
  type.eachAttribute([&](NyxAttr const& a) {
    if (a.isStored()) fields.push_back(&a);
  });
  if (fields.size() > 1)
    for (NyxAttr const* field : fields) fill(field->type, field->field(value));
  else
    parseWhole(type, value, text(fields.empty() ? type : fields[0]->type));
}

// One of few, in its text form.
std::string Change::text(NyxType const& type) {
  std::string text;
  if (type.kind == TypeKind::enumeration)
    printQuoted(type.enumerators[random_.below(type.enumerators.size())], text);
  else if (&type == &typeOf<String8>() || &type == &typeOf<Name>())
    printQuoted(std::string(random_.below(3), 'a' + random_.below(2)), text);
  else if (&type == &typeOf<bool>())
    text = random_.oneIn(2) ? "True" : "False";
  else
    text = std::to_string(random_.below(4));
  return text;
}

Ptr<Entity> Change::reference(NyxType const& type) {
  bool const isAny = &type == &Entity::nyxType;
  Entities fitting;
  for (Ptr<Entity> const& e : known_)
    if (isAny ? isAlone(*e) : e->fwkType()->isA(type)) fitting.push_back(e);
  return fitting.empty() || random_.oneIn(4) ? nullptr : random_.of(fitting);
}

// ---- Changes

Ptr<Entity> Change::root(NyxType const& type) {
  std::vector<Parameter> const parameters = type.constructorParameters();
  Values arguments(parameters.size());
  for (Parameter const& p : parameters) arguments.add(p.attribute ? argument(p.type) : value(p.type));
  Ptr<Entity> root;
  type.make(arguments, &root);
  return root;
}

void Change::apply(Entity& entity, NyxAttr const& a) {
  if (a.remove && random_.oneIn(3))
    remove(entity, a);
  else
    set(entity, a);
}

void Change::set(Entity& entity, NyxAttr const& a) {
  Values arguments(a.ownsEntities() ? a.creationParameters().size() : 2);  // a key and a value
  if (a.isCollection() && !a.keyAttribute) arguments.add(value(*a.keyType));
  if (a.ownsEntities())
    for (Parameter const& p : a.creationParameters()) {
      // The first argument of a creation in a collection is its key and is drawn every time;
      // argument() would leave two in three at the default and so at one element.
      bool const isKey = a.isCollection() && !arguments.size();
      arguments.add(isKey ? value(p.type) : argument(p.type));
    }
  else
    arguments.add(value(a.type));
  if (&a.type == &typeOf<String8>() && random_.oneIn(3)) {
    String8 const longer(std::string(random_.below(longestText_), 'a' + random_.below(26)));
    arguments[arguments.size() - 1] = &longer;
  }

  if (tell) {
    std::string told;
    for (Value const& v : arguments) told += ' ' + shortText(v);
    tell(entity.fullName().str() + "." + a.name + " :=" + told);
  }
  try {
    a.set(&entity, arguments, nullptr);
  } catch (NameInUseException const&) {
    // Whatever holds the key goes, and the same arguments are set again. If a reactor takes the
    // key in between, the second error is left to the caller.
    a.remove(&entity, arguments, nullptr);
    a.set(&entity, arguments, nullptr);
  }
}

void Change::replace(Entity& child) {
  Entity& owner = *child.parent();
  NyxAttr const& a = *child.parentAttr();
  Name const name = child.name();
  std::vector<Parameter> const parameters = a.creationParameters();
  Values arguments(parameters.size());
  for (Parameter const& p : parameters)
    arguments.add(Value(p.type, p.attribute ? p.attribute->field(&child) : &name));
  if (tell) tell(child.fullName().str() + " makes way for one that looks the same");
  child.nyxMakeWay();
  a.remove(&owner, arguments, nullptr);
  a.set(&owner, arguments, nullptr);
}

void Change::remove(Entity& entity, NyxAttr const& a) {
  if (!a.isCollection()) {
    if (tell) tell(entity.fullName().str() + "." + a.name + " removed");
    return a.remove(&entity, nullptr, nullptr);
  }
  Collection const& elements = a.collection(&entity);
  std::deque<Value> keys;
  // Keys are gathered before the first removal, so the walk does not depend on elements that this
  // loop or an answering reactor takes away.
  for (auto at = elements.first(); at; at = elements.behind(at.key)) keys.emplace_back(*a.keyType, at.key);
  if (keys.empty()) return;
  bool const all = random_.oneIn(4);
  std::size_t const one = random_.below(keys.size());
  for (std::size_t i = 0; i < keys.size(); ++i) {
    if (!all && i != one) continue;
    if (tell) tell(entity.fullName().str() + "." + a.name + " without " + shortText(keys[i]));
    void const* const key = keys[i].get();
    a.remove(&entity, &key, nullptr);
  }
}

}  // namespace Nyx::Mirror
