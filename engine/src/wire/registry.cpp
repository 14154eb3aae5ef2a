#include "wire/registry.hpp"

#include <set>

#include "error.hpp"
#include "wire/names.hpp"

namespace engine::wire {

void TypeNames::add(std::string_view name) {
  if (!positions_.emplace(name, positions_.size()).second) fault("two types are called " + std::string(name));
}

size_t TypeNames::find(Reader& in, std::string_view name) const {
  auto found = positions_.find(name);
  if (found != positions_.end()) return found->second;
  std::set<std::string_view> sorted;
  for (const auto& [known, position] : positions_) sorted.insert(known);
  unknown_variant(in, name, std::vector(sorted.begin(), sorted.end()));
}

namespace {

Reader& at_object(Reader& in, std::string_view interface) {
  if (in.peek() != '{') in.invalid_type("dyn " + std::string(interface));
  return in;
}

}  // namespace

TaggedObject::TaggedObject(Reader& in, std::string_view interface, const TypeNames& names)
    : in_(in), entries_(at_object(in, interface), {}) {
  const char* first_entry = in.at_;
  while (true) {
    if (!entries_.next()) in.fail("missing field `type`");
    bool is_tag = entries_.key() == "type";
    in.colon();
    if (is_tag) break;
    held_from_ = first_entry;
    in.pass(true);
  }
  if (in.peek() != '"') in.invalid_type("dyn " + std::string(interface));
  type_ = names.find(in, in.string());
}

void TaggedObject::read_members(const View& made) {
  // Only the object's view of itself is const: it was made a moment ago.
  void* record = const_cast<void*>(made.record);
  if (!held_from_) return wire::read_members(entries_, *made.description, record);

  // Members came before the type. Pass over the rest, then read the whole object again without its type. Errors in it
  // are placed at its end: peers hold such an object in memory, where the text is gone.
  while (entries_.next()) {
    in_.colon();
    in_.pass(true);
  }
  bool outermost = !in_.held_;
  if (outermost) in_.held_ = in_.at_;
  in_.at_ = held_from_;
  in_.levels_--;
  entries_.first_ = entries_.drop_tag_ = true;
  wire::read_members(entries_, *made.description, record);
  if (outermost) in_.held_ = nullptr;
}

void write_tagged(std::string& out, const View& object) {
  ((out += "{\"type\":\"") += object.type) += '"';
  write_members(out, *object.description, object.record, ",");
  out += '}';
}

void debug_tagged(std::string& out, const View& object) {
  debug_record(out, object.type, *object.description, object.record);
}

}  // namespace engine::wire
