// References to entities: their text is the way from the root of the entity's tree.
#include "nyx/Dir.h"
#include "nyx/Tables.h"

namespace Nyx {

namespace {

// A step from an entity to one of its children: .attribute or .attribute[key]
struct Step {
  std::string attribute;
  std::string key;
  bool hasKey = false;
};

// The text up to the bracket that closes it; quoted brackets do not.
std::string keyText(TextReader& from) {
  std::string text;
  while (!from.startsWith(']')) {
    if (from.startsWith('\'') || from.startsWith('"'))
      printQuoted(from.quoted(), text);
    else
      text += from.character();
  }
  return text;
}

std::vector<Step> steps(TextReader& from) {
  std::vector<Step> way;
  while (from.accept(".")) {
    Step& step = way.emplace_back();
    while (from.startsWithWord()) step.attribute += from.character();
    if (!from.accept("[")) continue;
    step.hasKey = true;
    step.key = keyText(from);
    from.need("]");
  }
  return way;
}

Entity* child(Entity& parent, Step const& step) {
  NyxAttr const* a = parent.fwkType()->attribute(step.attribute);
  if (!a || !a->ownsEntities() || a->isCollection() != step.hasKey) return nullptr;
  if (!step.hasKey) return entityAt(a->field(&parent)).get();
  Value key(*a->keyType);
  try {
    if (!parseWhole(*a->keyType, key.get(), step.key)) return nullptr;
  } catch (RangeException const&) {
    return nullptr;  // perhaps a key of another root's collection
  }
  void const* const held = a->collection(&parent).find(key.get());
  return held ? entityAt(held).get() : nullptr;
}

Entity* follow(Entity* from, std::vector<Step> const& way) {
  for (Step const& step : way)
    if (from) from = child(*from, step);
  return from;
}

void print(NyxType const&, void const* value, std::string& to) { to += valueToStrep(entityAt(value)).str(); }

// Several roots may share a name: the first way that leads to an entity of the type counts.
void parse(NyxType const& type, void* value, TextReader& from) {
  Ptr<Entity>& result = entityAt(value);
  result = nullptr;
  from.skipBlanks();
  if (from.accept("None")) return;
  Name const root = from.quoted();
  std::vector<Step> const way = steps(from);
  Entity* found = nullptr;
  for (Dir* dir : Dir::ofThisThread())
    dir->eachNamed(root, [&](Entity* entity) {
      if (Entity* end = follow(entity, way); end && (!found || !found->fwkType()->isA(type))) found = end;
    });
  if (found && !found->fwkType()->isA(type))
    throwRangeException("cannot convert " + found->fullName().str() + " of type " +
                        found->fwkType()->fullName() + " to " + type.fullName());
  result = found;
}

constexpr Forms kReference{print, parse, writeReference, readReference};

}  // namespace

constinit Operations const kReferenceOperations = operationsOf<Ptr<Entity>, kReference>();

String8 Entity::fullName(std::size_t most) const {
  std::string way;
  Entity const* from = this;
  while (NyxAttr const* const place = from->parentAttr()) {
    if (from->name_.size() + way.size() > most) break;
    std::string step = std::string(".") + place->name;
    if (void const* const key = from->keyInParent()) step += '[' + printed(*place->keyType, key) + ']';
    way.insert(0, step);
    from = from->parent_;
  }
  std::string start;
  printQuoted(std::string_view(from->name_).substr(0, most), start);
  return start + way;
}

}  // namespace Nyx
