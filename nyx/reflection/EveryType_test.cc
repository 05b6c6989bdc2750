// Reads and changes every attribute of every type, as a client does that knows none of them.
#include <gmock/gmock.h>

#include <cstdlib>
#include <deque>

#include "nyx/Dir.h"
#include "nyx/Reflection.h"
#include "nyx/reflection/Introspection.h"

namespace Nyx {
namespace {

using Op = GenericIf::AttributeOp;

// A new entity, or a value that differs from the given one or else from the default.
Ptr<GenericIf> sample(NyxType const& type, Ptr<GenericIf> unlike = {});

// Makes one sample for each parameter, in their order, as the List that creating an entity or
// calling a function takes. An entity among them brings samples of its own arguments along.
Ptr<GenericIf> samples(std::vector<Parameter> const& parameters) {
  GenericIf::List list;
  for (Parameter const& p : parameters) list.push_back(sample(p.type));
  return new GenericIf::List_(list);
}

// An entity with its constructor's arguments, also of a type that only its owners create.
Ptr<Entity> sampleEntity(NyxType const& type) {
  // A parameter may ask for just any entity, and a Dir will do for it.
  if (&type == &Entity::nyxType) return new Dir("slot");
  std::vector<Ptr<GenericIf>> views;
  // The arguments point at these elements. A deque leaves them in place as it grows, where a
  // vector would move them and leave the pointers dangling.
  std::deque<Ptr<Entity>> entities;
  std::vector<void const*> arguments;
  for (Parameter const& p : type.constructorParameters()) {
    void const* value = views.emplace_back(sample(p.type))->voidPtrIs(&p.type);
    if (p.type.kind == TypeKind::entity) value = &entities.emplace_back(views.back()->as<Entity>());
    arguments.push_back(value);
  }
  Ptr<Entity> made;
  // This calls make directly, past the check for a factory in NyxType::genericIf(), which would
  // refuse types that only their owners create.
  type.make(arguments.data(), &made);
  return made;
}

// A value that differs from the given one.
Ptr<GenericIf> sampleValue(NyxType const& type, GenericIf const& unlike) {
  std::vector<std::string> texts{"1", "2", "True", "False", "'x'"};
  // Text that is no number gives 0 here, and its lower neighbour wraps around to the largest U64.
  // That is one more text to try, and a type may refuse it.
  U64 const number = std::strtoull(unlike.strRep().data(), nullptr, 10);
  for (U64 neighbour : {number + 1, number - 1}) texts.push_back(std::to_string(neighbour));  // within bounds
  for (char const* enumerator : type.enumerators) texts.push_back("'" + std::string(enumerator) + "'");
  // The first text that the type accepts and that reads differently wins. If the given value is 1,
  // then "1" is passed over and "2" is taken. With bounds of 100 to 200 and a given 100, the
  // neighbour 101 is the one that fits.
  for (std::string const& text : texts) {
    try {
      Ptr<GenericIf> const value = type.genericIf(String8(text), false);
      if (value->strRep() != unlike.strRep()) return value;
    } catch (RangeException const&) {
    }
  }
  // Reads the field of the given value and asks for a sample unlike it, so nested values differ
  // field by field.
  auto unlikeField = [&](NyxType const& field, AttributeId id) {
    return sample(field, unlike.attributeOp({id}));
  };
  GenericIf::List arguments;
  // The field is looked up by the name of the parameter, so the parameters of a value's
  // constructor have to be named like its attributes.
  for (Parameter const& p : type.constructorParameters())
    arguments.push_back(unlikeField(p.type, unlike.attributeId(p.name)));
  Ptr<GenericIf> const value = type.make ? type.genericIf(new GenericIf::List_(arguments), false)
                                         : type.genericIf(static_cast<void const*>(nullptr), false);
  // The constructor may not cover each field, and without make there was just the default, so the
  // changeable ones are set here.
  type.eachAttribute([&](NyxAttr const& a) {
    if (a.is(AttrTraits::changeable)) value->attributeOp({a.id, Op::set}, {}, unlikeField(a.type, a.id));
  });
  return value;
}

Ptr<GenericIf> sample(NyxType const& type, Ptr<GenericIf> unlike) {
  // A new entity differs from any other by being another one, so unlike plays no part.
  if (type.kind == TypeKind::entity) return NyxType::genericIf(sampleEntity(type).get(), false);
  if (!unlike) unlike = type.genericIf(static_cast<void const*>(nullptr), false);
  return sampleValue(type, *unlike);
}

// An enumeration may have a single enumerator, and a value no field.
bool hasOneValue(NyxType const& type) {
  return type.enumerators.size() == 1 ||
         (type.kind == TypeKind::value && !type.base && type.attributes.empty());
}

// Views are made anew for each reading, so comparing their addresses would tell nothing. Entities
// are the same when they are one object, values when type and text agree.
bool same(Ptr<GenericIf> const& a, Ptr<GenericIf> const& b) {
  if (!a || !b) return a == b;
  if (a->type()->kind == TypeKind::entity) return a->as<Entity>() == b->as<Entity>();
  return a->type() == b->type() && a->strRep() == b->strRep();
}

// Notes what it hears: the attribute, and the key that has changed.
struct Watcher : GenericIfEntity {
  explicit Watcher(Entity* entity) : GenericIfEntity(*entity->fwkType(), entity) {}
  void onAttribute(AttributeId id) override { heard += attributeString(id).str() + ' '; }
  void onAttribute(AttributeId id, Ptr<GenericIf const> const& key) override {
    heard += attributeString(id).str() + '[' + key->strRep().str() + "] ";
  }
  // Empties the note, so that each check hears only of its own changes.
  std::string takeHeard() { return std::exchange(heard, {}); }
  std::string heard;
};

// One check for each sort of attribute. They share the entity and its view, which the test
// replaces for each type, and a check that changes something has to take what was heard, or the
// next one finds it.
struct EveryType : testing::Test {
  Ptr<GenericIf> op(NyxAttr const& a, Op::OpId id, Ptr<GenericIf const> const& index = {},
                    Ptr<GenericIf> const& argument = {}) {
    return view->attributeOp({a.id, id}, index, argument);
  }

