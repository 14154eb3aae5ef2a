/*
 * Turns names in the text into positions in a table of names, for enumerations and for the object
 * around a variant. position_of yields the index or throws through unknown_variant. A
 * VariantObject is constructed in front of the value, the caller then reads the value, and end()
 * checks that no second entry follows.
 */
#include "wire/names.hpp"

#include <algorithm>

namespace engine::wire {

void unknown_variant(Reader& in, std::string_view found, std::span<const std::string_view> names) {
  std::string text = "unknown variant `" + std::string(found) + "`, expected ";
  if (names.size() > 2) text += "one of ";
  for (size_t i = 0; i < names.size(); i++) {
    if (i > 0) text += names.size() == 2 ? " or " : ", ";
    ((text += '`') += names[i]) += '`';
  }
  in.fail(std::move(text));
}

namespace {

size_t position_of(Reader& in, std::string_view name, const Names& names) {
  auto found = std::find(names.names.begin(), names.names.end(), name);
  if (found == names.names.end()) unknown_variant(in, name, names.names);
  return found - names.names.begin();
}

// Runs before `entries_` opens the object, so a bare name gets its own error: an unknown one from
// position_of, a known one for lacking its content.
Reader& at_variant(Reader& in, const Names& names, std::string_view content) {
  char c = in.peek();
  if (c == '"') {
    position_of(in, in.read_string(), names);
    in.fail("invalid type: unit variant, expected " + std::string(content));
  }
  if (c != '{') in.invalid_type("enum " + std::string(names.type));
  return in;
}

}  // namespace

size_t read_name(Reader& in, const Names& names) {
  if (in.peek() != '"') in.invalid_type("enum " + std::string(names.type));
  return position_of(in, in.read_string(), names);
}

VariantObject::VariantObject(Reader& in, const Names& names, std::string_view content)
    : entries_(at_variant(in, names, content), {}) {
  if (!entries_.next()) in.fail("expected value");
  position_ = position_of(in, entries_.key(), names);
  in.colon();
}

void VariantObject::end() {
  if (entries_.next()) entries_.reader().fail("expected value");
}

}  // namespace engine::wire
