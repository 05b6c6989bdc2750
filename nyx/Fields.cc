// Text and log forms of the values of the model: enumerations, and what is made of fields.
#include <exception>

#include "nyx/Tables.h"

namespace Nyx {

namespace {

// Calls f with each stored field, those of the base first.
template <class F>
void eachField(NyxType const& type, F&& f) {
  // writeFields and readFields both walk in this order, so changing it would change the log
  // format.
  if (type.base) eachField(*type.base, f);
  for (NyxAttr const& a : type.attributes)
    if (a.isStored()) f(a);
}

void const* in(void const* value, NyxAttr const& field) { return field.field(const_cast<void*>(value)); }

// Null for a type with several fields. A derived one has those of its base too.
NyxAttr const* onlyField(NyxType const& type) {
  // Null also for a type without stored fields; printFields and parseFields then use the long
  // form.
  NyxAttr const* only = nullptr;
  for (NyxAttr const& a : type.attributes) {
    if (!a.isStored()) continue;
    if (only) return nullptr;
    only = &a;
  }
  return type.base ? nullptr : only;
}

void parseField(NyxAttr const& field, void* value, TextReader& from) {
  try {
    field.type.operations.parse(field.type, field.field(value), from);
  } catch (RangeException const& error) {
    rethrowFromDeserializeAttr(error, field.name);
  }
}

NyxAttr const& fieldNamed(NyxType const& type, std::string_view name) {
  NyxAttr const* field = type.attribute(name);
  if (!field || !field->isStored())
    throwRangeException(std::string(type.shortName()) + " has no such attribute: " + std::string(name));
  return *field;
}

}  // namespace

// A single field is printed bare, without the type's name. Otherwise fields a = 1 and b = 2 give
// Value('<full name>', ** {'a': 1, 'b': 2}).
void printFields(NyxType const& type, void const* value, std::string& to) {
  if (NyxAttr const* only = onlyField(type))
    return only->type.operations.print(only->type, in(value, *only), to);
  to.reserve(to.size() + 64 + 24 * type.attributes.size());
  to += "Value('" + type.fullName() + "', ** {";
  // Holds the opening quote of the next name, and from the second field on the comma as well.
  char const* separator = "'";
  eachField(type, [&](NyxAttr const& a) {
    // Hidden fields are missing from the text only; writeFields still logs them.
    if (a.is(AttrTraits::hidden)) return;
    ((to += separator) += a.name) += "': ";
    a.type.operations.print(a.type, in(value, a), to);
    separator = ", '";
  });
  to += "})";
}

void parseFields(NyxType const& type, void* value, TextReader& from) {
  // Parsed into a temporary and assigned at the end, so a text that is refused midway leaves the
  // old value whole.
  Value parsed(type);
  if (NyxAttr const* only = onlyField(type)) {
    parseField(*only, parsed.get(), from);
  } else {
    from.need(" Value (");
    from.need(" '" + type.fullName() + "' , ** {");
    for (bool isFirst = true;; isFirst = false) {
      from.skipBlanks();
      if (from.atEnd()) throwRangeException("premature end of value type " + std::string(type.shortName()));
      // Tested before the comma, so that an empty list is accepted. The brace is not consumed here
      // but by need() behind the loop.
      if (from.startsWith('}')) break;
      if (!isFirst) from.need(", ");
      NyxAttr const& field = fieldNamed(type, from.quoted());
      from.need(" : ");
      parseField(field, parsed.get(), from);
    }
    from.need("} ) ");
  }
  type.operations.assign(value, parsed.get());
}

void writeFields(NyxType const& type, void const* value, NboAttrLog::Out& to) {
  eachField(type, [&](NyxAttr const& a) { a.type.operations.write(a.type, in(value, a), to); });
}

// Also what stands behind a field that is refused, so that the reader knows where the value ends.
void readFields(NyxType const& type, void* value, NboAttrLog::In& from) {
  // Keeps the first refusal and reads on. Unlike parseFields this writes straight into the value,
  // so the other fields are already replaced when the error is thrown.
  std::exception_ptr refusal;
  eachField(type, [&](NyxAttr const& a) {
    try {
      a.type.operations.read(a.type, a.field(value), from);
    } catch (RangeException const&) {
      if (!refusal) refusal = std::current_exception();
    }
  });
  if (refusal) std::rethrow_exception(refusal);
}

void printEnumerator(NyxType const& type, void const* value, std::string& to) {
  U32 number;
  // An enumeration is handled as its four bytes; memcpy avoids reading the untyped memory through
  // a pointer of another type.
  std::memcpy(&number, value, sizeof number);
  printQuoted(enumeratorName(type, number), to);
}

void parseEnumerator(NyxType const& type, void* value, TextReader& from) {
  // An unknown name must throw here, before the value is touched.
  U32 const number = enumeratorNumber(type, from.quoted());
  std::memcpy(value, &number, sizeof number);
}

void writeEnumerator(NyxType const&, void const* value, NboAttrLog::Out& to) {
  U32 number;
  std::memcpy(&number, value, sizeof number);
  to.put(number);
}

void readEnumerator(NyxType const& type, void* value, NboAttrLog::In& from) {
  // The number is taken from the log before it is checked, so after a refusal the reader stands at
  // the next field, as readFields needs.
  U32 const number = checkedEnumerator(type, from.next<U32>());
  std::memcpy(value, &number, sizeof number);
}

}  // namespace Nyx