  // Whether setting it fails for want of a value at most.
  bool canBeSet(NyxAttr const& a) {
    try {
      // No value is given, so most attributes that can be set complain about that, which counts as
      // settable. One that holds an entity takes the missing value as null.
      op(a, Op::set);
    } catch (OpNotSupportedException const&) {
      return false;
    } catch (Exception const&) {
    }
    return true;
  }

  void single(NyxAttr const& a) {
    U32 const accesses = entity->accesses();
    Ptr<GenericIf> const first = op(a, Op::get);
    EXPECT_EQ(entity->accesses() > accesses, a.kind != AttrKind::constant);
    if (!a.is(AttrTraits::changeable)) {
      // Its own value is offered, so the refusal cannot be due to a value that does not fit.
      EXPECT_THROW(op(a, Op::set, {}, first), OpNotSupportedException);
      return;
    }
    if (hasOneValue(a.type)) return;
    Ptr<GenericIf> const other = sample(a.type, first);
    // Were the two the same, the checks below would pass even if setting did nothing.
    EXPECT_FALSE(same(first, other));
    EXPECT_EQ(op(a, Op::set, {}, other), nullptr);
    EXPECT_TRUE(same(op(a, Op::get), other));
    // An alias is told of as what it stands for; a field of a value changes in place.
    NyxAttr const& told = a.kind == AttrKind::alias ? *view->type()->attribute(a.aliasOf[0]) : a;
    // An alias of "x" alone is heard as "x ", but an alias of a field within x is not heard at
    // all, as no setter runs for it.
    EXPECT_EQ(view->takeHeard(), a.aliasOf[1] ? "" : std::string(told.name) + ' ');
  }

  void child(NyxAttr const& a) {
    EXPECT_EQ(op(a, Op::get), nullptr);
    Ptr<GenericIf> const created = op(a, Op::set, {}, samples(a.creationParameters()));
    EXPECT_EQ(created->as<Entity>()->parent(), entity.get());
    EXPECT_TRUE(same(op(a, Op::get), created));
    EXPECT_TRUE(same(op(a, Op::remove), created));
    EXPECT_EQ(op(a, Op::get), nullptr);
    // Creating and removing are told once each, so a child named x is heard as "x x ".
    EXPECT_EQ(view->takeHeard(), std::string(a.name) + ' ' + a.name + ' ');
  }

  void collection(NyxAttr const& a) {
    EXPECT_FALSE(view->attributeIteratorConst(a.id));
    Ptr<GenericIf> value = a.ownsEntities() ? samples(a.creationParameters()) : sample(a.type);
    // An index is refused when elements carry their key, so one is given only to the other
    // collections.
    Ptr<GenericIf> const result = op(a, Op::set, a.keyAttribute ? nullptr : sample(*a.keyType), value);
    // What went in was a list of arguments. The checks below compare with the entity made from it.
    if (a.ownsEntities()) value = result;
    auto at = view->attributeIteratorConst(a.id);
    ASSERT_TRUE(at);
    // The key comes from the iterator, since an element that carries its key has chosen it itself.
    Ptr<GenericIf const> const key = at.key();
    EXPECT_TRUE(same(at.value(), value));
    EXPECT_TRUE(same(op(a, Op::get, key), value));
    EXPECT_TRUE(*op(a, Op::contains, key)->as<bool>());
    EXPECT_TRUE(same(op(a, Op::remove, key), value));
    // A missing element reads as a default, and the sample was chosen to differ from that, so this
    // shows that it is gone.
    EXPECT_FALSE(same(op(a, Op::get, key), value));
    std::string const told = std::string(a.name) + '[' + key->strRep().str() + "] ";
    EXPECT_EQ(view->takeHeard(), told + told);
  }

  void attribute(NyxAttr const& a) {
    if (a.isCollection())
      collection(a);
    else if (a.kind == AttrKind::child)
      child(a);
    else if (a.kind == AttrKind::function)
      op(a, Op::get, samples({a.parameters.begin(), a.parameters.end()}));
    else if (a.name != std::string_view("pllClockPhy"))  // takes only devices with a certain role
      single(a);
  }

  Ptr<Entity> entity;
  Ptr<Watcher> view;
};

TEST_F(EveryType, CanBeReadAndChanged) {
  std::size_t count = 0;
  for (TypeRecord const* recorded : IntrospectionReactor::global().types()) {
    NyxType const& type = recorded->type;
    if (type.kind != TypeKind::entity) continue;
    if (!type.make) {
      EXPECT_STREQ(type.nameSpace, "Nyx") << type.longName << " cannot be made";
      continue;
    }
    entity = sampleEntity(type);
    // The watcher comes after the entity is complete, so it hears nothing of its making.
    view = new Watcher(entity.get());
    type.eachAttribute([&](NyxAttr const& a) {
      SCOPED_TRACE(type.fullName() + "::" + a.name);
      EXPECT_EQ(view->attributeId(a.name), a.id);
      // What introspection has recorded must agree with what the operation really allows.
      EXPECT_EQ(recorded->attribute(a.name)->flags.has(AttrFlags::changeable), canBeSet(a));
      attribute(a);
    });
    ++count;
  }
  // Without any recorded types the loop would check nothing and still pass.
  EXPECT_GT(count, 0u);
}

TEST(EveryTypeOfValues, HasADefaultThatReadsBack) {
  for (TypeRecord const* recorded : IntrospectionReactor::global().types()) {
    NyxType const& type = recorded->type;
    if (type.isObject()) continue;
    SCOPED_TRACE(type.fullName());
    EXPECT_EQ(NyxType::type(type.fullName()), &type);
    Ptr<GenericIf> const value = type.genericIf(static_cast<void const*>(nullptr), false);
    EXPECT_EQ(value->type(), &type);
    // The text of the default must be readable again and give the same text.
    EXPECT_EQ(type.genericIf(value->strRep(), false)->strRep(), value->strRep());
  }
}

}  // namespace
}  // namespace Nyx
